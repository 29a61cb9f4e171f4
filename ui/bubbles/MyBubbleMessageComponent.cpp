/*
 * Measures and draws the text of a bubble and, if wanted, a dot that lights up briefly. A new text
 * goes through updateTextLayout first, which chooses between a single line and a wrapped layout;
 * getContentSize and paintContent both follow that choice, so the measured and the drawn text
 * agree. The showAt variants lay out the text before they place the bubble, because its size comes
 * from the result. The dot has no surface of its own: it repaints its owner, whose paintContent
 * calls back into it.
 */
#include "ui/bubbles/MyBubbleMessageComponent.h"

#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"

#include <cmath>

class MyBubbleMessageComponent::ActivityIndicator : private juce::Timer {
public:
    ActivityIndicator(juce::Component& bubble, juce::Colour litColour, juce::Colour unlitColour,
                      bool ringMode)
        : owner(bubble), on(litColour), off(unlitColour), ring(ringMode) {}

    void light() {
        lit = true;
        owner.repaint();
        // A start while the timer runs begins the 175 ms anew, so with texts in quick succession
        // the dot stays lit until 175 ms after the last one.
        startTimer(175);
    }
    void paint(juce::Graphics& g, int height) const {
        const juce::Rectangle<float> dot(4, (float)height / 2 - 3.5f, 9, 9);
        g.setColour(lit || ring ? on : off);
        g.fillEllipse(dot);
        g.setColour(off);
        if (ring)
            g.drawEllipse(dot, 2.5f);
    }

private:
    void timerCallback() override {
        lit = false;
        stopTimer();
        owner.repaint();
    }

    juce::Component& owner;
    const juce::Colour on, off;
    const bool ring;
    bool lit = false;
};

MyBubbleMessageComponent::MyBubbleMessageComponent(bool keeps)
    : keepsLines(keeps), textColour(interface_color("zubwindow_posttext"_sym)),
      font(interface_font(13, "Bold")) {
}

MyBubbleMessageComponent::~MyBubbleMessageComponent() = default;

void MyBubbleMessageComponent::setUseActivityIndicator(bool use, juce::Colour lit,
                                                       juce::Colour unlit, bool ringMode) {
    if (!use)
        indicator = nullptr;
    else if (!indicator)
        indicator = std::make_unique<ActivityIndicator>(*this, lit, unlit, ringMode);
}

void MyBubbleMessageComponent::light() {
    if (indicator)
        indicator->light();
}

void MyBubbleMessageComponent::updateTextLayout(const juce::String& newText) {
    // The pair is folded before single characters are replaced, so it gives one space and not two:
    // "a\r\nb" turns into "a b".
    text = newText.replace("\r\n", "\n").replaceCharacters("\r\n", "  ");
    lineWidth = font.getStringWidth(text);
    // The break is looked for in newText, since text has lost its own by now. A width of 250 stays
    // on one line, 251 wraps.
    isOneLine = lineWidth <= 250 && !(keepsLines && newText.containsChar('\n'));
    // The layout keeps its former content here, so its readers have to check isOneLine first.
    if (isOneLine)
        return;
    juce::AttributedString lines(newText);
    lines.setFont(font);
    lines.setColour(textColour);
    lines.setJustification(juce::Justification::centredLeft);
    if (keepsLines)
        layout.createLayout(lines, 250);
    else
        layout.createLayoutWithBalancedLineLengths(lines, 250);
}

void MyBubbleMessageComponent::showAt(int x, int y, const juce::Rectangle<int>& target,
                                      const juce::String& newText) {
    updateTextLayout(newText);
    showContentAt(x, y, target);
    light();
}

void MyBubbleMessageComponent::showAt(const juce::Rectangle<int>& target,
                                      const juce::String& newText) {
    updateTextLayout(newText);
    setPosition(target);
    fadeIn();
    light();
}

void MyBubbleMessageComponent::showAt(juce::Component* target, const juce::String& newText) {
    setText(newText);
    if (showContentAt(target))
        light();
}

void MyBubbleMessageComponent::setText(const juce::String& newText) {
    updateTextLayout(newText);
    toFront(false);
    repaint();
    light();
}

void MyBubbleMessageComponent::getContentSize(int& width, int& height) {
    width = inset() + (isOneLine ? lineWidth : (int)std::ceil(layout.getWidth()));
    height = (int)std::ceil(isOneLine ? font.getHeight() : layout.getHeight());
}

void MyBubbleMessageComponent::paintContent(juce::Graphics& g, int width, int height) {
    if (indicator)
        indicator->paint(g, height);
    const juce::Rectangle<int> area(inset(), 0, width - inset(), height);
    g.setColour(textColour);
    g.setFont(font);
    if (isOneLine)
        g.drawText(text, area, juce::Justification::centredLeft, true);
    else
        layout.draw(g, area.toFloat());
    paintExtraContent(g);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
