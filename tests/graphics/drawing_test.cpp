// Paths, contexts and surfaces: what is drawn is looked up in the pixels.
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/folder.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/fill.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <random>
#include <string>
#include <vector>

extern "C" void mgraphics_initclass();

namespace {
using surface_ptr = std::unique_ptr<t_jsurface, decltype(&jgraphics_surface_destroy)>;
using context_ptr = std::unique_ptr<t_jgraphics, decltype(&jgraphics_destroy)>;
using path_ptr = std::unique_ptr<jgraphics_path, decltype(&jgraphics_path_destroy)>;

surface_ptr surface(long width = 20, long height = 20) {
    return {jgraphics_image_surface_create(SURFACE_ARGB, width, height), jgraphics_surface_destroy};
}

context_ptr context(t_jsurface* s = nullptr) {
    return {jgraphics_create(s), jgraphics_destroy};
}

_jrgba pixel(const surface_ptr& s, long x, long y) {
    _jrgba color;
    jgraphics_image_surface_get_pixel(s.get(), x, y, &color);
    return color;
}

bool inked(const surface_ptr& s, long x, long y) {
    return pixel(s, x, y).alpha > 0.5;
}

_rect extents(const context_ptr& g) {
    double x1, y1, x2, y2;
    jgraphics_fill_extents(g.get(), &x1, &y1, &x2, &y2);
    return {x1, y1, x2 - x1, y2 - y1};
}

void expect_rect(const _rect& r, double x, double y, double width, double height) {
    EXPECT_NEAR(r.x, x, 0.01);
    EXPECT_NEAR(r.y, y, 0.01);
    EXPECT_NEAR(r.width, width, 0.01);
    EXPECT_NEAR(r.height, height, 0.01);
}
} // namespace

using Paths = KernelTest;

TEST_F(Paths, AreBuiltWithoutATarget) {
    const context_ptr g = context();
    expect_rect(extents(g), 0, 0, 0, 0);
    jgraphics_line_to(g.get(), 5, 5); // begins there
    jgraphics_line_to(g.get(), 25, 5);
    jgraphics_line_to(g.get(), 25, 35);
    expect_rect(extents(g), 5, 5, 20, 30);

    const path_ptr path(jgraphics_copy_path(g.get()), jgraphics_path_destroy);
    double x, y;
    EXPECT_NEAR(jgraphics_path_getnearestpoint(path.get(), &x, &y, 30, 15), 30, 0.1);
    EXPECT_NEAR(x, 25, 0.1);
    EXPECT_NEAR(y, 15, 0.1);
    EXPECT_TRUE(jgraphics_path_intersectsline(path.get(), 10, 0, 10, 10, 0));
    EXPECT_FALSE(jgraphics_path_intersectsline(path.get(), 10, 10, 20, 20, 0));

    const path_ptr wide(jgraphics_path_createstroked(path.get(), 0, 0, 4), jgraphics_path_destroy);
    jgraphics_new_path(g.get());
    jgraphics_append_path(g.get(), wide.get());
    expect_rect(extents(g), 5, 3, 22, 32);
    jgraphics_fill_preserve(g.get()); // to nowhere
    expect_rect(extents(g), 5, 3, 22, 32);
    jgraphics_fill(g.get()); // uses it up
    expect_rect(extents(g), 0, 0, 0, 0);
}

TEST_F(Paths, KeepThePlaceWherePointsEnteredThem) {
    const context_ptr g = context();
    jgraphics_save(g.get());
    jgraphics_translate(g.get(), 100, 0);
    jgraphics_scale(g.get(), 2, 3);
    jgraphics_rectangle(g.get(), 0, 0, 10, 10);
    expect_rect(extents(g), 0, 0, 10, 10);
    jgraphics_restore(g.get());
    expect_rect(extents(g), 100, 0, 20, 30);
    jgraphics_restore(g.get()); // one too many
    expect_rect(extents(g), 100, 0, 20, 30);
}

TEST_F(Paths, RoundTheirCornersInTheirOwnUnits) {
    for (const double scale : {1.0, 2.0, 0.25}) {
        const context_ptr g = context();
        jgraphics_scale(g.get(), scale, scale);
        jgraphics_rectangle(g.get(), 0, 0, 20, 20);
        jgraphics_path_roundcorners(g.get(), 4);
        EXPECT_FALSE(jgraphics_in_fill(g.get(), 0.8, 0.8)) << scale;
        EXPECT_TRUE(jgraphics_in_fill(g.get(), 1.6, 1.6)) << scale;
    }
}

TEST_F(Paths, HoldTheShapesThatWereAdded) {
    const context_ptr g = context();
    const struct {
        void (*add)(t_jgraphics* g);
        _rect bounds;
    } cases[] = {
        {[](t_jgraphics* g) { jgraphics_ellipse(g, 1, 2, 10, 20); }, {1, 2, 10, 20}},
        {[](t_jgraphics* g) { jgraphics_rectangle_rounded(g, 1, 2, 10, 20, 6, 6); },
         {1, 2, 10, 20}},
        {[](t_jgraphics* g) { jgraphics_triangle(g, 0, 0, 10, 0, 5, 8); }, {0, 0, 10, 8}},
        // From the top to the right.
        {[](t_jgraphics* g) { jgraphics_arc(g, 0, 0, 10, 0, M_PI / 2); }, {0, -10, 10, 10}},
        {[](t_jgraphics* g) { jgraphics_bubble(g, 2, 0, 0, 40, 20, 4, 20, 30, 0.5, 8); },
         {0, 0, 40, 30}},
    };
    for (const auto& c : cases) {
        jgraphics_new_path(g.get());
        c.add(g.get());
        expect_rect(extents(g), c.bounds.x, c.bounds.y, c.bounds.width, c.bounds.height);
    }
}

