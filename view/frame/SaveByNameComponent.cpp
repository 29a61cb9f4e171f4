/*
 * Puts a strip over the bottom toolbar in which a name is typed, and passes it to an owner object
 * as messages. PatcherFrameComponent::showSaveByName makes the strip, sets the owner and then
 * calls activate(true), which asks that owner for the first text. Return, Escape or a lost focus
 * sends the typed text and calls activate(false); the outcome stays for a time, then fade() hides
 * the strip and releases the owner. The flags finished, committed and cancelled carry the phase
 * between these steps and choose the text that paint() draws.
 */
#include "view/frame/SaveByNameComponent.h"

#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/frame/PatcherFrameComponent.h"
#include "zub/symbol.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <utility>

constexpr int overlay_width = 310;

SaveByNameComponent::SaveByNameComponent(PatcherFrameComponent* patcherFrame)
    : frame(patcherFrame), view(juce::String::fromUTF8(str_tr("View in Browser"))) {
    field.setHasClearButton(true);
    field.getEditor().addListener(this);
    addChildComponent(field);
    view.setFont(interface_font(14, "Bold"), false, juce::Justification::centredLeft);
    view.setColour(juce::HyperlinkButton::textColourId, interface_color("favicolor"_sym));
    view.changeWidthToFitText();
    view.addListener(this);
    addChildComponent(view);
    // With true the strip also hears the mouse over its field and link, so mouseOver holds for the
    // whole strip.
    addMouseListener(this, true);
}

SaveByNameComponent::~SaveByNameComponent() {
    removeMouseListener(this);
    frame->removeComponentListener(this);
    field.getEditor().removeListener(this);
    releaseOwner();
}

void SaveByNameComponent::setOwner(object* newOwner) {
    owner = newOwner;
    object_method(owner, "getcount"_sym, &count);
}

void SaveByNameComponent::releaseOwner() {
    // The owner is cleared before the message, so that a second call, from fade() or the
    // destructor, sends no second "cleanup".
    if (object* const released = std::exchange(owner, nullptr))
        object_method(released, "cleanup"_sym);
}

void SaveByNameComponent::activate(bool on) {
    if (on) {
        setAlpha(1);
        frame->addAndMakeVisible(this);
        field.setBackgroundColour(interface_color("toolbar_searchbar_background"_sym));
        field.setTextColour(interface_color("toolbar_searchbar_text"_sym));
        field.setHighlightBackgroundColour(interface_color("toolbar_searchbar_hilite"_sym));
        const char* text = nullptr;
        if (owner)
            object_method(owner, "gettext"_sym, &text);
        field.setText(juce::String::fromUTF8(text ? text : ""));
        finished = committed = cancelled = fadePending = false;
        layout();
        field.setVisible(true);
        view.setVisible(false);
        // The texts of the phases differ in width, and setBounds() calls resized() just when the
        // size changes; hence the call by hand.
        resized();
        field.getEditor().selectAll();
        field.getEditor().grabKeyboardFocus();
        frame->addComponentListener(this);
        return;
    }
    frame->removeComponentListener(this);
    finished = true; // before the field loses the focus
    field.setVisible(false);
    // The callers set cancelled beforehand, for it decides here: 1 second for a cancelled save, 3
    // otherwise. The link needs a count of 2 or more as well.
    startTimer(cancelled ? 1000 : 3000);
    if (count >= 2 && !cancelled) {
        view.setVisible(true);
        resized();
    }
    repaint();
    if (owner)
        object_method(owner, "disappeartime"_sym, (long)juce::Time::getMillisecondCounter());
}

void SaveByNameComponent::end(const char* message) {
    // A copy, so the characters outlive the field if the owner deletes the strip during the
    // message. Callers check a SafePointer afterwards for the same reason.
    const juce::String text = field.getEditor().getText();
    if (owner)
        object_method(owner, gensym(message), text.toRawUTF8());
}

void SaveByNameComponent::textEditorReturnKeyPressed(juce::TextEditor&) {
    const SafePointer<SaveByNameComponent> alive(this);
    if (committed || cancelled)
        return;
    end("savebynamereturnkey");
    if (!alive)
        return;
    committed = true;
    activate(false);
}

