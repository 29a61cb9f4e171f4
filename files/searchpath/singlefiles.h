// Single files outside the folders of the search path that are found by their name alone, because
// people have saved them. A small file among the settings keeps the list from one start to the
// next.
//
// Any thread, but for reading.
#pragma once

extern "C" {
void singlefiles_read(); // once, when the search path stands: whatever is there can be found again
void singlefiles_add(const char* pathname);
void singlefiles_remove(const char* pathname);
long singlefiles_exists(const char* pathname); // in the list, be the file there or not
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
