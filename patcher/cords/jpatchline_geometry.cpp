// Where a cord runs: its ends, its mid points, the path that is drawn, and what lies on it.
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/cordanimation.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/beforechange.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/desktop.h"
#include "zub/eventcontext.h"
#include "zub/jgraphics.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <utility>
#include <vector>

// --- Ends

static long port_centre(_jbox* box, long number, long isoutlet, double* x, double* y) {
    _rect port;
    // The port's rectangle counts from the box's own corner, so the box's position is added: a box
    // at x 100 with a port at 10, 8 wide, gives 114. On failure x and y stay as the caller set
    // them.
    if (const long result = jbox_ioplacement(box, nullptr, number, &port, nullptr, isoutlet))
        return result;
    *x = box->patching_rect.x + port.x + port.width / 2;
    *y = box->patching_rect.y + port.y + port.height / 2;
    return KERR_NONE;
}

// Tries the outlet of box1, then the first mid point, then the other end of the cord. With none of
// these it fails and leaves x and y at 0.
long jpatchline_getstartpoint(_jpatchline* line, double* x, double* y) {
    main_thread_only();
    *x = *y = 0;
    if (line->box1)
        return port_centre(line->box1, line->outletnum, 1, x, y);
    if (line->trail->count) {
        *x = line->trail->points[0].x;
        *y = line->trail->points[0].y;
        return KERR_NONE;
    }
    // This can't recurse for ever: with box2 set, jpatchline_getendpoint returns from its own
    // first branch and never comes back here.
    if (line->box2)
        return jpatchline_getendpoint(line, x, y);
    return KERR_GENERIC;
}

long jpatchline_getendpoint(_jpatchline* line, double* x, double* y) {
    main_thread_only();
    *x = *y = 0;
    if (line->box2) {
        const long result = port_centre(line->box2, line->inletnum, 0, x, y);
        // A cord ends one unit above the centre of the inlet, while it starts at the exact centre
        // of the outlet.
        if (!result)
            *y -= 1;
        return result;
    }
    if (const int64_t n = line->trail->count) {
        *x = line->trail->points[n - 1].x;
        *y = line->trail->points[n - 1].y;
        return KERR_NONE;
    }
    if (line->box1)
        return jpatchline_getstartpoint(line, x, y);
    return KERR_GENERIC;
}

static _pt start_of(_jpatchline* line) {
    _pt p;
    jpatchline_getstartpoint(line, &p.x, &p.y);
    return p;
}

static _pt end_of(_jpatchline* line) {
    _pt p;
    jpatchline_getendpoint(line, &p.x, &p.y);
    return p;
}

// --- Mid points

static jpatchline_trail* new_trail(long capacity) {
    // One block holds the header and the points behind it; offsetof gives the size of the header
    // alone. The block comes cleared, so a new trail has a count of 0.
    const size_t bytes = offsetof(jpatchline_trail, points) + (size_t)capacity * sizeof(_pt);
    auto* trail = (jpatchline_trail*)sysmem_newptrclear(bytes);
    if (trail)
        trail->capacity = capacity;
    return trail;
}

// Makes room but doesn't carry points over: a trail that is too small is freed and replaced by an
// empty one, so the caller must fill it and set its count. Asking for 12 places of a trail with 10
// gives a new one of 12. If memory runs out, the old trail stays.
long jpatchline_alloctrail(_jpatchline* line, long count) {
    main_thread_only();
    count = std::max(count, 10L);
    edits_keepcorners(line);
    if (line->trail && line->trail->capacity >= count)
        return KERR_NONE;
    jpatchline_trail* trail = new_trail(count);
    if (!trail)
        return KERR_OUT_OF_MEMORY;
    if (jpatchline_trail* old = std::exchange(line->trail, trail))
        sysmem_freeptr(old);
    return KERR_NONE;
}

