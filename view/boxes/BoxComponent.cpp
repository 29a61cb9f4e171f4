/*
 * Paints a box on the canvas in layers, and places the component and the progress bar that may lie
 * in it. paint draws the clipped inside, from fill to mouse tint, then frame and ports; once
 * something is contained, paintOverChildren draws frame and ports instead, so that they end up
 * above it. Both passes take the corner from getInside and fresh looks from getDrawParams, which
 * the box's object may alter. The setters for highlight, touch and tinge store state, ask for a
 * repaint only on a change, and leave the drawing to the next pass. paintPicture takes a path of
 * its own and leaves out ports and marks.
 */
#include "view/boxes/BoxComponent.h"

#include "graphics/context.h"
#include "graphics/themecolor.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/patcher.h"
#include "view/boxcontents/ContainedComponent.h"
#include "view/bubbles/PointerHints.h"
#include "view/canvas/PatcherComponent.h"
#include "view/gestures/PullCord.h"
#include "view/patcherview.h"
#include "view/typing/TextfieldComponent.h"
#include "zub/attr.h"
#include "zub/textfield.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

BoxComponent::BoxComponent(PatcherComponent& patcherComponent, _jbox* shownBox)
    : SelectableComponent(patcherComponent.getZoomController()), canvas(patcherComponent),
      box(shownBox) {
    // The second argument keeps children clickable, so a contained component still gets the mouse.
    setInterceptsMouseClicks(false, true); // the canvas finds out what was hit
    // In return, the paint methods must set their own clip, or they would draw over neighbours.
    setPaintingIsUnclipped(true);          // clips by itself, more cheaply
}

BoxComponent::~BoxComponent() {
    // Assigning null clears the pointer before the deletion starts, so getContainedComponent
    // answers null during it. Leaving this to the member's destructor would not promise that.
    contained = nullptr; // may ask for itself while it goes
    PointerHints::forget(this);
    text = nullptr; // while the box can still be asked
}

symbol* BoxComponent::getType() {
    return "box"_sym;
}

// Painting, bounds and layout take the rectangle from here, so they agree on the mode. It is a
// reference into the box and changes with it; paintInside and paintPicture therefore copy it
// before they call the box's own methods.
const _rect& BoxComponent::getRect() const {
    return canvas.getPresentation() ? box->presentation_rect : box->patching_rect;
}

// A box at 100, 50 of 60 by 20 units takes up 93, 43 and 74 by 34, with the margin of 7 on each
// side.
void BoxComponent::getBoundsCanvasRelative(double& x, double& y, double& width, double& height) {
    const _rect& rect = getRect();
    x = rect.x - getMargin();
    y = rect.y - getMargin();
    width = rect.width + 2 * getMargin();
    height = rect.height + 2 * getMargin();
}

int BoxComponent::getMarginForScreen() const {
    return juce::roundToInt(getMargin() * zoomController.getZoomFactor());
}

void BoxComponent::repaintContents() {
    // Leaves the ports and the ring alone, but keeps one pixel around the box for rounding: at
    // zoom 2 the margin is 14 pixels, and 13 are cut off each side.
    repaint(getLocalBounds().reduced(getMarginForScreen() - 1));
}

void BoxComponent::setHilitedInletOutlet(int index, bool outlet) {
    // The index alone is not enough, since inlet 0 and outlet 0 share it.
    if (index == hilited && outlet == hilitedOutlet)
        return;
    hilited = index;
    hilitedOutlet = outlet;
    char text[512], cold = 0;
    // Only the cold flag is wanted; the text is dropped. For an outlet or for none the flag stays
    // 0, which also clears what an earlier inlet left behind.
    if (index >= 0 && !outlet)
        assist_getstring(box, ASSIST_INLET, index, text, &cold);
    hilitedCold = cold != 0;
    repaint();
    if (index >= 0)
        PointerHints::getInstance().showPort(*this, index, outlet);
    else
        PointerHints::getInstance().hide();
}

// The corner lies on a whole pixel, which keeps edges and text sharp at every zoom.
juce::Rectangle<int> BoxComponent::getInside(juce::Point<int> place) const {
    // Needs a parent component. Both corners are converted and rounded by themselves and the size
    // follows from them, so the width in pixels may vary by one with the position, while an edge
    // lands where another box's edge at the same coordinate does.
    const _rect& rect = getRect();
    const juce::Component& parent = *getParentComponent();
    return juce::Rectangle<int>(zoomController.canvasToComponentPosition(parent, rect.x, rect.y),
                                zoomController.canvasToComponentPosition(
                                    parent, rect.x + rect.width, rect.y + rect.height)) -
           place;
}

