// What a patcher needs: the files and folders that its author named, and the list of all that was
// found. Both hang on each patcher (patcher/records.h).
#pragma once

#include "patcher/records.h"
#include "zub/jpatcher.h"

#include <cstdint>

struct patcherdependencies {
    patcherdependencies() = default;
    ~patcherdependencies();
    patcherdependencies(const patcherdependencies&) = delete;

    _linklist* named = nullptr;
    object* found = nullptr; // a dependency list, once somebody asked for it
};

void patcher_forgetdependencies(_jpatcher* x); // the list of what was found is made anew

extern "C" {
void jpatcher_restoredependencies(_jpatcher* x, _dictionary* d);
long jpatcher_adddependency(_jpatcher* x, symbol* name, symbol* type);
long jpatcher_getnumdependencies(_jpatcher* x);
long jpatcher_getdependencyat(_jpatcher* x, long index, symbol** name, uint32_t* type);
// Describes the file that is found for an entry, as patcher files list them. -1 without one.
long jpatcher_finddependencyat(_jpatcher* x, long index, _dictionary* d);
long jpatcher_savedependencies(_jpatcher* x, _dictionary* d);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
