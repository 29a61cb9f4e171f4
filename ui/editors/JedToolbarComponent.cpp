/*
 * Turns a toolbar definition into a row of slots and runs the commands behind its buttons. The
 * constructor makes the slots, resized gives them their places, and paint draws the lines between
 * buttons, while each button draws itself. What is enabled is asked later on the message thread:
 * update only triggers handleAsyncUpdate, so several changes in a row lead to one round of
 * questions. All buttons share a single caption object, which is shown when the mouse enters one
 * and hidden when it leaves or presses.
 */
#include "ui/editors/JedToolbarComponent.h"

#include "graphics/windowrect.h"
#include "kernel/object/symbol_literal.h"
#include "ui/DrawableRemapper.h"
#include "ui/editors/JedCodeEditorComponent.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/toolbars/caption.h"
#include "ui/windows/ZubTopLevelWindow.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <algorithm>

constexpr int button_size = 28, icon_size = 20;
constexpr int space = 2; // between buttons, and at the ends
constexpr int line_length = 16;
constexpr int around_line = 5;

// --- Buttons

class JedToolbarComponent::CommandButton : public juce::Button {
public:
    // Buttons don't take the keyboard focus, so it stays in the text when one is clicked.
    CommandButton(JedToolbarComponent& toolbarComponent, _jtoolbaritem* shownItem)
        : juce::Button(juce::String()), toolbar(toolbarComponent), item(shownItem) {
        setWantsKeyboardFocus(false);
        setMouseClickGrabsKeyboardFocus(false);
        setTitle(getCaption());
    }

    // The label stands in for a missing or empty caption; with neither, the text is empty.
    juce::String getCaption() const {
        const symbol* text = item->command->caption;
        if (!text || !*text->name)
            text = item->command->label;
        return juce::String::fromUTF8(text ? text->name : "");
    }

    void updateStatus() {
        // Starts as enabled, so the button stays usable if the call doesn't write an answer.
        long enabled = 1;
        jtoolbaritem_getstatus(item, toolbar.owner, nullptr, &enabled);
        setEnabled(enabled != 0);
    }

    void clicked() override { // it may close the window
        // Outside of a top level window there is nothing to run the command for. Nothing may
        // follow the call, as the button itself may be gone by then.
        if (const auto* const window = findParentComponentOfClass<ZubTopLevelWindow>())
            jtoolbaritem_processclick(item, window->getWindowObject(), toolbar.owner, 0, 0, 0);
    }

    void mouseEnter(const juce::MouseEvent& event) override {
        juce::Button::mouseEnter(event);
        toolbar.showCaption(*this);
    }
    void mouseExit(const juce::MouseEvent& event) override {
        juce::Button::mouseExit(event);
        toolbar.hideCaption();
    }
    void mouseDown(const juce::MouseEvent& event) override {
        toolbar.hideCaption();
        juce::Button::mouseDown(event);
    }

    // The state picks two colours: one for the icon and one for what is below it. An inactive
    // window counts before a disabled button, and that before the mouse. A disabled button shows
    // no reaction to the mouse, because touched is false then.
    void paintButton(juce::Graphics& g, bool over, bool down) override {
        const bool active = is_in_activewindow(*this), touched = isEnabled() && (over || down);
        const juce::Colour below = touched_color(bar_color(*this), touched, touched && down);
        if (touched) {
            g.setColour(below);
            g.fillRoundedRectangle(getLocalBounds().toFloat(), 6);
        }
        juce::Drawable* icon = nullptr;
        if (item->command->icon)
            jsvg_load_drawable(item->command->icon->name, &icon);
        DrawableRemapper remapper(icon);
        remapper.setMapColor(juce::Colours::black,
                             interface_color(!active        ? "toolbar_disabled_inactive"_sym
                                             : !isEnabled() ? "toolbar_disabled_active"_sym
                                             : over         ? "toolbar_enabled_on"_sym
                                                            : "toolbar_enabled_off"_sym));
        // White parts of the icon take the colour of the background, so they look cut out, also
        // while the button is touched.
        remapper.setMapColor(juce::Colours::white, below);
        if (const auto drawing = remapper.createRemappedCopy())
            drawing->drawWithin(
                g, getLocalBounds().toFloat().withSizeKeepingCentre(icon_size, icon_size),
                juce::RectanglePlacement::centred, 1);
    }

private:
    JedToolbarComponent& toolbar;
    _jtoolbaritem* const item;
};

