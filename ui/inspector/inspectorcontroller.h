// The inspector of what is selected in a view: in a window of its own, which follows the user from
// patcher to patcher, or on a page of each patcher window's sidebar. It makes its contents anew for
// other objects, later than the selection tells it: what is being edited in it may have changed
// the selection.
#pragma once

#include "zub/base.h"

extern "C" {
void inspectorcontroller_initclass();

// Answers the view that shows them, or null. In a sidebar the window places it. `edit` begins to
// type the name of the box.
void* inspectorcontroller_open(void* view, long edit, long sidebar);
void inspectorcontroller_inspect(void* view, long count, const atom* boxes); // in the window
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
