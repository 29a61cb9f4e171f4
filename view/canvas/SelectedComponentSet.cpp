#include "view/canvas/SelectedComponentSet.h"

#include "kernel/object/symbol_literal.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <unordered_set>

bool SelectedComponentSet::select(SelectableComponent* c) {
    if (c->isSelected() || !c->canSelect())
        return false;
    items.push_back(c);
    c->setSelected(true);
    return true;
}

void SelectedComponentSet::setSelectedComponents(const std::vector<SelectableComponent*>& wanted) {
    const std::unordered_set<SelectableComponent*> keep(wanted.begin(), wanted.end());
    std::vector<SelectableComponent*> dropped;
    std::erase_if(items, [&](SelectableComponent* c) {
        if (keep.count(c))
            return false;
        dropped.push_back(c);
        return true;
    });
    symbol* type = dropped.empty() ? nullptr : dropped.front()->getType();
    size_t changes = dropped.size();
    for (SelectableComponent* c : dropped)
        c->setSelected(false);
    for (SelectableComponent* c : wanted)
        if (select(c)) {
            type = c->getType();
            ++changes;
        }
    const juce::WeakReference<juce::Component> alive(&canvas);
    for (; changes && alive; --changes)
        notifySelectionChanged(type);
}

void SelectedComponentSet::addToSelection(SelectableComponent* c) {
    if (select(c))
        notifySelectionChanged(c->getType());
}

void SelectedComponentSet::deselect(SelectableComponent* c) {
    if (!c->isSelected())
        return;
    symbol* const type = c->getType();
    items.erase(std::find(items.begin(), items.end(), c));
    c->setSelected(false);
    notifySelectionChanged(type);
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
    for (SelectableComponent* c : items)
        atom_setobj(next++, c->getObject());
    leave_empty(after);
    return 0;
}

void SelectedComponentSet::updateSelectionForView() {
    std::vector<SelectableComponent*> stay;
    if (!canvas.getLocked())
        std::copy_if(
            items.begin(), items.end(), std::back_inserter(stay), [this](SelectableComponent* c) {
                return !canvas.getPresentation() ||
                       (c->getType() == "box"_sym && ((const _jbox*)c->getObject())->presentation);
            });
    setSelectedComponents(stay);
}

void SelectedComponentSet::notifySelectionChanged(symbol* type) {
    const juce::WeakReference<juce::Component> alive(&canvas);
    object_attr_touch(canvas.getView(),
                      type == "box"_sym ? "selectedboxes"_sym : "selectedlines"_sym);
    if (alive)
        canvas.notifySelectionChanged(type);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
