// The windows of documents. A window object (class "jwind", made with its owner) stands between the
// owner, as a rule a view of a patcher, and the window on the desktop. The owner frees it when it
// gets "close": don't touch a window object after closing it.
//
// Main thread. Functions that take a window object also answer messages of their names.
#pragma once

#include "zub/geometry.h"

#ifdef __cplusplus
extern "C" {
#endif

long jwind_getcount(void);        // of all windows, also those that are no window objects
void* jwind_getat(long index);    // null for those
void* jwind_getactive(void);      // or null
long jwind_canfullscreen(void);   // 0 while a window is zoomed
symbol* jwind_nextuntitled(void); // "Untitled1", "Untitled2", ...
void jwind_setuntitlednum_inuse(long number);
const char* jwind_getuntitledprefix(void);

void* jwind_gettopwindow(void);
void* jwind_fromsyswind(void* native); // by native handle; null when it is no window object's
void* jwind_getnext(void* window);     // the one behind it, or null
void* jwind_getprev(void* window);     // the one before it; the backmost for the frontmost
void jwind_checkactive(void* window);  // it can't be the active window any more
void jwind_close_temporaries(void);
void jwind_refreshscrollbarmode(void);
void jwind_notifyprocessactive(long active);

// 0 when closed or hidden, -1 when refused or cancelled.
long jwind_close(void* window);
// 0 when saved.
long jwind_save(void* window);
long jwind_saveas(void* window);
// 0 when all are closed. The window isn't read.
long jwind_closeall(void* window);

// The content on the screen. These answer -1 when done and 0 without a window.
long jwind_getrect(void* window, _rect* rect);
long jwind_setrect(void* window, const _rect* rect);

// Calls function(owner, argument, window object) for the windows from the last to the first, until
// one answers other than 0. The window isn't read.
long jwind_iterate(void* window, method function, void* argument);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
