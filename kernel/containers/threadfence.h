// For what is released by a plain store, as a wordlock: the store of a thread that goes, and its
// look for others, cost nothing. A thread that finds it taken leaves a mark, calls this and looks
// again: then at least one of the two has seen the other.
#pragma once

// Makes every thread of the program finish its stores, which takes microseconds. False where the
// system can't. Any thread.
bool fence_all_threads();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
