// Starts the kernel once for a whole program of tests or benchmarks, in the order of the
// application's start-up.
#pragma once

#include "kernel/object/classic.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"

#include <initializer_list>

// The steps after the object system. Weak: a step is left out while its module is missing.
extern "C" {
__attribute__((weak)) void xmltree_init();
__attribute__((weak)) void parameter_symbol_init();
__attribute__((weak)) void dictobj_initclass();
__attribute__((weak)) void charset_init();
__attribute__((weak)) void jsonreader_initclass();
__attribute__((weak)) void jsonwriter_initclass();
__attribute__((weak)) void msg_stack_init();
__attribute__((weak)) void fileformat_init();
__attribute__((weak)) void path_init();
__attribute__((weak)) void objects_init(); // before the constructor object
extern uint32_t g_zub_target_flags;
}

inline bool start_kernel() {
    static const bool started = [] {
        systhread_init();
        mess_init();
        utils_init();
        if (obex_init())
            return false;
        // The folder of the tests isn't searched: it may hold anything.
        g_zub_target_flags &= ~2;
        for (auto* step : {xmltree_init, parameter_symbol_init, dictobj_initclass, charset_init,
                           jsonreader_initclass, jsonwriter_initclass, msg_stack_init,
                           fileformat_init, path_init, objects_init})
            if (step)
                step();
        static messlist* constructors = qnew_getclass();
        common_sym(hash_N)->thing = obj_new(&constructors, c_qnew);
        return true;
    }();
    return started;
}
