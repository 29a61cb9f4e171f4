/*
 * Checks where the mouse has to be for a component's clue to show. Two clues are registered under
 * the class "frame" and given to two components side by side, one for itself alone and one for its
 * children too. The mouse then moves across both, and after each move it is checked whether a clue
 * is shown.
 */
#include "tests/support/fromjson.h"
#include "tests/ui/support/OffscreenPeer.h"
#include "tests/view/support/view.h"
#include "ui/frameclue.h"
#include "ui/windows/jclue.h"

using FrameClue = ViewTest;

TEST_F(FrameClue, BelongsToAComponentOrToItsPartsToo) {
    _dictionary* const clues = parse_record(R"({"class": "frame", "elements": [
        {"id": "tab", "head": "Tab", "text": "Shows another one."},
        {"id": "list", "head": "List", "text": "Shows all."}]})");
    jclue_initclass();
    jclue_class_fromdictionary(clues);
    object_free(clues);

    Offscreen<juce::Component> window;
    juce::Component tab, list, intab, inlist;
    window.setSize(400, 100);
    window.addToDesktop(0);
    window.setVisible(true);
    for (juce::Component* const each : {&tab, &list})
        window.addAndMakeVisible(*each);
    // In the window tab covers 0 to 100 with its child from 50, and list covers 100 to 200 with
    // its child from 150.
    tab.setBounds(0, 0, 100, 100);
    list.setBounds(100, 0, 100, 100);
    tab.addAndMakeVisible(intab);
    list.addAndMakeVisible(inlist);
    for (juce::Component* const each : {&intab, &inlist})
        each->setBounds(50, 0, 50, 100);
    set_frameclue(tab, "list");
    set_frameclue(tab, "tab"); // in its place
    set_frameclue_within(list, "list");
    juce::int64 now = juce::Time::currentTimeMillis();
    // At 20 and 120 the mouse is on the components themselves, at 70 and 170 on their children.
    // The child of tab shows no clue, that of list does. 300 and 350 are beyond both.
    const struct {
        int x;
        bool says;
    } places[] = {{300, false}, {20, true},  {70, false}, {20, true},
                  {120, true},  {170, true}, {120, true}, {350, false}};
    for (const auto& each : places) {
        // Each move comes 100 ms after the last.
        window.peer().handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse,
                                       {(float)each.x, 50}, {}, 0, 0, now += 100);
        EXPECT_EQ(jclue_isclear(), !each.says) << each.x;
    }
    jclue_clear();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
