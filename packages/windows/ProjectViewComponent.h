// The tree in a projectview box. Views own the component.
#pragma once

#include "packages/windows/projectview.h"
#include "zub/base.h"

class ProjectViewComponent : public juce::Component {
public:
    ProjectViewComponent(_projectview* box, void* view, object* model);
    ~ProjectViewComponent() override;

    void regenerateTree(); // from the model, as the filter has it
    void rowHeightChanged();

    // Of the row of an item, which has a category.
    bool getSelection(void** category, symbol** name) const;
    void restoreSelection(void* category, const symbol* name);
    void deselectSelection();

    void paint(juce::Graphics& g) override;
    void resized() override;
    bool keyPressed(const juce::KeyPress& key) override;
    void focusOfChildComponentChanged(FocusChangeType) override { repaint(); } // the selection

    void popupAddMenu(juce::Point<int> screen);
    long popup(long count, symbol** labels, juce::Point<int> screen);
    bool isFlat() const { return flat; }
    bool hasTreeFocus() const;

    _projectview* const box;
    object* const model;

private:
    void addCategory(long index, const juce::String& filter);

    void* const view;
    bool flat = false;               // no items below others
    symbol* selectedBelow = nullptr; // the patcher above the row that was selected last, or null
    std::unique_ptr<juce::TreeViewItem> root;
    std::unique_ptr<juce::TreeView> tree;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ProjectViewComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
