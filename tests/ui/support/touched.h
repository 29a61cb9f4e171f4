// What a button shows of the mouse.
//
//     expect_touched(*button); // in a window
#pragma once

#include "tests/ui/support/hand.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"

// It has some of the text's colour over its own while the mouse is over it, and more while it is
// pressed; neither when it is disabled. It isn't clicked. Looks beside the icon, left of the
// middle.
inline void expect_touched(juce::Component& button, int beside = 12) {
    const juce::Point<int> middle = button.getLocalBounds().getCentre();
    juce::Component& window = *button.getTopLevelComponent();
    const juce::Point<int> place = window.getLocalPoint(&button, middle.translated(-beside, 0));
    const auto seen = [&] {
        return window.createComponentSnapshot({place.x, place.y, 1, 1}, true, 1).getPixelAt(0, 0);
    };
    const int left = juce::ModifierKeys::leftButtonModifier;
    const juce::Point<int> outside(-100, -100);
    send_mouse(button, outside, 0);
    const juce::Colour rest = seen();
    const struct {
        const char* what;
        juce::Point<int> at;
        int buttons;
        bool over, down;
    } steps[] = {
        {"over it", middle, 0, true, false},
        {"pressed", middle, left, true, true},
        {"dragged away", outside, left, false, false},
        {"released", outside, 0, false, false},
    };
    for (const auto& each : steps) {
        send_mouse(button, each.at, each.buttons);
        const bool answers = button.isEnabled();
        const juce::Colour wanted = touched_color(rest, answers && each.over, answers && each.down),
                           now = seen();
        for (const int difference :
             {now.getRed() - wanted.getRed(), now.getGreen() - wanted.getGreen(),
              now.getBlue() - wanted.getBlue()})
            EXPECT_NEAR(difference, 0, 1) // rounded twice
                << each.what << ": " << now.toString() << ", not " << wanted.toString();
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
