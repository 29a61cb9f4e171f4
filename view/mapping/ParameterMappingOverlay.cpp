/*
 * Draws a tinted layer over a canvas and turns clicks on it into changes of the parameter map.
 * Painting and clicking both walk the patcher's list of boxes and ask boundsOf and canBeMapped, so
 * what is tinted is also what a click finds. Painting goes from head to tail and the search from
 * tail to head, so the box painted last is found first. A click goes down to the overlay of a
 * patcher shown in a box before it is handled here. Mappings aren't kept here: paint looks them up
 * afresh.
 */
#include "view/mapping/ParameterMappingOverlay.h"

#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping/sources.h"
#include "parameters/parameters.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/fields.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "view/tellboxes.h"
#include "zub/linklist.h"
#include "zub/menu.h"
#include "zub/popupmenu.h"

#include <cmath>

ParameterMappingOverlay::ParameterMappingOverlay(PatcherComponent& patcherComponent,
                                                 symbol* sourceType, juce::Colour sourceColour)
    : canvas(patcherComponent), type(sourceType), colour(sourceColour) {
    // Siblings that are added to the canvas later stay below it.
    setAlwaysOnTop(true);
    canvas.addAndMakeVisible(this);
    placeOverVisibleArea();
}

void ParameterMappingOverlay::placeOverVisibleArea() {
    // The maximum visible size leaves out the scroll bars, so the overlay doesn't cover them.
    const PatcherViewport& viewport = canvas.getViewport();
    setBounds(viewport.getBounds().withSize(viewport.getMaximumVisibleWidth(),
                                            viewport.getMaximumVisibleHeight()));
}

// --- Boxes

juce::Rectangle<int> ParameterMappingOverlay::boundsOf(_jbox* box) const {
    BoxComponent* const component = canvas.boxComponentFromBox(box);
    // The empty rectangle contains no point and intersects nothing, so boxAt and paint pass over
    // such a box without a test of their own.
    if (!component || !component->isVisible())
        return {};
    _rect rect{};
    jbox_get_rect_for_view(box, canvas.getView(), &rect);
    // A null source means that the point is in screen coordinates. Going by way of the screen
    // takes scrolling into account.
    const auto corner = [this](double x, double y) {
        return getLocalPoint(nullptr, canvas.canvasToScreen(x, y));
    };
    // Both corners are converted, not one corner and a size, so that a scale between canvas and
    // screen changes the size as well.
    return {corner(rect.x, rect.y), corner(rect.x + rect.width, rect.y + rect.height)};
}

bool ParameterMappingOverlay::canBeMapped(_jbox* box) const {
    return parameter_api_objectismappable(canvas.getView(), box, 1);
}

symbol* ParameterMappingOverlay::getParameterName(_jbox* box) const {
    return parameter_api_getparamname(canvas.getView(), box);
}

template <class Test>
_jbox* ParameterMappingOverlay::boxAt(juce::Point<int> place, Test isWanted) const {
    // Later boxes in the list lie above earlier ones, so the first hit from the tail is the
    // topmost.
    for (const linklistelem* e = jpatcher_boxlist(canvas.getPatcher())->tail; e; e = e->prev)
        if (auto* const box = (_jbox*)e->thing;
            box && boundsOf(box).contains(place) && isWanted(box))
            return box;
    return nullptr;
}

void ParameterMappingOverlay::setFocusBox(_jbox* box) {
    focus = canvas.boxComponentFromBox(box) ? box : nullptr;
    repaint();
}

void ParameterMappingOverlay::forget(const _jbox* box) {
    // Compares the pointers and doesn't look into the box, which may be half gone by now.
    if (focus == box)
        focus = nullptr;
}

// --- Painting

// The name of its source lies in the box where there is room, also upright, else below it.
static void paint_source(juce::Graphics& g, const juce::String& text, juce::Rectangle<int> box,
                         juce::Colour colour) {
    constexpr int height = 18;
    const juce::Font font = interface_font(13);
    // The 8 leaves about 4 pixels on either side. A text 41.3 wide needs 42 + 8 = 50: a box of 60
    // by 20 holds it flat, one of 20 by 60 upright, and one of 30 by 30 gets it below.
    const int width = (int)std::ceil(font.getStringWidthFloat(text)) + 8;
    // Undoes the rotation at the end; otherwise the boxes painted after this one would be turned,
    // too.
    const juce::Graphics::ScopedSaveState saved(g);
    juce::Rectangle<int> label(width, height);
    if (box.getWidth() >= width && box.getHeight() >= height) {
        label.setCentre(box.getCentre());
    } else if (box.getHeight() >= width && box.getWidth() >= height) {
        label.setCentre(box.getCentre());
        // The label is laid out flat around the centre of the box, then turned by a quarter about
        // that point, so the text reads from bottom to top.
        g.addTransform(juce::AffineTransform::rotation(
            -juce::MathConstants<float>::halfPi, (float)box.getCentreX(), (float)box.getCentreY()));
    } else {
        label.setPosition(box.getX(), box.getBottom() + 4);
    }
    g.setColour(colour);
    g.fillRoundedRectangle(label.toFloat(), 4);
    g.setColour(colour.contrasting());
    g.setFont(font);
    g.drawText(text, label, juce::Justification::centred, false);
}

