#include "graphics/keptshapes.h"

#include "kernel/checks.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <list>
#include <utility>

namespace {

using Renderer = juce::LowLevelGraphicsSoftwareRenderer;
using State = juce::RenderingHelpers::SoftwareRendererSavedState;
using Rectangles = juce::RenderingHelpers::ClipRegions<State>::RectangleListRegion;

// The framework shows the state of a renderer to what is derived from it.
struct OpenRenderer : Renderer {
    static const State& state_of(Renderer& renderer) { return *(renderer.*(&OpenRenderer::stack)); }
};

// Pixels in a row that are covered alike. The framework blends the first pixel of an edge in
// another way than those that follow it: what is drawn in parts has to know which one it was.
struct run {
    int16_t x; // from the left edge of the shape
    uint8_t width;
    uint8_t level; // 255: all is covered
    static constexpr uint8_t first = 0;
};

// Some rows of a shape, computed when one of them is drawn.
struct band {
    static constexpr int height = 256;
    std::vector<run> runs;
    std::vector<uint32_t> ends; // in `runs`, of each row
};

// Writes down what the framework would draw. The corner lies at 0, 0.
struct Recorder {
    std::vector<run>& runs; // `count` of them, then room for more
    std::vector<uint32_t>& ends;
    size_t count = 0;

    void setEdgeTableYPos(int y) { ends.resize((size_t)y, (uint32_t)count); }
    void add(int x, int width, int level) {
        if (count == runs.size())
            runs.resize(2 * count + 1000);
        runs[count++] = {(int16_t)x, (uint8_t)width, (uint8_t)level};
    }
    void handleEdgeTablePixel(int x, int level) { add(x, run::first, level); }
    void handleEdgeTablePixelFull(int x) { add(x, run::first, 255); }
    void handleEdgeTableLine(int x, int width, int level) {
        for (; width > 255; x += 255, width -= 255)
            add(x, 255, level);
        add(x, width, level);
    }
};

} // namespace

struct kept_shape {
    // What it depends on: the way to the pixels, and the line, if it is one.
    jgraphics_path& path;
    t_jgraphics::state look;
    const bool filled;
    const juce::AffineTransform target;

    juce::Rectangle<int> bounds; // in pixels, with that target
    std::vector<band> bands;
    size_t bytes = 0; // with the records themselves: those of many short cords need more

    kept_shape(jgraphics_path& of, const t_jgraphics::state& now, bool fill,
               const juce::AffineTransform& to)
        : path(of), look(now), filled(fill), target(to),
          place(in_turn().insert(in_turn().end(), this)) {
        look.source = {}; // may hold a picture
        count(sizeof(kept_shape));
    }
    ~kept_shape() {
        all_bytes() -= bytes;
        in_turn().erase(place);
    }
    kept_shape(const kept_shape&) = delete;

    bool fits(const t_jgraphics::state& now, bool fill, const juce::AffineTransform& to) const;
    void make_bands();
    void compute(int index, const juce::Path& outline);
    void is_drawn();

private:
    const std::list<kept_shape*>::iterator place;

    void count(size_t more) {
        bytes += more;
        all_bytes() += more;
    }

    // Those that were drawn longest ago come first. Paths may outlive static variables.
    static std::list<kept_shape*>& in_turn() {
        static auto& list = *new std::list<kept_shape*>;
        return list;
    }
    static size_t& all_bytes() {
        static size_t sum = 0;
        return sum;
    }
};

bool kept_shape::fits(const t_jgraphics::state& now, bool fill,
                      const juce::AffineTransform& to) const {
    const auto is_whole = [](float distance) {
        return std::fabs(distance - std::round(distance)) < 1 / 256.0f;
    };
    return filled == fill && look.transform == now.transform && target.mat00 == to.mat00 &&
           target.mat01 == to.mat01 && target.mat10 == to.mat10 && target.mat11 == to.mat11 &&
           is_whole(to.mat02 - target.mat02) && is_whole(to.mat12 - target.mat12) &&
           (fill ? look.evenodd == now.evenodd
                 : look.linewidth == now.linewidth && look.linecap == now.linecap &&
                       look.linejoin == now.linejoin && look.dash == now.dash &&
                       look.dashoffset == now.dashoffset);
}

void kept_shape::make_bands() {
    bands.resize((size_t)(bounds.getHeight() / band::height + 1));
    count(bands.size() * sizeof(band));
}

void kept_shape::compute(int index, const juce::Path& outline) {
    band& made = bands[(size_t)index];
    const auto area = bounds.getIntersection(
        {bounds.getX(), bounds.getY() + index * band::height, bounds.getWidth(), band::height});
    static std::vector<run> runs; // both kept for their memory
    static std::vector<uint32_t> ends;
    ends.clear();
    Recorder recorder{runs, ends};
    // The framework rounds places left of 0 to the wrong pixel, where the shape may begin now.
    const juce::Point<int> corner = area.getPosition();
    juce::EdgeTable(area - corner, outline, target.translated((float)-corner.x, (float)-corner.y))
        .iterate(recorder);
    ends.resize((size_t)area.getHeight(), (uint32_t)recorder.count);
    made.runs.assign(runs.begin(), runs.begin() + (long)recorder.count);
    made.ends = ends;
    count(made.runs.size() * sizeof(run) + made.ends.size() * sizeof(uint32_t));
}

void kept_shape::is_drawn() {
    constexpr size_t most = 64 << 20;
    in_turn().splice(in_turn().end(), in_turn(), place);
    while (all_bytes() > most && in_turn().front() != this) {
        const kept_shape* const oldest = in_turn().front();
        std::erase_if(oldest->path.shapes, [&](const auto& each) { return each.get() == oldest; });
    }
}

