// Path names on their way to the disk.
#pragma once

#include "zub/path.h"

#include <string>

// The operating system's path that a path name of any form stands for, whether it exists or not.
// False when a folder that the name begins with is missing.
bool pathname_todisk(const char* pathname, std::string& path);

std::string pathname_followed(const std::string& pathname); // see path_followed

t_pathid folder_ofpathname(const char* pathname); // 0 when there is no such folder

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
