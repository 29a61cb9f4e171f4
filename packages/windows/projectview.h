// The box with the tree of a project. It knows nothing of files: it asks its model, a project or
// any object with the same messages, and tells it what the user does. Main thread.
#pragma once

#include "zub/jbox.h"

#include <juce_gui_basics/juce_gui_basics.h>

struct _patcherview;
class ProjectViewComponent;
class ProjectCategoryHeaderItem;

struct _projectview {
    _jbox box;
    // Of the view made last; null once it is gone.
    juce::Component::SafePointer<ProjectViewComponent>* component;
    object* model;
    symbol* dragrole; // what a drag from here carries
    symbol* name;
    object* patcherview; // the view that shows the box
    symbol* filtertext;
};

extern double g_projectview_rowheight; // of all trees

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
