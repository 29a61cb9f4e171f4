// Contexts: where to draw, with which source, line and font.
#include "graphics/context.h"

#include "graphics/fonts.h"
#include "graphics/quickdraw.h"
#include "kernel/object/symbol_literal.h"

#include <algorithm>
#include <cmath>
#include <new>

// Keeps what drawing depends on, such as transform, source, line and font, in `g->now`, and stacks
// copies of it in `g->saved`. A context may draw into a surface, into a borrowed `juce::Graphics`,
// or nowhere: then `target` is null and state and paths still work. Each state saved while there
// is a target is also saved in that target, so both stacks must move together. A group redirects
// `target` to a surface of its own until it is popped as a pattern, a source or a surface.
// Transforms build on `base`, the part that callers don't see. Contexts and patterns are counted
// by reference and start with one.
static jgraphics_matrix matrix(const juce::AffineTransform& t) {
    return {t.mat00, t.mat01, t.mat02, t.mat10, t.mat11, t.mat12};
}

t_jgraphics::t_jgraphics() {
    now.source = juce::Colours::black;
    now.fontname = "Arial"_sym;
}

t_jgraphics::~t_jgraphics() {
    quickdraw_forget(this);
    // Open groups go first: popping one puts the earlier target back, and the loop below must
    // restore that one. The surfaces popped here belong to nobody else, so they are destroyed at
    // once.
    while (!groups.empty())
        jgraphics_surface_destroy(jgraphics_pop_group_surface(this));
    // One round more than there are saved states, for the `saveState` made on creation. Two saves
    // left open mean three restores.
    if (target)
        for (size_t i = 0; i <= saved.size(); ++i)
            target->restoreState(); // as it was before
    // The `juce::Graphics` draws into the surface's image, so it goes before the context gives up
    // its reference to the surface.
    own_target.reset();
    jgraphics_surface_destroy(surface);
}

void jgraphics_init() {
}

void jgraphics_tester_initclass() {
}

// Null comes back only when memory runs out. Without a surface, or with one whose image isn't
// valid, the context has no target and a size of 0, and drawing calls must allow for that.
t_jgraphics* jgraphics_create(t_jsurface* surface) {
    t_jgraphics* g = new (std::nothrow) t_jgraphics;
    if (!g || !surface)
        return g;
    // The context holds its own reference, which the destructor drops, so the caller may release
    // the surface earlier.
    g->surface = jgraphics_surface_reference(surface);
    if (!surface->image.isValid())
        return g;
    g->own_target = std::make_unique<juce::Graphics>(surface->image);
    g->target = g->own_target.get();
    // Matched by the extra restore in the destructor.
    g->target->saveState();
    g->width = surface->image.getWidth();
    g->height = surface->image.getHeight();
    // The offset goes into `base` too, so resetting the matrix returns to the offset and not to
    // the corner of the image. With an offset of 10, 5 the caller's 0, 0 lands on pixel 10, 5.
    g->base = g->now.transform =
        juce::AffineTransform::translation((float)surface->offset.x, (float)surface->offset.y);
    return g;
}

t_jgraphics* jgraphics_create_zoomed(t_jsurface* surface, double zoom) {
    t_jgraphics* g = jgraphics_create(surface);
    if (g && zoom > 0) {
        jgraphics_scale(g, zoom, zoom);
        // With the zoom in `base`, `jgraphics_identity_matrix` and `jgraphics_set_matrix` keep it,
        // and `jgraphics_get_matrix` doesn't report it. The size shrinks to match: 400 pixels at
        // zoom 2 are 200 units. A zoom of 0 or less is ignored.
        g->base = g->now.transform;
        g->width /= zoom;
        g->height /= zoom;
    }
    return g;
}

