// The shipped commands, menus and toolbars, for tests that look at them without the program.
#pragma once

void read_interface(); // once in a process
void load_theme(const char* name);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
