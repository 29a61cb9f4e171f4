// What whoever changes cords and boxes calls first, so that an open transaction of the patcher
// remembers how they were. Nothing happens without one, or when it remembers already.
#pragma once

typedef struct _jbox _jbox;
typedef struct _jpatchline _jpatchline;

// The corners of a cord, and which of them follow its ends. Also before the cord goes.
void edits_keepcorners(_jpatchline* line);
// The cord has both its ends from now on: before, there was none between these ports.
void edits_keepnewcord(_jpatchline* line);

// The order in which an outlet sends, which follows the places of the boxes that hear it.
void edits_keepsendorder(_jbox* from, long outlet);
void edits_keepsendorders(_jbox* to); // of all outlets that send to the box

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
