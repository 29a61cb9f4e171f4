// How loud a patcher plays, as its file and the list of open patchers hold it: they outlast the
// sound engine. Hangs on each patcher (patcher/records.h).
#pragma once

#include "patcher/records.h"

#include <cstdint>

struct outputlevel {
    double decibels = 0; // -200 or less: silence
    int8_t muted = 0;

    bool operator==(const outputlevel&) const = default;
};

// The switch and the meters of the patcher's document, which belong to the sound engine, are there
// from now on.
extern "C" void jpatcher_domakemixerpatcherowner(_jpatcher* x);

constexpr double outputlevel_ofnew = -12; // a bare tone shouldn't startle

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
