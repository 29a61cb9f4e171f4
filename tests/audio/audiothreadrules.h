// What the audio thread may never do: allocate, wait for a lock or use a file. The test program
// watches these calls of the C library.
#pragma once

#include <string>

// The kinds of calls that came from a thread between its audio marks since the last question:
// "malloc free". Always empty under sanitizers, which have calls of their own.
std::string broken_audiothreadrules();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
