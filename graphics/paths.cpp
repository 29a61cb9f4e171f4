// Paths: the current one of a context, copies of it, and what is drawn with it.
#include "graphics/context.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

// Points enter the path already transformed. A later change of the context's transform therefore
// doesn't move what is in the path, and whatever reports user coordinates has to go back through
// the inverse.
static juce::Point<float> place(t_jgraphics* g, double x, double y) {
    return juce::Point<float>((float)x, (float)y).transformedBy(g->now.transform);
}

// Written so that an edge that is NaN fails its comparison and the area counts as out of reach.
static bool is_within_reach(const juce::Rectangle<float>& area) {
    constexpr float reach = 1e6f;
    return area.getX() > -reach && area.getY() > -reach && area.getRight() < reach &&
           area.getBottom() < reach;
}

bool is_within_reach(const juce::Path& path) {
    return is_within_reach(path.getBounds());
}

// Draws nothing at all when the transformed picture would extend beyond the reach, even if a part
// of it could be seen.
void draw_image(juce::Graphics& target, const juce::Image& image,
                const juce::AffineTransform& transform) {
    if (is_within_reach(image.getBounds().toFloat().transformedBy(transform)))
        target.drawImageTransformed(image, transform);
}

// Guards the functions that measure or trace a path. When it says no, they answer with zeros, an
// empty path or "no" instead of asking JUCE.
static bool can_follow(jgraphics_path* path) {
    return path && !path->path.isEmpty() && is_within_reach(path->path);
}

// --- The current path

void jgraphics_new_path(t_jgraphics* g) {
    // Without haspoint the next line or curve starts a new subpath instead of continuing from the
    // cleared one.
    if (!g)
        return;
    g->path.clear();
    g->haspoint = false;
}

void jgraphics_move_to(t_jgraphics* g, double x, double y) {
    if (!g)
        return;
    g->path.startNewSubPath(place(g, x, y));
    g->haspoint = true;
}

// The first call on an empty path only sets the starting point; it takes a second one to get a
// line.
void jgraphics_line_to(t_jgraphics* g, double x, double y) {
    if (!g)
        return;
    if (!g->haspoint)
        jgraphics_move_to(g, x, y);
    else
        g->path.lineTo(place(g, x, y));
}

void jgraphics_curve_to(t_jgraphics* g, double x1, double y1, double x2, double y2, double x3,
                        double y3) {
    if (!g)
        return;
    // With no point to start from, the curve begins at its own first control point.
    if (!g->haspoint)
        jgraphics_move_to(g, x1, y1);
    g->path.cubicTo(place(g, x1, y1), place(g, x2, y2), place(g, x3, y3));
}

// Gives the point in the coordinates of the transform in force now, which may differ from those it
// was set with: a point set at (10, 10) under a scale of 2 reads as (20, 20) once the transform is
// the identity. Without a point, or without a context, the result is (0, 0); the relative
// functions below rely on that. If either pointer is null, neither is written.
void jgraphics_get_current_point(t_jgraphics* g, double* x, double* y) {
    if (!x || !y)
        return;
    *x = *y = 0;
    if (!g || !g->haspoint)
        return;
    const auto p = g->path.getCurrentPosition().transformedBy(g->now.transform.inverted());
    *x = p.x;
    *y = p.y;
}

// With no current point the offset counts from the origin. A null context passes through: the
// point reads as 0, 0 and the move then does nothing.
void jgraphics_rel_move_to(t_jgraphics* g, double dx, double dy) {
    double x, y;
    jgraphics_get_current_point(g, &x, &y);
    jgraphics_move_to(g, x + dx, y + dy);
}

void jgraphics_rel_line_to(t_jgraphics* g, double dx, double dy) {
    double x, y;
    jgraphics_get_current_point(g, &x, &y);
    jgraphics_line_to(g, x + dx, y + dy);
}

// All three offsets count from the same current point, not from one another: from (10, 10), the
// offsets (5, 0), (5, 5) and (10, 10) give controls at (15, 10) and (15, 15) and an end at (20,
// 20). The point has to be read before the curve moves it.
void jgraphics_rel_curve_to(t_jgraphics* g, double dx1, double dy1, double dx2, double dy2,
                            double dx3, double dy3) {
    double x, y;
    jgraphics_get_current_point(g, &x, &y);
    jgraphics_curve_to(g, x + dx1, y + dy1, x + dx2, y + dy2, x + dx3, y + dy3);
}

