/*
 * Starts and pauses a playing circle, lets time pass in steps, and compares its state and progress
 * with the share of a turn that has gone by. The box tests go through a number or a click and then
 * ask the view for the component they read. Other tests use the component on its own, to see how
 * it paints and whether a click on it moves the keyboard focus.
 */
#include "browser/windows/lists/PlayCircleComponent.h"
#include "kernel/object/symbol_literal.h"
#include "tests/browser/support/liststory.h"
#include "tests/support/atoms.h"
#include "tests/support/stored.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

namespace {

class PlayCircle : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        patcher = new_patcher();
        box = new_box(patcher, "playcircle", R"({"patching_rect": [10, 10, 22, 22]})");
        view = show(patcher, 100, 60);
    }

    void send(long number) {
        atom a = long_atom(number);
        object_method_typed(box, "int"_sym, 1, &a, nullptr);
    }
    // A turn has 150 steps, and the first one may begin a little later.
    void play(double milliseconds) {
        // Rounds up to whole steps of 100 ms: play(1500) passes time 15 times, and play(50) would
        // do so once.
        for (double left = milliseconds; left > 0; left -= 100)
            pass_time(100);
        sched_dequeue();
    }
    // Null if the view gives no component for the box or one of another type. It is asked anew at
    // each use, because a test may have replaced the view.
    static PlayCircleComponent* circle(_patcherview* shownin, void* of) {
        juce::Component* found = nullptr;
        object_method(shownin, "getcontainedcomponent"_sym, of, &found);
        return dynamic_cast<PlayCircleComponent*>(found);
    }

    _jpatcher* patcher = nullptr;
    _jbox* box = nullptr;
    _patcherview* view = nullptr;
};

} // namespace

TEST_F(PlayCircle, TurnsOnceInFifteenSeconds) {
    ASSERT_NE(circle(view, box), nullptr);
    send(1);
    EXPECT_EQ(circle(view, box)->getState(), 1);
    // 6000 of 15000 ms make 0.4, and the second that passes after the pause must add nothing.
    play(6000);
    EXPECT_NEAR(circle(view, box)->getProgress(), 0.4, 0.01);
    send(0);
    play(1000);
    EXPECT_EQ(circle(view, box)->getState(), 0);
    EXPECT_NEAR(circle(view, box)->getProgress(), 0.4, 0.01);

    send(1); // goes on
    // 6000 + 8800 = 14800 ms is just short of a turn. The next 500 go past 15000, so it stops by
    // itself, at exactly 1.
    play(8800);
    EXPECT_EQ(circle(view, box)->getState(), 1);
    play(500);
    EXPECT_EQ(circle(view, box)->getState(), 0);
    EXPECT_EQ(circle(view, box)->getProgress(), 1);
    send(1); // and begins anew
    play(1500);
    EXPECT_NEAR(circle(view, box)->getProgress(), 0.1, 0.01);
}

TEST_F(PlayCircle, OutlivesItsViews) {
    send(1);
    // Starting what already plays must not double its pace: the 1500 ms below would then give 0.2
    // instead of 0.1.
    elsewhere([this] { send(1); });
    object_free(view);
    // These 500 ms count although there is no view, so progress can't depend on a component being
    // there.
    play(500);
    view = show(patcher, 100, 60);
    play(1000);
    ASSERT_NE(circle(view, box), nullptr);
    EXPECT_NEAR(circle(view, box)->getProgress(), 0.1, 0.01);
    object_free(box);
    // Nothing is left to compare: time going on after the box was freed in mid-turn must simply do
    // no harm.
    play(500);
}

TEST_F(PlayCircle, PlaysAndPausesAtAClick) {
    OffscreenWindow window(view);
    window.click({20, 20});
    play(1500);
    EXPECT_NEAR(circle(view, box)->getProgress(), 0.1, 0.01);
    window.click({20, 20});
    play(1500);
    EXPECT_EQ(circle(view, box)->getState(), 0);
    EXPECT_NEAR(circle(view, box)->getProgress(), 0.1, 0.01);
}

TEST_F(PlayCircle, HasARingThatFills) {
    const auto grey = [](juce::Component& c, int x, int y) {
        return c.createComponentSnapshot(c.getLocalBounds()).getPixelAt(x, y);
    };
    load_theme("default.zubtheme");
    PlayCircleComponent c(nullptr);
    c.setSize(43, 43);
    const juce::Colour full = grey(c, 41, 21);
    EXPECT_EQ(grey(c, 1, 21), full); // of one that doesn't play
    // On a clockwise turn from the top, the right edge comes at 0.25 and the left one at 0.75, so
    // 0.3 fills the first and not the second.
    c.setProgress(0.3);
    EXPECT_EQ(grey(c, 41, 21), full);
    EXPECT_NE(grey(c, 1, 21), full);
    c.setProgress(1.5);
    EXPECT_EQ(grey(c, 1, 21), full);
    c.setSize(5, 5); // no room for the button
    grey(c, 2, 2);
}

// In a list, beside the field where its user searches.
TEST_F(PlayCircle, LeavesTheKeysWhereTheyAre) {
    Offscreen<juce::Component> window;
    juce::TextEditor field;
    juce::Component list;
    PlayCircleComponent inlist(box);
    // A click on a component that doesn't take the focus can hand it to a parent that wants it, so
    // without this line the test would prove little.
    list.setWantsKeyboardFocus(true);
    list.addAndMakeVisible(inlist);
    for (juce::Component* each : {(juce::Component*)&field, &list})
        window.addAndMakeVisible(each);
    window.setSize(100, 60);
    list.setBounds(0, 30, 100, 30);
    inlist.setBounds(0, 0, 30, 30);
    window.addToDesktop(0);
    window.setVisible(true);
    window.peer().grabFocus();
    field.grabKeyboardFocus();
    ASSERT_TRUE(field.hasKeyboardFocus(true));
    // y 45 is halfway down the list, which spans 30 to 60. There x 15 hits the circle and x 60 the
    // list beside it; no buttons means a release.
    const auto press = [&](float x, int buttons) {
        window.peer().handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse, {x, 45},
                                       juce::ModifierKeys(buttons), 0, 0,
                                       juce::Time::currentTimeMillis());
    };
    press(15, juce::ModifierKeys::leftButtonModifier);
    press(15, 0);
    EXPECT_EQ(inlist.getState(), 1);
    EXPECT_TRUE(field.hasKeyboardFocus(true));
    press(60, juce::ModifierKeys::leftButtonModifier); // the list itself takes them
    press(60, 0);
    EXPECT_FALSE(field.hasKeyboardFocus(true));
}

TEST_F(PlayCircle, LooksAsStored) {
    ListStory story;
    object_free(view);
    view = show(patcher, 100, 60);
    OffscreenWindow window(view);
    story.tell("at rest", view);
    send(1);
    story.tell("begun", view);
    play(6000);
    story.tell("after six seconds", view);
    window.move({20, 20});
    story.tell("look at it", view);
    send(0);
    story.tell("paused", view);
    send(1);
    play(9500);
    story.tell("at its end", view);
    expect_stored("tests/browser/windows/lists/playcircle.txt", story.text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
