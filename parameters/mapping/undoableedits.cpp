/*
 * Handles the edit messages for parameter mappings and parameter banks, and records how to take
 * each one back. A handler makes its change within a Transaction. If that yields a step and the
 * change succeeds, it adds a message for undo and one for redo. Undo and redo send these messages
 * to the same handlers, which then record no new step but may refresh the message that leads the
 * other way. Mappings travel as dictionaries and banks as flat lists of atoms. Other entry points
 * add mappings that are lost or adjusted during someone else's edit, and rename parameters in what
 * is already recorded.
 */
#include "parameters/mapping/undoableedits.h"

#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping/banks.h"
#include "parameters/mapping/parameter_map.h"
#include "parameters/mapping/sources.h"
#include "parameters/parameters.h"
#include "patcher/editing/boxrecords.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/functions.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/object.h"

#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

// Recorded messages outlive the call, so they own a clone and never share the caller's dictionary.
static Arguments copy_of(_dictionary* d) {
    return Arguments().add_owned(dictionary_clone(d));
}

// --- Mappings

void jpatchercontroller_mapping_begin(void* controller, symbol* key) {
    main_thread_only();
    jpatchercontroller_wrapper_begin(controller, key);
    set_category((jpatchercontroller*)controller, "parameter_map"_sym);
}

// Finds the live mapping that a form speaks of, by type and parameter name alone. The source's
// name plays no part, so a mapping is found even if its form is out of date. Null when either
// entry is missing.
static const _parameter_mapinfo* mapping_of(const jpatchercontroller* x, _dictionary* d) {
    symbol *type = nullptr, *name = nullptr;
    return dictionary_getsym(d, "srctype"_sym, &type) || dictionary_getsym(d, "dstname"_sym, &name)
               ? nullptr
               : parameter_map_lookup_dst(parameter_map_frompatcher(x->patcher, 0), type, name);
}

// Undo or redo removes one, which may have been switched off since.
static void renew_mapping(const jpatchercontroller* x, _dictionary* d) {
    const _parameter_mapinfo* const now = mapping_of(x, d);
    invocation* const back = message_back(x, {"mapping_create", "mapping_delete"});
    _dictionary* const old = back ? dictionary_in(back->count, back->atoms, 0) : nullptr;
    // Only a "mapping_create" that would bring back this very mapping is refreshed. The comparison
    // is between addresses in the live map, so a message about another mapping is left alone.
    if (!now || !old || back->message != "mapping_create"_sym || mapping_of(x, old) != now)
        return;
    // The message has to recreate the mapping without any table around it, so it gets the full
    // form, with type and parameter name.
    _dictionary* const form = parameter_mapinfo_todictionary(now, 1);
    dictionary_appendlong(
        form, "place"_sym,
        parameter_map_place(parameter_map_frompatcher(x->patcher, 0), now->srctype, now->dstname));
    fill(back, Arguments().add_owned(form));
}

// Creating and deleting are each other's undo, so one function serves both. For a deletion d
// should be a whole mapping and not just its names, because the recorded undo creates from a clone
// of it.
static long change_mapping(jpatchercontroller* x, symbol* message, _dictionary* d, bool apply) {
    const bool creates = message == "mapping_create"_sym;
    const Transaction step(x, jpatchercontroller_begintransaction_localized, message);
    const auto change = creates ? parameter_map_docreate_direct : parameter_map_dodelete_direct;
    // Cloned and completed before the change. The place can only be asked for while the mapping
    // still exists, and with it undo can put the mapping back where it was in the order.
    _dictionary* const before = dictionary_clone(d);
    symbol *type = nullptr, *name = nullptr;
    if (!creates && before && !dictionary_getsym(d, "srctype"_sym, &type) &&
        !dictionary_getsym(d, "dstname"_sym, &name))
        if (_parameter_map* const maps = parameter_map_frompatcher(x->patcher, 0))
            dictionary_appendlong(before, "place"_sym, parameter_map_place(maps, type, name));
    Arguments old = Arguments().add_owned(before);
    // Has to run before the deletion below: it reads the live mapping, which is gone afterwards.
    if (!step && !creates)
        renew_mapping(x, d);
    // With apply false a recorded step changes nothing itself and only writes its undo and redo.
    // Without a step, as in undo and redo, the change is always carried out.
    const long result = apply || !step ? change(x->patcher, d) : (long)KERR_NONE;
    // A change that failed leaves no undo behind, which would otherwise take back something that
    // never happened.
    if (!step || result)
        return result;
    set_category(x, "parameter_map"_sym);
    append_undo(x, creates ? "mapping_delete"_sym : "mapping_create"_sym, std::move(old));
    append_do(x, message, copy_of(d));
    return result;
}