t_jgraphics* jgraphics_create_internal(juce::Graphics& target, juce::AffineTransform transform,
                                       double width, double height) {
    t_jgraphics* g = new (std::nothrow) t_jgraphics;
    if (!g)
        return nullptr;
    // Borrowed: `own_target` stays empty, so the destructor restores the state of this target but
    // doesn't delete it.
    g->target = &target;
    target.saveState();
    g->base = g->now.transform = transform;
    g->width = width;
    g->height = height;
    return g;
}

t_jgraphics* jgraphics_reference(t_jgraphics* g) {
    if (g)
        ++g->references;
    return g;
}

void jgraphics_destroy(t_jgraphics* g) {
    if (g && --g->references == 0)
        delete g;
}

// The caller gets no reference of its own. Null for a context from `jgraphics_create_internal`,
// which has no surface.
t_jsurface* jgraphics_get_target(t_jgraphics* g) {
    return g ? g->surface : nullptr;
}

// The path is not part of the state, so it survives both save and restore.
void jgraphics_save(t_jgraphics* g) {
    if (!g)
        return;
    if (g->target)
        g->target->saveState();
    g->saved.push_back(g->now);
}

void jgraphics_restore(t_jgraphics* g) {
    // Inside a group, states saved before it are out of reach. If two states were saved,
    // `jgraphics_push_group` adds a third and notes depth 3, so a surplus restore at that size
    // does nothing.
    if (!g || g->saved.size() <= (g->groups.empty() ? 0 : g->groups.back().depth))
        return;
    if (g->target)
        g->target->restoreState();
    g->now = std::move(g->saved.back());
    g->saved.pop_back();
}

// Whole pixels as a rectangle: whatever is drawn then is drawn faster.
void clip_to(t_jgraphics* g, const _rect& r) {
    const juce::AffineTransform& t = g->now.transform;
    const juce::Rectangle<float> whole((float)r.x, (float)r.y, (float)r.width, (float)r.height);
    // In the target's coordinates, and cut to the present clip. For a turned rectangle this is
    // only the box around it.
    const juce::Rectangle<float> area =
        whole.transformedBy(t).getIntersection(g->target->getClipBounds().toFloat());
    const juce::Rectangle<int> pixels = area.toNearestIntEdges();
    // Float arithmetic seldom hits a whole number exactly, so a thousandth of a pixel still counts
    // as one.
    const auto differs = [](float edge, int pixel) {
        return std::fabs(edge - (float)pixel) > 1e-3f;
    };
    // No turning or shearing, so the rectangle stays one in the target. From 10, 20 wide, a scale
    // of 1.5 gives edges at 15 and 45 and takes the short way; 1.25 gives 12.5 and 37.5 and needs
    // the path.
    const bool upright = t.mat01 == 0 && t.mat10 == 0;
    if (upright && !differs(area.getX(), pixels.getX()) && !differs(area.getY(), pixels.getY()) &&
        !differs(area.getRight(), pixels.getRight()) &&
        !differs(area.getBottom(), pixels.getBottom())) {
        g->target->reduceClipRegion(pixels);
        return;
    }
    // The coarse cut to whole pixels comes first, so the path below has only that box to deal
    // with. The path then trims the edges, or the corners of a turned rectangle.
    g->target->reduceClipRegion(area.getSmallestIntegerContainer());
    juce::Path outline;
    outline.addRectangle(upright ? area : whole);
    // `area` has been transformed already and must not be again. A turned rectangle goes in as the
    // caller gave it, together with its transform.
    g->target->reduceClipRegion(outline, upright ? juce::AffineTransform() : t);
}

void jgraphics_clip(t_jgraphics* g, double x, double y, double width, double height) {
    if (!g || !g->target)
        return;
    clip_to(g, {x, y, width, height});
}

// --- Groups

