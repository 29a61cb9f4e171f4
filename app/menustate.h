// What the menus offer for the window in front: which commands are enabled, which carry a check
// mark, and the list of windows.
#pragma once

#include "zub/base.h"

extern "C" {
// Run a command for a window, which may be null, and refresh the menus. A shortcut runs only what
// is enabled. -1 when there is no such command.
long interface_process(long id, void* window);
long interface_processkey(long id, void* window);

// Whether anybody could run the command: the program, its windows, or any kind of document. What
// nobody answers stands in no menu and in no toolbar.
long interface_isanswered(const struct _jcommand* command);

void interface_setmenus_forwindow(void* window, struct _jm* menu); // either may be null

// While on, only commands for texts are enabled: a file dialog is open.
void interface_editmenuoverride_enable(long on);

// The object bound to "menubar" hears which item of a Window menu was chosen.
void interface_menubar_process(long id);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
