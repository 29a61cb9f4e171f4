// Lines for the console beside those of "zub/post.h".
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// An error that must not pass unseen: the window of the object's patcher shows it until the user
// dismisses it. Without a window it is posted. Main thread.
void object_error_obtrusive(void* x, const char* format, ...) __attribute__((format(printf, 2, 3)));

// What all posts come to. Any thread. `kind` 0 is a mere post, 1 an error, 2 a warning, 3 a bug.
// With `flags` 7 the text is a whole line or the end of one, with 2 a piece to which more comes.
void object_poststring(void* x, long kind, long flags, char* text); // the text stays as it is

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
