// The places of all boxes of a patcher in a row, for whoever asks what lies somewhere. The boxes
// themselves lie all over the memory: among 10,000 of them, the processor would wait longer for
// each than all else takes. Main thread.
#pragma once

#include "zub/jgraphics.h"

#include <vector>

struct _jbox;
struct _jpatcher;

// In no order. A box that moved of late may be there twice.
std::vector<_jbox*> boxes_touching(_jpatcher* x, bool presentation, const _rect& area);

// For the patcher, which tells of each box.
void boxrow_add(_jpatcher* x, _jbox* box);
void boxrow_remove(_jpatcher* x, const _jbox* box);
void boxrow_moved(_jpatcher* x, _jbox* box);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
