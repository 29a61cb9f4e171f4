// Drawing with a pen, for old plug-ins.
#include "zub/quickdraw.h"

#include "graphics/context.h"
#include "graphics/quickdraw.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <memory>
#include <mutex>
#include <new>
#include <vector>

// --- Pens

namespace {
// Places are in the caller's coordinates; the context's transform is applied when a shape is
// filled. `share` scales the opacity in target_for, and white leaves it as it is.
struct Pen {
    explicit Pen(t_jgraphics* context) : g(context) {}

    t_jgraphics* g; // null: draws nothing
    qd_point place{0, 0};
    short width = 1, height = 1;
    _jrgba fore{0, 0, 0, 1}, back{1, 1, 1, 1}, share{1, 1, 1, 1};
};
} // namespace

static Pen s_idle{nullptr}; // while there is no context
// Never null: either s_idle or the newest in s_pens. So the functions below use it unchecked.
static Pen* s_pen = &s_idle;

static std::mutex s_lock; // guards the next: contexts of other threads end, too
// Never destroyed, so that a context that ends while the program's statics go can still be
// forgotten. The pointers keep each pen in place as the list grows, since s_pen and callers hold
// its address.
static auto& s_pens = *new std::vector<std::unique_ptr<Pen>>; // the newest last
static std::atomic<bool> s_used;

void quickdraw_forget(const t_jgraphics* g) {
    if (!s_used)
        return;
    std::lock_guard hold(s_lock);
    const auto gone = [g](const auto& pen) { return pen->g == g; };
    // s_pen may point at a pen just erased, so it moves to the newest left. An idle one stays
    // idle: after qd_new(nullptr), no older pen comes back.
    if (std::erase_if(s_pens, gone) && s_pen != &s_idle)
        s_pen = s_pens.empty() ? &s_idle : s_pens.back().get();
}

static void copy_state(const Pen& from, Pen& to) {
    t_jgraphics* const g = to.g;
    // This takes the context along, too, so it is put back; otherwise `to` would draw into the
    // wrong one.
    to = from;
    to.g = g;
}

void qd_initialize() {
    copy_state(Pen(nullptr), *s_pen);
}

void* qd_new(t_jgraphics* g) {
    // Comes first so that a null context leaves no pen in use. A second pen for the same context
    // is a further entry, and quickdraw_forget removes them together.
    s_pen = &s_idle;
    if (!g)
        return nullptr;
    std::lock_guard hold(s_lock);
    s_used = true;
    return s_pen = s_pens.emplace_back(std::make_unique<Pen>(g)).get();
}

// A pen goes with its context, but who made it may still know it.
void qd_copystate(void* from, void* to) {
    std::lock_guard hold(s_lock);
    // Only compares addresses, so a pen that has gone isn't touched. Null isn't in the list
    // either, and then nothing is copied.
    const auto lives = [](const void* x) {
        return std::any_of(s_pens.begin(), s_pens.end(),
                           [x](const auto& pen) { return pen.get() == x; });
    };
    if (lives(from) && lives(to))
        copy_state(*(Pen*)from, *(Pen*)to);
}

void qd_PenNormal() {
    qd_PenSize(1, 1);
}

void qd_PenSize(short width, short height) {
    s_pen->width = std::max<short>(width, 0);
    s_pen->height = std::max<short>(height, 0);
}

static short to_short(double value) {
    constexpr double limit = std::numeric_limits<short>::max();
    // Halves go away from zero, and the ends hold: 2.5 gives 3, 40000 gives 32767. NaN is caught
    // first, because clamp would let it through to a cast without a defined result.
    return std::isnan(value) ? 0 : (short)std::clamp(std::round(value), -limit - 1, limit);
}

void qd_MoveTo(short x, short y) {
    s_pen->place = {y, x};
}

void qd_Move(short dx, short dy) {
    // The sum is an int, so 32000 + 1000 doesn't wrap but ends at 32767.
    qd_MoveTo(to_short(s_pen->place.h + dx), to_short(s_pen->place.v + dy));
}

void qd_GetPenLoc(qd_point* place) {
    if (place)
        *place = s_pen->place;
}

// --- Colours

void qd_JRGBAToRGBColor(const _jrgba* from, qd_color* to) {
    const auto part = [](double value) {
        // NaN fails the comparison and becomes 0. 0.5 gives 32767.5, rounded to 32768. Alpha is
        // dropped.
        return (uint16_t)std::lround((value > 0 ? std::min(value, 1.0) : 0) * 65535);
    };
    if (from && to)
        *to = {part(from->red), part(from->green), part(from->blue)};
}