static long mapping_changed(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    _dictionary* const d = dictionary_in(count, atoms, 0);
    return d ? change_mapping(x, message, d, true) : (long)KERR_GENERIC;
}

// Both messages carry a pair, the state to leave and the state to reach. If max goes from 1 to 10,
// redo holds the forms with 1 and 10, and undo the same two exchanged.
static long update_mapping(jpatchercontroller* x, _dictionary* before, _dictionary* now) {
    symbol* const message = "mapping_update"_sym;
    const Transaction step(x, jpatchercontroller_begintransaction_localized, message);
    const long result = parameter_map_doupdate_direct(x->patcher, before, now);
    if (!step || result)
        return result;
    set_category(x, "parameter_map"_sym);
    append_undo(x, message, copy_of(now).add_owned(dictionary_clone(before)));
    append_do(x, message, copy_of(before).add_owned(dictionary_clone(now)));
    return result;
}

// Needs both dictionaries, first the old form and then the new one.
static long mapping_update(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    _dictionary *const before = dictionary_in(count, atoms, 0), *const now =
                                                                    dictionary_in(count, atoms, 1);
    return before && now ? update_mapping(x, before, now) : (long)KERR_GENERIC;
}

// Makes the argument of a "mapping_state" message from the live map.
// parameter_map_appendtodictionary writes nothing when there are no mappings, and
// parameter_map_fromdictionary_direct ignores a dictionary without the table, so the empty table
// is what stands for "none".
static Arguments present_mappings(const jpatchercontroller* x) {
    _dictionary* const present = dictionary_new();
    parameter_map_appendtodictionary(x->patcher, present);
    if (!dictionary_hasentry(present, "parameter_map"_sym)) // or they would remove none
        dictionary_appenddictionary(present, "parameter_map"_sym, dictionary_new());
    return Arguments().add_owned(present);
}

// These are copies, so the list taken before a change can still be compared after the table has
// been cleared and filled again.
static std::vector<_parameter_mapinfo> all_mappings(const jpatchercontroller* x) {
    return parameter_map_getmaps(parameter_map_frompatcher(x->patcher, 0), "all"_sym);
}

// A field that is missing from this list does not count as a change: mapping_state would then
// replace the mappings but record no undo for it. New fields of _parameter_mapinfo that matter
// belong here too.
static bool is_same(const _parameter_mapinfo& a, const _parameter_mapinfo& b) {
    const auto all = [](const _parameter_mapinfo& m) {
        return std::tie(m.srctype, m.srcname, m.dstname, m.min, m.max, m.exponent, m.steps, m.flags,
                        m.active, m.relative, m.trigger, m.pickup);
    };
    return all(a) == all(b);
}

