// What the kernel's start-up asks of the built-in objects, answered for the tests and benchmarks of
// the lower layers.
#include "kernel/containers/dictobj.h"
#include "kernel/object/classic.h"
#include "objects/builtin.h"
#include "system/transport/transport.h"
#include "zub/commonsyms.h"
#include "zub/loader.h"
#include "zub/symbol.h"

void objects_init() {
}
void internals_initclass() {
}
void dictobj_initclass() {
}
void key_initclass() {
}
void keyup_initclass() {
}

void c_qnew() {
    c_new(common_sym(hash_N), nullptr, sizeof(object), 0, 0);
    c_addmess((method)newload, ps_anything, ATYPE_GIMME, 0);
    c_addmess((method)setclock_new, gensym("setclock"), ATYPE_GIMME, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