void jgraphics_push_group(t_jgraphics* g) {
    if (!g)
        return;
    // Saved while the old target is still in place, and before the depth is taken. `end_group`
    // undoes exactly this save last.
    jgraphics_save(g);
    t_jgraphics::group group{};
    group.before = g->target;
    group.depth = g->saved.size();
    if (g->target) {
        // The surface covers only what can be seen through the present clip, not the whole target.
        const juce::Rectangle<int> area = g->target->getClipBounds();
        // As sharp as the screen.
        const float scale =
            std::clamp(g->target->getInternalContext().getPhysicalPixelScaleFactor(), 1.0f, 8.0f);
        // Leads from the surface's pixels to the earlier target. At scale 2 with the area at 100,
        // 50, pixel 20, 10 belongs at 110, 55.
        group.place = juce::AffineTransform::scale(1 / scale).translated((float)area.getX(),
                                                                         (float)area.getY());
        group.surface =
            jgraphics_image_surface_create(SURFACE_ARGB, (long)std::ceil(area.getWidth() * scale),
                                           (long)std::ceil(area.getHeight() * scale));
        if (group.surface) {
            group.target = std::make_unique<juce::Graphics>(group.surface->image);
            // The inverse lets drawing go on in the earlier target's coordinates, so
            // `now.transform` needs no change inside the group.
            group.target->addTransform(group.place.inverted());
        }
        // Null if the surface couldn't be made. Drawing then goes nowhere until the group ends,
        // instead of landing in the earlier target.
        g->target = group.target.get();
    }
    // Pushed even without a target or surface, so that each push still has its pop.
    g->groups.push_back(std::move(group));
}

// Ends the innermost group and everything saved in it. The surface is the caller's.
static t_jsurface* end_group(t_jgraphics* g, juce::AffineTransform& place) {
    if (!g || g->groups.empty())
        return nullptr;
    // Drops states the caller left saved within the group. This must happen while `target` is
    // still the group's, because they were saved there.
    while (g->saved.size() > g->groups.back().depth)
        jgraphics_restore(g);
    // The order matters from here. The group leaves the list before the last restore, as
    // `jgraphics_restore` refuses to go below the depth of an open group. The earlier target is
    // back by then too, since that is where `jgraphics_push_group` saved.
    const t_jgraphics::group ended = std::move(g->groups.back());
    g->groups.pop_back();
    g->target = ended.before;
    jgraphics_restore(g);
    place = ended.place;
    return ended.surface;
}

t_jpattern* jgraphics_pop_group(t_jgraphics* g) {
    juce::AffineTransform place;
    t_jsurface* s = end_group(g, place);
    t_jpattern* p = jgraphics_pattern_create_for_surface(s);
    // The pattern took a reference of its own, so the one handed over by `end_group` is given up.
    jgraphics_surface_destroy(s);
    // `jgraphics_set_source` will append the current transform. Its inverse cancels that, so with
    // an unchanged matrix the image lands exactly where the group was drawn.
    if (p)
        p->transform = place.followedBy(g->now.transform.inverted());
    return p;
}

// The source is a copy of the pattern's fill, so the pattern can go at once. When there was no
// surface the source stays as it was.
void jgraphics_pop_group_to_source(t_jgraphics* g) {
    t_jpattern* p = jgraphics_pop_group(g);
    jgraphics_set_source(g, p);
    jgraphics_pattern_destroy(p);
}

t_jsurface* jgraphics_pop_group_surface(t_jgraphics* g) {
    juce::AffineTransform place;
    t_jsurface* s = end_group(g, place);
    // Where the earlier target's origin lies in the surface's pixels. At scale 2 with the area at
    // 100, 50 that is -200, -100.
    const auto origin = juce::Point<float>().transformedBy(place.inverted());
    jgraphics_surface_set_device_offset(s, origin.x, origin.y);
    return s;
}

// Inside a group this is the group's surface, which is null if none could be made. The caller gets
// no reference.
t_jsurface* jgraphics_get_group_target(t_jgraphics* g) {
    return g && !g->groups.empty() ? g->groups.back().surface : jgraphics_get_target(g);
}

// --- Transforms. The newest one is applied to the caller's coordinates first.

