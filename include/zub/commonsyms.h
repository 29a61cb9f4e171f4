// Symbols made once at start-up and read by slot, in place of a lookup at each use.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// Slots of the table: COMMON_nobox, COMMON_attr_modified, ...
enum {
    COMMON_SYMBOLS_VERSION = 0, // this word holds the number 500
#define COMMON_SYMBOL(name, text) COMMON_##name,
#include "zub/commonsyms_list.h"
#undef COMMON_SYMBOL
    COMMON_SYMBOLS_COUNT
};

extern symbol** _common_symbols; // null until the table exists

void common_symbols_init(void); // main thread
symbol** common_symbols_gettable(void);

#ifdef __cplusplus
}
#endif

// common_sym(nobox) is the symbol "nobox". Once the kernel has started, this is a single load.
#define common_sym(name) (_common_symbols[COMMON_##name])

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
