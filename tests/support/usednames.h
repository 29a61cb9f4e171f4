// Objects that nobody names get names by themselves, which come back once ten thousand others wait.
// For tests of what objects leave behind: until then each of them leaves its name.
#pragma once

#include "tests/support/counted.h"
#include "zub/registry.h"

inline void use_up_names() {
    static const bool used = [] {
        for (int i = 0; i < 10100; ++i) {
            void* const x = counted::make();
            object_register(nullptr, nullptr, x);
            object_free(x);
        }
        return true;
    }();
    (void)used;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
