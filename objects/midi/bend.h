// How "midiparse" and "midiformat" count pitch bends: in steps of the coarse byte, or in all 14
// bits.
#pragma once

#include "objects/object_class.h"
#include "zub/attr.h"

#include <string>

// Adds the "hires" attribute to a class, with three ways to count a bend, and words the range that
// belongs to each.
enum { BEND_COARSE = 0, BEND_FLOAT = 1, BEND_FIXED = 2 };

// Taken from a 14-bit value, it turns 0 to 16383 into -8192 to 8191.
constexpr int bend_center = 8192;

// The offset is that of the field in the caller's struct, which must be of the named type.
// "enumindex" stores the position in "enumvals", so the order of those texts has to follow the
// BEND_ values.
inline void add_hires(zubclass* c, const char* type, long offset) {
    class_addattr(c, attr_offset_new("hires", gensym(type), 0, nullptr, nullptr, offset));
    const struct {
        const char *mark, *type, *text;
    } marks[] = {
        {"style", "symbol", "enumindex"},
        {"enumvals", "symbol",
         "\"Off (0-127)\" \"Float (-1 to 1)\" \"14-bit Fixed (-8192 to 8191)\""},
        {"label", "symbol", "\"High-resolution Pitch Bend\""},
        {"default", "long", "0"},
        {"category", "symbol", "Behavior"},
        {"basic", "long", "1"},
        {"save", "long", "2"},
        {"introduced", "symbol", "\"7.2.0\""},
    };
    for (const auto& each : marks)
        class_attr_addattr_parse(c, "hires", each.mark, gensym(each.type), 0, each.text);
}

// A value other than 1 or 2 reads as the coarse range.
inline const char* bend_text(long hires) {
    return hires == BEND_FLOAT   ? "Pitch Bend (-1 to 1)"
           : hires == BEND_FIXED ? "Pitch Bend (-8192 to 8191)"
                                 : "Pitch Bend (0-127)";
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
