// Edits of what lies on what, and of groups.

#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/editing/boxset.h"
#include "patcher/editing/newobjects.h"
#include "patcher/patcher.h"
#include "patcher/stack.h"
#include "zub/atom.h"
#include "zub/linklist.h"

#include <algorithm>
#include <array>
#include <climits>
#include <unordered_set>
#include <utility>
#include <vector>

// The stack. Its order is recorded as pairs: "setzorder" box, the box above it...

static Arguments describe_stacking(const jpatchercontroller* x, long count, const atom* boxes) {
    // From the front to the rear, so that one pass restores the order.
    const BoxSet moved(x->patcher, count, boxes);
    // Only the named boxes get a pair, each with the box directly above it. With A, B, C from rear
    // to front and A and C named, the result is C, empty, A, B.
    Arguments order;
    const _jbox* next = nullptr;
    // Elements without a box are passed over, and the walk ends early once there are as many pairs
    // as named boxes.
    for (const linklistelem* e = x->patcher->boxes->tail;
         e && order.count() < 2 * (long)moved.size(); e = e->prev)
        if (auto* const box = (_jbox*)e->thing) {
            if (moved.has(box))
                order.add(box->id).add(next ? next->id : ps_);
            // Boxes that were not named count as neighbours too, so this is set for each box
            // passed.
            next = box;
        }
    return order;
}

// Has to run before the boxes move, as it describes the order of that moment.
static void save_stacking(jpatchercontroller* x, long count, const atom* boxes) {
    append_undo(x, "setzorder"_sym, describe_stacking(x, count, boxes));
}

using Reorder = long(_jpatcher* x, symbol* message, long count, atom* boxes);

// Boxes that lie there already leave no step.
static long take_places(jpatchercontroller* x, Transaction& step, Reorder* reorder, symbol* message,
                        long count, atom* boxes) {
    // The whole order is copied first, since comparing it afterwards is how a call without effect
    // is noticed.
    const std::vector<_jbox*> before = stack_of(x->patcher);
    const long result = reorder(x->patcher, message, count, boxes);
    if (!x->patcher->boxes->iterations && stack_of(x->patcher) == before) // or they move later
        step.drop();
    return result;
}

// For moves to either end of the stack. Redo repeats the message itself, while undo sets the
// recorded neighbours. Both are recorded before the boxes move, and take_places drops the step
// again if nothing changed. Without a step the boxes still move.
static long modify_order(jpatchercontroller* x, symbol* message, symbol* command, Reorder* reorder,
                         long count, atom* boxes) {
    Transaction step(x, jpatchercontroller_begintransaction_command, command);
    if (step) {
        save_stacking(x, count, boxes);
        append_do(x, message, Arguments().add_boxnames(x, count, boxes));
    }
    return take_places(x, step, reorder, message, count, boxes);
}

// The command "bfront" goes to the Transaction alone. What redo sends is the message that came in.
static long bringtofront(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    return modify_order(x, message, "bfront"_sym, jpatcher_bringtofront, count, boxes);
}

static long sendtoback(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    return modify_order(x, message, "back"_sym, jpatcher_sendtoback, count, boxes);
}

// Past one box. Redo may find another one there, which came out of a subpatcher meanwhile.
static long move_past(jpatchercontroller* x, symbol* message, symbol* command, Reorder* reorder,
                      long count, atom* boxes) {
    Transaction step(x, jpatchercontroller_begintransaction_command, command);
    if (!step)
        return reorder(x->patcher, message, count, boxes);
    // Unlike in modify_order, redo gets the resulting neighbours and not the message. If A is
    // brought forward in a stack A, B, C, undo holds the pair A, B and redo the pair A, C.
    Arguments before = describe_stacking(x, count, boxes);
    const long result = reorder(x->patcher, message, count, boxes);
    Arguments now = describe_stacking(x, count, boxes);
    // Both descriptions hold nothing but symbols, box names and the empty one, so comparing
    // symbols is enough. The form of std::equal with two ends also tells lists of different length
    // apart.
    const auto is_same = [](const atom& a, const atom& b) {
        return atom_getsym(&a) == atom_getsym(&b);
    };
    if (!x->patcher->boxes->iterations && // or they move later
        std::equal(now.data(), now.data() + now.count(), before.data(),
                   before.data() + before.count(), is_same)) {
        step.drop();
        return result;
    }
    append_undo(x, "setzorder"_sym, std::move(before));
    append_do(x, "setzorder"_sym, std::move(now));
    return result;
}

