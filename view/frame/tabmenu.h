// What the messages "tabmenu" and "tabmenu_result" of a view do: the first fills a popup menu with
// the documentation of what a tab shows, the second runs the chosen item. The caller frees the
// list, which may be null, after the second.
#pragma once

#include "zub/base.h"

extern "C" {
void tabmenu_popup(void* view, symbol* name, void* menu, void** list);
void tabmenu_result(void* view, symbol* name, void* menu, long item);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
