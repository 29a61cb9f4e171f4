// Colours of the interface by name. Black while no theme has it.
#pragma once

#include "zub/jcolor.h"

inline _jrgba theme_color(symbol* name) {
    _jrgba color{0, 0, 0, 1};
    jcolor_getcolor(name, &color, nullptr);
    return color;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
