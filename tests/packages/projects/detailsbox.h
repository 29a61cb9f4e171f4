// Stands for the box of a project's window that shows the details of an item.
#pragma once

#include "zub/class.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cstring>
#include <string>

// The object header comes first, so that a pointer to the box also serves as an object. The text
// is a pointer to the caller's string, which must outlive the box.
struct detailsbox {
    object ob;
    std::string* text;
};

inline detailsbox* detailsbox_new(std::string& text) {
    // Made and registered on the first call, then shared by later boxes.
    static zubclass* const s_class = [] {
        zubclass* const c =
            class_new("testdetailsbox", nullptr, nullptr, sizeof(detailsbox), nullptr, 0);
        class_addmethod(
            c,
            (method) +
                [](detailsbox*, const char* plain, char** escaped) {
                    *escaped = (char*)sysmem_newptr((long)strlen(plain) + 1);
                    strcpy(*escaped, plain);
                },
            "escapedtext", ATYPE_CANT, 0);
        class_addmethod(
            c, (method) + [](detailsbox* x, const char* added) { x->text->insert(0, added); },
            "prepend2", ATYPE_CANT, 0);
        class_register(gensym("nobox"), c);
        return c;
    }();
    auto* const x = (detailsbox*)object_alloc(s_class);
    x->text = &text;
    return x;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