void BoxComponent::paint(juce::Graphics& target, const juce::AffineTransform& transform) {
    const juce::Rectangle<int> bounds = getComponentBounds(); // it may still be moving there
    const juce::Rectangle<int> inside = getInside(bounds.getPosition());
    // Lives until the end of the method, so the clip set below also holds for frame and ports.
    std::optional<juce::Graphics::ScopedSaveState> moving;
    if (bounds != getBounds()) {
        moving.emplace(target);
        target.reduceClipRegion(getLocalBounds()); // what lies beyond would not be wiped away
    }
    // Asked once per pass, so that the inside and the frame are painted with the same looks.
    const _jboxdrawparams params = getDrawParams();
    {
        // Undoes clip and origin before paintAround, which draws beyond the box's edges. When
        // nothing of the inside is visible, the box's object isn't called at all, but frame and
        // ports may still be.
        const juce::Graphics::ScopedSaveState saved(target);
        if (target.reduceClipRegion(inside)) {
            target.setOrigin(inside.getPosition());
            paintInside(target, transform, params);
        }
    }
    if (!contained)
        paintAround(target, transform, params, inside.getPosition());
}

void BoxComponent::paintOverChildren(juce::Graphics& target,
                                     const juce::AffineTransform& transform) {
    if (!contained && !doesDisplayPatcherView())
        return;
    target.reduceClipRegion(getLocalBounds());
    paintAround(target, transform, getDrawParams(),
                getInside(getComponentBounds().getPosition()).getPosition());
}

void BoxComponent::paintAround(juce::Graphics& target, const juce::AffineTransform& transform,
                               const _jboxdrawparams& params, juce::Point<int> corner) {
    const _rect& rect = getRect();
    // Moved by hand and not saved, so the last line has to move it back by the same amount.
    target.setOrigin(corner);
    t_jgraphics* const g = jgraphics_create_internal(target, transform, rect.width, rect.height);
    paintFrame(g, rect, params);
    jgraphics_destroy(g);
    // Presentation shows no ports; a locked patcher shows them only for boxes that ask for it.
    if (!canvas.getPresentation() && (!canvas.getLocked() || box->showportslocked)) {
        paintPorts(target, transform, rect, params, false);
        paintPorts(target, transform, rect, params, true);
    }
    target.setOrigin(-corner.x, -corner.y);
}

void BoxComponent::paintPicture(juce::Graphics& target, const juce::AffineTransform& transform,
                                juce::Point<double> corner) {
    const _rect rect = getRect();
    // From canvas units to pixels of the picture: with the corner at 40 and a scale of 2, an x of
    // 100 becomes 120. The limit comes before the cast, because casting a double beyond the range
    // of int is undefined.
    const auto pixel = [&](double x, double y) {
        constexpr double most = 1 << 30;
        const double scale = transform.mat00;
        return juce::Point<int>((int)std::clamp(std::round((x - corner.x) * scale), -most, most),
                                (int)std::clamp(std::round((y - corner.y) * scale), -most, most));
    };
    const juce::Point<int> place = pixel(rect.x, rect.y);
    const juce::Graphics::ScopedSaveState saved(target);
    if (!target.reduceClipRegion({place, pixel(rect.x + rect.width, rect.y + rect.height)}))
        return;
    target.setOrigin(place);
    const _jboxdrawparams params = getDrawParams();
    // A picture must not show the mouse. The field is changed directly, as setTouched would ask
    // for a repaint, and put back right after the inside is painted.
    const bool wasTouched = std::exchange(touched, false);
    paintInside(target, transform, params);
    touched = wasTouched;
    // Clip and origin still are those of the box, so the component lands over the contents and
    // below the border.
    if (contained)
        contained->paintPicture(target, transform.mat00);
    t_jgraphics* const g = jgraphics_create_internal(target, transform, rect.width, rect.height);
    paintBorder(g, rect, params);
    jgraphics_destroy(g);
}

_jboxdrawparams BoxComponent::getDrawParams() {
    _jboxdrawparams params{};
    jbox_getdrawparams(box, canvas.getView(), &params);
    // The defaults are filled in first; an object with a method of its own then changes just what
    // it wants to differ.
    if (const method change = zgetfn(box, "getdrawparams"_sym))
        change(box, canvas.getView(), &params);
    return params;
}

