// Menus and shortcuts while the user types into a text field. Cut, Copy, Paste, Delete, Undo, Redo
// and Select All are the text's then, and any other command ends the typing first.
#pragma once

#include "zub/base.h"

#include <array>
#include <functional>

bool text_hasfocus();
bool text_takeskeys(); // code, too, but no text that can only be read
// Gives the focus of a text to what the window shows, and calls the function when whoever has the
// text edited has heard of that. At once, when no text has the focus.
void text_finish(void* window, std::function<void()> then);
std::array<symbol*, 7> textcommands();
bool is_textcommand(symbol* command);
bool text_isenabled(symbol* command); // while a text has the focus
void text_perform(symbol* command);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
