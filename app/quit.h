// Quitting, for the application itself.
#pragma once

#include "zub/quit.h"

extern "C" {
// Offers a new start for a setting that takes effect only then. Any thread: the main one asks.
void zub_askrelaunch(const char* reason);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
