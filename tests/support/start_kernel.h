// Starts the kernel once for a whole program of tests or benchmarks, in the order of the
// application's start-up.
#pragma once

#include "kernel/codecs/charset.h"
#include "kernel/codecs/json.h"
#include "kernel/codecs/xmltree.h"
#include "kernel/containers/dictobj.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/classic.h"
#include "objects/builtin.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/fileformat.h"
#include "zub/path.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"

#include <initializer_list>

extern "C" uint32_t g_zub_target_flags;

inline bool start_kernel() {
    static const bool started = [] {
        systhread_init();
        mess_init();
        utils_init();
        if (obex_init())
            return false;
        // The folder of the tests isn't searched: it may hold anything.
        g_zub_target_flags &= ~2;
        for (auto* step :
             {xmltree_init, dictobj_initclass, charset_init, jsonreader_initclass,
              jsonwriter_initclass, msg_stack_init, fileformat_init, path_init, objects_init})
            step();
        static messlist* constructors = qnew_getclass();
        common_sym(hash_N)->thing = obj_new(&constructors, c_qnew);
        return true;
    }();
    return started;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
