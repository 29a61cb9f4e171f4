/*
 * Checks which box a point in a patcher view resolves to, locked and unlocked, in patching and
 * presentation mode. The hit tests go through hit(), which flattens the answer of jpatcher_hittest
 * into one string, so that a table or a model can be compared with it. One test makes thousands of
 * random edits and compares each answer with a plain walk over the box list, which would expose a
 * lookup that did not follow an edit. The last test asks for the nearest of a given set of boxes
 * instead, without a view.
 */
#include "patcher/patcher.h"
#include "tests/patcher/support/patcher.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/object.h"

#include <random>

using HitTest = PatcherTest;

// Gives "id kind port", with kind and port as the call left them, or "nothing" when no box came
// back. The return value has to be 0 in both cases, so a miss is not an error.
static std::string hit(_jpatcher* p, void* view, double x, double y) {
    int32_t kind = 0;
    _jbox* box = nullptr;
    int64_t port = 0;
    EXPECT_EQ(jpatcher_hittest(p, view, &kind, &box, &port, x, y), 0);
    return box ? box->id->name + std::string(" ") + std::to_string(kind) + " " +
                     std::to_string(port)
               : "nothing";
}

TEST_F(HitTest, FindsTheUpperBoxThatTakesTheClick) {
    _jpatcher* p = new_patcher();
    // Boxes made earlier lie above later ones, so "top" wins at (30, 30), where all three overlap.
    new_box(p, R"({"id": "top", "patching_rect": [0, 0, 50, 50]})");
    new_box(p, R"({"id": "passive", "patching_rect": [0, 0, 80, 50], "ignoreclick": 1})");
    new_box(p, R"({"id": "below", "patching_rect": [20, 20, 50, 50]})");
    void* view = show(p);
    object_attr_setchar(view, gensym("locked"), 1);
    const struct {
        double x, y;
        // The right edge is outside: "top" spans 0 to 50, so x = 50 falls to "below", which spans
        // 20 to 70. At (75, 10) there is only "passive", and it ignores clicks.
        const char* hit;
    } cases[] = {
        {30, 30, "top 1 0"}, {50, 30, "below 1 0"}, {60, 60, "below 1 0"},
        {75, 10, "nothing"}, {500, 500, "nothing"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.x);
        EXPECT_EQ(hit(p, view, c.x, c.y), c.hit);
    }
    // Unlocked, the same boxes answer with other kinds: 2 over the inlet and 7 in the body, where
    // a locked view gave 1.
    object_attr_setchar(view, gensym("locked"), 0);
    EXPECT_EQ(hit(p, view, 9, 1), "top 2 0"); // its inlet
    EXPECT_EQ(hit(p, view, 40, 30), "top 7 0");
}

