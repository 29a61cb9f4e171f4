/*
 * Makes changes to the snapshots of an object undoable. A call from outside becomes an invocation
 * that starts with the object's moniker, and the handler named in the table at the end resolves
 * the object, records the message with its inverse and has the object's snapshot list make the
 * change. Undo and redo send the same messages, so the order of the atoms must agree between the
 * entry points, the recorded arguments and the handlers. States of boxes that were cut and pasted
 * are moved by path instead, and edits of dependencies are refused.
 */
#include "patcher/editing/stateedits.h"

#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/editing/controller.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

#include <string>
#include <utility>
#include <vector>

// --- Snapshots: object, then what the message says

static void* list_of(void* object) {
    // An object counts as having snapshots if it answers this message with something other than
    // null.
    return object ? object_method(object, "snapshotlist"_sym) : nullptr;
}

static void* object_with_list(const jpatchercontroller* x, long count, const atom* atoms,
                              long least) {
    // The least count is checked before any atom is read. Handlers pass the number of atoms they
    // go on to read, so a new atom in a message needs a higher number there.
    void* const object = count >= least ? object_from_atom(x, atoms) : nullptr;
    // Returns the object and not its list, since the recorded messages need its moniker.
    return list_of(object) ? object : nullptr;
}

// Atom 0 of each recorded message, from which object_with_list or object_from_atom finds the
// object again.
static Arguments about(const jpatchercontroller* x, void* object) {
    return Arguments().add_moniker(x, object);
}

// A clone, because the list may drop its own dictionary in the edit that follows while undo still
// needs the contents. The caller hands it to add_owned. Null if the list has nothing under this
// id.
static _dictionary* held_under(void* list, symbol* id) {
    auto* const held = (_dictionary*)object_method(list, "getcontainerbyid"_sym, id);
    return held ? dictionary_clone(held) : nullptr;
}

// Records both ways of an edit, before its owner makes the change.
static void record_snapshot(jpatchercontroller* x, symbol* key, symbol* message, Arguments&& now,
                            symbol* inverse, Arguments&& before) {
    // Without a step nothing is recorded, and the handler still makes its change.
    const Transaction step(x, jpatchercontroller_begintransaction_localized, key);
    if (!step)
        return;
    set_category(x, "snapshotlist"_sym);
    append_undo(x, inverse, std::move(before));
    append_do(x, message, std::move(now));
}

static long replacesnapshot(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    void* const object = object_with_list(x, count, atoms, 3);
    _dictionary* const snapshot = dictionary_in(count, atoms, 2);
    if (!object || !snapshot)
        return 0;
    void* const list = list_of(object);
    symbol* const id = atom_getsym(atoms + 1);
    // Once replaced, the snapshot is found under the id of the new one. If "a" gives way to a
    // snapshot with the id "b", redo says "a" with the new contents and undo says "b" with the old
    // ones.
    auto* const newid = (symbol*)object_method(list, "getcontainerid"_sym, snapshot);
    record_snapshot(x, "snapshot"_sym, message,
                    about(x, object).add(id).add_owned(dictionary_clone(snapshot)), message,
                    about(x, object).add(newid).add_owned(held_under(list, id)));
    // Only now, as held_under had to read the old contents first.
    object_method(list, "replacecontainer"_sym, id, snapshot);
    return 0;
}

static long addsnapshot(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    void* const object = object_with_list(x, count, atoms, 3);
    _dictionary* const snapshot = dictionary_in(count, atoms, 1);
    if (!object || !snapshot)
        return 0;
    void* const list = list_of(object);
    const long position = atom_getlong(atoms + 2);
    // The id is asked for because the inverse, "deletesnapshot", names the snapshot by id and not
    // by its contents.
    auto* const id = (symbol*)object_method(list, "getcontainerid"_sym, snapshot);
    record_snapshot(x, "snapshot"_sym, message,
                    about(x, object).add_owned(dictionary_clone(snapshot)).add(position),
                    "deletesnapshot"_sym, about(x, object).add(id).add(position));
    // The last argument tells the list whether this comes from a replay.
    object_method(list, "insertcontainer"_sym, snapshot, position, (long)is_replaying(x));
    return 0;
}

