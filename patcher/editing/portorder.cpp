/*
 * Keeps the order of a patcher's inlets and outlets, and the order in which outlets send, over an
 * edit that may upset them. A KeptPorts takes the port orders when it is made, while sending
 * orders are added through edits_keepsendorder before an outlet's cords change. After the edit,
 * record writes undo and redo messages from what was kept, which setports and setsendorder play
 * back. Or putBack restores the kept orders directly, without a record.
 */
#include "patcher/editing/portorder.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/beforechange.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/linklist.h"

#include <algorithm>

// A patcher without a box has no ports to the outside, so its order is empty. It then counts as
// unchanged, and no message is made for it.
static std::vector<symbol*> order_in(const _jpatcher* patcher, bool outlets) {
    return patcher->box ? jbox_getportorder(patcher->box, outlets) : std::vector<symbol*>();
}

// Whether two neighbours in the order have the same x, as in 20, 80, 80. Their places then don't
// tell which comes first. A box that can't be found counts as such a case too.
static bool share_place(_jpatcher* patcher, const std::vector<symbol*>& ids) {
    return std::adjacent_find(ids.begin(), ids.end(), [=](symbol* a, symbol* b) {
               const _jbox *const one = jpatcher_getboxfromid(patcher, a),
                                  *const next = jpatcher_getboxfromid(patcher, b);
               return !one || !next || one->patching_rect.x == next->patching_rect.x;
           }) != ids.end();
}

// The second member is worked out from the first, so before has to be declared ahead of shared in
// the class.
KeptPorts::KeptPorts(const jpatchercontroller* x)
    : before{order_in(x->patcher, false), order_in(x->patcher, true)},
      shared{share_place(x->patcher, before[0]), share_place(x->patcher, before[1])} {
}

static sendorder order_of(_jbox* box, long outlet) {
    void* const from = jbox_getoutlet(box, outlet);
    return from ? jbox_getsendorder(box, (::outlet*)from) : sendorder();
}

// The first call for an outlet wins: later ones in the same edit would see an order that has
// already changed. The key holds the id, not the box, so it stays valid if the box is deleted.
void KeptPorts::keep(_jbox* from, long outlet) {
    const auto [place, fresh] = sending.try_emplace({from->id, outlet});
    if (fresh)
        place->second = order_of(from, outlet);
}

// Null if a link from the box to its controller is missing or no KeptPorts is in place. The
// functions below then do nothing.
static KeptPorts* kept_in(const _jbox* box) {
    const auto* const patcher = box ? (const _jpatcher*)box->patcher : nullptr;
    const auto* const x = patcher ? (const jpatchercontroller*)patcher->controller : nullptr;
    return x ? x->ports : nullptr;
}

void edits_keepsendorder(_jbox* from, long outlet) {
    if (KeptPorts* const kept = kept_in(from))
        kept->keep(from, outlet);
}

// For a change at the receiving end: goes through the cords of the box and keeps the order of the
// outlets that feed it.
void edits_keepsendorders(_jbox* to) {
    if (!kept_in(to))
        return;
    jbox_applytolines(
        to,
        (method) +
            [](_jpatchline* line, _jbox* box) {
                // Cords that leave the box are passed over, as they arrive at another one.
                if (line->box2 == box && line->box1)
                    edits_keepsendorder(line->box1, line->outletnum);
            },
        to);
}

// "setports" whether they are outlets, id, id...
static Arguments describe(bool outlets, const std::vector<symbol*>& ids) {
    Arguments arguments = Arguments().add((long)outlets);
    for (symbol* id : ids)
        arguments.add(id);
    return arguments;
}

// "setsendorder" box, outlet, box, inlet, box, inlet...
static Arguments describe(const KeptPorts::sender& from, const sendorder& order) {
    Arguments arguments = Arguments().add(from.first).add(from.second);
    for (const auto& [id, inlet] : order)
        arguments.add(id).add(inlet);
    return arguments;
}

