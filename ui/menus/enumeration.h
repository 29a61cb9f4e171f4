// Lists in menus: commands whose entries change while the program runs, as recent files, templates
// and windows do. When a menu opens or a watched folder changes, whoever knows the entries is asked
// to remove the old ones and add the new ones.
#pragma once

#include "ui/menus/jmenu.h"

// A file in a list, found by the id or the text of its entry.
struct jenum {
    object ob;
    symbol* name;
    int16_t folder;
    uint32_t type;
    int64_t data;
};

extern "C" {
void enumeration_initclasses();

void jmenu_enumerate(t_jmenu* menu, _jcommand* command);
void jmenu_invalidate(t_jmenu* menu, void* target); // all lists of the menu

jenum* jenum_new(uint32_t type, const char* name, short folder, int64_t data);

void jcommand_watchpath(_jcommand* command, short folder, long data);
long jcommand_iswatchingpath(_jcommand* command, short folder);
}

// Under which the menu of a listed folder is found.
symbol* folder_menu_name(const char* folder, const char* suffix, short parent);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
