// Prototypes: saved boxes from which new ones of their class take their settings. They lie in the
// folders "object-prototypes" of the program and of packages, in a folder for each class. Of two
// with one name, the first that is found counts. Main thread.
#pragma once

#include "zub/path.h"

struct _dictionary;
struct binbuf;

extern "C" {
void prototype_init5(); // reads the folders, once

long prototype_exists(symbol* classname, symbol* name);
// New ones, for the caller. A null class stands for any. -1 when there is no such prototype; old
// prototypes are messages, not dictionaries.
long prototype_getdictionary(symbol* classname, symbol* name, _dictionary** d);
long prototype_getbinbuf(symbol* classname, symbol* name, binbuf** messages);

void prototype_update(symbol* classname, t_pathid folder); // finds new files
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