static long deletesnapshot(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    void* const object = object_with_list(x, count, atoms, 3);
    if (!object)
        return 0;
    void* const list = list_of(object);
    symbol* const id = atom_getsym(atoms + 1);
    // The position is taken from the message and not from the list. Undo inserts the snapshot
    // there, so the sender has to give the place it really had.
    const long position = atom_getlong(atoms + 2);
    // If the list holds nothing under the id, there is nothing that undo could bring back, so no
    // step is made. The list gets the message regardless.
    if (_dictionary* const held = held_under(list, id))
        record_snapshot(x, "deletesnapshot"_sym, message, about(x, object).add(id).add(position),
                        "addsnapshot"_sym, about(x, object).add_owned(held).add(position));
    object_method(list, "deletecontainerandfile"_sym, id);
    return 0;
}

static long movesnapshot(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    void* const object = object_with_list(x, count, atoms, 3);
    if (!object)
        return 0;
    void* const list = list_of(object);
    symbol* const id = atom_getsym(atoms + 1);
    const long position = atom_getlong(atoms + 2),
               before = (long)object_method(list, "getcontainerposition"_sym, id);
    // The old position was read before the move. Going from position 2 to 0 records 0 for redo and
    // 2 for undo.
    record_snapshot(x, "deletesnapshot"_sym, message, about(x, object).add(id).add(position),
                    message, about(x, object).add(id).add(before));
    object_method(list, "movecontainer"_sym, id, position);
    return 0;
}

static long namesnapshot(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    void* const object = object_with_list(x, count, atoms, 4);
    if (!object)
        return 0;
    symbol *const id = atom_getsym(atoms + 1), *const before = atom_getsym(atoms + 2),
                  *const now = atom_getsym(atoms + 3);
    // The inverse is the same message with the two names swapped. The old name is the one the
    // sender gave, as the list isn't asked for it.
    record_snapshot(x, "deletesnapshot"_sym, message, about(x, object).add(id).add(before).add(now),
                    message, about(x, object).add(id).add(now).add(before));
    object_method(list_of(object), "namecontainer"_sym, id, now);
    return 0;
}

static long setsnapshots(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    void* const object = object_with_list(x, count, atoms, 2);
    _dictionary* const all = dictionary_in(count, atoms, 1);
    if (!object || !all)
        return 0;
    void* const list = list_of(object);
    // The present snapshots go into add_owned without a clone, unlike the new ones. This counts on
    // "getcontainers" making a dictionary for the caller.
    record_snapshot(
        x, "snapshot"_sym, message, about(x, object).add_owned(dictionary_clone(all)), message,
        about(x, object).add_owned((_dictionary*)object_method(list, "getcontainers"_sym)));
    object_method(list, "setcontainers"_sym, all);
    return 0;
}

static long autosavesnapshot(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    void* const object = count > 1 ? object_from_atom(x, atoms) : nullptr;
    if (!object)
        return 0;
    // The message is also the name of the attribute, so this handler works for no other name than
    // that of an attribute of the object.
    const auto value = [=] { return (long)object_attr_getlong(object, message); };
    const long before = value();
    object_attr_setlong(object, message, atom_getlong(atoms + 1));
    // Recorded after the change, unlike the others, since only reading the value back shows
    // whether the object took it. Redo gets the value read back, not the one that was sent.
    if (value() != before)
        record_snapshot(x, message, message, about(x, object).add(value()), message,
                        about(x, object).add(before));
    return 0;
}

// "movestates" came there here there here...: the paths of boxes that were cut there and pasted
// here. The patcher may lie in another box by the time that undo takes them back.
static long movestates(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    const std::string start = boxpath_start(x->patcher);
    BoxMoves moves;
    // Atom 0 is the direction and pairs follow. A last path without its partner is ignored, and
    // with no atoms at all the loop doesn't run, so atom 0 isn't read.
    for (long i = 1; i + 1 < count; i += 2) {
        symbol *const there = atom_getsym(atoms + i),
                      *const here = gensym((start + atom_getsym(atoms + i + 1)->name).c_str());
        // Each pair goes from the old path to the new one: 1 brings the states here, 0 takes them
        // back.
        moves.push_back(atom_getlong(atoms) ? std::pair(there, here) : std::pair(here, there));
    }
    jpatcher_snapshots_boxesmoved(jpatcher_get_toppatcher(x->patcher), moves);
    return KERR_NONE;
}

