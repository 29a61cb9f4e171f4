// What the messages "tabmenu" and "tabmenu_result" of a view do: the first fills a popup menu with
// the documentation of what a tab shows, the second runs the chosen item. The caller frees the
// list, which may be null, after the second.
#pragma once

#include "zub/base.h"

struct _patcherview;

// The message "showtab": its tab comes to the front of its window, which stays where it is. -1: it
// has none.
long patcherview_choosetab(_patcherview* x);

extern "C" {
void tabmenu_popup(void* view, symbol* name, void* menu, void** list);
void tabmenu_result(void* view, symbol* name, void* menu, long item);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
