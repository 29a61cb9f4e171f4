/*
 * Keeps the records of a cut box and of its pasted self in step, so that undo or redo of one half
 * brings along what changed under the other. Each half leaves a "movedboxes" message in its step,
 * paired by the move's name. Before undo or redo removes such boxes, movedboxes_renew finds the
 * other half, maps the ids here to the ids there, and writes the present state into the records
 * that will make the boxes again, and into the clipboard's if it still holds the move.
 */
#include "patcher/editing/movedboxes.h"

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/passage.h"
#include "patcher/editing/clipboard.h"
#include "patcher/editing/repacking.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"

#include <set>
#include <vector>

void movedboxes_cut(jpatchercontroller* x, symbol* move) {
    // The do side is what moves_in searches; the undo side runs when the cut is undone, where
    // movedboxes looks for a paste that is still done.
    append_do(x, "movedboxes"_sym, Arguments().add(move));
    append_undo(x, "movedboxes"_sym, Arguments().add(move));
}

void movedboxes_pasted(jpatchercontroller* x, symbol* move, const BoxIds& ids) {
    // The name, then pairs of old and new id: two boxes give 1 + 2 * 2 = 5 atoms. A count above 1
    // is what tells a paste from a cut.
    Arguments all = Arguments().add(move);
    for (const auto& [before, now] : ids)
        all.add(before).add(now);
    append_do(x, "movedboxes"_sym, std::move(all));
}

static std::vector<invocation*> moves_in(const undoable_command* step) {
    std::vector<invocation*> all;
    for (const linklistelem* e = step->do_list->head; e; e = e->next)
        if (auto* const each = (invocation*)e->thing; each->message == "movedboxes"_sym)
            all.push_back(each);
    return all;
}

namespace {
struct Move {
    const undoable_command* step = nullptr;
    invocation* message = nullptr;
};
} // namespace

// The other half of it, if that was done, or undone, as well.
static Move find(const jpatchercontroller* in, const undoable_command* running, bool undone,
                 const symbol* move, bool pasted) {
    Move found;
    const auto look_in = [&](const undoable_command* step) {
        for (invocation* const each : moves_in(step))
            if (atom_getsym(each->atoms) == move && (each->count > 1) == pasted)
                found = {step, each};
    };
    if (running)
        look_in(running);
    const _jpatcher* const document = jpatcher_get_toppatcher(in->patcher);
    jpatcher_each([&](_jpatcher* patcher) {
        if (jpatcher_get_toppatcher(patcher) != document)
            return;
        // A half that is done lies on an undo stack, an undone one on a redo stack. Each
        // controller has its own, and the halves may be in different patchers.
        const auto* const x = (const jpatchercontroller*)patcher->controller;
        const _linklist* const stack =
            !x || !x->undo ? nullptr : (undone ? x->undo->redostack : x->undo->undostack);
        for (const linklistelem* e = stack ? stack->head : nullptr; e && !found.step; e = e->next)
            look_in((const undoable_command*)e->thing);
    });
    return found;
}

static void renew(const invocation* maker, const BoxIds& ids, const jpatchercontroller* x,
                  BoxRecords& made) {
    const Passage passage(Road::back);
    BoxRecords there = records_of(maker);
    // Leads from the id here to the id in the other step. A box that is gone, or whose two records
    // aren't of the same object, is passed over.
    for (const auto& [here, other] : ids)
        if (_jbox* const box = jpatcher_getboxfromid(x->patcher, here);
            box && is_sameobject(made[here], there[other]))
            renew(there[other], box, made[here], ids);
}

// Undo in a subpatcher has brought a port back, with its cords: these lead to where the box was
// cut.
static void bring_cords(jpatchercontroller* x, const BoxIds& ids, const invocation* before,
                        const invocation* now) {
    std::set<CordKey> known;
    for (long i = 0; before && i < before->count; ++i)
        known.insert(key_of_cord(dictionary_in(before->count, before->atoms, i)));
    for (long i = 0; now && i < now->count; ++i) {
        _dictionary* const record = dictionary_in(now->count, now->atoms, i);
        if (known.contains(key_of_cord(record)))
            continue;
        // A copy, as its ends are renamed in place while the running step still has the original.
        // If ids leads from b to a, a cord from b to q waits as one from a to q.
        const Record cord(dictionary_clone(record));
        for (symbol* const end : {"source"_sym, "destination"_sym}) {
            long count = 0;
            atom* atoms = nullptr;
            if (dictionary_getatoms(dictionary_in(cord.get(), "patchline"_sym), end, &count,
                                    &atoms))
                continue;
            if (const auto moved = ids.find(atom_getsym(atoms)); moved != ids.end())
                atom_setsym(atoms, moved->second);
        }
        atom a;
        atom_setobj(&a, cord.get());
        let_wait(x, &a);
    }
}

