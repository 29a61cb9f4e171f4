// Overdrive: the timer thread runs the clocks, ahead of the main thread. Others may lock it while
// they need it on or off.
//
// Main thread.
#pragma once

#include "zub/base.h"

extern "C" {
void zub_overdrive(void* attribute, long on); // the preference "overdrive" has a new value
void zub_setoverdrive(long on);               // through the preference; any thread

// While there are locks, one that wants overdrive wins over those that don't. The last unlock
// brings back the state before the first lock, or what the user has chosen since. The preferences'
// file keeps that meanwhile, for whoever quits.
void zub_lockoverdrive(void* unused, long on);
void zub_unlockoverdrive(void* unused, long on);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
