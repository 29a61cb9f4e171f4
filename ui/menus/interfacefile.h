// The interface file: commands, menus, the menu bar and toolbars, as JSON.
//
// Some keys have alternatives, which are looked for in a fixed order: "label" before "label_mac",
// and for lists "commands_runtime" before "commands".
#pragma once

#include "zub/base.h"
#include "zub/menu.h"

#include <vector>

struct _dictionary;

extern "C" {
// 0 when it was read, else what the reader of the file says, or -1 when there is nothing to read.
long jmenu_interface_fromjsonfile(const char* name, short folder);
long jmenu_interface_fromdictionary(_dictionary* interface);
_dictionary* jmenu_interface_getdictionary(); // of the last file, or null

_jcommand* jcommand_fromdictionary(_dictionary* d);
t_jmenu* jmenu_fromdictionary(_dictionary* d);
}

symbol* jmenu_platform_getsym(_dictionary* d, const char* key); // the empty symbol: none
long jmenu_platform_getlong(_dictionary* d, const char* key);
// Texts as symbols. False when the dictionary has no such list.
bool jmenu_platform_getatomarray(_dictionary* d, const char* key, std::vector<atom>& atoms);
std::vector<atom> jmenu_stringstosymbols(long count, const atom* atoms);
// Null without the key.
symbol* jmenu_getsym(_dictionary* d, symbol* key);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
