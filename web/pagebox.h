// What boxes with pages have in common, whatever the engine.
//
// Main thread.
#pragma once

#include "zub/jbox.h"
#include "zub/outlet.h"
#include "zub/path.h"

#include <string>

// Begins the record of such a box.
struct pagebox {
    _jbox box;
    struct outlet* outlet;
    symbol* url; // as the patcher holds it
    symbol* title;
    struct filewatcher* watcher; // of the page's file, or null
    const symbol* watchedname;
    t_pathid watchedfolder;
    uint32_t watchedsum; // what it held: see objectfiles_sum
    object* findview;    // whose find bar searches the page
    symbol* patcher_title_prefix;
    int8_t patcher_title;
};

// Adds what all of them answer, and registers the class, which has its own messages already. "read"
// is one of them.
void pagebox_register(zubclass* c);

// False when it fails: the box is gone then.
bool pagebox_begin(pagebox* x, long count, atom* atoms);

// --- Views

// The outermost view that a box's view lies in: pages show while it is locked. What stands in a
// sidebar isn't part of the patcher beside it.
void* outermost_view(void* view);

// The box hears of the attributes of this view and of the outermost one, until it leaves them.
void follow_view(void* box, void* view);
void leave_view(void* box, void* view);

// The find bar of the view searches the page.
void take_findbar(pagebox* x, void* view);
void leave_findbar(pagebox* x);
bool read_findbar(const pagebox* x, std::string* text); // false: there is none

// In place of a page that isn't shown.
void paint_placeholder(pagebox* x, void* view);

// --- Addresses

// The setter of "url": the box reads it.
long pagebox_seturl(void* x, void* attribute, long count, atom* atoms);

// Inspectors hear of it.
void change_address(pagebox* x, symbol* url);

void pagebox_readfile(void* x, symbol* name); // which the user chooses when there is none

// Loads the page anew when another program has changed its file: the one of the address that is
// about to load, then of each that the page leads to. What is typed into a page stays there while
// other files change.
void watch_pagefile(pagebox* x, const char* url);
void follow_pagefile(pagebox* x, const char* url);
void leave_pagefile(pagebox* x);

// --- What the page tells. It may free the box

void send_text(const pagebox* x, symbol* selector, const char* text);

// Shows the title and sends it. The box's patcher and its first view may want it, too.
void pagebox_titled(pagebox* x, symbol* title);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
