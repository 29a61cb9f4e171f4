// A bubble with a text, on one line or in a few of about the same length, unless it keeps the lines
// that the text has. A dot may light up for a moment with each text.
#pragma once

#include "ui/bubbles/MyBubbleContentComponent.h"

class MyBubbleMessageComponent : public MyBubbleContentComponent {
public:
    explicit MyBubbleMessageComponent(bool keepsLines = false);
    ~MyBubbleMessageComponent() override;

    // In ring mode the dot is always lit, and a ring lies around it.
    void setUseActivityIndicator(bool use, juce::Colour lit, juce::Colour unlit, bool ringMode);

    void showAt(int x, int y, const juce::Rectangle<int>& target, const juce::String& text);
    void showAt(const juce::Rectangle<int>& target, const juce::String& text);
    void showAt(juce::Component* target, const juce::String& text);
    void setText(const juce::String& text);
    const juce::String& getText() const { return text; }

protected:
    void getContentSize(int& width, int& height) override;
    void paintContent(juce::Graphics& g, int width, int height) override;
    virtual void paintExtraContent(juce::Graphics&) {} // over all the rest

private:
    class ActivityIndicator;
    void updateTextLayout(const juce::String& newText);
    void light();
    int inset() const { return indicator ? 19 : 8; }

    const bool keepsLines;
    const juce::Colour textColour;
    const juce::Font font;
    juce::String text; // without line breaks
    int lineWidth = 0; // on a single line
    bool isOneLine = true;
    juce::TextLayout layout;
    std::unique_ptr<ActivityIndicator> indicator;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
