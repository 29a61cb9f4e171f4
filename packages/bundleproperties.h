// What the bundle of a plug-in says about it: texts under "Vx9ObjectProperties" in its information,
// and its version. Each bundle is asked once. Main thread.
#pragma once

#include "zub/path.h"

struct _hashtab;
struct bundle;

extern "C" {
// Null when the bundle says nothing of it.
symbol* class_getproperty(zubclass* c, symbol* property); // of the bundle that brought the class
symbol* classfilename_getproperty(symbol* file, symbol* property);
symbol* classfilename_getproperty_forfile(symbol* file, t_pathid path, symbol* property);

// Fill a table of texts by name.
long classfilename_readproperties(symbol* file, t_pathid path, _hashtab* table);
long classfilename_doreadproperties(const char* file, t_pathid path, _hashtab* table);
bundle* classfilename_loadbundle(const char* file, t_pathid path); // or null; never freed

// Compares a plug-in that ships with the program to the program: 1 when it is newer, -1 when older,
// 0 for the same version and for the plug-ins of others. With `report` the console tells.
long classfilename_verify_version(const char* file, t_pathid path, const char* name, long report);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
