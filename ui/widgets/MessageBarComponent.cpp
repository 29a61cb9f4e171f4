/*
 * Keeps a message, an optional link and an optional tick box in one row, and reports clicks to
 * listeners. setMessage decides whether there is something to show and makes or drops the two
 * child buttons, resized places them by the measured text, and paint fills in the text around
 * them. A tick is written to the simple preferences under key, where the next setMessage with that
 * key finds it. The mouse methods share pressed and highlighted to run the close button, which is
 * painted and not a child. Since a listener may delete the bar, telling the listeners comes last
 * in each handler.
 */
#include "ui/widgets/MessageBarComponent.h"

#include "kernel/object/symbol_literal.h"
#include "platform/launch.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/dictionary.h"
#include "zub/preferences.h"
#include "zub/symbol.h"
#include "zub/translation.h"

#include <algorithm>
#include <utility>

// --- The box to tick

void CheckBoxToggleButton::paintButton(juce::Graphics& g, bool, bool) {
    const juce::Colour c = interface_color(colour ? colour : ps_);
    // The box is 3 smaller than the font and centred: with a font height of 14 in a height of 26,
    // size is 11 and top is 7.5.
    const float height = font.getHeight(), size = height - 3, top = ((float)getHeight() - size) / 2;
    g.setColour(isEnabled() ? c : c.withMultipliedAlpha(0.5f));
    g.drawRect(4.0f, top, size, size, 1.0f);
    if (getToggleState()) {
        // The box runs from 4 to size + 4, so both strokes of the cross stay 3 inside it.
        g.drawLine(7, top + 3, size + 1, top + size - 3, 2);
        g.drawLine(7, top + size - 3, size + 1, top + 3, 2);
    }
    g.setFont(font);
    const int left = (int)height + 7;
    g.drawText(getButtonText(), left, 0, getWidth() - (int)(size + 8.5f), getHeight(),
               juce::Justification::centredLeft, true);
}

// --- The link

ZubHyperlinkButton::ZubHyperlinkButton(const juce::String& text, const juce::URL& url)
    : juce::HyperlinkButton(text, url.isEmpty() ? juce::URL(text) : url) {
}

bool ZubHyperlinkButton::isWebAddress(const juce::URL& url) {
    const juce::String scheme = url.getScheme();
    return scheme.equalsIgnoreCase("http") || scheme.equalsIgnoreCase("https");
}

// Replaces the JUCE handler, which would open any well-formed URL. An address of another scheme
// does nothing here, but the button's listeners still hear of the click.
void ZubHyperlinkButton::clicked() {
    if (isWebAddress(getURL()))
        launch_default(getURL().toString(true).toStdString());
}

// --- The bar

constexpr int bar_height = 26;

MessageBarComponent::MessageBarComponent() : font(interface_font(14)) {
    setSize(0, bar_height);
}

// Takes out the first match, so a listener added twice is still told once. An unknown one changes
// nothing.
void MessageBarComponent::removeListener(MessageBarComponentListener* l) {
    const auto found = std::find(listeners.begin(), listeners.end(), l);
    if (found != listeners.end())
        listeners.erase(found);
}

// Any of them may delete the bar.
template <class Tell> void MessageBarComponent::tellListeners(Tell tell) {
    // The round runs over a copy, so listeners can add or remove themselves meanwhile, and the bar
    // is checked again before each call.
    const SafePointer<MessageBarComponent> alive(this);
    const auto all = listeners;
    for (auto l = all.rbegin(); l != all.rend() && alive; ++l)
        tell(*l);
}

bool MessageBarComponent::setMessage(const juce::String& prefixToShow, const juce::String& text,
                                     const juce::String& linkText, const juce::String& linkURL,
                                     symbol* dontShowAgainKey,
                                     const juce::String& dontShowAgainLabel) {
    prefix = prefixToShow;
    message = text;
    // Stays 0 without a key, and then the text alone decides.
    long hidden = 0;
    if (dontShowAgainKey)
        dictionary_getdeflong(simpleprefs_dictionary(), dontShowAgainKey, &hidden, 0);
    repaint();
    // Dropping the key with the box makes a later message start with a new, unticked one.
    if (message.isEmpty() || hidden) {
        removeHyperLink();
        key = nullptr;
        checkBox = nullptr;
        return true;
    }
    setDontShowAgain(dontShowAgainKey, dontShowAgainLabel);
    // Either part is enough: a missing text is replaced by the address here, and a missing address
    // by the text in the link's constructor.
    if (linkText.isNotEmpty() || linkURL.isNotEmpty())
        addHyperLink(linkText.isNotEmpty() ? linkText : linkURL, linkURL);
    else
        removeHyperLink();
    return false;
}

void MessageBarComponent::setDontShowAgain(symbol* preference, const juce::String& label) {
    // With the same key the box stays, along with its tick and its label.
    if (std::exchange(key, preference) != preference)
        checkBox = nullptr; // it was ticked for another message
    if (!key || checkBox)
        return;
    checkBox = std::make_unique<CheckBoxToggleButton>(
        label.isNotEmpty() ? label : juce::String::fromUTF8(str_tr("Don't show again")));
    checkBox->setFont(font);
    checkBox->setColourName("inspector_disabled_text"_sym);
    checkBox->addListener(this);
    checkBox->setWantsKeyboardFocus(false); // the keys are for the patcher below
    addAndMakeVisible(*checkBox);
    resized();
}

