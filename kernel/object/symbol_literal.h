// "boxnotify"_sym is the symbol of that text, looked up at the first use of each place's text only.
// Any thread, once the kernel has started.
#pragma once

#include "zub/symbol.h"

#include <algorithm>
#include <cstddef>

template <size_t size> struct symbol_text {
    char text[size];
    constexpr symbol_text(const char (&from)[size]) { std::copy_n(from, size, text); }
};

template <symbol_text text> symbol* operator""_sym() {
    static symbol* const name = gensym(text.text);
    return name;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