long jpatchline_insertsegment(_jpatchline* line, long index, double x, double y) {
    main_thread_only();
    edits_keepcorners(line);
    jpatchline_trail* trail = line->trail;
    // A full trail grows by 20 places. Count and points are copied before the old block is freed,
    // and a failed allocation returns with the trail as it was.
    if (trail->count == trail->capacity) {
        jpatchline_trail* larger = new_trail(trail->capacity + 20);
        if (!larger)
            return KERR_OUT_OF_MEMORY;
        larger->count = trail->count;
        std::copy_n(trail->points, trail->count, larger->points);
        sysmem_freeptr(trail);
        line->trail = trail = larger;
    }
    if (index < 0 || index > trail->count)
        index = trail->count;
    // Copied from the back, as the ranges overlap and a forward copy would overwrite points still
    // to be moved. With 3 points and index 1, points 1 and 2 go to 2 and 3.
    std::copy_backward(trail->points + index, trail->points + trail->count,
                       trail->points + trail->count + 1);
    trail->points[index] = {x, y};
    ++trail->count;
    jpatchline_notifychanged(line);
    return KERR_NONE;
}

long jpatchline_removesegment(_jpatchline* line, long index) {
    main_thread_only();
    jpatchline_trail* trail = line->trail;
    if (!trail->count)
        return KERR_NONE;
    // An index out of range means the last point. The empty trail has returned above, so this
    // can't become -1.
    if (index < 0 || index >= trail->count)
        index = trail->count - 1;
    edits_keepcorners(line);
    std::copy(trail->points + index + 1, trail->points + trail->count, trail->points + index);
    --trail->count;
    jpatchline_notifychanged(line);
    return KERR_NONE;
}

// Lines a point up with the one before it, when it is nearly so.
static long jpatchline_dosetmidpoint(_jpatchline* line, long index, double x, double y) {
    jpatchline_trail* trail = line->trail;
    if (!trail->count)
        return KERR_GENERIC;
    if (index < 0 || index >= trail->count)
        index = trail->count - 1;
    edits_keepcorners(line);
    if (line->straightthresh > 0) {
        // The point to line up with is the previous one. For the first point that is the outlet
        // or, with a loose start, the next mid point, or the far end when there is no other.
        const _pt from = index              ? trail->points[index - 1]
                         : line->box1       ? start_of(line)
                         : trail->count > 1 ? trail->points[1]
                                            : end_of(line);
        // The smaller distance is the one that may be closed, if it is within the threshold. With
        // a threshold of 5 and a previous point at 100, 50, the position 160, 53 becomes 160, 50.
        const double dx = std::fabs(from.x - x), dy = std::fabs(from.y - y);
        if (dx > dy) {
            if (dy <= line->straightthresh && !(index == 0 && line->box1))
                y = from.y;
        } else if (dx <= line->straightthresh) {
            x = from.x;
        }
    }
    trail->points[index] = {x, y};
    return KERR_NONE;
}

long jpatchline_setmidpoint(_jpatchline* line, long index, double x, double y) {
    main_thread_only();
    // The notification sits here and not in jpatchline_dosetmidpoint, so that jpatchline_settrail
    // can place many points and notify once.
    const long result = jpatchline_dosetmidpoint(line, index, x, y);
    if (!result)
        jpatchline_notifychanged(line);
    return result;
}

// The mid point at each end whose x follows the port.
static _pt& first_point(_jpatchline* line) {
    // Without a box the outermost point is itself the loose end, so its neighbour is the one to
    // follow. Both functions need at least 2 points, which their callers check.
    return line->trail->points[line->box1 ? 0 : 1];
}

static _pt& last_point(_jpatchline* line) {
    return line->trail->points[line->trail->count - (line->box2 ? 1 : 2)];
}

long jpatchline_dostraighten(_jpatchline* line, long notify) {
    main_thread_only();
    if (line->trail->count < 2)
        return 0;
    edits_keepcorners(line);
    const auto follow = [](_pt& point, double x) { return std::exchange(point.x, x) != x; };
    bool changed = line->straightstart && follow(first_point(line), start_of(line).x);
    // A separate test, because joining both with || would skip the last point once the first had
    // moved.
    if (line->straightend && follow(last_point(line), end_of(line).x))
        changed = true;
    if (changed && notify)
        jpatchline_notifychanged(line);
    return changed;
}

