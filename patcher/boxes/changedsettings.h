// Which settings of a control or an object messages have changed in a part since that began. Its
// file says another thing, and a newer one mustn't take them back. Any thread may note them.
#pragma once

#include "zub/base.h"

#include <vector>

struct _jbox;
struct _jpatcher;

void changedsettings_note(_jbox* box, symbol* name);
std::vector<symbol*> changedsettings_of(const _jbox* box);
void changedsettings_forget(const _jbox* box); // it goes, or its file was saved with them

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