void jgraphics_close_path(t_jgraphics* g) {
    if (g && !g->path.isEmpty())
        g->path.closeSubPath();
}

// --- Shapes

static void add_shape(t_jgraphics* g, const juce::Path& shape) {
    // Shapes are built in user coordinates and transformed here as a whole, so the callers must
    // not use place() on their points as well.
    g->path.addPath(shape, g->now.transform);
    g->haspoint = true;
}

// JUCE refuses shapes without a size.
static bool has_size(t_jgraphics* g, double width, double height) {
    // A NaN size fails the comparison too. Null contexts are caught here, so callers need no test
    // of their own.
    return g && width > 0 && height > 0;
}

void jgraphics_rectangle(t_jgraphics* g, double x, double y, double width, double height) {
    if (!g)
        return;
    juce::Path shape;
    shape.addRectangle(x, y, width, height);
    add_shape(g, shape);
}

void jgraphics_rectangle_rounded(t_jgraphics* g, double x, double y, double width, double height,
                                 double ovalwidth, double ovalheight) {
    if (!has_size(g, width, height))
        return;
    juce::Path shape;
    // The oval's sizes are diameters, hence the halves. They stop at half a side: an ovalwidth of
    // 30 on a width of 10 gives a radius of 5, not 15. has_size came first because std::clamp
    // needs an upper limit that isn't below 0.
    shape.addRoundedRectangle((float)x, (float)y, (float)width, (float)height,
                              (float)std::clamp(ovalwidth / 2, 0.0, width / 2),
                              (float)std::clamp(ovalheight / 2, 0.0, height / 2));
    add_shape(g, shape);
}

// x and y are the top left corner of the box around the ellipse, whereas the arcs take a centre.
void jgraphics_ellipse(t_jgraphics* g, double x, double y, double width, double height) {
    if (!has_size(g, width, height))
        return;
    juce::Path shape;
    shape.addEllipse((float)x, (float)y, (float)width, (float)height);
    add_shape(g, shape);
}

void jgraphics_oval(t_jgraphics* g, double x, double y, double width, double height) {
    jgraphics_ellipse(g, x, y, width, height);
}

void jgraphics_triangle(t_jgraphics* g, double x1, double y1, double x2, double y2, double x3,
                        double y3) {
    if (!g)
        return;
    juce::Path shape;
    shape.addTriangle((float)x1, (float)y1, (float)x2, (float)y2, (float)x3, (float)y3);
    add_shape(g, shape);
}

constexpr double turn = juce::MathConstants<double>::twoPi;

// At most one turn, that JUCE doesn't go round for ever. False when the angles are no numbers.
static bool limit_arc(double& start, double& end) {
    if (!std::isfinite(start) || !std::isfinite(end))
        return false;
    // The length comes first, from both angles as given; only then may the start be reduced. From
    // 5 pi to 8 pi the length of 3 pi is cut to 2 pi, the start becomes pi and the end 3 pi. The
    // sign of the length, and with it the direction, is kept.
    const double length = std::clamp(end - start, -turn, turn);
    start = std::fmod(start, turn);
    end = start + length;
    return true;
}

void jgraphics_ovalarc(t_jgraphics* g, double x, double y, double radiusx, double radiusy,
                       double start, double end) {
    if (!has_size(g, radiusx, radiusy) || !limit_arc(start, end))
        return;
    juce::Path shape;
    // The last argument starts a new subpath: no line leads from the current point to the arc.
    shape.addCentredArc((float)x, (float)y, (float)radiusx, (float)radiusy, 0, (float)start,
                        (float)end, true);
    add_shape(g, shape);
}

void jgraphics_arc(t_jgraphics* g, double x, double y, double radius, double start, double end) {
    jgraphics_ovalarc(g, x, y, radius, radius, start, end);
}

void jgraphics_arc_negative(t_jgraphics* g, double x, double y, double radius, double start,
                            double end) {
    // Takes off as many whole turns as bring the end down to the start or below: from 0 to pi / 2
    // becomes 0 to -3 pi / 2, three quarters of a turn the other way. An end that already lies
    // below the start stays. Infinite angles become NaN or stay infinite and are refused by
    // limit_arc.
    if (end > start) // counterclockwise: to a smaller angle
        end -= std::ceil((end - start) / turn) * turn;
    jgraphics_ovalarc(g, x, y, radius, radius, start, end);
}

