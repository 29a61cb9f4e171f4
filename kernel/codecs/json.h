// What only the kernel uses of JSON.
#pragma once

#include "zub/json.h"

// Objects and arrays in each other, as deep as a text may go: what is read is freed recursively.
constexpr int64_t json_max_nesting = 2000;

extern "C" {
// Start-up of the classes. Making the first reader or writer does it, too.
void jsonreader_initclass();
void jsonwriter_initclass();

// A value as text already, to stand in its place in what is written later, `depth` levels inside:
// whoever writes much needn't hold all of it as dictionaries. Null when the text is incomplete. The
// value stays the caller's.
object* jsontext_new(atom* value, long depth);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
