/*
 * Lets a loose cord follow the mouse from a fixed port and turns it into a real connection on
 * release or, for a cord in hand, on a later press. While it is pulled, the ports in sight are
 * collected, the closest in reach catches the end, and connecting uses whatever is caught at that
 * moment. A cord that gets a new end stays connected and merely unseen until then, so giving up
 * needs no undo. Calls into the patcher can delete any object held here, so pointers are cleared
 * as objects go and tested again after such calls.
 */
#include "view/gestures/PullCord.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/cords/cordanimation.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/controller.h"
#include "patcher/fields.h"
#include "view/boxes/BoxComponent.h"
#include "view/boxes/PostCircularMenu.h"
#include "view/cords/PatchlineComponent.h"
#include "view/gestures/loosecord.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/preferences.h"

#include <cmath>
#include <set>
#include <utility>

// --- Ports that fit

// The ports to which cords lead from this one.
static std::set<std::pair<const _jbox*, long>> other_ends(_jbox* from, long port, bool fromOutlet) {
    // The callback is a plain function without captures, so what it looks for and what it finds
    // travel in this struct. For a cord from outlet 0 of the box to inlet 1 of another, the result
    // holds that other box with 1.
    struct search {
        const _jbox* from;
        long port;
        bool fromOutlet;
        std::set<std::pair<const _jbox*, long>> found;
    } all{from, port, fromOutlet, {}};
    jbox_applytolines(
        from,
        (method) +
            [](const _jpatchline* cord, search* s) {
                if (s->fromOutlet && cord->box1 == s->from && cord->outletnum == s->port)
                    s->found.emplace(cord->box2, cord->inletnum);
                else if (!s->fromOutlet && cord->box2 == s->from && cord->inletnum == s->port)
                    s->found.emplace(cord->box1, cord->outletnum);
            },
        &all);
    return std::move(all.found);
}

// Builds the list anew for the boxes in sight at this moment, so it has to run again whenever the
// view moves. Inlets are offered to a cord from an outlet, and outlets to one from an inlet.
void OfferedPorts::collect(PatcherComponent& canvas, _jbox* from, long port, bool fromOutlet,
                           const Port* own) {
    outlets = !fromOutlet;
    ports.clear();
    fitting.clear();
    const auto joined = other_ends(from, port, fromOutlet);
    const _rect seen = canvas.getVisibleCanvasRect();
    const _linklist* const boxes = jpatcher_boxlist(canvas.getPatcher());
    for (const linklistelem* e = boxes->head; e; e = e->next) {
        auto* const box = (_jbox*)e->thing;
        if (!box || box == from || !jgraphics_rectintersectsrect(box->patching_rect, seen))
            continue;
        const long count = outlets ? jbox_numoutlets(box) : jbox_numinlets(box);
        std::vector<bool> fit((size_t)count);
        for (long i = 0; i < count; ++i) {
            _rect place;
            // The cord that gets a new end still joins its old port, so other_ends reports that
            // port as well. Testing for it first keeps it on offer, and the end can go back there.
            const bool isOwn = own && own->box == box && own->index == i;
            const bool isJoined = !isOwn && joined.contains({box, i});
            // The box with the inlet is passed first, then the one with the outlet, then the
            // numbers of outlet and inlet. That is why the arguments swap with the direction.
            if (!isOwn && !isJoined &&
                !(outlets ? jbox_outletcanconnecttoinlet(from, box, i, port)
                          : jbox_outletcanconnecttoinlet(box, from, port, i)))
                continue;
            if (jbox_ioplacement(box, nullptr, i, &place, nullptr, outlets))
                continue;
            fit[(size_t)i] = !isJoined;
            // The port's place counts from the corner of its box: with the box at x 100 and a port
            // at 10 that is 8 wide, the middle is at 114.
            ports.push_back({box,
                             i,
                             {box->patching_rect.x + place.x + place.width / 2,
                              box->patching_rect.y + place.y + place.height / 2},
                             isJoined});
        }
        fitting.emplace(box, std::move(fit));
    }
}

bool OfferedPorts::fits(const _jbox* box, long index) const {
    // Boxes that were out of sight have no entry, so none of their ports fit.
    const auto found = fitting.find(box);
    return found != fitting.end() && index < (long)found->second.size() &&
           found->second[(size_t)index];
}

void OfferedPorts::forget(const void* box) {
    if (fitting.erase(box))
        std::erase_if(ports, [box](const Port& port) { return port.box == box; });
}

// --- The gesture

