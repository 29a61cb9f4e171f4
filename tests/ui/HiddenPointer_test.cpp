/*
 * Feeds made-up drag events to a HiddenPointer and checks how far it counts the pointer to have
 * gone beyond the screen, while the real mouse is moved. The distance adds up inside one object,
 * so each expectation builds on those before it and their order matters. The cursor of the window
 * is checked when the object is made and after its scope ends.
 */
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/HiddenPointer.h"

using PointerOfADrag = ViewTest;

TEST_F(PointerOfADrag, GoesOnBeyondTheEdgesOfTheScreen) {
    if (!runs_on_display())
        return;
    juce::Component window;
    window.setBounds(100, 100, 200, 100);
    window.setMouseCursor(juce::MouseCursor::CrosshairCursor);
    window.addToDesktop(0);
    window.setVisible(true);
    const juce::Rectangle<int> screen =
        juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->totalArea;
    const juce::MouseInputSource mouse = juce::Desktop::getInstance().getMainMouseSource();
    // Takes places on the screen and makes them relative to the window: 200 200 becomes 100 100.
    // The button went down at 50 50 in the window, which is 150 150 on the screen.
    const auto event = [&](juce::Point<int> place, bool dragged = true) {
        const juce::Point<float> at = (place - window.getPosition()).toFloat();
        const juce::Time now = juce::Time::getCurrentTime();
        return juce::MouseEvent(mouse, at, juce::ModifierKeys::leftButtonModifier, 1, 0, 0, 0, 0,
                                &window, &window, now, {50, 50}, now, 1, dragged);
    };
    {
        HiddenPointer pointer(window);
        EXPECT_EQ(window.getMouseCursor(), juce::MouseCursor::NoCursor);
        const juce::Point<int> middle = screen.getCentre();
        const auto follow = [&](juce::Point<int> place) {
            pointer.follow(event(place));
            return pointer.beyondScreen().roundToInt();
        };
        const juce::Point<int> nothing, right(screen.getRight() - 1, middle.y),
            top(middle.x, screen.getY() + 1);
        EXPECT_EQ(follow({200, 200}), nothing);
        EXPECT_EQ(follow({screen.getRight() - 3, middle.y}), nothing);
        EXPECT_EQ(follow(right), nothing); // it is sent back
        // The system may move the mouse with a delay and not to the exact pixel.
        EXPECT_TRUE(wait_until(
            [&] { return juce::Desktop::getMousePosition().getDistanceFrom(middle) < 3; }));
        EXPECT_EQ(follow(right), nothing); // not there yet
        // Only arriving in the middle counts the jump: on a screen of 1920 x 1080 at 0 0 that is
        // 1919 - 960, so 959 0.
        EXPECT_EQ(follow(middle), right - middle);
        EXPECT_EQ(follow(middle.translated(5, 0)), right - middle);
        EXPECT_EQ(follow(top), right - middle);
        // The second jump is added to the first: with the same screen 0 -539 joins 959 0.
        EXPECT_EQ(follow(middle), right - middle + top - middle);
        // The pointer couldn't be moved: it only leaves the edge.
        EXPECT_EQ(follow(top), right - middle + top - middle);
        EXPECT_EQ(follow(top.translated(0, 5)), right - middle + top - middle);

        juce::Desktop::setMousePosition({400, 400});
        pointer.putBack(event({400, 400}, false)); // a click
        EXPECT_EQ(juce::Desktop::getMousePosition(), juce::Point<int>(400, 400));
        pointer.putBack(event({400, 400}));
        // After a real drag the mouse returns to where the button went down.
        EXPECT_EQ(juce::Desktop::getMousePosition(), juce::Point<int>(150, 150));
    }
    EXPECT_EQ(window.getMouseCursor(), juce::MouseCursor::CrosshairCursor);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