void jgraphics_piesegment(t_jgraphics* g, double x, double y, double radius, double start,
                          double end) {
    if (!has_size(g, radius, radius) || !limit_arc(start, end))
        return;
    juce::Path shape;
    // JUCE wants the box around the whole circle, so the centre and radius are turned into a
    // corner and a diameter. The final 0 leaves no hole in the middle: the segment reaches the
    // centre.
    shape.addPieSegment((float)(x - radius), (float)(y - radius), (float)(2 * radius),
                        (float)(2 * radius), (float)start, (float)end, 0);
    add_shape(g, shape);
}

// The side of the pointer is 0 for the top, 1 for the left, 2 for the bottom and 3 for the right.
// With another value the bubble is a rounded rectangle without a pointer. The tip is taken as
// given and isn't kept outside.
void jgraphics_bubble(t_jgraphics* g, long side, double x, double y, double width, double height,
                      double corner, double tipx, double tipy, double proportion,
                      double pointerwidth) {
    if (!has_size(g, width, height))
        return;
    const double r = std::clamp(corner, 0.0, std::min(width, height) / 2);
    const double length = side & 1 ? height : width; // of the side that the pointer leaves
    // The foot of the pointer stays between the rounded corners. On a side of 100 with a corner of
    // 10, a pointer 30 wide has a half of 15, and a proportion of 0.1 asks for a middle at 10,
    // which is moved to 25: the foot then runs from 10 to 40. Limiting half first keeps the lower
    // limit of middle from passing the upper one.
    const double half = std::clamp(pointerwidth / 2, 0.0, length / 2 - r);
    const double middle = std::clamp(length * proportion, r + half, length - r - half);

    // Clockwise from the top left corner.
    juce::Path p;
    const auto line = [&](double px, double py) { p.lineTo((float)px, (float)py); };
    // The control point is the sharp corner that the curve replaces.
    const auto bend = [&](double cx, double cy, double px, double py) {
        p.quadraticTo((float)cx, (float)cy, (float)px, (float)py);
    };
    const double right = x + width, bottom = y + height;
    p.startNewSubPath((float)(x + r), (float)y);
    if (side == 0) {
        line(x + middle - half, y);
        line(tipx, tipy);
        line(x + middle + half, y);
    }
    line(right - r, y);
    bend(right, y, right, y + r);
    if (side == 3) {
        line(right, y + middle - half);
        line(tipx, tipy);
        line(right, y + middle + half);
    }
    line(right, bottom - r);
    bend(right, bottom, right - r, bottom);
    // The outline runs from right to left here, and upwards on the left side, so the far end of
    // the foot comes first. In the other order the outline would cross itself.
    if (side == 2) {
        line(x + middle + half, bottom);
        line(tipx, tipy);
        line(x + middle - half, bottom);
    }
    line(x + r, bottom);
    bend(x, bottom, x, bottom - r);
    if (side == 1) {
        line(x, y + middle + half);
        line(tipx, tipy);
        line(x, y + middle - half);
    }
    line(x, y + r);
    bend(x, y, x + r, y);
    p.closeSubPath();
    add_shape(g, p);
}

void jgraphics_path_roundcorners(t_jgraphics* g, double radius) {
    // A transform that flattens everything has no inverse, so the path is left alone.
    if (!g || g->path.isEmpty() || g->now.transform.isSingularity())
        return;
    // The radius is of the user's space, like all lengths.
    juce::Path path = std::move(g->path);
    // Rounding in the target's coordinates would give corners of the wrong size under a scale, and
    // lopsided ones under an uneven one. The path goes back to user space, is rounded there and
    // returns.
    if (!g->now.transform.isIdentity())
        path.applyTransform(g->now.transform.inverted());
    g->path = path.createPathWithRoundedCorners((float)radius);
    if (!g->now.transform.isIdentity())
        g->path.applyTransform(g->now.transform);
}