PullCord::PullCord(PatcherComponent& patcherComponent, const juce::MouseEvent& press, _jbox* box,
                   long port, bool isOutlet, bool inHandAfterClick)
    : Drag(patcherComponent, press), from(box), fromPort(port), fromOutlet(isOutlet),
      mayStayInHand(inHandAfterClick) {
}

// The end that isn't pulled becomes the fixed one. With itsEnd, a cord from outlet 0 of one box to
// inlet 1 of another stays at outlet 0, and own remembers the other box with inlet 1.
PullCord::PullCord(PatcherComponent& patcherComponent, const juce::MouseEvent& press,
                   _jpatchline* old, bool itsEnd)
    : Drag(patcherComponent, press), from(itsEnd ? old->box1 : old->box2),
      fromPort(itsEnd ? old->outletnum : old->inletnum), fromOutlet(itsEnd), mayStayInHand(false),
      replaced(old) {
    own = {itsEnd ? old->box2 : old->box1, itsEnd ? old->inletnum : old->outletnum, {}};
}

PullCord::~PullCord() {
    dropLine();
    // The canvas was given the address of a member, so it must let go of it before this object is
    // gone.
    if (canvas)
        canvas->offerPorts(nullptr);
}

void PullCord::offerPorts() {
    if (!canvas || !from)
        return;
    offered.collect(*canvas, from, fromPort, fromOutlet, replaced ? &own : nullptr);
    canvas->offerPorts(&offered);
}

void PullCord::viewMoved() {
    if (line)
        offerPorts();
}

void PullCord::begin(const juce::MouseEvent&) {
    // Starts from where the mouse was pressed, not from where the drag was noticed.
    if (canvas && from)
        pull({start.x, start.y});
}

void PullCord::pull(_pt end) {
    // The new cord takes over the look of the old one. The dictionary belongs to this method and
    // is freed once the cord is made.
    _dictionary* const looks = replaced ? jpatchline_getformatting(replaced) : nullptr;
    line = new_loose_cord(from, fromPort, fromOutlet, end, looks);
    if (looks)
        object_free(looks);
    if (!line || !canvas)
        return;
    canvas->showCord(line);
    if (replaced)
        canvas->setUnseenCord(replaced);
    offerPorts();
}

void PullCord::moveTo(juce::Point<double> place, const juce::MouseEvent&) {
    if (!line || !canvas)
        return;
    lookForPort({place.x, place.y});
    const _pt end = caught.box ? caught.middle : _pt{place.x, place.y};
    move_loose_end(line, end);
}

// The nearest one; it holds the end a little longer than it would catch it. From the box below the
// mouse one is caught from further away.
void PullCord::lookForPort(_pt end) {
    constexpr double reach = 24, boxReach = 60, more = 8;
    const double zoom = canvas->getZoomFactor();
    const OfferedPorts::Port *nearest = nullptr, *held = nullptr;
    double least = 0;
    for (const OfferedPorts::Port& port : offered.getPorts()) {
        // Distances are measured in screen pixels, so the pull feels the same at any zoom: at zoom
        // 2, a reach of 24 is 12 units of the canvas.
        const double distance = std::hypot(port.middle.x - end.x, port.middle.y - end.y) * zoom;
        const double limit = jgraphics_ptinrect(end, port.box->patching_rect) ? boxReach : reach;
        // Away from its box, a port catches at 24 pixels and holds up to 32; with the mouse over
        // the box it is 60 and 68. The held port counts only if no port is within its own limit.
        if (port.box == caught.box && port.index == caught.index && distance <= limit + more)
            held = &port;
        if (distance > limit || (nearest && distance >= least))
            continue;
        nearest = &port;
        least = distance;
    }
    catchEnd(nearest ? nearest : held);
}

void PullCord::catchEnd(const OfferedPorts::Port* port) {
    // A copy is kept, because the list that the pointer leads into is rebuilt when the view moves.
    // No port becomes an entry without a box.
    const OfferedPorts::Port next = port ? *port : OfferedPorts::Port{};
    if (next.box == caught.box && next.index == caught.index)
        return;
    if (BoxComponent* const before = canvas->boxComponentFromBox(caught.box))
        before->setHilitedInletOutlet(-1, false);
    caught = next;
    if (BoxComponent* const component = canvas->boxComponentFromBox(caught.box))
        component->setHilitedInletOutlet((int)caught.index, offered.areOutlets());
}

void PullCord::drop(const juce::MouseEvent&) {
    if (canvas && line && !inHand) // in hand, the next press decides
        connect();
}

