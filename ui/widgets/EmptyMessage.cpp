/*
 * Draws a sentence in the middle of its area and, below it, an optional action in bold that calls
 * a function when clicked. Nothing of the layout is kept: paint, hitTest and mouseUp each work it
 * out again from the texts and the present size, so a new text needs only a repaint. Painting and
 * clicking share actionArea, which keeps the clickable place on the drawn words.
 */
#include "ui/widgets/EmptyMessage.h"

#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"

#include <algorithm>
#include <cmath>

constexpr int margin = 16, widest = 230, between = 8;
constexpr float size = 14;

static juce::TextLayout laid_out(const juce::String& text, juce::Colour color, const char* style,
                                 int width) {
    juce::AttributedString string;
    string.append(text, interface_font(size, style), color);
    string.setJustification(juce::Justification::horizontallyCentred);
    string.setLineSpacing(0.35f * size);
    juce::TextLayout layout;
    // The text wraps at 230 pixels or less: an area 200 wide gives 168, one 400 wide gives 230.
    // The lower bound of 1 keeps the width positive before the component has a size.
    layout.createLayout(string, (float)std::clamp(width - 2 * margin, 1, widest));
    return layout;
}

static juce::TextLayout sentence_in(int width, const juce::String& text) {
    return laid_out(text, interface_color("toolbar_enabled_off"_sym), "Regular", width);
}

static juce::TextLayout action_in(int width, const juce::String& text) {
    return laid_out(text, interface_color("toolbar_active_unique"_sym), "Bold", width);
}

static juce::Rectangle<int> middle(juce::Rectangle<int> area, const juce::TextLayout& layout) {
    return area.withSizeKeepingCentre((int)std::ceil(layout.getWidth()),
                                      (int)std::ceil(layout.getHeight()));
}

void EmptyMessage::setText(const juce::String& sentence, const juce::String& action,
                           std::function<void()> onAction) {
    text = sentence;
    label = action;
    act = std::move(onAction);
    // The member is tested because onAction has been moved from.
    setInterceptsMouseClicks(act != nullptr, false);
    setMouseCursor(juce::MouseCursor::PointingHandCursor);
    setTitle(sentence);
    repaint();
}

void EmptyMessage::draw(juce::Graphics& g, juce::Rectangle<int> area,
                        const juce::String& sentence) {
    const juce::TextLayout layout = sentence_in(area.getWidth(), sentence);
    const juce::Rectangle<int> place = middle(area, layout);
    if (area.contains(place)) // half of it would say nothing
        layout.draw(g, place.toFloat());
}

// Moves the action down by half of what stands above it, so that the pair is centred as a whole.
// In a height of 100, with a sentence 20 high and an action 16 high, the top of the action goes
// from 42 to 56 and the sentence ends at 48: together they fill 28 to 72.
juce::Rectangle<int> EmptyMessage::actionArea() const {
    if (label.isEmpty())
        return {};
    const int above = (int)std::ceil(sentence_in(getWidth(), text).getHeight()) + between;
    const juce::TextLayout layout = action_in(getWidth(), label);
    return middle(getLocalBounds(), layout).translated(0, above / 2);
}

void EmptyMessage::paint(juce::Graphics& g) {
    if (label.isEmpty()) {
        draw(g, getLocalBounds(), text);
        return;
    }
    const juce::Rectangle<int> below = actionArea();
    const juce::TextLayout above = sentence_in(getWidth(), text),
                           layout = action_in(getWidth(), label);
    above.draw(g, middle(getLocalBounds(), above).withBottomY(below.getY() - between).toFloat());
    layout.draw(g, below.toFloat());
    if (act && isMouseOver()) {
        g.setColour(interface_color("toolbar_active_unique"_sym));
        g.fillRect(below.withTop(below.getBottom() - 1));
    }
}

bool EmptyMessage::hitTest(int x, int y) {
    return act && actionArea().expanded(between, between / 2).contains(x, y);
}

// A component gets the release of a press that began on it wherever the mouse is by then, so the
// place is tested again.
void EmptyMessage::mouseUp(const juce::MouseEvent& event) {
    if (const auto wanted = act; wanted && hitTest(event.x, event.y)) // which may delete this
        wanted();
}

std::unique_ptr<juce::AccessibilityHandler> EmptyMessage::createAccessibilityHandler() {
    return std::make_unique<juce::AccessibilityHandler>(
        *this, act ? juce::AccessibilityRole::button : juce::AccessibilityRole::staticText,
        juce::AccessibilityActions().addAction(juce::AccessibilityActionType::press, [this] {
            if (const auto wanted = act)
                wanted();
        }));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
