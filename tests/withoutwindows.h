// What a test can set of the missing windows.
#pragma once

struct symbol;
struct _dictionary;
struct t_jgraphics;

extern int g_chosenitem;          // the answer of popup menus; 0 when nothing is chosen
extern long g_heldmodifiers;      // MODIFIER_ bits
extern symbol* g_labelledcommand; // the one command that has a label: its name
extern t_jgraphics* g_viewcanvas; // where views paint; null while nothing is painted

// An index of files, as browser/search/filedatabase.h describes it. Null: there is none.
extern long (*g_searchfiles)(_dictionary* result, _dictionary* query);
extern void* g_filelistener;

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
