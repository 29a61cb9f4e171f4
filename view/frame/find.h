// The search bar of a window, as far as views are concerned.
#pragma once

#include "view/patcherview.h"

void patcherview_addfindmessages(zubclass* c);
void find_updatelater(_patcherview* x);  // its boxes changed: what is found may, too
void find_forgetmaster(_patcherview* x); // the object that searched for the view is gone

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
