// Objects that tell whether they live: for tests of who frees what.
#pragma once

#include "zub/class.h"
#include "zub/object.h"

struct counted {
    object header;
    inline static long alive = 0;
    inline static void (*on_free)(counted*) = nullptr; // also called when one is freed

    static void* make() {
        ++alive;
        return object_alloc(class_of());
    }
    static void release(counted* x) {
        --alive;
        if (on_free)
            on_free(x);
    }
    static zubclass* class_of() {
        static zubclass* const c = [] {
            zubclass* made =
                class_new("counted", (method)make, (method)release, sizeof(counted), nullptr, 0);
            class_register(nullptr, made);
            return made;
        }();
        return c;
    }
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
