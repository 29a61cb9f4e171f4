// Names as callers give them.
#pragma once

#include "files/paths/pathobject.h"

#include <functional>
#include <string>

// The folder and the name in it. With identifier 0 the name may be a path name, whose folder has to
// exist. False when there is no folder.
bool locate_item(const char* name, t_pathid id, pathobject* record, std::string& leaf);

// Replaces a file, or makes it. `write` gets an open file to fill and returns 0 or an error code,
// and then the old file stays.
long path_replacecontent(const char* name, t_pathid id, uint32_t type,
                         const std::function<long(int)>& write);

// The file that new files take their dates and type from; empty when there is none.
std::string path_getexistingfile();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
