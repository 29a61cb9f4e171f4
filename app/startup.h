// Brings the system up and down, in the order in which its parts need each other. Main thread.
#pragma once

#include <cstdint>

extern "C" {
void zub_early_startup();  // the kernel, before there is any window
long zub_startup();        // the rest; not 0 when the application has to quit
void zub_startup_phase2(); // files may be opened from here on; nobody calls it
void zub_shutdown();

// Safe mode, in which packages stay out, is on when Shift, Alt and Ctrl are held.
void detect_safemode();

void fill_upcalls();     // puts the application's functions where the kernel asks for them
void fill_windowcalls(); // and those of windows where patchers do

// Options for audio and MIDI, as a program that hosts this one hands them over.
void plug_setoptions(int64_t audio, int64_t midi, void* extra);
void plug_getoptions(int64_t* audio, int64_t* midi, void** extra);
void qdv_init(); // does nothing
void qdv_idle(); // runs the main queue once

// Called with the name of each step before it begins, for tests and measurements; may be null.
extern void (*g_startup_step)(const char* name);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
