#include "patcher/editing/stateedits.h"

#include "kernel/checks.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping/banks.h"
#include "parameters/mapping/parameter_map.h"
#include "parameters/parameters.h"
#include "patcher/editing/controller.h"
#include "patcher/functions.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

static _dictionary* dictionary_in(long count, const atom* atoms, long index) {
    return count > index && atomisdictionary(atoms + index)
               ? (_dictionary*)atoms[index].value.as_obj
               : nullptr;
}

// Windows offer undo by it. A step of other edits doesn't become one of these.
static void set_category(jpatchercontroller* x, symbol* category) {
    if (x->command && !x->command->changes)
        undoable_command_set_category(x->command, category);
}

static Arguments copy_of(_dictionary* d) {
    return Arguments().add_owned(dictionary_clone(d));
}

// --- Mappings

void jpatchercontroller_mapping_begin(void* controller, symbol* key) {
    main_thread_only();
    jpatchercontroller_wrapper_begin(controller, key);
    set_category((jpatchercontroller*)controller, "parameter_map"_sym);
}

static long change_mapping(jpatchercontroller* x, symbol* message, _dictionary* d, bool apply) {
    const bool creates = message == "mapping_create"_sym;
    const Transaction step(x, jpatchercontroller_begintransaction_localized, message);
    const auto change = creates ? parameter_map_docreate_direct : parameter_map_dodelete_direct;
    _dictionary* const before = dictionary_clone(d);
    symbol *type = nullptr, *name = nullptr;
    if (!creates && before && !dictionary_getsym(d, "srctype"_sym, &type) &&
        !dictionary_getsym(d, "dstname"_sym, &name))
        if (_parameter_map* const maps = parameter_map_frompatcher(x->patcher, 0))
            dictionary_appendlong(before, "place"_sym, parameter_map_place(maps, type, name));
    Arguments old = Arguments().add_owned(before);
    const long result = apply || !step ? change(x->patcher, d) : (long)KERR_NONE;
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

static long mapping_update(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    _dictionary *const before = dictionary_in(count, atoms, 0), *const now =
                                                                    dictionary_in(count, atoms, 1);
    return before && now ? update_mapping(x, before, now) : (long)KERR_GENERIC;
}

static long mapping_state(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    _dictionary* const d = dictionary_in(count, atoms, 0);
    if (!d)
        return KERR_GENERIC;
    const Transaction step(x, jpatchercontroller_begintransaction_localized, message);
    if (step) {
        _dictionary* const present = dictionary_new();
        parameter_map_appendtodictionary(x->patcher, present);
        if (!dictionary_hasentry(present, "parameter_map"_sym)) // or undo would remove none
            dictionary_appenddictionary(present, "parameter_map"_sym, dictionary_new());
        set_category(x, "parameter_map"_sym);
        append_undo(x, message, Arguments().add_owned(present));
    }
    parameter_map_fromdictionary_direct(x->patcher, d, 1);
    if (step)
        append_do(x, message, copy_of(d));
    return KERR_NONE;
}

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

void jpatchercontroller_mapping_lost(void* patcher, _dictionary* mapping) {
    main_thread_only();
    jpatchercontroller* const x = editing_controller(patcher);
    if (x && !is_replaying(x))
        append_undo(x, "mapping_create"_sym, copy_of(mapping));
}

void jpatchercontroller_mapping_followed(void* patcher, _dictionary* before, _dictionary* now) {
    main_thread_only();
    jpatchercontroller* const x = editing_controller(patcher);
    if (!x || is_replaying(x))
        return;
    // Last of all: once the parameter has its range again.
    undoable_command_insert_undo_invocation(
        x->command, x->command->undo_list->count - x->recorded,
        copy_of(now).add_owned(dictionary_clone(before)).send_to(x, "mapping_update"_sym));
    append_do(x, "mapping_update"_sym, copy_of(before).add_owned(dictionary_clone(now)));
}

// --- Parameter banks: box, index, name, parameters...

static param_hub* hub_of(const jpatchercontroller* x) {
    return (param_hub*)parameter_get_hub_for_patcher(jpatcher_get_hubholder(x->patcher), 0);
}

// Who asked, which need not be there any more.
static Arguments box_and_index(const jpatchercontroller* x, void* box, long index) {
    Arguments arguments;
    if (!arguments.add_moniker(x, box).count())
        arguments.add(ps_);
    return std::move(arguments.add(index));
}

static Arguments describe_bank(const jpatchercontroller* x, void* box, param_hub* hub, long index) {
    atom names[PARAMETERBANK_SIZE];
    param_banks_getbankparamnames(hub, index, PARAMETERBANK_SIZE, names);
    return box_and_index(x, box, index)
        .add(param_banks_getbankname(hub, index))
        .add_copies(PARAMETERBANK_SIZE, names);
}

static long change_bank(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    param_hub* const hub = hub_of(x);
    if (count < 2 || !hub)
        return KERR_GENERIC;
    void* const box = object_from_atom(x, atoms);
    const long index = atom_getlong(atoms + 1), namecount = count > 3 ? count - 3 : 0;
    symbol* const name = count > 2 ? atom_getsym(atoms + 2) : ps_;
    const bool makes = message == "parameterbanks_newbank"_sym,
               removes = message == "parameterbanks_deletebank"_sym;
    const Transaction step(x, jpatchercontroller_begintransaction_localized,
                           removes ? "parameterbanks_newbank"_sym : message);
    // A new bank in a gap leaves the numbers of the others alone.
    const bool fills = makes && index >= 0 && param_banks_isgap(hub, index);
    Arguments before =
        makes && !fills ? box_and_index(x, box, index < 0 ? param_banks_getbankcount(hub) : index)
                        : describe_bank(x, box, hub, index);
    const long result =
        makes ? param_banks_newbank_fromcontroller(hub, box, index, name, namecount, atoms + 3)
        : removes
            ? param_banks_deletebank_fromcontroller(hub, box, index)
            : param_banks_editbank_fromcontroller(hub, box, index, name, namecount, atoms + 3);
    if (!step || result)
        return result;
    append_undo(x,
                removes           ? "parameterbanks_newbank"_sym
                : makes && !fills ? "parameterbanks_deletebank"_sym
                                  : "parameterbanks_editbank"_sym,
                std::move(before));
    append_do(x, message, box_and_index(x, box, index).add_copies(count - 2, atoms + 2));
    return result;
}

// --- Snapshots: object, then what the message says

static void* list_of(void* object) {
    return object ? object_method(object, "snapshotlist"_sym) : nullptr;
}

static void* object_with_list(const jpatchercontroller* x, long count, const atom* atoms,
                              long least) {
    void* const object = count >= least ? object_from_atom(x, atoms) : nullptr;
    return list_of(object) ? object : nullptr;
}

static Arguments about(const jpatchercontroller* x, void* object) {
    return Arguments().add_moniker(x, object);
}

static _dictionary* held_under(void* list, symbol* id) {
    auto* const held = (_dictionary*)object_method(list, "getcontainerbyid"_sym, id);
    return held ? dictionary_clone(held) : nullptr;
}

// Records both ways of an edit, before its owner makes the change.
static void record_snapshot(jpatchercontroller* x, symbol* key, symbol* message, Arguments&& now,
                            symbol* inverse, Arguments&& before) {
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
    auto* const newid = (symbol*)object_method(list, "getcontainerid"_sym, snapshot);
    record_snapshot(x, "snapshot"_sym, message,
                    about(x, object).add(id).add_owned(dictionary_clone(snapshot)), message,
                    about(x, object).add(newid).add_owned(held_under(list, id)));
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
    auto* const id = (symbol*)object_method(list, "getcontainerid"_sym, snapshot);
    record_snapshot(x, "snapshot"_sym, message,
                    about(x, object).add_owned(dictionary_clone(snapshot)).add(position),
                    "deletesnapshot"_sym, about(x, object).add(id).add(position));
    object_method(list, "insertcontainer"_sym, snapshot, position, (long)is_replaying(x));
    return 0;
}

static long deletesnapshot(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    void* const object = object_with_list(x, count, atoms, 3);
    if (!object)
        return 0;
    void* const list = list_of(object);
    symbol* const id = atom_getsym(atoms + 1);
    const long position = atom_getlong(atoms + 2);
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
    record_snapshot(x, "deletesnapshot"_sym, message, about(x, object).add(id).add(before).add(now),
                    message, about(x, object).add(id).add(now).add(before));
    object_method(list_of(object), "namecontainer"_sym, id, now);
    return 0;
}

static long autosavesnapshot(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    void* const object = count > 1 ? object_from_atom(x, atoms) : nullptr;
    if (!object)
        return 0;
    const auto value = [=] { return (long)object_attr_getlong(object, message); };
    const long before = value();
    object_attr_setlong(object, message, atom_getlong(atoms + 1));
    if (value() != before)
        record_snapshot(x, message, message, about(x, object).add(value()), message,
                        about(x, object).add(before));
    return 0;
}

// --- From the object itself

static jpatchercontroller* controller_of(void* object) {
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
    if (!made)
        return KERR_GENERIC;
    invocation_invoke(made);
    object_free(made);
    return KERR_NONE;
}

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

long jpatchercontroller_namesnapshot(void* object, symbol* id, symbol* before, symbol* now) {
    main_thread_only();
    return run(object, "namesnapshot"_sym, id, before, now);
}

long jpatchercontroller_autosavesnapshot(void* object, long on) {
    main_thread_only();
    return run(object, "autosavesnapshot"_sym, on);
}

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

const editmessage state_edits[] = {
    {"mapping_state", mapping_state},
    {"mapping_update", mapping_update},
    {"mapping_create", mapping_changed},
    {"mapping_delete", mapping_changed},
    {"parameterbanks_newbank", change_bank},
    {"parameterbanks_editbank", change_bank},
    {"parameterbanks_deletebank", change_bank},
    {"replacesnapshot", replacesnapshot},
    {"addsnapshot", addsnapshot},
    {"deletesnapshot", deletesnapshot},
    {"movesnapshot", movesnapshot},
    {"namesnapshot", namesnapshot},
    {"autosavesnapshot", autosavesnapshot},
    {"adddependency", refuse},
    {"setdependency", refuse},
    {"removedependency", refuse},
    {"restoredependencies", refuse},
    {},
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
