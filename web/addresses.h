// Addresses of pages, as patchers hold them: a file along the search path, or beside the patcher,
// by its name alone ("file://index.html"), so that both can move.
//
// Main thread.
#pragma once

#include "zub/path.h"

#include <string>
#include <string_view>

// "%" and two hexadecimal digits become the byte that they stand for; all else stays.
std::string cwebRemoveEscapeChars(const char* text);

// Other bytes than letters, digits and usual signs become "%" and two hexadecimal digits. A "?"
// stays where a query is written, and becomes part of the name in a path.
std::string escape_for_url(std::string_view text, bool isQuery);

// The form for the patcher of this box. It may also come as a path or a name, as dropped files do.
symbol* cweb_fileurl_removepath_insearchpath(void* box, symbol* url);

// The file of such an address, as that box finds it. `name` has room for a path name.
bool find_page(void* box, const char* url, char* name, t_pathid* folder);

// The address to load: files are found as that box finds them. What isn't found stays as it is.
std::string complete_fileurl(void* box, const char* url);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
