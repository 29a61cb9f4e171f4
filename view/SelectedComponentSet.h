// The boxes, or the cords, that are selected in one view: the only place where this is known.
#pragma once

#include "view/ZoomableComponent.h"

#include <unordered_set>

class PatcherComponent;

class SelectedComponentSet : public juce::SelectedItemSet<SelectableComponent*> {
public:
    explicit SelectedComponentSet(PatcherComponent& patcherComponent) : canvas(patcherComponent) {}

    // Whoever hears of a change may free the view, and this set with it.

    // With the fewest changes.
    void setSelectedComponents(const juce::Array<SelectableComponent*>& wanted);

    void deselectAll();

    // Fills the array with `before` empty atoms, the selected objects and `after` empty atoms. With
    // a count of 0 it is allocated for the caller. -1, and nothing written, when it is too small.
    long getSelectedObjects(long* count, atom** atoms, long before, long after);

    // After the view was locked or showed another layout.
    void updateSelectionForView();

    void itemSelected(SelectableComponent* c) override;
    void itemDeselected(SelectableComponent* c) override;

private:
    template <class Condition> void deselectIf(Condition leaves);
    void notifySelectionChanged(SelectableComponent* c);

    PatcherComponent& canvas;
};
