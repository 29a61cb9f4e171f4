// "zubviewerbox": a box that lists the rows of a console, the global one or its own, which takes
// the messages that the box gets.
#pragma once

#include "ui/console/poststore.h"
#include "zub/jbox.h"

class ZubWindowEventViewerModel;
struct _zubwindowcontroller;
struct zubviewerbox_views;

struct _zubviewerbox {
    _jbox box;
    _jrgba colors[13]; // see s_colors
    ZubWindowEventViewerModel* model;
    zubviewerbox_views* views; // in which it is seen, and what is marked there
    _zubwindow* store;
    _zubwindowcontroller* controller; // whose window it fills, or null
    int8_t focused;
    int8_t autoscroll;
    int8_t showcontextmenu;
    int8_t globalzubwindow; // read once, when the box is made
};

extern "C" void zubviewerbox_initclass();

void zubviewerbox_setfont(_zubviewerbox* x, symbol* name, double size);
void zubviewerbox_refresh(_zubviewerbox* x); // after the model's rows changed
void zubviewerbox_filterchanged(_zubviewerbox* x); // after the filters of its model were set
void zubviewerbox_scrolltoend(_zubviewerbox* x);

// Selected rows, in their order.
const Postrow* zubviewerbox_firstselected(_zubviewerbox* x); // or null
std::vector<Postrow*> zubviewerbox_makeselectedarray(_zubviewerbox* x);
std::vector<Postrow*> zubviewerbox_selectbyreferent(_zubviewerbox* x, void* poster); // shown ones
std::vector<Postrow*> zubviewerbox_getshown(_zubviewerbox* x);
void zubviewerbox_deleteselectedrows(_zubviewerbox* x);
void zubviewerbox_selectallrows(_zubviewerbox* x);
void zubviewerbox_copyfromrows(const std::vector<Postrow*>& rows); // onto the clipboard

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