// --- All of them

JedToolbarComponent::JedToolbarComponent(object* ownerObject, const jtoolbar* definition)
    : owner(ownerObject), caption((object*)object_new("nobox"_sym, "caption"_sym)) {
    // An item named "-" becomes a line and "--" a gap; others need a command, and without one they
    // are left out.
    for (_jtoolbaritem* const item : *definition->items) {
        if (item->name == "-"_sym || item->name == "--"_sym) {
            slots.push_back({nullptr, item->name == "--"_sym});
        } else if (item->command) {
            slots.push_back({std::make_unique<CommandButton>(*this, item)});
            addAndMakeVisible(*slots.back().button);
        }
    }
    jm_mainmenu().addListener(this);
    update();
}

// The menu must forget this listener before it is gone, and the caption was made here, so it is
// freed here.
JedToolbarComponent::~JedToolbarComponent() {
    jm_mainmenu().removeListener(this);
    object_free(caption);
}

// Asking tells the menus, which would ask for this again.
void JedToolbarComponent::handleAsyncUpdate() {
    const QuietMenus quiet;
    for (const Slot& slot : slots)
        if (slot.button)
            slot.button->updateStatus();
}

void JedToolbarComponent::resized() {
    // A button takes 28 + 2 = 30. A line takes 1 + 2 * 5 - 2 = 9, since the button before it has
    // already left 2 of the 5 pixels on its left.
    const auto length_of = [](const Slot& slot) {
        return slot.gap ? 0 : slot.button ? button_size + space : 1 + 2 * around_line - space;
    };
    // The first pass finds the width that is left for gaps, the second hands out places. With a
    // width of 400 and button, button, line, gap, button, the rest is 398 - 99 = 299 and the
    // places are 2, 32, 62, 71 and 370, so the last button ends 2 pixels before the edge.
    int rest = getWidth() - space, gaps = 0;
    for (const Slot& slot : slots) {
        rest -= length_of(slot);
        gaps += slot.gap;
    }
    int place = space;
    for (Slot& slot : slots) {
        slot.place = place;
        if (slot.button)
            slot.button->setBounds(place, (thickness - button_size) / 2, button_size, button_size);
        // Only a gap divides, so gaps isn't 0 here. If the bar is too narrow, gaps shrink to
        // nothing and the last slots run over the edge.
        place += slot.gap ? std::max(0, rest) / gaps : length_of(slot);
    }
}

void JedToolbarComponent::paint(juce::Graphics& g) {
    g.fillAll(bar_color(*this));
    g.setColour(interface_color("inspector_headerline"_sym));
    // Such a slot is a line. For one at place 62 it is drawn at x 65, 5 pixels behind a button
    // that ends at 60.
    for (const Slot& slot : slots)
        if (!slot.button && !slot.gap)
            g.fillRect(slot.place + around_line - space, (thickness - line_length) / 2, 1,
                       line_length);
}

void JedToolbarComponent::showCaption(const CommandButton& button) {
    // The area is in screen coordinates. Both it and the caption's text exist only during this
    // call.
    const _rect area = rect_of(button.getScreenBounds());
    object_method(caption, "show"_sym, owner, &area, button.getCaption().toRawUTF8(), nullptr,
                  nullptr, (long)CAPTION_ABOVE, 0L);
}

void JedToolbarComponent::hideCaption() {
    object_method(caption, "hide"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