// The target's origin is the corner of the box.
void BoxComponent::paintInside(juce::Graphics& target, const juce::AffineTransform& transform,
                               const _jboxdrawparams& params) {
    const _rect rect = getRect();
    _patcherview* const view = canvas.getView();
    // The object's paint method and the text field get only the view, so the context travels in
    // it. The former one is put back at the end, in case this painting happens within another one
    // of the same view.
    t_jgraphics* const before = view->graphics;
    t_jgraphics* const g = jgraphics_create_internal(target, transform, rect.width, rect.height);
    view->graphics = g;
    paintFill(g, rect, params);
    // The flag decides the order: set, the text lies below what the object paints, otherwise above
    // it.
    if (box->paintoverchildren)
        paintText(g);
    paintContents(g);
    if (!box->paintoverchildren)
        paintText(g);
    paintTouch(g, rect, params);
    view->graphics = before;
    jgraphics_destroy(g);
}

void BoxComponent::paintFill(t_jgraphics* g, const _rect& rect, const _jboxdrawparams& params) {
    if (params.boxfillcolor.alpha <= 0)
        return;
    jgraphics_set_source_jrgba(g, &params.boxfillcolor);
    jgraphics_rectangle_rounded(g, 0, 0, rect.width, rect.height, params.cornersize,
                                params.cornersize);
    jgraphics_fill(g);
}

void BoxComponent::paintContents(t_jgraphics* g) {
    if (const method paint = zgetfn(box, "paint"_sym)) {
        jgraphics_save(g);
        paint(box, canvas.getView());
        jgraphics_restore(g);
        // Drops a path that the object began and didn't use; the next fill or stroke would take it
        // in.
        jgraphics_new_path(g);
    }
}

void BoxComponent::paintText(t_jgraphics* g) {
    if (!box->textfield || !object_attr_getchar(box->textfield, "visible"_sym))
        return;
    double left = 0, top = 0;
    textfield_get_textmargins(box->textfield, &left, &top, nullptr, nullptr);
    jgraphics_save(g);
    jgraphics_translate(g, left, top);
    object_method(box->textfield, "paint"_sym, canvas.getView());
    jgraphics_restore(g);
}

// Edges are drawn inside the line. A ring lies outside the box and is never thinner than a pixel.
static void outline(t_jgraphics* g, const _rect& rect, double outside, double thickness,
                    double corner, const _jrgba& color) {
    // A stroke lies half on either side of its path. A border of 2 with nothing outside gets an
    // inset of 1 and covers 0 to 2 within the edge. A ring of 2 with 3 outside gets -2 and covers
    // 1 to 3 beyond it, which fits into the margin.
    const double inset = thickness / 2 - outside;
    jgraphics_set_source_jrgba(g, &color);
    jgraphics_set_line_width(g, thickness);
    if (corner > 0)
        jgraphics_rectangle_rounded(g, inset, inset, rect.width - 2 * inset,
                                    rect.height - 2 * inset, corner, corner);
    else
        jgraphics_rectangle(g, inset, inset, rect.width - 2 * inset, rect.height - 2 * inset);
    jgraphics_stroke(g);
}

void BoxComponent::paintBorder(t_jgraphics* g, const _rect& rect, const _jboxdrawparams& params) {
    if (params.bordersize > 0)
        outline(g, rect, 0, params.bordersize, params.cornersize, params.bordercolor);
}

void BoxComponent::paintFrame(t_jgraphics* g, const _rect& rect, const _jboxdrawparams& params) {
    paintBorder(g, rect, params);
    // One screen pixel in canvas units: 2 at zoom 0.5, so thin lines don't vanish when zoomed out.
    const double pixel = 1 / zoomController.getZoomFactor();
    if (canvas.getPresentation() && !canvas.getLocked() && !isSelected())
        outline(g, rect, 0, std::max(1.0, pixel), params.cornersize,
                theme_color("presentation_frame"_sym));
    // What a box contains shows the focus itself.
    const bool focus = isEditing() || (canvas.getLocked() && box->canhilite &&
                                       canvas.getFocusBox() == box && !getContainedComponent());
    if (isSelected() || focus || tinge > 0) {
        const double thickness = std::max(2.0, pixel);
        _jrgba color = theme_color("patcher_box_selection"_sym);
        // Takes the colour by reference, so each call draws with what it holds by then.
        const auto frame = [&] {
            outline(g, rect, 1 + thickness, thickness,
                    params.cornersize > 0 ? params.cornersize + 2 + thickness : 0, color);
        };
        // At a tinge of 0.5, an unmarked box gets a ring in the selection colour at half its
        // alpha. A selected or focused one keeps its full ring and gets a second over it, in the
        // text colour at half alpha.
        const bool framed = isSelected() || focus;
        if (!framed)
            color.alpha *= tinge;
        frame();
        if (framed && tinge > 0) { // it lights up
            color = theme_color("zubwindow_posttext"_sym);
            color.alpha *= tinge;
            frame();
        }
    }
}

