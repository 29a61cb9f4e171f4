// Windows as menus list them.
#pragma once

#include "zub/base.h"

#include <string>
#include <vector>

struct _jpatcher;

struct windowitem {
    object ob;
    void* window;
    void* unused; // null
};

extern "C" {
windowitem* windowitem_new(void* window, void* unused);
void windowitem_makemenutitle(const windowitem* item, char* title);      // room for 2048 bytes
long windowitem_comparetitles(const windowitem* a, const windowitem* b); // as strcmp

// What tells a patcher in a box from others of the same title: the document around it, and the
// object's arguments or else its name. Room for 2048 bytes; empty for others.
void windowitem_makeplace(_jpatcher* patcher, char* place);

// Calls function(owner, argument, window) for every window, until one answers other than 0.
void windowlist_traverse(method function, void* argument);
void windowlist_hidesubwindows(); // does nothing
}

struct windowtitle {
    std::string title, place;
};
// What the menu shows of each. Only those of the same title have their place, and then a number.
std::vector<std::string> windowlist_titles(const std::vector<windowtitle>& windows);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