// The box is in user coordinates, and all zeros for an empty path or no context. Any of the four
// pointers may be null.
void jgraphics_fill_extents(t_jgraphics* g, double* x1, double* y1, double* x2, double* y2) {
    juce::Rectangle<float> bounds;
    if (g && !g->path.isEmpty())
        bounds = g->now.transform.isIdentity()
                     ? g->path.getBounds()
                     : g->path.getBoundsTransformed(g->now.transform.inverted());
    if (x1)
        *x1 = bounds.getX();
    if (y1)
        *y1 = bounds.getY();
    if (x2)
        *x2 = bounds.getRight();
    if (y2)
        *y2 = bounds.getBottom();
}

long jgraphics_in_fill(t_jgraphics* g, double x, double y) {
    if (!g || !is_within_reach(g->path))
        return 0;
    // JUCE keeps the winding rule in the path itself, so the context's present rule has to be
    // written into it before each question, as fill does before drawing. The point is transformed
    // because the path's points are.
    g->path.setUsingNonZeroWinding(!g->now.evenodd);
    return g->path.contains(place(g, x, y));
}

// --- Copies

static jgraphics_path* new_path(juce::Path&& path) {
    return new (std::nothrow) jgraphics_path(std::move(path));
}

// The copy is in user coordinates, so that it can be appended under another transform: a point
// stored at (20, 20) under a scale of 2 is copied as (10, 10), and jgraphics_append_path puts it
// at (30, 30) under a scale of 3. The caller owns the result, to be given to
// jgraphics_path_destroy; it is null if memory is short.
jgraphics_path* jgraphics_copy_path(t_jgraphics* g) {
    if (!g)
        return nullptr;
    juce::Path copy = g->path;
    if (!g->now.transform.isIdentity())
        copy.applyTransform(g->now.transform.inverted());
    return new_path(std::move(copy));
}

void jgraphics_append_path(t_jgraphics* g, jgraphics_path* path) {
    if (g && path)
        add_shape(g, path->path);
}

// The shapes kept with the path by the drawing of kept paths go with it, and leave the list of
// those in turn. Null is allowed.
void jgraphics_path_destroy(jgraphics_path* path) {
    delete path;
}

static juce::PathStrokeType stroke_type(double width, long join, long cap) {
    using type = juce::PathStrokeType;
    // Any join other than 1 and 2 is mitered, and any other cap is butt.
    return type((float)width,
                join == 1   ? type::curved
                : join == 2 ? type::beveled
                            : type::mitered,
                cap == 1   ? type::rounded
                : cap == 2 ? type::square
                           : type::butt);
}

jgraphics_path* jgraphics_path_createstroked(jgraphics_path* path, long join, long cap,
                                             double width) {
    if (!path)
        return nullptr;
    // A path that can't be followed gives a new empty path, not null. Either way the result is
    // separate from the original and belongs to the caller.
    juce::Path stroked;
    if (can_follow(path))
        stroke_type(width, join, cap).createStrokedPath(stroked, path->path);
    return new_path(std::move(stroked));
}

// What is returned is how far along the path the nearest point lies, not how far it is from (x,
// y); jgraphics_path_getpointalongpath takes such a distance. For a path that can't be followed,
// the distance and the point are 0.
double jgraphics_path_getnearestpoint(jgraphics_path* path, double* nearest_x, double* nearest_y,
                                      double x, double y) {
    juce::Point<float> nearest;
    double distance = 0;
    if (can_follow(path))
        distance = path->path.getNearestPoint({(float)x, (float)y}, nearest);
    if (nearest_x)
        *nearest_x = nearest.x;
    if (nearest_y)
        *nearest_y = nearest.y;
    return distance;
}

long jgraphics_path_intersectsline(jgraphics_path* path, double x1, double y1, double x2, double y2,
                                   double tolerance) {
    // A tolerance of 0, below 0 or NaN stands for JUCE's own default.
    return can_follow(path) &&
           path->path.intersectsLine({(float)x1, (float)y1, (float)x2, (float)y2},
                                     tolerance > 0 ? (float)tolerance
                                                   : juce::Path::defaultToleranceForTesting);
}

long jgraphics_path_intersects_line(jgraphics_path* path, double x1, double y1, double x2,
                                    double y2, double tolerance) {
    return jgraphics_path_intersectsline(path, x1, y1, x2, y2, tolerance);
}

void jgraphics_path_getpointalongpath(jgraphics_path* path, double distance, double* x, double* y) {
    juce::Point<float> point;
    if (can_follow(path))
        point = path->path.getPointAlongPath((float)distance);
    if (x)
        *x = point.x;
    if (y)
        *y = point.y;
}