// Undo or redo exchanges the tables: what others have mapped and removed since stays so.
static void follow_mappings(const jpatchercontroller* x, _dictionary* wanted) {
    invocation* const back = message_back(x, {"mapping_state"});
    _dictionary* const left = back ? dictionary_in(back->count, back->atoms, 0) : nullptr;
    if (!left)
        return;
    Arguments now = present_mappings(x);
    symbol* const key = "parameter_map"_sym;
    // Three states are compared: the one to go to, the one that was left when the step was
    // recorded, and the present one. With {a} wanted, {a, b} left and {a, b, c} present, c came
    // from elsewhere, so the result is {a, c}.
    _dictionary* const all[] = {dictionary_in(wanted, key), dictionary_in(left, key),
                                dictionary_in(dictionary_in(1, now.data(), 0), key)};
    for (symbol* const type : parameter_map_types()) {
        // Each type gets a table in all three states, if need be an empty one. Otherwise a type
        // that has no mappings in one state could not be compared with the others.
        for (_dictionary* const each : all)
            if (each && !dictionary_in(each, type))
                dictionary_appenddictionary(each, type, dictionary_new());
        if (all[0] && all[1] && all[2])
            follow_entries(dictionary_in(all[0], type), dictionary_in(all[1], type),
                           dictionary_in(all[2], type));
    }
    // Comes last, because one of the tables compared above belongs to the old arguments of this
    // message. From here on the way back leads to the state just before this run.
    fill(back, std::move(now));
}

static long mapping_state(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    _dictionary* const d = dictionary_in(count, atoms, 0);
    if (!d)
        return KERR_GENERIC;
    // Adapts d in place before the table is loaded from it. The present mappings have to be read
    // now, as loading clears them.
    follow_mappings(x, d);
    const Transaction step(x, jpatchercontroller_begintransaction_localized, message);
    Arguments before = step ? present_mappings(x) : Arguments();
    // Taken whether or not there is a step. What counts for recording is the difference between
    // the lists before and after, not whether d had anything in it.
    const std::vector<_parameter_mapinfo> old = all_mappings(x);
    // Mappings that were there wait for their parameters, others need them.
    parameter_map_fromdictionary_direct(x->patcher, d, !is_replaying(x));
    // Read back from the map, because mappings can be dropped or fitted to another range while
    // loading. The order counts in the comparison as well.
    const std::vector<_parameter_mapinfo> now = all_mappings(x);
    // A box that reads them from a file does so whenever its patcher opens.
    if (!step || std::equal(old.begin(), old.end(), now.begin(), now.end(), is_same))
        return KERR_NONE;
    set_category(x, "parameter_map"_sym);
    append_undo(x, message, std::move(before));
    // Redo gets the state that was reached and not d, so mappings that were refused this time are
    // not tried again.
    append_do(x, message, present_mappings(x));
    return KERR_NONE;
}

// Wraps the dictionary in an atom to take the same path as the message. The atom need only last
// for the call, since the recorded states are built from the live map.
long jpatchercontroller_mapping_state(void* controller, _dictionary* all) {
    main_thread_only();
    atom a;
    atom_setobj(&a, all);
    return mapping_state((jpatchercontroller*)controller, "mapping_state"_sym, 1, &a);
}

long jpatchercontroller_mapping_update(void* controller, _dictionary* before, _dictionary* now) {
    main_thread_only();
    return before && now ? update_mapping((jpatchercontroller*)controller, before, now)
                         : (long)KERR_GENERIC;
}

long jpatchercontroller_mapping_create(void* controller, _dictionary* mapping, long apply) {
    main_thread_only();
    return change_mapping((jpatchercontroller*)controller, "mapping_create"_sym, mapping, apply);
}

long jpatchercontroller_mapping_delete(void* controller, _dictionary* mapping, long apply) {
    main_thread_only();
    return change_mapping((jpatchercontroller*)controller, "mapping_delete"_sym, mapping, apply);
}

// Goes from the patcher up through its parents, because the edit under way may belong to an
// enclosing patcher. The first controller with an open command or a running undo or redo is taken.
// Null means that nothing is being edited.
static jpatchercontroller* editing_controller(void* patcher) {
    for (auto* p = (_jpatcher*)patcher; p; p = jpatcher_getparentpatcher(p))
        if (auto* const x = (jpatchercontroller*)jpatcher_get_controller(p);
            x && (x->command || is_replaying(x)))
            return x;
    return nullptr;
}

bool jpatchercontroller_isedited(void* patcher) {
    main_thread_only();
    return editing_controller(patcher) != nullptr;
}