static void add_transform(t_jgraphics* g, const juce::AffineTransform& t) {
    if (g)
        g->now.transform = t.followedBy(g->now.transform);
}

void jgraphics_scale(t_jgraphics* g, double x, double y) {
    add_transform(g, juce::AffineTransform::scale((float)x, (float)y));
}

void jgraphics_translate(t_jgraphics* g, double x, double y) {
    add_transform(g, juce::AffineTransform::translation((float)x, (float)y));
}

void jgraphics_rotate(t_jgraphics* g, double angle) {
    add_transform(g, juce::AffineTransform::rotation((float)angle));
}

void jgraphics_transform(t_jgraphics* g, const jgraphics_matrix* m) {
    if (m)
        add_transform(g, affine(*m));
}

// Replaces all that was added since `base`, but keeps `base` itself: the offset, zoom or transform
// given on creation.
void jgraphics_set_matrix(t_jgraphics* g, const jgraphics_matrix* m) {
    if (g && m)
        g->now.transform = affine(*m).followedBy(g->base);
}

void jgraphics_get_matrix(t_jgraphics* g, jgraphics_matrix* m) {
    if (!m)
        return;
    jgraphics_matrix_init_identity(m);
    // Takes `base` out again, so a matrix just set reads back the same but for float rounding.
    if (g)
        *m = matrix(g->now.transform.followedBy(g->base.inverted()));
}

void jgraphics_identity_matrix(t_jgraphics* g) {
    if (g)
        g->now.transform = g->base;
}

// The result includes `base`, unlike what `jgraphics_get_matrix` tells. It is in the target's
// coordinates, those of `g->path`.
void jgraphics_user_to_device(t_jgraphics* g, double* x, double* y) {
    if (g && x && y)
        g->now.transform.transformPoint(*x, *y);
}

void jgraphics_device_to_user(t_jgraphics* g, double* x, double* y) {
    if (g && x && y)
        g->now.transform.inverted().transformPoint(*x, *y);
}

// The values come row by row: x becomes xx * x + xy * y + x0, and y becomes yx * x + yy * y + y0.
void jgraphics_matrix_init(jgraphics_matrix* m, double xx, double xy, double x0, double yx,
                           double yy, double y0) {
    if (m)
        *m = {xx, xy, x0, yx, yy, y0};
}

void jgraphics_matrix_init_identity(jgraphics_matrix* m) {
    jgraphics_matrix_init(m, 1, 0, 0, 0, 1, 0);
}

void jgraphics_matrix_init_translate(jgraphics_matrix* m, double x, double y) {
    jgraphics_matrix_init(m, 1, 0, x, 0, 1, y);
}

void jgraphics_matrix_init_scale(jgraphics_matrix* m, double x, double y) {
    jgraphics_matrix_init(m, x, 0, 0, 0, y, 0);
}

// A positive angle, in radians, turns the x axis towards the y axis: a quarter turn takes 1, 0 to
// 0, 1.
void jgraphics_matrix_init_rotate(jgraphics_matrix* m, double angle) {
    jgraphics_matrix_init(m, std::cos(angle), -std::sin(angle), 0, std::sin(angle), std::cos(angle),
                          0);
}

void jgraphics_matrix_multiply(jgraphics_matrix* result, const jgraphics_matrix* a,
                               const jgraphics_matrix* b) {
    // `a` acts first, then `b`. Moving by 10 and then scaling by 2 gives x0 = 2 * 10 = 20, so 1
    // goes to 22. `result` may be `a` or `b`, as all six values are worked out before they are
    // stored; the three functions below use that.
    if (!result || !a || !b)
        return;
    *result = {b->xx * a->xx + b->xy * a->yx,         b->xx * a->xy + b->xy * a->yy,
               b->xx * a->x0 + b->xy * a->y0 + b->x0, b->yx * a->xx + b->yy * a->yx,
               b->yx * a->xy + b->yy * a->yy,         b->yx * a->x0 + b->yy * a->y0 + b->y0};
}

