// What the next question about a window that closes leaves out. Whoever asks puts them back.
#pragma once

#include <cstdint>

extern "C" {
extern int8_t g_wind_nosave;
extern int8_t g_wind_nocancel;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
