/*
 * Finds the lines on which a dragged box or edge can settle, and shifts it there. collect() fills
 * one list for x and one for y from the boxes in sight, and adds the cords of the leader.
 * correctMove() and correctSize() ask findLine() for each axis and fall back to the grid or to
 * whole numbers. A line that has caught stays held in its Axis between calls, so the box doesn't
 * flicker between neighbours, and showGuide() draws it.
 */
#include "view/gestures/Snapping.h"

#include "graphics/context.h"
#include "graphics/themecolor.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/fields.h"
#include "view/boxes/BoxComponent.h"
#include "view/patcherview.h"
#include "zub/boxlists.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/preferences.h"

#include <algorithm>
#include <cmath>
#include <limits>

// Stands for a value that can't catch: comparisons with NaN are false, so findLine() passes over
// it.
constexpr double none = std::numeric_limits<double>::quiet_NaN();

// A line that is a pixel wide at every zoom.
class Snapping::Guide : public ZoomableComponent {
public:
    explicit Guide(PatcherComponent& canvas) : ZoomableComponent(canvas.getZoomController()) {
        setInterceptsMouseClicks(false, false);
        canvas.getPatchingToolsLayer().addAndMakeVisible(this);
    }

    using ZoomableComponent::paint;
    void paint(juce::Graphics& g, const juce::AffineTransform&) override {
        g.fillAll(juce_color_from_jrgba(theme_color("alignmentguide"_sym)));
    }
    void getBoundsCanvasRelative(double& x, double& y, double& width, double& height) override {
        x = area.x;
        y = area.y;
        width = area.width;
        height = area.height;
    }
    juce::Rectangle<int> getComponentBounds() override {
        const juce::Rectangle<int> r = ZoomableComponent::getComponentBounds();
        // show() gets rectangles with a width or height of 0, which would paint nothing.
        return r.withSize(std::max(1, r.getWidth()), std::max(1, r.getHeight()));
    }

    void show(const _rect& where) {
        // Set first, because updating the bounds reads it back through getBoundsCanvasRelative().
        area = where;
        updateComponentBounds();
        setVisible(true);
    }

private:
    _rect area{};
};

static double snap_margin() {
    const double wanted = preferences_getfloat("patcher_boxsnapmargin");
    return wanted > 0 ? wanted : 5;
}

Snapping::Snapping(PatcherComponent& patcherComponent, const _jbox* leader,
                   std::function<bool(const _jbox*)> moves)
    : canvas(patcherComponent), box(leader), goesAlong(std::move(moves)), margin(snap_margin()) {
    collect();
}

Snapping::~Snapping() = default;

// Clears the lists but not the held lines, which are copies, so a line that holds survives a new
// collection.
void Snapping::collect() {
    across.lines.clear();
    down.lines.clear();
    const _rect seen = canvas.getVisibleCanvasRect();
    const _jpatcher* const patcher = canvas.getPatcher();
    const bool presented = canvas.getPresentation();
    // With objectsnap off no box gives a line, but the cords below are still collected.
    for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e && canvas.getView()->objectsnap;
         e = e->next) {
        const auto* const other = (const _jbox*)e->thing;
        if (!other || other == box || (presented && !other->presentation))
            continue;
        const _rect& r = presented ? other->presentation_rect : other->patching_rect;
        if (!jgraphics_rectintersectsrect(r, seen) || goesAlong(other))
            continue;
        const double right = r.x + r.width, bottom = r.y + r.height;
        // A box at 20, 10 of size 100 x 30 gives x lines at 20, 70 and 120, each running from y 10
        // to 40.
        across.lines.insert(across.lines.end(), {{LOW, r.x, r.y, bottom},
                                                 {MIDDLE, r.x + r.width / 2, r.y, bottom},
                                                 {HIGH, right, r.y, bottom}});
        down.lines.insert(down.lines.end(), {{LOW, r.y, r.x, right},
                                             {MIDDLE, r.y + r.height / 2, r.x, right},
                                             {HIGH, bottom, r.x, right}});
    }
    if (presented || !box)
        return;
    // Where a port of the box has to be for its cord to run straight down. The line says by how
    // much the box lies beside it.
    const auto add = [](_jpatchline* line, Snapping* x) {
        // The far end must stay put to be a target, so a cord with a loose end or to a box that
        // goes along is skipped. One with corners is skipped too.
        _jbox* const other = line->box1 == x->box ? line->box2 : line->box1;
        if (!other || x->goesAlong(other) || line->trail->count)
            return;
        _pt start, end;
        jpatchline_getstartpoint(line, &start.x, &start.y);
        jpatchline_getendpoint(line, &end.x, &end.y);
        const bool below = line->box2 == x->box;
        // How far the port lies from the left edge of the box. If that is 15 and the other end is
        // at x 200, the line is at 185, where the left edge has to be.
        const double port = (below ? end.x : start.x) - x->box->patching_rect.x;
        x->across.lines.push_back({CORD, (below ? start.x : end.x) - port, start.y, end.y});
    };
    // The plus turns the lambda, which captures nothing, into a plain function pointer that can be
    // cast.
    jbox_applytolines((_jbox*)box, (method) + add, this);
}

