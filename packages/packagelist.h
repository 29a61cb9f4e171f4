// What the sources of packages share: the folders that hold packages, the list and its start-up.
// Main thread.
#pragma once

#include "packages/packages.h"
#include "zub/dictionary.h"

#include <string>
#include <vector>

constexpr char PACKAGE_INFO[] = "package-info.json";
constexpr t_pathid NO_ROOT = 0x7fff; // never a folder: don't hand it to functions that take one

// The folders that hold packages. The user's is missing until something is put there.
extern t_pathid package_path_vx9, package_path_app, package_path_user;
extern std::vector<t_pathid> package_paths; // those that are there, in the order of reading
t_pathid packages_makeuserroot();           // 0 when it can't be made

_dictionary* packages_list();             // by name; null before it was read for the first time
_dictionary* packages_info(symbol* name); // or null
bool packages_held();                     // in safe mode, or while the user's older ones are copied
_dictionary* packages_readinfo(t_pathid package); // a new one, or null
// A text of a dictionary; empty when it has none.
std::string info_text(_dictionary* info, symbol* key);
long info_number(_dictionary* info, symbol* key, long otherwise = 0);

// Names of packages that were removed while the program runs, and stay out of the list.
void packages_setremoved(symbol* name, bool removed);

// Enabled, as is the package that it extends.
bool packages_isused(symbol* name);

// The last steps of reading the list: the packages' folders join the search path.
void packages_joinsearchpath();
void packages_initclass();

extern bool packages_started;   // start-up has installed and removed what waited
extern bool packages_instartup; // it does so now, and nothing has to wait

// While one of these lives, the folders that hold packages aren't watched: for changes that the
// program makes itself.
class PackagesUnwatched {
public:
    PackagesUnwatched();
    ~PackagesUnwatched();
    PackagesUnwatched(const PackagesUnwatched&) = delete;
};
void packagewatcher_update(); // watches folders that have come since

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
