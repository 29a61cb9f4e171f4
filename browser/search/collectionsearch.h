// Names of collections in the file browser.
#pragma once

#include <string>

typedef struct _dictionary _dictionary;

// Those that a text in lower case begins: "collections" (the user's), "velloc" (the program's) and
// "packages", in a dictionary under "sqlresult". Always 1.
long unibrowser_search_autocomplete_collections(std::string prefix, _dictionary* result);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