// As for contexts: what is added is applied first.
void jgraphics_matrix_translate(jgraphics_matrix* m, double x, double y) {
    jgraphics_matrix first;
    jgraphics_matrix_init_translate(&first, x, y);
    jgraphics_matrix_multiply(m, &first, m);
}

void jgraphics_matrix_scale(jgraphics_matrix* m, double x, double y) {
    jgraphics_matrix first;
    jgraphics_matrix_init_scale(&first, x, y);
    jgraphics_matrix_multiply(m, &first, m);
}

void jgraphics_matrix_rotate(jgraphics_matrix* m, double angle) {
    jgraphics_matrix first;
    jgraphics_matrix_init_rotate(&first, angle);
    jgraphics_matrix_multiply(m, &first, m);
}

// Returns 0 when done. For -1 the matrix is left as it was: a determinant of 0 means that it
// flattens the plane and can't be undone.
long jgraphics_matrix_invert(jgraphics_matrix* m) {
    if (!m)
        return -1;
    const double d = m->xx * m->yy - m->xy * m->yx;
    if (d == 0 || !std::isfinite(d))
        return -1;
    // Scaling by 2 with x0 = 10 has d = 4 and turns into a scale of 0.5 with x0 = (0 - 2 * 10) / 4
    // = -5, which takes 22 back to 6.
    const jgraphics_matrix t = *m;
    *m = {t.yy / d,  -t.xy / d, (t.xy * t.y0 - t.yy * t.x0) / d,
          -t.yx / d, t.xx / d,  (t.yx * t.x0 - t.xx * t.y0) / d};
    return 0;
}

void jgraphics_matrix_transform_point(const jgraphics_matrix* m, double* x, double* y) {
    if (!m || !x || !y)
        return;
    // The second row needs the old x, which the first has overwritten by then.
    const double from = *x;
    *x = m->xx * from + m->xy * *y + m->x0;
    *y = m->yx * from + m->yy * *y + m->y0;
}

// --- Sources

void jgraphics_set_source_rgba(t_jgraphics* g, double red, double green, double blue,
                               double alpha) {
    const _jrgba color{red, green, blue, alpha};
    jgraphics_set_source_jrgba(g, &color);
}

void jgraphics_set_source_rgb(t_jgraphics* g, double red, double green, double blue) {
    jgraphics_set_source_rgba(g, red, green, blue, 1);
}

// A new fill replaces a gradient or image together with its transform.
void jgraphics_set_source_jrgba(t_jgraphics* g, const _jrgba* color) {
    if (g && color)
        g->now.source = juce::FillType(juce_color_from_jrgba(*color));
}

void jgraphics_set_source(t_jgraphics* g, t_jpattern* p) {
    if (!g || !p)
        return;
    g->now.source = p->fill;
    // The transform is fixed at this moment. Later changes to the context's matrix or to the
    // pattern don't move the source; set it again for that.
    g->now.source.transform = p->transform.followedBy(g->now.transform);
    g->now.repeats = p->repeats;
}

void jgraphics_set_source_surface(t_jgraphics* g, t_jsurface* s, double x, double y) {
    if (!g || !s || !s->image.isValid())
        return;
    // `x` and `y` place the image's corner in the caller's coordinates, under the matrix in force
    // now.
    g->now.source = juce::FillType(
        s->image,
        juce::AffineTransform::translation((float)x, (float)y).followedBy(g->now.transform));
    g->now.repeats = false;
}

// The source comes with its transform to the other context's target, which isn't adapted to the
// matrix of `g`.
void jgraphics_set_source_shared(t_jgraphics* g, t_jgraphics* other) {
    if (!g || !other)
        return;
    g->now.source = other->now.source;
    g->now.repeats = other->now.repeats;
}

