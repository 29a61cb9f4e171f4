/*
 * Changes which components of a canvas are selected and passes the news on. Changes go through
 * JUCE's addToSelection and deselect, which call itemSelected and itemDeselected; these mark the
 * component, and notifySelectionChanged then touches the view's attribute and tells the canvas. As
 * that may free the view with this set, the loops watch the canvas through a weak reference and
 * touch no member once it is null.
 */
#include "view/SelectedComponentSet.h"

#include "kernel/object/symbol_literal.h"
#include "view/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <vector>

// Whoever hears of a change may free components that are still to come.
void SelectedComponentSet::setSelectedComponents(const juce::Array<SelectableComponent*>& wanted) {
    const std::unordered_set<SelectableComponent*> keep(wanted.begin(), wanted.end());
    // Starts with what stays selected and grows with each addition, so a component listed twice is
    // added once. With A and B selected and B, C, C wanted, A is dropped, B is left alone and C is
    // added.
    std::unordered_set<SelectableComponent*> had;
    std::vector<SelectableComponent*> drop;
    for (SelectableComponent* c : getItemArray())
        if (keep.count(c))
            had.insert(c);
        else
            drop.push_back(c);
    std::vector<juce::Component::SafePointer<SelectableComponent>> add;
    for (SelectableComponent* c : wanted)
        if (had.insert(c).second)
            add.emplace_back(c);
    const juce::WeakReference<juce::Component> alive(&canvas);
    for (SelectableComponent* c : drop)
        if (alive)
            deselect(c);
    for (const auto& c : add)
        if (alive && c)
            addToSelection(c);
}

template <class Condition> void SelectedComponentSet::deselectIf(Condition leaves) {
    const juce::WeakReference<juce::Component> alive(&canvas);
    for (int i = getNumSelected(); --i >= 0;) {
        SelectableComponent* c = getSelectedItem(i);
        if (leaves(c))
            deselect(c);
        if (!alive)
            return;
        // Listeners may have deselected more. With five selected, i starts at 4; if two are left
        // after the call, i becomes 2 and the loop goes on at index 1.
        i = std::min(i, getNumSelected());
    }
}

void SelectedComponentSet::deselectAll() {
    deselectIf([](SelectableComponent*) { return true; });
}

long SelectedComponentSet::getSelectedObjects(long* count, atom** atoms, long before, long after) {
    if (!count || !atoms || (*count && !*atoms))
        return -1;
    // With before 1, three selected and after 2, this is 6. A larger array is accepted and *count
    // then stays as it was; a total of 0 gives a null array and succeeds.
    const long total = before + getNumSelected() + after;
    if (*count == 0) {
        *atoms = total ? (atom*)sysmem_newptrclear((uint64_t)total * sizeof(atom)) : nullptr;
        if (total && !*atoms)
            return -1;
        *count = total;
    } else if (*count < total) {
        return -1;
    }
    atom* next = *atoms;
    const auto leave_empty = [&next](long n) {
        for (; n > 0; --n)
            *next++ = {};
    };
    leave_empty(before);
    for (SelectableComponent* c : getItemArray())
        atom_setobj(next++, c->getObject());
    leave_empty(after);
    return 0;
}

void SelectedComponentSet::updateSelectionForView() {
    if (canvas.getLocked()) {
        deselectAll();
        return;
    }
    if (canvas.getPresentation())
        deselectIf([](SelectableComponent* c) {
            return c->getType() != "box"_sym || !((_jbox*)c->getObject())->presentation;
        });
}

void SelectedComponentSet::itemSelected(SelectableComponent* c) {
    if (!c->canSelect()) {
        // This comes back through itemDeselected, which returns early because the component was
        // never marked, so neither view nor canvas is told.
        deselect(c);
        return;
    }
    c->getProperties().set(SelectableComponent::PROP_SELECTED, 1);
    c->selectionStatusChanged(true);
    c->repaint();
    notifySelectionChanged(c);
}

void SelectedComponentSet::itemDeselected(SelectableComponent* c) {
    if (!c->isSelected())
        return; // it was refused
    c->getProperties().set(SelectableComponent::PROP_SELECTED, 0);
    c->selectionStatusChanged(false);
    c->repaint();
    notifySelectionChanged(c);
}

void SelectedComponentSet::notifySelectionChanged(SelectableComponent* c) {
    symbol* const type = c->getType();
    if (type != "box"_sym)
        c->toFront(false);
    // The touch may free the view. The type was read before it, so c is not needed afterwards.
    const juce::WeakReference<juce::Component> alive(&canvas);
    object_attr_touch(canvas.getView(),
                      type == "box"_sym ? "selectedboxes"_sym : "selectedlines"_sym);
    if (alive)
        canvas.notifySelectionChanged(type);
}
