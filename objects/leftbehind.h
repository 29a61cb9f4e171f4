// When the text of a box is typed anew, its object leaves what it held to the next one, if that is
// of the same class. For constructors.
#pragma once

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "zub/dictionary.h"

inline bool is_typed_anew() {
    return "__newobj_old_object__"_sym->thing != nullptr;
}

// Whether the text says anew what the object holds. One that is typed again means the same.
inline bool is_named_anew() {
    auto* const old = (_dictionary*)"__newobj_old_object__"_sym->thing;
    return old && !dictionary_hasentry(old, "newobj_old_object_sametext"_sym);
}

// What the patcher would have kept of the old object, and as "progress" how that would have gone
// on. Null: there was none of this class.
inline _dictionary* left_behind(symbol* classname) {
    auto* const old = (_dictionary*)"__newobj_old_object__"_sym->thing;
    symbol* name = nullptr;
    dictionary_getsym(old, "newobj_old_object_classname"_sym, &name);
    return name == classname ? dictionary_in(old, "newobj_old_object_dictionary"_sym) : nullptr;
}

// `take` is the class's "takeprogress".
template <class T> void go_on_with_left(T* x, symbol* classname, void (*take)(T*, _dictionary*)) {
    if (_dictionary* const progress = dictionary_in(left_behind(classname), "progress"_sym))
        take(x, progress);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
