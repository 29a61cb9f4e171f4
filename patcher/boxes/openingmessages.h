// What a part was told by the patchers around it as their document opened: they fill its "coll", or
// set its title. When the part's file is read anew they don't begin again, so that these messages
// come from here, after those that the part sends itself. Main thread.
#pragma once

#include "zub/base.h"

struct _dictionary;
struct _jpatcher;
struct symbol;

// While the boxes of a patcher are told that it is open.
class BeginningPatcher {
public:
    explicit BeginningPatcher(const _jpatcher* x);
    ~BeginningPatcher();
    BeginningPatcher(const BeginningPatcher&) = delete;

private:
    symbol* const outer;
};

bool openingmessages_any(object* x);
void openingmessages_append(object* x, _dictionary* d);
void openingmessages_sendagain(object* x, _dictionary* d);
void openingmessages_forget(object* x); // its file holds what became of them

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