void SaveByNameComponent::textEditorFocusLost(juce::TextEditor&) {
    const SafePointer<SaveByNameComponent> alive(this);
    end("savebynamefocuslost");
    // Escape comes here too. After Return the flags keep a second activate(false) away.
    if (!alive || committed || cancelled)
        return;
    cancelled = true;
    activate(false);
}

void SaveByNameComponent::timerCallback() {
    stopTimer();
    // Under the pointer the strip stays; mouseExit() then does the fading.
    if (mouseOver)
        fadePending = true;
    else
        fade();
}

void SaveByNameComponent::mouseEnter(const juce::MouseEvent&) {
    mouseOver = true;
}

void SaveByNameComponent::mouseExit(const juce::MouseEvent& event) {
    if (getLocalBounds().contains(event.getEventRelativeTo(this).getPosition()))
        return; // into a part of it
    mouseOver = false;
    if (std::exchange(fadePending, false))
        fade();
}

void SaveByNameComponent::fade() {
    // The animator fades a picture taken now, and the text in it comes from the owner, so the
    // release has to follow.
    juce::Desktop::getInstance().getAnimator().fadeOut(this, 400);
    releaseOwner();
}

void SaveByNameComponent::buttonClicked(juce::Button*) {
    const SafePointer<SaveByNameComponent> alive(this);
    if (owner)
        object_method(owner, "editclicked"_sym);
    if (alive)
        fade();
}

// Over the toolbar at the bottom, from the right edge of the button on, if there is one.
void SaveByNameComponent::layout() {
    symbol* command = nullptr;
    if (owner)
        object_method(owner, "getcmd"_sym, &command);
    const PatcherToolbarItemComponent* const item =
        command ? frame->getToolbarItemForCommand(command) : nullptr;
    // Without a button the strip begins at 0. In a frame 1000 wide a button ending at 800 gives
    // min(800, 690) = 690, so the right end stays inside.
    const int left = item ? frame->getLocalPoint(item, juce::Point<int>(item->getWidth(), 0)).x : 0;
    const int height = PatcherToolbarComponent::thickness;
    setBounds(std::min(left, frame->getWidth() - overlay_width), frame->getHeight() - height,
              overlay_width, height);
}

void SaveByNameComponent::resized() {
    const int width = getWidth(), third = width / 3;
    const int text = interface_font(14).getStringWidth(textForPhase());
    // A text 120 wide puts the field at 18 + 120 + 8 = 146; one 60 wide would give 86, so the
    // third, 103, counts.
    const int left = std::max(third, textX + text + 8);
    field.setBounds(left, 6, width - left - 18, getHeight() - 12);
    view.setBounds(third + 50, 6, width - third - 18 - 50, getHeight() - 12);
}

juce::String SaveByNameComponent::textForPhase() {
    if (finished && cancelled)
        return juce::String::fromUTF8(str_tr("Save cancelled"));
    symbol* const question =
        finished ? "savebynamesuccessstring"_sym : "savebynamedescriptionstring"_sym;
    const auto* const text = owner ? (const char*)object_method(owner, question) : nullptr;
    return juce::String::fromUTF8(text ? text : "");
}

void SaveByNameComponent::paint(juce::Graphics& g) {
    g.fillAll(interface_color("toolbar_overlay_background"_sym));
    g.setColour(interface_color("zubwindow_posttext"_sym));
    g.setFont(interface_font(14));
    // Nothing else stands there once the field has gone.
    const int width = finished ? (view.isVisible() ? view.getX() : getWidth()) - 2 * textX
                               : field.getX() - textX;
    g.drawText(textForPhase(), textX, 0, width, getHeight(), juce::Justification::centredLeft,
               true);
}

void PatcherFrameComponent::showSaveByName(object* client) {
    // The former strip goes first, so its owner hears "cleanup" before the new one gets a message.
    saveByName = nullptr;
    auto made = std::make_unique<SaveByNameComponent>(this);
    SaveByNameComponent* const overlay = made.get();
    saveByName = std::move(made);
    overlay->setOwner(client);
    overlay->activate(true);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
