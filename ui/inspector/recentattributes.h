// What the tab "Recent" shows: the attributes that were changed last while they were inspected. The
// names are kept in a file beside the preferences. Main thread.
#pragma once

#include "zub/path.h"

extern "C" {
void recentattributes_init(); // the file is read and written with the preferences

// `isbox`: it belongs to all boxes, and is remembered for all classes together.
void jinspector_addrecent(void* x, symbol* name, long isbox);
long jinspector_isrecent(void* x, symbol* name, long isbox);

void jinspector_preferences(long event, t_pathid folder);
void jinspector_saverecent(t_pathid folder);
void jinspector_loadrecent(t_pathid folder);

// The tab that was chosen last for objects of a class, until the program ends; or null.
void recentattributes_settab(symbol* classname, symbol* tab);
symbol* recentattributes_gettab(symbol* classname);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
