// The suffixes that names may go without.
#pragma once

#include "zub/fileformat.h"

#include <string_view>
#include <vector>

// Of each type in order. `most` for each type.
std::vector<symbol*> suffixes_tried(const uint32_t* types, short count, long most);
// Where the part of a name begins that its type is looked up by: its suffix, or for ".xml" both
// suffixes ("a.zubref.xml"). The name's end when it has none.
size_t suffix_start(std::string_view name);
// Whether the name ends with a suffix of one of the types.
bool has_suffix_of(std::string_view name, const uint32_t* types, short count);
// Whether files with the suffix may be of several types: only their content tells.
bool suffix_isambiguous(std::string_view suffix);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
