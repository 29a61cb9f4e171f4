// "snapshotlistview": the box that lists the snapshots of an object, in the window that the box
// calls its owner. What the user does goes to the owner as a command.
#pragma once

#include "zub/jbox.h"

#include <juce_gui_basics/juce_gui_basics.h>

struct snapshotlistview {
    _jbox box;
    juce::Component* component; // the view's; null without one
    void* componentview;
    symbol* fontname;
    double scrollpos;
    object* refobject; // whose snapshots are shown, or null. Its owner hears when it goes
    object* owner;
    const char* whyempty; // what is said without a refobject, translated, or null
    long rowtoedit;       // whose name is typed; -1: none, as the next ones
    long draggedrow;
    long insertionindex; // where the dragged row would go
    long lastselectedrow;
    char focused;
};

void snapshotlistview_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
