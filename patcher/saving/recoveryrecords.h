// What is kept of open patchers to bring them back after a crash: their files, windows and the logs
// of their unsaved edits. Main thread.
#pragma once

#include "zub/jpatcher.h"

extern "C" {
// Of a document with a window; else nothing is added.
void jpatcher_getzubworkspacedata(_jpatcher* x, _dictionary* d);

// Opens what such a dictionary tells of, or, without `restore`, deletes the logs that it names.
void jpatcher_restorefromzubworkspace(_dictionary* d, long restore);
// Once all are open: the one in which somebody worked last comes to the front.
void jpatcher_frontrestored();
// Whether that opens nothing, as the file that the edits build on isn't there.
bool jpatcher_restorelacksfile(_dictionary* d);
// Into a patcher that was opened.
void jpatcher_restorefromzubworkspace_initpatcher(_jpatcher* x, _dictionary* d);
// Each new patcher inside another one asks whether something is kept for it.
void jpatcher_restorefromzubworkspace_initsubpatcher(_jpatcher* x);
void jpatcher_notifyzubworkspacechange(_jpatcher* x);
// Whether one inside another comes back whose windows were closed, whatever the edit that made it
// or its file says.
bool jpatcher_wasclosed(_jpatcher* x);

// The same where the patcher is made anew while the program runs (see patcher/boxes/passage.h). The
// windows come back behind the one in which somebody works.
void windows_keep(_jpatcher* x, _dictionary* d);
void windows_bringback(_jpatcher* x, _dictionary* d);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