// `values` is indexed by Kind, so a left edge meets left edges, a middle middles, and so on. On
// success, adding `correction` to the value puts it on the line.
bool Snapping::findLine(Axis& axis, const std::array<double, 4>& values, double& correction) {
    const double zoom = canvas.getZoomFactor();
    // Margins are in screen pixels. With a margin of 5 at zoom 2, a line catches within 2.5 units
    // and lets go beyond 4. The gap between the two keeps a box at the limit from jumping back and
    // forth.
    const double reach = margin / zoom, leave = (margin + 3) / zoom;
    if (axis.holds) {
        correction = axis.held.at - values[axis.held.kind];
        if (std::abs(correction) <= leave) // no value: false
            return true;
        axis.holds = false;
    }
    // Cords come before edges.
    for (const bool cords : {true, false}) {
        // Starts anew for the cords and then for the edges, so a cord within reach wins even over
        // a nearer edge.
        double best = reach;
        for (const Line& line : axis.lines) {
            const double distance = line.at - values[line.kind];
            // Written as a negated test so that NaN is skipped. At equal distance the later line
            // wins.
            if ((line.kind == CORD) != cords || !(std::abs(distance) <= best))
                continue;
            best = std::abs(distance);
            correction = distance;
            axis.held = line;
            axis.holds = true;
        }
        if (axis.holds)
            return true;
    }
    return false;
}

void Snapping::showGuide(Axis& axis, bool vertical, double from, double to) {
    // A held cord shows no guide.
    if (!axis.holds || axis.held.kind == CORD) {
        if (axis.guide)
            axis.guide->setVisible(false);
        return;
    }
    if (!axis.guide)
        axis.guide = std::make_unique<Guide>(canvas);
    // Covers both boxes: a line from 10 to 40 and a dragged box from 60 to 90 give a guide from 10
    // to 90.
    const double low = std::min(from, axis.held.from), length = std::max(to, axis.held.to) - low;
    axis.guide->show(vertical ? _rect{axis.held.at, low, 0, length}
                              : _rect{low, axis.held.at, length, 0});
}

void Snapping::correctMove(const _rect& first, double& dx, double& dy) {
    const double x = first.x + dx, y = first.y + dy;
    double more = 0;
    const bool grid = canvas.getView()->gridsnap != 0;
    // The last value is the left edge again, as cord lines are already reduced by the offset of
    // the port.
    if (findLine(across, {x, x + first.width / 2, x + first.width, x}, more)) {
        dx += more;
    } else {
        double place = x;
        if (grid)
            jpatcher_snappointtogrid(canvas.getPatcher(), &place, nullptr);
        // The distance is worked out again from the final place, so the box lands on the grid or a
        // whole number even if it started off it.
        dx = (grid ? place : std::round(x)) - first.x;
    }
    if (findLine(down, {y, y + first.height / 2, y + first.height, none}, more)) {
        dy += more;
    } else {
        double place = y;
        if (grid)
            jpatcher_snappointtogrid(canvas.getPatcher(), nullptr, &place);
        dy = (grid ? place : std::round(y)) - first.y;
    }
    // Both guides wait until dx and dy are final, since each one's length depends on the other
    // axis.
    showGuide(across, true, first.y + dy, first.y + dy + first.height);
    showGuide(down, false, first.x + dx, first.x + dx + first.width);
}

void Snapping::correctSize(bool left, bool top, bool right, bool bottom, _rect& rect) {
    double low[2] = {rect.x, rect.y}, high[2] = {rect.x + rect.width, rect.y + rect.height};
    const bool lows[2] = {left, top}, highs[2] = {right, bottom};
    for (int i = 0; i < 2; ++i) {
        Axis& axis = i ? down : across;
        double more = 0;
        // A reference, so the correction lands in `low` or `high` while the opposite edge keeps
        // its place.
        double& edge = lows[i] ? low[i] : high[i];
        if (!lows[i] && !highs[i])
            continue;
        // Only the dragged edge gets a value, so middles and cords never catch while sizing.
        if (findLine(axis, {lows[i] ? edge : none, none, lows[i] ? none : edge, none}, more)) {
            edge += more;
        } else if (canvas.getView()->gridsnap) {
            jpatcher_snappointtogrid(canvas.getPatcher(), i ? nullptr : &edge, i ? &edge : nullptr);
        } else {
            edge = std::round(edge);
        }
    }
    rect = {low[0], low[1], high[0] - low[0], high[1] - low[1]};
    showGuide(across, true, low[1], high[1]);
    showGuide(down, false, low[0], high[0]);
}

void Snapping::letGo() {
    for (Axis* axis : {&across, &down}) {
        // The next correction then searches afresh and doesn't return to the old line.
        axis->holds = false;
        if (axis->guide)
            axis->guide->setVisible(false);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
