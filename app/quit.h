// Quitting, for the application itself.
#pragma once

#include "zub/quit.h"

extern "C" {
void quittask_exec(); // runs and forgets them all

// Offers a new start for a setting that takes effect only then. Any thread: the main one asks.
void zub_askrelaunch(const char* reason);

// Flags for the windows that close.
extern int8_t g_wind_nosave;
extern int8_t g_wind_nocancel;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