long jpatchline_straightenends(_jpatchline* line) {
    main_thread_only();
    const int64_t n = line->trail->count;
    if (n < 2)
        return 0;
    edits_keepcorners(line);
    constexpr double near = 6;
    _pt* points = line->trail->points;
    const double start = start_of(line).x;
    // When the first two points are level, the corner can slide along their line without tilting
    // it, so it goes to the start's x whatever the distance.
    if (points[0].y == points[1].y)
        points[0].x = start;
    // The flag is worked out from the geometry and kept for later moves. With the start at x 100,
    // a first point at 104 is 4 away, so the flag is set and the point goes to 100.
    line->straightstart = std::fabs(first_point(line).x - start) < near;
    if (line->straightstart)
        points[0].x = start;
    const double end = end_of(line).x;
    if (points[n - 1].y == points[n - 2].y)
        points[n - 1].x = end;
    line->straightend = std::fabs(last_point(line).x - end) < near;
    if (line->straightend)
        points[n - 1].x = end;
    // Loose ends need this last pass: there the point that follows is the second one, which the
    // lines above measured but didn't move.
    return jpatchline_dostraighten(line, 0);
}

long jpatchline_straighten(_jpatchline* line, symbol*, long argc, atom* argv, atom*) {
    main_thread_only();
    jpatchline_dostraighten(line, argc < 1 || atom_getlong(argv));
    return KERR_NONE;
}

void jpatchline_offsetmidpoints(_jpatchline* line, double dx, double dy) {
    main_thread_only();
    if (!line->trail->count)
        return;
    edits_keepcorners(line);
    for (int64_t i = 0; i < line->trail->count; ++i) {
        line->trail->points[i].x += dx;
        line->trail->points[i].y += dy;
    }
    // The move carries the end points away from ports that may have stayed put; this brings their
    // x back where the flags ask for it. It passes 0, so that the cord notifies once, below.
    jpatchline_dostraighten(line, 0);
    jpatchline_notifychanged(line);
}

long jpatchline_movesegment(_jpatchline* line, symbol*, long argc, atom* argv, atom*) {
    main_thread_only();
    if (argc < 3)
        return KERR_GENERIC;
    const long index = atom_getlong(argv);
    // Segment 1 lies between points 0 and 1. The runs between a port and its nearest mid point
    // aren't accepted, as one end belongs to a box.
    if (index < 1 || index >= line->trail->count)
        return KERR_GENERIC;
    edits_keepcorners(line);
    double dx = atom_getfloat(argv + 1), dy = atom_getfloat(argv + 2);
    _pt &a = line->trail->points[index - 1], &b = line->trail->points[index];
    // Unless a fourth argument is nonzero, an upright segment moves only sideways and a level one
    // only up or down, which keeps square corners square. From 100, 50 to 100, 90 a shift of 5, 7
    // gives 105, 50 to 105, 90.
    if (argc < 4 || !atom_getlong(argv + 3)) {
        if (a.x == b.x)
            dy = 0;
        else if (a.y == b.y)
            dx = 0;
    }
    for (_pt* p : {&a, &b}) {
        p->x += dx;
        p->y += dy;
    }
    jpatchline_notifychanged(line);
    return KERR_NONE;
}

long jpatchline_settrail(_jpatchline* line, long count, const atom* atoms) {
    main_thread_only();
    const long points = std::max(count / 2, 0L);
    if (jpatchline_alloctrail(line, points))
        return KERR_OUT_OF_MEMORY;
    // Set after the allocation, as a new trail starts at 0, and before the snapping below, which
    // refuses an empty trail.
    line->trail->count = points;
    _pt offset, *trail = line->trail->points;
    jpatcher_getoffset(line->patcher, &offset);
    for (long i = 0; i < points; ++i)
        trail[i] = {atom_getfloat(atoms + 2 * i) + offset.x,
                    atom_getfloat(atoms + 2 * i + 1) + offset.y};
    // A second loop, because a loose first point looks at point 1, which has to be in place by
    // then. Each later point lines up with a neighbour that has already snapped.
    for (long i = 0; i < points; ++i) // a loose start snaps to the point behind it
        jpatchline_dosetmidpoint(line, i, trail[i].x, trail[i].y);
    jpatchline_straightenends(line);
    jpatchline_notifychanged(line);
    return KERR_NONE;
}

