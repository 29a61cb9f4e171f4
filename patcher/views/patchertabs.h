// The patchers that a window shows as tabs. The outermost patcher of the window hosts them: it
// keeps an ordered list of entries, one of which, the root entry, stands for itself.
//
// Each change of the list or of a name is the notice "tabschanged" to the host's views. Main
// thread.
#pragma once

#include "patcher/records.h"
#include "zub/jpatcher.h"

enum { SHOWONTAB_NOT, SHOWONTAB_PARENT, SHOWONTAB_TOP };

// Hangs on each patcher (records.h).
struct patchertabs {
    _linklist* list = nullptr; // of entries, while it hosts some
    object* entry = nullptr;   // its own, which it owns
    int8_t showroot = 1;
};

// The patcher's own entry, or null.
inline object* patcher_tabentry(const _jpatcher* x) {
    return peek_record<patchertabs>(x).entry;
}

// Belongs to its patcher. Its attributes are "tabname" and "tabpatcher".
struct patchertabimpl {
    object header;
    void* obex;
    int64_t showontab; // of a root entry: whether it is listed
    int64_t ownmode;   // of a root entry: what "showontab" is again once there are no tabs
    _jpatcher* host;   // null while no list has it
    _jpatcher* tabpatcher;
    _jbox* tabbox; // that holds the patcher; gives the place among the others
};

extern "C" {
void patchertabimpl_initclass();
void* patchertabimpl_new(void* patcher, long mode);
void patchertabimpl_setshowontab(void* tab, long mode);
long patchertabimpl_getshowontab(void* tab);
void patchertabimpl_addtab(void* tab, void* host);
void patchertabimpl_findhost(void* tab); // for its mode, unless its patcher hosts tabs itself
void patchertabimpl_updatename(void* tab);

void jpatcher_set_showrootpatcherontab(void* host, long on);
void jpatcher_set_showontab(void* patcher, long mode);
void jpatcher_imbedtabs(void* patcher); // that got a box
void jpatcher_resorttabs(void* host);
// The patcher of a tab, or null.
void* jpatcher_gettabpatcherbyname(void* host, symbol* name);
void* jpatcher_gettabpatcherbyindex(void* host, long index);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
