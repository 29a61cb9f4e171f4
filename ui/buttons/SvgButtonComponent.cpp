/*
 * Draws a recoloured vector drawing as a button and tells those who listen to the box about the
 * mouse. Mouse events and setState change flags and ask for a repaint; paint then picks the colour
 * pairs for these flags, rebuilds the recoloured copy if they differ from those it was made with,
 * and fits it into the bounds. Remaps and border are read from the box at each paint, so a change
 * there needs just a repaint. A timer varies the opacity while the button pulses.
 */
#include "ui/buttons/SvgButtonComponent.h"

#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "ui/buttons/svgcolor.h"
#include "ui/colour/draggedpicture.h"
#include "view/boxes/BoxComponent.h"
#include "zub/jdrag.h"
#include "zub/obex.h"

#include <algorithm>

SvgButtonComponent::SvgButtonComponent(svgcolor* shownBox) : box(shownBox) {
    setMouseClickGrabsKeyboardFocus(false);
    setFilename(box->filename);
}

void SvgButtonComponent::setFilename(const symbol* name) {
    filename = name ? name->name : "";
    jsvg_load_drawable(filename.c_str(), &drawable);
    remapper.setDrawable(drawable);
    // The copy has to go even if the colours stay the same, because paint compares colours and
    // wouldn't notice another drawable.
    drawing = nullptr;
    repaint();
}

void SvgButtonComponent::reload() {
    if (!drawable)
        return;
    // Uncaching comes before loading, so that the load can't hand back the cached drawing.
    jsvg_uncache_drawable(filename.c_str());
    jsvg_load_drawable(filename.c_str(), &drawable);
    remapper.setDrawable(drawable);
    drawing = nullptr;
    repaint();
}

void SvgButtonComponent::setState(long newState) {
    if (state == newState)
        return;
    state = newState;
    repaint();
}

// --- Pulsing: a second from full to half and back

void SvgButtonComponent::pulsate(bool on) {
    opacity = 1;
    pulseStep = 0.05f;
    if (on)
        startTimer(50);
    else
        stopTimer();
    repaint();
}

void SvgButtonComponent::timerCallback() {
    opacity -= pulseStep;
    // The step turns round at a bound: 1, 0.95 and so on to 0.5, then up again. The clamp takes
    // back a value that overshot through rounding; otherwise the next step could still lie outside
    // and turn the direction once more.
    if (opacity <= 0.5f || opacity >= 1)
        pulseStep = -pulseStep;
    opacity = std::clamp(opacity, 0.5f, 1.0f);
    repaint();
}

// --- Looks

void SvgButtonComponent::applyRemap(const svgremap& remap) {
    for (int i = 0; i < remap.count; ++i) {
        const juce::Colour from = juce_color_from_jrgba(remap.from[i]);
        const juce::Colour to = juce_color_from_jrgba(remap.to[i]);
        remapper.setMapColor(from, to);
        colours.insert(colours.end(), {from, to});
    }
}

// The first state that holds and has colours of its own. Dragged away from, a button that is off
// still looks pressed.
void SvgButtonComponent::getAndApplyRemaps() {
    // The order is the priority. A hovered button that is on takes the mouseover colours if there
    // are some, else those for on; SVG_OFF remains when no entry fits.
    const std::pair<bool, svgstate> states[] = {
        {pressed && (hovered || !state), SVG_MOUSEDOWN}, {hovered, SVG_MOUSEOVER}, {state, SVG_ON}};
    svgstate shown = SVG_OFF;
    for (const auto& [holds, which] : states)
        if (holds && box->remaps[which].count) {
            shown = which;
            break;
        }
    remapper.clear();
    colours.clear();
    applyRemap(box->remaps[SVG_GLOBAL]);
    applyRemap(box->remaps[shown]);
}

