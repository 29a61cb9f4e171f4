// What one searches for in pages, in place of the view's own find bar, which has to have a window.
#pragma once

#include "zub/sysmem.h"

#include <cstring>
#include <string>

inline std::string s_findtext;
inline void view_getfindtext(void*, char** text) {
    *text = (char*)sysmem_newptr((long)s_findtext.size() + 1);
    strcpy(*text, s_findtext.c_str());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
