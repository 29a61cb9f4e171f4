/*
 * Draws a colour well as a disc or as a recoloured vector drawing, and turns mouse events into
 * messages to the well that owns the data. Painting reads the colour and the enabled state from
 * the well at that moment, but takes the fill from a copy that setFill replaces. Press and release
 * work together: little movement in between asks for the popup, more of it can start a drag. The
 * well is held as a plain pointer and has to outlive each use made of it here.
 */
#include "ui/colour/ColorWellComponent.h"

#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "ui/colour/colorwell.h"
#include "ui/colour/draggedpicture.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/jdrag.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <string>

// The background is copied once and stays as it was; the fill is a copy too, until setFill brings
// a new one.
ColorWellComponent::ColorWellComponent(colorwell* well, void* inView)
    : owner(well), view(inView), background(juce_color_from_jrgba(well->bgcolor)),
      fill(well->fill) {
    getPreview();
}

// Leaves preview null for a well that names no drawing, and paint then falls back to the disc. The
// remapper is made together with a loaded drawing, which paintPreview relies on.
void ColorWellComponent::getPreview() {
    if (!owner->preview || owner->preview == ps_)
        return;
    jsvg_load_drawable(("cp_" + std::string(owner->preview->name) + ".svg").c_str(), &preview);
    if (preview)
        remapper = std::make_unique<DrawableRemapper>(preview);
}

void ColorWellComponent::setFill(const _fillspec& newFill) {
    fill = newFill;
    repaint();
}

void ColorWellComponent::setActive(bool isNowActive) {
    if (active == isNowActive)
        return;
    active = isNowActive;
    repaint();
}

// --- The mouse

void ColorWellComponent::mouseEnter(const juce::MouseEvent&) {
    colorwell_isusedin(owner, view);
    object_method(owner, "showcaption"_sym);
    repaint();
}

void ColorWellComponent::mouseExit(const juce::MouseEvent&) {
    object_method(owner, "hidecaption"_sym);
    repaint();
}

void ColorWellComponent::mouseDown(const juce::MouseEvent& event) {
    // Kept for paint, which darkens the colour by where the press began, not by where the mouse is
    // now.
    pressedAt = event.x;
    colorwell_isusedin(owner, view);
    object_method(owner, "hidecaption"_sym);
    repaint();
}

juce::String ColorWellComponent::getDragSourceDescription() {
    if (!owner->draggable)
        return {};
    _jdrag* const drag = jdrag_new();
    jdrag_addsource(drag, owner, nullptr);
    return juce::String::fromUTF8(jdrag_tostring(drag));
}

void ColorWellComponent::mouseDrag(const juce::MouseEvent& event) {
    if (event.source.hasMovedSignificantlySincePressed() && can_drag_from(*this))
        drag_picture(*this, event, getDragSourceDescription(),
                     picture_of(*this, getHeight(), getHeight()));
}

void ColorWellComponent::mouseUp(const juce::MouseEvent& event) {
    repaint();
    if (!event.source.hasMovedSignificantlySincePressed())
        showColorPopup(event.getNumberOfClicks() > 1); // last: it may free the well
}

// After a double click it is open, though the second press may have closed it.
void ColorWellComponent::showColorPopup(bool again) {
    object_method(owner, "hidecaption"_sym);
    // A single click is ignored for popup_rest milliseconds after the popup closed, so that the
    // click that closed it doesn't open it again at once.
    if (again ? !owner->popup
              : juce::Time::getMillisecondCounterHiRes() - owner->popupclosetime > popup_rest)
        object_method(owner, "showpopup"_sym);
}

// --- Looks

void ColorWellComponent::paint(juce::Graphics& g) {
    juce::Colour colour = owner->enable ? juce_color_from_jrgba(owner->fill.color)
                                        : interface_color("toolbar_disabled_inactive"_sym);
    // A press in the left 67 percent darkens: with a width of 60 the limit is 40.2, so a press at
    // 40 does and one at 41 doesn't.
    if (isMouseButtonDown() && (float)pressedAt <= 0.67f * (float)getWidth())
        colour = colour.darker(0.5f);
    const auto size = (float)getHeight() - 6;
    if (preview) {
        paintPreview(g, colour, size);
        return;
    }
    juce::FillType type(colour);
    if (owner->isfillattr && owner->enable)
        jgraphics_filltype_from_fillspec(&fill, 3, 3, size, size, &type);
    g.setFillType(type);
    g.fillEllipse(3, 3, size, size);
}

// What shines through a colour is seen over black in one half, and over white in the other.
static _fillspec split(juce::Colour colour, float size) {
    // At size 50 the blend runs from 0.48 to 0.52, a pixel to either side; from size 100 up it
    // stays at 0.49 to 0.51.
    const double half = std::max(0.01f, 1 / size); // of less than a pixel, one colour is left
    _fillspec fill{};
    fill.gradient = fill.explicitpoints = 1;
    fill.pt1 = {0.5, 0.5 - half};
    fill.pt2 = {0.5, 0.5 + half};
    fill.color1 = jrgba_from_juce_color(juce::Colours::black.overlaidWith(colour));
    fill.color2 = jrgba_from_juce_color(juce::Colours::white.overlaidWith(colour));
    return fill;
}

void ColorWellComponent::paintPreview(juce::Graphics& g, juce::Colour colour, float size) {
    if (active) {
        g.setColour(background.darker(0.4f));
        g.fillRect(0, 0, getHeight(), getHeight());
    }
    remapper->clear();
    if (!colour.isOpaque() || (owner->isfillattr && owner->enable)) {
        // A translucent colour goes before the fill: it is shown split even when the well has a
        // fill.
        const _fillspec shown = colour.isOpaque() ? fill : split(colour, size);
        _dictionary* const d = dictionary_new();
        fillspec_setdictionary(&shown, d);
        const auto* const whole = dynamic_cast<const juce::DrawableComposite*>(preview);
        const juce::Rectangle<float> drawn = // in its own units
            whole ? whole->getContentArea() : preview->getDrawableBounds();
        remapper->setMapDictionary(juce::Colours::black, d, drawn.getWidth(), drawn.getHeight());
        object_free(d);
    } else {
        remapper->setMapColor(juce::Colours::black, colour);
    }
    // Black in the drawing stands for the well's colour or fill; white becomes a shade that stands
    // out from the background.
    remapper->setMapColor(juce::Colours::white, background.contrasting(0.6f));
    if (const std::unique_ptr<juce::Drawable> drawing = remapper->createRemappedCopy())
        drawing->drawWithin(g, {3, 3, size, size}, juce::RectanglePlacement::centred, 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