static long bringforward(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    return move_past(x, message, "forward"_sym, jpatcher_bringforward, count, boxes);
}

static long sendbackward(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    return move_past(x, message, "backward"_sym, jpatcher_sendbackward, count, boxes);
}

// Moves boxes into the background or out of it. Undo needs two messages, the opposite one for the
// layer and "setzorder" for the neighbours the boxes had, because changing the layer back doesn't
// say where in the stack they were.
long change_layer(jpatchercontroller* x, bool background, long count, const atom* boxes) {
    symbol *const message = background ? "includebg"_sym : "excludebg"_sym,
                  *const back = background ? "excludebg"_sym : "includebg"_sym;
    std::vector<atom> changed(boxes, boxes + count);
    // Boxes that can't be found or are in the wanted layer already are left out, so undo won't
    // take a box out of a layer in which it was before the edit. If none remains, no step is
    // opened.
    std::erase_if(changed, [=](const atom& a) {
        const _jbox* const box = jpatcher_boxfromatom(x->patcher, &a);
        return !box || (box->background != 0) == background;
    });
    if (changed.empty())
        return KERR_NONE;
    const Transaction step(x, jpatchercontroller_begintransaction_command, message);
    const long changedcount = (long)changed.size();
    if (step) {
        save_stacking(x, changedcount, changed.data());
        append_undo(x, back, Arguments().add_boxnames(x, changedcount, changed.data()));
        append_do(x, message, Arguments().add_boxnames(x, changedcount, changed.data()));
    } else if (x->view) {
        for (const atom& a : changed)
            select_touched(x, jpatcher_boxfromatom(x->patcher, &a));
    }
    return (background ? jpatcher_includebg : jpatcher_excludebg)(x->patcher, message, changedcount,
                                                                  changed.data());
}

static long includebg(jpatchercontroller* x, symbol*, long count, atom* boxes) {
    return change_layer(x, true, count, boxes);
}

static long excludebg(jpatchercontroller* x, symbol*, long count, atom* boxes) {
    return change_layer(x, false, count, boxes);
}

