// What shows the messages in a cord: probes under the mouse, and watchpoints.
//
// Main thread, but for jpatchline_eventprobe_setdata.
#pragma once

#include "patcher/cords/jpatchline.h"

extern "C" {
// --- The value of a signal. Its source answers messages named after the cord's type.

void jpatchline_startprobe(_jpatchline* line, long* result);
void jpatchline_endprobe(_jpatchline* line);
// `atoms` is the caller's, with room for `count`. None when the source has no value.
void jpatchline_getprobevalue(_jpatchline* line, void* attribute, long* count, atom** atoms);
// The dashes of the cord travel while the value isn't zero. `redraw` is set when it looks
// different.
void jpatchline_showprobe(_jpatchline* line, long value, char* redraw);
void jpatchline_exitprobe(_jpatchline* line, char* redraw);

// --- The last message, while outlets keep it ("eventprobing")

void jpatchline_eventprobe_start(_jpatchline* line); // views hear "watchpoint_gotmessage"
void jpatchline_eventprobe_stop(_jpatchline* line);
void jpatchline_eventprobe_setdata(_jpatchline* line, symbol* selector, long count, atom* atoms);
// Nothing (a null selector) when none has passed since the cord was connected. True when there were
// more atoms.
long jpatchline_eventprobe_getdata(_jpatchline* line, symbol** selector, long* count, atom** atoms);
void jpatchline_eventprobe_cleardata(_jpatchline* line);

// --- Watchpoints. A cord keeps number and flags of its own while it isn't connected.

void jpatchline_addwiretap(_jpatchline* line, long id, long flags);
void jpatchline_removewiretap(_jpatchline* line);
void jpatchline_disablewiretap(_jpatchline* line);

// --- The cord is marked while the debugger has stopped at it.

void jpatchline_pulsate(_jpatchline* line, long on);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
