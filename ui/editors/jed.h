// Text editor windows. One edits a file, or a text that belongs to an owner: the owner gets the
// text back when the window closes or saves, and may take over commands, saving and closing.
//
// Main thread.
#pragma once

#include "zub/base.h"

struct binbuf;

extern "C" {
void* jed_new(void* owner, long flags); // without an owner it stands alone. Flag 1: hidden
void* jed_open();                       // asks for the file
// In new windows, each with a line in the console when there is nothing to show. 0 when shown.
long jed_openfile(const char* name, short path);
void jed_binbuf(binbuf* messages);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
