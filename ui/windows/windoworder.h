// The windows on the desktop in the order in which they lie there, by native handle.
#pragma once

extern "C" {
void* cocoa_utils_topwindow();              // the frontmost, or null
void* cocoa_utils_bottomwindow();           // the backmost, or null
void* cocoa_utils_nextwindow(void* window); // the one behind it; null for the last
void* cocoa_utils_prevwindow(void* window); // the one before it; the backmost for the frontmost
void windoworder_putbehind(void* window, void* other); // directly
void cocoa_utils_zoom(void* window);                   // as the button in its title bar
void cocoa_utils_miniaturizeall();
long windoworder_activateprocess(long pid); // asks for its front window; -1: it has none
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
