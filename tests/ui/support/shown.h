// What components show, as text for `expect_stored`: each part with its place, what it says, the
// steps of its drawing, and which of them take keys. They wear the program's looks in its usual
// theme.
//
//     ShownTest::show("pressed", button);
//     ShownTest::show("header", 100, 20, [&](juce::Graphics& g) { look.drawHeader(g, ...); });
//     note("clicked");
//     expect_stored("tests/ui/buttons/button.txt", all);
#pragma once

#include "tests/view/support/view.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"

#include <functional>
#include <optional>
#include <string>

std::string shown(juce::Component& c);
std::string shown_again(juce::Component& c); // also what wasn't painted anew since the last time
std::string unpainted(juce::Component& c);   // only that: a line for each part
std::string drawn(int width, int height, const std::function<void(juce::Graphics&)>& draw);

class ShownTest : public ViewTest {
protected:
    void SetUp() override;
    void TearDown() override;

    void note(const std::string& line) { all += line + "\n"; }
    void show(const std::string& what, juce::Component& c) { all += what + "\n" + shown_again(c); }
    void show(const std::string& what, int width, int height,
              const std::function<void(juce::Graphics&)>& draw) {
        all += what + "\n" + drawn(width, height, draw);
    }

    std::optional<ZubLookAndFeel> look;
    std::string all;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
