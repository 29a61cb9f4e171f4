// Folders of the operating system, and whole folders copied and deleted.
//
// Any thread. Copying and deleting take as long as they take.
#pragma once

#include "zub/path.h"

#include <string>

// Paths of the operating system. Folders that the program writes to are made when they are missing;
// a desktop may not exist.
enum class systemfolder { home, desktop, documents, application_support, shared, applications };
std::string system_folder(systemfolder which);

struct bundle;

extern "C" {
long zub_debug_is_debugger_attached(); // always 0

void cocoa_utils_appsupportfolderpath(t_pathid* path);
void cocoa_utils_do_appsupportfolderpath(t_pathid* path, long domains); // 1: the user's
void cocoa_utils_usersharedfolderpath(t_pathid* path); // unchanged when there is none

// 0, 1 when there is no such item, or an error code. An empty name is the folder itself.
long cocoa_utils_path_deletefolder(t_pathid path, const char* name);
// Replaces what is there. Leaves out items whose path holds one of the excluded names anywhere.
// A folder is never copied onto itself, into itself, or onto one that holds it.
long cocoa_utils_path_copyfolder(t_pathid source, t_pathid destination, const char* name,
                                 t_pathid* newpath, _atomarray* excluded);
bundle* cocoa_utils_get_zub_bundle(short* release); // *release: 0
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