jgraphics_path::jgraphics_path(juce::Path&& of) : path(std::move(of)) {
}
jgraphics_path::~jgraphics_path() = default;

// Rows of one band, and columns, that are to be painted. Both count from the shape's corner.
struct piece {
    const band* from;
    juce::Rectangle<int> area;
    int first; // row of the band
};

// What a renderer asks for.
struct Pixels {
    const std::vector<piece>& pieces;
    const juce::Point<int> corner;

    template <class Fill> void iterate(Fill& fill) const {
        for (const piece& each : pieces)
            for (int y = each.area.getY(); y < each.area.getBottom(); ++y)
                draw_row(fill, *each.from, (size_t)(y - each.first), y, each.area.getX(),
                         each.area.getRight());
    }

private:
    template <class Fill>
    void draw_row(Fill& fill, const band& from, size_t row, int y, int left, int right) const {
        const run* next = from.runs.data() + (row ? from.ends[row - 1] : 0);
        const run* const end = from.runs.data() + from.ends[row];
        const auto is_before = [left](const run& r) {
            return r.x + std::max<int>(r.width, 1) <= left;
        };
        // Most rows of a cord that runs aslant lie beside what is painted.
        if (next == end || next->x >= right || is_before(end[-1]))
            return;
        if (end - next > 16)
            next = std::partition_point(next, end, is_before);
        while (is_before(*next))
            ++next;
        if (next->x >= right)
            return;
        fill.setEdgeTableYPos(y + corner.y);
        for (; next != end && next->x < right; ++next) {
            const int x = std::max<int>(next->x, left);
            if (next->width)
                fill.handleEdgeTableLine(x + corner.x, std::min(next->x + next->width, right) - x,
                                         next->level);
            else if (next->level == 255)
                fill.handleEdgeTablePixelFull(x + corner.x);
            else
                fill.handleEdgeTablePixel(x + corner.x, next->level);
        }
    }
};

// The newest is the last. More than a few are of no use: the view is being zoomed.
static kept_shape& shape_of(jgraphics_path& path, const t_jgraphics::state& now, bool filled,
                            const juce::AffineTransform& target) {
    constexpr size_t most = 8;
    for (const auto& shape : path.shapes)
        if (shape->fits(now, filled, target))
            return *shape;
    if (path.shapes.size() == most)
        path.shapes.erase(path.shapes.begin());
    return *path.shapes.emplace_back(std::make_unique<kept_shape>(path, now, filled, target));
}

// False when it has to be drawn in the usual way.
static bool draw_kept(t_jgraphics* g, jgraphics_path* path, bool filled) {
    main_thread_only();
    auto* const renderer = dynamic_cast<Renderer*>(&g->target->getInternalContext());
    if (!renderer || !g->now.source.isColour())
        return false;
    const State& state = OpenRenderer::state_of(*renderer);
    if (!state.clip)
        return true;
    const auto* const clip = dynamic_cast<const Rectangles*>(state.clip.get());
    if (!clip)
        return false;
    const juce::AffineTransform target = state.transform.getTransform();
    kept_shape& shape = shape_of(*path, g->now, filled, target);

    juce::Path outline;
    const auto need_outline = [&] {
        if (!outline.isEmpty())
            return;
        outline = path->path;
        outline.applyTransform(g->now.transform);
        if (!is_within_reach(outline))
            outline.clear();
        else if (filled)
            outline.setUsingNonZeroWinding(!g->now.evenodd);
        else
            outline = outline_of_line(g->now, outline);
    };
    if (shape.bands.empty()) {
        need_outline();
        if (!outline.isEmpty())
            shape.bounds =
                outline.getBoundsTransformed(target).getSmallestIntegerContainer().expanded(1);
        if (shape.bounds.getWidth() > INT16_MAX)
            return false;
        shape.make_bands();
    }
    const juce::Point<int> moved(juce::roundToInt(target.mat02 - shape.target.mat02),
                                 juce::roundToInt(target.mat12 - shape.target.mat12));
    static std::vector<piece> pieces; // kept for its memory
    pieces.clear();
    const juce::Rectangle<int> area = shape.bounds + moved;
    for (const juce::Rectangle<int>& part : clip->clip) {
        if (!part.intersects(area)) // most of them
            continue;
        const auto seen = part.getIntersection(area) - area.getPosition();
        for (int y = seen.getY(); y < seen.getBottom();) {
            const int index = y / band::height, first = index * band::height;
            const int end = std::min(first + band::height, seen.getBottom());
            const band& from = shape.bands[(size_t)index];
            if (from.ends.empty()) {
                need_outline();
                shape.compute(index, outline);
            }
            pieces.push_back({&from, {seen.getX(), y, seen.getWidth(), end - y}, first});
            y = end;
        }
    }
    if (pieces.empty())
        return true;
    const Pixels pixels{pieces, area.getPosition()};
    state.fillWithSolidColour(pixels, g->now.source.colour.getPixelARGB(), false);
    shape.is_drawn();
    return true;
}

void jgraphics_fill_kept(t_jgraphics* g, jgraphics_path* path) {
    if (!g || !g->target || !path || path->path.isEmpty() || draw_kept(g, path, true))
        return;
    jgraphics_append_path(g, path);
    jgraphics_fill(g);
}

void jgraphics_stroke_kept(t_jgraphics* g, jgraphics_path* path) {
    if (!g || !g->target || !path || path->path.isEmpty() || draw_kept(g, path, false))
        return;
    jgraphics_append_path(g, path);
    jgraphics_stroke(g);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
