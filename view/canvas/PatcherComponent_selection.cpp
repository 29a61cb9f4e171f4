// What is selected, and its handles.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/editing/controller.h"
#include "patcher/patcher.h"
#include "ui/colour/colorpanel.h"
#include "view/boxes/BoxComponent.h"
#include "view/boxes/BoxScalingComponent.h"
#include "view/boxes/BoxSizingComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/cords/PatchlineComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <unordered_set>

// While parameters are being mapped the selection isn't given out: callers get an error, and count
// and atoms stay as they were.
long PatcherComponent::getSelectedBoxes(long* count, atom** atoms, long before, long after) {
    return mapping ? (long)KERR_GENERIC
                   : boxSelection.getSelectedObjects(count, atoms, before, after);
}

long PatcherComponent::getSelectedLines(long* count, atom** atoms) {
    return mapping ? (long)KERR_GENERIC : lineSelection.getSelectedObjects(count, atoms, 0, 0);
}

// Replaces the selection in one step. Boxes without a visible component on this canvas are left
// out, such as those not shown in presentation.
void PatcherComponent::setSelectedBoxes(long count, const atom* atoms) {
    std::vector<SelectableComponent*> wanted;
    for (long i = 0; i < count; ++i)
        if (BoxComponent* c = boxComponentFromBox(jpatcher_boxfromatom(view->patcher, atoms + i)))
            if (c->isVisible())
                wanted.push_back(c);
    boxSelection.setSelectedComponents(wanted);
}

void PatcherComponent::setSelectedLines(long count, const atom* atoms) {
    // Cords can't be selected in presentation, and the present selection is left as it is.
    if (getPresentation())
        return;
    std::vector<SelectableComponent*> wanted;
    for (long i = 0; i < count; ++i)
        if (PatchlineComponent* c = lineComponentFromLine(atom_getobj(atoms + i)))
            wanted.push_back(c);
    lineSelection.setSelectedComponents(wanted);
}

void PatcherComponent::addBoxesToSelection(long count, const atom* atoms) {
    std::vector<SelectableComponent*> more;
    for (long i = 0; i < count; ++i)
        if (BoxComponent* c = boxComponentFromBox(jpatcher_boxfromatom(view->patcher, atoms + i)))
            if (c->isVisible())
                more.push_back(c);
    boxSelection.addToSelection(more);
}

void PatcherComponent::addLinesToSelection(long count, const atom* atoms) {
    std::vector<SelectableComponent*> more;
    // The test for presentation is part of the loop condition, so there the list stays empty and
    // nothing is added.
    for (long i = 0; i < count && !getPresentation(); ++i)
        if (PatchlineComponent* c = lineComponentFromLine(atom_getobj(atoms + i)))
            more.push_back(c);
    lineSelection.addToSelection(more);
}

void PatcherComponent::deselectAll() {
    const juce::WeakReference<juce::Component> alive(this);
    boxSelection.deselectAll();
    // Deselecting boxes tells others, who may delete the canvas, so the cords are touched only if
    // it is still there.
    if (alive)
        lineSelection.deselectAll();
}

bool PatcherComponent::isEdited() const {
    const auto* const controller = (const jpatchercontroller*)view->patcher->controller;
    // True while a command is open or undo and redo are being replayed. A patcher without a
    // controller isn't being edited.
    return controller && (controller->command || is_replaying(controller));
}

void PatcherComponent::editEnded() {
    // Commands may be nested or replayed, so the selections are told only once nothing is under
    // way.
    if (isEdited())
        return;
    const juce::WeakReference<juce::Component> alive(this);
    boxSelection.editEnded();
    if (alive)
        lineSelection.editEnded();
}