// What takes back the run of undo or redo that goes on; or null.
static _linklist* way_back(const jpatchercontroller* x) {
    // An undo is taken back by the redo messages, a redo by the undo messages. The list therefore
    // has to be chosen by the direction of the run.
    const undoable_command* const step = x ? undomanager_currentcommand(x->undo) : nullptr;
    return !step ? nullptr : undomanager_insideundo(x->undo) ? step->do_list : step->undo_list;
}

// Keeps a mapping that goes away during someone else's edit. In an ordinary edit its return is
// added to the undo. While undo or redo runs, it goes into the list that takes that run back.
void jpatchercontroller_mapping_lost(void* patcher, _dictionary* mapping) {
    main_thread_only();
    jpatchercontroller* const x = editing_controller(patcher);
    symbol* const message = "mapping_return"_sym;
    if (x && !is_replaying(x))
        append_undo(x, message, copy_of(mapping));
    _linklist* const back = way_back(x);
    invocation* const returns = back ? copy_of(mapping).send_to(x, message) : nullptr;
    if (!returns)
        return;
    // Marks the message with the number of this run, by which mappings_forgetlost tells it from
    // those of earlier runs.
    returns->refreshed = x->undo->runs;
    linklist_insertindex(back, returns, 0);
}

// Clears out returns left by earlier runs, which would otherwise pile up as a step goes back and
// forth. In run 5 a message marked 4 is removed, while one marked 5 has just been added and stays.
void mappings_forgetlost(void* patcher) {
    const jpatchercontroller* const x = editing_controller(patcher);
    _linklist* const back = way_back(x);
    for (const linklistelem* e = back ? back->head : nullptr; e;) {
        auto* const each = (invocation*)e->thing;
        // Moves on first, because deleting the entry takes its list element away.
        e = e->next;
        if (each->message == "mapping_return"_sym && each->refreshed != x->undo->runs)
            linklist_deleteindex(back, linklist_objptr2index(back, each));
    }
}

// Another parameter may have taken the name since.
static long mapping_return(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    _dictionary* const d = dictionary_in(count, atoms, 0);
    symbol *type = nullptr, *name = nullptr;
    // Accepted only during undo or redo. A mapping that already exists, or a name that fails the
    // check below, counts as success and creates nothing.
    if (!is_replaying(x) || dictionary_getsym(d, "srctype"_sym, &type) ||
        dictionary_getsym(d, "dstname"_sym, &name))
        return KERR_GENERIC;
    return parameter_map_ismapped(x->patcher, type, name) ||
                   parameter_api_verify_paramname(x->patcher, name)
               ? (long)KERR_NONE
               : parameter_map_docreate_direct(x->patcher, d);
}

void jpatchercontroller_mapping_followed(void* patcher, _dictionary* before, _dictionary* now) {
    main_thread_only();
    jpatchercontroller* const x = editing_controller(patcher);
    // While undo or redo runs nothing is recorded, as the messages of the first time are there
    // already. The place below is counted from the end of undo_list: with 7 entries and recorded
    // at 3 the message goes to index 4, with three entries behind it.
    if (!x || is_replaying(x))
        return;
    // Last of all: once the parameter has its range again.
    undoable_command_insert_undo_invocation(
        x->command, x->command->undo_list->count - x->recorded,
        copy_of(now).add_owned(dictionary_clone(before)).send_to(x, "mapping_update"_sym));
    // The mapping is not changed here, only the way to redo it is added, in the same order of old
    // and new as in update_mapping.
    append_do(x, "mapping_update"_sym, copy_of(before).add_owned(dictionary_clone(now)));
}

// --- Parameter banks: box, index, name, parameters...

static param_hub* hub_of(const jpatchercontroller* x) {
    // The hub belongs to the patcher that holds it, which may be a parent of this one. Callers
    // have to be ready for null.
    return (param_hub*)parameter_get_hub_for_patcher(jpatcher_get_hubholder(x->patcher), 0);
}

// Who asked, which need not be there any more.
static Arguments box_and_index(const jpatchercontroller* x, void* box, long index) {
    Arguments arguments;
    // A box without a moniker leaves an empty symbol in its place. Without that the index would
    // move to position 0, and change_bank reads it at 1.
    if (!arguments.add_moniker(x, box).count())
        arguments.add(ps_);
    return std::move(arguments.add(index));
}

