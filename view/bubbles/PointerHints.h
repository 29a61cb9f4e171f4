// What is under the mouse, told after it has rested there for a moment: a port by what it takes or
// gives, a box in a locked patcher by the hint that its author gave it. The same goes to the clue
// window at once. There is one mouse, so there is one bubble.
#pragma once

#include "ui/bubbles/MyBubbleMessageComponent.h"

class BoxComponent;

class PointerHints : private juce::Timer, private juce::DeletedAtShutdown {
public:
    static PointerHints& getInstance();

    void showPort(BoxComponent& box, int index, bool outlet);
    void showBox(BoxComponent* box);                           // or null: the mouse is elsewhere
    void showCaption(BoxComponent& box);                       // its hint, as its class asks for it
    void explain(BoxComponent& box, const juce::String& text); // for which the user asked
    void explain(juce::Point<int> place, const juce::String& text); // on the screen
    static void stopExplaining();                                   // it doesn't hold any more
    void hide();
    static void forget(const BoxComponent* box); // which is going away
    bool isShown() const { return bubble != nullptr; }

private:
    PointerHints() = default;
    ~PointerHints() override;

    MyBubbleMessageComponent& explanationFor(const juce::String& text);
    void wait(BoxComponent& forBox, const juce::String& text, int milliseconds);
    void timerCallback() override;

    static inline PointerHints* instance = nullptr;
    juce::Component::SafePointer<BoxComponent> box;
    int port = -1; // -1: the box itself
    bool isOutlet = false;
    juce::String waiting;
    juce::Component::SafePointer<MyBubbleMessageComponent> bubble; // it goes with its box
    juce::Component::SafePointer<MyBubbleMessageComponent> explanation;

    JUCE_DECLARE_NON_COPYABLE(PointerHints)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
