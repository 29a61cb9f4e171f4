/*
 * Handles a press on a box. Without a drag, click decides by what was selected at the press; with
 * one, begin gathers the selection or fresh copies of it, moveTo shifts them by the whole way
 * since the press, and drop or cancel keeps or takes back everything through one undo step. A
 * single box without cords can also be dropped into a cord. Calls into the kernel can remove
 * boxes, cords and the canvas, so forget clears the pointers and the code asks for them again.
 */
#include "view/gestures/MoveBoxes.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/controller.h"
#include "view/boxes/BoxComponent.h"
#include "view/commands/viewcommands.h"
#include "view/cords/PatchlineComponent.h"
#include "view/gestures/loosecord.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/boxlists.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatchercontroller.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/preferences.h"

#include <cmath>

// The pressed box must have a component on this canvas. The selection is read here, before the
// click or drag changes it.
MoveBoxes::MoveBoxes(PatcherComponent& patcherComponent, const juce::MouseEvent& press,
                     _jbox* pressed)
    : Drag(patcherComponent, press), step(patcherComponent, "saveboxrects"_sym), box(pressed) {
    BoxComponent* const component = patcherComponent.boxComponentFromBox(box);
    wasSelected = component->isSelected();
    wasAlone = wasSelected && patcherComponent.getBoxSelection().getNumSelected() == 1 &&
               patcherComponent.lineselectcount() == 0;
    // Unlocking selected it: this click is the first one.
    if (patcherComponent.getProperties().remove(selected_by_unlocking))
        wasAlone = false;
    // With this preference the first click does what else the second one does.
    if (!wasSelected && pressed->textfield && !press.mods.isShiftDown() &&
        !jboxgroup_boxisgrouped(pressed) && preferences_getlong("selecttextonclick_patching"))
        wasSelected = wasAlone = true;
}

// --- A click

void MoveBoxes::click(const juce::MouseEvent& event) {
    // Alt comes before the question of selection, so help also opens for a box that wasn't
    // selected.
    BoxComponent* const component = canvas ? canvas->boxComponentFromBox(box) : nullptr;
    if (component && event.mods.isAltDown()) {
        patcherview_openhelp(canvas->getView(), box);
        return;
    }
    if (!component || !wasSelected || event.mods.isPopupMenu())
        return;
    // With three boxes selected, a first click leaves only this one selected, and the next finds
    // it alone and starts editing its text.
    if (event.mods.isShiftDown())
        canvas->deselectBox(component);
    else if (!wasAlone)
        canvas->selectAlone(component);
    else if (!event.mods.isCommandDown() && !event.mods.isAltDown())
        component->beginEdit();
}

// --- Copies

bool MoveBoxes::copy() {
    // The ids are kept because pasting moves the selection to the copies; cancel needs them to
    // select the originals again. `place` stays at the size if the pressed box isn't among them,
    // which makes the copy fail at the end.
    const std::vector<_jbox*> selected = canvas->getSelection();
    std::vector<atom> atoms(selected.size());
    size_t place = selected.size();
    for (size_t i = 0; i < selected.size(); ++i) {
        atom_setobj(&atoms[i], selected[i]);
        originals.push_back(selected[i]->id);
        if (selected[i] == box)
            place = i;
    }
    void* const controller = step.open();
    _dictionary* d = nullptr;
    if (!controller ||
        jpatchercontroller_copytodictionary(controller, (long)atoms.size(), atoms.data(), &d))
        return false;
    jpatchercontroller_setpatcherview(controller, canvas->getView());
    // Without an offset the copies lie exactly on their originals, which is how the pressed box's
    // copy is found below. The old setting is put back after the paste.
    const long before = jpatchercontroller_disableoffset(controller, 1);
    jpatchercontroller_pastefromdictionary(controller, d, NEWOBJECTS_TOFRONT | NEWOBJECTS_SELECT);
    object_free(d);
    // Asked for again, since pasting may have ended the controller.
    if (void* const still = step.getController()) {
        jpatchercontroller_disableoffset(still, before);
        jpatchercontroller_setpatcherview(still, nullptr);
    }
    if (!canvas)
        return false;
    // The one that lies where the pressed box does.
    _jbox* const pressed = box;
    // Stays null unless a copy is found at the same place; then this function fails and begin
    // takes the step back.
    box = nullptr;
    const bool presented = canvas->getPresentation();
    const auto place_of = [presented](const _jbox* b) {
        return presented ? b->presentation_rect : b->patching_rect;
    };
    for (_jbox* made : canvas->getSelection())
        if (pressed && made != pressed && place_of(made).x == place_of(pressed).x &&
            place_of(made).y == place_of(pressed).y)
            box = made;
    step.setName("dup"_sym);
    return box && place < selected.size();
}