// Works on plain colours only; gradients and images stay as they are. Each part is multiplied,
// then added to, then limited: 0.8 with factor 0.5 gives about 0.4, and adding 0.7 to that ends at
// 1.
static void change_source(t_jgraphics* g, const _jrgba& factor, const _jrgba& sum) {
    if (!g || !g->now.source.isColour())
        return;
    const _jrgba c = jrgba_from_juce_color(g->now.source.colour);
    const auto limit = [](double v) { return std::clamp(v, 0.0, 1.0); };
    const _jrgba changed{
        limit(c.red * factor.red + sum.red), limit(c.green * factor.green + sum.green),
        limit(c.blue * factor.blue + sum.blue), limit(c.alpha * factor.alpha + sum.alpha)};
    jgraphics_set_source_jrgba(g, &changed);
}

void jgraphics_scale_source_rgba(t_jgraphics* g, double red, double green, double blue,
                                 double alpha) {
    change_source(g, {red, green, blue, alpha}, {0, 0, 0, 0});
}

void jgraphics_translate_source_rgba(t_jgraphics* g, double red, double green, double blue,
                                     double alpha) {
    change_source(g, {1, 1, 1, 1}, {red, green, blue, alpha});
}

// --- Patterns

static t_jpattern* new_pattern(long type, const juce::FillType& fill) {
    t_jpattern* p = new (std::nothrow) t_jpattern;
    if (p) {
        p->type = type;
        p->fill = fill;
    }
    return p;
}

t_jpattern* jgraphics_pattern_create_rgba(double red, double green, double blue, double alpha) {
    return new_pattern(PATTERN_COLOR,
                       juce::FillType(juce_color_from_jrgba({red, green, blue, alpha})));
}

t_jpattern* jgraphics_pattern_create_for_surface(t_jsurface* s) {
    if (!s || !s->image.isValid())
        return nullptr;
    t_jpattern* p = new_pattern(PATTERN_SURFACE, juce::FillType(s->image, {}));
    // Keeps the surface for `jgraphics_pattern_get_surface`. The pattern's destructor drops this
    // reference.
    if (p)
        p->surface = jgraphics_surface_reference(s);
    return p;
}

// The first point is the start of a linear gradient or the centre of a radial one, the second its
// end or a point on the edge. Until a stop is added the gradient is transparent.
static t_jpattern* new_gradient(long type, double x0, double y0, double x1, double y1) {
    juce::ColourGradient gradient;
    gradient.point1 = {(float)x0, (float)y0};
    gradient.point2 = {(float)x1, (float)y1};
    gradient.isRadial = type == PATTERN_RADIAL;
    gradient.addColour(0, {}); // JUCE needs one
    return new_pattern(type, juce::FillType(gradient));
}

t_jpattern* jgraphics_pattern_create_linear(double x0, double y0, double x1, double y1) {
    return new_gradient(PATTERN_LINEAR, x0, y0, x1, y1);
}

t_jpattern* jgraphics_pattern_create_radial(double x, double y, double edgex, double edgey) {
    return new_gradient(PATTERN_RADIAL, x, y, edgex, edgey);
}

void jgraphics_pattern_add_color_stop_rgba(t_jpattern* p, double offset, double red, double green,
                                           double blue, double alpha) {
    // NaN would pass through the clamp and break the order of the stops. Patterns that aren't
    // gradients have nowhere to put a stop.
    if (!p || !p->fill.isGradient() || std::isnan(offset))
        return;
    // Stops may come in any order and are sorted by place. Two at the same place both stay, in the
    // order they were added, which allows a hard edge.
    p->stops.emplace(std::clamp(offset, 0.0, 1.0),
                     juce_color_from_jrgba({red, green, blue, alpha}));
    juce::ColourGradient& gradient = *p->fill.gradient;
    // Built anew from `stops`, which drops the placeholder of `new_gradient` and the old copy of
    // the first colour. Red at 0.25 and blue at 0.75 become red at 0, red at 0.25 and blue at
    // 0.75.
    gradient.clearColours();
    gradient.addColour(0, p->stops.begin()->second); // the outer colours go on to the ends
    for (const auto& [place, color] : p->stops)
        gradient.addColour(place, color);
}

