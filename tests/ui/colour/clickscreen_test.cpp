/*
 * Checks that a clickscreen box passes presses and releases on to the object in its listener
 * attribute, and copes when that object goes away. The listener's two methods write into s_told
 * the event, the id of the area and the x within it, and the click helper returns that text and
 * empties it. Three areas lie side by side, the third without a listener at first, and listeners
 * are then set, exchanged and freed between clicks.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/view/support/view.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/typedmess.h"

static std::string s_told;

// x counts from the left edge of the area: a click at 15 on the area that starts at 10 is told as
// 5.
static void tell(const char* what, const _jbox* area, _pt point) {
    s_told += std::string(s_told.empty() ? "" : ", ") + what + " " + area->id->name + " " +
              std::to_string((int)point.x);
}

static void down(void*, const _jbox* area, void*, _pt point, long) {
    tell("down", area, point);
}

static void up(void*, const _jbox* area, void*, _pt point, long) {
    tell("up", area, point);
}

using ClickScreen = ViewTest;

TEST_F(ClickScreen, TellsItsListenerWhichAreaWasHit) {
    struct listener {
        object header;
        void* obex;
    };
    zubclass* const c = class_new("clicklistener", nullptr, nullptr, sizeof(listener), nullptr, 0);
    class_obexoffset_set(c, offsetof(listener, obex));
    class_addmethod(c, (method)down, "clickscreen_mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)up, "clickscreen_mouseup", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    void* const x = object_alloc(c);

    _jpatcher* const patcher = new_patcher();
    const std::pair<const char*, const char*> areas[] = {
        {"a", R"({"id": "a", "patching_rect": [10, 10, 40, 20]})"},
        {"b", R"({"id": "b", "patching_rect": [60, 10, 40, 20]})"},
        {"c", R"({"id": "c", "patching_rect": [110, 10, 40, 20]})"}};
    for (const auto& [id, json] : areas) {
        _jbox* const area = new_box(patcher, "clickscreen", json);
        if (*id != 'c') // nobody listens to that one
            object_attr_setobj(area, "listener"_sym, x);
    }
    _patcherview* const view = show(patcher);
    const auto click = [view](double at) {
        press(view, at, 15);
        release(view, at, 15);
        return std::exchange(s_told, {});
    };
    EXPECT_EQ(click(15), "down a 5, up a 5");
    EXPECT_EQ(click(70), "down b 10, up b 10");
    EXPECT_EQ(click(120), "");
    void* const other = object_alloc(c);
    // The first object of the patcher is c, the box made last.
    object_attr_setobj((void*)jpatcher_get_firstobject(patcher), "listener"_sym, other);
    EXPECT_EQ(click(120), "down c 10, up c 10");
    object_attr_setobj((void*)jpatcher_get_firstobject(patcher), "listener"_sym, x);
    object_free(other); // which nobody listens to any more
    // The sender is the view, not the listener, so this notice of a freed object must leave the
    // listener in place.
    object_method((void*)jpatcher_get_firstobject(patcher), "notify"_sym, ps_, "free"_sym, view,
                  nullptr); // nor does that matter
    EXPECT_EQ(click(120), "down c 10, up c 10");
    // The boxes still have x as their listener here, so they must let go of it by themselves.
    object_free(x);
    EXPECT_EQ(click(15), "");
    EXPECT_EQ(posted(), "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
