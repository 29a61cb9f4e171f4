// Hooks for those who look into the running program.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// Code made at run time, as debuggers want to hear of it. Any thread.
typedef struct jitdescriptor {
    uint32_t version;
    uint32_t action;
    void* entry; // the one concerned
    void* first;
} jitdescriptor;
void jitdebugcallback(jitdescriptor descriptor);

// Named counters, which nothing shows. These do nothing and return 0, -1 and 0.
long zubdebug_isenabled(void);
long zubdebug_setatoms(const char* name, long count, atom* atoms);
long zubdebug_setformat(const char* name, const char* format, ...)
    __attribute__((format(printf, 2, 3)));

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
