// Cords with one loose end, which gestures pull.
#pragma once

#include "zub/jpatchline.h"

struct _dictionary;

// From a port of a box. `looks`, which may be null, is what jpatchline_getformatting answered for
// another cord. Null when there is no such port.
_jpatchline* new_loose_cord(_jbox* box, long port, bool isoutlet, _pt end, _dictionary* looks);
void move_loose_end(_jpatchline* line, _pt end);

// In an undo step of its own, or in the one that is open. A cord that isn't accepted is freed.
bool connect_loose_cord(void* controller, _jpatchline* line, _jbox* box, long port);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
