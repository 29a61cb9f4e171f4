// Moves the cords of a patcher for a while: calls "animate" of each every 33 milliseconds. Main
// thread.
#pragma once

struct _jpatchline;
struct _jpatchline_animation;
struct _jpatcheranimator;

extern "C" {
_jpatcheranimator* jpatcheranimator_get(void* patcher); // made at the first call; or null
// The last call tells that it is done. 0 when there will be none.
long jpatcheranimator_addtask(_jpatcheranimator* x, _jpatchline* line,
                              _jpatchline_animation* record, double milliseconds);
void jpatcheranimator_canceltasks(_jpatcheranimator* x, _jpatchline* line);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