// Moving a box changes who is above others, so passes go on until one changes nothing. Pairs from a
// file may contradict each other.
static long setzorder(jpatchercontroller* x, symbol*, long count, atom* pairs) {
    // A box without its neighbour makes the whole message invalid, and nothing has been moved yet.
    if (count % 2)
        return KERR_GENERIC;
    // Each box knows its neighbours by their numbers; the last number is the end of the stack.
    const std::vector<_jbox*> boxes = stack_of(x->patcher);
    // The stack becomes a ring that closes at this extra number. With three boxes it is 3:
    // beside[0] is {3, 1}, beside[2] is {1, 3} and beside[3] is {2, 0}, so the rearmost box lies
    // "above" the end. Joining needs no special case for the first or last box.
    const size_t end = boxes.size();
    std::vector<std::pair<const _jbox*, size_t>> places;
    std::vector<std::array<size_t, 2>> beside(end + 1); // below, above
    for (size_t i = 0; i <= end; ++i) {
        beside[i] = {i ? i - 1 : end, i < end ? i + 1 : 0};
        if (i < end)
            places.emplace_back(boxes[i], i);
    }
    // Sorted by address for the binary search in place_of.
    std::sort(places.begin(), places.end());
    const auto place_of = [&](const atom* a) { // none lies above the uppermost one
        // Zero is the smallest number, so the search lands on the pair of this box if there is
        // one. An atom that names no box in the stack gives the end: as the upper neighbour it
        // means uppermost, as the box to move it is skipped.
        const std::pair<const _jbox*, size_t> wanted(jpatcher_boxfromatom(x->patcher, a), 0);
        const auto found = std::lower_bound(places.begin(), places.end(), wanted);
        return found == places.end() || found->first != wanted.first ? end : found->second;
    };
    const auto join = [&](size_t below, size_t above) {
        beside[below][1] = above;
        beside[above][0] = below;
    };
    std::vector<std::pair<size_t, size_t>> moves;
    for (long i = 0; i < count; i += 2)
        moves.emplace_back(place_of(pairs + i), place_of(pairs + i + 1));
    bool changed = true;
    // The limit on passes makes contradicting pairs stop. With A below B and B below A, each pass
    // swaps them twice, and two pairs allow two passes.
    for (size_t pass = 0; changed && pass < moves.size(); ++pass) {
        changed = false;
        for (const auto& [box, wanted] : moves) {
            // A box can't be its own neighbour, as joining it to itself would break the ring.
            if (box == end || box == wanted || beside[box][1] == wanted)
                continue;
            // First the gap is closed, then the box goes in directly below the wanted one. In A,
            // B, C with the pair C, A, B is joined to the end, the end to C and C to A, which
            // gives C, A, B. The lower neighbour of the wanted box must be read after the gap is
            // closed, for it may have changed.
            join(beside[box][0], beside[box][1]);
            join(beside[wanted][0], box);
            join(box, wanted);
            changed = true;
        }
    }
    std::vector<_jbox*> order;
    // From the end upwards, the ring yields the boxes from rear to front until it is back at the
    // end.
    for (size_t i = beside[end][1]; i != end; i = beside[i][1])
        order.push_back(boxes[i]);
    restack(x->patcher, order); // the background counts for neither
    return KERR_NONE;
}

// Groups. Undo makes all groups again that the edit could touch.

static std::vector<atom> members_of(const boxgroups& groups) {
    std::vector<atom> all;
    for (const BoxGroup& group : groups)
        all.insert(all.end(), group.boxes.begin(), group.boxes.end());
    return all;
}

static Arguments names_of(const jpatchercontroller* x, const std::vector<atom>& boxes) {
    return Arguments().add_boxnames(x, (long)boxes.size(), boxes.data());
}

// Before the boxes there may be the place of a group that was there before. Else it is the last.
static long place_in(long count, const atom* atoms) {
    // The atoms 2, A, B give 2, while A, B give LONG_MAX.
    return count > 0 && atoms->type == ATYPE_LONG ? atoms->value.as_long : (long)LONG_MAX;
}

// Common frame of the group edits: looks up the groups before and after the change and records how
// to get from one to the other. A change that returns nonzero has failed and leaves no step.
template <class Change>
static long change_groups(jpatchercontroller* x, symbol* message, long count, atom* boxes,
                          Change change) {
    Transaction step(x, jpatchercontroller_begintransaction_localized, message);
    // Must come before the change, which may dissolve these groups or alter their members.
    const boxgroups before = step ? boxgroups_around(x->patcher, count, boxes) : boxgroups();
    const long result = change();
    if (!step)
        return result;
    if (result) {
        step.drop();
        return result;
    }
    // Boxes that share a group with the named ones are looked up too, as they may still be grouped
    // afterwards. If A leaves a group of A, B, C and the others stay together, the group of B and
    // C is found through them, though only A was named.
    std::vector<atom> touched = members_of(before);
    touched.insert(touched.end(), boxes, boxes + count);
    const std::vector<atom> now =
        members_of(boxgroups_around(x->patcher, (long)touched.size(), touched.data()));
    if (before.empty() && now.empty()) {
        step.drop();
        return KERR_NONE;
    }
    Arguments done;
    // The place goes in front again, where place_in looks for it on redo.
    if (const long place = place_in(count, boxes); place != LONG_MAX)
        done.add(place);
    append_do(x, message, done.add_boxnames(x, count, boxes));
    // This relies on undo running the messages from the last to the first: the present groups must
    // be deleted before the old ones are made, and those then return in the order in which they
    // were found.
    for (auto group = before.rbegin(); group != before.rend(); ++group)
        append_undo(x, "boxgroup_create"_sym,
                    Arguments().add(group->place).add_all(names_of(x, group->boxes)));
    if (!now.empty())
        append_undo(x, "boxgroup_delete"_sym, names_of(x, now));
    return KERR_NONE;
}

