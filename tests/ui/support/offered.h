// What a menu offers, and where it opens:
//
//     offered([&] { click_on(button); }) // "at 300 200: Copy, Paste, ticked"
//
// It is closed again, and nothing is chosen. "no menu" when none opens.
#pragma once

#include "tests/ui/support/display.h"

#include <functional>
#include <string>

inline std::string entries_in(const juce::Component& menu) {
    std::string text;
    for (juce::Component* const child : menu.getChildren()) {
        juce::AccessibilityHandler* const entry = child->getAccessibilityHandler();
        if (entry && entry->getRole() == juce::AccessibilityRole::menuItem)
            text += ", " + entry->getTitle().toStdString() +
                    (entry->getCurrentState().isChecked() ? ", ticked" : "");
        text += entries_in(*child);
    }
    return text;
}

inline std::string offered(const std::function<void()>& open) {
    struct Look : juce::Timer {
        void timerCallback() override {
            juce::Component* const menu = juce::Component::getCurrentlyModalComponent();
            const std::string entries = menu ? entries_in(*menu) : "";
            if (entries.empty())
                return;
            text = "at " + menu->getScreenPosition().toString().toStdString() + ":" +
                   entries.substr(1);
            stopTimer();
            juce::PopupMenu::dismissAllActiveMenus();
        }
        std::string text = "no menu";
    } look;
    juce::Desktop::setMousePosition({5000, 5000}); // over a menu it would close it
    look.startTimer(1);
    open();
    return look.text;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