// Over all that the box has painted, so that every box that takes the mouse shows it. What a box
// contains shows the mouse itself.
void BoxComponent::paintTouch(t_jgraphics* g, const _rect& rect, const _jboxdrawparams& params) {
    if (!touched || getContainedComponent())
        return;
    _jrgba color = theme_color("zubwindow_posttext"_sym);
    color.alpha = 0.07;
    jgraphics_set_source_jrgba(g, &color);
    jgraphics_rectangle_rounded(g, 0, 0, rect.width, rect.height, params.cornersize,
                                params.cornersize);
    jgraphics_fill(g);
}

void BoxComponent::setTouched(bool isTouched) {
    if (touched == isTouched)
        return;
    touched = isTouched;
    // The tint stays within the box, so the margin needs no repaint.
    repaintContents();
}

void BoxComponent::setTinge(float strength) {
    if (tinge == strength)
        return;
    tinge = strength;
    // The ring lies in the margin, so repaintContents would not reach it.
    repaint();
}

// --- What it shows in itself

void BoxComponent::setContainedComponent(juce::Component* c, bool scaledWithZoom) {
    // Going on would let go of the very component that is to be shown. A different scaledWithZoom
    // has no effect in this case.
    if (contained && c && contained->getShown() == c)
        return;
    contained = nullptr;
    if (c) {
        contained = std::make_unique<ContainedComponent>(canvas, box, c, scaledWithZoom);
        addAndMakeVisible(*contained, 0); // below the text that is being typed
        layOutContained();
    }
    // Needed for null, too: frame and ports move from one pass to the other when the contained
    // component comes or goes.
    repaint();
}

juce::Component* BoxComponent::getContainedComponent() const {
    return contained ? contained->getShown() : nullptr;
}

void BoxComponent::forgetContainedComponent() {
    if (!contained)
        return;
    // Must come before the wrapper is deleted, which would otherwise treat the component as the
    // box's own.
    contained->release();
    contained = nullptr;
    repaint();
}

void BoxComponent::showProgress(double done) {
    if (progress) {
        progress->done = done; // which the bar looks at
        return;
    }
    // The bar holds a reference to the number beside it, so both live together on the heap, where
    // their address stays the same.
    progress = std::make_unique<Progress>(done);
    progress->bar.setPercentageDisplay(false);
    progress->bar.setInterceptsMouseClicks(false, false);
    addAndMakeVisible(progress->bar);
    layOutContained();
}

void BoxComponent::hideProgress() {
    progress = nullptr;
}

// On its way to another place it has another size, too.
void BoxComponent::layOutContained() {
    if (!contained && !progress)
        return;
    // The insets come from the bounds that the box is heading for and are applied to its present
    // size. If it is to be 100 wide with the inside from 10 to 90, and is 60 wide now, the room is
    // 40 wide.
    const juce::Rectangle<int> all = getComponentBounds(), inside = getInside(all.getPosition());
    const juce::Rectangle<int> room = getLocalBounds()
                                          .withTrimmedLeft(inside.getX())
                                          .withTrimmedTop(inside.getY())
                                          .withTrimmedRight(all.getWidth() - inside.getRight())
                                          .withTrimmedBottom(all.getHeight() - inside.getBottom());
    if (contained)
        contained->setBounds(room);
    constexpr int thickness = 4, edge = 2;
    // In a room 40 high, the bar takes the pixels from 34 to 38.
    if (progress)
        progress->bar.setBounds(room.reduced(edge).removeFromBottom(thickness));
}

// The colour, as light or as dark as it takes to be seen on the other one.
static juce::Colour seen_on(juce::Colour background, juce::Colour color) {
    const auto lightness = [](juce::Colour c) {
        return 0.299f * c.getFloatRed() + 0.587f * c.getFloatGreen() + 0.114f * c.getFloatBlue();
    };
    constexpr float least = 0.5f;
    const float below = lightness(background), own = lightness(color);
    if (std::abs(own - below) >= least)
        return color;
    // The wanted lightness is half a unit away from the background, towards the side with room,
    // and so stays between 0 and 1. On 0.2, a colour of 0.3 should reach 0.7: each channel gains
    // 0.4 and is held to 1, which may leave it a little short.
    const float change = (below < 0.5f ? below + least : below - least) - own;
    const auto part = [change](float value) { return std::clamp(value + change, 0.0f, 1.0f); };
    return juce::Colour::fromFloatRGBA(part(color.getFloatRed()), part(color.getFloatGreen()),
                                       part(color.getFloatBlue()), color.getFloatAlpha());
}