static long boxgroup_create(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    std::vector<atom> members;
    std::unordered_set<const _jbox*> known;
    // Counts the atoms that name a box, even if it is gone or named twice. While replaying, a
    // single name may make a group of one, but two names of which one box is left are refused.
    long named = 0;
    for (long i = 0; i < count; ++i) {
        _jbox* const box = jpatcher_boxfromatom(x->patcher, boxes + i);
        if (box && known.insert(box).second)
            atom_setobj(&members.emplace_back(), box);
        named += boxes[i].type == ATYPE_SYM || boxes[i].type == ATYPE_OBJ;
    }
    // A file may have groups of one. Others need two boxes that are still there.
    if (members.size() < 2 && (named > 1 || !is_replaying(x)))
        return KERR_GENERIC;
    // The message is recorded with the atoms as they came, but the group is made of the members
    // found, each once.
    return change_groups(x, message, count, boxes, [&] {
        return jboxgroup_newat(x->patcher, place_in(count, boxes), (long)members.size(),
                               members.data());
    });
}

// Of all boxes of a group, or of some of them.
static long boxgroup_remove(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    if (count < 1)
        return KERR_GENERIC;
    // The message is passed on because two table entries lead here, and redo has to repeat the one
    // that was used.
    return change_groups(x, message, count, boxes, [=] {
        return jpatcher_removefromgroup(x->patcher, count, boxes, nullptr, nullptr);
    });
}

static long boxgroup_append(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    if (count < 2)
        return KERR_GENERIC;
    return change_groups(x, message, count, boxes, [=] {
        return jpatcher_appendtogroup(x->patcher, count, boxes, nullptr, nullptr);
    });
}

// These entry points call the handlers directly, under the names that stacking_edits has for them,
// so that a recorded redo reaches the same handler. The casts are there because handlers take
// atoms that aren't const.
long jpatchercontroller_jboxgroup_create(void* controller, long count, const atom* boxes) {
    return boxgroup_create((jpatchercontroller*)controller, "boxgroup_create"_sym, count,
                           (atom*)boxes);
}

long jpatchercontroller_jboxgroup_append(void* controller, long count, const atom* boxes) {
    return boxgroup_append((jpatchercontroller*)controller, "boxgroup_append"_sym, count,
                           (atom*)boxes);
}

long jpatchercontroller_jboxgroup_remove(void* controller, long count, const atom* boxes) {
    return boxgroup_remove((jpatchercontroller*)controller, "boxgroup_remove"_sym, count,
                           (atom*)boxes);
}

long jpatchercontroller_jboxgroup_delete(void* controller, long count, const atom* boxes) {
    return boxgroup_remove((jpatchercontroller*)controller, "boxgroup_delete"_sym, count,
                           (atom*)boxes);
}

// The names must match the symbols recorded above, or undo and redo find no handler. The empty
// entry ends the table.
const editmessage stacking_edits[] = {
    {"setzorder", setzorder},
    {"bringtofront", bringtofront},
    {"sendtoback", sendtoback},
    {"bringforward", bringforward},
    {"sendbackward", sendbackward},
    {"includebg", includebg},
    {"excludebg", excludebg},
    {"boxgroup_create", boxgroup_create},
    {"boxgroup_delete", boxgroup_remove},
    {"boxgroup_append", boxgroup_append},
    {"boxgroup_remove", boxgroup_remove},
    {},
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
