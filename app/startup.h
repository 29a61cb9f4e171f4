// Brings the system up and down, in the order in which its parts need each other. Main thread.
#pragma once

#include "zub/retired.h"

extern "C" {
void zub_early_startup();  // the kernel, before there is any window
long zub_startup();        // the rest; not 0 when the application has to quit
void zub_startup_phase2(); // files may be opened from here on; nobody calls it
void zub_shutdown();

// Safe mode, in which packages stay out, is on when Shift, Alt and Ctrl are held.
void detect_safemode();

void fill_upcalls();     // puts the application's functions where the kernel asks for them
void fill_windowcalls(); // and those of windows where patchers do

// Called with the name of each step before it begins, for tests and measurements; may be null.
extern void (*g_startup_step)(const char* name);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
