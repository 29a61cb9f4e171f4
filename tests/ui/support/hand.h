// The hand of who sits at the display: a mouse whose events take the whole way, through all that
// lies in a window, and chooses from the menus that open.
//
//     choose("Select This Object");
//     click(list, {20, 10}, juce::ModifierKeys::rightButtonModifier);
#pragma once

#include "tests/ui/support/display.h"

#include <gtest/gtest.h>
#include <juce_gui_basics/juce_gui_basics.h>

#include <functional>
#include <string>
#include <utility>
#include <vector>

inline void send_mouse(juce::Component& over, juce::Point<int> place, int buttons,
                       int later = 1000) { // milliseconds since the last event: no double click
    // Ahead of the clock, to which the framework compares: on a busy machine a click would else
    // count as a press that was held.
    static juce::int64 now = juce::Time::currentTimeMillis() + 3'600'000;
    now += later;
    juce::ComponentPeer* const peer = over.getPeer();
    ASSERT_NE(peer, nullptr);
    const juce::Point<int> inwindow = peer->getComponent().getLocalPoint(&over, place);
    juce::ModifierKeys::currentModifiers = juce::ModifierKeys(buttons);
    peer->handleMouseEvent(juce::MouseInputSource::mouse, inwindow.toFloat(),
                           juce::ModifierKeys(buttons), 0, 0, now);
    juce::ModifierKeys::currentModifiers = {};
}

// Once the place lies in the window: sidebars slide in, and the window grows for them.
inline void hover(juce::Component& over, juce::Point<int> place) {
    const juce::Component* const window = over.getTopLevelComponent();
    EXPECT_TRUE(wait_until(
        [&] { return window->getLocalBounds().contains(window->getLocalPoint(&over, place)); }));
    send_mouse(over, place, 0);
}

inline void click(juce::Component& on, juce::Point<int> place,
                  int buttons = juce::ModifierKeys::leftButtonModifier, int times = 1) {
    const juce::Component::SafePointer<juce::Component> there(&on);
    hover(on, place);
    for (int i = 0; i < times; ++i) {
        for (const int each : {buttons, 0})
            if (there && there->getPeer())
                send_mouse(on, place, each, i || !each ? 20 : 1000);
    }
}

inline void drag(juce::Component& over, juce::Point<int> from, juce::Point<int> to) {
    const int button = juce::ModifierKeys::leftButtonModifier;
    hover(over, from);
    for (const juce::Point<int> each : {from, (from + to) / 2, to})
        send_mouse(over, each, button);
    send_mouse(over, to, 0);
}

// The entry of an open menu, or null.
inline juce::AccessibilityHandler* find_entry(juce::Component& in, const std::string& text) {
    for (juce::Component* const child : in.getChildren()) {
        juce::AccessibilityHandler* const handler = child->getAccessibilityHandler();
        if (handler && handler->getRole() == juce::AccessibilityRole::menuItem &&
            handler->getTitle() == juce::String::fromUTF8(text.c_str()))
            return handler;
        if (juce::AccessibilityHandler* const found = find_entry(*child, text))
            return found;
    }
    return nullptr;
}

// Once a menu with that entry is open. The test fails when none opens. Without a window manager
// nobody is in front, and a menu goes as soon as it hears of the mouse: so the display's own
// pointer is out of the way, and the entry is looked for without a pause.
inline void choose(const std::string& text, juce::uint32 since = 0) {
    const juce::uint32 now = juce::Time::getMillisecondCounter();
    if (!since)
        juce::Desktop::setMousePosition({5000, 5000}); // the last corner
    juce::Timer::callAfterDelay(1, [=, begun = since ? since : now] {
        for (int i = 0; auto* const open = juce::Component::getCurrentlyModalComponent(i); ++i)
            if (juce::AccessibilityHandler* const entry = find_entry(*open, text)) {
                EXPECT_TRUE(entry->getActions().invoke(juce::AccessibilityActionType::press))
                    << text << " can't be chosen";
                return;
            }
        if (now - begun < 60000)
            return choose(text, begun);
        ADD_FAILURE() << "no menu offers " << text;
        juce::PopupMenu::dismissAllActiveMenus();
    });
}

// The first component of that kind inside another one, or null.
template <class Kind> Kind* find_within(const juce::Component& around) {
    for (juce::Component* const child : around.getChildren()) {
        if (auto* const found = dynamic_cast<Kind*>(child))
            return found;
        if (auto* const found = find_within<Kind>(*child))
            return found;
    }
    return nullptr;
}

// The visible window with that in its title, or null.
inline juce::TopLevelWindow* window_named(const char* title) {
    for (int i = 0; i < juce::TopLevelWindow::getNumTopLevelWindows(); ++i)
        if (auto* const window = juce::TopLevelWindow::getTopLevelWindow(i);
            window->isVisible() && window->getName().contains(title))
            return window;
    return nullptr;
}

// False as long as no dialog in front has a button with that text that can be pressed.
inline bool press_button(const std::string& text, const juce::Component* in = nullptr) {
    if (!in)
        in = juce::Component::getCurrentlyModalComponent();
    if (!in)
        return false;
    for (juce::Component* const child : in->getChildren())
        if (auto* const button = dynamic_cast<juce::Button*>(child);
            button && button->isEnabled() && button->getButtonText() == text.c_str()) {
            button->triggerClick();
            return true;
        } else if (press_button(text, child)) {
            return true;
        }
    return false;
}

// What somebody does in dialogs, one thing after another: each is tried until it answers true.
inline void do_in_turn(std::vector<std::function<bool()>> steps, int tries = 500) {
    if (steps.empty())
        return;
    juce::Timer::callAfterDelay(10, [steps = std::move(steps), tries]() mutable {
        if (steps.front()()) {
            steps.erase(steps.begin());
            return do_in_turn(std::move(steps));
        }
        if (tries)
            return do_in_turn(std::move(steps), tries - 1);
        ADD_FAILURE() << "nothing to do this in, with " << steps.size() << " steps left";
        while (juce::Component* const open = juce::Component::getCurrentlyModalComponent())
            open->exitModalState(0);
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
