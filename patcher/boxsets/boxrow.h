// All boxes of a patcher in a row, for whoever looks at the places of all. Their list lies all over
// the memory: among 10,000 boxes, the processor would wait longer for its elements than all else
// takes. Main thread.
#pragma once

#include <vector>

struct _jbox;
struct _jpatcher;

// In no order, until a box comes or goes. Made when it is first asked for.
const std::vector<_jbox*>& boxrow(_jpatcher* x);

// For the patcher, which tells of each box.
void boxrow_add(_jpatcher* x, _jbox* box);
void boxrow_remove(_jpatcher* x, const _jbox* box);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
