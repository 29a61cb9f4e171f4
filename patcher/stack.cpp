// What lies on what: edits of many boxes at once take one walk through the patcher.
#include "patcher/stack.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/editing/boxset.h"
#include "patcher/editing/editorlog.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/walkedpatcher.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <functional>
#include <utility>

namespace {
struct latelayers {
    bool on = false; // boxes go into the background and out of it, and move afterwards
};
} // namespace

bool layers_come_late(const _jpatcher* x) {
    return x && peek_record<latelayers>(x).on;
}

std::vector<_jbox*> stack_of(const _jpatcher* x) {
    std::vector<_jbox*> order;
    for (const linklistelem* e = x->boxes ? x->boxes->head : nullptr; e; e = e->next)
        if (e->thing)
            order.push_back((_jbox*)e->thing);
    return order;
}

bool restack(_jpatcher* x, const std::vector<_jbox*>& order) {
    auto next = order.begin();
    bool changed = false;
    for (linklistelem* e = x->boxes->head; e && next != order.end(); e = e->next)
        if (e->thing) {
            changed |= e->thing != *next;
            e->thing = *next++;
        }
    if (changed)
        jpatcher_patchernotify(x, "zorder"_sym);
    return changed;
}

// Those that are named, from the bottom up. For a single one nobody walks through the patcher.
static std::vector<_jbox*> in_order(const _jpatcher* x, const BoxSet& named) {
    if (named.size() < 2)
        return {named.begin(), named.end()};
    std::vector<_jbox*> boxes = stack_of(x);
    std::erase_if(boxes, [&](_jbox* box) { return !named.has(box); });
    return boxes;
}

// True when there is no order to keep, or when somebody walks the list: then each box moves by
// itself, once the walk has ended.
static bool move_each(_jpatcher* x, symbol* message, bool upwards, const BoxSet& named) {
    if (!x->boxes)
        return true;
    if (named.size() > 1 && !x->boxes->iterations)
        return false;
    std::vector<_jbox*> boxes = in_order(x, named);
    if (!upwards)
        std::reverse(boxes.begin(), boxes.end());
    for (_jbox* const box : boxes)
        object_method(box, message);
    return true;
}

static bool in_front(const _jbox* box) {
    return !box->background;
}

static void restack(_jpatcher* x, const std::vector<_jbox*>& order, const BoxSet& moved) {
    if (!restack(x, order))
        return;
    for (const _jbox* const box : moved)
        editorlog_boxlinked(x, box);
}

// To the front or the back of their layers. The others keep their order, so that undo need only put
// these back.
static void move_to_end(_jpatcher* x, const BoxSet& moved, bool front) {
    std::vector<_jbox*> order, layers[2]; // the background first
    for (_jbox* const box : stack_of(x))
        (moved.has(box) ? layers[in_front(box)] : order).push_back(box);
    const auto& [behind, before] = layers;
    if (front) {
        const auto inbackground = std::count_if(order.begin(), order.end(), std::not_fn(in_front));
        order.insert(order.begin() + inbackground, behind.begin(), behind.end());
        order.insert(order.end(), before.begin(), before.end());
    } else {
        // A new box may lie even below the background.
        const auto lowest = std::find_if(order.begin(), order.end(), in_front);
        order.insert(lowest, before.begin(), before.end());
        order.insert(order.begin(), behind.begin(), behind.end());
    }
    restack(x, order, moved);
}

// Past the next box, unless that is named, too: neighbours move together. `step` is 1 or -1.
static void move_by_one(_jpatcher* x, const BoxSet& named, long step) {
    std::vector<_jbox*> order = stack_of(x);
    const long last = (long)order.size() - 1;
    for (long n = 1; n <= last; ++n) {
        _jbox*& box = order[step > 0 ? last - n : n];
        _jbox*& beside = order[step > 0 ? last - n + 1 : n - 1];
        if (named.has(box) && !named.has(beside) && in_front(box) == in_front(beside))
            std::swap(box, beside);
    }
    restack(x, order, named);
}

// They come to lie at the bottom of their new layer.
static long change_layer(_jpatcher* x, bool background, long count, const atom* atoms) {
    if (!x->boxes)
        return 0;
    std::vector<_jbox*> changed = in_order(x, BoxSet(x, count, atoms));
    std::erase_if(changed, [=](_jbox* box) { return in_front(box) != background; });
    const bool together = changed.size() > 1 && !x->boxes->iterations;
    const WalkedPatcher walked(x);
    if (together)
        record_of<latelayers>(x).on = true;
    for (auto box = changed.rbegin(); box != changed.rend() && walked.unchanged(); ++box)
        jbox_set_background(*box, background);
    if (!together || !walked.there())
        return 0;
    record_of<latelayers>(x).on = false;
    move_to_end(x, BoxSet(std::move(changed)), false);
    return 0;
}

extern "C" {

long jpatcher_bringtofront(_jpatcher* x, symbol*, long count, atom* atoms) {
    const BoxSet named(x, count, atoms);
    if (!move_each(x, "bringtofront"_sym, true, named))
        move_to_end(x, named, true);
    return 0;
}

long jpatcher_sendtoback(_jpatcher* x, symbol*, long count, atom* atoms) {
    const BoxSet named(x, count, atoms);
    if (!move_each(x, "sendtoback"_sym, false, named))
        move_to_end(x, named, false);
    return 0;
}

long jpatcher_bringforward(_jpatcher* x, symbol*, long count, atom* atoms) {
    const BoxSet named(x, count, atoms);
    if (!move_each(x, "bringforward"_sym, false, named))
        move_by_one(x, named, 1);
    return 0;
}

long jpatcher_sendbackward(_jpatcher* x, symbol*, long count, atom* atoms) {
    const BoxSet named(x, count, atoms);
    if (!move_each(x, "sendbackward"_sym, true, named))
        move_by_one(x, named, -1);
    return 0;
}

long jpatcher_includebg(_jpatcher* x, symbol*, long count, atom* atoms) {
    return change_layer(x, true, count, atoms);
}

long jpatcher_excludebg(_jpatcher* x, symbol*, long count, atom* atoms) {
    return change_layer(x, false, count, atoms);
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