// The alpha becomes 1, so setting a pen colour this way also undoes transparency set through a
// _jrgba. A null on either side changes nothing.
void qd_RGBColorToJRGBA(const qd_color* from, _jrgba* to) {
    if (from && to)
        *to = {from->red / 65535.0, from->green / 65535.0, from->blue / 65535.0, 1};
}

void qd_Black() {
    s_pen->fore = {0, 0, 0, 1};
}

void qd_White() {
    s_pen->fore = {1, 1, 1, 1};
}

void qd_RGBForeColor(const qd_color* color) {
    qd_RGBColorToJRGBA(color, &s_pen->fore);
}

void qd_RGBBackColor(const qd_color* color) {
    qd_RGBColorToJRGBA(color, &s_pen->back);
}

void qd_OpColor(const qd_color* color) {
    qd_RGBColorToJRGBA(color, &s_pen->share);
}

void qd_GetForeColor(qd_color* color) {
    qd_JRGBAToRGBColor(&s_pen->fore, color);
}

void qd_GetBackColor(qd_color* color) {
    qd_JRGBAToRGBColor(&s_pen->back, color);
}

void qd_GetPortOpColor(qd_color* color) {
    qd_JRGBAToRGBColor(&s_pen->share, color);
}

static void copy_color(const _jrgba* from, _jrgba* to) {
    if (from && to)
        *to = *from;
}

void qd_SetForeJColor(const _jrgba* color) {
    copy_color(color, &s_pen->fore);
}

void qd_GetForeJColor(_jrgba* color) {
    copy_color(&s_pen->fore, color);
}

void qd_SetBackJColor(const _jrgba* color) {
    copy_color(color, &s_pen->back);
}

void qd_GetBackJColor(_jrgba* color) {
    copy_color(&s_pen->back, color);
}

void qd_SetOpJColor(const _jrgba* color) {
    copy_color(color, &s_pen->share);
}

void qd_GetOpJColor(_jrgba* color) {
    copy_color(&s_pen->share, color);
}

void qd_BoxcolorIndexForeColor(long index) {
    uint16_t rgb[3];
    palette_getcolor(s_pen->g, index, rgb);
    const qd_color color{rgb[0], rgb[1], rgb[2]};
    qd_RGBForeColor(&color);
}

// --- Shapes

using Area = juce::Rectangle<float>;

// Null when nothing can be drawn. What the context's owner draws with stays as it is.
static juce::Graphics* target_for(_jrgba color) {
    juce::Graphics* const target = s_pen->g ? s_pen->g->target : nullptr;
    if (!target)
        return nullptr;
    const _jrgba& share = s_pen->share;
    // The mean of the three parts scales the opacity: at 0.5 each, an alpha of 0.8 becomes 0.4.
    // `color` is a copy, so the pen's own colour doesn't fade from call to call.
    color.alpha *= std::clamp((share.red + share.green + share.blue) / 3, 0.0, 1.0);
    target->setFillType(juce_color_from_jrgba(color));
    return target;
}

// Changes its own copy of the path. Callers must pass untransformed coordinates, or the transform
// would count twice.
static void fill(juce::Path path, const _jrgba& color) {
    juce::Graphics* const target = target_for(color);
    if (!target)
        return;
    path.applyTransform(s_pen->g->now.transform);
    if (!path.isEmpty() && is_within_reach(path))
        target->fillPath(path);
}

static void fill(const Area& area, const _jrgba& color) {
    const juce::AffineTransform* const t = s_pen->g ? &s_pen->g->now.transform : nullptr;
    // Without rotation or shear a rectangle stays one; otherwise it needs a path. An idle pen goes
    // that way, too, and stops at the null target.
    if (t && t->mat01 == 0 && t->mat10 == 0) {
        if (juce::Graphics* const target = target_for(color))
            target->fillRect(area.transformedBy(*t)); // with even edges
        return;
    }
    juce::Path path;
    path.addRectangle(area);
    fill(path, color);
}

// Empty, as old plug-ins expect, when a side isn't beyond its opposite one.
static Area area_of(const qd_rect* r) {
    return r && r->right > r->left && r->bottom > r->top
               ? Area::leftTopRightBottom(r->left, r->top, r->right, r->bottom)
               : Area();
}

// What the pen leaves within the edge of a shape.
static Area inside(const Area& area) {
    // At most half of a side goes at each end, so the size can't turn negative: 10 wide leaves 6
    // with a pen of 2, and 0 with a pen of 8.
    return area.reduced(std::min(area.getWidth() / 2, (float)s_pen->width),
                        std::min(area.getHeight() / 2, (float)s_pen->height));
}

