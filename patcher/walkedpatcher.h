// A patcher whose boxes or views are told something one after the other. What is called on the way
// may free any of them, and the patcher with them: a loadbang may delete what holds it. Main
// thread.
#pragma once

#include "patcher/functions.h"

class WalkedPatcher {
public:
    explicit WalkedPatcher(const _jpatcher* x) : x(x), patcherid(jpatcher_patcherid(x)) {}

    // Nothing went since the walk began: neither the patcher nor a box or view of any.
    bool unchanged() const { return g_patcher_forgotten == forgotten; }

    bool there() const { return unchanged() || jpatcher_frompatcherid(patcherid) == x; }

private:
    const _jpatcher* x;
    symbol* patcherid;
    long forgotten = g_patcher_forgotten;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
