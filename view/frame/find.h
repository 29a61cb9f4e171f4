// The search bar of a window, as far as views are concerned.
#pragma once

#include "view/patcherview.h"

void patcherview_addfindmessages(zubclass* c);
void find_updatelater(_patcherview* x); // its boxes changed: what is found may, too
// The object no longer searches for the view, and may be about to go.
void find_forgetmaster(_patcherview* x, const object* master);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