// In steps from where it is, as plug-ins draw it.
TEST_F(Paths, TellTheirElements) {
    const context_ptr g = context();
    jgraphics_translate(g.get(), 100, 50);
    jgraphics_move_to(g.get(), 1, 2);
    jgraphics_rel_line_to(g.get(), 10, 4);
    jgraphics_rel_curve_to(g.get(), 0, 5, -5, 10, -10, 20);
    jgraphics_close_path(g.get());
    jgraphics_rel_move_to(g.get(), 3, -1);
    jgraphics_bubble(g.get(), 0, 0, 0, 20, 10, 3, 10, -5, 0.5, 4);
    const path_ptr path(jgraphics_copy_path(g.get()), jgraphics_path_destroy);
    jgraphics_pathelem* elements = nullptr;
    const long count = jgraphics_path_getpathelems(path.get(), &elements);
    std::string all;
    for (long i = 0; i < count; ++i) {
        all += "MLCZ"[elements[i].type];
        const long points[] = {1, 1, 3, 0};
        for (long p = 0; p < points[elements[i].type]; ++p) {
            const _pt& point = elements[i].points[p];
            all += (p ? " " : "") + std::to_string(std::lround(point.x)) + "," +
                   std::to_string(std::lround(point.y));
        }
    }
    sysmem_freeptr(elements);
    EXPECT_EQ(all, "M1,2L11,6C11,11 6,16 1,26ZM4,1"
                   "M3,0L8,0L10,-5L12,0L17,0C19,0 20,1 20,3L20,7C20,9 19,10 17,10"
                   "L3,10C1,10 0,9 0,7L0,3C0,1 1,0 3,0Z");
    EXPECT_TRUE(jgraphics_path_intersects_line(path.get(), 5, -4, 15, -4, 0));
    EXPECT_FALSE(jgraphics_path_intersects_line(path.get(), 5, -6, 15, -6, 0));
    EXPECT_EQ(jgraphics_path_getpathelems(nullptr, &elements), 0);
    EXPECT_FALSE(elements);
}

using Geometry = KernelTest;

// The newest step comes first, for contexts, matrices and patterns alike.
TEST_F(Geometry, MovesPointsByMatrices) {
    const double quarter = M_PI / 2;
    jgraphics_matrix built, step, all, ofcontext, ofpattern;
    jgraphics_matrix_init_identity(&built);
    jgraphics_matrix_translate(&built, 10, 20);
    jgraphics_matrix_scale(&built, 2, 3);
    jgraphics_matrix_rotate(&built, quarter);

    jgraphics_matrix_init_rotate(&all, quarter);
    jgraphics_matrix_init_scale(&step, 2, 3);
    jgraphics_matrix_multiply(&all, &all, &step);
    jgraphics_matrix_init_translate(&step, 10, 20);
    jgraphics_matrix_multiply(&all, &all, &step);

    const surface_ptr s = surface();
    const context_ptr g(jgraphics_create_zoomed(s.get(), 2), jgraphics_destroy);
    jgraphics_translate(g.get(), 10, 20);
    jgraphics_scale(g.get(), 2, 3);
    jgraphics_rotate(g.get(), quarter);
    jgraphics_get_matrix(g.get(), &ofcontext); // without the zoom

    t_jpattern* const p = jgraphics_pattern_create_rgba(1, 0, 0, 1);
    jgraphics_pattern_translate(p, 10, 20);
    jgraphics_pattern_scale(p, 2, 3);
    jgraphics_pattern_rotate(p, quarter);
    jgraphics_pattern_get_matrix(p, &ofpattern);
    jgraphics_pattern_destroy(p);

    for (jgraphics_matrix m : {built, all, ofcontext, ofpattern}) {
        double x = 1, y = 5;
        jgraphics_matrix_transform_point(&m, &x, &y);
        EXPECT_NEAR(x, 0, 1e-4);
        EXPECT_NEAR(y, 23, 1e-4);
        EXPECT_EQ(jgraphics_matrix_invert(&m), 0);
        jgraphics_matrix_transform_point(&m, &x, &y);
        EXPECT_NEAR(x, 1, 1e-4);
        EXPECT_NEAR(y, 5, 1e-4);
    }
    double x = 1, y = 5;
    jgraphics_user_to_device(g.get(), &x, &y);
    EXPECT_NEAR(x, 0, 1e-4);
    EXPECT_NEAR(y, 46, 1e-4);
    jgraphics_device_to_user(g.get(), &x, &y);
    EXPECT_NEAR(x, 1, 1e-4);
    EXPECT_NEAR(y, 5, 1e-4);
    jgraphics_identity_matrix(g.get());
    jgraphics_user_to_device(g.get(), &x, &y);
    EXPECT_NEAR(y, 10, 1e-4);

    jgraphics_matrix_init_scale(&step, 0, 1);
    EXPECT_EQ(jgraphics_matrix_invert(&step), -1);
    EXPECT_EQ(step.yy, 1); // as it was
}

TEST_F(Geometry, TellsWhatLiesInside) {
    const _rect r{10, 10, 20, 10};
    EXPECT_TRUE(jgraphics_ptinrect({10, 10}, r));
    EXPECT_FALSE(jgraphics_ptinrect({30, 15}, r));
    EXPECT_FALSE(jgraphics_ptinroundedrect({10.5, 10.5}, 8, 8, r));
    EXPECT_TRUE(jgraphics_ptinroundedrect({12, 12}, 8, 8, r));
    EXPECT_TRUE(jgraphics_ptinroundedrect({10, 15}, 8, 8, r));
    EXPECT_FALSE(jgraphics_rectintersectsrect(r, {30, 10, 5, 5})); // they only touch
    EXPECT_TRUE(jgraphics_rectintersectsrect(r, {29, 19, 5, 5}));
    EXPECT_TRUE(jgraphics_rectcontainsrect(r, r));
    EXPECT_FALSE(jgraphics_rectcontainsrect(r, {15, 15, 20, 2}));
    EXPECT_TRUE(jgraphics_points_on_same_side_of_line(1, 5, 2, 9, 0, 0, 10, 0));
    EXPECT_FALSE(jgraphics_points_on_same_side_of_line(1, 5, 2, -9, 0, 0, 10, 0));
}

using Drawing = KernelTest;

TEST_F(Drawing, FillsAndStrokes) {
    const surface_ptr s = surface();
    const context_ptr g = context(s.get());
    jgraphics_set_source_rgba(g.get(), 1, 0, 0, 0.5);
    jgraphics_rectangle_fill_fast(g.get(), 2, 2, 4, 4);
    EXPECT_NEAR(pixel(s, 3, 3).red, 1, 0.02);
    EXPECT_NEAR(pixel(s, 3, 3).alpha, 0.5, 0.02);
    EXPECT_FALSE(inked(s, 7, 3));

    jgraphics_set_source_rgb(g.get(), 0, 0, 0);
    jgraphics_set_line_width(g.get(), 2);
    jgraphics_move_to(g.get(), 0, 10);
    jgraphics_line_to(g.get(), 20, 10);
    jgraphics_stroke_preserve(g.get());
    EXPECT_TRUE(inked(s, 10, 9) && inked(s, 10, 10));
    EXPECT_FALSE(inked(s, 10, 8) || inked(s, 10, 11));
    EXPECT_GT(extents(g).width, 0);
    jgraphics_stroke(g.get());
    EXPECT_EQ(extents(g).width, 0);
}

