// The mouse pointer over the program's windows.
#pragma once

extern "C" {
// These nest. It also comes back when the program ends, however it ends.
void cocoa_utils_hidecursor();
void cocoa_utils_showcursor();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
