// Guided tours: a window that shows one stop after the other, each a patcher on a card in its
// middle. All around is darkened and out of reach, but for what the stop lights.
//
// A stop holds a "tourmask" for each thing to light, and a "tourbutton" for each step to another
// stop. Main thread.
#pragma once

#include "patcher/outputlevel.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"

#include <optional>
#include <set>
#include <vector>

struct _jpatcher;
struct _patcherview;

struct tourstop {
    symbol *id, *patcher, *subpatcher;
    bool locked, lockedit, transparent;
};

struct tourmask {
    _jbox box;
    symbol* command; // of a toolbar's button; the empty one: what lies below the box
    int8_t clickenabled;
};

struct tourlistener;

struct tourparts {
    std::vector<tourstop> stops;
    std::vector<tourmask*> masks; // of the present stop, as all that follows
    std::vector<tourlistener*> listeners;
    std::set<symbol*> commands;        // that its buttons name
    outputlevel began;                 // how loud it was at first
    std::optional<outputlevel> chosen; // how loud its user wants all that follow
};

struct _tourguide {
    object header;
    void* obex;
    symbol* name; // of the file
    symbol* title;
    int64_t width, height;
    int64_t locked;
    _jrgba overlaycolor, bgcolor; // the latter without alpha: the theme's
    int64_t stop;                 // the one that is shown
    int64_t direction;            // below 0: forwards
    object* patcher;              // the window's, as the next one
    object* view;
    object* loaded; // what the stop's file holds: the next one, or the patcher around it
    object* stoppatcher;
    object* stopview;
    int8_t freeing;
    tourparts* parts;
};

extern "C" void zub_showtour(void* zub, symbol* name);

// Whether a view belongs to a tour whose stop doesn't expose a command.
bool tour_withholds(void* view, symbol* command);

// The guide of the tour to which a patcher, or the one that is being loaded, belongs; or null.
_tourguide* tourguide_of(void* patcher);

// Of a mask or button, as undo makes them anew. Does nothing while a stop is loaded.
void tourguide_boxcomesback(_jbox* box);

void tourlistener_hear(tourlistener* x, symbol* what, _jbox* from, _jbox* to);

void tourboxes_initclasses();
void tourholder_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