// The order is the one change_bank reads: box, index, name, parameters. Taken after a change, it
// records what the hub really holds.
static Arguments describe_bank(const jpatchercontroller* x, void* box, param_hub* hub, long index) {
    atom names[PARAMETERBANK_SIZE];
    param_banks_getbankparamnames(hub, index, PARAMETERBANK_SIZE, names);
    return box_and_index(x, box, index)
        .add(param_banks_getbankname(hub, index))
        .add_copies(PARAMETERBANK_SIZE, names);
}

// Inserted or in place of another, a gap or not, index, name, parameters...
static Arguments bank_asitis(param_hub* hub, long index, bool inserts) {
    atom names[PARAMETERBANK_SIZE];
    param_banks_getbankparamnames(hub, index, PARAMETERBANK_SIZE, names);
    return Arguments()
        .add((long)inserts)
        .add(param_banks_isgap(hub, index))
        .add(index)
        .add(param_banks_getbankname(hub, index))
        .add_copies(PARAMETERBANK_SIZE, names);
}

// Only undo does so.
static long put_bank_back(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    constexpr long first = 4;
    param_hub* const hub = hub_of(x);
    // The list must be complete, because all slots are read below without further tests.
    if (count < first + PARAMETERBANK_SIZE || !hub || !is_replaying(x))
        return KERR_GENERIC;
    parameterbank bank = {
        atom_getlong(atoms + 2), atom_getsym(atoms + 3), {}, atom_getlong(atoms + 1) != 0};
    for (long i = 0; i < PARAMETERBANK_SIZE; ++i)
        bank.slots[i] = atom_getsym(atoms + first + i);
    param_banks_putback_fromcontroller(hub, &bank, atom_getlong(atoms));
    return KERR_NONE;
}

static long change_bank(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    param_hub* const hub = hub_of(x);
    if (count < 2 || !hub)
        return KERR_GENERIC;
    void* const box = object_from_atom(x, atoms);
    // The parameters start at position 3, so 5 atoms give 2 names, while 2 or 3 atoms give none.
    const long index = atom_getlong(atoms + 1), namecount = count > 3 ? count - 3 : 0;
    symbol* const name = count > 2 ? atom_getsym(atoms + 2) : ps_;
    const bool makes = message == "parameterbanks_newbank"_sym,
               removes = message == "parameterbanks_deletebank"_sym;
    const Transaction step(x, jpatchercontroller_begintransaction_localized,
                           removes ? "parameterbanks_newbank"_sym : message);
    // A new bank in a gap leaves the numbers of the others alone.
    const bool fills = makes && index >= 0 && param_banks_isgap(hub, index);
    // Read before the change, which overwrites it. A negative index adds a bank at the end: with 3
    // banks the new one gets number 3, which undo has to delete. Afterwards the count is 4, and
    // redo finds the same number as 4 - 1.
    Arguments before =
        makes && !fills ? box_and_index(x, box, index < 0 ? param_banks_getbankcount(hub) : index)
                        : bank_asitis(hub, index, removes);
    const long result =
        makes ? param_banks_newbank_fromcontroller(hub, box, index, name, namecount, atoms + 3)
        : removes
            ? param_banks_deletebank_fromcontroller(hub, box, index)
            : param_banks_editbank_fromcontroller(hub, box, index, name, namecount, atoms + 3);
    if (!step || result)
        return result;
    // A bank that was added is simply deleted again. One that was deleted, edited or put into a
    // gap needs its earlier state, so that is put back whole.
    append_undo(x, makes && !fills ? "parameterbanks_deletebank"_sym : "parameterbanks_putback"_sym,
                std::move(before));
    // As it became: some names may have been refused.
    append_do(x, message,
              removes ? box_and_index(x, box, index)
                      : describe_bank(x, box, hub,
                                      index < 0 ? param_banks_getbankcount(hub) - 1 : index));
    return result;
}

// --- Names in steps