void jpatchline_lineup(_jpatchline* line) {
    main_thread_only();
    const _pt s = start_of(line), e = end_of(line);
    std::vector<_pt> route;
    // An end below the start takes one level run at half height: from 10, 20 to 110, 100 the
    // corners are 10, 60 and 110, 60. Otherwise the route goes 10 down, crosses at half width and
    // comes in from 10 above the end: from 10, 100 to 110, 40 it is 10, 110, then 60, 110, then
    // 60, 30, then 110, 30.
    if (e.y > s.y) {
        const double middle = (s.y + e.y) / 2;
        route = {{s.x, middle}, {e.x, middle}};
    } else {
        const double middle = (s.x + e.x) / 2;
        route = {{s.x, s.y + 10}, {middle, s.y + 10}, {middle, e.y - 10}, {e.x, e.y - 10}};
    }
    std::vector<atom> atoms;
    for (const _pt& p : route) {
        atom_setfloat(&atoms.emplace_back(), p.x);
        atom_setfloat(&atoms.emplace_back(), p.y);
    }
    jpatchline_settrail(line, (long)atoms.size(), atoms.data());
}

// --- The path

static long s_curved;

long jpatchline_curved() {
    main_thread_only();
    return s_curved;
}

long jpatchline_attrget_patchline_curved(void*, void*, long* count, atom** atoms) {
    main_thread_only();
    char allocated;
    if (atom_alloc_array(1, count, atoms, &allocated))
        return KERR_GENERIC;
    return atom_setlong(*atoms, s_curved);
}

long jpatchline_attrset_patchline_curved(void*, void*, long count, atom* atoms) {
    main_thread_only();
    s_curved = count > 0 && atom_getlong(atoms);
    const eventcontext* context = eventcontext_get();
    // During startup the setting is only stored, and no animation begins.
    if (context && context->eventclass == EVENTCONTEXT_STARTUP)
        return KERR_NONE;
    constexpr long shift = 2;
    jpatchlineanimator_start(jkeyboard_getcurrentmodifiers() & shift ? 2500
                             : s_curved                              ? 1000
                                                                     : 500);
    return KERR_NONE;
}

static double jpatchline_curveheight(_jpatchline* line) {
    const double height = line->patcher->curveheight;
    if (line->trail->count)
        return height;
    const _pt s = start_of(line), e = end_of(line);
    const double dy = std::fabs(e.y - s.y);
    // A wide but almost level cord gets a flatter curve. A height of 1 becomes 0.5 at dy 0 and
    // 0.75 at dy 10, and nears the full 1 towards dy 20, so nothing jumps at the limit.
    if (std::fabs(e.x - s.x) > 20 && dy < 20)
        return height - height * (20 - dy) / 40;
    return height;
}

// The points of a path are rounded down by std::floor: a cast would round negative ones up, and the
// ends would miss their ports.

