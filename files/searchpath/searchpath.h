// The lists of folders in which files are found, and what start-up puts there.
//
// Main thread.
#pragma once

#include "zub/path.h"

#include <string>
#include <vector>

extern "C" {
extern pathlink* s_pathlist_search;
extern pathlink* s_pathlist_startup;
extern pathlink* s_pathlist_help;
extern pathlink* s_pathlist_default;
extern pathlink* s_pathlist_support; // the resources of a standalone

// False for the folder that holds all others, and says so.
bool path_maysearchbelow(t_pathid id);

// Steps of path_init.
void path_getplugpaths();   // finds the support folder
void path_buildresources(); // the support folder and what is in it
void path_getapppaths();    // the application's folder
void path_setsupportpath(t_pathid id);

// Adds all folders below `id`, as parts of the tree under `root`.
void path_addsubfolders(pathlink** list, t_pathid id, t_pathid root);

// While on, walks leave out folders with the names that path_addtoskiplist got. Off forgets these.
void path_setskipping(long on);

// The folders of the support folder and of packages that are searched; ends with a null.
const char* const* packages_getsearchpaths();

// Folders that were put on the search path and are missing join it as soon as they come.
void path_awaitmissing();

// Something in a folder of the search path has changed.
void path_pathcache_notifyfolderchanged(void* ignored, t_pathid id);

// In the default folder and those that are searched with it.
long path_locatefile_defaultsearchpath(char* name, t_pathid* id, uint32_t* type,
                                       const uint32_t* types, short count);

// In the folders of the patcher that is being worked on, and of its document.
long path_locatefile_besidepatcher(char* name, t_pathid* id, uint32_t* type, const uint32_t* types,
                                   short count);

long path_defaultisfixed(); // 1 while a project or start-up keeps the default folder as it is

// Messages of the object "zub".
void zub_setsearchpath(void* zub, symbol* selector, long argc, atom* argv);
void zub_setsearchpath_nonrecursive(void* zub, symbol* selector, long argc, atom* argv);
void zub_sethelppath(void* zub, symbol* pathname);
void zub_setactionpath(void* zub, symbol* ignored);
void zub_sendapppath(void* zub, symbol* receiver);
void zub_pathtest(void* zub, symbol* name, long number);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
