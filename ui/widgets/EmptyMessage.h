// What stands in the middle of a list or a page that holds nothing yet: one quiet sentence that
// says what would fill it and, if wanted, one thing to do about it.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <functional>

class EmptyMessage : public juce::Component {
public:
    EmptyMessage() { setInterceptsMouseClicks(false, false); }

    // Texts for the user, translated. Without an action, clicks pass to what lies behind.
    void setText(const juce::String& sentence, const juce::String& action = {},
                 std::function<void()> onAction = {});

    // For those who paint their own background. A second line in `sentence` is drawn below it.
    static void draw(juce::Graphics& g, juce::Rectangle<int> area, const juce::String& sentence);

    void paint(juce::Graphics& g) override;
    bool hitTest(int x, int y) override;
    void mouseMove(const juce::MouseEvent&) override { repaint(); }
    void mouseExit(const juce::MouseEvent&) override { repaint(); }
    void mouseUp(const juce::MouseEvent& event) override;
    std::unique_ptr<juce::AccessibilityHandler> createAccessibilityHandler() override;

private:
    juce::Rectangle<int> actionArea() const;

    juce::String text, label;
    std::function<void()> act;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(EmptyMessage)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