// The first 64 ports that have a cord, as bits: one walk along the cords tells.
static uint64_t connected_ports(_jbox* box, bool outlets) {
    struct {
        const _jbox* box;
        bool outlets;
        uint64_t ports;
    } search{box, outlets, 0};
    jbox_applytolines(
        box,
        (method) +
            [](const _jpatchline* line, decltype(search)* s) {
                const long port = s->outlets ? line->outletnum : line->inletnum;
                // The walk may also meet cords at the other side of the box, hence the check of
                // the end. A cord into inlet 3 sets bit 3, the value 8. Shifting by 64 or more
                // would be undefined, so such ports are left out here and paintPorts asks for them
                // singly.
                if ((s->outlets ? line->box1 : line->box2) == s->box && port >= 0 && port < 64)
                    s->ports |= uint64_t(1) << port;
            },
        &search);
    return search.ports;
}

// Half discs: inlets in the upper edge of the box, outlets below it. One looks through those
// without a cord.
void BoxComponent::paintPorts(juce::Graphics& g, const juce::AffineTransform& transform,
                              const _rect& rect, const _jboxdrawparams& params, bool outlets) {
    const long count = outlets ? jbox_numoutlets(box) : jbox_numinlets(box);
    if (!count)
        return;
    const uint64_t connected = connected_ports(box, outlets);
    const double height = outlets ? rect.height : 0;
    // Hides only ports without a cord: those highlighted, offered or connected are drawn
    // regardless.
    const bool hidden = (outlets ? params.outletheight : params.inletheight) <= 0;
    const float line = std::max(1.0f, 1 / (float)zoomController.getZoomFactor());
    // While a cord is pulled, those that fit are lit, and the others dim.
    const OfferedPorts* const offered = canvas.getOfferedPorts();
    // Applies to connected and empty ports alike; lit ones keep their full colour.
    const float strength = offered ? 0.35f : 1;
    const auto named = [](symbol* name) { return juce_color_from_jrgba(theme_color(name)); };
    const auto lit = [&] {
        return named(outlets       ? "patcher_outlet"_sym
                     : hilitedCold ? "patcher_cool_inlet"_sym
                                   : "patcher_hot_inlet"_sym);
    };
    // Filled in by the first port that needs them and reused by the rest, which saves looking up
    // the colours for each port.
    std::optional<PortPictures::Look> full, empty; // most boxes need only one of them
    for (long i = 0; i < count; ++i) {
        _rect port;
        if (jbox_ioplacement(box, canvas.getView(), i, &port, nullptr, outlets))
            continue;
        const auto draw = [&](double radius, const PortPictures::Look& look) {
            canvas.getPortPictures().draw(g, transform, {port.x + port.width / 2, height}, radius,
                                          look);
        };
        const double radius = port.width / 2;
        // The order of the cases is their rank: the port under the mouse, one that fits the pulled
        // cord, a connected one, an empty one. With -1 for none, the first never applies.
        if (i == hilited && outlets == hilitedOutlet) {
            draw(radius + 1, {lit(), {}});
        } else if (offered && offered->areOutlets() == outlets && offered->fits(box, i)) {
            draw(radius, {lit(), {}});
        } else if (i < 64 ? connected >> i & 1 : jbox_io_isconnected(box, i, outlets)) {
            if (!full)
                full = {named("patcher_io_connected_inside"_sym).withMultipliedAlpha(strength), {}};
            draw(radius, *full);
        } else if (!hidden) {
            if (!empty) {
                const auto* const patcher = (const _jpatcher*)box->patcher;
                const juce::Colour background = canvas.getCurrentBackgroundColour();
                const _jrgba& color =
                    canvas.getLocked() ? patcher->lockediocolor : patcher->unlockediocolor;
                // An inlet lies over the box's own edge and is filled with the background to cover
                // it; an outlet hangs below and stays transparent.
                empty = {
                    outlets ? juce::Colour() : background,
                    seen_on(background, juce_color_from_jrgba(color)).withMultipliedAlpha(strength),
                    line};
            }
            draw(radius, *empty);
        }
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
