// A window that says how far a long task of the main thread is, and lets the user cancel it. It
// comes up when the task takes longer than a moment. Other windows wait meanwhile.
#pragma once

extern "C" {
void* progress_new(const char* title);
// From 0 to 1, and what is being done. 0 once the user has cancelled, else 1. Handles events: what
// isn't held may be gone afterwards.
long progress_update(void* x, double done, const char* what);
void progress_free(void* x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
