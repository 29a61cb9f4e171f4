// Where a patcher finds files beside its own folder: in the project that it belongs to or brings
// along, and in the collective that it came out of. Both hang on each patcher (patcher/records.h).
// Main thread.
#pragma once

#include "patcher/records.h"
#include "zub/jpatcher.h"

struct patcherproject {
    object* project = nullptr;
    bool owned = false; // it is saved in the patcher's file, and goes with the patcher
};

struct patchercollective {
    object* collective = nullptr;
};

inline object* patcher_project(const _jpatcher* x) {
    return peek_record<patcherproject>(x).project;
}

inline object* patcher_collective(const _jpatcher* x) {
    return peek_record<patchercollective>(x).collective;
}

// When the patcher is made: a device brings its project along, others take the one in which they
// are opened. `d` is what the patcher is made from, or null.
void patcher_findproject(_jpatcher* x, _jpatcher* around, _dictionary* d);
// The patcher takes the name of its device. A frozen one is found in its collective under that
// name, until it can work from files of its own.
void patcher_namedevice(_jpatcher* x);
bool patcher_losesproject(_jpatcher* x, void* sender); // which is being freed: whether it was that
void patcher_freeproject(_jpatcher* x);

extern "C" {
void jpatcher_embedproject(_jpatcher* x, void* project); // the patcher owns it from then on
void jpatcher_showproject(_jpatcher* x);
void* jpatcher_getproject(_jpatcher* x); // of the document; or null
// The patcher has a new place or name.
void jpatcher_parentpatcher_changed(_jpatcher* x, void* project);
void jpatcher_unfreeze(_jpatcher* x); // works from files of its own from then on
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
