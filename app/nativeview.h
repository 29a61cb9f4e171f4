// Windows of the display server that others draw into, such as engines with a process of their own.
//
// Main thread.
#pragma once

extern "C" {
// White, not yet shown, and gone after the running event unless somebody retains it. Null without a
// display.
void* cocoa_utils_new_autoreleased_nsview();
void cocoa_utils_retain(void* view);
void cocoa_utils_release(void* view); // the last one closes the window

unsigned long nativeview_window(void* view); // as the server knows it
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
