// Where the file browser and the reference get what they show.
//
// This system keeps no index of files and no texts about classes, so the answers that stand here
// are fixed. Tests put a small database in their place (tests/browser/support/fileindex.h).
#pragma once

typedef struct symbol symbol;

struct browser_sources {
    // Runs a statement on the index. The result (zub/database.h) is the caller's. Other than 0 when
    // there is none.
    long (*query)(void** result, const char* sql);
    long (*state)(); // -1: there is no index, and nothing that needs one should be offered
    // A dictionary that stays the owner's, or null.
    void* (*classinfo)(symbol* name_space, symbol* classname);
};

extern browser_sources g_browsersources;

bool browser_knowsclasses(); // somebody has written about classes

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
