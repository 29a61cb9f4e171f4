/*
 * Tests an object that puts a native X11 window for its owner box into a patcher view. Each test
 * shows a patcher, makes a jglbox with the box as its owner and hands it the view with
 * newpatcherview, after which the window and the component around it can be asked for. The tests
 * then check visibility, place, messages and mouse events as seen by the owner. A view is given
 * back with freepatcherview before the object is freed, save in the last test, which leaves that
 * step out on purpose. Without a display they return early.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "view/frame/PatcherFrameComponent.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/geometry.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/typedmess.h"

#include <X11/Xlib.h>

#include <vector>

using NativeViewBox = ViewTest;

// Asks the X server itself, over a connection of its own, where the window is. A window id is
// valid across connections, so the result does not depend on what the toolkit believes.
static juce::Point<int> corner_of(void* window) {
    Display* const display = XOpenDisplay(nullptr);
    ::Window child = 0;
    int x = 0, y = 0;
    // The pointer is not followed: its value is the X id. The window's own 0, 0 is translated to
    // the root window, which gives its place on the screen. The child is a required output that
    // goes unused.
    XTranslateCoordinates(display, (::Window)window, DefaultRootWindow(display), 0, 0, &x, &y,
                          &child);
    XCloseDisplay(display);
    return {x, y};
}

TEST_F(NativeViewBox, GivesItsOwnerAWindowInEachView) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 300, 200]})");
    _jbox* const owner =
        new_box(p, "viewbox", R"({"id": "obj-1", "patching_rect": [10, 10, 100, 80]})");
    object_method(p, "vis"_sym);
    juce::MessageManager::getInstance()->runDispatchLoopUntil(30);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);

    // Without an owner there is no object at all, just a null result.
    EXPECT_EQ(object_new("nobox"_sym, "jglbox"_sym, nullptr), nullptr);
    void* const x = object_new("nobox"_sym, "jglbox"_sym, owner);
    // The variable starts as its own address, a marker that shows whether the call wrote to it.
    // Before a view is added the method must leave it alone; afterwards it must be neither the
    // marker nor null.
    void* window = &window;
    object_method(x, "nativewindow"_sym, &window);
    EXPECT_EQ(window, &window); // there is none yet
    object_method(x, "newpatcherview"_sym, view);
    object_method(x, "nativewindow"_sym, &window);
    EXPECT_NE(window, nullptr);
    EXPECT_NE(window, &window);
    juce::Component* shown = nullptr;
    // The view finds the component by the owner box, not by the jglbox.
    object_method(view, "getcontainedcomponent"_sym, owner, &shown);
    ASSERT_NE(shown, nullptr);
    EXPECT_FALSE(shown->isVisible());
    object_method(x, "setvisible"_sym, 1L);
    EXPECT_TRUE(shown->isVisible());
    ((void (*)(void*, _rect))zgetfn(x, "setrect"_sym))(x, {10.7, 20.2, 100.9, 50.5});
    // Fractions are cut off, not rounded: 10.7 becomes 10 and 100.9 becomes 100, where rounding
    // would give 11 and 101. The rect is passed by value, so the method is fetched and called
    // through its exact type.
    EXPECT_EQ(shown->getBounds(), juce::Rectangle<int>(10, 20, 100, 50));
    // Reading the posted text also empties it, so that the next check sees just what the second
    // newpatcherview says.
    posted();
    object_method(x, "newpatcherview"_sym, view);
    EXPECT_EQ(posted(), "ERROR GLBoxComponent should be NULL");
    // Once the view is given back, the same view can be added again without a complaint.
    object_method(x, "freepatcherview"_sym, view);
    object_method(x, "newpatcherview"_sym, view);
    EXPECT_EQ(posted(), "");
    object_method(x, "freepatcherview"_sym, view);
    object_free(x); // before the view, which still holds the component
}

TEST_F(NativeViewBox, KeepsTheWindowOverItsBox) {
    if (!runs_on_display())
        return;
    // The box far out at 900, 900 makes the content larger than the 300 by 200 window, which
    // leaves room to scroll.
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 300, 200], "boxes": [
        {"box": {"id": "far", "zubclass": "comment", "patching_rect": [900, 900, 50, 20]}}]})");
    _jbox* const owner =
        new_box(p, "viewbox", R"({"id": "obj-1", "patching_rect": [10, 60, 100, 80]})");
    object_method(p, "vis"_sym);
    handle_messages(30);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    void* const x = object_new("nobox"_sym, "jglbox"_sym, owner);
    object_method(x, "newpatcherview"_sym, view);
    object_method(x, "setvisible"_sym, 1L);
    void* window = nullptr;
    object_method(x, "nativewindow"_sym, &window);
    // Messages are handled first, so that a move under way has reached the X server. The corner
    // must then lie where the canvas places 10, 60, the top left corner of the box, whatever the
    // scroll offset is.
    const auto expect_over_box = [&] {
        handle_messages(30);
        EXPECT_TRUE(is_on_screen(window));
        EXPECT_EQ(corner_of(window), view->canvas->canvasToScreen(10, 60));
    };
    expect_over_box();
    view->canvas->scrollTo(0, 30, false);
    expect_over_box();
    object_attr_setlong(p, "toolbarvisible"_sym, 0); // all moves up
    expect_over_box();

    patcherview_set_locked(view, 1);
    heard();
    juce::ComponentPeer* const peer = view->canvas->getPeer();
    // The point 15, 66 lies 5 to the right of and 6 below the box's corner at 10, 60, hence the "5
    // 6" expected further down. The peer's position is taken off because the click is given
    // relative to its window.
    const juce::Point<int> place =
        view->canvas->canvasToScreen(15, 66) - peer->getBounds().getPosition();
    click_window(peer->getNativeHandle(), place.x, place.y);
    std::string told;
    // Each call of heard() takes away what it returns, so the pieces are joined until the
    // mousedown turns up.
    EXPECT_TRUE(wait_until([&] { return (told += heard()).find("mousedown") != told.npos; }));
    EXPECT_NE(told.find("obj-1 mousedown 5 6"), told.npos) << told;

    object_method(x, "setvisible"_sym, 0L);
    handle_messages(30);
    EXPECT_FALSE(is_on_screen(window));
    object_method(x, "freepatcherview"_sym, view);
    object_free(x);
}

static std::vector<void*> s_moved; // the views that the owner heard of

TEST_F(NativeViewBox, TellsItsOwnerThatTheCanvasMoves) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 300, 200]})");
    _jbox* const owner =
        new_box(p, "viewbox", R"({"id": "obj-1", "patching_rect": [10, 10, 100, 80]})");
    object_method(p, "vis"_sym);
    handle_messages(30);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    s_moved.clear();
    // The plus turns the lambda, which may not capture anything, into a plain function pointer
    // that can be cast to a method. That is why the list it fills is static.
    object_addmethod(
        owner, (method) + [](void*, void* shown) { s_moved.push_back(shown); },
        "boxscreenrectchanged", ATYPE_CANT, 0);
    void* const x = object_new("nobox"_sym, "jglbox"_sym, owner);
    object_method(x, "newpatcherview"_sym, view);
    EXPECT_TRUE(s_moved.empty());
    // No messages are handled between the resize and the check, so the owner must be told during
    // the resize itself.
    view->frame->setSize(view->frame->getWidth() - 20, view->frame->getHeight());
    ASSERT_FALSE(s_moved.empty());
    EXPECT_EQ(s_moved.back(), view);

    juce::Component* shown = nullptr;
    object_method(view, "getcontainedcomponent"_sym, owner, &shown);
    ASSERT_NE(shown, nullptr);
    EXPECT_TRUE(shown->isOpaque());
    const juce::Image image = shown->createComponentSnapshot({0, 0, 9, 9});
    EXPECT_EQ(image.getPixelAt(4, 4), juce::Colours::black); // until the owner has drawn

    object_method(x, "freepatcherview"_sym, view);
    object_free(x);
}

TEST_F(NativeViewBox, HandsTheMouseToItsBox) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 300, 200]})");
    _jbox* const owner =
        new_box(p, "viewbox", R"({"id": "obj-1", "patching_rect": [10, 20, 100, 80]})");
    object_method(p, "vis"_sym);
    handle_messages(30);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    patcherview_set_locked(view, 1);
    void* const x = object_new("nobox"_sym, "jglbox"_sym, owner);
    object_method(x, "newpatcherview"_sym, view);
    object_method(x, "setvisible"_sym, 1L);
    juce::Component* shown = nullptr;
    object_method(view, "getcontainedcomponent"_sym, owner, &shown);
    ASSERT_NE(shown, nullptr);
    EXPECT_TRUE(shown->isVisible());
    // Calls a mouse handler directly with an event made by hand. What was heard before is thrown
    // away first, so the result belongs to this one event. Places are relative to the component.
    const auto send = [&](void (juce::Component::*what)(const juce::MouseEvent&), int buttons,
                          juce::Point<float> place) {
        const juce::Time now = juce::Time::getCurrentTime();
        heard();
        (shown->*what)({juce::Desktop::getInstance().getMainMouseSource(),
                        place,
                        juce::ModifierKeys(buttons),
                        1,
                        0,
                        0,
                        0,
                        0,
                        shown,
                        shown,
                        now,
                        {5, 6},
                        now,
                        1,
                        true});
        return heard();
    };
    using C = juce::Component;
    constexpr int left = juce::ModifierKeys::leftButtonModifier;
    send(&C::mouseEnter, 0, {5, 6});
    // The first move is what must be told as mouseenter, with the place of the move, 6 6, and
    // nothing else beside it. What the enter event itself caused is not looked at.
    EXPECT_EQ(send(&C::mouseMove, 0, {6, 6}), "obj-1 mouseenter 6 6 0");
    // The space after the numbers keeps "5 6" from matching something like "5 60". What follows it
    // is left open.
    EXPECT_NE(send(&C::mouseDown, left, {5, 6}).find("obj-1 mousedown 5 6 "), std::string::npos);
    EXPECT_NE(send(&C::mouseDrag, left, {9, 16}).find("obj-1 mousedrag 9 16 "), std::string::npos);
    EXPECT_NE(send(&C::mouseUp, left, {9, 17}).find("obj-1 mouseup 9 17 "), std::string::npos);
    EXPECT_NE(send(&C::mouseExit, 0, {-9, 400}).find("obj-1 mouseleave"), std::string::npos);
    object_method(x, "freepatcherview"_sym, view);
    object_free(x);
}

TEST_F(NativeViewBox, MayGoBeforeTheViewThatShowsIt) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 300, 200]})");
    _jbox* const owner =
        new_box(p, "viewbox", R"({"id": "obj-1", "patching_rect": [10, 10, 100, 80]})");
    object_method(p, "vis"_sym);
    handle_messages(30);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    void* const x = object_new("nobox"_sym, "jglbox"_sym, owner);
    object_method(x, "newpatcherview"_sym, view);
    object_method(x, "setvisible"_sym, 1L);
    heard();
    // Hiding and showing the frame reaches the owner through the jglbox, one message each time.
    view->frame->setVisible(false);
    EXPECT_EQ(heard(), "obj-1 patcherview_invis");
    view->frame->setVisible(true);
    EXPECT_EQ(heard(), "obj-1 patcherview_vis");
    // There is no freepatcherview before this. The view is still there and must not call into the
    // freed object when it is hidden next.
    object_free(x);
    view->frame->setVisible(false);
    EXPECT_EQ(heard(), ""); // its owner may be gone, too
    object_free(p);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