// What the pen, which hangs to the right and below its place, covers on its way.
static juce::Path swept(juce::Point<float> from, juce::Point<float> to) {
    if (from.y > to.y)
        std::swap(from, to);
    const auto w = (float)s_pen->width, h = (float)s_pen->height;
    juce::Path path;
    path.startNewSubPath(from);
    path.lineTo(from.x + w, from.y);
    if (to.x >= from.x) {
        path.lineTo(to.x + w, to.y);
        path.lineTo(to.x + w, to.y + h);
        path.lineTo(to.x, to.y + h);
        path.lineTo(from.x, from.y + h);
    } else {
        path.lineTo(from.x + w, from.y + h);
        path.lineTo(to.x + w, to.y + h);
        path.lineTo(to.x, to.y + h);
        path.lineTo(to.x, to.y);
    }
    path.closeSubPath();
    return path;
}

struct qd_poly {
    std::vector<juce::Line<float>> lines;
};

struct qd_region {
    juce::Path outline;
};

// Doesn't own the polygon: the caller has it from qd_OpenPoly and gives it to qd_KillPoly. Regions
// work the same way.
static qd_poly* s_openpoly; // no line is seen meanwhile
static qd_region* s_openregion;

static void add_line(juce::Path& path, const juce::Line<float>& line) {
    // A line that starts where the last one ended goes on with the outline; another closes it and
    // begins anew. (0, 0) to (10, 0) to (10, 10), then (20, 20) to (30, 20), makes a closed
    // triangle and the start of a second outline.
    if (path.isEmpty() || path.getCurrentPosition() != line.getStart()) {
        if (!path.isEmpty())
            path.closeSubPath();
        path.startNewSubPath(line.getStart());
    }
    path.lineTo(line.getEnd());
}

void qd_LineTo(short x, short y) {
    const juce::Point<float> from(s_pen->place.h, s_pen->place.v), to(x, y);
    // After `from` is taken, or the line would have no length. The pen moves while recording, too,
    // so that relative lines go on from there.
    qd_MoveTo(x, y);
    if (s_openpoly)
        s_openpoly->lines.emplace_back(from, to);
    if (s_openregion)
        add_line(s_openregion->outline, {from, to});
    if (!s_openpoly && !s_openregion)
        fill(swept(from, to), s_pen->fore);
}

void qd_Line(short dx, short dy) {
    qd_LineTo(to_short(s_pen->place.h + dx), to_short(s_pen->place.v + dy));
}

void qd_LineSegment(short x1, short y1, short x2, short y2) {
    qd_MoveTo(x1, y1);
    qd_LineTo(x2, y2);
}

void qd_EraseRect(const qd_rect* r) {
    fill(area_of(r), s_pen->back);
}

void qd_PaintRect(const qd_rect* r) {
    fill(area_of(r), s_pen->fore);
}

void qd_PaintTRect(const qd_trect* r) {
    if (r && r->right > r->left && r->bottom > r->top)
        fill(Area::leftTopRightBottom((float)r->left, (float)r->top, (float)r->right,
                                      (float)r->bottom),
             s_pen->fore);
}

// The ring between the shape in the rectangle and the one that the pen leaves inside.
template <class Add> static void frame(const qd_rect* r, Add add) {
    const Area outer = area_of(r), inner = inside(outer);
    if (outer.isEmpty())
        return;
    // An open region takes the outer outline alone, whatever the pen's size, and nothing is drawn.
    if (s_openregion)
        return add(s_openregion->outline, outer);
    juce::Path ring;
    // Even-odd filling turns the second shape into a hole. When the pen leaves nothing inside, the
    // whole shape is filled.
    ring.setUsingNonZeroWinding(false);
    add(ring, outer);
    if (!inner.isEmpty())
        add(ring, inner);
    fill(ring, s_pen->fore);
}

void qd_FrameRect(const qd_rect* r) {
    frame(r, [](juce::Path& path, const Area& area) { path.addRectangle(area); });
}

static void add_oval(juce::Path& path, const Area& area) {
    path.addEllipse(area);
}

void qd_PaintOval(const qd_rect* r) {
    juce::Path path;
    add_oval(path, area_of(r));
    fill(path, s_pen->fore);
}

void qd_FrameOval(const qd_rect* r) {
    frame(r, add_oval);
}

// `edge`: how far it lies inside the shape that these ovals round.
static void add_round(juce::Path& path, const Area& area, short width, short height, float edge) {
    path.addRoundedRectangle(area.getX(), area.getY(), area.getWidth(), area.getHeight(),
                             std::max(0.0f, width / 2.0f - edge),
                             std::max(0.0f, height / 2.0f - edge), true, true, true, true);
}