void jpatchercontroller_movestates(void* controller, const BoxMoves& moves) {
    auto* const x = (jpatchercontroller*)controller;
    // The states move in any case. They are recorded only if the call reports a change and a
    // command is under way, because no transaction is opened here.
    if (!jpatcher_snapshots_boxesmoved(jpatcher_get_toppatcher(x->patcher), moves) || !x->command)
        return;
    const size_t start = boxpath_start(x->patcher).size();
    const auto describe = [&](long came) {
        Arguments arguments = Arguments().add(came);
        // Each path here must begin with the start of this patcher, which is cut off by its
        // length: with a start of 4 characters, the name is recorded from the fifth on. The
        // handler puts the start of that later moment in front again.
        for (const auto& [there, here] : moves)
            arguments.add(there).add(gensym(here->name + start));
        return arguments;
    };
    append_do(x, "movestates"_sym, describe(1));
    append_undo(x, "movestates"_sym, describe(0));
}

std::vector<_dictionary*> jpatchercontroller_recordedsnapshots(void* patcher, long since) {
    main_thread_only();
    const auto* const x = (const jpatchercontroller*)jpatcher_get_controller(patcher);
    std::vector<_dictionary*> all;
    if (!x || !x->undo)
        return all;
    const std::vector<symbol*> messages{"addsnapshot"_sym, "replacesnapshot"_sym,
                                        "setsnapshots"_sym};
    // These three messages are the ones that carry the contents of snapshots. Another message with
    // a dictionary would have to be added here.
    for (const invocation* const each : undomanager_recorded(x->undo, messages, since)) {
        if (object_from_atom(x, each->atoms) != patcher)
            continue; // those of a plug-in
        // In "replacesnapshot" the id comes first, so the dictionary is atom 2 and not 1.
        _dictionary* const held =
            dictionary_in(each->count, each->atoms, each->message == "replacesnapshot"_sym ? 2 : 1);
        if (each->message != "setsnapshots"_sym)
            all.push_back(snapshot_in(held));
        else
            for (_dictionary* const container : dictionaries_in(held, "entries"_sym))
                all.push_back(snapshot_in(container));
    }
    // Dictionaries in which snapshot_in found nothing have left nulls.
    std::erase(all, nullptr);
    return all;
}

// --- From the object itself

static jpatchercontroller* controller_of(void* object) {
    // A patcher is its own, any other object belongs to the one around it, and a box that has none
    // by that way is asked directly.
    void* patcher = jpatcher_is_patcher(object) ? object : patcher_around(object);
    if (object && !patcher)
        patcher = jbox_get_patcher(object);
    return patcher ? (jpatchercontroller*)jpatcher_get_controller(patcher) : nullptr;
}

template <class... Values>
static invocation* make_invocation(void* object, symbol* message, Values... values) {
    jpatchercontroller* const x = controller_of(object);
    if (!x)
        return nullptr;
    Arguments arguments = about(x, object);
    // Handlers keep or free their own copy, so dictionaries are cloned and the caller's stays
    // untouched. Other values are added as they are, in the order given, which has to be that of
    // the handler's atoms.
    const auto add = [&](auto value) {
        if constexpr (std::is_same_v<decltype(value), _dictionary*>)
            arguments.add_owned(value ? dictionary_clone(value) : nullptr);
        else
            arguments.add(value);
    };
    (add(values), ...);
    return arguments.send_to(x, message);
}

template <class... Values> static long run(void* object, symbol* message, Values... values) {
    invocation* const made = make_invocation(object, message, values...);
    // Fails if no controller is found for the object, or if no invocation came of the arguments.
    if (!made)
        return KERR_GENERIC;
    invocation_invoke(made);
    object_free(made);
    return KERR_NONE;
}