TEST_F(Drawing, ScalesThePenWithTheContext) {
    const surface_ptr s = surface();
    const context_ptr g = context(s.get());
    jgraphics_scale(g.get(), 1, 4); // a line across gets thicker, one down doesn't
    jgraphics_line_draw_fast(g.get(), 0, 2, 20, 2);
    EXPECT_TRUE(inked(s, 15, 6) && inked(s, 15, 9));
    EXPECT_FALSE(inked(s, 15, 5) || inked(s, 15, 10));
    jgraphics_line_draw_fast(g.get(), 3.5, 0, 3.5, 5);
    EXPECT_TRUE(inked(s, 3, 15));
    EXPECT_FALSE(inked(s, 2, 15) || inked(s, 4, 15));
}

TEST_F(Drawing, DashesBeginAtTheOffset) {
    const struct {
        std::vector<double> lengths;
        double offset;
        const char* dashes;
    } cases[] = {
        {{4, 2}, 0, "####..####..####..##"}, {{4, 2}, 1, "###..####..####..###"},
        {{4, 2}, 5, ".####..####..####..#"}, {{4, 2}, 6, "####..####..####..##"},
        {{3}, 0, "###...###...###...##"},    {{0, 0}, 0, "####################"},
    };
    for (const auto& c : cases) {
        const surface_ptr s = surface();
        const context_ptr g = context(s.get());
        jgraphics_set_dash(g.get(), c.lengths.data(), (long)c.lengths.size(), c.offset);
        jgraphics_line_draw_fast(g.get(), 0, 0.5, 20, 0.5);
        std::string dashes;
        for (long x = 0; x < 20; ++x)
            dashes += inked(s, x, 0) ? '#' : '.';
        EXPECT_EQ(dashes, c.dashes) << c.offset;
    }
}

TEST_F(Drawing, LeavesOutWhatLeadsOutOfReach) {
    const surface_ptr s = surface();
    const context_ptr g = context(s.get());
    const double dash = 4;
    jgraphics_set_dash(g.get(), &dash, 1, 0);
    for (const double end : {1e9, -1e30, 1e300}) {
        jgraphics_move_to(g.get(), 10, 10);
        jgraphics_line_to(g.get(), end, 10);
        jgraphics_stroke(g.get()); // comes to an end
        jgraphics_rectangle(g.get(), 10, 10, end, end);
        jgraphics_fill(g.get());
        EXPECT_FALSE(inked(s, 10, 10)) << end;
    }
    jgraphics_rectangle(g.get(), 0, 0, 1e5, 1e5);
    jgraphics_fill(g.get());
    EXPECT_TRUE(inked(s, 10, 10));
}

TEST_F(Drawing, PutsAGroupWhereItWasDrawn) {
    const surface_ptr s = surface();
    const context_ptr g = context(s.get());
    jgraphics_clip(g.get(), 4, 4, 10, 10);
    jgraphics_scale(g.get(), 2, 2);
    jgraphics_push_group(g.get());
    jgraphics_save(g.get());
    jgraphics_translate(g.get(), 3, 3);
    for (const double x : {0, 1}) // one over the other
        jgraphics_rectangle_fill_fast(g.get(), x, 0, 2, 2);
    EXPECT_FALSE(inked(s, 7, 7));
    jgraphics_pop_group_to_source(g.get()); // with a state still saved
    jgraphics_paint_with_alpha(g.get(), 0.5);
    for (const long x : {6, 8, 10, 11})
        EXPECT_NEAR(pixel(s, x, 7).alpha, 0.5, 0.02) << x;
    EXPECT_EQ(pixel(s, 5, 7).alpha + pixel(s, 12, 7).alpha, 0);

    jgraphics_push_group(g.get());
    jgraphics_set_source_rgb(g.get(), 1, 0, 0);
    jgraphics_rectangle_fill_fast(g.get(), 2, 2, 1, 1);
    EXPECT_NE(jgraphics_get_group_target(g.get()), s.get());
    const surface_ptr group(jgraphics_pop_group_surface(g.get()), jgraphics_surface_destroy);
    EXPECT_EQ(jgraphics_get_group_target(g.get()), s.get());
    EXPECT_EQ(jgraphics_image_surface_get_width(group.get()), 10);
    EXPECT_EQ(pixel(group, 0, 0).red, 1);
    double x, y;
    jgraphics_surface_get_device_offset(group.get(), &x, &y);
    EXPECT_EQ(x, -4);
    EXPECT_FALSE(jgraphics_pop_group(g.get())); // there is none
    jgraphics_push_group(g.get());              // goes with the context
}

TEST_F(Drawing, RepeatsAPatternOnlyWhenAsked) {
    const surface_ptr image = surface(2, 2);
    jgraphics_image_surface_set_pixel(image.get(), 0, 0, {1, 0, 0, 1});
    t_jpattern* p = jgraphics_pattern_create_for_surface(image.get());
    for (const long extend : {EXTEND_NONE, EXTEND_REPEAT}) {
        const surface_ptr s = surface();
        const context_ptr g = context(s.get());
        jgraphics_pattern_set_extend(p, extend);
        jgraphics_translate(g.get(), 4, 4);
        jgraphics_set_source(g.get(), p);
        jgraphics_paint(g.get());
        EXPECT_EQ(pixel(s, 4, 4).red, 1);
        EXPECT_EQ(pixel(s, 5, 5).alpha, 0);
        EXPECT_EQ(inked(s, 6, 8), extend == EXTEND_REPEAT);
    }
    jgraphics_pattern_destroy(p);
}