// --- Moving

void MoveBoxes::begin(const juce::MouseEvent& event) {
    if (!canvas || !box)
        return;
    copying = event.mods.isAltDown() || event.mods.isCommandDown();
    // After a failure `moved` stays empty, so moveTo does nothing for the rest of the drag.
    if (copying && !copy()) {
        step.takeBack();
        return;
    }
    // After copying, this is the selection of copies, so from here on both kinds of drag run
    // alike.
    const std::vector<_jbox*> all = canvas->getSelection();
    if (std::find(all.begin(), all.end(), box) == all.end())
        return; // Shift took it out of the selection
    // Made before `snapping`, whose test asks it which boxes are moving. For the same reason drop
    // and cancel let go of `snapping` first.
    moved.emplace(*canvas, all, step);
    snapping.emplace(*canvas, box,
                     [this](const _jbox* b) { return moved->getFirst(b) != nullptr; });
    long inlets = 0, outlets = 0;
    jpatcher_getboxconnectioncounts(canvas->getPatcher(), box, &inlets, &outlets);
    // Only a single box in patching view, unconnected and with at least one inlet and one outlet,
    // can go into a cord.
    free = all.size() == 1 && !canvas->getPresentation() && !inlets && !outlets &&
           jbox_numinlets(box) && jbox_numoutlets(box);
}

void MoveBoxes::moveTo(juce::Point<double> place, const juce::MouseEvent& event) {
    // Where the box was at first, or null if it isn't moving or has gone. Distances count from
    // there, so they don't add up from one movement to the next.
    const _rect* const first = moved && box ? moved->getFirst(box) : nullptr;
    if (!first)
        return;
    double dx = place.x - start.x, dy = place.y - start.y;
    const bool along = event.mods.isShiftDown();
    // With Shift the smaller distance is dropped: 30 across and 12 down becomes 30 and 0. Equal
    // distances go across.
    const bool flat = std::abs(dx) >= std::abs(dy);
    if (along)
        (flat ? dy : dx) = 0;
    // Ctrl rounds where the box ends up, not the distance: from 10.5 a move of 3.2 leads to 14, so
    // dx becomes 3.5.
    if (!copying && event.mods.isCommandDown()) {
        snapping->letGo();
        dx = std::round(first->x + dx) - first->x;
        dy = std::round(first->y + dy) - first->y;
    } else {
        snapping->correctMove(*first, dx, dy);
    }
    // The boxes remain copies; the flag now only tells what Ctrl means.
    if (copying && !event.mods.isCommandDown())
        copying = event.mods.isAltDown(); // pressed again, Ctrl turns snapping off
    // Once more, because rounding or snapping may have brought back a small distance in the
    // direction that Shift holds still.
    if (along)
        (flat ? dy : dx) = 0;
    moved->moveBy(dx, dy);
    if (canvas && box && free)
        lookForCord();
}

void MoveBoxes::viewMoved() {
    if (snapping)
        snapping->collect();
}

void MoveBoxes::drop(const juce::MouseEvent&) {
    if (!canvas)
        return;
    // The cord is joined while the step is open, so that one undo takes back both the move and the
    // new cords.
    snapping.reset();
    if (cordLit && cord && box)
        spliceIntoCord();
    if (canvas)
        setCord(nullptr);
    moved.reset();
    step.close();
}

