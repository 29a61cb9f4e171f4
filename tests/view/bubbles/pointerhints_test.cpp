// How long the mouse has to rest before something is said about what lies below it, and how long an
// explanation stays.
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/objects.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "view/boxes/BoxComponent.h"
#include "view/bubbles/PointerHints.h"
#include "view/gestures/PullCord.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/typedmess.h"

#include <cstring>

using Hints = ViewTest;

TEST_F(Hints, ComeAfterTheTimeThatFitsThem) {
    start_objects();
    m_obj_init(); // which makes the preferences
    _jpatcher* const patcher = new_patcher();
    _jbox* const pack =
        new_box(patcher, "newobj", R"({"text": "pack 0 0", "patching_rect": [10, 10, 90, 22]})");
    _jbox* const hinted =
        new_box(patcher, "viewbox", R"({"hint": "Louder", "patching_rect": [10, 50, 50, 20]})");
    _jbox* const plain = new_box(patcher, "viewbox", R"({"patching_rect": [10, 90, 50, 20]})");
    PatcherComponent& canvas = *show(patcher)->canvas;
    const auto component = [&](_jbox* box) -> BoxComponent& {
        return *canvas.boxComponentFromBox(box);
    };
    PointerHints& hints = PointerHints::getInstance();
    // A C-style cast reaches the base class even where it is inherited privately, which
    // static_cast would refuse. Reading the interval of the timer spares the test the real
    // waiting.
    const auto& timer = (const juce::Timer&)hints;
    const auto waits = [&](auto show) { // milliseconds; 0: nothing will be said
        // Hiding first stops the timer of the case before. Without that its interval could be
        // taken for the result of this one.
        hints.hide();
        EXPECT_FALSE(timer.isTimerRunning());
        show();
        return timer.isTimerRunning() ? timer.getTimerInterval() : 0;
    };
    const auto port = [&] { hints.showPort(component(pack), 1, false); };
    const auto over = [&] { hints.showBox(&component(hinted)); };
    const OfferedPorts offered;
    // Both preferences are switched together. The round with false comes last, so they are still
    // off when the loop is left, which the check after it makes use of.
    for (const bool on : {true, false}) {
        SCOPED_TRACE(on);
        preferences_setlong("assistance", on);
        preferences_setlong("helpinlockedpatchers", on);
        EXPECT_EQ(waits(port), on ? 300 : 0);
        canvas.offerPorts(&offered); // a cord is in the hand
        EXPECT_EQ(waits(port), on ? 1 : 0);
        // The offer has to be taken back before the next check and before offered goes out of
        // scope, as the canvas was given its address.
        canvas.offerPorts(nullptr);
        EXPECT_EQ(waits(over), on ? 700 : 0);
    }
    object_attr_setchar(patcher, "noedit"_sym, 1); // a window of the program's own
    // Both preferences are still off, so the full wait shows that they don't count for a patcher
    // with noedit set.
    EXPECT_EQ(waits(over), 700);
    // They are switched on again so that the zeros that follow come from there being nothing to
    // say, and not from the preferences.
    preferences_setlong("assistance", 1);
    preferences_setlong("helpinlockedpatchers", 1);
    EXPECT_EQ(waits([&] { hints.showBox(&component(plain)); }), 0);
    EXPECT_EQ(waits([&] { hints.showBox(nullptr); }), 0);

    // Moving on over the same thing begins no new wait, which would never end.
    EXPECT_EQ(waits(port), 300);
    ((juce::Timer&)hints).startTimer(299);
    // The 299 is a mark. A new wait would set the interval to 300 again, so finding 299 proves
    // that the timer was left alone.
    port();
    EXPECT_EQ(timer.getTimerInterval(), 299);
    // Another index is another port and starts over. So does the same index on the other side of
    // the box, as the last argument tells outlets from inlets.
    hints.showPort(component(pack), 0, false);
    EXPECT_EQ(timer.getTimerInterval(), 300);
    ((juce::Timer&)hints).startTimer(299);
    hints.showPort(component(pack), 0, true);
    EXPECT_EQ(timer.getTimerInterval(), 300);
    EXPECT_EQ(waits(over), 700);
    ((juce::Timer&)hints).startTimer(699);
    over();
    EXPECT_EQ(timer.getTimerInterval(), 699);

    // Classes ask for the hint of a box, and may have a caption of their own.
    EXPECT_EQ(waits([&] { hints.showCaption(component(hinted)); }), 1);
    // This box has neither a hint nor a caption so far. The same call is made again below, once it
    // has a method that answers.
    EXPECT_EQ(waits([&] { hints.showCaption(component(plain)); }), 0);
    object_addmethod(
        plain, (method) + [](void*) { return "its own"; }, "getcaption", ATYPE_CANT, 0);
    EXPECT_EQ(waits([&] { hints.showCaption(component(plain)); }), 700);
    // Forgetting a box the hints aren't waiting for must leave the timer running. Only the box it
    // belongs to may stop it.
    PointerHints::forget(&component(hinted)); // another one
    EXPECT_TRUE(timer.isTimerRunning());
    PointerHints::forget(&component(plain));
    EXPECT_FALSE(timer.isTimerRunning());
}