// Old orders are inserted into the undo list, x->recorded places before its end, and present ones
// are appended for redo. An empty order is left out, so an outlet that sent to nothing before has
// no undo message, and one whose box is gone has no redo message.
void KeptPorts::record(jpatchercontroller* x) const {
    for (const auto& [from, order] : sending)
        if (!order.empty())
            undoable_command_insert_undo_invocation(
                x->command, x->command->undo_list->count - x->recorded,
                describe(from, order).send_to(x, "setsendorder"_sym));
    for (const auto& [from, before] : sending)
        if (_jbox* const box = jpatcher_getboxfromid(x->patcher, from.first))
            if (const sendorder order = order_of(box, from.second); !order.empty())
                append_do(x, "setsendorder"_sym, describe(from, order));
    for (const bool outlets : {false, true}) {
        const std::vector<symbol*>& old = before[outlets];
        const std::vector<symbol*> now = order_in(x->patcher, outlets);
        // An unchanged order is recorded all the same if boxes share an x before or after the
        // edit, because their places alone couldn't bring it back.
        if (old == now && !shared[outlets] && !share_place(x->patcher, now))
            continue;
        undoable_command_insert_undo_invocation(x->command,
                                                x->command->undo_list->count - x->recorded,
                                                describe(outlets, old).send_to(x, "setports"_sym));
        append_do(x, "setports"_sym, describe(outlets, now));
    }
}

// Whether the boxes lie in this order, but for those at one x.
static bool lie_in_order(_jpatcher* patcher, const std::vector<symbol*>& ids) {
    // Places 20, 20, 80 fit, and 80, 20 don't. A box that can't be found makes the answer no.
    return std::adjacent_find(ids.begin(), ids.end(), [=](symbol* a, symbol* b) {
               const _jbox *const one = jpatcher_getboxfromid(patcher, a),
                                  *const next = jpatcher_getboxfromid(patcher, b);
               return !one || !next || one->patching_rect.x > next->patching_rect.x;
           }) == ids.end();
}

// Somebody may have moved or made boxes without a record: their places come first.
void KeptPorts::putBack(const jpatchercontroller* x) const {
    for (const auto& [from, order] : sending) {
        _jbox* const box = jpatcher_getboxfromid(x->patcher, from.first);
        auto* const sender = box ? (outlet*)jbox_getoutlet(box, from.second) : nullptr;
        // Skips outlets that are gone and those that still send in the kept order.
        if (!sender || order_of(box, from.second) == order)
            continue;
        jbox_setsendorder(box, sender, order);
        jbox_sort_outlet(box, sender);
    }
    for (const bool outlets : {false, true}) {
        const std::vector<symbol*>& old = before[outlets];
        // The old order returns only if the number of ports is the same and the boxes still lie
        // from left to right in it. Otherwise their present places decide.
        if (x->patcher->box && order_in(x->patcher, outlets).size() == old.size() &&
            lie_in_order(x->patcher, old))
            jbox_setportorder(x->patcher->box, outlets, old);
    }
}

// The first atom chooses outlets or inlets, and the rest are ids in their order.
static long setports(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    if (count < 1 || !x->patcher->box)
        return KERR_GENERIC;
    std::vector<symbol*> ids;
    for (long i = 1; i < count; ++i)
        ids.push_back(atom_getsym(atoms + i));
    jbox_setportorder(x->patcher->box, atom_getlong(atoms) != 0, ids);
    return KERR_NONE;
}

static long setsendorder(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    _jbox* const box = count < 2 ? nullptr : jpatcher_boxfromatom(x->patcher, atoms);
    auto* const from = box ? (outlet*)jbox_getoutlet(box, atom_getlong(atoms + 1)) : nullptr;
    if (!from)
        return KERR_GENERIC;
    sendorder order;
    // Box and inlet come in pairs after the first two atoms: with 6 atoms, at 2 and 4. An atom
    // left over at the end is ignored.
    for (long i = 2; i + 1 < count; i += 2)
        order.emplace_back(atom_getsym(atoms + i), atom_getlong(atoms + i + 1));
    jbox_setsendorder(box, from, order);
    return KERR_NONE;
}

const editmessage port_edits[] = {{"setports", setports}, {"setsendorder", setsendorder}, {}};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
