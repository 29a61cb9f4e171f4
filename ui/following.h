// For objects that follow what others do, one at a time in each of their fields.
#pragma once

#include "kernel/object/symbol_literal.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/registry.h"

#include <initializer_list>

// Attaches x to the next one instead of the former. Either may be null.
inline void object_follow(void* x, object*& place, void* next) {
    if (place == next)
        return;
    if (place)
        object_detach_byptr(x, place);
    place = (object*)next;
    if (next)
        object_attach_byptr_register(x, next, "nobox"_sym);
}

// Frees what x follows, and hears nothing of it.
inline void object_freefollowed(void* x, object*& place) {
    object* const followed = place;
    object_follow(x, place, nullptr);
    if (followed)
        object_free(followed);
}

// It is gone.
inline void object_forget(const void* sender, std::initializer_list<object**> places) {
    for (object** const place : places)
        if (*place == sender)
            *place = nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