// Takes clicks in its upper half only.
static void make_halfbox_class() {
    // Static, so that the class is registered once, and so that the lambdas can use it without a
    // capture and still become plain function pointers.
    static zubclass* c;
    if (c)
        return;
    const auto make = +[](symbol*, long count, atom* atoms) -> void* {
        auto* x = (_jbox*)object_alloc(c);
        if (jbox_new(x, 0, count, atoms)) {
            object_free(x);
            return nullptr;
        }
        jbox_ready(x);
        return x;
    };
    // For a box 50 high the limit is 25: y = 10 is taken, y = 40 passes to whatever lies below.
    const auto hittest =
        +[](_jbox* x, void*, double, double y) -> long { return y < x->patching_rect.height / 2; };
    c = class_new("halftestbox", (method)make, (method)jbox_free, sizeof(_jbox), nullptr,
                  ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    class_addmethod(c, (method)hittest, "hittest", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
}

TEST_F(HitTest, PassesOverBoxesThatCannotBeClicked) {
    make_halfbox_class();
    _jpatcher* p = new_patcher();
    const char* const covering = R"({"id": "half", "patching_rect": [0, 0, 50, 50]})";
    new_box(p, covering, "halftestbox");
    _jbox* low = new_box(p, R"({"id": "low", "patching_rect": [0, 0, 50, 50]})");
    void* view = show(p);
    object_attr_setchar(view, gensym("locked"), 1);
    EXPECT_EQ(hit(p, view, 20, 10), "half 1 0");
    EXPECT_EQ(hit(p, view, 20, 40), "low 1 0");
    // Being in the background does not stop clicks by itself. Only together with bglocked does the
    // box drop out, as the next checks show.
    jbox_set_background(low, 1);
    EXPECT_EQ(hit(p, view, 20, 40), "low 1 0");
    p->bglocked = 1;
    EXPECT_EQ(hit(p, view, 20, 40), "nothing");
    p->bglocked = 0;
    jbox_set_hidden(low, 1);
    EXPECT_EQ(hit(p, view, 20, 40), "nothing");
    jbox_set_hidden(low, 0);
    // In presentation mode "half" is gone, as it was never added to it, and "low" answers at its
    // presentation rectangle, not at its patching one.
    const _rect place{200, 200, 50, 50};
    jbox_setpresentation(low, 1);
    jbox_set_presentation_rect(low, &place);
    object_attr_setchar(view, gensym("presentation"), 1);
    EXPECT_EQ(hit(p, view, 20, 10), "nothing");
    EXPECT_EQ(hit(p, view, 220, 210), "low 1 0");
}

// The model for the random test: the tail of the list is uppermost, so the first match going
// backwards wins. In presentation mode a box counts only if it takes part, and by its other
// rectangle. The fixed " 1 0" holds because the view there is locked.
static std::string uppermost_at(_jpatcher* p, bool presentation, _pt point) {
    for (const linklistelem* e = p->boxes->tail; e; e = e->prev) {
        auto* const box = (_jbox*)e->thing;
        if (jgraphics_ptinrect(point, presentation ? box->presentation_rect : box->patching_rect) &&
            (box->presentation || !presentation))
            return box->id->name + std::string(" 1 0");
    }
    return "nothing";
}

TEST_F(HitTest, FindsBoxesWhereverTheyWent) {
    _jpatcher* p = new_patcher();
    void* view = show(p);
    object_attr_setchar(view, gensym("locked"), 1);
    // A fixed seed, so that a failing step number can be reached again.
    std::mt19937 random(7);
    const auto any = [&](int below) { return (int)(random() % (unsigned)below); };
    const auto some_place = [&] { return _rect{any(900) + 0., any(900) + 0., 40, 40}; };
    for (int i = 0; i < 3000; ++i) {
        SCOPED_TRACE(i);
        const long count = linklist_getsize(p->boxes);
        _jbox* const box = count ? jpatcher_getnthobject(p, any((int)count)) : nullptr;
        const int edit = any(10);
        const _rect place = some_place();
        // An edit that does not apply falls through to a plain move: 1 with 150 boxes or fewer, or
        // 4 on a box outside the presentation. Deleting only above 150 lets the patcher fill up
        // first.
        if (!box || edit == 0)
            jbox_set_patching_rect(new_box(p, "{}"), &place);
        else if (edit == 1 && count > 150)
            object_free(box);
        else if (edit == 2)
            jbox_bringtofront(box);
        else if (edit == 3)
            jbox_setpresentation(box, !box->presentation);
        else if (edit == 4 && box->presentation)
            jbox_set_presentation_rect(box, &place);
        else
            jbox_set_patching_rect(box, &place);
        // Changes every 500 steps: 0 to 499 in patching mode, 500 to 999 in presentation, and so
        // on.
        const bool presentation = i / 500 % 2;
        object_attr_setchar(view, gensym("presentation"), presentation);
        // Places are whole numbers, so the added half keeps the point off their edges.
        const _pt point{any(900) + 0.5, any(900) + 0.5};
        ASSERT_EQ(hit(p, view, point.x, point.y), uppermost_at(p, presentation, point));
    }
}

TEST_F(HitTest, FindsTheNearestBox) {
    _jpatcher* p = new_patcher();
    atom boxes[3];
    atom_setobj(boxes, new_box(p, R"({"id": "right", "patching_rect": [100, 0, 50, 50]})"));
    atom_setobj(boxes + 1, new_box(p, R"({"id": "left", "patching_rect": [0, 0, 50, 50]})"));
    atom_setobj(boxes + 2, new_box(p, R"({"id": "under", "patching_rect": [0, 0, 60, 50]})"));
    // Distance counts to the edge. At x = 79 "under" ends 19 away and "right" starts 21 away; at
    // 81 it is the reverse. At 10 both "left" and "under" contain the point, and the one earlier
    // in the array wins.
    const struct {
        double x;
        const char* id;
    } cases[] = {{10, "left"}, {55, "under"}, {79, "under"}, {81, "right"}, {150, "right"}};
    for (const auto& c : cases) {
        _jbox* nearest = nullptr;
        jpatcher_nearestbox(p, nullptr, 3, boxes, &nearest, c.x, 10);
        ASSERT_NE(nearest, nullptr);
        EXPECT_STREQ(nearest->id->name, c.id) << c.x;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
