// Files that came with the program, wherever it was installed. Whoever installs it again replaces
// them, and whoever removes it deletes them: what people make of them goes elsewhere.
//
// Any thread.
#pragma once

#include "zub/path.h"

#include <string>

bool disk_isoriginal(const std::string& path); // of the operating system
bool path_isoriginal(t_pathid folder, const char* name);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
