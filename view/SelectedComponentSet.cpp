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
    for (SelectableComponent* c : drop)
        deselect(c);
    for (const auto& c : add)
        if (c)
            addToSelection(c);
}

long SelectedComponentSet::getSelectedObjects(long* count, atom** atoms, long before, long after) {
    if (!count || !atoms || (*count && !*atoms))
        return -1;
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
    if (!canvas.getPresentation())
        return;
    for (int i = getNumSelected(); --i >= 0; i = std::min(i, getNumSelected())) {
        SelectableComponent* c = getSelectedItem(i);
        if (c->getType() != "box"_sym || !((_jbox*)c->getObject())->presentation)
            deselect(c);
    }
}

void SelectedComponentSet::itemSelected(SelectableComponent* c) {
    if (!c->canSelect()) {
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
    object_attr_touch(canvas.getView(),
                      type == "box"_sym ? "selectedboxes"_sym : "selectedlines"_sym);
    canvas.notifySelectionChanged(type);
}
