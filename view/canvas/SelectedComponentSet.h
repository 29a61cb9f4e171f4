// The boxes, or the cords, that are selected in one view: the only place where this is known.
#pragma once

#include "view/canvas/ZoomableComponent.h"

#include <deque>
#include <vector>

class PatcherComponent;

class SelectedComponentSet {
public:
    explicit SelectedComponentSet(PatcherComponent& patcherComponent) : canvas(patcherComponent) {}

    const std::deque<SelectableComponent*>& getItemArray() const { return items; } // as selected
    int getNumSelected() const { return (int)items.size(); }
    SelectableComponent* getSelectedItem(int index) const { return items[(size_t)index]; }
    bool isSelected(const SelectableComponent* c) const { return c->isSelected(); }

    // Whoever hears of a change may free the view, and this set with it. The view tells once of all
    // that changes together, and of what an edit, an undo or a redo selects when that has ended:
    // who listens reads the whole selection.

    void setSelectedComponents(const std::vector<SelectableComponent*>& wanted);
    void addToSelection(const std::vector<SelectableComponent*>& more);
    void deselect(SelectableComponent* c);
    void deselectAll() { setSelectedComponents({}); }

    // Fills the array with `before` empty atoms, the selected objects and `after` empty atoms. With
    // a count of 0 it is allocated for the caller. -1, and nothing written, when it is too small.
    long getSelectedObjects(long* count, atom** atoms, long before, long after);

    // After the view was locked or showed another layout.
    void updateSelectionForView();
    void editEnded();

private:
    bool select(SelectableComponent* c); // false when it is already, or can't be
    void changed(symbol* type);
    void raiseNew();

    PatcherComponent& canvas;
    std::deque<SelectableComponent*> items;
    size_t raised = 0;        // so many of them lie where selected cords belong
    symbol* untold = nullptr; // the type of what an edit has selected so far

    JUCE_DECLARE_NON_COPYABLE(SelectedComponentSet)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
