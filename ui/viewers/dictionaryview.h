// dict.view: a box that shows a named dictionary as a tree, and follows its changes.
#pragma once

#include "zub/jbox.h"
#include "zub/qelem.h"
#include "zub/systhread.h"

struct _dictionary;
class DictionaryViewComponent;
template <class> class ShownInViews;

struct _dict_view {
    _jbox box;
    ShownInViews<DictionaryViewComponent>* shown;
    _dictionary* dictionary; // retained, or null
    symbol* name;            // of the dictionary, or the empty symbol
    _jrgba bgcolor;
    _jrgba stripecolor;
    _jrgba textcolor;
    qelem* refresh;        // rebuilds all trees
    systhread_mutex* lock; // guards dictionary and name
};

symbol* dictionaryview_getname(_dict_view* x); // any thread

void dvwindow_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
