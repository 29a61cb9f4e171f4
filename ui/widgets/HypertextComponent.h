// Text of several lines, made of runs with fonts and colours of their own. Some are links: whoever
// listens learns which one was clicked. In a viewport it takes the height that the text needs.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>
#include <vector>

class HypertextComponent : public juce::Component, public juce::SettableTooltipClient {
public:
    class Listener {
    public:
        virtual ~Listener() = default;
        virtual void linkClicked(HypertextComponent*, juce::String& target) = 0;
        virtual void mouseOverLink(HypertextComponent*, juce::String&) {}
    };

    explicit HypertextComponent(juce::Viewport* viewportAround); // or null

    void addLinkListener(Listener* l);
    void removeLinkListener(Listener* l);

    // Add to the end, with a blank before it where a writer would put one. What was added, without
    // that blank. `relayout` shows it.
    juce::String appendText(const juce::String& run, const juce::Font& font,
                            const juce::Colour& colour);
    void appendLink(const juce::String& run, const juce::String& target,
                    const juce::String& tooltip, const juce::Font& font,
                    const juce::Colour& colour);
    void clear();
    juce::String getText() const { return text.getText(); }

    void setBorder(int horizontal, int vertical);
    void setJustification(const juce::Justification& newJustification);
    void relayout();

    void paint(juce::Graphics& g) override;
    void resized() override { relayout(); }
    void mouseMove(const juce::MouseEvent& event) override;
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent& event) override;

private:
    struct Link {
        virtual ~Link() = default;
        juce::String text, target, tooltip;
        int start = 0, end = 0; // in the whole text
    };
    const Link* linkAt(juce::Point<float> position) const;
    juce::Rectangle<float> getTextArea() const;

    std::vector<std::unique_ptr<Link>> links;
    juce::AttributedString text;
    juce::TextLayout layout;
    std::vector<Listener*> listeners;
    juce::Justification justification = juce::Justification::centredLeft;
    const Link* pressed = nullptr;
    juce::Viewport* const viewport;
    int borderX = 0, borderY = 0;
    juce::juce_wchar last = 0; // character of the text
    bool layingOut = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(HypertextComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
