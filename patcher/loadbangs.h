// Patchers that wait for their loadbang. They are linked through their "getnextloadbang" and
// "setnextloadbang" messages; the newest is served first. Main thread.
#pragma once

#include "zub/jbox.h"
#include "zub/loadbang.h"
#include "zub/loader.h"

extern "C" {
void loadbang_deleteobject(void* patcher);
void loadbang_clearqueue();           // not during a pass
void loadbang_patcher(void* patcher); // this one and those nested in it, without the queue
// Nobody has told its boxes that they begin, but somebody will.
bool loadbang_awaits(void* patcher);
// Nobody will tell this one and those nested in it. Nor do they hear that they close or go, unless
// they have begun later.
void loadbang_forgo(void* patcher);
// Whether it plays what it shows then, before a "loadbang" in there.
bool loadbang_iscontrol(_jbox* box);
}

// While this lives, patchers that are made wait for it. They get it in the end.
class SuspendedLoadbang {
public:
    SuspendedLoadbang() { loadbang_suspend(); }
    ~SuspendedLoadbang() { loadbang_resume(); }
    SuspendedLoadbang(const SuspendedLoadbang&) = delete;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
