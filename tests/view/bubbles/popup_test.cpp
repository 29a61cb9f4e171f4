// Bubbles: where they go, and how they go away.
#include "kernel/object/symbol_literal.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/bubbles/MyBubbleMessageComponent.h"
#include "ui/dialogs/popup.h"
#include "view/boxes/BoxComponent.h"
#include "view/bubbles/PopupComponent.h"
#include "zub/object.h"

#include <string>
#include <thread>

namespace {

class Bubbles : public ViewTest {
protected:
    // Gives the first popup on the desktop, or null. Being found says nothing about being visible,
    // which has to be asked for separately.
    static PopupComponent* shown() {
        juce::Desktop& desktop = juce::Desktop::getInstance();
        for (int i = 0; i < desktop.getNumComponents(); ++i)
            if (auto* const bubble = dynamic_cast<PopupComponent*>(desktop.getComponent(i)))
                return bubble;
        return nullptr;
    }
    // Puts the canvas on the desktop as a window of its own and waits until it has the focus. It
    // also sets view, and needs a display, so tests call it after runs_on_display().
    _jbox* box_on_screen() {
        _jpatcher* const patcher = new_patcher();
        _jbox* const box =
            new_box(patcher, "viewbox", R"({"id": "obj-1", "patching_rect": [100, 100, 50, 20]})");
        view = show(patcher);
        view->canvas->setTopLeftPosition(200, 200);
        view->canvas->setVisible(true);
        view->canvas->addToDesktop(0);
        view->canvas->toFront(true);
        EXPECT_TRUE(wait_until([this] { return view->canvas->getPeer()->isFocused(); }));
        return box;
    }

    // Null until box_on_screen() was called.
    _patcherview* view = nullptr;
};

} // namespace

TEST_F(Bubbles, ShowTheLastOfManyTextsAndGo) {
    if (!runs_on_display())
        return;
    _jbox* const box = box_on_screen();
    void* const popup = popup_new();
    // Two threads send a thousand texts each through the same popup, so popup_show has to bear
    // calls from several threads at once.
    const auto talk = [&](const char* name) {
        for (int i = 0; i < 1000; ++i)
            popup_show(popup, box, (name + std::to_string(i)).c_str());
    };
    std::thread first(talk, "a"), second(talk, "b");
    // Both threads have to be done before the next text is sent. Otherwise one of theirs could
    // come after it, and "the last" would not be the last.
    first.join();
    second.join();
    popup_show(popup, box, "the last");
    ASSERT_TRUE(wait_until([] { return shown() != nullptr; }));
    EXPECT_TRUE(wait_until([] { return shown()->getText() == "the last"; }));
    // Nobody closes the bubble here; it has to go by itself after a while. The popup can be used
    // again afterwards, as the next call shows.
    EXPECT_TRUE(wait_until([] { return shown() == nullptr; }));
    popup_show(popup, box, "again");
    EXPECT_TRUE(wait_until([] { return shown() != nullptr; }));
    // The box is freed while its bubble is open and before the popup, so the popup has to cope
    // with outliving the box it was shown for.
    object_free(box);
    EXPECT_EQ(shown(), nullptr); // with what it pointed at
    popup_free(popup);
    popup_free(nullptr);
    // The box is freed by now, so with a null popup the call has to return before it looks at the
    // box.
    popup_show(nullptr, box, "nobody");
}

// They would cover its controls for as long as texts keep coming.
TEST_F(Bubbles, GoWhenAnotherWindowLiesOverTheirBox) {
    if (!runs_on_display())
        return;
    _jbox* const box = box_on_screen();
    void* const popup = popup_new();
    int texts = 0;
    // Each call sends the next number, so an older bubble can't be mistaken for the answer. The
    // result of the inner wait is ignored on purpose: when the box is covered the text may never
    // show up, and the last line then gives false.
    const auto isSeenWithNextText = [&] {
        popup_show(popup, box, std::to_string(++texts).c_str());
        wait_until([&] { return shown() && shown()->getText() == juce::String(texts); });
        return shown() && shown()->isVisible();
    };
    ASSERT_TRUE(wait_until(isSeenWithNextText));
    juce::Component above;
    // Covers the whole canvas and with it the box, wherever that lies.
    above.setBounds(view->canvas->getScreenBounds());
    above.setVisible(true);
    above.addToDesktop(0);
    above.toFront(true);
    // Asked again and again, since the new order of the windows may take a moment to arrive.
    EXPECT_TRUE(wait_until([&] { return !isSeenWithNextText(); }));
    above.removeFromDesktop();
    view->canvas->toFront(true);
    EXPECT_TRUE(wait_until(isSeenWithNextText));
    popup_free(popup);
}