// Here the id comes before the snapshot, as the handler reads them from atoms 1 and 2.
long jpatchercontroller_replacesnapshot(void* object, symbol* id, _dictionary* snapshot) {
    main_thread_only();
    return run(object, "replacesnapshot"_sym, id, snapshot);
}

long jpatchercontroller_addsnapshot(void* object, _dictionary* snapshot, long position) {
    main_thread_only();
    return run(object, "addsnapshot"_sym, snapshot, position);
}

long jpatchercontroller_deletesnapshot(void* object, symbol* id, long position) {
    main_thread_only();
    return run(object, "deletesnapshot"_sym, id, position);
}

long jpatchercontroller_movesnapshot(void* object, symbol* id, long position) {
    main_thread_only();
    return run(object, "movesnapshot"_sym, id, position);
}

// The name before must be the one the snapshot has now, since undo gives it back unchecked.
long jpatchercontroller_namesnapshot(void* object, symbol* id, symbol* before, symbol* now) {
    main_thread_only();
    return run(object, "namesnapshot"_sym, id, before, now);
}

long jpatchercontroller_autosavesnapshot(void* object, long on) {
    main_thread_only();
    return run(object, "autosavesnapshot"_sym, on);
}

long jpatchercontroller_setsnapshots(void* object, _dictionary* all) {
    main_thread_only();
    return run(object, "setsnapshots"_sym, all);
}

// Nothing is changed or recorded until the invocation is invoked. It holds a clone of the snapshot
// as it is now, so later changes to the caller's dictionary don't reach it. Null if the object has
// no controller.
invocation* jpatchercontroller_replacesnapshotinvocation(void* object, symbol* id,
                                                         _dictionary* snapshot) {
    main_thread_only();
    return make_invocation(object, "replacesnapshot"_sym, id, snapshot);
}

invocation* jpatchercontroller_addsnapshotinvocation(void* object, _dictionary* snapshot,
                                                     long position) {
    main_thread_only();
    return make_invocation(object, "addsnapshot"_sym, snapshot, position);
}

invocation* jpatchercontroller_deletesnapshotinvocation(void* object, symbol* id, long position) {
    main_thread_only();
    return make_invocation(object, "deletesnapshot"_sym, id, position);
}

invocation* jpatchercontroller_movesnapshotinvocation(void* object, symbol* id, long position) {
    main_thread_only();
    return make_invocation(object, "movesnapshot"_sym, id, position);
}

invocation* jpatchercontroller_namesnapshotinvocation(void* object, symbol* id, symbol* before,
                                                      symbol* now) {
    main_thread_only();
    return make_invocation(object, "namesnapshot"_sym, id, before, now);
}

// --- Dependencies: the patcher keeps their list itself

static long refuse(jpatchercontroller*, symbol*, long, atom*) {
    // The messages stay in the table and fail there, without a step.
    return KERR_GENERIC;
}

long jpatchercontroller_adddependency(void*, symbol*, symbol*) {
    main_thread_only();
    return KERR_GENERIC;
}

long jpatchercontroller_removedependencyat(void*, long) {
    main_thread_only();
    return KERR_GENERIC;
}

long jpatchercontroller_cleardependencies(void*) {
    main_thread_only();
    return KERR_GENERIC;
}

// "movestates" is here for undo and redo, as jpatchercontroller_movestates moves the states
// without sending it. The empty entry ends the table.
const editmessage state_edits[] = {
    {"replacesnapshot", replacesnapshot},
    {"addsnapshot", addsnapshot},
    {"deletesnapshot", deletesnapshot},
    {"movesnapshot", movesnapshot},
    {"namesnapshot", namesnapshot},
    {"autosavesnapshot", autosavesnapshot},
    {"setsnapshots", setsnapshots},
    {"movestates", movestates},
    {"adddependency", refuse},
    {"setdependency", refuse},
    {"removedependency", refuse},
    {"restoredependencies", refuse},
    {},
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
