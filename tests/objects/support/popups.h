// What popup menus offered, in tests without windows.
#pragma once

#include <string>

extern std::string g_popupmenus; // "1 None*|2 Piano (off)|\n" for each menu; "*" ticks an entry

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
