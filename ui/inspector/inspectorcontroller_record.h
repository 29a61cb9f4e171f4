// The controller of an inspector from within. See inspectorcontroller.h.
#pragma once

#include "ui/inspector/inspectorpatcher.h"
#include "ui/inspector/jinspector.h"
#include "zub/dictionary.h"

#include <vector>

struct _patcherview;
struct qelem;

struct inspectorcontroller {
    object header;
    void* obex;
    inspectorpatcher window;
    _patcherview* tracked; // whose selection is inspected; or null
    object* holder;        // the window in whose sidebar it is
    object* patchermode;   // the patcher, which is inspected while nothing is selected
    int searchwaits;       // how often its text is still to come into the search field
    qelem* checker;
    _dictionary* columnwidths; // when the view was hidden
    long viewindex;
    int8_t sidebar;
    int8_t showpatcher; // also in the sidebar, while nothing is selected
    int8_t dragging;    // the selection isn't final yet, as in an edit
    int8_t editing;
    int8_t pending; // the selection changed during an edit
    int8_t forced;  // the next check makes the rows anew
};

using inspectedobjects = std::vector<void*>;

extern int8_t g_inspector_showpatcher; // in new sidebars, while nothing is selected
// In the preferences.
extern _rect g_inspector_rect;   // of the window
extern long g_inspector_lasttab; // or -1
void inspector_definepreferences();
void inspector_keeprect(const _rect& rect);

inline jinspector* inspector_of(const inspectorcontroller* x) {
    return x->window.inspector;
}

inline objectlist* inspected(const inspectorcontroller* x) {
    return inspector_of(x) ? inspector_of(x)->parts->inspectees : nullptr;
}

void inspector_show(inspectorcontroller* x, const inspectedobjects& shown); // none: a hint
// Sections stay open or closed, and the place stays, also for several objects.
void inspector_showanew(inspectorcontroller* x, const inspectedobjects& shown);
bool inspector_shows(const inspectorcontroller* x, const inspectedobjects& wanted);
bool inspector_offerspatcher(const inspectorcontroller* x);
void inspector_settitle(inspectorcontroller* x); // what it shows may have another name now

// For tabs that nobody clicked: the next objects don't open on them.
void inspectorcontroller_showtab(inspectorcontroller* x, long tab);

void inspectorcontroller_addcommands(zubclass* c);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
