// The tree of a "calendarstream" box: a header for each category, and below it a row for each item.
// Both come from a model, which answers
//
//     getnumcategories         -> long
//     getcategoryreference     index -> symbol*: the category
//     getnumitemsforcategory   category -> long
//     getitemincategory        category, index, const char** text, symbol** kind
//     getcategoryheadername    category, const char** text
//     getitempathname          category, index, const char** text: the hint
//     getdragdescription       category, index, symbol** name, symbol** role -> long: it can be
//                              dragged
//     categoryitemclicked, categoryitemdoubleclicked, categoryitemselected
//                              category, index
//     headeritemselected       category
#pragma once

#include "ui/widgets/EmptyMessage.h"
#include "zub/jbox.h"

#include <juce_gui_basics/juce_gui_basics.h>

class CalendarStreamComponent : public juce::Component {
public:
    CalendarStreamComponent(_jbox* shownBox, void* patcherView, object* itsModel);
    ~CalendarStreamComponent() override;

    void regenerateTree(); // what the model holds now
    void rowHeightChanged();

    _jbox* getBox() const { return box; }
    object* getModel() const { return model; }

    void resized() override;

private:
    void showTreeView();

    std::unique_ptr<juce::TreeViewItem> root;
    std::unique_ptr<juce::TreeView> treeView;
    EmptyMessage empty;
    _jbox* const box;
    object* const view;
    object* const model;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(CalendarStreamComponent)
};

extern double g_calendarstream_rowheight; // of all boxes

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
