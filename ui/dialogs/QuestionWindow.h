// A dialog: the title, what explains it, what it asks for, and the buttons on the right, the first
// of them last. Add the contents and the buttons, then call layOut.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

class QuestionWindow : public juce::AlertWindow, private juce::Timer {
public:
    QuestionWindow(const juce::String& question, const juce::String& explanationText,
                   juce::Component* windowBelow);

    // As wide as the dialog. It keeps its height, and its owner.
    void addContent(juce::Component& content);
    void setContentWidth(int newWidth) { contentWidth = newWidth; }
    void setGrowing(); // the user may make it larger, and the last content with it
    void layOut();
    // Cancelled at once (0) while the program ends, and when so many dialogs are open that a patcher
    // must be asking without end.
    int runModalLoop();

    void resized() override;
    void paint(juce::Graphics& g) override;
    bool hitTest(int x, int y) override;
    void lookAndFeelChanged() override;
    bool keyPressed(const juce::KeyPress& key) override;

private:
    juce::TextLayout textInWidth(float width) const;
    juce::Rectangle<int> getPanel() const; // without the shadow

    int getTextHeight() const;
    void timerCallback() override;

    const juce::String explanation;
    const juce::Component::SafePointer<juce::Component> below; // it may close first
    std::vector<juce::Component*> contents;
    int contentWidth = 420 - 2 * 24;
    juce::ComponentBoundsConstrainer limits;
    std::unique_ptr<juce::ResizableCornerComponent> corner;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