void qd_PaintRoundRect(const qd_rect* r, short width, short height) {
    juce::Path path;
    add_round(path, area_of(r), width, height, 0);
    fill(path, s_pen->fore);
}

void qd_FrameRoundRect(const qd_rect* r, short width, short height) {
    // The inner shape starts further right by the pen's width, and add_round takes that off the
    // radii: corners 20 wide have a radius of 10 outside and, with a pen of 3, 7 inside.
    const float left = r ? r->left : 0;
    frame(r, [=](juce::Path& path, const Area& area) {
        add_round(path, area, width, height, area.getX() - left);
    });
}

// Degrees run clockwise from the top; a negative `angle` goes the other way. With `first` the arc
// begins an outline. Without it, the arc runs backwards and a line joins it to the current point.
static void add_arc(juce::Path& path, const Area& area, short start, short angle, bool first) {
    const float from = juce::degreesToRadians((float)start),
                to = juce::degreesToRadians((float)(start + std::clamp<int>(angle, -360, 360)));
    path.addCentredArc(area.getCentreX(), area.getCentreY(), area.getWidth() / 2,
                       area.getHeight() / 2, 0, first ? from : to, first ? to : from, first);
}

void qd_PaintArc(const qd_rect* r, short start, short angle) {
    const Area area = area_of(r);
    if (area.isEmpty() || !angle)
        return;
    juce::Path path;
    add_arc(path, area, start, angle, true);
    // By way of the centre, for a wedge instead of a piece cut off straight.
    path.lineTo(area.getCentre());
    path.closeSubPath();
    fill(path, s_pen->fore);
}

void qd_FrameArc(const qd_rect* r, short start, short angle) {
    const Area area = area_of(r);
    if (area.isEmpty() || !angle)
        return;
    juce::Path path;
    add_arc(path, area, start, angle, true);
    // Back along the inner edge, so that one outline encloses the band.
    add_arc(path, inside(area), start, angle, false);
    path.closeSubPath();
    fill(path, s_pen->fore);
}

void qd_GetCPixel(short x, short y, qd_color* color) {
    if (!color)
        return;
    *color = {};
    t_jgraphics* const g = s_pen->g;
    t_jsurface* const surface = jgraphics_get_group_target(g);
    if (!surface)
        return;
    // The middle of the pixel, so that small rounding errors in the transforms don't push floor to
    // a neighbour.
    double h = x + 0.5, v = y + 0.5;
    jgraphics_user_to_device(g, &h, &v);
    if (!g->groups.empty())
        g->groups.back().place.inverted().transformPoint(h, v);
    _jrgba found;
    jgraphics_image_surface_get_pixel(surface, (long)std::floor(h), (long)std::floor(v), &found);
    qd_JRGBAToRGBColor(&found, color);
}

void qd_SetCPixel(short x, short y, const qd_color* color) {
    _jrgba c;
    if (!color)
        return;
    qd_RGBColorToJRGBA(color, &c);
    // One unit in the caller's coordinates, so it grows with the context's scale.
    fill(Area(x, y, 1, 1), c);
}

// --- Polygons

qd_poly* qd_OpenPoly() {
    // Null when memory is short, and then no polygon records. One that was still open stops
    // recording but stays the caller's to delete.
    return s_openpoly = new (std::nothrow) qd_poly;
}

void qd_ClosePoly() {
    s_openpoly = nullptr;
}

void qd_KillPoly(qd_poly* poly) {
    // Before the delete, or the next qd_LineTo would write into freed memory.
    if (s_openpoly == poly)
        s_openpoly = nullptr;
    delete poly;
}

void qd_PaintPoly(qd_poly* poly) {
    if (!poly)
        return;
    juce::Path path;
    path.setUsingNonZeroWinding(false);
    for (const auto& line : poly->lines)
        add_line(path, line);
    fill(path, s_pen->fore);
}

void qd_FramePoly(qd_poly* poly) {
    if (!poly)
        return;
    juce::Path path; // all at once: where lines cross, a colour that lets through isn't laid twice
    // The sweeps overlap at corners. As they run the same way round, the default winding rule
    // joins them without holes. The pen's present size counts, not the one while recording.
    for (const auto& line : poly->lines)
        path.addPath(swept(line.getStart(), line.getEnd()));
    fill(path, s_pen->fore);
}

// --- Regions

qd_region* qd_OpenRgn() {
    s_openregion = new (std::nothrow) qd_region;
    // Even-odd, so that a shape framed within another while recording becomes a hole.
    if (s_openregion)
        s_openregion->outline.setUsingNonZeroWinding(false);
    return s_openregion;
}

