/*
 * Calls take_keys_after_editing on one list after putting the keyboard focus in a different place
 * each time, and checks where it is afterwards. The steps share the list and its window and have
 * to run in this order, as each one clears or changes what the step before it left.
 */
#include "tests/ui/support/display.h"
#include "ui/lists/keysafterediting.h"

#include <gtest/gtest.h>

// clang-format off
#include <X11/Xlib.h> // last: its macros have common names
// clang-format on

// Whoever clicks at another program while a text is open here types there.
TEST(KeysAfterEditing, AreTakenFromNoOtherProgram) {
    if (!runs_on_display())
        return;
    start_juce();
    juce::Component list;
    list.setWantsKeyboardFocus(true);
    list.setSize(100, 100);
    list.addToDesktop(0);
    list.setVisible(true);
    handle_messages(0);
    list.grabKeyboardFocus();
    ASSERT_TRUE(list.hasKeyboardFocus(false));

    // No component has the keys now, so the list has to get them.
    juce::Component::unfocusAllComponents();
    take_keys_after_editing(list);
    EXPECT_TRUE(list.hasKeyboardFocus(false));

    juce::Component field; // where somebody types already
    field.setWantsKeyboardFocus(true);
    list.addAndMakeVisible(field);
    field.grabKeyboardFocus();
    take_keys_after_editing(list);
    EXPECT_TRUE(field.hasKeyboardFocus(false));
    juce::Component::unfocusAllComponents();
    list.setWantsKeyboardFocus(false);
    field.setWantsKeyboardFocus(false);
    take_keys_after_editing(list);
    EXPECT_EQ(juce::Component::getCurrentlyFocusedComponent(), nullptr);
    // It has neither a parent nor a window of its own. The call only has to return.
    juce::Component nowhere;
    nowhere.setWantsKeyboardFocus(true);
    take_keys_after_editing(nowhere);
    // Without this the last step would prove nothing, since a list that wants no keys takes none
    // anyway.
    list.setWantsKeyboardFocus(true);

    juce::Component::unfocusAllComponents();
    // A connection of its own makes the window below another program's as far as the X server can
    // tell.
    Display* const server = XOpenDisplay(nullptr);
    const Window other =
        XCreateSimpleWindow(server, DefaultRootWindow(server), 200, 0, 50, 50, 0, 0, 0);
    XSelectInput(server, other, StructureNotifyMask);
    XMapWindow(server, other);
    XEvent event;
    // X refuses the focus to a window that is not viewable yet, so this waits until the server
    // reports on it.
    XWindowEvent(server, other, StructureNotifyMask, &event); // it is there
    XSetInputFocus(server, other, RevertToParent, CurrentTime);
    // Returns once the server has dealt with the focus request, so the call below meets the new
    // state.
    XSync(server, False);
    take_keys_after_editing(list);
    Window focused = None;
    int reverts = 0;
    XGetInputFocus(server, &focused, &reverts);
    EXPECT_EQ(focused, other);
    XCloseDisplay(server);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
