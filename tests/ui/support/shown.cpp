/*
 * Turns what the recorder and the component walk report into indented text that tests can compare.
 * For a component, its parts are collected, compared with the last look where that is asked for,
 * and written out with their drawing steps; plain drawing code goes through a recorder instead.
 * The fixture reads the interface and theme before it makes the look that all components then
 * share.
 */
#include "tests/ui/support/shown.h"

#include "tests/painted/components.h"
#include "tests/painted/recorder.h"
#include "tests/painted/repaints.h"
#include "tests/ui/support/interface.h"

static std::string lines(const juce::StringArray& steps, int indent) {
    constexpr int most = 60; // that anybody reads
    // A longer list becomes one line with its count and a sum over all steps, so a change in any
    // of them still shows: 61 steps give "61 steps" and the sum.
    if (steps.size() > most)
        return std::string((size_t)indent, ' ') + std::to_string(steps.size()) + " steps " +
               sum_of(steps.joinIntoString("\n")).toStdString() + "\n";
    std::string all;
    for (const juce::String& step : steps)
        all += std::string((size_t)indent, ' ') + step.toStdString() + "\n";
    return all;
}

static void find_typed(const juce::Component& c, juce::StringArray& kinds) {
    // Leaves out the children too, since nothing inside a hidden component can be seen.
    if (!c.isVisible())
        return;
    if (c.getWantsKeyboardFocus())
        kinds.add(kind_of(c));
    for (const juce::Component* const child : c.getChildren())
        find_typed(*child, kinds);
}

static std::string text_of(const juce::Component& c, const std::vector<ShownComponent>& parts) {
    std::string all;
    for (const ShownComponent& each : parts) {
        // The line's own indent gives its depth. With 2 leading spaces it ends up 4 in, and its
        // steps 8 in.
        const int depth = each.line.length() - each.line.trimStart().length();
        // The sum of the steps, which stand below.
        const juce::String line =
            each.steps.isEmpty() ? each.line : each.line.upToLastOccurrenceOf(" ", false, false);
        all += "  " + line.toStdString() + (each.isStale ? " not painted anew" : "") + "\n" +
               lines(each.steps, depth + 6);
    }
    juce::StringArray typed;
    find_typed(c, typed);
    if (!typed.isEmpty())
        all += "  keys go to " + typed.joinIntoString(", ").toStdString() + "\n";
    return all;
}

std::string shown(juce::Component& c) {
    c.setVisible(true);
    return text_of(c, shown_in(c));
}

static std::vector<ShownComponent> look_again(juce::Component& c) {
    std::vector<ShownComponent> parts = shown_in(c);
    // Compared first and remembered second: the other way round, the parts would be held against
    // themselves.
    mark_stale(c, parts);
    have_seen(c, parts);
    return parts;
}

std::string shown_again(juce::Component& c) {
    c.setVisible(true);
    return text_of(c, look_again(c));
}

std::string unpainted(juce::Component& c) {
    std::string all;
    for (const ShownComponent& each : look_again(c))
        if (each.isStale)
            all += "    not painted anew: " + each.line.trimStart().toStdString() + "\n";
    return all;
}

std::string drawn(int width, int height, const std::function<void(juce::Graphics&)>& draw) {
    DrawingRecorder recorder({width, height});
    juce::Graphics g(recorder);
    draw(g);
    return lines(recorder.steps, 2);
}

void ShownTest::SetUp() {
    ViewTest::SetUp();
    read_interface(); // where the icons are
    load_theme("default.zubtheme");
    look.emplace();
    juce::LookAndFeel::setDefaultLookAndFeel(&*look);
}

void ShownTest::TearDown() {
    ViewTest::TearDown();
    // The framework doesn't own the default look, so it has to let go of it before the object is
    // destroyed.
    juce::LookAndFeel::setDefaultLookAndFeel(nullptr);
    look.reset();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
