#include "tests/ui/support/display.h"

#include <gtest/gtest.h>

// Else a click on a clue that still shows goes to the desktop, and the keyboard with it.
TEST(WindowsWithoutClicks, LeaveThemToWhatLiesBelow) {
    if (!runs_on_display())
        return;
    const juce::ScopedJuceInitialiser_GUI juce;
    using Peer = juce::ComponentPeer;
    for (const bool ignores : {false, true}) {
        juce::Component clue;
        clue.setBounds(10, 10, 100, 20);
        clue.addToDesktop(Peer::windowIsTemporary | (ignores ? Peer::windowIgnoresMouseClicks : 0));
        clue.setVisible(true);
        EXPECT_EQ(lets_clicks_through(clue.getWindowHandle()), ignores);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
