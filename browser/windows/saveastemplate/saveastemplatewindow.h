// "saveastemplatewindow": the object behind a panel that saves a view's patcher as a template.
// Whoever makes the panel fills it in: the template's name comes as the notification "searchtext",
// the option from a toggle, and the click on the button saves.
#pragma once

#include "zub/base.h"

struct saveastemplatewindow {
    object header;
    object* patcher; // of the panel, which it frees
    object* view;    // whose patcher is saved
    object* savebutton;
    object* toggle;
    symbol* name;
    uint8_t option; // new patchers begin with the template from now on
    uint8_t freeing;
};

extern "C" {
void saveastemplatewindow_initclass();
// Closes itself at the next click elsewhere. An open one of that view goes.
void saveastemplatewindow_open(saveastemplatewindow* x, object* view);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