// Returns the number of elements and hands over an array from sysmem_newptr, which is then the
// caller's. The pointer is set to null first, so it holds no stale value when 0 is returned early.
long jgraphics_path_getpathelems(jgraphics_path* path, jgraphics_pathelem** elements) {
    if (!elements)
        return 0;
    *elements = nullptr;
    if (!path)
        return 0;
    std::vector<jgraphics_pathelem> found;
    juce::Path::Iterator i(path->path);
    while (i.next()) {
        const _pt p1{i.x1, i.y1}, p2{i.x2, i.y2}, p3{i.x3, i.y3};
        switch (i.elementType) {
        case juce::Path::Iterator::startNewSubPath:
            found.push_back({PATHELEM_MOVE, {p1}});
            break;
        case juce::Path::Iterator::lineTo:
            found.push_back({PATHELEM_LINE, {p1}});
            break;
        case juce::Path::Iterator::quadraticTo: { // the same curve as a cubic one
            _pt from{};
            if (!found.empty()) {
                const jgraphics_pathelem& last = found.back();
                // A quadratic element doesn't hold its own start, which is where the element
                // before it ended: the third point of a curve, the only point of a move or line.
                from = last.points[last.type == PATHELEM_CURVE ? 2 : 0];
            }
            const auto toward = [&](const _pt& end) {
                // Each cubic control lies two thirds of the way from an end to the quadratic
                // control. From (0, 0) by (3, 3) to (6, 0) the controls become (2, 2) and (4, 2).
                return _pt{end.x + (p1.x - end.x) * 2 / 3, end.y + (p1.y - end.y) * 2 / 3};
            };
            found.push_back({PATHELEM_CURVE, {toward(from), toward(p2), p2}});
            break;
        }
        case juce::Path::Iterator::cubicTo:
            found.push_back({PATHELEM_CURVE, {p1, p2, p3}});
            break;
        case juce::Path::Iterator::closePath:
            found.push_back({PATHELEM_CLOSE, {}});
            break;
        }
    }
    const size_t bytes = found.size() * sizeof(found[0]);
    *elements = (jgraphics_pathelem*)sysmem_newptr(bytes);
    if (!*elements)
        return 0;
    memcpy(*elements, found.data(), bytes);
    return (long)found.size();
}

// The reference is to the path's own data, so it is valid only as long as the path is. Null gives
// a shared empty path.
const juce::Path& jgraphics_juce_path_from_path(jgraphics_path* path) {
    static const juce::Path none;
    return path ? path->path : none;
}

// --- Drawing

static void paint_path(t_jgraphics* g, const juce::Path& path, double alpha) {
    // The path has to be in the target's coordinates already; the context's transform isn't
    // applied here.
    if (!is_within_reach(path))
        return;
    const juce::FillType& source = g->now.source;
    const float opacity = source.getOpacity() * (float)std::clamp(alpha, 0.0, 1.0);
    // JUCE would repeat the picture over the whole path. To show it once, the path becomes the
    // clip and the picture is drawn as such; the saved state brings back the old clip and opacity
    // at the end of the block.
    if (source.isTiledImage() && !g->now.repeats) {
        juce::Graphics::ScopedSaveState state(*g->target);
        g->target->reduceClipRegion(path);
        g->target->setOpacity(opacity);
        draw_image(*g->target, source.image, source.transform);
        return;
    }
    // The order matters: setting the fill replaces the opacity too, with the source's own. Only
    // another alpha needs the product, such as 0.25 for a source of 0.5 and an alpha of 0.5.
    g->target->setFillType(source);
    if (alpha != 1)
        g->target->setOpacity(opacity);
    g->target->fillPath(path);
}

static void fill(t_jgraphics* g, double alpha) {
    if (!g || !g->target || g->path.isEmpty())
        return;
    g->path.setUsingNonZeroWinding(!g->now.evenodd);
    paint_path(g, g->path, alpha);
}

