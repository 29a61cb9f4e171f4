// "searchfield": a box with a field to search in. As one types it notifies "searchtext", with the
// text as a symbol, and "searchescape" when Escape is pressed in an empty field. "set" (symbol)
// writes a text, and tells it too; "select" gives it the keyboard.
#pragma once

extern "C" void searchfield_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
