// What a patcher says of the toolbars around it. Hangs on each patcher (records.h). Main thread.
#pragma once

#include "zub/jpatcher.h"

struct patchertoolbars {
    patchertoolbars() = default;
    ~patchertoolbars();
    patchertoolbars(const patchertoolbars&) = delete;

    symbol* toolbarid = nullptr; // of their group; an empty name stands for the usual one
    int8_t toolbarvisible = 1;
    int8_t statusbarvisible = 2; // 2: unless the group has none

    // Below, above, to the left and to the right: 1 stays, 2 slides out, and with 0 it is as it was
    // when the patcher was saved, which has a bit for each that slid out.
    int8_t pinned[4] = {};
    int8_t unpinned_last_save = 0;

    // Items, by name, that its kind of patcher hasn't got, and those that it has.
    _linklist* additions = nullptr;
    _linklist* exclusions = nullptr;
};

extern "C" {
void jpatcher_excludetoolbaritem(_jpatcher* x, symbol* item);
void jpatcher_includetoolbaritem(_jpatcher* x, symbol* item);
}

void jpatcher_replacetoolbarmods(_jpatcher* x, struct _dictionary* d); // by those of a file

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