void SvgButtonComponent::paint(juce::Graphics& g) {
    if (!drawable)
        return;
    const auto* const composite = dynamic_cast<juce::DrawableComposite*>(drawable);
    const juce::Rectangle<float> source =
        drawsContentArea && composite ? composite->getContentArea() : drawable->getDrawableBounds();
    getAndApplyRemaps();
    const auto border = (float)box->bordersize;
    juce::Rectangle<float> target = getLocalBounds().toFloat().reduced(border);
    if (square) {
        // The corner stays, so the square sits at the top left: 200 by 100 with a border of 10
        // gives 180 by 80, then 80 by 80 at (10, 10).
        const float side = std::min(target.getWidth(), target.getHeight());
        target.setSize(side, side);
    }
    if (!drawing || drawn != colours) {
        drawing = remapper.createRemappedCopy();
        drawn = colours;
    }
    // A border of half a side or more leaves an empty target, for which there is no scale.
    if (!drawing || source.isEmpty() || target.isEmpty())
        return;
    const juce::AffineTransform fit = juce::RectanglePlacement(juce::RectanglePlacement::centred)
                                          .getTransformToFit(source, target);
    const juce::Graphics::ScopedSaveState saved(g);
    if (drawsContentArea)
        g.reduceClipRegion(source.transformedBy(fit).getSmallestIntegerContainer());
    drawing->draw(g, opacity, fit);
}

// --- The mouse. Who hears of it may free the box.

void SvgButtonComponent::setMouse(bool isOver, bool isDown) {
    if (isOver == hovered && isDown == pressed)
        return;
    hovered = isOver;
    pressed = isDown;
    repaint();
}

void SvgButtonComponent::mouseEnter(const juce::MouseEvent&) {
    setMouse(true, false);
    // This comes last because the component may be gone along with the box when the call returns.
    object_notify(box, "mouseenter"_sym, nullptr);
}

void SvgButtonComponent::mouseExit(const juce::MouseEvent&) {
    setMouse(false, false);
    object_notify(box, "mouseleave"_sym, nullptr);
}

void SvgButtonComponent::mouseDown(const juce::MouseEvent&) {
    setMouse(true, true);
    object_notify(box, "mousedown"_sym, nullptr);
}

void SvgButtonComponent::mouseUp(const juce::MouseEvent& event) {
    // The flip needs no repaint of its own: setMouse repaints as pressed goes from true to false.
    if (toggles)
        state = !state;
    setMouse(contains(event.position), false);
    if (!event.source.hasMovedSignificantlySincePressed())
        object_notify(box, "mouseup"_sym, nullptr);
}

juce::String SvgButtonComponent::getDragSourceDescription() {
    if (!box->draggable)
        return {};
    _jdrag* const drag = jdrag_new();
    jdrag_addsource(drag, box, nullptr);
    return juce::String::fromUTF8(jdrag_tostring(drag));
}

void SvgButtonComponent::mouseDrag(const juce::MouseEvent& event) {
    setMouse(contains(event.position), true);
    if (event.source.hasMovedSignificantlySincePressed() && can_drag_from(*this))
        drag_picture(*this, event, getDragSourceDescription(),
                     picture_of(*this, getWidth(), getHeight()));
}

// --- The tooltip is that of the box

juce::TooltipClient* SvgButtonComponent::getBox() const {
    // Null when no BoxComponent lies above this one; both callers check for that.
    return dynamic_cast<juce::TooltipClient*>(findParentComponentOfClass<BoxComponent>());
}

juce::String SvgButtonComponent::getTooltip() {
    juce::TooltipClient* const client = getBox();
    return client ? client->getTooltip() : juce::String();
}

void SvgButtonComponent::updateTooltipBounds(const juce::String& text, juce::Point<int> mouse,
                                             juce::Rectangle<int> area,
                                             juce::Rectangle<int>& bounds) {
    if (juce::TooltipClient* const client = getBox())
        client->updateTooltipBounds(text, mouse, area, bounds);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
