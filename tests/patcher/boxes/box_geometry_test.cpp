/*
 * Tests how a box's rectangles are set, announced, hit-tested and divided among its ports,
 * comparing exact numbers. Tests build a patcher, add a box from a JSON snippet and, where a view
 * matters, call show() first, because the size limits apply only to a shown patcher. Changes go in
 * through the jbox_ calls, the attribute setters or direct field writes, and are read back from
 * the box's fields or from notified(). That call returns the messages gathered since the last one
 * and empties the list, so tests call it once after setup to discard the noise.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "tests/patcher/support/patcher.h"
#include "zub/atom.h"
#include "zub/inlet.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"

#include <cmath>
#include <ostream>

// Exact comparison, without tolerance: a rectangle holding a NaN never equals anything, itself
// included.
static bool operator==(const _rect& a, const _rect& b) {
    return a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
}

static std::ostream& operator<<(std::ostream& to, const _rect& r) {
    return to << r.x << ' ' << r.y << ' ' << r.width << ' ' << r.height;
}

using BoxGeometry = PatcherTest;

TEST_F(BoxGeometry, SizesHaveLimitsButMovesHaveNone) {
    _jpatcher* p = new_patcher();
    _jbox* hidden = new_box(p, R"({"patching_rect": [0, 0, 5, 5]})");
    EXPECT_EQ(hidden->patching_rect, (_rect{0, 0, 5, 5})); // nothing shows the patcher yet
    show(p);
    _jbox* b = new_box(p, R"({"patching_rect": [0, 0, 50, 5]})");
    EXPECT_EQ(b->patching_rect, (_rect{0, 0, 50, 10}));

    b->patching_rect.height = 5; // as an older version left it
    // Same size as stored, so this counts as a move and the height of 5 survives, though it is
    // below the minimum of 10.
    jbox_setrect(b, "patching_rect"_sym, 7, 8, 50, 5);
    EXPECT_EQ(b->patching_rect, (_rect{7, 8, 50, 5}));
    // Changing the width alone brings the limits back for both sides: height 5 becomes 10.
    jbox_setrect(b, "patching_rect"_sym, 7, 8, 51, 5);
    EXPECT_EQ(b->patching_rect, (_rect{7, 8, 51, 10}));
    // One NaN rejects the whole call; the valid 7, 20 and 20 are not applied either.
    jbox_setrect(b, "patching_rect"_sym, 7, NAN, 20, 20);
    EXPECT_EQ(b->patching_rect, (_rect{7, 8, 51, 10}));
}

TEST_F(BoxGeometry, AnnouncesAChangeOnce) {
    _jpatcher* p = new_patcher();
    show(p);
    _jbox* b = new_box(p, R"({"id": "obj-1", "patching_rect": [0, 0, 50, 50]})");
    notified();
    // The second pass sets identical values and must add no second message.
    for (int i = 0; i < 2; ++i)
        jbox_setrect(b, "patching_rect"_sym, 1, 2, 30, 40);
    EXPECT_EQ(notified(), "box patching_rect obj-1");
    // Through jbox_setrect the name "rect" announces nothing, unlike "patching_rect".
    jbox_setrect(b, "rect"_sym, 5, 5, 5, 5);
    EXPECT_EQ(notified(), "");
}

TEST_F(BoxGeometry, JoinsThePresentationWhereItIs) {
    _jpatcher* p = new_patcher();
    show(p);
    _jbox* b = new_box(p, R"({"id": "obj-1", "patching_rect": [1, 2, 30, 40]})");
    notified();
    // Joining copies the patching rectangle, and the rectangle is announced before the flag.
    jbox_setpresentation(b, 1);
    EXPECT_EQ(b->presentation_rect, (_rect{1, 2, 30, 40}));
    EXPECT_EQ(notified(), "box presentation_rect obj-1\nbox presentation obj-1");
    jbox_setrect(b, "presentation_rect"_sym, 5, 6, 70, 80);
    // Leaving zeroes the presentation rectangle, so 5, 6, 70, 80 is not kept.
    jbox_setpresentation(b, 0);
    EXPECT_EQ(b->presentation_rect, _rect{});
}

TEST_F(BoxGeometry, AttributesReachOneRectangleOrBoth) {
    _jpatcher* p = new_patcher();
    show(p);
    _jbox* b = new_box(p);
    // Unprefixed names write both rectangles, prefixed ones only their own. A short list for a
    // rect changes just the leading fields ({5} sets x alone), surplus values are ignored, but a
    // size given one value fails with -1 and changes nothing.
    const struct {
        const char* attribute;
        std::vector<double> values;
        long result;
        _rect patching, presentation;
    } cases[] = {
        {"rect", {1, 2, 30, 40}, 0, {1, 2, 30, 40}, {1, 2, 30, 40}},
        {"patching_rect", {5}, 0, {5, 20, 50, 50}, {60, 70, 80, 90}},
        {"position", {1, 2, 3}, 0, {1, 2, 50, 50}, {1, 2, 80, 90}},
        {"presentation_position", {1, 2}, 0, {10, 20, 50, 50}, {1, 2, 80, 90}},
        {"size", {30, 40}, 0, {10, 20, 30, 40}, {60, 70, 30, 40}},
        {"patching_size", {30, 40}, 0, {10, 20, 30, 40}, {60, 70, 80, 90}},
        {"presentation_size", {30}, -1, {10, 20, 50, 50}, {60, 70, 80, 90}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.attribute);
        // Reset for every case, since the previous one has altered the same box.
        b->presentation = 1;
        b->patching_rect = {10, 20, 50, 50};
        b->presentation_rect = {60, 70, 80, 90};
        EXPECT_EQ(object_attr_setdouble_array(b, gensym(c.attribute), (long)c.values.size(),
                                              c.values.data()),
                  c.result);
        EXPECT_EQ(b->patching_rect, c.patching);
        EXPECT_EQ(b->presentation_rect, c.presentation);
    }
}

TEST_F(BoxGeometry, TellsWhatIsUnderAPoint) {
    _jpatcher* p = new_patcher();
    void* view = show(p);
    // Ports and the box body are reported only while the view is unlocked; the end of this test
    // covers the locked answer.
    object_attr_setchar(view, "locked"_sym, 0);
    _jbox* b = new_box(p, R"({"patching_rect": [100, 100, 100, 50]})");
    // The box spans x 100 to 200 and y 100 to 150. Ports reach a little beyond its top and bottom
    // edges, so y 96 and 152 still hit, while x 202 misses. HITTEST_SWAPPRIORITY narrows that
    // margin: 150.5 hits the outlet but 152 does not. The index is -1 unless a port is hit.
    const struct {
        double x, y;
        int32_t result;
        int64_t index;
        long flags = 0;
    } cases[] = {
        {150, 125, HIT_BOX, -1},
        {110, 100, HIT_INLET, 0},
        {110, 96, HIT_INLET, 0},
        {110, 96, HIT_NOTHING, -1, HITTEST_SWAPPRIORITY}, // cords come first there
        {108, 150, HIT_OUTLET, 0},
        {190, 152, HIT_OUTLET, 1},
        {190, 150.5, HIT_OUTLET, 1, HITTEST_SWAPPRIORITY},
        {190, 152, HIT_NOTHING, -1, HITTEST_SWAPPRIORITY},
        {150, 148, HIT_BOX, -1},
        {202, 125, HIT_NOTHING, -1},
        {10, 10, HIT_NOTHING, -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(std::pair(c.x, c.y)));
        int32_t result = -1;
        int64_t index = -1;
        jbox_hittest(b, view, c.flags, &result, &index, c.x, c.y);
        EXPECT_EQ(result, c.result);
        EXPECT_EQ(index, c.index);
    }
    object_attr_setchar(view, "locked"_sym, 1);
    int32_t result = -1;
    // The same point gave HIT_INLET when unlocked. A null index pointer is accepted.
    jbox_hittest(b, view, 0, &result, nullptr, 110, 100);
    EXPECT_EQ(result, HIT_CONTENTS);
}

TEST_F(BoxGeometry, PlacesPorts) {
    _jpatcher* p = new_patcher();
    _jbox* b = new_box(p);
    const struct {
        double width;
        int inlets;
        // Expected x offsets from the box's left edge. At width 100 the ports are 7 wide with 6
        // free at each end, so the last starts at 100 - 6 - 7 = 87 and the middle one at 46.5.
        // Eight ports in width 40 shrink to 4 and sit edge to edge.
        std::vector<double> left;
        double portwidth; // of the last one
    } cases[] = {
        {100, 1, {6}, 7},
        {100, 3, {6, 46.5, 87}, 7},
        {15, 1, {6}, 6},
        {10, 1, {1}, 6},
        {40, 8, {4, 8, 12, 16, 20, 24, 28, 32}, 4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(std::pair(c.width, c.inlets)));
        // The box is reused, so inlets are added or removed until the count fits the case, as in
        // going from three back to one.
        while (jbox_numinlets(b) < c.inlets)
            inlet_new(b, nullptr);
        while (jbox_numinlets(b) > c.inlets)
            inlet_delete(b->header.inlets);
        b->patching_rect.width = c.width;
        _rect port = {};
        for (long i = 0; i < c.inlets; ++i) {
            ASSERT_EQ(jbox_ioplacement(b, nullptr, i, &port, nullptr, 0), 0);
            EXPECT_DOUBLE_EQ(port.x, c.left[i]) << i;
        }
        EXPECT_DOUBLE_EQ(port.width, c.portwidth);
        const _rect last = port;
        // Valid indexes end at inlets - 1; one past that returns -1 and leaves the output
        // rectangle as it was.
        EXPECT_EQ(jbox_ioplacement(b, nullptr, c.inlets, &port, nullptr, 0), -1);
        EXPECT_EQ(port, last);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
