// What tests do with the boxes of plug-ins.
#pragma once

#include "tests/support/objects.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <string>

// All that receivers heard since the last call, on one line.
inline std::string sent() {
    std::string all = heard();
    for (size_t at = 0; (at = all.find('\n', at)) != std::string::npos;)
        all.replace(at, 1, ", ");
    return all;
}

inline _dictionary* saved_record(_jbox* box) { // the caller frees it
    _dictionary* const d = dictionary_new();
    jbox_appendtodictionary(box, d);
    return d;
}

inline void type(_jbox* box, const char* characters) {
    const auto key = (long (*)(void*, void*, long, long, long))zgetfn(box, gensym("key"));
    for (; *characters; ++characters)
        key(box, nullptr, *characters, 0, *characters);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
