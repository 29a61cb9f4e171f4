// The lists of folders in which files are found, and what start-up puts there.
//
// Main thread.
#pragma once

#include "zub/path.h"

extern "C" {
extern pathlink* s_pathlist_search;
extern pathlink* s_pathlist_startup;
extern pathlink* s_pathlist_help;
extern pathlink* s_pathlist_default;

// Steps of path_init.
void path_getplugpaths();   // finds the support folder
void path_buildresources(); // the support folder and what is in it
void path_getapppaths();    // the application's folder
void path_setsupportpath(t_pathid id);
}
