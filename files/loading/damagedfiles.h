// What the console says of patcher files that can't be read. Main thread.
#pragma once

struct _dictionary;

void post_damaged(const char* name);
void post_missing_patcher(const char* name); // it can be read, but holds none

// The file's dictionary, which the caller owns. Null after two lines in the console: which file is
// damaged, and where.
_dictionary* parse_patcherfile(const char* name, const char* text, long length);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
