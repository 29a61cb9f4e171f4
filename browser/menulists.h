// The menus of examples and of patchers that set something up.
#pragma once

#include "zub/base.h"

#include <cstdint>

struct t_jmenu;
struct _jcommand;

extern "C" {
void examples_enumerate(t_jmenu* menu, _jcommand* command);
long examples_filter(uint32_t type, const char* name); // other than 0: leave it out
// They do nothing when there is no such entry.
void examples_fromcmd(long item);
void examples_fromname(const char* name);
void examples_openfile(const char* name, short folder);

void prefeditors_enumerate(t_jmenu* menu, _jcommand* command);
long prefeditors_filter(uint32_t type, const char* name);
void prefeditors_fromcmd(long item);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
