// What a canvas asks of all boxes when the mouse moves, and moving the boxes.
#include "bench/patcher/benchpatcher.h"
#include "bench/support/yardstick.h"
#include "patcher/boxes/box.h"

#include <juce_graphics/juce_graphics.h>

namespace {

// What the canvas does for every box when the mouse moves.
void hit_boxes(benchmark::State& state) {
    const auto& boxes = made_benchpatcher().boxes;
    for (auto _ : state)
        for (_jbox* box : boxes) {
            int32_t result;
            // In the grid as it was made, this point lies on the left edge of box 4550 and inside
            // its row, so nearly all of the 10,000 tests are misses.
            jbox_hittest(box, nullptr, 0, &result, nullptr, 3000, 1000);
            benchmark::DoNotOptimize(result);
        }
}

// Asks each box for the place of one port, number 0; the rect is handed to DoNotOptimize so that
// the call can't be dropped.
void place_ports(benchmark::State& state) {
    const auto& boxes = made_benchpatcher().boxes;
    for (auto _ : state)
        for (_jbox* box : boxes) {
            _rect port;
            jbox_ioplacement(box, nullptr, 0, &port, nullptr, 0);
            benchmark::DoNotOptimize(port);
        }
}

void move_boxes(benchmark::State& state) {
    const auto& boxes = made_benchpatcher().boxes;
    symbol* const name = "patching_rect"_sym;
    // Changes its sign after each pass, so the shared boxes swing between two places one unit
    // apart instead of wandering off.
    double by = 1;
    for (auto _ : state) {
        for (_jbox* box : boxes) {
            const _rect r = box->patching_rect;
            jbox_setrect(box, name, r.x + by, r.y, r.width, r.height);
        }
        by = -by;
    }
}

void contains_point(benchmark::State& state) {
    const auto& boxes = made_benchpatcher().boxes;
    for (auto _ : state)
        for (const _jbox* box : boxes) {
            const _rect& r = box->patching_rect;
            bool hit = juce::Rectangle<double>(r.x, r.y, r.width, r.height).contains(3000., 1000.);
            benchmark::DoNotOptimize(hit);
        }
}

// One outlet to a hundred boxes, one of which moves.
void sort_connections(benchmark::State& state) {
    const auto& boxes = made_benchpatcher().boxes;
    outlet* const from = jbox_getoutlet(boxes[0], 1);
    // The boxes outlive this function, which the library may call several times; without the test
    // each call would add another hundred cords. The numbers i * 97 + 1 run from 1 to 9604, so no
    // box is taken twice and box 0 isn't joined to itself. Box 98 is the one for i = 1.
    if (!from->connections)
        for (int i = 0; i < 100; ++i)
            outlet_add(from, boxes[i * 97 + 1]);
    _rect& r = boxes[98]->patching_rect;
    const double x = r.x;
    for (auto _ : state) {
        // Written straight into the field, so that the sort alone is timed. Box 98 jumps between x
        // = 5880, left of box 3299 at 5940, and 6880, right of it.
        r.x = r.x == x ? x + 1000 : x;
        jbox_sort_outlet(boxes[0], from);
    }
    // Puts the box back, for the other benchmarks that use it.
    r.x = x;
}

} // namespace

YARDSTICK("jbox_hittest, 10000 boxes", hit_boxes, "juce::Rectangle::contains", contains_point, 4.0);
YARDSTICK("jbox_ioplacement, 10000 boxes", place_ports, "juce::Rectangle::contains", contains_point,
          4.0);
YARDSTICK("jbox_setrect, 10000 boxes", move_boxes, "juce::Rectangle::contains", contains_point,
          20.0);
// One pass of contains_point() tests 10,000 boxes, so a single sort of 100 cords is held against
// 10,000 tests.
YARDSTICK("jbox_sort_outlet, 100 cords", sort_connections, "10000 times contains", contains_point,
          1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
