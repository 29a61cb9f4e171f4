// Starting the program anew.
#pragma once

extern "C" {
// Asks the program to quit, and a helper to open it again afterwards. 0, or -1 when there is no
// helper; then nothing happens.
long cocoa_utils_relaunchzub();
}

void relaunch_calloff(); // the program stays: the helper must not wait for a later end

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
