// A C++ value in a dictionary, for as long as that is there: clones of the object that holds it
// hold copies.
//
//     struct Place {
//         static constexpr const char* classname = "place"; // of the objects
//         ...
//     };
//     if (auto* const held = new_held(Place{...}))
//         dictionary_appendobject(d, "##place##"_sym, held);
//     if (const Place* const place = held_in<Place>(d, "##place##"_sym)) // null: there is none
#pragma once

#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"

#include <utility>

template <class Value> struct heldvalue {
    object header;
    Value* value;
};

template <class Value> heldvalue<Value>* new_held(Value value); // null when memory runs out

template <class Value> zubclass* held_class() {
    using held = heldvalue<Value>;
    static zubclass* const made = [] {
        zubclass* const c = class_new(
            Value::classname, nullptr, (method) + [](held* x) { delete x->value; }, sizeof(held),
            nullptr, ATYPE_CANT, 0);
        class_addmethod(
            c, (method) + [](const held* x) { return new_held(*x->value); }, "object_clone",
            ATYPE_CANT, 0);
        class_register("nobox"_sym, c);
        return c;
    }();
    return made;
}

template <class Value> heldvalue<Value>* new_held(Value value) {
    auto* const x = (heldvalue<Value>*)object_alloc(held_class<Value>());
    if (x)
        x->value = new Value(std::move(value));
    return x;
}

template <class Value> Value* held_in(_dictionary* d, symbol* key) {
    void* found = nullptr;
    return !d || dictionary_getobject(d, key, &found) || object_class(found) != held_class<Value>()
               ? nullptr
               : ((heldvalue<Value>*)found)->value;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