void PullCord::connect() {
    // The cord leaves the member here, so that nothing called below drops it through the gesture.
    // drop_pulled puts it back for dropLine.
    _jpatchline* const pulled = std::exchange(line, nullptr);
    const OfferedPorts::Port target = caught;
    catchEnd(nullptr);
    canvas->setUnseenCord(nullptr);
    const auto drop_pulled = [&] {
        line = pulled;
        dropLine();
    };
    UndoStep step(*canvas, "connect"_sym);
    _jpatchline* const old = std::exchange(replaced, nullptr);
    // Back at its old port, nothing has changed: the step isn't opened and the old cord simply
    // shows again.
    if (old && target.box == own.box && target.index == own.index)
        return drop_pulled(); // where it was
    // A port that another cord already joins takes no second one. A new cord let go over nothing
    // is dropped too, but an old one goes on from here to be removed.
    if (target.joined || (!old && !target.box))
        return drop_pulled();
    const _jpatcher* const patcher = canvas->getPatcher();
    void* const controller = step.open();
    if (!controller)
        return;
    if (!target.box) {
        step.setName("removeline"_sym);
        drop_pulled();
    } else if (!connect_loose_cord(controller, pulled, target.box, target.index)) {
        return;
    }
    // Whoever heard of the new cord may have removed the old one.
    if (old && step.getController() &&
        linklist_objptr2index(jpatcher_linelist(patcher), old) >= 0) {
        // Selection and watchpoint are read now, since the old cord can't be asked once it is
        // removed. Both pass to the new cord if that is still in the patcher.
        const bool wasSelected = canvas && canvas->lineComponentFromLine(old) &&
                                 canvas->lineComponentFromLine(old)->isSelected();
        const long watchpoint = old->wiretap_id, flags = old->wiretap_flags;
        atom a;
        atom_setobj(&a, old);
        jpatchercontroller_removelines(controller, 1, &a);
        if (target.box && step.getController() &&
            linklist_objptr2index(jpatcher_linelist(patcher), pulled) >= 0)
            pass_watchpoint(controller, pulled, watchpoint, flags);
        PatchlineComponent* const component =
            canvas && target.box ? canvas->lineComponentFromLine(pulled) : nullptr;
        if (component && wasSelected)
            canvas->getLineSelection().addToSelection({component});
    }
}

void PullCord::dropLine() {
    constexpr double retreat = 250; // milliseconds
    // The pointer is cleared before the cord is handed over to the animation, which frees it. A
    // second call finds nothing to do.
    if (_jpatchline* const dropped = std::exchange(line, nullptr))
        jpatchline_free_animated(dropped, retreat);
}

// --- A click, and a cord in hand

void PullCord::click(const juce::MouseEvent& event) {
    BoxComponent* const component = canvas ? canvas->boxComponentFromBox(from) : nullptr;
    // A click on an end of an existing cord does nothing. Otherwise the box is selected, an outlet
    // puts a cord in hand, or an inlet opens its menu.
    if (!component || replaced)
        return;
    if (!mayStayInHand) {
        canvas->selectBox(component, event.mods.isShiftDown());
    } else if (fromOutlet) {
        inHand = true;
        dragging = true;
        pull({start.x, start.y});
    } else {
        PostCircularMenu::showInletMenu(*component, canvas->getView(), fromPort);
    }
}

void PullCord::press(const juce::MouseEvent& event) {
    if (canvas)
        canvas->noteGesture();
    if (!canvas || !line || event.mods.isPopupMenu()) {
        inHand = false;
        return;
    }
    // Looks for a port at the place of the press itself, as the last movement may have ended
    // elsewhere.
    moveTo(canvas->positionOf(event), event);
    if (!canvas || !line)
        return;
    // A press on empty canvas adds a corner and keeps the cord in hand. The loose end is the end
    // of a cord from an outlet and the start of one from an inlet, hence -1 or 0.
    if (!caught.box && preferences_getlong("segpatchcords")) {
        const juce::Point<double> place = canvas->positionOf(event);
        jpatchline_insertsegment(line, fromOutlet ? -1 : 0, place.x, place.y);
        return;
    }
    inHand = false;
    connect();
}

// No step has been opened yet, so showing the old cord again and dropping the pulled one restores
// everything.
void PullCord::cancel() {
    inHand = false;
    if (canvas) {
        catchEnd(nullptr);
        canvas->setUnseenCord(nullptr);
    }
    dropLine();
}

void PullCord::forget(const void* object) {
    if (object == caught.box)
        caught = {};
    offered.forget(object);
    if (object == own.box)
        own.box = nullptr;
    if (object == line)
        line = nullptr;
    // Without the cord to replace there is nothing to pull from either, so clearing from keeps
    // pull and offerPorts from starting again.
    if (object == replaced) {
        replaced = nullptr;
        from = nullptr;
    }
    if (object == from)
        from = nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
