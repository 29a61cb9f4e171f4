/*
 * Gives a close button a box as its owner and checks that it is drawn in the colours of that box,
 * makes it tell of each click, and leaves it alone once another box is the owner.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/support/listener.h"
#include "tests/view/support/view.h"
#include "ui/buttons/CloseButton.h"

using ClosingButton = ViewTest;

TEST_F(ClosingButton, TellsOfEachClickAndHasTheColoursOfItsBox) {
    int pressed = 0;
    Listener listener(
        [&](symbol* message, void*, void*) { pressed += message == "mousedown"_sym; });
    _jbox* const box = new_box(new_patcher(), "closebutton",
                               R"({"color": [1, 0, 0, 1], "bgcolor": [0, 0, 1, 1]})");
    ASSERT_NE(box, nullptr);
    EXPECT_EQ(box->patching_rect.width, 13);
    listener.attach(box);

    CloseButton button({});
    EXPECT_FALSE(button.getWantsKeyboardFocus() || button.getMouseClickGrabsKeyboardFocus());
    button.setSize(40, 40);
    button.setOwner(box);
    const juce::Image image = button.createComponentSnapshot(button.getLocalBounds());
    // Near the upper edge the background shows, in the middle the red cross.
    EXPECT_EQ(image.getPixelAt(20, 6), juce::Colours::blue);
    EXPECT_GT(image.getPixelAt(20, 20).getRed(), 100);
    EXPECT_EQ(image.getPixelAt(10, 10), juce::Colours::blue); // the cross begins at 12
    // Only the clicks below are to be counted, whatever the box told before.
    pressed = 0;
    for (int i = 0; i < 2; ++i) {
        button.triggerClick();
        // triggerClick only posts a message, so the click happens while the loop runs.
        juce::MessageManager::getInstance()->runDispatchLoopUntil(20);
    }
    EXPECT_EQ(pressed, 2);
    button.setOwner(new_box(new_patcher(), "closebutton", "{}")); // the first one hears no more
    button.triggerClick();
    juce::MessageManager::getInstance()->runDispatchLoopUntil(20);
    EXPECT_EQ(pressed, 2);
    button.setOwner(nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
