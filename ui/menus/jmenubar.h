// Menu bars: named lists of menus, whose menus stand in the menu bar of the application.
#pragma once

#include "ui/menus/jmenu.h"

struct _dictionary;

struct jmenubar {
    object ob;
    symbol* id;
    std::vector<t_jmenu*>* menus; // not owned
};

extern int8_t g_zub_nostatusitem; // the menus of patchers leave out the console

extern "C" {
void jmenubar_initclass();
// With the position -1 the menus appear nowhere. Names of no menu are skipped.
jmenubar* jmenubar_new(symbol* id, long position, long count, atom* names);
void jmenubar_addmenu(jmenubar* bar, t_jmenu* menu, long position);
// A list key that begins with "_" makes a bar that isn't shown. Without an id the dictionary's own
// is taken.
jmenubar* jmenubar_fromdictionary(_dictionary* d, symbol* id, const char* listkey);
void jmenubar_free(jmenubar* bar); // the menus stay
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
