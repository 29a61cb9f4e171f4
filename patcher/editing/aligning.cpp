// Lines boxes up in rows and columns, and spreads them evenly.

#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/rects.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/editing/controller.h"
#include "zub/atom.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <vector>

namespace {
// Each edit here turns the given boxes into places, where a group counts as one, gives those
// places new rects, and hands them to put, which moves every box by what its place has moved. No
// box moves before that, so spans and targets come from where everything stood. Sizes stay as they
// were.
struct memberbox {
    atom box;
    _rect rect; // where it was
};

// The boxes of a group stay as they stand to each other.
struct placedbox {
    std::vector<memberbox> boxes;
    _rect rect, before;
};

struct extent {
    double low, high;
    double middle() const { return (low + high) / 2; }
};
} // namespace

// Takes the boxes in the order given and leaves out those for which place_from_atom fails. Without
// bygroups each box gets a place of its own.
static std::vector<placedbox> places_of(jpatchercontroller* x, symbol* name, long count,
                                        const atom* boxes, bool bygroups = true) {
    std::vector<placedbox> places;
    std::unordered_map<const _jboxgroup*, size_t> groups; // where they are among the places
    _jbox* box;
    _rect rect;
    for (long i = 0; i < count; ++i) {
        if (!place_from_atom(x, boxes + i, name, box, rect))
            continue;
        const _jboxgroup* const group = bygroups ? jboxgroup_newestforbox(box) : nullptr;
        const auto known = group ? groups.find(group) : groups.end();
        if (known == groups.end()) {
            // The first box of a group opens its place, and later ones find it by index, which
            // stays valid when the vector grows, as a pointer would not.
            if (group)
                groups[group] = places.size();
            places.push_back({{{boxes[i], rect}}, rect, rect});
        } else {
            placedbox& whole = places[known->second];
            whole.boxes.push_back({boxes[i], rect});
            // Both rects grow together, so that the place still counts as unmoved: boxes from 0 to
            // 20 and from 50 to 80 make one from 0 to 80.
            whole.rect = whole.before = around(whole.rect, rect);
        }
    }
    // If all are of one group there is nothing to line it up with, so its boxes are taken one by
    // one. The second call can't come here again, as its places hold one box each.
    const bool within = places.size() == 1 && places[0].boxes.size() > 1;
    return within ? places_of(x, name, count, boxes, false) : places;
}

// Of the boxes together, from side to side.
static extent span_of(const std::vector<placedbox>& places, double _rect::*side,
                      double _rect::*size) {
    // Starts inside out, so that the first place sets both ends.
    extent span{1e10, -1e10};
    for (const placedbox& each : places) {
        span.low = std::min(span.low, each.rect.*side);
        span.high = std::max(span.high, each.rect.*side + each.rect.*size);
    }
    return span;
}

// Of rounding alone nothing moves.
static bool stays(const placedbox& place) {
    return std::abs(place.rect.x - place.before.x) < 0.001 &&
           std::abs(place.rect.y - place.before.y) < 0.001;
}

static void put(jpatchercontroller* x, symbol* name, const std::vector<placedbox>& places) {
    if (std::all_of(places.begin(), places.end(), stays))
        return; // there would be nothing to undo
    for (const placedbox& each : places)
        for (const memberbox& one : each.boxes) {
            // In this order a box alone gets exactly the place that the others have.
            _rect rect = one.rect;
            // A box at 30 in a group that goes from 10 to 50 ends at 50 + (30 - 10) = 70.
            rect.x = each.rect.x + (rect.x - each.before.x);
            rect.y = each.rect.y + (rect.y - each.before.y);
            jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD, &one.box, name, &rect);
        }
}

// Boxes that lie beside each other become a row, at the height of the first; else a column.
static long alignboxes(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    // The name and at least two boxes.
    if (count < 3)
        return KERR_NONE;
    symbol* const name = atom_getsym(atoms);
    std::vector<placedbox> places = places_of(x, name, count - 1, atoms + 1);
    if (places.empty())
        return KERR_NONE;
    const auto order_by = [&](double _rect::*side) {
        return std::minmax_element(
            places.begin(), places.end(),
            [side](const placedbox& a, const placedbox& b) { return a.rect.*side < b.rect.*side; });
    };
    const auto [left, right] = order_by(&_rect::x);
    const auto [top, bottom] = order_by(&_rect::y);
    // Left edges at 10, 100 and 200 spread by 190, tops at 40, 50 and 45 by 10: that is a row, and
    // all get y 40 from the leftmost. Equal spreads make a column, at the x of the topmost.
    const bool row = right->rect.x - left->rect.x > bottom->rect.y - top->rect.y;
    double _rect::*const side = row ? &_rect::y : &_rect::x;
    // Read before the loop, as left and top point into the places that it changes.
    const double target = (row ? left : top)->rect.*side;
    for (placedbox& each : places)
        each.rect.*side = target;
    const Transaction step(x, jpatchercontroller_begintransaction_command, "lineup"_sym);
    put(x, name, places);
    return KERR_NONE;
}

