// How many keys the user has pressed in patchers, and in the pages in them, since the program began:
// for whoever must know whether somebody is there. Clicks are counted by the framework.
//
// Main thread.
#pragma once

inline long g_keyspressed = 0;

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
