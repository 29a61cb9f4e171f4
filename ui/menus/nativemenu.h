// Plain trees of titled entries, from which the menu bar and popup menus are built when they open.
// The commands' menus (jmenu.h) write into them; boxes and plug-ins do through the functions of
// zub/menu.h, whose names begin with "sysmenu_".
//
// One record serves as a menu and as an entry of one. Entries count from 1: an index without an
// entry changes nothing and answers 0.
#pragma once

#include "files/types/filetype.h"
#include "zub/base.h"

#include <cstdint>
#include <vector>

struct _jm {
    object ob;
    void* obex;
    std::vector<_jm*>* items; // which it owns
    symbol* title;
    symbol* hint; // shown where shortcuts stand; null: none
    int64_t id;   // of the command; 0: none
    _jm* submenu; // not owned
    object* reference;
    uint32_t referencekind;
    int8_t separator;
    int8_t enabled;
    int8_t checked;
    int8_t header;
    int8_t hidden; // for now
};

constexpr uint32_t reference_jmenu = filetype("jmen");

extern "C" {
void jm_initclass();
_jm* jm_new(long unused, const char* title);
void jm_delete(_jm* menu);
void jm_appenditem(_jm* menu, const char* text);
void jm_appendseparator(_jm* menu);
long jm_itemcount(_jm* menu);
void jm_deleteallitems(_jm* menu);
void jm_deleteitem(_jm* menu, long index);
void jm_setitem(_jm* menu, long index, long enabled);
void jm_checkitem(_jm* menu, long index, long checked);
void jm_getcheck(_jm* menu, long index, long* checked);
void jm_setheader(_jm* menu, long index, long header);
void jm_settext(_jm* menu, long index, const char* text);
void jm_gettext(_jm* menu, long index, char* text); // room for 2048 bytes
void jm_gettitle(_jm* menu, char* text);            // the same
void jm_setcmdid(_jm* menu, long index, long id);
long jm_getid(_jm* entry);
void jm_assignsubmenu(_jm* menu, long index, _jm* submenu);
void jm_setreference(_jm* menu, uint32_t kind, void* x);
void* jm_getreference(_jm* menu, uint32_t kind); // null for another kind
long jm_gethelp();                               // -1: there is no Help menu
void jm_copyitems();
}

_jm* jm_entry(const _jm* menu, long index); // or null

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