void MessageBarComponent::addHyperLink(const juce::String& text, const juce::String& url) {
    link = std::make_unique<ZubHyperlinkButton>(text, juce::URL(url));
    // JUCE puts the address into the tooltip of such a button; this empties it.
    link->setTooltip({});
    link->setColour(juce::HyperlinkButton::textColourId, juce::Colours::black);
    link->addListener(this);
    link->setWantsKeyboardFocus(false);
    addAndMakeVisible(*link);
    resized();
}

void MessageBarComponent::removeHyperLink() {
    link = nullptr;
}

float MessageBarComponent::getPrefixWidth() const {
    return prefix.isEmpty() ? 0 : font.getStringWidthFloat(prefix) + font.getStringWidthFloat(":");
}

// At a height of 26, top is 7 and the disc begins 19 before the right edge, which leaves 7 on that
// side as well. While pressed it moves 1 right and down.
juce::Rectangle<float> MessageBarComponent::getCloseButton() const {
    const float top = (float)getHeight() / 2 - 6, pressedBy = highlighted ? 1 : 0;
    return {(float)getWidth() - (top + 12) + pressedBy, top + pressedBy, 12, 12};
}

void MessageBarComponent::resized() {
    const float text = getPrefixWidth() + font.getStringWidthFloat(message);
    if (link) {
        juce::Font underlined = font;
        underlined.setUnderline(true);
        link->setFont(underlined, false, juce::Justification::centred);
        const int width = (int)underlined.getStringWidthFloat(link->getButtonText()) + 3;
        const int room = getWidth() - getHeight() - width; // what helps is seen, the text is cut
        // In a bar of 400 by 26, a link 60 wide can start at 314 at most. A text of 200 puts it at
        // 230, one of 400 at 314.
        link->setBounds(std::min((int)text + 30, room), 0, width, getHeight());
    }
    if (checkBox) {
        // The extra width is the font height plus 7, which is where paintButton starts the label.
        const int width = (int)font.getStringWidthFloat(checkBox->getButtonText()) +
                          (int)(font.getHeight() - 1 + 8);
        const int closeButton = getWidth() - (int)((float)getHeight() / 2 - 6 + 12);
        checkBox->setBounds(closeButton - 12 - width, 0, width, getHeight());
        // With 200 of text and a box 120 wide, the bar must be wider than 368, or the box is
        // hidden.
        checkBox->setVisible((float)getWidth() > (float)width + text + 12 + 36);
    }
}

void MessageBarComponent::paint(juce::Graphics& g) {
    const int width = getWidth(), height = getHeight();
    g.setGradientFill(juce::ColourGradient::vertical(juce::Colour(255, 242, 182), 0.0f,
                                                     juce::Colour(250, 231, 147), (float)height));
    g.fillAll();
    g.setColour(juce::Colours::black);
    if (prefix.isNotEmpty()) {
        juce::Font underlined = font;
        underlined.setUnderline(true);
        g.setFont(underlined);
        g.drawText(prefix, 10, 0, width - height, height, juce::Justification::centredLeft, true);
        // The colon is drawn apart because it is not underlined.
        const int end = 10 + (int)std::ceil(underlined.getStringWidthFloat(prefix));
        g.setFont(font);
        g.drawText(":", end, 0, 100, height, juce::Justification::centredLeft, false);
    }
    g.setFont(font);
    const int left = (int)std::ceil(getPrefixWidth());
    // The text ends 6 before the link, or 22 before the edge, just short of the disc. Without room
    // for it nothing is drawn.
    const int end = link ? std::min(link->getX() - 6, width - 22) : width - 22;
    if (end > left + 16)
        g.drawText(message, left + 16, 0, end - left - 16, height, juce::Justification::centredLeft,
                   true);

    const juce::Rectangle<float> disc = getCloseButton();
    g.setColour(juce::Colours::grey);
    g.fillEllipse(disc);
    g.setColour(juce::Colours::white.withAlpha(0.8f));
    const juce::Rectangle<float> cross = disc.reduced(3);
    g.drawLine({cross.getTopLeft(), cross.getBottomRight()}, 1.5f);
    g.drawLine({cross.getBottomLeft(), cross.getTopRight()}, 1.5f);
    g.setColour(juce::Colour(182, 186, 192));
    g.fillRect(0, height - 1, width, 1);
}

void MessageBarComponent::mouseDown(const juce::MouseEvent& event) {
    // The whole square at the right end counts, not just the disc: in a bar of 400 by 26, from x =
    // 374 on.
    if (event.x >= getWidth() - getHeight()) {
        pressed = highlighted = true;
        repaint();
    } else {
        tellListeners([this](auto* l) { l->messageBarClicked(this); });
    }
}

void MessageBarComponent::mouseDrag(const juce::MouseEvent& event) {
    // Leaving the square releases the button and coming back presses it again, but only if the
    // press began there.
    const bool inside = getLocalBounds().removeFromRight(getHeight()).contains(event.getPosition());
    if (pressed && inside != highlighted) {
        highlighted = inside;
        repaint();
    }
}

void MessageBarComponent::mouseUp(const juce::MouseEvent&) {
    // Worked out before the flags are cleared, and they are cleared before a listener can delete
    // the bar.
    const bool close = pressed && highlighted;
    pressed = highlighted = false;
    repaint();
    if (close)
        tellListeners([this](auto* l) { l->messageBarClearButtonClicked(this); });
}

void MessageBarComponent::buttonClicked(juce::Button* button) {
    if (button == checkBox.get()) {
        // Stores 1 or 0. The message on show stays; the value counts when setMessage is called
        // again.
        if (key && simpleprefs_dictionary())
            dictionary_appendlong(simpleprefs_dictionary(), key, button->getToggleState());
    } else if (button == link.get()) {
        tellListeners([this, button](auto* l) { l->messageBarLinkButtonClicked(this, button); });
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
