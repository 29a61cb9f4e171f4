// Lines of the console in the user's language.
#pragma once

#include "kernel/upcalls.h"

#include <string>

// The translation of `text`, in which each value in turn takes the place of the first "%s" or "%d"
// that is left. A translation is never used as a format.
template <class... Values> std::string translated(const char* text, const Values&... values) {
    std::string line = g_upcalls.str_tr(text);
    size_t at = 0;
    const auto put = [&](const std::string& value) {
        while ((at = line.find('%', at)) != std::string::npos && line[at + 1] != 's' &&
               line[at + 1] != 'd')
            ++at;
        if (at == std::string::npos)
            return;
        line.replace(at, 2, value);
        at += value.size();
    };
    (put(values), ...);
    return line;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
