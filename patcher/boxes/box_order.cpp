// What lies before what, and the background that lies behind everything.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/editing/editorlog.h"
#include "patcher/fields.h"
#include "zub/linklist.h"
#include "zub/qelem.h"

// Moves a box within its patcher's box list, where a higher index lies further in front and
// background boxes belong in the first places. To front and to back take the box out and put it in
// again, the single steps shift it by one index, and the order functions set it next to another
// box. These changes return -1 when they can't be made and otherwise end in announce, once the
// list has its new order. A move that goes by index first asks postpone, since it mustn't alter a
// list that is being walked.
static _linklist* boxes_around(const _jbox* x) {
    return x->patcher ? jpatcher_boxlist((_jpatcher*)x->patcher) : nullptr;
}

// A new box reads its settings before it comes into the list, and then nobody knows its id.
static bool is_listed(_jbox* x, _linklist* boxes) {
    const bool isnew = x->id && x->id != ps_ && !jpatcher_getboxfromid(x->patcher, x->id);
    return !isnew && linklist_objptr2index(boxes, x) >= 0;
}

// Where the background ends. Counted without the box when that was taken out of the list.
static long background_count(const _jbox* x) {
    return jpatcher_countbgboxes(x->patcher);
}

// The lowest place before the background. A new box may lie even below that.
static long lowest_in_front(const _linklist* boxes) {
    long place = 0;
    // Empty elements are counted too, so that the result stays a real index: background, empty,
    // foreground gives 2.
    const linklistelem* e = boxes->head;
    for (; e && (!e->thing || ((const _jbox*)e->thing)->background); e = e->next)
        ++place;
    return place;
}

static long announce(_jbox* x) {
    editorlog_boxlinked((_jpatcher*)x->patcher, x);
    jpatcher_boxnotify(x->patcher, x, "zorder"_sym);
    return 0;
}

// Puts off the change while somebody walks the list.
static bool postpone(_jbox* x, _linklist* boxes, method fn) {
    // Since fn is the public function itself, the later call looks up list and index anew. On true
    // the caller must leave the list alone.
    if (!boxes->iterations)
        return false;
    defer_low(x, fn, nullptr, 0, nullptr);
    return true;
}

long jbox_bringtofront(_jbox* x) {
    _linklist* const boxes = boxes_around(x);
    if (!boxes || !is_listed(x, boxes))
        return -1;
    if (postpone(x, boxes, (method)jbox_bringtofront))
        return 0;
    linklist_chuckobject(boxes, x);
    // The count is taken after the removal: with two other background boxes it is 2, just behind
    // their indexes 0 and 1.
    if (x->background)
        linklist_insertindex(boxes, x, background_count(x));
    else
        linklist_append(boxes, x);
    return announce(x);
}

long jbox_sendtoback(_jbox* x) {
    _linklist* const boxes = boxes_around(x);
    if (!boxes || !is_listed(x, boxes))
        return -1;
    if (postpone(x, boxes, (method)jbox_sendtoback))
        return 0;
    linklist_chuckobject(boxes, x);
    linklist_insertindex(boxes, x, x->background ? 0 : lowest_in_front(boxes));
    return announce(x);
}

// The index to holds for the list without the box: in A B X C, from 2 to 3 leaves A B C, then
// gives A B C X.
static long move_to(_jbox* x, _linklist* boxes, long from, long to) {
    linklist_chuckindex(boxes, from);
    linklist_insertindex(boxes, x, to);
    return 0;
}

// Where the box is, and the first place that is too high for it.
static long place_of(_jbox* x, _linklist* boxes, long* limit) {
    const long index = boxes ? linklist_objptr2index(boxes, x) : -1;
    // With 3 background boxes among 8, a background box can reach index 2, another one index 7.
    if (index >= 0)
        *limit = x->background ? background_count(x) : boxes->count;
    return index;
}

long jbox_bringforward(_jbox* x) {
    _linklist* const boxes = boxes_around(x);
    long limit = 0;
    const long index = place_of(x, boxes, &limit);
    if (index < 0)
        return -1;
    if (postpone(x, boxes, (method)jbox_bringforward))
        return 0;
    if (index < limit - 1)
        move_to(x, boxes, index, index + 1);
    return announce(x);
}

long jbox_sendbackward(_jbox* x) {
    _linklist* const boxes = boxes_around(x);
    const long index = boxes ? linklist_objptr2index(boxes, x) : -1;
    if (index <= 0)
        return -1;
    if (postpone(x, boxes, (method)jbox_sendbackward))
        return 0;
    // A box that isn't background must stay above those that are: with 3 of them, index 4 may go
    // to 3, but 3 stays.
    if (x->background || index > background_count(x))
        move_to(x, boxes, index, index - 1);
    return announce(x);
}

long jbox_canmoveforward(_jbox* x) {
    long limit = 0;
    const long index = place_of(x, boxes_around(x), &limit);
    return index >= 0 && index < limit - 1;
}

long jbox_canmovebackward(_jbox* x) {
    _linklist* const boxes = boxes_around(x);
    const long index = boxes ? linklist_objptr2index(boxes, x) : -1;
    return index > 0 && (x->background || background_count(x) < index);
}

long jbox_orderafter(_jbox* x, _jbox* other) {
    if (!other)
        return jbox_sendtoback(x);
    // Both boxes must share a patcher, because only the list of x is searched.
    if (other == x || other->patcher != x->patcher || !boxes_around(x) ||
        !linklist_moveafterobjptr(boxes_around(x), x, other))
        return -1;
    return announce(x);
}

long jbox_orderbefore(_jbox* x, _jbox* other) {
    if (!other)
        return jbox_bringtofront(x);
    if (other == x || other->patcher != x->patcher || !boxes_around(x) ||
        !linklist_movebeforeobjptr(boxes_around(x), x, other))
        return -1;
    return announce(x);
}

static _jbox* neighbour(_jbox* x, long (*find)(_linklist*, void*, void**)) {
    void* found = nullptr;
    if (_linklist* const boxes = boxes_around(x))
        find(boxes, x, &found);
    return (_jbox*)found;
}

long jbox_orderincrement(_jbox* x) {
    // In A X B the next box is B, and going after it gives A B X. The last box has no next one and
    // gets -1.
    _jbox* const next = neighbour(x, linklist_next);
    return next ? jbox_orderafter(x, next) : -1;
}

long jbox_orderdecrement(_jbox* x) {
    _jbox* const previous = neighbour(x, linklist_prev);
    return previous ? jbox_orderbefore(x, previous) : -1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
