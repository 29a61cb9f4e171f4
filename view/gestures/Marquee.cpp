/*
 * Selects boxes or cords with a rectangle, working out the whole selection anew at each movement
 * from the pressed corner to the mouse. What was selected at the press is kept aside: Shift
 * inverts against it, and cancel brings it back. The frame exists just while the drag runs, from
 * begin to close, and so also tells whether the view still has to hear of the end.
 */
#include "view/gestures/Marquee.h"

#include "graphics/context.h"
#include "graphics/themecolor.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/fields.h"
#include "view/boxes/BoxComponent.h"
#include "view/cords/PatchlineComponent.h"
#include "view/patcherview.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/obex.h"

#include <algorithm>
#include <unordered_set>

class Marquee::Frame : public juce::Component {
public:
    // The frame lies below the mouse, so it lets events through to what it covers.
    Frame() { setInterceptsMouseClicks(false, false); }

    void paint(juce::Graphics& g) override {
        g.fillAll(juce_color_from_jrgba(theme_color("box_selection_background"_sym)));
        g.setColour(juce_color_from_jrgba(theme_color("patcher_box_selection"_sym)));
        g.drawRect(getLocalBounds(), 1);
    }
};

// A copy, because the set itself changes during the drag.
static std::vector<SelectableComponent*> selected_in(const SelectedComponentSet& selection) {
    return {selection.getItemArray().begin(), selection.getItemArray().end()};
}

Marquee::Marquee(PatcherComponent& patcherComponent, const juce::MouseEvent& press)
    : Drag(patcherComponent, press), boxesBefore(selected_in(patcherComponent.getBoxSelection())),
      cordsBefore(selected_in(patcherComponent.getLineSelection())) {
}

Marquee::~Marquee() {
    close();
}

// Runs at drop or cancel and again in the destructor. The frame is gone by the second time, so
// each "startdrag" is followed by at most one "enddrag", and a mere click sends neither.
void Marquee::close() {
    if (frame && canvas)
        object_notify(canvas->getView(), "enddrag"_sym, nullptr);
    frame.reset();
}

void Marquee::begin(const juce::MouseEvent&) {
    if (!canvas)
        return;
    frame = std::make_unique<Frame>();
    canvas->getPatchingToolsLayer().addAndMakeVisible(*frame);
    object_notify(canvas->getView(), "startdrag"_sym, nullptr);
}

// With Shift those that were selected change round, and the others stay.
static std::vector<SelectableComponent*> inverted(const std::vector<SelectableComponent*>& before,
                                                  const std::vector<SelectableComponent*>& hit) {
    // With A and B selected before and B and C touched, B is erased and left out, A stays, and C,
    // still in the set, is added: A and C.
    std::unordered_set<SelectableComponent*> touched(hit.begin(), hit.end());
    std::vector<SelectableComponent*> result;
    for (SelectableComponent* c : before)
        if (!touched.erase(c))
            result.push_back(c);
    for (SelectableComponent* c : hit)
        if (touched.count(c))
            result.push_back(c);
    return result;
}

void Marquee::moveTo(juce::Point<double> place, const juce::MouseEvent& event) {
    if (!canvas || !frame)
        return;
    // The two points may be any opposite corners: from (50, 50) to (20, 30) the area starts at
    // (20, 30) and is 30 wide and 20 high.
    const juce::Rectangle<double> area(start, place);
    const ZoomController& zoom = canvas->getZoomController();
    const juce::Rectangle<int> pixels(zoom.canvasToWorld(area.getX(), area.getY()),
                                      zoom.canvasToWorld(area.getRight(), area.getBottom()));
    frame->setBounds(pixels);
    const _rect rect{area.getX(), area.getY(), area.getWidth(), area.getHeight()};
    _jpatcher* const patcher = canvas->getPatcher();
    const bool backgroundlocked = jpatcher_get_bglocked(patcher);
    const bool presented = canvas->getPresentation();
    std::vector<SelectableComponent*> boxes, cords;
    for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e; e = e->next) {
        const auto* const box = (const _jbox*)e->thing;
        // Boxes of a locked background can't be caught, nor, in presentation, those that aren't
        // part of it.
        if (!box || (backgroundlocked && box->background) || (presented && !box->presentation))
            continue;
        if (jgraphics_rectintersectsrect(presented ? box->presentation_rect : box->patching_rect,
                                         rect))
            if (BoxComponent* const component = canvas->boxComponentFromBox(box))
                boxes.push_back(component);
    }
    // Asks for boxes touched, before Shift adds those selected earlier, so cords can be caught
    // while other boxes stay selected. The cast needs a line layer whose children are all cords.
    if (boxes.empty() && !presented)
        for (juce::Component* child : canvas->getLineLayer().getChildren())
            if (auto* const cord = (PatchlineComponent*)child;
                cord->isVisible() && cord->intersects(pixels, nullptr))
                cords.push_back(cord);
    // Inverted against the selection at the press, not the present one: a box that the rectangle
    // leaves again gets back the state it had.
    if (event.mods.isShiftDown()) {
        boxes = inverted(boxesBefore, boxes);
        cords = inverted(cordsBefore, cords);
    }
    select(std::move(boxes), std::move(cords));
}

void Marquee::select(std::vector<SelectableComponent*> boxes,
                     std::vector<SelectableComponent*> cords) {
    if (canvas)
        canvas->getBoxSelection().setSelectedComponents(canvas->withGroups(boxes));
    // Changing the box selection may have ended the canvas.
    if (canvas)
        canvas->getLineSelection().setSelectedComponents(cords);
}

void Marquee::drop(const juce::MouseEvent&) {
    close();
}

// Without a drag this gesture hasn't changed the selection, so there is nothing to bring back.
void Marquee::cancel() {
    if (dragging)
        select(boxesBefore, cordsBefore);
    close();
}

// Otherwise Shift or cancel would select a component that no longer exists.
void Marquee::forget(const void* object) {
    for (auto* before : {&boxesBefore, &cordsBefore})
        std::erase_if(*before,
                      [object](SelectableComponent* c) { return c->getObject() == object; });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
