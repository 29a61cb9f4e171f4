// Dictionaries that outlive the patchers that left them here, by name, and whether patchers are
// being restored from them. They are kept in memory only; patcher/saving/recovery.h writes which
// patchers are open. The workspace may be null, as it is once the program ends. Main thread.
#pragma once

#include "zub/base.h"

struct _dictionary;

extern "C" {
void* zubworkspace_getglobal();

// The workspace owns the dictionary. One of the same name goes.
long zubworkspace_adddata(void* workspace, symbol* name, _dictionary* data);
long zubworkspace_getdata(void* workspace, symbol* name, _dictionary** data); // stays its own
void zubworkspace_removedata(void* workspace, symbol* name);

void zubworkspace_set_inside_restore(void* workspace, long inside); // these nest
long zubworkspace_inside_restore(void* workspace, char* flag = nullptr);

// While the program may quit, there is a copy of all data.
void zubworkspace_notifymightquit(void* workspace);
void zubworkspace_notifywillquit(void* workspace);
void zubworkspace_notifyquitcancelled(void* workspace);
long zubworkspace_writetodisk(); // writes nothing: -1

// The documents with a window.
long zubworkspace_hasclient(void* workspace, void* x);
long zubworkspace_addclient(void* workspace, void* x);
void zubworkspace_removeclient(void* workspace, void* x);
void zubworkspace_removeclient_sync(void* workspace);
void zubworkspace_notifychange(void* workspace, void* x);
}
extern void (*g_zubworkspace_changed)(); // called when one comes, goes or differs; or null

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