// The clipboard holds them, too, until something else lies there. Where they were cut stays as it
// was: undo of the pasting leads back there.
static void renew_clipboard(const jpatchercontroller* x, const invocation* move, BoxRecords& made) {
    BoxRecords there;
    for (_dictionary* const each :
         records_in(clipboard_moved(atom_getsym(move->atoms)), "boxes"_sym, "box"_sym))
        there[text_at(each, "id"_sym)] = each;
    BoxIds ids;
    for (long i = 1; i + 1 < move->count; i += 2)
        ids[atom_getsym(move->atoms + i + 1)] = atom_getsym(move->atoms + i);
    if (move->count == 1) // there
        for (const auto& [id, record] : there)
            ids[id] = id;
    const Passage passage(Road::moved);
    for (const auto& [here, id] : ids) {
        _jbox* const box = jpatcher_getboxfromid(x->patcher, here);
        _dictionary* const record = there[id];
        if (!box || !is_sameobject(made[here], record))
            continue;
        // Copied before renew changes the record: after a paste, the four entries below are put
        // back from it.
        const Record before(dictionary_clone(dictionary_in(record, "progress"_sym)));
        renew(record, box, made[here], ids);
        if (_dictionary* const now = dictionary_in(record, "progress"_sym); now && move->count > 1)
            for (symbol* const key :
                 {"##document##"_sym, "##boxpath##"_sym, "##outside##"_sym, "##wasin##"_sym})
                copy_entry(before.get(), now, key);
    }
    clipboard_setpasted(atom_getsym(move->atoms), false);
}

// What makes the boxes that were pasted, or those that were cut when it is undone. The step may put
// others in their place.
static const invocation* maker_of(const _linklist* records, const invocation* move) {
    // Order matters: the move's message has to come before its "newobjects", and the first one
    // after it is taken. Comparing the counts keeps a cut and a paste of the same name apart.
    bool found = false;
    for (const linklistelem* e = records->head; e; e = e->next) {
        const auto* const each = (const invocation*)e->thing;
        if (found && each->message == "newobjects"_sym)
            return each;
        found = found || (each->message == move->message &&
                          atom_getsym(each->atoms) == atom_getsym(move->atoms) &&
                          (each->count > 1) == (move->count > 1));
    }
    return nullptr;
}

void movedboxes_renew(jpatchercontroller* x, const undoable_command* running,
                      const invocation* maker, const BoxesWithCords& before,
                      const invocation* cords) {
    const bool undo = undomanager_insideundo(x->undo) != 0;
    BoxRecords made = records_of(before.boxes);
    for (const invocation* const each : moves_in(running)) {
        // Undo removes what a paste made, and redo what was cut, so each looks at that kind alone.
        // Of several moves in the step, those made by this maker count.
        if ((each->count > 1) != undo ||
            maker_of(undo ? running->do_list : running->undo_list, each) != maker)
            continue;
        if (clipboard_moved(atom_getsym(each->atoms)))
            renew_clipboard(x, each, made);
        // For a paste being undone, this is the cut, still done; for a cut being redone, the
        // paste, still undone.
        const Move other = find(x, running, !undo, atom_getsym(each->atoms), !undo);
        const invocation* const pasted = undo ? each : other.message;
        BoxIds ids;
        // With the atoms move, a, b, undo of the paste maps b to a, and redo of the cut maps a to
        // b. When no other half is found, other.step ends the loop before pasted is read, which
        // may be null.
        for (long i = 1; other.step && i + 1 < pasted->count; i += 2) {
            symbol* const cut = atom_getsym(pasted->atoms + i);
            symbol* const now = atom_getsym(pasted->atoms + i + 1);
            if (symbol* const here = undo ? now : cut; made.contains(here))
                ids[here] = undo ? cut : now;
        }
        if (ids.empty())
            continue;
        renew(maker_of(undo ? other.step->undo_list : other.step->do_list, other.message), ids, x,
              made);
        if (undo && other.message->receiver == &x->header)
            bring_cords(x, ids, before.cords, cords);
    }
}

// Undo of "Cut" alone leaves two of them, which are others from then on.
static long movedboxes(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    if (count > 1)
        clipboard_setpasted(atom_getsym(atoms), true);
    // A paste that was undone first lies on a redo stack and isn't found here. One that is still
    // done has its move name overwritten, so that later searches for this move pass it by.
    if (count == 1 && undomanager_insideundo(x->undo))
        if (const Move pasted = find(x, nullptr, false, atom_getsym(atoms), true); pasted.message)
            atom_setsym(pasted.message->atoms, ps_);
    return KERR_NONE;
}

const editmessage moving_edits[] = {{"movedboxes", movedboxes}, {}};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
