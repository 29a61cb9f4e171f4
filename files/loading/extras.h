// The Extras menu: the patchers in the "extras" folders of the program and of packages.
//
// Main thread.
#pragma once

#include "zub/path.h"

extern "C" {
void extras_initdefault();
void extras_setpath(t_pathid id); // for translations
void extras_enumerate(void* menu, void* command);
void extras_packages_enumerate(void* menu, void* command);
long extras_filter(uint32_t type, const char* name); // 1: leave it out
// 0 when there was such an item.
long extras_fromcmd(long item);
long extras_packages_fromcmd(long item);
long extras_fromname(const char* name);
void extras_openfile(const char* name, t_pathid id);
void extras_update(); // when packages change
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