void MoveBoxes::cancel() {
    snapping.reset();
    if (canvas)
        setCord(nullptr);
    // Boxes go back before the step is taken back. The originals are selected last, when the
    // copies no longer hold the selection.
    if (moved)
        moved->takeBack();
    step.takeBack();
    if (canvas && !originals.empty())
        canvas->selectIds(originals);
    box = nullptr; // nobody tells any more when it goes
}

void MoveBoxes::forget(const void* object) {
    if (box == object)
        box = nullptr;
    if (cord == object) {
        cord = nullptr;
        cordLit = false;
    }
    if (moved)
        moved->forget(object);
}

// --- Into a cord

void MoveBoxes::setCord(_jpatchline* line) {
    // The same cord again changes nothing, so `cordSince` keeps the time when the box first came
    // onto it. While a cord is lit, the canvas must still be there.
    if (line == cord)
        return;
    if (cordLit && cord)
        if (PatchlineComponent* const component = canvas->lineComponentFromLine(cord)) {
            component->setMouseIsOver(false);
            component->hiliteConnectedInletAndOutlet(false);
        }
    cord = line;
    cordLit = false;
    cordSince = juce::Time::getMillisecondCounter();
}

// A cord lights up when the box has rested on it for a moment.
void MoveBoxes::lookForCord() {
    constexpr juce::uint32 delay = 200;
    const _rect& r = box->patching_rect;
    const juce::Point<int> middle =
        canvas->getZoomController().canvasToWorld(r.x + r.width / 2, r.y + r.height / 2);
    PatchlineComponent* const component = canvas->lineComponentAt(middle);
    auto* line = component ? (_jpatchline*)component->getObject() : nullptr;
    // Left out are the box's own cords and those whose upper end doesn't fit its first inlet or
    // whose lower end doesn't fit its first outlet. The receiving box is the first argument.
    if (line && (line->box1 == box || line->box2 == box ||
                 !jbox_outletcanconnecttoinlet(box, line->box1, line->outletnum, 0) ||
                 !jbox_outletcanconnecttoinlet(line->box2, box, 0, line->inletnum)))
        line = nullptr;
    // The 200 ms can pass with the mouse at rest, since the drag events that Drag::scrollAtEdge
    // asks for keep calling this.
    setCord(line);
    if (!cord || cordLit || juce::Time::getMillisecondCounter() - cordSince < delay)
        return;
    cordLit = true;
    component->setMouseIsOver(true);
    component->hiliteConnectedInletAndOutlet(true);
}

void MoveBoxes::spliceIntoCord() {
    void* const controller = step.open();
    if (!controller)
        return;
    _jpatcher* const patcher = canvas->getPatcher();
    // Everything about the cord is read before it is removed. The boxes are kept as ids and looked
    // up for each join, because one may vanish in between.
    _dictionary* const looks = jpatchline_getformatting(cord);
    symbol *const above = cord->box1->id, *const below = cord->box2->id, *const middle = box->id;
    const long outlet = cord->outletnum, inlet = cord->inletnum;
    const long watchpoint = cord->wiretap_id, flags = cord->wiretap_flags;
    atom a;
    atom_setobj(&a, cord);
    jpatchercontroller_removelines(controller, 1, &a);
    const auto join = [&](symbol* from, long fromport, symbol* to, long toport) {
        if (!step.getController())
            return;
        _jbox* const start = jpatcher_getboxfromid(patcher, from);
        _jbox* const end = jpatcher_getboxfromid(patcher, to);
        _jpatchline* const line =
            start && end ? new_loose_cord(start, fromport, true, {}, looks) : nullptr;
        if (line)
            connect_loose_cord(controller, line, end, toport);
    };
    // A cord from outlet 1 to inlet 2 becomes one from outlet 1 to the box's inlet 0, and one from
    // its outlet 0 to inlet 2.
    join(above, outlet, middle, 0);
    join(middle, 0, below, inlet);
    object_free(looks);
    // The old cord's watchpoint goes to the upper of the two new ones.
    _jbox* const start = step.getController() ? jpatcher_getboxfromid(patcher, above) : nullptr;
    if (start)
        pass_watchpoint(controller,
                        jpatcher_getpatchline(patcher, start, outlet,
                                              jpatcher_getboxfromid(patcher, middle), 0),
                        watchpoint, flags);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
