// The attributes of views.
#pragma once

#include "view/patcherview.h"

void patcherview_addattributes(zubclass* c);

// The setter of "visible", which tells the boxes.
long patcherview_setvisible(_patcherview* x, void* attribute, long count, atom* atoms);

// While there is a canvas.
long patcherview_setlocked(_patcherview* x, long count, atom* atoms);
long patcherview_setpresentation(_patcherview* x, long count, atom* atoms);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
