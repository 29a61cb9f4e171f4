// The texts that appear beside buttons: where they lie and how they look, compared whole with
// captions.txt.
#include "kernel/object/symbol_literal.h"
#include "tests/painted/components.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "ui/toolbars/caption.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/geometry.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <optional>

namespace {

// Loads a theme for each test and finds the caption that is on the screen. The tests below move
// the real mouse, so what they see also depends on where it is.
class Captions : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        load_theme("default.zubtheme");
    }
    // A caption is a window of its own, so it is looked for among the desktop's components and not
    // inside a parent. Gives the first one found, or null if there is none.
    static ToolbarCaptionComponent* shown() {
        for (int i = 0; i < juce::Desktop::getInstance().getNumComponents(); ++i)
            if (auto* const c = dynamic_cast<ToolbarCaptionComponent*>(
                    juce::Desktop::getInstance().getComponent(i)))
                return c;
        return nullptr;
    }
};

// Only counts how often it is asked to hide the caption. The caption stays as it is, so a test can
// go on looking at it.
struct Holder : ToolbarCaptionContainer {
    void hideCaption() override { ++hidden; }
    int hidden = 0;
};

// The object's header comes first, as with every object of a class. The four doubles are what the
// attribute "windowrect" reads, by their offset.
struct framed {
    object ob;
    double rect[4];
};

} // namespace

// First the places, for each side of an item and with and without a window around it, then the
// drawings, with and without compositing and edges.
TEST_F(Captions, StandBesideWhatTheyExplain) {
    if (!runs_on_display())
        return;
    Holder holder;
    std::string all;
    const juce::Rectangle<int> item(200, 100, 30, 20);
    // An empty window sets no bounds. The other reaches from 195 to 315 and from 95 to 295, and
    // the item ends at 230 and 120: that leaves 5 above and to the left, but 85 to the right and
    // 175 below. So the text has no room on two of the four sides.
    const struct {
        const char* what;
        juce::Rectangle<int> window;
    } windows[] = {{"anywhere", {}}, {"in a window around it", {195, 95, 120, 200}}};
    for (const auto& [what, window] : windows)
        for (const int placement : {CAPTION_ABOVE, CAPTION_BELOW, CAPTION_RIGHT, CAPTION_LEFT}) {
            // Never made visible: the constructor alone settles the place.
            const ToolbarCaptionComponent c(holder, "Lock", item, placement, window,
                                            juce::Colours::red, juce::Colours::blue, false);
            const juce::Rectangle<int> place = c.getBounds();
            all += std::string(what) + ", placement " + std::to_string(placement) + ": " +
                   place.toString().toStdString() + "\n";
        }
    // Empty during the first round and filled at the start of the second. It then lasts to the end
    // of the test, so the square captions have to be drawn first.
    std::optional<Compositing> desktop;
    for (const bool composited : {false, true}) {
        if (composited)
            desktop.emplace();
        for (const bool edges : {false, true}) {
            // A new caption for each drawing, made after compositing was switched, so it can take
            // that into account from the start.
            ToolbarCaptionComponent c(holder, "Lock", item, CAPTION_BELOW, {}, juce::Colours::red,
                                      juce::Colours::blue, edges);
            c.setVisible(true);
            all += std::string(composited ? "round" : "square") + (edges ? ", with edges" : "") +
                   (c.isAlwaysOnTop() ? ", on top" : "") + "\n" + drawing_of(c);
        }
    }
    expect_stored("tests/ui/toolbars/captions.txt", all);
}

