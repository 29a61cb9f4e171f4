// Texts that no symbol can hold, such as the states of audio plug-ins. Records have them as
// strings, which dictionary_getatoms would cut, for good.
#pragma once

#include "zub/atom.h"
#include "zub/zubstring.h"

#include <cstring>

inline bool is_longtext(const atom& a) {
    constexpr size_t longest_symbol = 32767;
    const char* const text = atomisstring(&a) ? string_getptr((_string*)a.value.as_obj) : nullptr;
    return text && strlen(text) > longest_symbol;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