// The context's dashes as JUCE takes them: pairs of a dash and a gap, from the start of the first.
static std::vector<float> dash_pairs(const t_jgraphics::state& now, double scale) {
    if (now.dash.empty())
        return {};
    std::vector<float> dash;
    // An odd pattern is taken twice, so that dashes and gaps still alternate: 1, 2, 3 becomes 1,
    // 2, 3, 1, 2, 3, where the second 1 is a gap.
    const size_t n = now.dash.size(), pairs = n % 2 ? 2 * n : n;
    double sum = 0;
    for (size_t i = 0; i < pairs; ++i) {
        dash.push_back((float)(now.dash[i % n] * scale));
        sum += dash.back();
    }
    // Offsets repeat with the length of the pattern; fmod keeps the sign, so a negative one is
    // moved up by one length.
    double skip = std::fmod(now.dashoffset * scale, sum);
    if (skip < 0)
        skip += sum;
    size_t first = 0;
    while (skip > 0 && skip >= dash[first]) {
        skip -= dash[first];
        first = (first + 1) % pairs;
    }
    // The pattern is turned to begin inside an entry, whose used part moves to the end. Dashes 4,
    // 2 with an offset of 5 lie 1 into the gap: 2, 4 becomes 1, 4, 1. An empty dash in front makes
    // it 0, 1, 4, 1, which starts with a gap. With an offset of 1 the result is 3, 2, 1, 0: the
    // empty gap joins the 1 to the next 3. Both zeros keep the count even.
    if (first || skip > 0) {
        const float rest = (float)skip;
        std::rotate(dash.begin(), dash.begin() + (long)first, dash.end());
        dash.push_back(rest); // closes the cycle
        dash[0] -= rest;
        if (first % 2) // it starts in a gap
            dash.insert(dash.begin(), 0);
        else
            dash.push_back(0);
    }
    return dash;
}

// The pen is round in the caller's coordinates.
juce::Path outline_of_line(const t_jgraphics::state& line, const juce::Path& path) {
    juce::Path outline;
    const juce::AffineTransform& t = line.transform;
    const double sizex = std::hypot(t.mat00, t.mat10), sizey = std::hypot(t.mat01, t.mat11);
    // The sizes are the lengths of the transformed unit vectors. No width, or an axis squeezed to
    // nothing, gives an empty outline, which callers take as nothing to draw.
    if (!(line.linewidth > 0 && sizex > 0 && sizey > 0))
        return outline;
    // The transform is even when both axes keep the same length and stay at right angles (their
    // dot product is about 0), as after turning, mirroring or scaling alike. A circle then stays a
    // circle, and the path can be stroked where it is with a scaled pen: width 3 under a scale of
    // 2 is a pen of 6.
    const bool even = std::fabs(sizex - sizey) < 1e-4 * sizex &&
                      std::fabs(t.mat00 * t.mat01 + t.mat10 * t.mat11) < 1e-4 * sizex * sizey;
    const double scale = even ? sizex : 1;

    juce::Path uneven;
    // Otherwise the path goes back to user space, is stroked there with the plain width, and the
    // outline is transformed at the end, which makes the pen an ellipse.
    if (!even) {
        uneven = path;
        uneven.applyTransform(t.inverted());
    }
    const juce::Path& middle = even ? path : uneven;
    const auto pen = stroke_type(line.linewidth * scale, line.linejoin, line.linecap);
    // Tells JUCE how much the outline will be enlarged afterwards, so that its curves are fine
    // enough: 8 for scales of 8 and 2. When even, nothing is enlarged later.
    const float accuracy = (float)std::max(1.0, even ? 1 : std::max(sizex, sizey));
    const std::vector<float> dash = dash_pairs(line, scale);
    if (dash.empty())
        pen.createStrokedPath(outline, middle, {}, accuracy);
    else
        pen.createDashedStroke(outline, middle, dash.data(), (int)dash.size(), {}, accuracy);
    if (!even)
        outline.applyTransform(t);
    return outline;
}

static void stroke(t_jgraphics* g, double alpha) {
    // The line itself is tested here, before any outline is made; paint_path tests the outline,
    // which reaches further out.
    if (!g || !g->target || g->path.isEmpty() || !is_within_reach(g->path))
        return;
    if (const juce::Path outline = outline_of_line(g->now, g->path); !outline.isEmpty())
        paint_path(g, outline, alpha);
}

void jgraphics_fill_preserve_with_alpha(t_jgraphics* g, double alpha) {
    fill(g, alpha);
}

