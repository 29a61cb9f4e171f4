// The symbols of the parameter system, read by slot.
#pragma once

#include "zub/base.h"

// Slots of the table: PARAM_valueof, PARAM_parameter_order, ...
enum {
#define PARAMETER_SYMBOL(name, text) PARAM_##name,
#define PARAMETER_TEXT(name, text) PARAM_##name,
#define PARAMETER_UNUSED(name) PARAM_##name,
#include "kernel/codecs/parametersyms_list.h"
#undef PARAMETER_SYMBOL
#undef PARAMETER_TEXT
#undef PARAMETER_UNUSED
    PARAMETER_SYMBOLS_COUNT
};

extern "C" {
extern symbol* s_param_syms[PARAMETER_SYMBOLS_COUNT];
extern symbol** s_ps;

void parameter_symbol_init(); // main thread, by the start-up of the parameter system
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
