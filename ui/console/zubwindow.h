// The lines of the console, and the windows that show them.
//
// Every posted line of the system comes to object_poststring. It becomes a row, crosses to the main
// thread through a queue and is listed in the one global store, which is there from start-up to the
// end, with or without a window.
#pragma once

#include "zub/notice.h"

extern "C" {
void zubwindow_initclass();
void zubwindow_shutdown();
void zubwindow_attach(void* view); // which hears "zubwindow_updated" with each news
void zubwindow_detach(void* view);

void zubwindow_mayshow();                  // when the user left it open
void zubwindow_showoutput(void* x);        // only this object's lines, in its patcher's console
void zubwindowcontroller_showstandalone(); // in a window of its own
void* zubwindowcontroller_drawer();        // a new view, for a sidebar; or null
void zubwindowcontroller_clearall();       // any thread

extern int8_t g_zub_mirrortoconsole; // each line also goes to the system log
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
