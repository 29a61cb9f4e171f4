// Messages of a class or of one object, written as a table: a row for each.
#pragma once

#include "zub/class.h"
#include "zub/obex.h"

#include <cstdint>
#include <initializer_list>
#include <span>

struct messagerow {
    const char* name;
    method function;
    int8_t types[7] = {ATYPE_CANT}; // as for class_addmethod; the rest are 0
};

inline void class_addmessages(zubclass* c, std::span<const messagerow> rows) {
    for (const auto& [name, function, t] : rows)
        class_addmethod(c, function, name, t[0], t[1], t[2], t[3], t[4], t[5], t[6], 0);
}

inline void class_addmessages(zubclass* c, std::initializer_list<messagerow> rows) {
    class_addmessages(c, std::span(rows.begin(), rows.size()));
}

inline void object_addmessages(void* x, std::span<const messagerow> rows) {
    for (const auto& [name, function, t] : rows)
        object_addmethod(x, function, name, t[0], t[1], t[2], t[3], t[4], t[5], t[6], 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
