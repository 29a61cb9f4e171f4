// What start-up loads, whether the program is a standalone, and its version.
//
// Main thread.
#pragma once

#include "zub/objectfiles.h"
#include "zub/path.h"

extern "C" {
// Load the folder of that name, "init" or "extensions". A subfolder "disabled" is left out.
void startup_load(const char* name);
void startup_load_from_packages(const char* name); // their top levels only
void startup_doload(t_pathid id);
void startup_load_one(uint32_t type, const char* name, t_pathid id);
long startupfile(const char* name, t_pathid id, uint32_t type); // 1 when something was made

// A standalone is a bundle with a collective of its own name among its resources.
long single_check(); // 1 or 0
void single_filename(char* name);
void single_open();             // notes that its collective is to be opened
void single_checkappforfiles(); // opens it
void get_zubversion();          // sets the kernel's version number

void onecopy_init();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
