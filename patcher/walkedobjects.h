// Objects in patchers, and cords, that are changed one after the other. What one of them sends may
// free the others, and make new ones in their place. Main thread.
#pragma once

#include "patcher/functions.h"

#include <vector>

class WalkedObjects {
public:
    explicit WalkedObjects(const std::vector<void*>& objects);

    void* get(size_t index) const; // null once it is gone

private:
    struct place {
        void* object;
        symbol* patcher; // its id, or null when it lies in none
        symbol* box;     // the id, null of a cord
    };
    std::vector<place> places;
    const long forgotten = g_patcher_forgotten;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