void PatcherComponent::notifySelectionChanged() {
    const BoxComponent* const alone = getGroupIndividualSelection();
    // individual is the box chosen by itself out of its group. Once it is no longer selected it is
    // forgotten, so that a click on it takes the whole group again.
    if (!alone || !alone->isSelected())
        individual = nullptr;
    triggerHandles();
    patcherview_invalidatetoolbar(view);
    colorpanel_notify_selection_changed(this);
    object_attr_touch(view, "fonttarget"_sym);
}

// A copy in the order of the selection set, so callers may change the selection while they go
// through it. goToNextBox starts from its first box.
std::vector<_jbox*> PatcherComponent::getSelection() const {
    std::vector<_jbox*> boxes;
    for (SelectableComponent* const c : boxSelection.getItemArray())
        boxes.push_back((_jbox*)c->getObject());
    return boxes;
}

// Takes ids and not pointers, so it also works for boxes that were made anew under their old id.
// Ids without a visible box here are skipped.
void PatcherComponent::selectIds(const std::vector<symbol*>& ids) {
    std::vector<SelectableComponent*> wanted;
    for (symbol* const id : ids)
        if (BoxComponent* c = boxComponentFromBox(jpatcher_getboxfromid(view->patcher, id)))
            if (c->isVisible())
                wanted.push_back(c);
    boxSelection.setSelectedComponents(wanted);
}

// --- Clicks

// What lies in a locked background can't be selected, whatever it is grouped with.
std::vector<SelectableComponent*>
PatcherComponent::withGroups(const std::vector<SelectableComponent*>& boxes) const {
    // all keeps the order and known prevents duplicates. With A and B grouped, {A, B, C} gives A
    // and B from the group of A, skips B, then adds C.
    std::vector<SelectableComponent*> all;
    std::unordered_set<SelectableComponent*> known;
    for (SelectableComponent* const c : boxes) {
        auto* const box = (_jbox*)c->getObject();
        long count = 0;
        atom* atoms = nullptr;
        // The box chosen by itself isn't widened to its group. A result other than 0 means there
        // is no list of members, so nothing has to be freed in that case.
        if (box != individual && !known.count(c) && !jboxgroup_boxes_forbox(box, &count, &atoms)) {
            for (long i = 0; i < count; ++i)
                if (BoxComponent* const member = boxComponentFromBox(atom_getobj(atoms + i)))
                    if (const auto* const other = (const _jbox*)member->getObject();
                        member->isVisible() && !(view->patcher->bglocked && other->background) &&
                        known.insert(member).second)
                        all.push_back(member);
            sysmem_freeptr(atoms);
        }
        // Adds a box that has no group, or one that was chosen by itself.
        if (known.insert(c).second)
            all.push_back(c);
    }
    return all;
}

// In addition to what is selected; all of them are deselected if they are selected already.
void PatcherComponent::select(SelectedComponentSet& selection,
                              const std::vector<SelectableComponent*>& all, bool more) {
    // A plain choice replaces this selection and empties the other one, so boxes and cords don't
    // stay selected together unless more is asked for.
    if (!more) {
        const juce::WeakReference<juce::Component> alive(this);
        selection.setSelectedComponents(all);
        if (alive)
            (&selection == &boxSelection ? lineSelection : boxSelection).deselectAll();
        return;
    }
    std::vector<SelectableComponent*> wanted(selection.getItemArray().begin(),
                                             selection.getItemArray().end());
    // The first one decides for all, so a group goes in or out as a whole; all must not be empty.
    // With A and B selected, {B} leaves A, and {C} gives A, B and C.
    if (all.front()->isSelected()) {
        const std::unordered_set<SelectableComponent*> dropped(all.begin(), all.end());
        std::erase_if(wanted, [&](SelectableComponent* c) { return dropped.count(c) != 0; });
    } else {
        wanted.insert(wanted.end(), all.begin(), all.end());
    }
    selection.setSelectedComponents(wanted);
}

void PatcherComponent::selectBox(BoxComponent* component, bool more) {
    // Needed because select with more would deselect a box that is selected already.
    if (component->isSelected() && more)
        return;
    select(boxSelection, withGroups({component}), more);
}

