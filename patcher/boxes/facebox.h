// How the constructor of a box with a face of its own begins: one that draws itself, grows in both
// directions and has an inlet. Null when there is no record to make it from, or no memory.
//
//     auto* const x = facebox_new<dial>(s_class, count, atoms);
//     if (!x)
//         return nullptr;
//     ... what it is without its record ...
//     facebox_ready(x, count, atoms);
//     return x;
//
// Attributes are already set while the box is made: `prepare` runs before that, for what their
// setters and "notify" use.
#pragma once

#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/object.h"

template <class Box>
Box* facebox_new(zubclass* c, long count, atom* atoms, void (*prepare)(Box*) = nullptr) {
    auto* const x = object_dictionaryarg(count, atoms) ? (Box*)object_alloc(c) : nullptr;
    if (x && prepare)
        prepare(x);
    if (x && jbox_new(&x->box, boxflag_drawfirstin | boxflag_noborder | boxflag_growboth, count,
                      atoms)) {
        object_free(x);
        return nullptr;
    }
    if (x)
        x->box.firstin = &x->box.header;
    return x;
}

template <class Box> void facebox_ready(Box* x, long count, atom* atoms) {
    attr_dictionary_process(x, object_dictionaryarg(count, atoms));
    jbox_ready(&x->box);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
