// Cords that move by themselves for a moment. Main thread.
#pragma once

#include "zub/base.h"

struct _jpatchline;
struct _jpatchline_animation;

extern "C" {
// The cord swings like a spring. 0 when it doesn't, as nobody moves the cords of its patcher now.
long jpatchline_wiggle(_jpatchline* line, double milliseconds);
void jpatchline_cancelanimations(_jpatchline* line);
// Its loose end runs back to where the cord came from; then the cord is freed. At once when it
// can't move.
void jpatchline_free_animated(_jpatchline* line, double milliseconds);
void jpatchline_animate(_jpatchline* line, _jpatchline_animation* record, double progress,
                        long done);

// All cords swing, as when they have become curves.
void jpatchlineanimator_start(double milliseconds);
double jpatchlineanimator_progress(); // 1 while it rests
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