static long alignboxes_specific(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    if (count < 4)
        return KERR_NONE;
    symbol *const name = atom_getsym(atoms), *const how = atom_getsym(atoms + 1);
    std::vector<placedbox> places = places_of(x, name, count - 2, atoms + 2);
    const extent across = span_of(places, &_rect::x, &_rect::width);
    const extent down = span_of(places, &_rect::y, &_rect::height);
    for (placedbox& each : places) {
        _rect& rect = each.rect;
        // In a span from 0 to 100, a place 30 wide goes to 50 - 15 = 35 for the center and to 100
        // - 30 = 70 for the right.
        if (how == "align_left"_sym)
            rect.x = across.low;
        else if (how == "align_center"_sym)
            rect.x = across.middle() - rect.width / 2;
        else if (how == "align_right"_sym)
            rect.x = across.high - rect.width;
        else if (how == "align_top"_sym)
            rect.y = down.low;
        else if (how == "align_middle"_sym)
            rect.y = down.middle() - rect.height / 2;
        else if (how == "align_bottom"_sym)
            rect.y = down.high - rect.height;
        else
            rect.y = down.high;
    }
    const Transaction step(x, jpatchercontroller_begintransaction_submenu_command, "alignmenu"_sym,
                           how);
    put(x, name, places);
    return KERR_NONE;
}

// Takes the places by value, as it may sort them. A direction other than the two stacks them
// downwards from the first, edge to edge, in the order given.
static long spread(jpatchercontroller* x, symbol* name, symbol* direction,
                   std::vector<placedbox> places) {
    // Below, the number of gaps is a divisor, and one place has none.
    if (places.size() < 2)
        return KERR_NONE;
    const bool across = direction == "distribute_horizontally"_sym;
    double _rect::*const side = across ? &_rect::x : &_rect::y;
    double _rect::*const size = across ? &_rect::width : &_rect::height;
    double gap = 0;
    if (across || direction == "distribute_vertically"_sym) {
        std::stable_sort(places.begin(), places.end(), [=](const placedbox& a, const placedbox& b) {
            return a.rect.*side < b.rect.*side;
        });
        // Widths of 20, 30 and 10 between 0 and 120 leave 60, so two gaps of 30: the places go to
        // 0, 50 and 110, and the last still ends at 120.
        const extent span = span_of(places, side, size);
        gap = span.high - span.low;
        for (const placedbox& each : places)
            gap -= each.rect.*size;
        gap = std::max(0.0, gap / double(places.size() - 1)); // boxes that overlap end edge to edge
    }
    double next = places[0].rect.*side;
    for (placedbox& each : places) {
        each.rect.*side = next;
        next += each.rect.*size + gap;
    }
    const Transaction step(x, jpatchercontroller_begintransaction_submenu_command,
                           "distributemenu"_sym, direction);
    put(x, name, places);
    return KERR_NONE;
}

static long distribute(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    // The name, the direction and three boxes, as two have nothing between them to even out.
    if (count < 5)
        return KERR_NONE;
    symbol* const name = atom_getsym(atoms);
    return spread(x, name, atom_getsym(atoms + 1), places_of(x, name, count - 2, atoms + 2));
}

// Each box by itself: a new one may go between two of a group.
long jpatchercontroller_distribute(void* controller, symbol* name, symbol* direction, long count,
                                   const atom* boxes) {
    auto* const x = (jpatchercontroller*)controller;
    if (count < 3)
        return KERR_NONE;
    return spread(x, name, direction, places_of(x, name, count, boxes, false));
}

const editmessage alignment_edits[] = {
    {"alignboxes", alignboxes},
    {"alignboxes_specific", alignboxes_specific},
    {"distribute", distribute},
    {},
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