TEST_F(Bubbles, FindTheSideWithRoom) {
    if (!runs_on_display())
        return;
    // The user area leaves out what the system keeps for itself, such as a task bar, so the edges
    // used below are those a bubble has to respect.
    const juce::Rectangle<int> screen =
        juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->userArea;
    MyBubbleMessageComponent bubble;
    // Each target lies at one edge of the screen and leaves room on the opposite side. The strip
    // along the top, 20 high and as wide as the screen, leaves only the space below it, hence 0,
    // 1.
    const struct {
        juce::Rectangle<int> target;
        int dx, dy; // the side on which it lies
    } cases[] = {
        {{screen.getRight() - 30, screen.getCentreY(), 20, 20}, -1, 0},
        {{screen.getX() + 10, screen.getCentreY(), 20, 20}, 1, 0},
        {screen.withHeight(20), 0, 1},
        {screen.withTop(screen.getBottom() - 20), 0, -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.target.toString());
        bubble.showAt(c.target, "words");
        const juce::Rectangle<int> place = bubble.getBounds();
        // The bounds include some space around what is painted, so they are made smaller by 4 on
        // each side before asking whether the target is covered.
        EXPECT_FALSE(place.reduced(4).intersects(c.target));
        // Each direction is checked both ways. With dx at -1 the middle of the bubble has to be
        // left of the target, must not be right of it, and must be neither above nor below.
        EXPECT_EQ(place.getCentreX() < c.target.getX(), c.dx < 0);
        EXPECT_EQ(place.getCentreX() > c.target.getRight(), c.dx > 0);
        EXPECT_EQ(place.getCentreY() < c.target.getY(), c.dy < 0);
        EXPECT_EQ(place.getCentreY() > c.target.getBottom(), c.dy > 0);
    }
}

TEST_F(Bubbles, StandCentredBelowTheirTargetOrAboveItAtTheEdgeOfTheScreen) {
    if (!runs_on_display())
        return;
    const juce::Rectangle<int> screen =
        juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->userArea;
    constexpr int gap = 8, margin = 3; // between them, and around what is painted
    MyBubbleMessageComponent bubble;
    bubble.centreMode = true;
    for (const char* const text : {"words", "many words, which need more than a single line as "
                                            "they say all that there is to say about it"}) {
        const auto place = [&](juce::Rectangle<int> target) {
            bubble.showAt(target.getCentreX(), target.getCentreY(), target, text);
            EXPECT_NEAR(bubble.getBounds().getCentreX(), target.getCentreX(), 1);
            return bubble.getBounds().reduced(margin);
        };
        const juce::Rectangle<int> middle(screen.getCentreX(), screen.getCentreY(), 40, 20);
        // The height depends on how the text is broken into lines, so it is measured where there
        // is plenty of room, and the cases below are built from it.
        const int height = place(middle).getHeight();
        // The change comes at exactly gap + height. If the bubble were 30 high, 38 pixels of room
        // would still put it below and 37 would send it above. The smaller values make sure that
        // it stays above down to no room at all.
        const struct {
            int room; // from the target to the lower edge
            bool below;
        } cases[] = {
            {200, true},      {gap + height, true}, {gap + height - 1, false}, {height - 1, false},
            {gap + 1, false}, {gap, false},         {gap - 1, false},          {0, false}};
        for (const auto& each : cases) {
            SCOPED_TRACE(each.room);
            // Works back from the lower edge: with 200 of room and a height of 20, the top of the
            // target lies 220 above the edge.
            const auto target = middle.withY(screen.getBottom() - each.room - middle.getHeight());
            const juce::Rectangle<int> found = place(target);
            // Near the edge the bubble has to move, not shrink or break its text differently.
            EXPECT_EQ(found.getHeight(), height);
            if (each.below)
                EXPECT_EQ(found.getY(), target.getBottom() + gap);
            else
                EXPECT_EQ(found.getBottom(), target.getY() - gap);
        }
    }
}

TEST_F(Bubbles, KeepShortTextsOnOneLine) {
    MyBubbleMessageComponent bubble;
    bubble.showAt({100, 100, 10, 10}, "one\ntwo");
    EXPECT_EQ(bubble.getText(), "one two");
    const int height = bubble.getHeight();
    // These are 220 characters, far too many for one line. The bubble has to become higher and
    // stay narrower than 300.
    bubble.showAt({100, 100, 10, 10}, juce::String::repeatedString("many words ", 20));
    EXPECT_GT(bubble.getHeight(), height);
    EXPECT_LT(bubble.getWidth(), 300);

    MyBubbleMessageComponent lines(true); // each says something else
    // With the flag set the line break is kept, so two short words need more height than the
    // single line measured above.
    lines.showAt({100, 100, 10, 10}, "one\ntwo");
    EXPECT_GT(lines.getHeight(), height);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
