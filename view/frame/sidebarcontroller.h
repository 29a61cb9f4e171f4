// Decides what the sidebar of a window shows: knows its tabs, makes their pages and remembers
// width and page. The frame places the pages.
//
// Made with the view that has the window, which frees it.
#pragma once

#include "zub/base.h"

struct _patcherview;

extern int8_t g_newpatchershowsdrawer; // a preference: new patchers open with their sidebar

extern "C" {
void drawercontroller_initclass();
void* drawercontroller_new(void* view);

symbol* drawercontroller_defaulttab(void* x);
// Shows the page of a tab, or leaves the sidebar as it is when nobody can make it.
void drawercontroller_clicked(void* x, symbol* tab);
void drawercontroller_inspector(void* x, long editname); // so that one can type the name
void drawercontroller_reference(void* x);
void drawercontroller_mappings(void* x);
void drawercontroller_lessonlist(void* x); // in place of a lesson's page, which its tab brings back
void drawercontroller_search(void* x);
void drawercontroller_openatstart(void* x);          // where the user wants it
long drawercontroller_canshow(void* x, symbol* tab); // somebody can
}

// The tabs, under the names that are shown.
enum SidebarTab {
    INSPECTOR_TAB,
    REFERENCE_TAB,
    CONSOLE_TAB,
    LESSONS_TAB,
    SNAPSHOTS_TAB,
    MAPPINGS_TAB,
    SEARCH_TAB,
    SIDEBAR_TABS
};
symbol* sidebar_tabname(SidebarTab tab);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