// Asks for captions by message, as other code would, and waits for them to come and go while the
// mouse is moved. Afterwards it looks at the timers of one that it makes itself.
TEST_F(Captions, AppearWhileTheMouseRestsThere) {
    if (!runs_on_display())
        return;
    // Static, so the class is registered once however often the test is run in one process.
    static zubclass* const c = [] {
        zubclass* const made = class_new("framed", nullptr, nullptr, sizeof(framed), nullptr, 0);
        class_addattr(made, attr_offset_array_new("windowrect", "float64"_sym, 4, 0, nullptr,
                                                  nullptr, 0, offsetof(framed, rect)));
        class_register("nobox"_sym, made);
        return made;
    }();
    auto* const window = (framed*)object_alloc(c);
    const double rect[] = {100, 100, 300, 200};
    std::copy(std::begin(rect), std::end(rect), window->rect);
    void* const caption = object_new("nobox"_sym, "caption"_sym);
    // The area below reaches from 110 to 130 and from 270 to 290. The first point is its middle,
    // the second lies far from it.
    const juce::Point<int> inside(120, 280), outside(500, 400);
    // The system may take a moment to move the mouse, so this waits until the new position is
    // reported. It is false if that doesn't happen in time.
    const auto point = [](juce::Point<int> at) {
        juce::Desktop::setMousePosition(at);
        return wait_until([=] { return juce::Desktop::getMousePosition() == at; });
    };
    std::string all;
    const _rect area{110, 270, 20, 20};
    const _jrgba red{1, 0, 0, 1}, green{0, 1, 0, 1};
    for (const bool colored : {false, true}) {
        ASSERT_TRUE(point(inside));
        // Without colours of its own the caption gets null for both. The placement and the flag
        // are cast so that they are passed as longs.
        object_method(caption, "show"_sym, window, &area, "Größe: 1½", colored ? &red : nullptr,
                      colored ? &green : nullptr, (long)CAPTION_BELOW, (long)colored);
        EXPECT_EQ(shown(), nullptr); // it takes its time
        ASSERT_TRUE(wait_until([] { return shown() != nullptr; }));
        ToolbarCaptionComponent& now = *shown();
        const int flags = now.getPeer()->getStyleFlags();
        all += std::string(colored ? "in colours of their own" : "in the theme's") + ", at " +
               now.getBounds().toString().toStdString() + ", window " + std::to_string(flags) +
               "\n" + drawing_of(now);
        // Messages are handled for a quarter of a second with the mouse at rest. The caption has
        // to outlast that and be the same one, not a new one in its place.
        juce::MessageManager::getInstance()->runDispatchLoopUntil(250);
        EXPECT_EQ(shown(), &now);
        ASSERT_TRUE(point(outside));
        EXPECT_TRUE(wait_until([] { return !shown(); }));
    }
    expect_stored("tests/ui/toolbars/shown.txt", all);

    // One at a time, and none once it was told to go.
    ASSERT_TRUE(point(inside));
    // Leaves out the colours and the edges, so that only the text differs between the calls.
    const auto show = [&](const char* text) {
        object_method(caption, "show"_sym, window, &area, text, nullptr, nullptr,
                      (long)CAPTION_BELOW, 0L);
    };
    show("First");
    ASSERT_TRUE(wait_until([] { return shown() != nullptr; }));
    // The second request takes the first caption down at once, and the new one has to wait its own
    // time.
    show("Second");
    EXPECT_EQ(shown(), nullptr);
    ASSERT_TRUE(wait_until([] { return shown() != nullptr; }));
    object_method(caption, "hide"_sym);
    EXPECT_EQ(shown(), nullptr);
    Holder holder;
    ToolbarCaptionComponent now(holder, "Now", {110, 270, 20, 20}, CAPTION_BELOW, {},
                                juce::Colours::red, juce::Colours::blue, false);
    // Without haste it only starts to wait, which is read off the timer: 500 milliseconds. The
    // C-style cast reaches the timer even where that base isn't public.
    now.show(false);
    EXPECT_EQ(((juce::Timer&)now).getTimerInterval(), 500);
    now.show(true);
    EXPECT_TRUE(now.isVisible() && now.isOnDesktop());
    EXPECT_EQ(((juce::Timer&)now).getTimerInterval(), 100); // it looks after the mouse
    // Both start as true, so the getter has to write false for the check below to hold.
    bool itself = true, parts = true;
    now.getInterceptsMouseClicks(itself, parts);
    EXPECT_FALSE(itself || parts);
    ASSERT_TRUE(point(outside));
    EXPECT_TRUE(wait_until([&] { return holder.hidden > 0; })); // also when it rested before
    ((juce::Timer&)now).stopTimer();
    // The component lives on to the end of the test, so it is taken off the desktop here.
    // Otherwise shown() could find it in place of the one asked for next.
    now.removeFromDesktop();
    ASSERT_TRUE(point(inside));
    show("Last");
    ASSERT_TRUE(wait_until([] { return shown() != nullptr; }));
    // Freeing the object takes down its caption without waiting. The window it was shown for is
    // freed only after it.
    object_free(caption);
    EXPECT_EQ(shown(), nullptr);
    object_free(window);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