void ParameterMappingOverlay::paint(juce::Graphics& g) {
    _parameter_map* const table = parameter_map_frompatcher(canvas.getPatcher(), 0);
    for (const linklistelem* e = jpatcher_boxlist(canvas.getPatcher())->head; e; e = e->next) {
        auto* const box = (_jbox*)e->thing;
        const juce::Rectangle<int> bounds = box ? boundsOf(box) : juce::Rectangle<int>();
        // A name may lie below its box and be wider than it, so boxes a little outside the clip
        // are painted as well. A null box has empty bounds and fails the first test, before
        // canBeMapped is asked.
        if (!bounds.intersects(g.getClipBounds().expanded(200, 20)) || !canBeMapped(box))
            continue;
        symbol* const name = getParameterName(box);
        // Without a name or a mapping m is null: the box gets the paler tint and no label.
        const _parameter_mapinfo* const m =
            name ? parameter_map_lookup_dst(table, type, name) : nullptr;
        g.setColour(colour.withAlpha(m ? 0.55f : 0.25f));
        g.fillRect(bounds);
        if (box == focus) {
            g.setColour(interface_color("patcher_box_selection"_sym));
            g.drawRect(bounds.expanded(3), 2);
        }
        if (m)
            paint_source(
                g, readable_text(parameter_map_readablesrcname_fromsrcname(type, m->srcname)->name),
                bounds, colour);
    }
}

// --- The mouse

// Patchers that boxes show have overlays of their own.
ParameterMappingOverlay* ParameterMappingOverlay::innerAt(juce::Point<int> place) const {
    // Takes the topmost box whatever it is. One that lies over a patcher in a box therefore hides
    // the overlay in there.
    _jbox* const box = boxAt(place, [](_jbox*) { return true; });
    auto* const view =
        box ? (_patcherview*)jboxview_find_containedview(box, canvas.getView()) : nullptr;
    return view && view->canvas ? view->canvas->getMappingOverlay() : nullptr;
}

// While a canvas is edited, the mouse doesn't reach what is in its boxes.
bool ParameterMappingOverlay::hitTest(int x, int y) {
    // False lets the mouse through to the inner overlay. In an unlocked canvas this overlay takes
    // the click itself, and choose hands it on.
    return !canvas.getLocked() || !innerAt({x, y});
}

void ParameterMappingOverlay::mouseDown(const juce::MouseEvent& event) {
    // The overlay gets the click in place of the canvas, so the focus must be passed on by hand.
    canvas.grabKeyboardFocus();
    choose(event);
}

void ParameterMappingOverlay::choose(const juce::MouseEvent& event) {
    // The position is converted for the inner overlay, which may hand it on in turn. As this calls
    // choose and not mouseDown, the focus stays with the canvas that was clicked.
    if (ParameterMappingOverlay* const inner = innerAt(event.getPosition()))
        return inner->choose(event.getEventRelativeTo(inner));
    // Also below a comment and the like.
    _jbox* const box =
        boxAt(event.getPosition(), [this](_jbox* each) { return canBeMapped(each); });
    // A click beside the boxes gives null here: the menu then doesn't open, and the learning focus
    // is set to null.
    if (event.mods.isPopupMenu())
        offerRemoval(box, event);
    else
        parameter_map_setlearningfocus(canvas.getPatcher(), box);
}

void ParameterMappingOverlay::offerRemoval(_jbox* box, const juce::MouseEvent& event) {
    symbol* const name = box ? getParameterName(box) : nullptr;
    // The overlay may go while the menu is open. What is needed afterwards is therefore copied to
    // locals, and nothing of this object is read once the menu has returned.
    const Busy busy(canvas.getView());
    _jpatcher* const patcher = canvas.getPatcher();
    symbol* const source = type;
    if (!name || !parameter_map_ismapped(patcher, source, name))
        return;
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 1, 0, 0);
    const symbol* const label = jcommand_getlabel("removemap"_sym);
    jpopupmenu_additem(menu, 1, label ? label->name : "", nullptr, 0, 0, nullptr);
    const juce::Point<int> place = event.getScreenPosition();
    const int item = jpopupmenu_popup(menu, {(double)place.x, (double)place.y}, 0);
    jpopupmenu_destroy(menu);
    // The item is 0 when nothing was chosen, and the single entry has number 1. With the view
    // gone, the patcher may be gone as well.
    if (item && busy.there())
        parameter_map_deletemap_forsource(patcher, source, name);
}

void ParameterMappingOverlay::mouseWheelMove(const juce::MouseEvent& event,
                                             const juce::MouseWheelDetails& wheel) {
    juce::Component& content = canvas.getContentComponent();
    content.mouseWheelMove(event.getEventRelativeTo(&content), wheel);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