TEST_F(Drawing, TakesTheStopsOfAGradientInAnyOrder) {
    const surface_ptr s = surface();
    const context_ptr g = context(s.get());
    t_jpattern* p = jgraphics_pattern_create_linear(0, 0, 20, 0);
    jgraphics_set_source(g.get(), p); // without a colour
    jgraphics_paint(g.get());
    EXPECT_FALSE(inked(s, 10, 10));
    jgraphics_pattern_add_color_stop_rgba(p, 0.5, 0, 1, 0, 1);
    jgraphics_pattern_add_color_stop_rgba(p, 0, 1, 0, 0, 1);
    jgraphics_pattern_add_color_stop_rgba(p, 1, 0, 0, 1, 1);
    jgraphics_set_source(g.get(), p);
    jgraphics_pattern_destroy(p); // the context keeps it
    jgraphics_paint(g.get());
    EXPECT_GT(pixel(s, 0, 0).red, 0.9);
    EXPECT_GT(pixel(s, 10, 0).green, 0.9);
    EXPECT_GT(pixel(s, 19, 0).blue, 0.9);
}

TEST_F(Drawing, GoesOnWhileSomebodyHoldsIt) {
    const surface_ptr s = surface();
    t_jgraphics* const g = jgraphics_create(s.get());
    t_jpattern* const p = jgraphics_pattern_create_rgba(0, 1, 0, 1);
    EXPECT_EQ(jgraphics_reference(g), g);
    EXPECT_EQ(jgraphics_pattern_reference(p), p);
    jgraphics_destroy(g);
    jgraphics_pattern_destroy(p);
    jgraphics_set_source(g, p);
    jgraphics_move_to(g, 3, 4);
    jgraphics_rel_move_to(g, 2, 1);
    jgraphics_rel_line_to(g, 10, 0);
    jgraphics_stroke(g);
    jgraphics_destroy(g);
    jgraphics_pattern_destroy(p);
    EXPECT_GT(pixel(s, 7, 5).green, 0.4);
    EXPECT_EQ(pixel(s, 7, 5).red, 0);
    EXPECT_EQ(pixel(s, 4, 4).alpha, 0);
}

TEST_F(Drawing, ChangesItsSource) {
    const surface_ptr s = surface();
    const context_ptr g = context(s.get()), other = context(s.get());
    jgraphics_set_source_rgba(other.get(), 0.2, 0.4, 0.6, 1);
    jgraphics_set_source_shared(g.get(), other.get());
    jgraphics_scale_source_rgba(g.get(), 2, 1, 0.5, 0.5);
    jgraphics_translate_source_rgba(g.get(), 0.2, 0.8, -0.5, 0.5);
    jgraphics_rectangle_fill_fast(g.get(), 0, 0, 1, 1);
    jgraphics_rectangle_fill_fast(other.get(), 1, 0, 1, 1);
    const auto expect = [](const _jrgba& color, const _jrgba& wanted) {
        EXPECT_NEAR(color.red, wanted.red, 0.01);
        EXPECT_NEAR(color.green, wanted.green, 0.01);
        EXPECT_NEAR(color.blue, wanted.blue, 0.01);
        EXPECT_NEAR(color.alpha, wanted.alpha, 0.01);
    };
    expect(pixel(s, 0, 0), {0.6, 1, 0, 1});
    expect(pixel(s, 1, 0), {0.2, 0.4, 0.6, 1});

    const surface_ptr image = surface(1, 1);
    t_jpattern* const plain = jgraphics_pattern_create_rgba(0, 1, 0, 0.5);
    t_jpattern* const held = jgraphics_pattern_create_for_surface(image.get());
    EXPECT_EQ(jgraphics_pattern_get_type(plain), PATTERN_COLOR);
    EXPECT_EQ(jgraphics_pattern_get_type(held), PATTERN_SURFACE);
    EXPECT_EQ(jgraphics_pattern_get_surface(plain), nullptr);
    EXPECT_EQ(jgraphics_pattern_get_surface(held), image.get());
    EXPECT_EQ(jgraphics_pattern_get_extend(held), EXTEND_NONE);
    jgraphics_pattern_set_extend(held, EXTEND_REPEAT);
    EXPECT_EQ(jgraphics_pattern_get_extend(held), EXTEND_REPEAT);
    jgraphics_set_source(g.get(), plain);
    jgraphics_rectangle_fill_fast(g.get(), 5, 5, 1, 1);
    expect(pixel(s, 5, 5), {0, 1, 0, 0.5});
    jgraphics_pattern_destroy(plain);
    jgraphics_pattern_destroy(held);
}

TEST_F(Drawing, KeepsThePathWhereAsked) {
    const surface_ptr s = surface();
    const context_ptr g = context(s.get());
    for (const double edge : {2, 6}) // one in the other
        jgraphics_rectangle(g.get(), edge, edge, 20 - 2 * edge, 20 - 2 * edge);
    jgraphics_set_fill_rule(g.get(), 1);
    EXPECT_EQ(jgraphics_get_fill_rule(g.get()), 1);
    jgraphics_fill_preserve_with_alpha(g.get(), 0.25);
    EXPECT_NEAR(pixel(s, 4, 10).alpha, 0.25, 0.01);
    EXPECT_EQ(pixel(s, 10, 10).alpha, 0); // a hole
    jgraphics_set_fill_rule(g.get(), 0);
    jgraphics_fill_preserve(g.get());
    EXPECT_TRUE(inked(s, 10, 10));

    jgraphics_image_surface_clear(s.get(), 0, 0, 20, 20);
    jgraphics_set_line_width(g.get(), 2);
    EXPECT_EQ(jgraphics_get_line_width(g.get()), 2);
    jgraphics_stroke_preserve_with_alpha(g.get(), 0.75);
    EXPECT_NEAR(pixel(s, 2, 10).alpha, 0.75, 0.01);
    EXPECT_EQ(pixel(s, 4, 10).alpha, 0);
    expect_rect(extents(g), 2, 2, 16, 16);

    jgraphics_image_surface_clear(s.get(), 0, 0, 20, 20);
    jgraphics_rectangle_draw_fast(g.get(), 9, 9, 4, 6); // beside the path
    EXPECT_TRUE(inked(s, 8, 8) && inked(s, 13, 15) && !inked(s, 10, 11) && !inked(s, 14, 12));
    expect_rect(extents(g), 2, 2, 16, 16);
}

