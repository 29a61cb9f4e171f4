// Plug-ins may be written in C: the whole interface must compile as C11.
#include "zub.h"
#include "zub/classic.h"

// The macros that fill up and widen arguments differ between C and C++.
void* send_from_c(void* target, symbol* selector) {
    const char minus = -1;
    return object_method(target, selector, minus, 2u, 3LL);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
