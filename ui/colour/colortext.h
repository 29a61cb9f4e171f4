// Colours as text that users copy and paste.
#pragma once

#include "zub/geometry.h"

#include <string>

std::string text_of_color(const _jrgba& color); // "0.100 0.200 0.300 1.000"

// Three or four such numbers, which are kept within 0 and 1, or one hexadecimal number, RRGGBB.
// False, and no change, for anything else.
bool color_from_text(const char* text, _jrgba* color);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
