/*
 * Opens patcher windows on a display and checks how the frame divides its room between the canvas,
 * the bars above it, the toolbars and the sidebar. The tests note where the canvas or one of its
 * points is on the screen, change something around it and compare. Window changes may arrive
 * later, so tests that compare places on the screen after such changes run the message loop first.
 * Without a display each test returns early, having checked nothing.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/PatcherToolbarComponent.h"
#include "view/frame/SlidingToolbars.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>

class PatcherFrame : public ViewTest {
protected:
    _patcherview* open(const char* json = R"({"rect": [100, 100, 600, 400], "boxes": [
        {"box": {"zubclass": "newobj", "text": "p", "patching_rect": [40, 60, 50, 22]}}]})") {
        _jpatcher* const p = new_patcher(json);
        // The view is asked for after this message, which makes the patcher visible.
        object_method(p, "vis"_sym);
        return (_patcherview*)jpatcher_get_firstview(p);
    }
};

// A plain component that stands in for a real bar. Its height is what counts; the frame stretches
// the width of 10 to its own. The frame takes ownership.
static std::unique_ptr<juce::Component> bar_of(int height) {
    auto bar = std::make_unique<juce::Component>();
    bar->setSize(10, height);
    return bar;
}

// Where the canvas point (40, 60) is on the screen.
static juce::Point<int> place_of_box(_patcherview* view) {
    return view->canvas->canvasToScreen(40, 60);
}

TEST_F(PatcherFrame, KeepsBoxesInPlaceWhenBarsComeAndGo) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    PatcherFrameComponent& frame = *view->frame;
    const juce::Point<int> before = place_of_box(view);
    const juce::Rectangle<int> all = view->canvas->getBounds();
    frame.setBar(PatcherFrameComponent::findBar, bar_of(26));
    frame.setBar(PatcherFrameComponent::errorBar, bar_of(30));
    // Both bars together take 26 + 30 = 56 from the top of the canvas.
    EXPECT_EQ(view->canvas->getBounds(), all.withTrimmedTop(56));
    EXPECT_EQ(frame.getBar(PatcherFrameComponent::errorBar)->getBounds(),
              all.withHeight(30)); // above the other
    // The canvas now starts 56 lower, so its contents have to scroll by as much for the box to
    // stay where it was on the screen.
    EXPECT_EQ(place_of_box(view), before);
    frame.setBar(PatcherFrameComponent::errorBar, nullptr);
    EXPECT_EQ(place_of_box(view), before);
    frame.setBar(PatcherFrameComponent::findBar, nullptr);
    EXPECT_EQ(place_of_box(view), before);
    EXPECT_EQ(view->canvas->getBounds(), all);
    EXPECT_EQ(view->minimumviewspan.width, 0);
}

// The boxes fit into the window as before, so there is nothing to scroll to.
TEST_F(PatcherFrame, ShowsNoScrollBarsBecauseOfABar) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open(R"({"rect": [100, 100, 600, 400], "boxes": [
        {"box": {"zubclass": "newobj", "text": "p", "patching_rect": [535, 365, 50, 22]}}]})");
    // The box ends at 585 across and 387 down, which fits into 600 by 400. With a bar of 26 the
    // canvas is 374 high and the box no longer fits, which would normally bring up a scroll bar.
    juce::Viewport* viewport = nullptr;
    for (juce::Component* const child : view->canvas->getChildren())
        if (auto* const found = dynamic_cast<juce::Viewport*>(child))
            viewport = found;
    ASSERT_NE(viewport, nullptr);
    // Gives 1 for the vertical bar, 2 for the horizontal one and 3 for both.
    const auto bars = [viewport] {
        return viewport->getVerticalScrollBar().isVisible() +
               2 * viewport->getHorizontalScrollBar().isVisible();
    };
    const juce::Point<int> before = place_of_box(view);
    EXPECT_EQ(bars(), 0);
    view->frame->setBar(PatcherFrameComponent::findBar, bar_of(26));
    EXPECT_EQ(bars(), 0);
    EXPECT_EQ(place_of_box(view), before);
    view->canvas->scrollTo(0, 0, false); // what the bar covers
    EXPECT_EQ(place_of_box(view), before.translated(0, 26));
    // This box really lies below the window. The vertical bar takes some width in turn, so the
    // horizontal one may come as well and 3 is accepted.
    new_box(view->patcher, "viewbox", R"({"patching_rect": [20, 900, 40, 40]})");
    EXPECT_TRUE(wait_until([&] { return bars() == 1 || bars() == 3; }));
}

TEST_F(PatcherFrame, IsSeenWholeWhenItIsNew) {
    if (!runs_on_display())
        return;
    read_interface();
    _patcherview* const view = open(R"({"rect": [0, 0, 500, 9000]})");
    const juce::Rectangle<int> display =
        juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->userArea;
    EXPECT_TRUE(display.contains(view->frame->getScreenBounds()))
        << view->frame->getScreenBounds().toString();
    // The window has to shrink to fit, but not to a sliver. Its width fits already and stays.
    EXPECT_GT(view->canvas->getHeight(), display.getHeight() / 2);
    EXPECT_EQ(view->canvas->getWidth(), 500);
}

// Saved on a larger display, or on one that isn't there now.
TEST_F(PatcherFrame, IsSeenWholeWhereverItWasSaved) {
    if (!runs_on_display())
        return;
    read_interface();
    const juce::Rectangle<int> display =
        juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->userArea;
    for (const char* const rect : {"100, 100, 2400, 1300", "3000, 200, 500, 400",
                                   "400, 600, 500, 400", "-600, -900, 500, 400"}) {
        SCOPED_TRACE(rect);
        _patcherview* const view = open((std::string(R"({"rect": [)") + rect + "]}").c_str());
        EXPECT_TRUE(display.contains(view->frame->getScreenBounds()))
            << view->frame->getScreenBounds().toString();
        // A window that lies off the display is to be moved, not made smaller than it was saved.
        EXPECT_GE(view->canvas->getWidth(), 500);
        EXPECT_GE(view->canvas->getHeight(), 400);
        // Just the first rectangle, larger than the display is taken to be, may end up maximised;
        // the others have to stay ordinary windows.
        const bool filled = std::string_view(rect).ends_with("1300");
        EXPECT_EQ(view->frame->getPeer()->isMaximised(), filled);
    }
}

TEST_F(PatcherFrame, GivesPagesOfTheSidebarRoomFromTheCanvas) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    PatcherFrameComponent& frame = *view->frame;
    _rect closed{}, saved{};
    patcherview_get_rect(view, &closed);
    // Starts at -1, so that a message that nobody answers isn't mistaken for a closed sidebar,
    // which gives 0.
    const auto ask_width = [&] {
        long width = -1;
        object_method(view, "getdrawerwidth"_sym, &width);
        return width;
    };
    EXPECT_EQ(ask_width(), 0);
    _patcherview* const page = show(new_patcher());
    object_method(view, "opendrawerwithpatcherview"_sym, page);
    ASSERT_EQ(frame.getSidebarPage(), page);
    EXPECT_TRUE(page->visible);
    EXPECT_TRUE(page->canvas->isShowing());
    void* root = nullptr;
    object_method(page, "rootpatcherview"_sym, &root);
    EXPECT_EQ(root, view);
    _rect open{};
    patcherview_get_rect(view, &open);
    EXPECT_EQ(open.width, closed.width);   // the screen has room
    patcherview_getsaverect(view, &saved); // the next window opens as this one did
    EXPECT_EQ(saved.width, closed.width);
    EXPECT_EQ(saved.x, closed.x);

    object_free(page); // it may go by itself
    // The page was freed without telling the frame to close the sidebar. The frame may notice
    // later, so this waits.
    EXPECT_TRUE(wait_until([&] { return ask_width() == 0; }));
    patcherview_get_rect(view, &open);
    EXPECT_EQ(open.width, closed.width);
}

TEST_F(PatcherFrame, KeepsTheSelectedBoxInSightBesideTheSidebar) {
    if (!runs_on_display())
        return;
    // The window is put against the right edge of the display, where it has no room to grow. On a
    // display that ends at 1920 it starts at 1320, so the sidebar must take its room from the
    // canvas.
    const int right =
        juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->userArea.getRight();
    _patcherview* const view =
        open(("{\"rect\": [" + std::to_string(right - 600) + R"(, 100, 600, 400], "boxes": [
        {"box": {"zubclass": "newobj", "text": "p", "patching_rect": [540, 30, 50, 22]}}]})")
                 .c_str());
    view->canvas->selectAlone(
        view->canvas->boxComponentFromBox(jpatcher_get_firstobject(view->patcher)));
    object_method(view, "opendrawerwithpatcherview"_sym, show(new_patcher()));
    const _rect seen = view->canvas->getVisibleCanvasRect();
    // The canvas is now narrower than the 540 at which the box starts, so without scrolling the
    // box would be out of sight. All of it, 540 to 590, has to be seen.
    EXPECT_LT(seen.width, 540);
    EXPECT_LE(seen.x, 540);
    EXPECT_GE(seen.x + seen.width, 590);

    // Not when somebody looks at others.
    view->frame->closeSidebar();
    new_box(view->patcher, "viewbox", R"({"patching_rect": [20, 3000, 40, 40]})");
    view->canvas->scrollTo(0, 2500, false);
    const double top = view->canvas->getVisibleCanvasRect().y;
    // Makes sure that the canvas did scroll away from the selected box, or the last comparison
    // would hold even if nothing had been tested.
    EXPECT_GT(top, 1000);
    object_method(view, "opendrawerwithpatcherview"_sym, show(new_patcher()));
    EXPECT_EQ(view->canvas->getVisibleCanvasRect().y, top);
}

// However often it is saved and opened, and whatever was open in it.
TEST_F(PatcherFrame, ComesBackAsItWas) {
    if (!runs_on_display())
        return;
    read_interface();
    const WindowManager manager;
    _patcherview* view = open(R"({"rect": [150, 180, 500, 350]})");
    // Differs from the top toolbar, which stays pinned, so the checks below can tell a saved state
    // from a default.
    view->frame->setPinned(PatcherToolbarComponent::left, false);
    const auto settle = [] { juce::MessageManager::getInstance()->runDispatchLoopUntil(300); };
    settle();
    const juce::Rectangle<int> before = view->frame->getScreenBounds();
    // Compares each round with the bounds from before the first one, so a drift of a pixel or two
    // per save would add up and show. The bar and the sidebar are open while saving and mustn't
    // count.
    for (int i = 0; i < 3; ++i) {
        SCOPED_TRACE(i);
        view->frame->setBar(PatcherFrameComponent::findBar, bar_of(26));
        object_method(view, "opendrawerwithpatcherview"_sym, show(new_patcher()));
        settle();
        _dictionary* const saved = dictionary_new();
        object_method(view->patcher, "appendtodictionary"_sym, saved);
        void* inner = nullptr;
        ASSERT_EQ(dictionary_getdictionary(saved, "patcher"_sym, &inner), 0);
        atom argument;
        atom_setobj(&argument, inner);
        // The old patcher goes before the new one is made, and view is stale until it is set again
        // below. The inner dictionary belongs to saved, which is therefore freed after the new
        // patcher has been built from it.
        object_free(view->patcher);
        auto* const patcher =
            (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &argument);
        object_free(saved);
        object_method(patcher, "vis"_sym);
        view = (_patcherview*)jpatcher_get_firstview(patcher);
        settle();
        EXPECT_EQ(view->frame->getScreenBounds(), before);
        EXPECT_FALSE(view->frame->isPinned(PatcherToolbarComponent::left));
        EXPECT_TRUE(view->frame->isPinned(PatcherToolbarComponent::top));
    }
    object_free(view->patcher);
}

// On stage the screen belongs to the instrument.
TEST_F(PatcherFrame, FillsTheScreenWithTheCanvas) {
    if (!runs_on_display())
        return;
    read_interface();
    const WindowManager manager;
    _patcherview* const view = open(R"({"rect": [150, 180, 500, 350]})");
    const auto settle = [] { juce::MessageManager::getInstance()->runDispatchLoopUntil(300); };
    settle();
    const juce::Rectangle<int> before = view->canvas->getScreenBounds();
    view->frame->setFillsScreen(true);
    settle();
    // Toolbars take no room now, although the top one still counts as pinned. It can be slid in
    // over the canvas without changing that.
    EXPECT_EQ(view->canvas->getBounds(), view->frame->getLocalBounds());
    EXPECT_TRUE(view->frame->isPinned(PatcherToolbarComponent::top)); // as it is saved
    view->frame->getSlidingToolbars().show(PatcherToolbarComponent::top);
    EXPECT_TRUE(view->frame->getToolbar(PatcherToolbarComponent::top)->isVisible());
    view->frame->setFillsScreen(false);
    settle();
    EXPECT_EQ(view->canvas->getScreenBounds(), before);
    EXPECT_TRUE(view->frame->getToolbar(PatcherToolbarComponent::bottom)->isVisible());
    object_free(view->patcher);
}

// The smallest size is that of the canvas, whatever stands around it.
TEST_F(PatcherFrame, LimitsTheCanvasWhenTheWindowIsSized) {
    if (!runs_on_display())
        return;
    read_interface();
    _patcherview* const view = open();
    juce::Component* const window = view->frame->getTopLevelComponent();
    juce::ComponentBoundsConstrainer& limits =
        *dynamic_cast<juce::ResizableWindow*>(window)->getConstrainer();
    limits.setSizeLimits(200, 150, 400, 300);
    window->setSize(window->getWidth() - 20, window->getHeight());
    // The window manager, which sizes the window, counts what is around the canvas, too.
    const juce::ComponentBoundsConstrainer& known = *window->getPeer()->getConstrainer();
    // The limits were set for the canvas. The constrainer that the window manager knows has to be
    // larger by what stands around it, which is the window's width less the canvas's.
    EXPECT_EQ(known.getMinimumWidth() - 200, window->getWidth() - view->canvas->getWidth());
    EXPECT_EQ(known.getMinimumHeight() - 150, window->getHeight() - view->canvas->getHeight());
    // A width or height of 0 stands for one that isn't checked. Dragging the left edge until 90
    // are left has to stop at a canvas 200 wide, and widening to 900 has to stop at 400.
    const struct {
        juce::Rectangle<int> wanted;
        bool top, left, bottom, right;
        int width, height;
    } cases[] = {
        {window->getBounds().withLeft(window->getRight() - 90), false, true, false, false, 200, 0},
        {window->getBounds().withTop(window->getBottom() - 90), true, false, false, false, 0, 150},
        {window->getBounds().withWidth(900), false, false, false, true, 400, 0},
        {window->getBounds().withSize(90, 900), false, false, true, true, 200, 300},
    };
    for (const auto& c : cases) {
        juce::Rectangle<int> bounds = c.wanted;
        SCOPED_TRACE(bounds.toString());
        // Corrects bounds in place. The flags say which edges are being dragged, in the order top,
        // left, bottom, right.
        limits.checkBounds(bounds, window->getBounds(), {}, c.top, c.left, c.bottom, c.right);
        const juce::Point<int> around =
            window->getBounds().getBottomRight() - window->getPosition() -
            juce::Point<int>(view->canvas->getWidth(), view->canvas->getHeight());
        if (c.width) {
            EXPECT_EQ(bounds.getWidth(), c.width + around.x);
        }
        if (c.height) {
            EXPECT_EQ(bounds.getHeight(), c.height + around.y);
        }
        // The corner opposite the dragged edges has to stay put: the bottom right one when
        // dragging the left or top edge, else the top left one.
        EXPECT_EQ(c.left || c.top ? bounds.getBottomRight() : bounds.getPosition(),
                  c.left || c.top ? window->getBounds().getBottomRight() : window->getPosition());
    }
}

TEST_F(PatcherFrame, TurnsBoundsOfCanvasAndFrameIntoEachOther) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    PatcherFrameComponent& frame = *view->frame;
    const juce::Rectangle<int> some[] = {{0, 0, 800, 600}, {-7, 13, 301, 1}, {5, 5, 0, 0}};
    const auto check = [&] {
        // The canvas's bounds are relative to the frame, so the frame's position is added before
        // they are compared with bounds outside it.
        EXPECT_EQ(frame.getPatcherComponentBoundsForPatcherFrameComponentBounds(frame.getBounds()),
                  view->canvas->getBounds() + frame.getPosition());
        for (const juce::Rectangle<int>& canvas : some) {
            const auto around = frame.getBoundsForPatcherComponentBounds(canvas);
            EXPECT_EQ(frame.getPatcherComponentBoundsForPatcherFrameComponentBounds(around),
                      canvas);
        }
    };
    check();
    frame.setBar(PatcherFrameComponent::findBar, bar_of(26));
    frame.openSidebar(show(new_patcher()));
    check();
    // Goes from 1200 down to exactly 20 in 21 steps, through sizes where the sidebar has to give
    // way.
    for (int width = 1200; width >= 20; width -= 59) {
        SCOPED_TRACE(width);
        frame.setSize(width, 400);
        check();
        const int canvas = view->canvas->getWidth(), drawer = frame.getDrawerWidth();
        // While the drawer is wider than 245 the canvas keeps at least 200; once the drawer is
        // down to that, the canvas may shrink to 50. A frame narrower than this belongs to the
        // canvas whole, so at width 20 it gets 20.
        EXPECT_GE(canvas, std::min(width, drawer > 245 ? 200 : 50));
        EXPECT_EQ(canvas + drawer, width);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