void qd_CloseRgn(qd_region* region) {
    if (!region)
        return;
    // No later line has closed the last outline; left open, it would lack its last side in
    // qd_FrameRgn.
    if (!region->outline.isEmpty())
        region->outline.closeSubPath();
    if (s_openregion == region)
        s_openregion = nullptr;
}

void qd_DisposeRgn(qd_region* region) {
    if (s_openregion == region)
        s_openregion = nullptr;
    delete region;
}

void qd_PaintRgn(qd_region* region) {
    if (region)
        fill(region->outline, s_pen->fore);
}

void qd_FrameRgn(qd_region* region) {
    t_jgraphics* const g = s_pen->g;
    if (!region || !g || !g->target || !s_pen->width || !s_pen->height)
        return;
    juce::Path within = region->outline;
    within.applyTransform(g->now.transform);
    if (!is_within_reach(within))
        return;
    // The inner half of a line that is twice as wide. The pen may be wider than high.
    const auto w = (float)s_pen->width, h = (float)s_pen->height;
    // Scaling makes the pen square: with 4 by 2, an outline of 40 by 20 becomes 10 by 10 and gets
    // a line that reaches 1 to each side. Scaled back, it reaches 4 sideways and 2 up and down.
    // The last argument makes curves finer, to bear the enlargement.
    juce::Path edge = region->outline, line;
    edge.applyTransform(juce::AffineTransform::scale(1 / w, 1 / h));
    juce::PathStrokeType(2).createStrokedPath(line, edge, {}, std::max(w, h));
    line.applyTransform(juce::AffineTransform::scale(w, h));
    // Keeps the clip from outlasting this call. `within` is transformed already, while fill
    // transforms `line` itself.
    const juce::Graphics::ScopedSaveState state(*g->target);
    g->target->reduceClipRegion(within);
    fill(line, s_pen->fore);
}

// --- Rectangles

void qd_SetRect(qd_rect* r, short left, short top, short right, short bottom) {
    if (r)
        *r = {top, left, bottom, right};
}

// One that has nothing left inside becomes empty.
void qd_InsetRect(qd_rect* r, short dx, short dy) {
    if (!r)
        return;
    *r = {to_short(r->top + dy), to_short(r->left + dx), to_short(r->bottom - dy),
          to_short(r->right - dx)};
    // 10 wide and inset by 5, the sides meet at 5; then all four become 0, not just the pair that
    // met.
    if (r->right <= r->left || r->bottom <= r->top)
        *r = {};
}

// Each side stops at the limits by itself, so the size can shrink there: 32760 to 32765, moved by
// 10, ends with both at 32767.
void qd_OffsetRect(qd_rect* r, short dx, short dy) {
    if (r)
        *r = {to_short(r->top + dy), to_short(r->left + dx), to_short(r->bottom + dy),
              to_short(r->right + dx)};
}

void qd_InsetTRect(qd_trect* r, double dx, double dy) {
    if (!r)
        return;
    *r = {r->top + dy, r->left + dx, r->bottom - dy, r->right - dx};
    if (r->right <= r->left || r->bottom <= r->top)
        *r = {};
}

void qd_OffsetTRect(qd_trect* r, double dx, double dy) {
    if (r)
        *r = {r->top + dy, r->left + dx, r->bottom + dy, r->right + dx};
}

long qd_EqualTRect(const qd_trect* a, const qd_trect* b) {
    return a && b && a->top == b->top && a->left == b->left && a->bottom == b->bottom &&
           a->right == b->right;
}

// Left and top belong to it, right and bottom don't, so rectangles side by side share no point.
long qd_TPtInTRect(_pt p, const qd_trect* r) {
    return r && p.x >= r->left && p.x < r->right && p.y >= r->top && p.y < r->bottom;
}

void qd_TRectToRect(const qd_trect* from, qd_rect* to) {
    if (from && to)
        *to = {to_short(from->top), to_short(from->left), to_short(from->bottom),
               to_short(from->right)};
}

// Rounds the size, not the sides: 0.5 to 2.4 is 1.9 and becomes 2 wide, where qd_TRectToRect makes
// it 1 to 2, only 1 wide.
void qd_TRectToRectZero(const qd_trect* from, qd_rect* to) {
    if (from && to)
        *to = {0, 0, to_short(from->bottom - from->top), to_short(from->right - from->left)};
}

void qd_RectToTRect(const qd_rect* from, qd_trect* to) {
    if (from && to)
        *to = {(double)from->top, (double)from->left, (double)from->bottom, (double)from->right};
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
