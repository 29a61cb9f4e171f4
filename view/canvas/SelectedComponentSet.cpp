/*
 * Keeps the selection of one view in the order it was made, together with the flag in each
 * component. Every change of the selection ends in changed(), which either tells at once or,
 * during an edit, leaves that to editEnded(). Cords are also brought to the front, and `raised`
 * divides those already brought there from the newer ones behind them in the list. Telling comes
 * last, since a listener may free the set.
 */
#include "view/canvas/SelectedComponentSet.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

// Keys and commands would move it.
static bool lies_in_locked_background(const PatcherComponent& canvas, SelectableComponent& c) {
    // The type is tested before the cast, because only a box has a _jbox behind it.
    return canvas.getPatcher()->bglocked && c.getType() == "box"_sym &&
           ((const _jbox*)c.getObject())->background;
}

bool SelectedComponentSet::select(SelectableComponent* c) {
    // The flag also stops duplicates: a component given twice is added once.
    if (c->isSelected() || !c->canSelect() || lies_in_locked_background(canvas, *c))
        return false;
    items.push_back(c);
    c->setSelected(true);
    canvas.joinAreas();
    return true;
}

// Cords that were selected or deselected lie above the others from then on, the last one uppermost.
// Each that is brought there moves all that lie above it: those that lie there already stay.
static void raise(const std::vector<SelectableComponent*>& cords) {
    // The first one decides for the whole list, so a list must hold one kind only.
    if (cords.empty() || cords.front()->getType() == "box"_sym)
        return;
    // Nothing moves when the cords are already the last children in just this order. The size is
    // compared first, or the iterator could start before the array.
    const juce::Array<juce::Component*>& all = cords.front()->getParentComponent()->getChildren();
    if ((size_t)all.size() < cords.size() ||
        !std::equal(cords.begin(), cords.end(), all.end() - cords.size()))
        for (SelectableComponent* const cord : cords)
            cord->toFront(false);
}

void SelectedComponentSet::raiseNew() {
    // The exchange yields the old mark and moves it to the end, so only what was selected since
    // the last call is raised.
    raise({items.begin() + (long)std::exchange(raised, items.size()), items.end()});
}

void SelectedComponentSet::setSelectedComponents(const std::vector<SelectableComponent*>& wanted) {
    // Done before anything is erased: afterwards all that remain count as raised, and the mark can
    // simply become the new size.
    raiseNew();
    const std::unordered_set<SelectableComponent*> keep(wanted.begin(), wanted.end());
    std::vector<SelectableComponent*> dropped;
    std::erase_if(items, [&](SelectableComponent* c) {
        if (keep.count(c))
            return false;
        dropped.push_back(c);
        return true;
    });
    raised = items.size();
    for (SelectableComponent* c : dropped) {
        c->setSelected(false);
        canvas.joinAreas();
    }
    raise(dropped);
    // Stays null when nothing was dropped or added, and then nobody is told. Otherwise the last
    // one that really changed gives the type.
    SelectableComponent* last = dropped.empty() ? nullptr : dropped.back();
    for (SelectableComponent* c : wanted)
        last = select(c) ? c : last;
    if (last)
        changed(last->getType());
}

void SelectedComponentSet::addToSelection(const std::vector<SelectableComponent*>& more) {
    SelectableComponent* last = nullptr;
    for (SelectableComponent* c : more)
        last = select(c) ? c : last;
    if (last)
        changed(last->getType());
}

void SelectedComponentSet::deselect(SelectableComponent* c) {
    if (!c->isSelected())
        return;
    // Where all are deleted, one by one, it is the first or the last: the others stay in place.
    size_t i = 0;
    // Searches from both ends at once: among A B C D E, D is met from the back at i = 1 and
    // becomes index 3. Only finding it ends the loop, so a component flagged as selected must be
    // in this set.
    while (items[i] != c && items[items.size() - 1 - i] != c)
        ++i;
    i = items[i] == c ? i : items.size() - 1 - i;
    items.erase(items.begin() + (long)i);
    // The mark moves down only if the one removed lay before it: with a mark of 3, index 1 makes
    // it 2 and index 3 leaves it.
    raised -= i < raised;
    c->setSelected(false);
    canvas.joinAreas();
    changed(c->getType());
}

long SelectedComponentSet::getSelectedObjects(long* count, atom** atoms, long before, long after) {
    if (!count || !atoms || (*count && !*atoms))
        return -1;
    const long total = before + getNumSelected() + after;
    // A count of 0 overwrites the caller's pointer, with null when there is nothing to return. A
    // larger array than needed keeps its count, and the atoms past the total stay untouched.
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
    // Left empty for a locked view, which deselects everything. In presentation only boxes that
    // belong to it stay, and no cords.
    std::vector<SelectableComponent*> stay;
    if (!canvas.getLocked())
        std::copy_if(
            items.begin(), items.end(), std::back_inserter(stay), [this](SelectableComponent* c) {
                return !canvas.getPresentation() ||
                       (c->getType() == "box"_sym && ((const _jbox*)c->getObject())->presentation);
            });
    setSelectedComponents(stay);
}

void SelectedComponentSet::changed(symbol* type) {
    // Later changes in the same edit replace the type, so one notice goes out, for the last.
    untold = type;
    if (!canvas.isEdited())
        editEnded();
}

void SelectedComponentSet::editEnded() {
    // Taken before telling, so a listener that leads back here finds nothing more to tell.
    symbol* const type = std::exchange(untold, nullptr);
    if (!type)
        return;
    raiseNew();
    const juce::WeakReference<juce::Component> alive(&canvas);
    object_attr_touch(canvas.getView(),
                      type == "box"_sym ? "selectedboxes"_sym : "selectedlines"_sym);
    if (alive)
        canvas.notifySelectionChanged();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
