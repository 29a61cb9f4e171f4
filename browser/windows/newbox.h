// Boxes of the patchers of which lessons and tours make their windows.
#pragma once

#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <initializer_list>
#include <utility>

constexpr _rect out_of_sight{-100, -100, 1, 1}; // until everything gets its place

// Settings whose values are numbers.
using boxnumbers = std::initializer_list<std::pair<const char*, double>>;

// Null when there is no such class.
inline _jbox* new_box(void* patcher, const char* classname, const _rect& place,
                      boxnumbers numbers = {}, const char* text = nullptr) { // in the system's font
    _dictionary* const d = dictionary_new();
    dictionary_appendsym(d, "zubclass"_sym, gensym(classname));
    dictionary_appendtrect(d, "patching_rect"_sym, (_rect*)&place);
    for (const auto& [name, value] : numbers)
        dictionary_appendfloat(d, gensym(name), value);
    if (text) {
        dictionary_appendstring(d, "text"_sym, text);
        dictionary_appendsym(d, "fontname"_sym, systemfontsym());
    }
    _jbox* const box = newobject_fromdictionary(patcher, d);
    object_free(d);
    const symbol* const made = box ? object_classname(jbox_get_object(box)) : nullptr;
    if (made != "jbogus"_sym && made != "juibogus"_sym)
        return box;
    object_free(box); // what stands for a missing class would be seen
    return nullptr;
}

inline _jbox* new_comment(void* patcher, const _rect& place, double fontsize, const char* text = "",
                          int lines = 1) {
    return new_box(patcher, "comment", place,
                   {{"fontsize", fontsize}, {"linecount", (double)lines}}, text);
}

inline void place_box(_jbox* box, double x, double y, double width, double height) {
    const _rect place{x, y, width, height};
    if (box)
        jbox_set_patching_rect(box, &place);
}

inline void set_text(_jbox* box, const char* text) {
    atom a;
    atom_setsym(&a, gensym(text));
    if (box)
        object_method_typed(box, "set"_sym, 1, &a, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