// From p to q. `wiggle` runs from 0 to 1 while the cord swings, `pixel` is added to each point.
static void jpatchline_curveto(t_jgraphics* g, double height, double wiggle, double pixel, _pt p,
                               _pt q) {
    if (wiggle == 1 && q.x == p.x) {
        jgraphics_line_to(g, q.x, q.y);
        return;
    }
    const double dx = q.x - p.x, dy = q.y - p.y, length = std::hypot(dx, dy);
    // Cords shorter than 100 bend and swing in proportion: one of 50 by half.
    const double small = length < 100 ? length / 100 : 1;
    double bend = height * small;
    const double phase = std::max(0.0, wiggle);
    // A fading sine of two full waves. It is 0 at phase 0 and again at 1, so the cord sets off and
    // comes to rest without a jump.
    const double swing =
        phase >= 1 ? 0 : std::exp(-1.5 * phase) * 25 * std::sin(4 * M_PI * phase) * small;
    const double down = std::fabs(dy);
    // Tall cords bend more, up to 1.8 times from a height of 190 on; 120 gives 1 + 0.8 * 70 / 140
    // = 1.4.
    if (down > 50)
        bend *= 1 + 0.8 * std::min(140.0, down - 50) / 140;
    // Beside both ends, at right angles to the straight line.
    const double sidex = length > 0 ? -dy / length * swing : 0;
    const double sidey = length > 0 ? dx / length * swing : 0;
    // The first control point lies below p and the second above q, so a resting cord leaves
    // downwards and arrives from above. The swing goes in with opposite signs, which makes an S.
    _pt c1{p.x + sidex, std::floor(p.y + sidey + 100 * bend)};
    _pt c2{q.x - sidex, std::floor(q.y - sidey - 100 * bend)};
    if (p.y > q.y) {
        const double out = std::floor(std::min({30.0, 2 * std::fabs(dx) * bend, p.y - q.y}));
        const double side = q.x > p.x ? 1 : -1;
        c1.x += side * out;
        c2.x -= side * out;
    }
    jgraphics_curve_to(g, std::floor(c1.x) + pixel, c1.y + pixel, std::floor(c2.x) + pixel,
                       c2.y + pixel, std::floor(q.x) + pixel, std::floor(q.y) + pixel);
}

namespace {
// The defaults describe a cord at rest: no animation, and wiggle 1, at which the swing is 0.
struct motion {
    bool animated = false;
    double blend = 0;
    double wiggle = 1;
};
} // namespace

static motion motion_of(const _jpatchline* line) {
    const double all = jpatchlineanimator_progress(); // 1 while it rests
    // The animation of all cords takes precedence over the cord's own and drives only the swing.
    if (all >= 0 && all < 1)
        return {true, 0, all};
    const _jpatchline_animation* a = line->animation;
    if (!a)
        return {};
    if (a->freewhendone)
        return {true, a->progress, 1};
    // Two stages share one progress: the ends travel first, then the cord swings. With a split of
    // 0.4, progress 0.2 gives blend 0.5 and wiggle 1, while 0.7 gives blend 1 and wiggle 0.5.
    if (a->progress < a->split)
        return {true, a->progress / a->split, 1};
    // A split of 1 leaves no second stage, and the test avoids dividing by 0.
    return {true, 1, a->split == 1 ? 1 : (a->progress - a->split) / (1 - a->split)};
}