void PatcherComponent::selectAlone(BoxComponent* component) {
    // Remembered so that withGroups and updateHandles treat this box apart from its group. For a
    // box without a group it is null, since nothing has to be kept apart.
    individual = jboxgroup_boxisgrouped((_jbox*)component->getObject())
                     ? (_jbox*)component->getObject()
                     : nullptr;
    select(boxSelection, {component}, false);
}

void PatcherComponent::deselectBox(BoxComponent* component) {
    // Relies on select with more dropping what is selected already. Without the test it would add
    // the box instead.
    if (component->isSelected())
        select(boxSelection, withGroups({component}), true);
}

void PatcherComponent::selectCord(PatchlineComponent* component, bool more) {
    // Unlike selectBox, this toggles: with more, a cord that is selected already is deselected.
    select(lineSelection, {component}, more);
}

// --- Handles. They are made for what is in sight, and for boxes once for all changes that come
// together.

class PatcherComponent::LaterHandles : public juce::AsyncUpdater {
public:
    // The canvas owns this object through laterHandles, so the reference stays valid, and JUCE
    // drops a pending update when the updater is destroyed.
    explicit LaterHandles(PatcherComponent& patcherComponent) : canvas(patcherComponent) {}
    void handleAsyncUpdate() override { canvas.updateHandles(); }

private:
    PatcherComponent& canvas;
};

void PatcherComponent::triggerHandles() {
    if (!laterHandles)
        laterHandles = std::make_unique<LaterHandles>(*this);
    // Several calls before the message loop gets round to it lead to one updateHandles, so
    // selecting a hundred boxes in a row builds the handles once.
    laterHandles->triggerAsyncUpdate();
}

bool PatcherComponent::isInSight(const SelectableComponent& component) const {
    // Bounds are relative to area, which may begin at negative places. With area at (-500, -300),
    // a box at (-450, -280) lies at (50, 20) in the viewport. Being partly in view is enough.
    return (component.getBounds() - area.getPosition()).intersects(viewport.getViewArea());
}

void PatcherComponent::createBoxSizingComponent(BoxComponent* component, int behaviour,
                                                int position) {
    // behaviour says which edges a drag moves and position where the handle lies. They differ for
    // boxes that only grow in width, whose corner handles move a side.
    sizers[component].push_back(std::make_unique<BoxSizingComponent>(
        *this, *component, (SizingMode)behaviour, (SizingMode)position));
}

void PatcherComponent::freeBoxSizingComponentsForBoxComponent(const BoxComponent* component) {
    sizers.erase(component);
}

