// What views have to do with panels that float beside their windows, such as the file browser. The
// part of the program that shows these panels sets `panel_beside`.
#pragma once

#include "zub/base.h"

extern "C" {
// The panel of a view, or null. It closes when it is freed; "shrink" only makes room for what is
// dragged out of it.
extern object* (*panel_beside)(void* view);

void patcherview_dragactive(void* view, long active); // over the view
// The object hears "clickinscreen" when somebody clicks outside what it shows.
void patcherview_addclickscreen(void* view, object* receiver);
void patcherview_removeclickscreen(void* view, object* receiver);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
