/*
 * Draws a round button from two fields, the state and the progress, and turns each press into a
 * message to the owner. The setters repaint only when a value really changes, while reset()
 * repaints in any case. A press flips the state before the owner hears of it, so getState()
 * already gives the new value during "resume" or "pause".
 */
#include "browser/windows/lists/PlayCircleComponent.h"

#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/typedmess.h"

void PlayCircleComponent::setState(int newState) {
    if (std::exchange(state, newState) != newState)
        repaint();
}

void PlayCircleComponent::setProgress(double newProgress) {
    if (std::exchange(progress, newProgress) != newProgress)
        repaint();
}

void PlayCircleComponent::reset() {
    state = 0;
    progress = 0;
    repaint();
}

void PlayCircleComponent::initializePreview() {
    setState(0);
    setProgress(0);
}

void PlayCircleComponent::mouseDown(const juce::MouseEvent&) {
    pressed = true;
    // Any state but 0 becomes 0, and 0 becomes 1. The message comes last because no member may be
    // touched after it.
    setState(!state);
    // The owner may rebuild the list, and this circle with it.
    if (state)
        object_method(owner, "resume"_sym, gensym(getComponentID().toRawUTF8()), this);
    else
        object_method(owner, "pause"_sym);
}

void PlayCircleComponent::mouseUp(const juce::MouseEvent&) {
    pressed = false;
    repaint();
}

void PlayCircleComponent::paint(juce::Graphics& g) {
    // Half of a stroke lies outside its path, so the ring is inset by 1.5 on each side: a button
    // 40 wide gets a ring 37 wide around 20.
    constexpr float line = 3, edge = line / 2;
    const float width = (float)getWidth() - line, height = (float)getHeight() - line;
    const auto ring = [&](double share) {
        juce::Path arc;
        arc.addCentredArc(width / 2 + edge, height / 2 + edge, width / 2, height / 2, 0, 0,
                          (float)share * juce::MathConstants<float>::twoPi, true);
        g.strokePath(arc, juce::PathStrokeType(line));
    };
    g.setColour(interface_color("toolbar_disabled_active"_sym));
    ring(1);
    g.setColour(interface_color("toolbar_enabled_off"_sym));
    // At 0 and at 1 the full ring is drawn; 0.25 gives a quarter turn, clockwise from the top.
    ring(progress > 0 && progress < 1 ? progress : 1);

    const float left = (float)getWidth() * 0.28f, top = (float)getHeight() * 0.25f;
    const juce::Rectangle<float> area(left + edge, top + edge, std::max(0.f, width - 2 * left),
                                      std::max(0.f, height - 2 * top));
    if (state) {
        // Two bars of 40% each leave a gap of 20% between them.
        const float bar = area.getWidth() * 0.4f;
        g.fillRect(area.withWidth(bar));
        g.fillRect(area.withLeft(area.getRight() - bar));
        return;
    }
    const float start = area.getX() + area.getWidth() * 0.1f;
    juce::Path triangle;
    triangle.addTriangle(start, area.getY(), area.getRight(), area.getCentreY(), start,
                         area.getBottom());
    g.fillPath(triangle);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
