// What a test can set of the missing windows.
#pragma once

struct symbol;
struct t_jgraphics;

extern int g_chosenitem;          // the answer of popup menus; 0 when nothing is chosen
extern long g_heldmodifiers;      // MODIFIER_ bits
extern symbol* g_labelledcommand; // the one command that has a label: its name
extern t_jgraphics* g_viewcanvas; // where views paint; null while nothing is painted

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
