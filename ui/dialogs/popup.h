// A short text in a bubble that points at an object's box and goes by itself. When texts come
// faster than they can be shown, the last one counts.
#pragma once

extern "C" {
// Each object has its own. Whoever made it frees it before the object goes.
void* popup_new();
void popup_free(void* popup); // or null
// Any thread. Nothing is seen when no window shows the box of `x`.
void popup_show(void* popup, void* x, const char* text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
