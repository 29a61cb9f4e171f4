// What object boxes send their text to: the object that makes objects from messages.

#include "kernel/object/symbol_literal.h"
#include "kernel/object/typedmess.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/registry.h"

#include <cstddef>

// The header comes first, so that a pointer to this is also a pointer to an object.
struct jpatcher_classfactory {
    object header;
    void* obex;
    symbol* name_space; // of the classes that it knows
    method make;        // (name space, name, count, atoms), or null
};

static zubclass* s_class;

// Needs s_class, which jpatcher_classfactory_initclass sets. Returns null if there is no memory.
static void* jpatcher_classfactory_new(symbol* name_space, method make) {
    auto* x = (jpatcher_classfactory*)object_alloc(s_class);
    if (x) {
        x->name_space = name_space;
        x->make = make;
    }
    return x;
}

// The message's name is taken as the name of the class to make and its atoms as the arguments. A
// failed attempt is recorded in g_zub_newest as well, as null.
static void* jpatcher_classfactory_anything(jpatcher_classfactory* x, symbol* name, long count,
                                            atom* atoms) {
    void* made = x->make ? x->make(x->name_space, name, count, atoms)
                         : object_new_typed(x->name_space, name, count, atoms);
    return g_zub_newest = made;
}

void* jpatcher_getclassfactory(void* patcher) {
    symbol* name_space = patcher ? jpatcher_classnamespace((_jpatcher*)patcher) : nullptr;
    // Without a patcher, and for ordinary boxes, the object bound to the common symbol serves.
    if (!name_space || name_space == "box"_sym)
        return common_sym(hash_N)->thing;
    symbol* factories = "jpatcher_classfactory"_sym;
    // One factory for each name space: it is made when first asked for and found in the registry
    // afterwards.
    if (void* known = object_findregistered(factories, name_space))
        return known;
    return object_register(factories, name_space, jpatcher_classfactory_new(name_space, nullptr));
}

void jpatcher_classfactory_initclass() {
    s_class = class_new("jpatcher_classfactory", (method)jpatcher_classfactory_new, nullptr,
                        sizeof(jpatcher_classfactory), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(s_class, offsetof(jpatcher_classfactory, obex));
    // "anything" catches messages without a method of their own, so class names needn't be known
    // here.
    class_addmethod(s_class, (method)jpatcher_classfactory_anything, "anything", ATYPE_GIMME, 0);
    class_register("nobox"_sym, s_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
