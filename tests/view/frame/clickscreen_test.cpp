/*
 * Checks that an object put beside a window by "addclickscreen" is told of clicks elsewhere, and
 * whether such a click still reaches what lies under it. The object counts its calls in variables
 * shared by the tests, which are reset before each one, while the box "b" reports the mouse events
 * that get through. An object must be taken off the view by "removeclickscreen" before it is
 * freed. The last test concerns a side panel, which makes room during a drag and is freed when the
 * view hides it.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "view/canvas/dropring.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/besidepanel.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <functional>

namespace {

// Something that floats beside a window.
struct floating {
    object header;
    // A pointer and not the function itself, because object_alloc gives plain memory and runs no
    // constructors.
    std::function<void()>* react;
};

int s_clicks, s_shrunk, s_freed;

// The click is counted first, since the reaction may free the object. Nothing may touch it after
// that call.
void clickinscreen(floating* x) {
    ++s_clicks;
    if (x->react)
        (*x->react)();
}
void shrink(floating*) {
    ++s_shrunk;
}
void floating_free(floating*) {
    ++s_freed;
}

class ClickScreens : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        read_interface();
        s_clicks = s_shrunk = s_freed = 0;
        x = make();
    }

    // The box covers 10 to 410 across and 10 to 210 down, so the middle of a window of 500 by 300,
    // near 250, 150, lies on it. A click there reaches "b" unless something holds it back.
    _patcherview* open() {
        _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 500, 300], "boxes": [
            {"box": {"id": "b", "zubclass": "viewbox", "patching_rect": [10, 10, 400, 200]}}]})");
        object_method(p, "vis"_sym);
        handle_messages(50);
        return (_patcherview*)jpatcher_get_firstview(p);
    }

    // Sends the click through the window system, which wants a place within the window. A centre
    // at 350, 250 on the screen, in a window at 100, 100, becomes 250, 150.
    static void click(const juce::Component& at) {
        juce::ComponentPeer* const peer = at.getPeer();
        const juce::Point<int> place =
            at.getScreenBounds().getCentre() - peer->getComponent().getScreenPosition();
        click_window(peer->getNativeHandle(), place.x, place.y);
        handle_messages(100);
    }

    static floating* make() {
        static zubclass* const c = [] {
            zubclass* const made =
                class_new("floating", nullptr, (method)floating_free, sizeof(floating), nullptr, 0);
            class_addmethod(made, (method)clickinscreen, "clickinscreen", ATYPE_CANT, 0);
            class_addmethod(made, (method)shrink, "shrink", ATYPE_CANT, 0);
            return made;
        }();
        return (floating*)object_alloc(c);
    }

    floating* x = nullptr;
};

} // namespace

TEST_F(ClickScreens, SwallowTheClickBesideWhatFloats) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    object_method(view, "addclickscreen"_sym, x);
    // Takes away what was noted while the window opened, so that the next call tells of the click
    // alone.
    heard();
    click(*view->canvas);
    EXPECT_EQ(s_clicks, 1);
    EXPECT_EQ(heard(), "");
    const juce::KeyPress escape(juce::KeyPress::escapeKey);
    // Escape counts as a click beside the object and is used up by it. After the removal it no
    // longer does.
    EXPECT_TRUE(view->canvas->keyPressedFromContentComponent(escape));
    EXPECT_EQ(s_clicks, 2);
    object_method(view, "removeclickscreen"_sym, x);
    view->canvas->keyPressedFromContentComponent(escape);
    click(*view->canvas);
    EXPECT_EQ(s_clicks, 2);
    EXPECT_NE(heard().find("b mousedown"), std::string::npos);
    // The window stays covered as long as something else floats there.
    floating* const second = make();
    for (floating* const each : {x, second})
        object_method(view, "addclickscreen"_sym, each);
    // One object is left, so a single click adds just one to the count, from 2 to 3, and still
    // doesn't reach the box.
    object_method(view, "removeclickscreen"_sym, x);
    ::click(*view->canvas, {20, 20}); // elsewhere: a double click would be one with the last
    EXPECT_EQ(s_clicks, 3);
    EXPECT_EQ(heard().find("mousedown"), std::string::npos);
    object_method(view, "removeclickscreen"_sym, second);
    object_free(second);
    object_free(x);
}

TEST_F(ClickScreens, LeaveOpenWhatTheFirstHalfOfADoubleClickHasOpened) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    const juce::Point<int> place = view->canvas->getLocalBounds().getCentre();
    const int button = juce::ModifierKeys::leftButtonModifier;
    ::click(*view->canvas, place);
    // The object appears between the two halves of a double click, as if the first half had opened
    // it.
    object_method(view, "addclickscreen"_sym, x);
    // Presses the button and lets it go at the same place, which completes the double click. That
    // must not count as a click beside the object, but the separate click after it must.
    for (const int each : {button, 0})
        send_mouse(*view->canvas, place, each, 20);
    handle_messages(100);
    EXPECT_EQ(s_clicks, 0);
    ::click(*view->canvas, place);
    EXPECT_EQ(s_clicks, 1);
    object_method(view, "removeclickscreen"_sym, x);
    object_free(x);
}

TEST_F(ClickScreens, LeaveToolbarsAndOtherWindowsTheirClicks) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    _patcherview* const other = open();
    ASSERT_TRUE(wait_until([&] { return other->canvas->isShowing(); }));
    object_method(view, "addclickscreen"_sym, x);
    heard();
    // The click is reported and also works in the other window, whose box "b" hears it.
    click(*other->canvas);
    EXPECT_TRUE(wait_until([] { return s_clicks == 1; }));
    EXPECT_NE(heard().find("b mousedown"), std::string::npos);
    PatcherToolbarItemComponent* const lock = view->frame->getToolbarItemForCommand("lock"_sym);
    ASSERT_NE(lock, nullptr);
    const bool locked = view->locked;
    // Both windows open at the same place, so the first is covered until it is brought to the
    // front.
    object_method(view->holder, "bringtofront"_sym);
    click(*lock);
    EXPECT_TRUE(wait_until([] { return s_clicks == 2; }));
    EXPECT_NE(view->locked, locked);
    // What floats over all windows is no such place.
    object_attr_setchar(other->holder, "floating"_sym, 1);
    handle_messages(100);
    click(*other->canvas);
    handle_messages(200);
    EXPECT_EQ(s_clicks, 2);
    object_method(view, "removeclickscreen"_sym, x);
    object_free(x);
}

TEST_F(ClickScreens, BearThatAllGoesAtTheClick) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    // Takes off and frees the object and closes its window, all while the click is still being
    // handled. Neither the object nor the view may be used afterwards.
    std::function<void()> close = [&] {
        object_method(view, "removeclickscreen"_sym, x);
        object_free(x);
        object_method(view, "wclose"_sym);
    };
    x->react = &close;
    object_method(view, "addclickscreen"_sym, x);
    click(*view->canvas);
    EXPECT_EQ(s_clicks, 1);
    EXPECT_EQ(s_freed, 1);
}

TEST_F(ClickScreens, LeaveThePanelRoomForWhatIsDraggedOutOfIt) {
    if (!runs_on_display())
        return;
    // These are static because the function put into panel_beside is a plain pointer and can't
    // capture anything.
    static floating* s_panel;
    static void* s_view;
    s_panel = x;
    s_view = open();
    const auto before = panel_beside;
    // Answers for this view only, and with null once the panel is freed, so that nobody gets a
    // pointer to freed memory.
    panel_beside = [](void* view) {
        return view == s_view && !s_freed ? (object*)s_panel : nullptr;
    };
    auto* const view = (_patcherview*)s_view;
    for (int times = 0; times < 2; ++times) // as when it is unlocked meanwhile
        object_method(view, "dragactive"_sym, 1L);
    EXPECT_TRUE(has_dropring(*view->canvas));
    EXPECT_GT(s_shrunk, 0);
    // One call ends the drag although two have begun it, so the calls are not counted.
    object_method(view, "dragactive"_sym, 0L);
    EXPECT_FALSE(has_dropring(*view->canvas));
    EXPECT_EQ(s_freed, 0);
    // Hiding frees the panel, so this test must not free the object itself.
    patcherview_hideslideouts(view);
    EXPECT_EQ(s_freed, 1);
    panel_beside = before;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
