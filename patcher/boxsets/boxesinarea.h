// The boxes of a patcher that lie in an area: those under the mouse, and those that a new one must
// not cover. Found in a row of all places: the boxes themselves lie all over the memory, and among
// 10,000 of them the processor would wait longer for each than all else takes. Main thread.
#pragma once

#include "zub/jgraphics.h"

#include <vector>

struct _jbox;
struct _jpatcher;

// In no order. A box that moved of late may be there twice.
std::vector<_jbox*> boxesinarea_find(_jpatcher* x, bool presentation, const _rect& area);

// For the patcher, which tells of each box.
void boxesinarea_add(_jpatcher* x, _jbox* box);
void boxesinarea_remove(_jpatcher* x, const _jbox* box);
void boxesinarea_moved(_jpatcher* x, _jbox* box);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
