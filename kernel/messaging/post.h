// What the console and the start-up need of posting.
#pragma once

#include "zub/post.h"

// Kinds of console lines.
enum { POST_KIND_POST = 0, POST_KIND_ERROR = 1, POST_KIND_WARNING = 2, POST_KIND_BUG = 3 };

extern thread_local constinit long g_postcount; // lines that this thread has posted

extern "C" {
symbol* postrow_refname(void* x); // how the console calls an object; the empty symbol for nobody
long cpost_isenabled();           // whether cpost writes
void object_postdictionary(void* x, void* dictionary);

// The console calls it for each error that it receives; `name` is how it calls the object.
void error_dispatch(void* x, const char* name, const char* line);

void error_initclass(); // the "error" box
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
