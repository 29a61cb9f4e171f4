/*
 * Puts one question of a page in a panel over that page and reports what the user chose. `ask`
 * fills the controls, shows those that the type of question needs and lays them out; `takeKeys`
 * then puts the keyboard where the user needs it. Clicks, Return and Escape all end in `answer`,
 * which lets the first of them through and posts the result to the message queue. `isOpen` joins
 * the two: `ask` sets it, `answer` clears it.
 */
#include "web/chromium/PageQuestionComponent.h"

#include "app/settings/translation.h"
#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"

namespace chromium {

constexpr int line = 26, gap = 8;

PageQuestionComponent::PageQuestionComponent(Answered whenAnswered)
    : answered(std::move(whenAnswered)) {
    setWantsKeyboardFocus(true);
    address.setFont(interface_font(12));
    address.setMinimumHorizontalScale(1);
    text.setMultiLine(true);
    text.setReadOnly(true);
    text.setCaretVisible(false);
    text.setFont(interface_font(15));
    for (const int each : {juce::TextEditor::backgroundColourId, juce::TextEditor::outlineColourId,
                           juce::TextEditor::focusedOutlineColourId})
        text.setColour(each, juce::Colours::transparentBlack);
    // Lets both keys pass from the field to keyPressed below, which turns them into an answer.
    field.setEscapeAndReturnKeysConsumed(false);
    accept.onClick = [this] { answer(true); };
    refuse.onClick = [this] { answer(false); };
    for (juce::Component* const each :
         std::initializer_list<juce::Component*>{&address, &text, &field, &refuse, &accept})
        addChildComponent(each);
}

void PageQuestionComponent::ask(const PageQuestion& question) {
    isOpen = true;
    const bool leaves = question.type == DialogType::leave;
    address.setText(question.address, juce::dontSendNotification);
    text.setText(leaves ? String_tr("Leave this page?") + "\n" +
                              String_tr("What you changed in it may be lost.")
                        : juce::String(question.text),
                 false);
    field.setText(question.proposed, false);
    field.selectAll();
    accept.setButtonText(String_tr(leaves ? "Leave" : "OK"));
    refuse.setButtonText(String_tr(leaves ? "Stay" : "Cancel"));
    accept.setColour(juce::TextButton::buttonColourId,
                     interface_color("menu_highlighted_background"_sym));
    accept.setColour(juce::TextButton::textColourOffId,
                     interface_color("menu_highlighted_text"_sym));
    address.setVisible(true);
    text.setVisible(true);
    accept.setVisible(true);
    refuse.setVisible(question.type != DialogType::alert);
    field.setVisible(question.type == DialogType::prompt);
    // The bounds may be the same as before, but the layout depends on whether the field is
    // visible.
    resized();
    repaint();
}

void PageQuestionComponent::takeKeys() {
    if (field.isVisible())
        field.grabKeyboardFocus();
    else
        accept.grabKeyboardFocus();
}

// The answer may delete this.
void PageQuestionComponent::answer(bool success) {
    // A second click or key finds false here and does nothing until the next question.
    if (!std::exchange(isOpen, false))
        return;
    // The lambda holds copies and no pointer to this, so it can still run when the component is
    // gone.
    juce::MessageManager::callAsync([answered = answered, success,
                                     typed = field.isVisible() ? field.getText() : juce::String()] {
        answered(success, typed.toStdString());
    });
}

bool PageQuestionComponent::keyPressed(const juce::KeyPress& key) {
    if (key.getModifiers().isCommandDown())
        return false; // for the menus
    // Return refuses only while the refusing button has the focus; from the field it accepts.
    if (key == juce::KeyPress::returnKey)
        answer(!refuse.hasKeyboardFocus(false));
    else if (key == juce::KeyPress::escapeKey)
        answer(false);
    // Other keys end here too, so none of them reaches the components behind.
    return true;
}

// Small pages have room for the buttons at least.
juce::Rectangle<int> PageQuestionComponent::getPanel() const {
    constexpr int width = 420, height = 180;
    const juce::Rectangle<int> all = getLocalBounds();
    return all.withSizeKeepingCentre(std::min(width, all.getWidth()),
                                     std::min(height, all.getHeight()));
}

void PageQuestionComponent::paint(juce::Graphics& g) {
    g.fillAll(interface_color("zubwindow_posttext"_sym).withAlpha(0.2f)); // the page waits
    const juce::Rectangle<float> panel = getPanel().toFloat().reduced(0.5f);
    g.setColour(findColour(juce::AlertWindow::backgroundColourId));
    g.fillRoundedRectangle(panel, 8);
    g.setColour(findColour(juce::AlertWindow::outlineColourId));
    g.drawRoundedRectangle(panel, 8, 1);
}

void PageQuestionComponent::resized() {
    // What is cut off first is sure of its room. In a full panel of 420 x 180, 396 x 164 are left
    // here; buttons, field and gaps take 68, the address 20, and the text gets the last 76, or 110
    // without a field.
    juce::Rectangle<int> rest = getPanel().reduced(12, gap);
    juce::Rectangle<int> buttons = rest.removeFromBottom(line);
    for (juce::TextButton* const each : {&accept, &refuse}) {
        each->setBounds(buttons.removeFromRight(80));
        buttons.removeFromRight(gap);
    }
    rest.removeFromBottom(gap);
    if (field.isVisible()) {
        field.setBounds(rest.removeFromBottom(line));
        rest.removeFromBottom(gap);
    }
    address.setBounds(rest.removeFromTop(20));
    text.setBounds(rest);
}

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