static symbol* exchanged(symbol* name, symbol* from, symbol* to) {
    // Exchanges the names both ways. Renaming a to b also turns a recorded b into a, so two
    // entries of one table never end up under the same name.
    return name == from ? to : name == to ? from : name;
}

// In their order, in which they come back.
template <class Rename> static void rename_table(_dictionary* all, Rename rename) {
    for (symbol* const type : keys_of(all)) {
        // Built anew, because renaming one key at a time could overwrite the entry that already
        // has the other name, and would change the order. The forms are cloned, since the old
        // table is replaced below.
        _dictionary *const oftype = dictionary_in(all, type), *const renamed = dictionary_new();
        for (symbol* const name : keys_of(oftype))
            if (_dictionary* const form = dictionary_in(oftype, name))
                dictionary_appenddictionary(renamed, rename(name), dictionary_clone(form));
        dictionary_appenddictionary(all, type, renamed); // in place of the old one
    }
}

// Whether it knows either.
static bool rename_recorded(const invocation* x, symbol* from, symbol* to) {
    // Set as a side effect of each rename, so the result tells whether either name occurred
    // anywhere in the message.
    bool known = false;
    const auto rename = [&](symbol* name) {
        known |= name == from || name == to;
        return exchanged(name, from, to);
    };
    const bool isbank = x->message == "parameterbanks_newbank"_sym ||
                        x->message == "parameterbanks_editbank"_sym ||
                        x->message == "parameterbanks_putback"_sym;
    // Starting behind the bank's own name keeps that name as it is, even if it equals that of a
    // parameter.
    const long first = x->message == "parameterbanks_putback"_sym ? 4 : 3; // behind the bank's name
    // Mapping messages are searched from the first argument. Those of "mapping_state" hold a whole
    // table, the others single forms with a "dstname", of which "mapping_update" has two.
    for (long i = isbank ? first : 0; i < x->count; ++i) {
        atom& each = x->atoms[i];
        _dictionary* const d = dictionary_in(x->count, x->atoms, i);
        symbol* name = nullptr;
        if (isbank && each.type == ATYPE_SYM)
            atom_setsym(&each, rename(each.value.as_sym));
        else if (_dictionary* const all = dictionary_in(d, "parameter_map"_sym))
            rename_table(all, rename);
        else if (d && !dictionary_getsym(d, "dstname"_sym, &name))
            dictionary_appendsym(d, "dstname"_sym, rename(name));
    }
    return known;
}

void mappings_renamerecorded(void* patcher, symbol* from, symbol* to, long since) {
    main_thread_only();
    // Not "mapping_return": whose mapping that brings back is gone, and comes with the same name.
    const std::vector<symbol*> messages{"mapping_state"_sym,          "mapping_update"_sym,
                                        "mapping_create"_sym,         "mapping_delete"_sym,
                                        "parameterbanks_newbank"_sym, "parameterbanks_editbank"_sym,
                                        "parameterbanks_putback"_sym};
    bool changed = false;
    // Each patcher's controller has its own undo, so all patchers are visited and those that share
    // this hub holder are taken.
    jpatcher_each([&](_jpatcher* inside) {
        const auto* const x = (const jpatchercontroller*)jpatcher_get_controller(inside);
        if (x && x->undo && jpatcher_get_hubholder(inside) == patcher)
            for (const invocation* const each : undomanager_recorded(x->undo, messages, since))
                changed |= rename_recorded(each, from, to);
    });
    if (changed) // also by a script, which no step tells
        editorlog_documentchanged((_jpatcher*)patcher);
}

// Every message recorded above has its row here, so that undo and redo can reach its handler.
// Where several rows share a handler, the message's name tells it what to do. The empty entry
// closes the table.
const editmessage mapping_edits[] = {
    {"mapping_state", mapping_state},          {"mapping_update", mapping_update},
    {"mapping_create", mapping_changed},       {"mapping_delete", mapping_changed},
    {"mapping_return", mapping_return},        {"parameterbanks_newbank", change_bank},
    {"parameterbanks_editbank", change_bank},  {"parameterbanks_deletebank", change_bank},
    {"parameterbanks_putback", put_bank_back}, {},
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
