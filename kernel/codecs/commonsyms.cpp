// The table of symbols that everybody uses.
#include "zub/commonsyms.h"

#include "kernel/codecs/parametersyms.h"
#include "kernel/upcalls.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

symbol** _common_symbols;
symbol* s_param_syms[PARAMETER_SYMBOLS_COUNT];
symbol** s_ps = s_param_syms;

void common_symbols_init() {
    // The leading null stands for slot 0, so that entry n of the list lands in slot n; the loop
    // below starts at 1 for the same reason.
    static constexpr const char* texts[] = {
        nullptr,
#define COMMON_SYMBOL(name, text) text,
#include "zub/commonsyms_list.h"
#undef COMMON_SYMBOL
    };
    static_assert(sizeof texts / sizeof *texts == COMMON_SYMBOLS_COUNT);

    if (_common_symbols)
        return;
    auto** symbols = static_cast<symbol**>(sysmem_newptr(sizeof texts));
    if (!symbols)
        return;
    // A plain number kept in a pointer's place; it must not be followed as a symbol.
    symbols[COMMON_SYMBOLS_VERSION] = reinterpret_cast<symbol*>(500);
    for (int slot = 1; slot < COMMON_SYMBOLS_COUNT; ++slot)
        symbols[slot] = gensym(texts[slot]);
    // Set once the table is full. After a failed allocation it stays null, and the next call tries
    // again.
    _common_symbols = symbols;
}

symbol** common_symbols_gettable() {
    common_symbols_init();
    return _common_symbols;
}

void parameter_symbol_init() {
#define PARAMETER_SYMBOL(name, text) s_param_syms[PARAM_##name] = gensym(text);
// These texts go through an upcall, so g_upcalls has to be filled before this runs. Unused entries
// expand to nothing and stay null.
#define PARAMETER_TEXT(name, text) s_param_syms[PARAM_##name] = g_upcalls.gensym_tr(text);
#define PARAMETER_UNUSED(name)
#include "kernel/codecs/parametersyms_list.h"
#undef PARAMETER_SYMBOL
#undef PARAMETER_TEXT
#undef PARAMETER_UNUSED
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