t_jpattern* jgraphics_pattern_reference(t_jpattern* p) {
    if (p)
        ++p->references;
    return p;
}

void jgraphics_pattern_destroy(t_jpattern* p) {
    if (p && --p->references == 0)
        delete p;
}

long jgraphics_pattern_get_type(t_jpattern* p) {
    return p ? p->type : (long)PATTERN_COLOR;
}

// Borrowed from the pattern: take a reference to keep it longer. Null for colours and gradients.
t_jsurface* jgraphics_pattern_get_surface(t_jpattern* p) {
    return p ? p->surface : nullptr;
}

// Only repeating is told apart. Any other mode is stored as not repeating and reads back as
// `EXTEND_NONE`.
void jgraphics_pattern_set_extend(t_jpattern* p, long extend) {
    if (p)
        p->repeats = extend == EXTEND_REPEAT;
}

long jgraphics_pattern_get_extend(t_jpattern* p) {
    return p && p->repeats ? EXTEND_REPEAT : EXTEND_NONE;
}

// Leads from the pattern's coordinates to the caller's. It takes effect at the next
// `jgraphics_set_source`, not on a source already set.
void jgraphics_pattern_set_matrix(t_jpattern* p, const jgraphics_matrix* m) {
    if (p && m)
        p->transform = affine(*m);
}

void jgraphics_pattern_get_matrix(t_jpattern* p, jgraphics_matrix* m) {
    if (m)
        *m = matrix(p ? p->transform : juce::AffineTransform());
}

// As with contexts, the new step applies before what the pattern already has; the same goes for
// scaling and rotating.
void jgraphics_pattern_translate(t_jpattern* p, double x, double y) {
    if (p)
        p->transform =
            juce::AffineTransform::translation((float)x, (float)y).followedBy(p->transform);
}

void jgraphics_pattern_scale(t_jpattern* p, double x, double y) {
    if (p)
        p->transform = juce::AffineTransform::scale((float)x, (float)y).followedBy(p->transform);
}

void jgraphics_pattern_rotate(t_jpattern* p, double angle) {
    if (p)
        p->transform = juce::AffineTransform::rotation((float)angle).followedBy(p->transform);
}

// --- Lines

void jgraphics_set_line_width(t_jgraphics* g, double width) {
    if (g)
        g->now.linewidth = width;
}

double jgraphics_get_line_width(t_jgraphics* g) {
    return g ? g->now.linewidth : 0;
}

void jgraphics_set_line_cap(t_jgraphics* g, long cap) {
    if (g)
        g->now.linecap = cap;
}

long jgraphics_get_line_cap(t_jgraphics* g) {
    return g ? g->now.linecap : 0;
}

void jgraphics_set_line_join(t_jgraphics* g, long join) {
    if (g)
        g->now.linejoin = join;
}

long jgraphics_get_line_join(t_jgraphics* g) {
    return g ? g->now.linejoin : 0;
}

// Only 1 chooses even-odd; every other value turns it off.
void jgraphics_set_fill_rule(t_jgraphics* g, long rule) {
    if (g)
        g->now.evenodd = rule == 1;
}

long jgraphics_get_fill_rule(t_jgraphics* g) {
    return g && g->now.evenodd;
}

void jgraphics_set_dash(t_jgraphics* g, const double* lengths, long count, double offset) {
    if (!g)
        return;
    // Replaces the old pattern, so a null list or a count of 0 takes the dashes away. Negative
    // lengths become 0.
    g->now.dash.clear();
    g->now.dashoffset = offset;
    for (long i = 0; lengths && i < count; ++i)
        g->now.dash.push_back((float)std::max(lengths[i], 0.0));
}

// --- Text

