/*
 * Checks which box a point falls on and which of several listed boxes lies nearest to a point. The
 * tests lay out overlapping rectangles from JSON and go through a table of points, comparing what
 * comes back through the pointers. Hits are asked for through a view, because the same point gives
 * another kind of hit once the view is unlocked.
 */
#include "tests/patcher/support/patcher.h"
#include "zub/atom.h"
#include "zub/attr.h"

using HitTest = PatcherTest;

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
    new_box(p, R"({"id": "top", "patching_rect": [0, 0, 50, 50]})");
    new_box(p, R"({"id": "passive", "patching_rect": [0, 0, 80, 50], "ignoreclick": 1})");
    new_box(p, R"({"id": "below", "patching_rect": [20, 20, 50, 50]})");
    void* view = show(p);
    object_attr_setchar(view, gensym("locked"), 1);
    // A right edge lies outside its box: x 50 misses "top", which spans 0 to 50, and falls through
    // to "below". At (75, 10) there is just "passive", which ignores clicks, so nothing is hit.
    const struct {
        double x, y;
        const char* hit;
    } cases[] = {
        {30, 30, "top 1 0"}, {50, 30, "below 1 0"}, {60, 60, "below 1 0"},
        {75, 10, "nothing"}, {500, 500, "nothing"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.x);
        EXPECT_EQ(hit(p, view, c.x, c.y), c.hit);
    }
    object_attr_setchar(view, gensym("locked"), 0);
    EXPECT_EQ(hit(p, view, 9, 1), "top 2 0"); // its inlet
    EXPECT_EQ(hit(p, view, 40, 30), "top 7 0");
}

TEST_F(HitTest, FindsTheNearestBox) {
    _jpatcher* p = new_patcher();
    atom boxes[3];
    atom_setobj(boxes, new_box(p, R"({"id": "right", "patching_rect": [100, 0, 50, 50]})"));
    atom_setobj(boxes + 1, new_box(p, R"({"id": "left", "patching_rect": [0, 0, 50, 50]})"));
    atom_setobj(boxes + 2, new_box(p, R"({"id": "under", "patching_rect": [0, 0, 60, 50]})"));
    // x 10 lies in both "left" and "under", and the one listed first wins. Between boxes the
    // nearer edge counts: 79 is 19 from "under" and 21 from "right", while at 81 it is the other
    // way round.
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
