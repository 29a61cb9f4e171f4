// What debuggers and old plug-ins look for by name.
#include "zub/debughooks.h"

// Debuggers look for these two names, and stop in the function.
extern "C" {
__attribute__((visibility("default"), used))
jitdescriptor __jit_debug_descriptor = {1, 0, nullptr, nullptr};
__attribute__((visibility("default"), noinline)) void __jit_debug_register_code() {
    asm volatile("" ::: "memory");
}
}

void jitdebugcallback(jitdescriptor descriptor) {
    __jit_debug_descriptor = descriptor;
    __jit_debug_register_code();
}

long zubdebug_isenabled() {
    return 0;
}

long zubdebug_setatoms(const char*, long, atom*) {
    return -1;
}

long zubdebug_setformat(const char*, const char*, ...) {
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
