// The console window, and the consoles in the sidebars of patcher windows. Each is a patcher with
// the list of lines, below rows that say what is shown. Its view leaves its commands to this
// object.
#pragma once

#include "ui/console/searchrow.h"
#include "zub/base.h"

#include <memory>
#include <vector>

class ZubWindowControllerComponentListener;
struct _zubviewerbox;
struct clock;

struct _zubwindowcontroller {
    object header;
    void* obex;
    object* patcher;
    object* patcherview;
    object* rootpatcher;     // of a console in a sidebar: that of its window
    object* rootpatcherview; // and the view
    _zubviewerbox* viewerbox;
    struct clock* saveclock;                        // saves the window's place
    std::vector<_searchrow*>* searchrows;           // top first
    ZubWindowControllerComponentListener* listener; // to the window of the standalone console
    int8_t onlyerrors;
    int8_t thispatcheronly;
    int8_t busy; // a menu of a search row is open
    int8_t now;  // new lines scroll into view
    int8_t showtimestamps;
};

extern "C" void zubwindowcontroller_initclass();

void zubwindowcontroller_setfont(_zubwindowcontroller* x, symbol* name, double size);
void zubwindowcontroller_followpreferences();     // which options the open window has
void* zubwindowcontroller_getstandalonepatcher(); // or null
// The view of the patcher in front, in the window whose sidebar this is; or null.
void* zubwindowcontroller_getactivepatcherview(const _zubwindowcontroller* x);
void* zubwindowcontroller_getactivepatcher(const _zubwindowcontroller* x); // of that view
// One search row takes the place of all others.
void zubwindowcontroller_filter_helper(_zubwindowcontroller* x, long criterion, void* object);

// What the preferences keep for the standalone console.
struct ConsolePreferences {
    symbol* fontname;
    double fontsize = 12;
    _rect rect{730, 100, 575, 480};
    int8_t showonlyerrors = 0, showtimestamps = 0;
};
ConsolePreferences& console_preferences();
void console_rememberrect(const _rect& rect); // unless nobody could read it
void console_definepreferences();
bool console_getwindowrect(_rect* rect); // of the open window

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
