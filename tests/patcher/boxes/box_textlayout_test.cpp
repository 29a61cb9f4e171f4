/*
 * Checks how a box with a text field gets its size from its text. In a shown patcher the layout
 * decides the height and, with fixwidth on, the width as well; in one that is not shown the stored
 * rectangle is kept until the patcher prepares its boxes. A slow search in steps of 2 serves as
 * the model for jbox_reline, which must reach the very same widths.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "tests/patcher/support/patcher.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/object_attr.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace {

zubclass* s_class;

// The box is its own first inlet target, and jbox_ready comes last. An error from jbox_new frees
// the object and gives null.
void* note_new(symbol*, long count, atom* atoms) {
    auto* box = (_jbox*)object_alloc(s_class);
    if (jbox_new(box, boxflag_textfield, count, atoms)) {
        object_free(box);
        return nullptr;
    }
    box->firstin = &box->header;
    jbox_ready(box);
    return box;
}

class BoxText : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        // A static initializer runs once per process, so the class is registered a single time
        // however many tests use the fixture.
        static const bool made = [] {
            s_class = class_new("notetestbox", (method)note_new, (method)jbox_free, sizeof(_jbox),
                                nullptr, ATYPE_GIMME, 0);
            s_class->flags |= CLASS_FLAG_NEWDICTIONARY;
            jbox_initclass(s_class, boxflag_textfield | boxflag_fixwidth);
            return !class_register("box"_sym, s_class);
        }();
        (void)made;
        p = new_patcher(R"({"fileversion": 1})");
    }

    _jbox* note(const char* json) { return new_box(p, json, "notetestbox"); }

    _jpatcher* p;
};

// Counts the lines at the size that the box has now, so it must be called after the change that is
// to be measured.
long lines_of(_jbox* b) {
    return jbox_layouttext(b, b->patching_rect.width, b->patching_rect.height).lines;
}

} // namespace

#define SENTENCE "where the notes of a long patcher go when nobody plays them any more"

TEST_F(BoxText, DecidesTheHeight) {
    show(p);
    _jbox* b = note(R"({"text": ")" SENTENCE R"(", "patching_rect": [0, 0, 150, 500]})");
    const double high = b->patching_rect.height;
    EXPECT_GT(lines_of(b), 1);
    // The stored height of 500 is replaced, and the height passed to the layout has no influence:
    // 20 gives the same result.
    EXPECT_EQ(high, jbox_layouttext(b, 150, 20).height);
    jbox_setrect(b, "patching_rect"_sym, 0, 0, 1, 1); // room for one character is left
    // The width is raised to the smallest that the layout allows, and the many short lines then
    // make the box taller.
    EXPECT_EQ(b->patching_rect.width, jbox_layouttext(b, 1, 1).minwidth);
    EXPECT_GT(b->patching_rect.height, high);
}

TEST_F(BoxText, FitsItsWidth) {
    show(p);
    _jbox* b = note(R"({"text": "short", "patching_rect": [0, 0, 300, 22], "fixwidth": 1})");
    EXPECT_LT(b->patching_rect.width, 60);
    EXPECT_EQ(lines_of(b), 1);
}

// The width that taking steps of 2 reaches.
static double stepwise(_jbox* b, long wanted) {
    const _rect r = b->patching_rect;
    const textlayoutinfo now = jbox_layouttext(b, r.width, r.height);
    if (now.lines > 30 || now.lines == wanted || !now.lines)
        return std::max(r.width, now.width);
    double width = std::max(now.minwidth, r.width);
    const double start = width, step = now.lines > wanted ? 2 : -2;
    // The step comes before the limits are checked, so the last width tried can lie just outside
    // them.
    do {
        width += step;
        if (jbox_layouttext(b, width, r.height).lines == wanted)
            return width;
    } while (width <= 4800 && width >= now.minwidth);
    return start;
}

TEST_F(BoxText, TakesTheWantedNumberOfLines) {
    show(p);
    _jbox* b = note(R"({"text": ")" SENTENCE R"("})");
    std::mt19937 random(3);
    for (int i = 0; i < 60; ++i) {
        const double width = 40 + random() % 500;
        const long lines = 1 + random() % 9;
        SCOPED_TRACE(testing::Message() << width << " wide, " << lines << " lines");
        jbox_setrect(b, "patching_rect"_sym, 0, 0, width, 20);
        // The model must run first, because jbox_reline changes the width that it starts from.
        const double expected = stepwise(b, lines);
        jbox_reline(b, "patching_rect"_sym, lines);
        ASSERT_EQ(b->patching_rect.width, expected);
    }
}

TEST_F(BoxText, KeepsItsLinesInAnotherFont) {
    show(p);
    _jbox* b = note(R"({"text": ")" SENTENCE R"(", "patching_rect": [0, 0, 150, 20]})");
    const long lines = lines_of(b);
    // Each size starts from the width that the one before it left, so an error in one would carry
    // on to the next.
    for (double size : {24., 9., 40.}) {
        object_attr_setfloat(b, "fontsize"_sym, size);
        EXPECT_EQ(b->fontsize, size);
        EXPECT_EQ(lines_of(b), lines) << size;
    }
    object_attr_setfloat(b, "fontsize"_sym, 2);
    // Sizes below 4 are raised to 4.
    EXPECT_EQ(b->fontsize, 4);
}

TEST_F(BoxText, IsLaidOutOnceThePatcherShows) {
    _jbox* b = note(R"({"text": "short", "patching_rect": [0, 0, 300, 5], "fixwidth": 1})");
    EXPECT_EQ(b->patching_rect.width, 300);
    EXPECT_EQ(b->patching_rect.height, 5);
    jpatcher_update_boxes_before_vis(p);
    EXPECT_LT(b->patching_rect.width, 60);
    EXPECT_EQ(b->patching_rect.height, jbox_layouttext(b, b->patching_rect.width, 5).height);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