// The path is cleared even when nothing could be drawn, for instance without a target. The
// preserving variants keep it for a further fill or stroke.
void jgraphics_fill_with_alpha(t_jgraphics* g, double alpha) {
    fill(g, alpha);
    jgraphics_new_path(g);
}

void jgraphics_fill_preserve(t_jgraphics* g) {
    fill(g, 1);
}

void jgraphics_fill(t_jgraphics* g) {
    jgraphics_fill_with_alpha(g, 1);
}

void jgraphics_stroke_preserve_with_alpha(t_jgraphics* g, double alpha) {
    stroke(g, alpha);
}

void jgraphics_stroke_with_alpha(t_jgraphics* g, double alpha) {
    stroke(g, alpha);
    jgraphics_new_path(g);
}

void jgraphics_stroke_preserve(t_jgraphics* g) {
    stroke(g, 1);
}

void jgraphics_stroke(t_jgraphics* g) {
    jgraphics_stroke_with_alpha(g, 1);
}

void jgraphics_paint_with_alpha(t_jgraphics* g, double alpha) {
    if (!g || !g->target)
        return;
    juce::Path all;
    // The clip bounds are in the target's coordinates already, so they need no transform. The
    // current path isn't touched.
    all.addRectangle(g->target->getClipBounds());
    paint_path(g, all, alpha);
}

void jgraphics_paint(t_jgraphics* g) {
    jgraphics_paint_with_alpha(g, 1);
}

void jgraphics_rectangle_fill_fast(t_jgraphics* g, double x, double y, double width,
                                   double height) {
    if (!g || !g->target || !(width > 0 && height > 0))
        return;
    const juce::AffineTransform& t = g->now.transform;
    const juce::Rectangle<float> area((float)x, (float)y, (float)width, (float)height);
    // Without turning or slanting a rectangle stays one and needs no path. Even a quarter turn has
    // mat01 and mat10 set and goes the long way. So do pictures, since only paint_path knows how
    // to draw them once.
    if (t.mat01 == 0 && t.mat10 == 0 && !g->now.source.isTiledImage()) {
        g->target->setFillType(g->now.source);
        g->target->fillRect(area.transformedBy(t));
        return;
    }
    juce::Path turned;
    turned.addRectangle(area);
    turned.applyTransform(t);
    paint_path(g, turned, 1);
}

// Draws `shape` in place of the current path, which stays.
static void stroke_shape(t_jgraphics* g, const juce::Path& shape) {
    juce::Path kept;
    // Swapping leaves the context with an empty path without copying any points, so that only the
    // shape is stroked. Nothing may return before the second swap.
    kept.swapWithPath(g->path);
    add_shape(g, shape);
    stroke(g, 1);
    g->path.swapWithPath(kept);
}

void jgraphics_rectangle_draw_fast(t_jgraphics* g, double x, double y, double width,
                                   double height) {
    if (!g || !g->target)
        return;
    juce::Path shape;
    shape.addRectangle(x, y, width, height);
    stroke_shape(g, shape);
}

void jgraphics_line_draw_fast(t_jgraphics* g, double x1, double y1, double x2, double y2) {
    if (!g || !g->target)
        return;
    juce::Path shape;
    shape.startNewSubPath((float)x1, (float)y1);
    shape.lineTo((float)x2, (float)y2);
    stroke_shape(g, shape);
}

void jgraphics_diagonal_line_fill(t_jgraphics* g, double spacing, double x, double y, double width,
                                  double height) {
    if (!g || !g->target || !(spacing > 0 && width > 0 && height > 0))
        return;
    juce::Path lines;
    // Bounds the work to about 10000 lines, however small the spacing.
    spacing = std::max(spacing, (width + height) / 10000);       // nobody could tell them apart
    for (double d = spacing; d < width + height; d += spacing) { // from the bottom left to the top
        // Each line joins the points whose offsets from the corner add up to d, and is cut where
        // it would leave the rectangle. For 10 by 6 and a d of 8, under is 2 and over 0: from (2,
        // 6) to (8, 0). With a d of 12 they are 6 and 2: from (6, 6) to (10, 2). The spacing thus
        // counts along the sides, not across the lines.
        const double over = std::max(0.0, d - width), under = std::max(0.0, d - height);
        lines.startNewSubPath((float)(x + under), (float)(y + d - under));
        lines.lineTo((float)(x + d - over), (float)(y + over));
    }
    stroke_shape(g, lines);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
