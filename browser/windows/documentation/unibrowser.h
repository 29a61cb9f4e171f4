// The window for pages of three kinds: the documentation ("docs"), files ("file") and packages
// ("pman"). Nobody makes one yet: asking for it gives no object. What is here already remembers
// where such windows were, and finds the newest pages.
//
// Main thread.
#pragma once

#include "zub/geometry.h"

#include <string>

// Kept between two windows of a kind.
struct unistyle {
    symbol* kind;
    _rect rect;
    int64_t flag;
    _rect* place; // of the kind's last window
    _jrgba color;
};

struct unibrowser {
    object header;
    object* patcher;
    object* view;
    object* webbox;
    object* server; // of the search, which the pages use, too
    symbol* url;
    symbol* kind;
    _rect rect;
};

extern "C" {
void unibrowser_initclass();
void unibrowser_getbasepaths(); // looks for the pages again

// Start and end of what would fetch pages from elsewhere. All pages come with the program or with
// packages, so there is none.
void unibrowser_communicator_initclass();
void unibrowser_communicator_shutdown();
}

unistyle* unibrowser_style(const symbol* kind); // of the documentation when there is none
const std::string& unibrowser_basepath(const symbol* kind); // a URL; empty: there are no pages

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
