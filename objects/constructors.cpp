/*
 * Builds the class of the constructor object "#N", where each message name is bound to the
 * function that makes the box. Names without an entry of their own fall to newload. Both functions
 * here are for the main thread only.
 */
#include "objects/constructors.h"

#include "kernel/checks.h"
#include "kernel/messaging/olderplugins.h"
#include "kernel/object/classic.h"
#include "kernel/object/symbol_literal.h"
#include "objects/builtin.h"
#include "objects/midi/midiseq.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/presets/preset.h"
#include "system/transport/transport.h"
#include "zub/atom.h"
#include "zub/commonsyms.h"
#include "zub/legacy.h"
#include "zub/loader.h"

void* vtable_new(symbol*, long count, atom* atoms) {
    main_thread_only();
    // Passes the arguments on unchanged but under the name "table", whatever name the message had.
    return newload("table"_sym, count, atoms);
}

void c_qnew() {
    main_thread_only();
    // Must come first: the c_addmess calls below name no class and add to the one begun here.
    c_new(common_sym(hash_N), nullptr, sizeof(object), 0, 0);
    c_addmess((method)newload, ps_anything, ATYPE_GIMME, 0);
    // The cast to method hides the real signature from the compiler, so the listed types must
    // match the constructor's parameters, with 0 ending the list.
    c_addmess((method)vpatcher_new, "vpatcher"_sym, ATYPE_LONG, ATYPE_LONG, ATYPE_LONG, ATYPE_LONG,
              0);
    c_addmess((method)vpreset_new, "vpreset"_sym, ATYPE_DEFLONG, 0);
    c_addmess((method)qpicture_new, "picture"_sym, ATYPE_GIMME, 0);
    c_addmess((method)comlet_new, "comlet"_sym, ATYPE_GIMME, 0);
    c_addmess((method)real_new, "f"_sym, ATYPE_DEFFLOAT, 0);
    c_addmess((method)real_new, ps_float, ATYPE_DEFFLOAT, 0);
    c_addmess((method)unpack_new, "unpack"_sym, ATYPE_GIMME, 0);
    c_addmess((method)swap_new, "swap"_sym, ATYPE_GIMME, 0);
    c_addmess((method)fswap_new, "fswap"_sym, ATYPE_GIMME, 0);
    c_addmess((method)select_new, "select"_sym, ATYPE_GIMME, 0);
    c_addmess((method)select_new, "sel"_sym, ATYPE_GIMME, 0);
    c_addmess((method)vtable_new, "vtable"_sym, ATYPE_GIMME, 0);
    c_addmess((method)midiseq_new, "seq"_sym, ATYPE_GIMME, 0);
    c_addmess((method)stripnote_new, "stripnote"_sym, 0);
    c_addmess((method)setclock_new, "setclock"_sym, ATYPE_GIMME, 0);
    c_addmess((method)opened_new, "opened"_sym, ATYPE_DEFSYM, ATYPE_DEFSYM, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