static void jpatchline_updatepath(_jpatchline* line) {
    if (!line->graphics && !(line->graphics = jgraphics_create(nullptr)))
        return;
    t_jgraphics* g = line->graphics;
    const _jpatcher* patcher = line->patcher;
    const motion motion = motion_of(line);
    const double height = jpatchline_curveheight(line);
    // Curves are drawn during an animation even with the setting off, as a straight line couldn't
    // swing.
    const bool curved = motion.animated || s_curved;
    line->pathcurveheight = patcher->curveheight;
    line->pathcurved = curved;
    // A line of odd width fills whole pixels only when centred on half a pixel: with outlines, a
    // width of 3 gives 0.5 and a width of 2 gives 0.
    const double pixel = !patcher->drawoutlines || (long)patcher->cordwidth % 2 ? 0.5 : 0;

    const jpatchline_trail* trail = line->trail;
    const bool pending = !line->box1 || !line->box2;
    const bool onecurve = curved && pending && line->straightthresh == 0; // to the loose end
    const _jpatchline_animation* a = motion.animated ? line->animation : nullptr;
    const auto blend = [&](_pt to) {
        return _pt{a->from.x * (1 - motion.blend) + to.x * motion.blend,
                   a->from.y * (1 - motion.blend) + to.y * motion.blend};
    };
    _pt s, e;
    bool hasstart = !jpatchline_getstartpoint(line, &s.x, &s.y);
    bool hasend = !jpatchline_getendpoint(line, &e.x, &e.y);
    // Kept before the blend changes s, because a moving end with no place of its own falls back on
    // the real start.
    const _pt plainstart = s;
    if (a && a->movestart) {
        s = blend(hasstart ? s : e);
        hasstart = true;
    }
    if (a && a->moveend) {
        e = blend(hasend ? e : plainstart);
        hasend = true;
    }

    jgraphics_new_path(g);
    if (hasstart) {
        jgraphics_move_to(g, std::floor(s.x) + pixel, std::floor(s.y) + pixel);
        _pt last = s;
        for (int64_t i = 0; i < trail->count; ++i) {
            const _pt p = trail->points[i];
            if (i == 0 && onecurve)
                jpatchline_curveto(g, height, motion.wiggle, pixel, last, p);
            else
                jgraphics_line_to(g, std::floor(p.x) + pixel, std::floor(p.y) + pixel);
            last = p;
        }
        // A cord held by two boxes curves only without mid points; otherwise it has straight legs,
        // and the curved look comes from the larger corner radius below.
        if (hasend && curved && (!trail->count || (trail->count == 1 && onecurve)))
            jpatchline_curveto(g, height, motion.wiggle, pixel, last, e);
        else if (hasend)
            jgraphics_line_to(g, std::floor(e.x) + pixel, std::floor(e.y) + pixel);
        else if (trail->count)
            jgraphics_arc(g, last.x + pixel, last.y + pixel, 2, 0, 2 * M_PI);
    }
    jgraphics_path_roundcorners(g, curved ? height * 50 : 3);
    double x1, y1, x2, y2;
    jgraphics_fill_extents(g, &x1, &y1, &x2, &y2);
    const double margin = pending ? 3 : 2;
    line->bounds = {x1 - margin, y1 - margin, x2 - x1 + 2 * margin, y2 - y1 + 2 * margin};
    // The graphics object is used again for the next rebuild, so the cord keeps a copy of its own,
    // which jpatchline_freepath destroys.
    line->path = jgraphics_copy_path(g);
    jgraphics_new_path(g);
}

// The getters reuse what is stored, so this has to run before a changed cord can show its new
// shape. Cleared pointers make the next call build anew; the bounds keep their old value until
// then.
void jpatchline_freepath(_jpatchline* line) {
    main_thread_only();
    jgraphics_path_destroy(std::exchange(line->path, nullptr));
    jgraphics_path_destroy(std::exchange(line->strokedpath, nullptr));
    jgraphics_path_destroy(std::exchange(line->widepath, nullptr));
}

jgraphics_path* jpatchline_getpath(_jpatchline* line) {
    main_thread_only();
    if (!line->path)
        jpatchline_updatepath(line);
    return line->path;
}

// Of typed cords and of outlines.
static double cord_width(const _jpatchline* line) {
    const double width = line->patcher->cordwidth;
    return width > 1 ? width - 1 : width;
}

enum { JOIN_MITRE = 0, CAP_BUTT = 0, CAP_ROUND = 1 };

jgraphics_path* jpatchline_getstrokedpath(_jpatchline* line) {
    main_thread_only();
    if (!line->strokedpath)
        line->strokedpath = jgraphics_path_createstroked(jpatchline_getpath(line), JOIN_MITRE,
                                                         CAP_ROUND, cord_width(line));
    return line->strokedpath;
}

void jpatchline_getbounds(_jpatchline* line, _rect* bounds) {
    main_thread_only();
    // The path is asked for first because building it is what fills line->bounds.
    if (line && bounds)
        *bounds = jpatchline_getpath(line) ? line->bounds : _rect{};
}

// --- Hits

