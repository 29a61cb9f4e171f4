/*
 * Lays a magnifying lens over a small patcher window and checks what it paints, where its clicks
 * go, which patcher it looks at and what becomes of it when that patcher goes. The fixture's
 * open() builds patcher, view and window, then finds the lens that magnifier_toggle() put on the
 * desktop, so the tests call it before they use the other members. The lens adds a view of its own
 * to the patcher it shows: two views in the list mean that it is looking, one that it is not.
 * Without a display the tests return at once.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "view/magnifier/PatcherMagnifierComponent.h"
#include "view/magnifier/magnifier.h"
#include "zub/attr.h"
#include "zub/linklist.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/typedmess.h"

namespace {

class Lens : public ViewTest {
protected:
    // Over a canvas of 400 by 300 at the screen's corner.
    void open(const char* record = R"({"toolbarid": "patcher"})") {
        patcher = new_patcher(record);
        new_box(patcher, "viewbox", R"({"id": "obj-1", "patching_rect": [50, 40, 40, 20]})");
        view = show(patcher);
        window = std::make_unique<OffscreenWindow>(view);
        magnifier_toggle();
        // The toggle hands back no pointer, so the lens is looked up among the desktop's
        // components. The fixture borrows it and does not free it.
        for (int i = juce::Desktop::getInstance().getNumComponents(); --i >= 0 && !lens;)
            lens = dynamic_cast<PatcherMagnifierComponent*>(
                juce::Desktop::getInstance().getComponent(i));
        lens->setMode(PatcherMagnifierComponent::UNDER_MAGNIFIER);
        lens->setTopLeftPosition(0, 0);
        // The middle of obj-1: 50 + 40 / 2 = 70 and 40 + 20 / 2 = 50. With the lens at (0, 0) this
        // point is seen at (100, 100), on which the pixels and clicks below are reckoned.
        lens->updateWithScreenPosition({70, 50});
        heard();
    }

    void press(juce::Point<float> at, int buttons) {
        // The time moves on by a second with each event, so that JUCE does not join presses at
        // nearby places into double clicks.
        lens->getPeer()->handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse, at,
                                          juce::ModifierKeys(buttons), 0, 0, now += 1000);
    }
    void click(juce::Point<float> at) {
        // The first event without buttons brings the pointer there, the last one is the release.
        press(at, 0);
        press(at, juce::ModifierKeys::leftButtonModifier);
        press(at, 0);
        handle_messages();
    }
    long views() const { return linklist_getsize(jpatcher_viewlist(patcher)); }

    _jpatcher* patcher = nullptr;
    _patcherview* view = nullptr;
    std::unique_ptr<OffscreenWindow> window;
    PatcherMagnifierComponent* lens = nullptr;
    juce::int64 now = juce::Time::currentTimeMillis();
};

} // namespace

TEST_F(Lens, ShowsTheCanvasAtTwiceItsSize) {
    if (!runs_on_display())
        return;
    open();
    EXPECT_EQ(views(), 2);
    const juce::Image seen = lens->createComponentSnapshot(lens->getLocalBounds());
    const juce::Colour box = seen.getPixelAt(100, 100);
    // Doubled, the box of 40 by 20 covers 60 to 140 across and 80 to 120 down. These points lie 4
    // pixels within its edges, the next ones 4 pixels beyond.
    for (const juce::Point<int> inside : {juce::Point(64, 84), {136, 84}, {64, 116}, {136, 116}})
        EXPECT_EQ(seen.getPixelAt(inside.x, inside.y), box) << inside.toString();
    for (const juce::Point<int> outside : {juce::Point(56, 100), {144, 100}, {100, 76}, {100, 124}})
        EXPECT_NE(seen.getPixelAt(outside.x, outside.y), box) << outside.toString();
    EXPECT_EQ(seen.getPixelAt(2, 2).getAlpha(), 0); // outside the circle
}

TEST_F(Lens, HandsClicksToWhatItShows) {
    if (!runs_on_display())
        return;
    open();
    object_attr_setchar(view, "locked"_sym, 0); // in both
    const auto selected = [](_patcherview* in) { return in->canvas->getSelection().size(); };
    click({100, 100});
    EXPECT_EQ(selected(view), 1u);
    // 60 pixels above the middle are 30 on the canvas: (70, 20), empty space above the box's top
    // at 40.
    click({100, 40});
    EXPECT_EQ(selected(view), 0u);

    object_attr_setchar(view, "locked"_sym, 1);
    heard();
    // 10 and 4 pixels off the middle are 5 and 2 on the canvas: (75, 52), or (25, 12) from the
    // box's corner at (50, 40).
    click({110, 104});
    EXPECT_NE(heard().find("obj-1 mousedown 25 12 "), std::string::npos);
    click({10, 10}); // outside the circle
    EXPECT_EQ(heard().find("mousedown"), std::string::npos);
}

TEST_F(Lens, ShowsTheGridOnlyWhereItIsShown) {
    if (!runs_on_display())
        return;
    open();
    object_attr_setchar(view, "locked"_sym, 0); // else there is no grid to show
    for (int i = 0; i < 2; ++i) {
        const bool before = view->gridvisible;
        atom done;
        object_method_typed(view, "grid"_sym, 0, nullptr, &done);
        EXPECT_NE(view->gridvisible, before);
        // The list holds the lens's view as well, which has to follow both the switch and the
        // switch back.
        for (const linklistelem* e = jpatcher_viewlist(patcher)->head; e; e = e->next)
            EXPECT_EQ(object_attr_getchar(e->thing, "gridvisible"_sym), view->gridvisible);
    }
}

TEST_F(Lens, ShowsWhatIsScrolledToItsPlace) {
    if (!runs_on_display())
        return;
    open();
    new_box(patcher, "viewbox", R"({"id": "obj-2", "patching_rect": [50, 2000, 40, 20]})");
    const auto seen_in_the_middle = [this] {
        double rect[4]{};
        for (const linklistelem* e = jpatcher_viewlist(patcher)->head; e; e = e->next)
            if (e->thing != view)
                object_attr_getdouble_array(e->thing, "visiblecanvasrect"_sym, 4, rect);
        return rect[1] + rect[3] / 2;
    };
    EXPECT_EQ(seen_in_the_middle(), 50);
    view->canvas->scrollTo(0, 500, false);
    // The lens lies over pixel 50 of the window: 500 + 50 = 550. At a zoom of 2 the same 50 pixels
    // are 25 on the canvas, hence 525 below.
    EXPECT_EQ(seen_in_the_middle(), 550);
    object_attr_setfloat(view, "zoomfactor"_sym, 2);
    view->canvas->scrollTo(0, 500, false);
    EXPECT_EQ(seen_in_the_middle(), 525);
}

TEST_F(Lens, NeverMagnifiesItself) {
    if (!runs_on_display())
        return;
    open();
    for (const juce::Point<int> place : {juce::Point(100, 100), {50, 100}, {199, 199}}) {
        // All three points are covered by the lens itself, which has to look through to the
        // patcher beneath.
        lens->updateWithScreenPosition(place); // where it lies
        EXPECT_EQ(views(), 2);
    }
    for (const juce::Point<int> place : {juce::Point(30, 40), {0, 40}, {30, 0}}) {
        lens->setTopLeftPosition(place);
        magnifier_toggle();
        EXPECT_EQ(views(), 1);
        magnifier_toggle();
        EXPECT_EQ(lens->getScreenPosition(), place); // where it was
    }
}

TEST_F(Lens, SeesNothingWhileItIsHidden) {
    if (!runs_on_display())
        return;
    read_interface();
    open();
    const auto ticked = [] {
        // Starts at -1, so that a query that sets nothing is not taken for either state.
        long on = -1;
        jmenu_command_getstate("magnifier"_sym, &on);
        return on;
    };
    EXPECT_EQ(ticked(), 1);
    lens->setMode(PatcherMagnifierComponent::UNDER_CURSOR);
    for (int i = 0; i < 2; ++i) {
        lens->setTopLeftPosition(300, 250);
        window->move({70, 50});
        EXPECT_EQ(views(), 2);
        magnifier_toggle();
        EXPECT_EQ(ticked(), 0);
        window->move({75, 50});
        EXPECT_EQ(views(), 1);
        magnifier_toggle();
    }
}

TEST_F(Lens, LeavesOnePatcherForAnother) {
    if (!runs_on_display())
        return;
    open();
    EXPECT_EQ(views(), 2);
    _jpatcher* const other = new_patcher(R"({"toolbarid": "patcher"})");
    const OffscreenWindow above(show(other));
    juce::Component hidden; // lies above nothing
    hidden.setBounds(0, 0, 400, 300);
    // It is on the desktop but was not made visible, so the lens has to pass it over.
    hidden.addToDesktop(0);
    lens->updateWithScreenPosition({70, 50});
    EXPECT_EQ(views(), 1);
    EXPECT_EQ(linklist_getsize(jpatcher_viewlist(other)), 2);
    // Windows of the program stay as they are.
    _jpatcher* const tool = new_patcher(R"({"noedit": 1})");
    _patcherview* const toolview = show(tool);
    toolview->toolbarid = ps_;
    {
        // Gone at the end of the block, after which the lens finds the other patcher again.
        const OffscreenWindow over(toolview);
        lens->updateWithScreenPosition({70, 50});
        EXPECT_EQ(linklist_getsize(jpatcher_viewlist(tool)), 1);
    }
    lens->updateWithScreenPosition({70, 50});
    EXPECT_EQ(linklist_getsize(jpatcher_viewlist(other)), 2);
    EXPECT_EQ(views(), 1);
}

TEST_F(Lens, EndsWithWhatItShows) {
    if (!runs_on_display())
        return;
    open();
    window.reset();
    object_attr_setchar(view, "visible"_sym, 1);
    object_attr_setchar(view, "visible"_sym, 0);
    EXPECT_EQ(views(), 1);

    const _jpatcher* const other = new_patcher(R"({"toolbarid": "patcher"})");
    window = std::make_unique<OffscreenWindow>(show((_jpatcher*)other));
    lens->updateWithScreenPosition({70, 50});
    EXPECT_EQ(linklist_getsize(jpatcher_viewlist(other)), 2);
    window.reset();
    object_free((void*)other); // with both views
    // Has nothing to compare: the lens must get through painting after the patcher it showed was
    // freed.
    lens->createComponentSnapshot(lens->getLocalBounds());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
