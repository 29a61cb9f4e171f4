// What only the kernel uses of JSON.
#pragma once

#include "zub/json.h"

// Objects and arrays in each other, as deep as a text may go: what is read is freed recursively.
constexpr int64_t json_max_nesting = 2000;

extern "C" {
// Start-up of the classes. Making the first reader or writer does it, too.
void jsonreader_initclass();
void jsonwriter_initclass();

// Stands for a list in a dictionary that is written later, `depth` levels inside. Its elements
// become text at once: whoever writes many needn't hold all of them as dictionaries.
object* jsonlist_new(long depth);
// The value stays the caller's. -1 when the text is incomplete, as what is written then is, too.
long jsonlist_add(object* list, atom* value);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