TEST_F(Hints, StayForAsLongAsItTakesToReadOrUntilSomethingElseComes) {
    if (!runs_on_display())
        return;
    m_obj_init(); // which makes the preferences
    preferences_setlong("assistance", 1);
    // Bubbles are windows of their own, so they are looked for on the desktop and not in the
    // canvas. All of them are gone through, so that a second one left behind is noticed.
    const auto explanation = [] {
        juce::Desktop& desktop = juce::Desktop::getInstance();
        MyBubbleMessageComponent* found = nullptr;
        for (int i = 0; i < desktop.getNumComponents(); ++i)
            if (auto* const each =
                    dynamic_cast<MyBubbleMessageComponent*>(desktop.getComponent(i))) {
                EXPECT_EQ(found, nullptr) << "there is one too many";
                found = each;
            }
        return found;
    };
    // The bubble runs its own timer for how long it stays. One has to be there when this is
    // called, as the pointer isn't checked.
    const auto stays = [&] { // milliseconds
        return ((const juce::Timer*)(const MyBubbleContentComponent*)explanation())
            ->getTimerInterval();
    };
    _jbox* const box =
        new_box(new_patcher(), "viewbox", R"({"patching_rect": [100, 100, 50, 20]})");
    _patcherview* const view = show((_jpatcher*)box->patcher);
    view->canvas->setTopLeftPosition(200, 200);
    view->canvas->setVisible(true);
    view->canvas->addToDesktop(0);
    view->canvas->toFront(true);
    ASSERT_TRUE(wait_until([=] { return view->canvas->getPeer()->isFocused(); }));
    const auto click = [=](juce::int64 after) {
        juce::ComponentPeer* const peer = view->canvas->getPeer();
        const juce::int64 now = juce::Time::currentTimeMillis() + after;
        // The same moment is given to all three events: the mouse without a button, the press and
        // the release. The first makes sure that the press is seen as a change.
        for (const int buttons : {0, (int)juce::ModifierKeys::leftButtonModifier, 0})
            peer->handleMouseEvent(juce::MouseInputSource::mouse, {5, 5},
                                   juce::ModifierKeys(buttons), 0, 0, now);
        handle_messages();
    };
    PointerHints& hints = PointerHints::getInstance();
    for (const char* const text : {"Short", "Two\nlines of it"}) {
        hints.explain(*view->canvas->boxComponentFromBox(box), text);
        ASSERT_NE(explanation(), nullptr);
        EXPECT_EQ(explanation()->getText(), juce::String(text).replace("\n", " "));
        // The time grows with the text: "Short" stays 3000 + 80 * 5 = 3400 ms, and the 15
        // characters of the other, line break included, make 4200 ms.
        EXPECT_EQ(stays(), 3000 + 80 * (int)strlen(text));
        // The click is dated 100 seconds before now, thus before the explanation came, and must
        // not close it. The next one is dated after it and has to.
        click(-100'000); // which opened the menu
        EXPECT_NE(explanation(), nullptr);
        click(100'000);
        EXPECT_EQ(explanation(), nullptr);
    }

    // What was said of one thing goes when the mouse comes to another.
    const auto say = [&](auto show) {
        // The timer callback is called by hand after the hint was asked for, so the hint comes up
        // without waiting out its time.
        show();
        ((juce::Timer&)hints).timerCallback();
        EXPECT_TRUE(hints.isShown());
    };
    BoxComponent& component = *view->canvas->boxComponentFromBox(box);
    const auto port = [&] { hints.showPort(component, 0, false); };
    say(port);
    // The box is the one whose port was explained, and it has no hint. The old text has to go all
    // the same, as box and port count as different things.
    hints.showBox(&component);
    EXPECT_FALSE(hints.isShown());
    say(port);
    hints.showPort(component, 1, true);
    EXPECT_FALSE(hints.isShown());
    say(port);
    hints.showCaption(component);
    EXPECT_FALSE(hints.isShown());
    say(port);
    hints.explain({300, 200}, "There");
    EXPECT_FALSE(hints.isShown());
    ASSERT_NE(explanation(), nullptr);
    EXPECT_EQ(stays(), 3000 + 80 * 5);
    // The bubble must not cover the place it speaks of, but has to lie within 20 pixels of it.
    EXPECT_FALSE(explanation()->getBounds().contains(300, 200));
    EXPECT_TRUE(explanation()->getBounds().expanded(20).contains(300, 200));
    PointerHints::stopExplaining();
    EXPECT_EQ(explanation(), nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