TEST_F(Drawing, EndsAndJoinsItsLines) {
    const struct {
        long cap, join;
        bool beyond, corner; // the end, and the corner between two lines
    } cases[] = {{0, 0, false, true}, {1, 1, true, false}, {2, 2, true, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.cap);
        const surface_ptr s = surface();
        const context_ptr g = context(s.get());
        jgraphics_set_line_width(g.get(), 8);
        jgraphics_set_line_cap(g.get(), c.cap);
        jgraphics_set_line_join(g.get(), c.join);
        EXPECT_EQ(jgraphics_get_line_cap(g.get()), c.cap);
        EXPECT_EQ(jgraphics_get_line_join(g.get()), c.join);
        jgraphics_move_to(g.get(), 5, 5);
        jgraphics_line_to(g.get(), 14, 5);
        jgraphics_line_to(g.get(), 14, 20);
        jgraphics_stroke(g.get());
        EXPECT_EQ(inked(s, 2, 5), c.beyond);
        EXPECT_EQ(inked(s, 17, 1), c.corner);
        EXPECT_EQ(inked(s, 1, 1), c.cap == 2);
    }
}

// Contexts measure with the font that they draw with.
TEST_F(Drawing, MeasuresWithItsFont) {
    const context_ptr g = context();
    t_jfont* const font = jfont_create("Lato", 1, 1, 30);
    EXPECT_EQ(jfont_get_family(font), "Lato"_sym);
    const auto measure = [&](auto extents, auto wrapped, auto* x) {
        jfont_extents_data e{};
        extents(x, &e);
        double width = 0, height = 0;
        long lines = 0;
        wrapped(x, "several words in lines", 100, 0, &width, &height, &lines);
        return std::vector<double>{e.ascent, e.descent, e.height, width, height, (double)lines};
    };
    const auto ofcontext = [&] {
        return measure(jgraphics_font_extents, jgraphics_text_measuretext_wrapped, g.get());
    };
    const auto offont = [&] {
        return measure(jfont_extents, jfont_text_measuretext_wrapped, font);
    };
    EXPECT_NE(ofcontext(), offont());
    jgraphics_select_font_face(g.get(), "Lato", 1, 1);
    jgraphics_set_font_size(g.get(), 30);
    EXPECT_EQ(ofcontext(), offont());
    EXPECT_GT(offont().back(), 2);
    // Whoever shares the font sees it change.
    t_jfont* const shared = jfont_reference(font);
    jfont_set_font_size(shared, 12);
    jfont_set_slant(shared, 0);
    jfont_set_weight(shared, 0);
    jfont_set_family(shared, "Arial"_sym);
    jfont_destroy(shared);
    jgraphics_select_jfont(g.get(), font);
    EXPECT_EQ(ofcontext(), offont());
    t_jfont* const same = jfont_create("Arial", 0, 0, 12);
    EXPECT_TRUE(jfont_isequalto(same, font));
    jfont_destroy(same);
    jfont_destroy(font);

    long count = 0;
    symbol** names = nullptr;
    ASSERT_EQ(jfont_getfontlist(&count, &names), 0);
    EXPECT_EQ(std::count(names, names + count, "Lato"_sym), 1); // it comes with the program
    sysmem_freeptr(names);
}

// As from a damaged file: no crash, and an end.
TEST_F(Drawing, SurvivesOddNumbers) {
    const double odd[] = {0, 1, -1, 5, 1e-30, 1e5, 1e9, -1e15, 1e30, 1e300, INFINITY, NAN};
    std::mt19937 random(1);
    const auto n = [&] { return odd[random() % std::size(odd)]; };
    const surface_ptr s = surface();
    for (int i = 0; i < 4000; ++i) {
        const context_ptr context = ::context(s.get());
        t_jgraphics* g = context.get();
        if (random() % 2)
            jgraphics_scale(g, n(), n());
        if (random() % 4 == 0)
            jgraphics_clip(g, n(), n(), n(), n());
        jgraphics_move_to(g, n(), n());
        switch (random() % 17) {
        case 0:
            jgraphics_line_to(g, n(), n());
            break;
        case 1:
            jgraphics_curve_to(g, n(), n(), n(), n(), n(), n());
            break;
        case 2:
            jgraphics_arc(g, n(), n(), n(), n(), n());
            break;
        case 3:
            jgraphics_arc_negative(g, n(), n(), n(), n(), n());
            break;
        case 4:
            jgraphics_piesegment(g, n(), n(), n(), n(), n());
            break;
        case 5:
            jgraphics_rectangle_rounded(g, n(), n(), n(), n(), n(), n());
            break;
        case 6:
            jgraphics_bubble(g, (long)random() % 4, n(), n(), n(), n(), n(), n(), n(), n(), n());
            break;
        case 7:
            jgraphics_ellipse(g, n(), n(), n(), n());
            break;
        case 8:
            jgraphics_image_surface_draw(g, s.get(), {n(), n(), n(), n()}, {n(), n(), n(), n()});
            break;
        case 9:
            jgraphics_rectangle_fill_fast(g, n(), n(), n(), n());
            break;
        case 10:
            jgraphics_diagonal_line_fill(g, n(), n(), n(), n(), n());
            break;
        case 11:
            jgraphics_set_source_surface(g, s.get(), n(), n());
            jgraphics_paint(g);
            break;
        case 12:
        case 13: {
            t_jpattern* p = random() % 2   ? jgraphics_pattern_create_radial(n(), n(), n(), n())
                            : random() % 2 ? jgraphics_pattern_create_linear(n(), n(), n(), n())
                                           : jgraphics_pattern_create_for_surface(s.get());
            jgraphics_pattern_set_extend(p, (long)random() % 2);
            for (int stop = 0; stop < 3; ++stop)
                jgraphics_pattern_add_color_stop_rgba(p, n(), n(), n(), n(), n());
            const jgraphics_matrix matrix{n(), n(), n(), n(), n(), n()};
            if (random() % 2)
                jgraphics_pattern_set_matrix(p, &matrix);
            jgraphics_set_source(g, p);
            jgraphics_pattern_destroy(p);
            jgraphics_paint(g);
            break;
        }
        case 14:
            jgraphics_set_font_size(g, n());
            jgraphics_show_text(g, "odd");
            jgraphics_text_path(g, "odd");
            break;
        case 15: {
            t_jfont* font = jfont_create("Arial", 0, 0, n());
            t_jtextlayout* layout = jtextlayout_create();
            jtextlayout_set(layout, "some odd words", font, n(), n(), n(), n(), (long)random() % 64,
                            (long)random() % 4);
            jtextlayout_draw(layout, g);
            jtextlayout_destroy(layout);
            jfont_destroy(font);
            break;
        }
        case 16:
            jgraphics_push_group(g);
            jgraphics_scale(g, n(), n());
            jgraphics_rectangle_fill_fast(g, n(), n(), n(), n());
            jgraphics_pop_group_to_source(g);
            jgraphics_paint_with_alpha(g, n());
            break;
        }
        const path_ptr path(jgraphics_copy_path(g), jgraphics_path_destroy);
        double x, y;
        jgraphics_path_getnearestpoint(path.get(), &x, &y, n(), n());
        jgraphics_path_getpointalongpath(path.get(), n(), &x, &y);
        jgraphics_path_intersectsline(path.get(), n(), n(), n(), n(), n());
        jgraphics_in_fill(g, n(), n());
        const path_ptr wide(jgraphics_path_createstroked(path.get(), 0, 0, n()),
                            jgraphics_path_destroy);
        jgraphics_path_roundcorners(g, n());
        jgraphics_set_line_width(g, n());
        const double dashes[] = {n(), n()};
        jgraphics_set_dash(g, dashes, (long)random() % 3, n());
        jgraphics_stroke_preserve(g);
        jgraphics_fill(g);
    }
}

