// What the program's interface is made from: the folder "interfaces" with its commands, menus,
// toolbars and colours.
#pragma once

extern "C" {
void interface_init();
extern long g_zub_snaptogrid;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
