// The entries that a view names for the menus of a box.
//
// It is asked with the message of the command, the box, and where the answers go. Names have a
// meaning: "-" separates, "##pushsubmenu##" opens a submenu and "##popsubmenu##" closes it; one
// that begins with "!" is ticked, with "(" disabled. The arrays belong to who asked, unless `keeps`
// is set. What is chosen comes back as a message with index, text, box and headers.
#pragma once

#include "zub/jgraphics.h"

struct BoxMenuList {
    long count = 0;
    symbol** names = nullptr;
    t_jsurface** images = nullptr; // any of these may be null
    symbol** shortcuts = nullptr;
    symbol** headers = nullptr;
    char keeps = 0;
};

void patcherview_addboxmenulists(zubclass* c);
void boxmenulists_setinlet(long inlet); // whose menu opens

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