TEST_F(Drawing, LeavesTheTargetAsItWas) {
    juce::Image image(juce::Image::ARGB, 20, 20, true, juce::SoftwareImageType());
    juce::Graphics target(image);
    target.setColour(juce::Colours::lime);
    t_jgraphics* g = jgraphics_create_internal(target, juce::AffineTransform::scale(2), 10, 10);
    jgraphics_save(g);
    jgraphics_clip(g, 0, 0, 5, 5);
    jgraphics_set_source_rgb(g, 1, 0, 0);
    jgraphics_rectangle_fill_fast(g, 0, 0, 10, 10);
    EXPECT_EQ(image.getPixelAt(9, 9), juce::Colours::red);
    EXPECT_EQ(image.getPixelAt(10, 9).getAlpha(), 0);
    jgraphics_destroy(g); // with a state still saved
    target.fillRect(15, 15, 2, 2);
    EXPECT_EQ(image.getPixelAt(15, 15), juce::Colours::lime);
}

TEST_F(Drawing, PutsTextWhereItWasLaidOut) {
    const surface_ptr s = surface(60, 20);
    const context_ptr g = context(s.get());
    t_jfont* font = jfont_create("Arial", 0, 1, 14);
    t_jtextlayout* layout = jtextlayout_create();
    jtextlayout_set(layout, "HHH HHH HHH", font, 20, 2, 30, 16, 1, 3);
    jtextlayout_draw(layout, g.get());
    long left = 60, right = 0;
    for (long x = 0; x < 60; ++x)
        for (long y = 0; y < 20; ++y)
            if (inked(s, x, y)) {
                left = std::min(left, x);
                right = std::max(right, x);
            }
    EXPECT_TRUE(left >= 20 && left <= 23) << left;
    EXPECT_TRUE(right > 40 && right < 50) << right; // cut, with an ellipsis
    jtextlayout_createpath(layout, g.get());        // the same outlines
    const _rect outline = extents(g);
    EXPECT_NEAR(outline.x, (double)left, 1.5);
    EXPECT_NEAR(outline.x + outline.width, (double)right + 1, 1.5);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

// Text in a zoomed or turned context lies where it lies in a context of its own size.
TEST_F(Drawing, ZoomsAndTurnsText) {
    const auto draw = [](long width, long height, double size, const jgraphics_matrix& matrix) {
        surface_ptr s = surface(width, height);
        const context_ptr g = context(s.get());
        jgraphics_set_matrix(g.get(), &matrix);
        t_jfont* font = jfont_create("Arial", 0, 0, size);
        jfont_set_underline(font, 1);
        t_jtextlayout* layout = jtextlayout_create();
        jtextlayout_set(layout, "two\nlines", font, size, size, size * 4, size * 3, 1, 0);
        jtextlayout_draw(layout, g.get());
        jtextlayout_destroy(layout);
        jfont_destroy(font);
        return s;
    };
    const surface_ptr plain = draw(120, 80, 20, {1, 0, 0, 0, 1, 0});
    const surface_ptr zoomed = draw(120, 80, 10, {2, 0, 0, 0, 2, 0});
    const surface_ptr turned = draw(80, 120, 20, {0, -1, 80, 1, 0, 0});
    long inkedpixels = 0, moved = 0;
    for (long x = 0; x < 120; ++x)
        for (long y = 0; y < 80; ++y) {
            inkedpixels += inked(plain, x, y);
            EXPECT_EQ(inked(zoomed, x, y), inked(plain, x, y)) << x << " " << y;
            moved += inked(turned, 79 - y, x) != inked(plain, x, y);
        }
    EXPECT_GT(inkedpixels, 200);
    EXPECT_LT(moved, inkedpixels / 3); // the edges fall on other pixels
}

// Wherever small text begins, its stems keep to columns of pixels.
TEST_F(Drawing, DrawsSharpStems) {
    for (double x = 4; x < 5; x += 0.125) {
        const surface_ptr s = surface();
        const context_ptr g = context(s.get());
        jgraphics_move_to(g.get(), x, 15);
        jgraphics_show_text(g.get(), "l");
        double darkest = 0;
        for (long column = 0; column < 20; ++column)
            darkest = std::max(darkest, pixel(s, column, 10).alpha);
        EXPECT_GT(darkest, 0.8) << x;
    }
}

// Large letters are drawn in another way than small ones.
TEST_F(Drawing, KeepsTheShapeOfLargeText) {
    const auto ink = [](long scale) { // of a letter with holes
        const surface_ptr s = surface(40 * scale, 50 * scale);
        const context_ptr g = context(s.get());
        jgraphics_scale(g.get(), (double)scale, (double)scale);
        jgraphics_set_font_size(g.get(), 40);
        jgraphics_move_to(g.get(), 5, 40);
        jgraphics_show_text(g.get(), "B");
        double sum = 0;
        for (long x = 0; x < 40 * scale; ++x)
            for (long y = 0; y < 50 * scale; ++y)
                sum += pixel(s, x, y).alpha;
        return sum / (double)(scale * scale);
    };
    const double small = ink(4);
    EXPECT_GT(small, 100);
    EXPECT_NEAR(ink(16), small, small / 50);
}

// Callers draw although a view may have no context.
TEST_F(Drawing, ToleratesMissingHandles) {
    double width = 1, height = 1;
    jgraphics_rectangle(nullptr, 0, 0, 1, 1);
    jgraphics_stroke(nullptr);
    jgraphics_restore(nullptr);
    jgraphics_text_measure(nullptr, "x", &width, &height);
    EXPECT_EQ(width + height, 0);
    EXPECT_FALSE(jgraphics_copy_path(nullptr));
    EXPECT_FALSE(jgraphics_path_createstroked(nullptr, 0, 0, 1));
    jtextlayout_draw(nullptr, nullptr);
    EXPECT_FALSE(jgraphics_surface_reference(nullptr));
    jgraphics_surface_destroy(nullptr);
}

using Colors = KernelTest;

TEST_F(Colors, AreComputed) {
    _jrgba c{0.2, 0.4, 0.6, 1};
    EXPECT_STREQ(jgraphics_jrgba_tohexstring(c, 0), "336699");
    const _jrgba black{0, 0, 0, 1};
    _jrgba result;
    jgraphics_jrgba_interpolate(&result, &black, &c, 0.5);
    EXPECT_DOUBLE_EQ(result.green, 0.2);
    jgraphics_jrgba_set_brightness(&result, 0.5);
    EXPECT_GT(result.green, 0.4);
    jgraphics_jrgba_set_brightness(&result, -1);
    EXPECT_LT(result.green, 0.3);
    jgraphics_jrgba_contrasting(&result, &black, 1);
    EXPECT_EQ(result.red, 1);
    const _jrgba half{1, 1, 1, 0.5};
    jgraphics_jrgba_overlay(&result, &black, &half);
    EXPECT_NEAR(result.blue, 0.5, 0.01);
    double hue, saturation, brightness;
    jgraphics_jrgba_gethsb(&c, &hue, &saturation, &brightness);
    jgraphics_jrgba_fromhsb(&result, hue, saturation, brightness, 1);
    EXPECT_STREQ(jgraphics_jrgba_tohexstring(result, 0), "336699");
    c = {-1, 2, NAN, 0.5};
    jgraphics_clip_rgba(&c);
    EXPECT_TRUE(c.red == 0 && c.green == 1 && c.blue == 0 && c.alpha == 0.5);
}

// The palette of boxes, which users change.
TEST_F(Colors, OfBoxesAreTaken) {
    uint16_t rgb[3]{}, before[3]{};
    palette_getcolor(nullptr, 3, before);
    EXPECT_EQ(boxcolor_rgb2index(before), 3);
    const uint16_t changed[] = {1000, 2000, 3000};
    boxcolor_setcolor(3, changed, 0);
    box_getcolor(nullptr, 3, rgb);
    EXPECT_TRUE(std::equal(rgb, rgb + 3, changed));
    EXPECT_EQ(boxcolor_rgb2index(rgb), 3);
    boxcolor_setcolor(3, before, 0);
    _jrgba text, copy;
    jrgba_set(&text, 0.5, 0.5, 0.5, 1);
    jrgba_copy(&copy, &text);
    EXPECT_TRUE(jrgba_compare(&copy, &text));
    const _jrgba dark{0, 0, 0.2, 1}, light{1, 0.9, 1, 1};
    jgraphics_jrgba_contrastwith(&text, &dark, &light); // to be read on both
    EXPECT_GT(text.green, 0.2);
    EXPECT_LT(text.green, 0.8);
}

TEST_F(Colors, FillWithGradients) {
    _fillspec fill{};
    fill.gradient = 1;
    fill.color1 = {1, 0, 0, 1};
    fill.color2 = {0, 0, 1, 1};
    fill.color = {0, 1, 0, 1};
    fill.angle = 270; // downwards
    fill.proportion = 0.5;
    _dictionary* d = dictionary_new();
    fillspec_setdictionary(&fill, d);
    _fillspec read{};
    fillspec_fromdictionary(&read, d);
    object_free(d);

    const auto points = [](const _fillspec& spec) {
        juce::FillType type;
        jgraphics_filltype_from_fillspec(&spec, 10, 20, 100, 40, &type);
        EXPECT_TRUE(type.isGradient() && type.gradient->getColour(0) == juce::Colours::red);
        return _rect{type.gradient->point1.x, type.gradient->point1.y, type.gradient->point2.x,
                     type.gradient->point2.y};
    };
    expect_rect(points(read), 60, 30, 60, 50);

    const surface_ptr s = surface();
    juce::Graphics target(s->image);
    read.proportion = 0; // a sharp edge in the middle
    juce::FillType type;
    jgraphics_filltype_from_fillspec(&read, 0, 0, 20, 20, &type);
    target.setFillType(type);
    target.fillAll();
    EXPECT_GT(pixel(s, 5, 8).red, 0.9);
    EXPECT_GT(pixel(s, 5, 11).blue, 0.9);

    read.explicitpoints = 1;
    read.pt1 = {0, 0.5};
    read.pt2 = {1, 1};
    expect_rect(points(read), 10, 40, 110, 60);
    read.gradient = 0;
    juce::FillType plain;
    jgraphics_filltype_from_fillspec(&read, 0, 0, 1, 1, &plain);
    EXPECT_EQ(plain.colour, juce::Colour(0xff00ff00));
}

using Surfaces = FolderTest;

TEST_F(Surfaces, LendTheirPixelsWithinTheirBounds) {
    const surface_ptr s = surface(4, 3);
    long stride, bytes;
    auto* pixels =
        (uint8_t*)jgraphics_image_surface_lockpixels(s.get(), -5, 1, 100, 100, &stride, &bytes);
    ASSERT_TRUE(pixels);
    EXPECT_EQ(bytes, 4);
    const uint8_t half_red[] = {0, 0, 128, 128}; // multiplied by alpha
    std::copy_n(half_red, 4, pixels + stride + 3 * bytes);
    jgraphics_image_surface_unlockpixels(s.get(), pixels);
    EXPECT_NEAR(pixel(s, 3, 2).red, 1, 0.01);
    EXPECT_NEAR(pixel(s, 3, 2).alpha, 0.5, 0.01);
    EXPECT_FALSE(jgraphics_image_surface_lockpixels(s.get(), 4, 0, 1, 1, &stride, &bytes));
}

// Rows of blue, green, red, alpha, as plug-ins hold them.
TEST_F(Surfaces, TakeAndMovePixels) {
    const uint8_t pixels[] = {0,   0, 255, 128, 0, 255, 0, 255, 9, 9, 9, 9, // the row's rest
                              255, 0, 0,   255, 0, 0,   0, 0,   9, 9, 9, 9};
    const surface_ptr s(jgraphics_image_surface_create_for_data(pixels, SURFACE_ARGB, 2, 2, 12),
                        jgraphics_surface_destroy);
    EXPECT_NEAR(pixel(s, 0, 0).red, 1, 0.01);
    EXPECT_NEAR(pixel(s, 0, 0).alpha, 0.5, 0.01);
    EXPECT_EQ(pixel(s, 1, 0).green, 1);
    EXPECT_EQ(pixel(s, 0, 1).blue, 1);
    EXPECT_EQ(pixel(s, 1, 1).alpha, 0);

    long stride = 0, bytes = 0;
    auto* const seen = (const uint8_t*)jgraphics_image_surface_lockpixels_readonly(
        s.get(), 0, 0, 2, 2, &stride, &bytes);
    ASSERT_TRUE(seen);
    EXPECT_NEAR(seen[2], 128, 1); // multiplied by alpha
    const surface_ptr copy(
        jgraphics_image_surface_create_for_data_premult(seen, SURFACE_ARGB, 2, 2, stride),
        jgraphics_surface_destroy);
    jgraphics_image_surface_unlockpixels_readonly(s.get(), (void*)seen);
    for (const auto& [x, y] : {std::pair(0, 0), {1, 0}, {0, 1}, {1, 1}}) {
        const _jrgba a = pixel(s, x, y), b = pixel(copy, x, y);
        EXPECT_TRUE(jrgba_compare(&a, &b)) << x << y;
    }

    const surface_ptr large = surface(6, 6);
    const context_ptr g = context(large.get());
    jgraphics_image_surface_draw_fast(g.get(), s.get(), {0, 0, 2, 2}, {1, 1, 4, 4});
    EXPECT_EQ(pixel(large, 0, 0).alpha, 0);
    EXPECT_EQ(pixel(large, 4, 1).green, 1); // not blurred
    EXPECT_EQ(pixel(large, 1, 4).blue, 1);
    jgraphics_image_surface_scroll(large.get(), 1, 1, 4, 5, 1, -2);
    EXPECT_EQ(pixel(large, 2, 2).blue, 1);
    EXPECT_EQ(pixel(large, 5, 1).alpha, 0); // beyond the area that moves
}

// In place of an image that can't be read stands a crossed box.
TEST_F(Surfaces, ShowThatAnImageIsBroken) {
    const surface_ptr s(jgraphics_image_surface_create_from_base64("aGVsbG8=", 8),
                        jgraphics_surface_destroy);
    ASSERT_TRUE(s);
    EXPECT_EQ(jgraphics_image_surface_get_width(s.get()), 32);
    for (const long i : {0, 5, 16, 31})
        EXPECT_TRUE(inked(s, i, i) && inked(s, 31 - i, i) && inked(s, 0, i) && inked(s, i, 31))
            << i;
    EXPECT_FALSE(inked(s, 16, 8) || inked(s, 8, 16));
}

TEST_F(Surfaces, SurviveFilesAndText) {
    const surface_ptr s = surface(3, 2);
    jgraphics_image_surface_set_pixel(s.get(), 2, 1, {0, 0, 1, 1});
    ASSERT_EQ(jgraphics_image_surface_writepng(s.get(), "a.png", id()), 0);
    const surface_ptr read(jgraphics_image_surface_create_from_file("a.png", id()),
                           jgraphics_surface_destroy);
    EXPECT_EQ(jgraphics_image_surface_get_width(read.get()), 3);
    EXPECT_EQ(pixel(read, 2, 1).blue, 1);

    char* text;
    long length;
    ASSERT_EQ(jgraphics_write_image_surface_to_base64(s.get(), 0, &text, &length), 0);
    const surface_ptr decoded(jgraphics_image_surface_create_from_base64(text, length),
                              jgraphics_surface_destroy);
    EXPECT_EQ(pixel(decoded, 2, 1).blue, 1);
    sysmem_freeptr(text);

    write("broken.png", "no image");
    EXPECT_FALSE(jgraphics_image_surface_create_from_file("broken.png", id()));
    EXPECT_FALSE(jgraphics_image_surface_create_from_file("none.png", id()));
    EXPECT_FALSE(jgraphics_image_surface_create_from_base64("?!", 2));
}

TEST_F(Surfaces, OfOneFileAreSharedWhileInUse) {
    const auto save = [&](long width) {
        const surface_ptr s = surface(width, 1);
        jgraphics_image_surface_writepng(s.get(), "a.png", id());
    };
    const auto get = [&] {
        return surface_ptr(jgraphics_image_surface_create_referenced("a.png", id()),
                           jgraphics_surface_destroy);
    };
    save(2);
    {
        const surface_ptr a = get(), b = get();
        ASSERT_TRUE(a);
        EXPECT_EQ(a, b);
    }
    save(5);
    EXPECT_EQ(jgraphics_image_surface_get_width(get().get()), 5);
}

TEST_F(Surfaces, OfScriptsAreSharedWithTheirPatterns) {
    static const bool made = (mgraphics_initclass(), true);
    (void)made;
    atom arguments[2];
    atom_setlong(arguments, 8);
    atom_setlong(arguments + 1, 4);
    void* const picture = object_new_typed("nobox"_sym, "mgraphics"_sym, 2, arguments);
    ASSERT_TRUE(picture);
    auto* const surface = (t_jsurface*)object_method(picture, "get_surface_private"_sym);
    EXPECT_EQ(jgraphics_image_surface_get_width(surface), 8);
    atom_setobj(arguments, picture);
    void* const pattern = object_new_typed("nobox"_sym, "mgraphics_pattern"_sym, 1, arguments);
    object_free(picture);
    EXPECT_EQ(object_method(pattern, "get_surface_private"_sym), surface);
    EXPECT_EQ(jgraphics_image_surface_get_height(surface), 4);
    object_free(pattern);
    EXPECT_FALSE(object_new_typed("nobox"_sym, "mgraphics"_sym, 0, nullptr));
    atom_setlong(arguments, 8);
    EXPECT_FALSE(object_new_typed("nobox"_sym, "mgraphics"_sym, 1, arguments)); // no height
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
