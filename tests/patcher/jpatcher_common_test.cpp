/*
 * Checks the plain functions by which other code reads and changes patchers, boxes and views, down
 * to what they answer for null or for an object of another kind. The tests build what they need
 * through the fixture. Where a function reports to the log, posted() returns the text and empties
 * it, so a call before the step that matters clears away older messages.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "tests/patcher/support/patcher.h"
#include "zub/attr.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/patcherview.h"

using Accessors = PatcherTest;

TEST_F(Accessors, AnswerForNullAndForeignObjects) {
    void* other = new_receiver();
    for (void* x : {(void*)nullptr, other}) {
        // Filled with values beforehand, because a getter that fails has to leave the caller's
        // rectangle alone: the width is still 3 after both calls.
        _rect rect{1, 2, 3, 4};
        EXPECT_EQ(jpatcher_is_patcher(x), 0);
        EXPECT_EQ(jpatcher_get_count(x), 0);
        EXPECT_EQ(jpatcher_get_title(x), nullptr);
        EXPECT_NE(jpatcher_get_rect(x, &rect), 0);
        EXPECT_NE(jpatcher_set_title(x, "t"_sym), 0);
        EXPECT_NE(jbox_get_patching_rect(x, &rect), 0);
        EXPECT_EQ(rect.width, 3);
        EXPECT_EQ(patcherview_get_visible(x), 0);
    }
    object_free(other);
    posted();
}

TEST_F(Accessors, ReadAndWriteBoxesByView) {
    _jpatcher* p = new_patcher();
    _jbox* box = new_box(
        p,
        R"({"patching_rect": [1, 2, 30, 40], "presentation": 1, "presentation_rect": [5, 6, 70, 80]})");
    void* view = show(p);
    _rect rect;
    // The view decides which rectangle is meant: the patching one, 30 wide, until the view is
    // switched to presentation, then the one that is 70 wide.
    jbox_get_rect_for_view(box, view, &rect);
    EXPECT_EQ(rect.width, 30);
    patcherview_set_presentation(view, 1);
    jbox_get_rect_for_view(box, view, &rect);
    EXPECT_EQ(rect.width, 70);
    // Setting the position without a view moves the box in both rectangles.
    const _pt place{9, 9};
    EXPECT_EQ(jbox_set_position(box, &place), 0);
    EXPECT_EQ(box->patching_rect.x, 9);
    EXPECT_EQ(box->presentation_rect.x, 9);
    object_free(view);
}

TEST_F(Accessors, CopyTextsOfBoxes) {
    _jbox* box = new_box(new_patcher());
    EXPECT_STREQ(jbox_get_hintstring(box), "");
    jbox_set_hintstring(box, "one");
    // The new text lies inside the old one, so the setter must copy it before it lets go of what
    // it has stored.
    jbox_set_hintstring(box, jbox_get_hintstring(box) + 1); // a part of itself
    EXPECT_STREQ(jbox_get_hintstring(box), "ne");
    jbox_set_annotation(box, "two");
    jbox_set_annotation(box, nullptr);
    EXPECT_STREQ(jbox_get_annotation(box), "");
}

TEST_F(Accessors, FindTheOldPalette) {
    boxcolor_init();
    _jrgba color, white{1, 1, 1, 1};
    // Valid indexes run from 1 to 16; those outside give white.
    for (long index : {0, 17, -3}) {
        set_jrgba_from_boxcolor_index(index, &color);
        EXPECT_EQ(jrgba_compare(&color, &white), 1);
    }
    // The way back counts from 0: the colour of index 1 is found as 0, that of 16 as 15.
    for (long index = 1; index <= 16; ++index) {
        set_jrgba_from_boxcolor_index(index, &color);
        EXPECT_EQ(get_boxcolor_index_from_jrgba(&color), index - 1);
    }
    color.green = -4;
    EXPECT_EQ(get_boxcolor_index_from_jrgba(&color), -1);
}

TEST_F(Accessors, KnowTheBoxOfAPatcherThatIsStillBeingMade) {
    _jpatcher* p = new_patcher();
    _jbox* box = new_box(p);
    _jpatcher* inner = new_patcher();
    EXPECT_EQ(jpatcher_get_box_loadsafe(inner), nullptr);
    // One binding isn't enough. The box is known once the patcher around it is set as well.
    inner->savedboxbinding = box;
    EXPECT_EQ(jpatcher_get_box_loadsafe(inner), nullptr);
    inner->savedpatcherbinding = p;
    EXPECT_EQ(jpatcher_get_box_loadsafe(inner), box);
    inner->savedpatcherbinding = inner->savedboxbinding = nullptr;
}

TEST_F(Accessors, SayWhichHelpIsMissing) {
    classname_openhelp("nosuchobject");
    EXPECT_EQ(posted(), "no help file found for nosuchobject");
    // A placeholder for a missing class asks for help by the name it stands for, not by its own
    // class.
    object* const placeholder =
        &jpatcher_makejuibogus(new_patcher(), "missingbox"_sym, nullptr)->header;
    posted();
    object_openhelp(placeholder);
    EXPECT_EQ(posted(), "no help file found for missingbox");
    // Where the counter stands depends on what ran before, so just the step of one is checked.
    const int64_t first = jpatcher_inc_zubsendcontext();
    EXPECT_EQ(jpatcher_inc_zubsendcontext(), first + 1);
    EXPECT_STREQ(systemfontname(), "\"Lato Regular\"");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