void jgraphics_select_font_face(t_jgraphics* g, const char* name, long slant, long weight) {
    if (!g)
        return;
    // No name, or an empty one, falls back to the font that a new context starts with. The size
    // and underline are left alone.
    g->now.fontname = name && *name ? gensym(name) : "Arial"_sym;
    g->now.slant = slant != 0;
    g->now.weight = weight != 0;
}

void jgraphics_set_font_size(t_jgraphics* g, double size) {
    if (g)
        g->now.fontsize = size;
}

void jgraphics_set_underline(t_jgraphics* g, long on) {
    if (g)
        g->now.underline = on != 0;
}

// Copies the settings, so the context doesn't hold on to the font afterwards.
void jgraphics_select_jfont(t_jgraphics* g, t_jfont* font) {
    if (!g || !font)
        return;
    g->now.fontname = font->name;
    g->now.slant = font->slant;
    g->now.weight = font->weight;
    g->now.fontsize = font->size;
    g->now.underline = font->underline;
}

// Puts together a temporary font from the current state. It is looked up again for each call, so a
// change of name or size holds for the next text without further steps.
static void use_font(t_jgraphics* g, t_jfont& font) {
    font.name = g->now.fontname;
    font.slant = g->now.slant;
    font.weight = g->now.weight;
    font.size = g->now.fontsize;
    font.underline = g->now.underline;
    font.font = find_font(font.name, font.slant, font.weight, font.size, font.underline);
}

void jgraphics_font_extents(t_jgraphics* g, jfont_extents_data* extents) {
    t_jfont font;
    if (g)
        use_font(g, font);
    // Measuring needs no target. Without a context the null font is passed on, as `font` hasn't
    // been filled in.
    jfont_extents(g ? &font : nullptr, extents);
}

void jgraphics_text_measure(t_jgraphics* g, const char* text, double* width, double* height) {
    t_jfont font;
    if (g)
        use_font(g, font);
    jfont_text_measure(g ? &font : nullptr, text, width, height);
}

void jgraphics_text_measuretext_wrapped(t_jgraphics* g, const char* text, double wrapwidth,
                                        long includewhitespace, double* width, double* height,
                                        long* lines) {
    t_jfont font;
    if (g)
        use_font(g, font);
    jfont_text_measuretext_wrapped(g ? &font : nullptr, text, wrapwidth, includewhitespace, width,
                                   height, lines);
}

// Calls put(font, text, x, y) with the current point and moves that point behind the text.
template <class Put> static void put_text(t_jgraphics* g, const char* text, Put put) {
    t_jfont font;
    use_font(g, font);
    broken_text broken;
    // Broken without a width limit. Both callers use only the first line, up to `lines[0].end`.
    break_text(font.font, text, no_wrap, broken);
    double x, y;
    jgraphics_get_current_point(g, &x, &y);
    // Called before the point moves, as `x` and `y` are where this text starts. Moving by the full
    // width lets the next text follow on directly.
    put(font.font, broken, (float)x, (float)y);
    jgraphics_move_to(g, x + broken.lines[0].full_width, y);
}

void jgraphics_show_text(t_jgraphics* g, const char* text) {
    if (!g || !g->target || !text)
        return;
    put_text(g, text, [&](const juce::Font& font, const broken_text& broken, float x, float y) {
        g->target->setFillType(g->now.source);
        draw_glyphs(*g->target, g->now.transform, font, broken, 0, broken.lines[0].end, x, y);
    });
}

// Works without a target, since it only adds to the path. The glyphs are laid out in the caller's
// coordinates, and the path is kept in the target's, hence the transform.
void jgraphics_text_path(t_jgraphics* g, const char* text) {
    if (!g || !text)
        return;
    put_text(g, text, [&](const juce::Font& font, const broken_text& broken, float x, float y) {
        juce::Path outline;
        add_glyphs(outline, font, broken, 0, broken.lines[0].end, x, y);
        g->path.addPath(outline, g->now.transform);
    });
}

long jgraphics_system_canantialiastexttotransparentbg() {
    return 1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
