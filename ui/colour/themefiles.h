// Files that hold the interface's colours: themes.
#pragma once

#include "zub/path.h"

struct t_jmenu;
struct _jcommand;

extern "C" {
// The files in the program's "interfaces" folder and in the folder where colours are saved.
void coloreditor_listcolorfiles(t_jmenu* menu, _jcommand* command);
}

t_pathid coloreditor_savefolder(); // 0 when there is none

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
