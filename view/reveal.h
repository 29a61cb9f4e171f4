// Leads the user to a box: opens its patcher, scrolls there, and marks it for a moment. Whatever
// the boxes do when they are seen may free it.
#pragma once

struct _jbox;
struct _patcherview;

void reveal_box(_patcherview* view, _jbox* box); // in this view
void reveal_object(void* object);                // the box that it is, or that holds it

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