// In single precision, as the rest of the toolkit decides it. Parallel lines meet only where the
// second begins at the end of the first.
static bool juce_lineIntersection(_pt a1, _pt a2, _pt b1, _pt b2) {
    const float ax = (float)a1.x, ay = (float)a1.y, bx = (float)b1.x, by = (float)b1.y;
    const float adx = (float)a2.x - ax, ady = (float)a2.y - ay;
    const float bdx = (float)b2.x - bx, bdy = (float)b2.y - by;
    if ((float)a2.x == bx && (float)a2.y == by)
        return true;
    const float divisor = adx * bdy - bdx * ady;
    if (divisor == 0)
        return false;
    // How far along each line the crossing lies, from 0 at its start to 1 at its end. For 0, 0 to
    // 10, 10 and 0, 10 to 10, 0 the divisor is -200 and both come to 0.5.
    const float alonga = ((ay - by) * bdx - (ax - bx) * bdy) / divisor;
    const float alongb = ((ay - by) * adx - (ax - bx) * ady) / divisor;
    return alonga >= 0 && alonga <= 1 && alongb >= 0 && alongb <= 1;
}

long jpatchline_lineintersectsrect(_pt p1, _pt p2, _rect r) {
    main_thread_only();
    const double right = r.x + r.width, bottom = r.y + r.height;
    // A line with both ends beyond the same side can't touch the rectangle, which spares it the
    // four tests below.
    if ((p1.x < r.x && p2.x < r.x) || (p1.y < r.y && p2.y < r.y) ||
        (p1.x > right && p2.x > right) || (p1.y > bottom && p2.y > bottom))
        return 0;
    const _pt tl{r.x, r.y}, tr{right, r.y}, bl{r.x, bottom}, br{right, bottom};
    return juce_lineIntersection(p1, p2, tl, bl) || juce_lineIntersection(p1, p2, tl, tr) ||
           juce_lineIntersection(p1, p2, bl, br) || juce_lineIntersection(p1, p2, tr, br);
}

static long hit_segment(_jpatchline* line, const _rect& r) {
    // Legs are numbered from the start: leg i ends at mid point i, and the one to box2 gets n.
    // With 2 mid points the answer is 0, 1 or 2, and 1 is the same segment 1 that
    // jpatchline_movesegment takes. The first leg hit wins; -1 means none.
    if (const int64_t n = line->trail->count) {
        _pt from = start_of(line);
        for (int64_t i = 0; i < n; ++i) {
            const _pt to = line->trail->points[i];
            if (jpatchline_lineintersectsrect(from, to, r))
                return i;
            from = to;
        }
        return line->box2 && jpatchline_lineintersectsrect(from, end_of(line), r) ? n : -1;
    }
    // Without mid points the cord may be a curve, so the rectangle's edges are tested against the
    // drawn path, and the answer is 0 or -1.
    const double right = r.x + r.width, bottom = r.y + r.height;
    const double edges[][4] = {{r.x, r.y, right, r.y},
                               {right, r.y, right, bottom},
                               {right, bottom, r.x, bottom},
                               {r.x, bottom, r.x, r.y}};
    for (const auto& e : edges)
        if (jgraphics_path_intersectsline(line->path, e[0], e[1], e[2], e[3], 0))
            return 0;
    return -1;
}

long jpatchline_hittest(_jpatchline* line, symbol*, long argc, atom* argv, atom* result) {
    main_thread_only();
    // The path isn't built here: a cord whose path has been freed and not asked for since returns
    // an error.
    if (argc < 4 || !line->path)
        return KERR_GENERIC;
    const _rect r{atom_getfloat(argv), atom_getfloat(argv + 1), atom_getfloat(argv + 2),
                  atom_getfloat(argv + 3)};
    // Most cords are nowhere near.
    const _rect& b = line->bounds;
    // Touching edges count as near. The other cords get -1 without a walk along their legs.
    const bool near = r.x <= b.x + b.width && b.x <= r.x + r.width && r.y <= b.y + b.height &&
                      b.y <= r.y + r.height;
    if (result)
        atom_setlong(result, near ? hit_segment(line, r) : -1);
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