void PatcherComponent::updateHandles() {
    // Handles aren't rebuilt at each step of a move; updateHandles has to run again when it is
    // over.
    if (movingBoxes)
        return; // afterwards
    for (BoxScalingComponent* const outline : groupOutlines)
        outline->updateComponentBounds();
    // Left alone during a gesture, which may be dragging this very frame. The frame for open space
    // doesn't depend on a selection, so an empty one doesn't end it.
    if (scaling && !gesture && scaling->getScaleMode() != BoxScalingComponent::OPEN_SPACE) {
        if (boxSelection.getNumSelected())
            scaling->updateBoxes(getSelection()); // undo chooses others, and moves them
        else
            scaling.reset();
    }
    for (SelectableComponent* const c : lineSelection.getItemArray())
        ((PatchlineComponent*)c)->showHandles(isInSight(*c));
    std::vector<BoxComponent*> wanted;
    // The scaling frames have handles of their own, so the boxes get none while one of them is
    // active.
    if (!getLocked() && !isScaleActive() && !isScaleSpaceActive())
        for (SelectableComponent* const c : boxSelection.getItemArray()) {
            auto* const box = (_jbox*)c->getObject();
            // A grouped box has handles only if it was chosen by itself. Boxes out of sight get
            // none, which keeps a large selection cheap.
            if (isInSight(*c) && !box->nogrow &&
                (box == individual || !jboxgroup_boxisgrouped(box)))
                wanted.push_back((BoxComponent*)c);
        }
    // One repaint of everything costs less than very many small ones. The larger of the two counts
    // is taken, because both removing and adding handles repaints.
    if (4 * std::max(wanted.size(), sizers.size()) > manyAreas) // a box has four
        content->repaint();
    const std::unordered_set<const BoxComponent*> keep(wanted.begin(), wanted.end());
    // Handles that are still wanted are kept and not made anew, so the loop below creates only
    // those that are missing.
    std::erase_if(sizers, [&](const auto& each) { return !keep.count(each.first); });
    for (BoxComponent* const c : wanted) {
        if (sizers.count(c))
            continue;
        const auto* const box = (const _jbox*)c->getObject();
        const bool grows = box->growy || box->growboth;
        const auto add = [&](int behaviour, int position) {
            createBoxSizingComponent(c, behaviour, position);
        };
        // In presentation a box that grows in width has its two sides, one with growy its four
        // corners, and one with growboth the corners as well as top and bottom.
        if (getPresentation()) {
            if (!box->growy) {
                add(SIZE_RIGHT, SIZE_RIGHT);
                add(SIZE_LEFT, SIZE_LEFT);
            }
            if (box->growboth) {
                add(SIZE_TOP, SIZE_TOP);
                add(SIZE_BOTTOM, SIZE_BOTTOM);
            }
            for (const int corner :
                 {SIZE_TOPLEFT, SIZE_TOPRIGHT, SIZE_BOTTOMRIGHT, SIZE_BOTTOMLEFT})
                if (grows)
                    add(corner, corner);
        } else {
            // In patching there are four corner handles in each case. For a box that grows in
            // width only, those on the left act as the left side and those on the right as the
            // right side.
            add(grows ? SIZE_TOPLEFT : SIZE_LEFT, SIZE_TOPLEFT);
            add(grows ? SIZE_TOPRIGHT : SIZE_RIGHT, SIZE_TOPRIGHT);
            add(grows ? SIZE_BOTTOMRIGHT : SIZE_RIGHT, SIZE_BOTTOMRIGHT);
            add(grows ? SIZE_BOTTOMLEFT : SIZE_LEFT, SIZE_BOTTOMLEFT);
        }
    }
}

// --- The frame that scales

void PatcherComponent::handle_scale_menu(int mode) {
    // Choosing the mode that is active switches it off, which is how Escape in editWithKey ends
    // the frame. Another mode replaces the old frame, and a locked patcher only loses it.
    const bool ends = scaling && scaling->getScaleMode() == mode;
    scaling.reset();
    if (!ends && !getLocked()) {
        const auto wanted = (BoxScalingComponent::Mode)mode;
        if (wanted != BoxScalingComponent::OPEN_SPACE && !boxSelection.getNumSelected())
            return;
        // Begins with an empty list; for the two scaling modes updateHandles passes in the
        // selected boxes afterwards.
        scaling = std::make_unique<BoxScalingComponent>(*this, wanted, std::vector<_jbox*>(),
                                                        lastPress, true);
        // Selecting boxes notifies others, who may delete the canvas and the frame with it.
        const juce::WeakReference<juce::Component> alive(this);
        if (wanted == BoxScalingComponent::OPEN_SPACE)
            scaling->selectObjectsBelowAndToTheRight();
        if (!alive)
            return;
    }
    triggerHandles();
}

bool PatcherComponent::isScaleActive() const {
    // Open space counts neither here nor in isScaleSpaceActive, so boxes keep their sizing handles
    // while that frame is shown.
    return scaling && scaling->getScaleMode() == BoxScalingComponent::SCALE_BOXES;
}

bool PatcherComponent::isScaleSpaceActive() const {
    return scaling && scaling->getScaleMode() == BoxScalingComponent::SCALE_SPACING;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
