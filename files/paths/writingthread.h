// Small files that are written again and again while somebody works, on a thread of their own: the
// main thread never waits for the disk.
#pragma once

#include <functional>

// Runs the jobs one after the other. Any thread.
void writing_add(std::function<void()> job);
// Waits until all of them are done.
void writing_finish();
// Calls a function on this thread, once for all that ask before the time (in milliseconds) is over.
void writing_wake(double delay, void (*function)());

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
