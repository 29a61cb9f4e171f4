// The search page of sidebars: a web page that asks the search server, and whose messages are
// carried out here.
//
// Main thread.
#pragma once

extern "C" {
void sidebarsearch_initclass(); // only where it can work: menus and tabs look for the class
// A page of its own for each sidebar, which keeps the view; null when it can't be made. The view's
// owner answers "search" with a text to look for.
void* sidebarsearch_create_and_make_view();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
