// The bar of one line above a patcher that reports what must not be missed: who says it, the text,
// a link, a box to tick for "never again", and a round button that closes it. Its owner decides
// what happens then.
#pragma once

#include "zub/base.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>
#include <vector>

class MessageBarComponent;

class MessageBarComponentListener {
public:
    virtual ~MessageBarComponentListener() = default;
    virtual void messageBarClicked(MessageBarComponent*) {}
    virtual void messageBarClearButtonClicked(MessageBarComponent*) {}
    virtual void messageBarLinkButtonClicked(MessageBarComponent*, juce::Button*) {}
};

class CheckBoxToggleButton : public juce::ToggleButton {
public:
    explicit CheckBoxToggleButton(const juce::String& label) : juce::ToggleButton(label) {}

    void setFont(const juce::Font& f) { font = f; }
    void setColourName(symbol* name) { colour = name; }
    void paintButton(juce::Graphics& g, bool isMouseOver, bool isMouseDown) override;

private:
    juce::Font font;
    symbol* colour = nullptr;
};

// Opens web addresses itself. Others are its listeners' affair.
class ZubHyperlinkButton : public juce::HyperlinkButton {
public:
    ZubHyperlinkButton(const juce::String& text, const juce::URL& url);

    static bool isWebAddress(const juce::URL& url);
    void clicked() override;
};

class MessageBarComponent : public juce::Component,
                            public juce::TooltipClient,
                            private juce::Button::Listener {
public:
    MessageBarComponent();

    // True when there is nothing to show: no text, or one that the user has ticked off.
    bool setMessage(const juce::String& prefixToShow, const juce::String& text,
                    const juce::String& linkText, const juce::String& linkURL,
                    symbol* dontShowAgainKey, const juce::String& dontShowAgainLabel);
    void setDontShowAgain(symbol* preference, const juce::String& label);
    void addHyperLink(const juce::String& text, const juce::String& url);
    void removeHyperLink();

    void addListener(MessageBarComponentListener* l) { listeners.push_back(l); }
    void removeListener(MessageBarComponentListener* l);

    void paint(juce::Graphics& g) override;
    void resized() override;
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseDrag(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent& event) override;
    juce::String getTooltip() override { return {}; }

private:
    void buttonClicked(juce::Button* button) override;
    float getPrefixWidth() const; // with its colon
    juce::Rectangle<float> getCloseButton() const;
    template <class Tell> void tellListeners(Tell tell); // the last added first

    std::vector<MessageBarComponentListener*> listeners;
    juce::String prefix, message;
    juce::Font font;
    bool pressed = false, highlighted = false; // the close button
    std::unique_ptr<ZubHyperlinkButton> link;
    std::unique_ptr<CheckBoxToggleButton> checkBox;
    symbol* key = nullptr; // in the simple preferences

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(MessageBarComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
