// What a patcher adds to its snapshot list: its state is that of all its parameters, and of the
// objects in it that have snapshots of their own. Only patchers that lie in no other have a list.

#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/parameters.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/stateedits.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/snapshots/snapshotlist.h"
#include "patcher/walkedpatcher.h"
#include "zub/boxpath.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/parameter.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

// Gathers a patcher's state into one payload, puts a payload back, and keeps stored payloads in
// step when boxes move or parameters get new names. A payload has up to two parts:
// "valuedictionary", which the parameter hub fills and reads, and "childsnapshots", with the
// states of objects that have snapshot lists of their own. The snapshot list reaches the code
// through the messages that jpatcher_init_snapshotlist adds, so that has to run first. The
// functions that rewrite names work on the stored dictionaries in place, and those that restore
// state check after outside calls that the patcher is still there.
extern "C" void* jpatcher_getsearchdata(_jpatcher* x, symbol** name, symbol** origin, symbol** type,
                                        symbol** subtype);

static void* hub_of(_jpatcher* x) {
    return parameter_get_hub_for_patcher(x, 0);
}

// Objects with snapshots of their own, such as audio plug-ins. Ends with the first non-zero answer.
template <class Visit> static long each_client(_jpatcher* x, Visit visit) {
    // The visitor's address goes through the traversal as its argument, and the lambda without
    // captures turns into the plain function that the call needs. Boxes that hold a patcher are
    // passed over, as their contents are left to the traversal itself; parameters are passed over
    // because the hub holds their values.
    return jpatcher_traverse(
        x,
        (method) + [](_jpatcher* patcher, Visit* visitor) -> long {
            for (_jbox* box = jpatcher_get_firstobject(patcher); box;
                 box = jbox_get_nextobject(box))
                if (object* const held = (object*)jbox_get_object(box);
                    held && !jpatcher_is_patcher(held) && !object_parameter_is_parameter(held))
                    if (_snapshotlist* const list = snapshotlist_of(held))
                        if (const long result = (*visitor)(box, list))
                            return result;
            return 0;
        },
        &visit, nullptr);
}

static bool can_snapshot(_snapshotlist* child) {
    return object_method(child->client, "cansnapshot"_sym) != nullptr;
}

// The hub is asked first, and its answer is returned as it is when it isn't 0. Only without
// parameters are the objects asked, and the first one that can take a snapshot ends the search.
static long jpatcher_cansnapshot(_jpatcher* x) {
    void* const hub = hub_of(x);
    const long has = hub ? (long)object_method(hub, "hasparameters"_sym) : 0;
    return has ? has : each_client(x, [](_jbox*, _snapshotlist* child) -> long {
        return can_snapshot(child);
    });
}

static symbol* jpatcher_snapshotname(_jpatcher* x) {
    return x->name;
}

// Each under the path of its box.
static _dictionary* new_childsnapshots(_jpatcher* x) {
    _dictionary* const all = dictionary_new();
    each_client(x, [all](_jbox* box, _snapshotlist* child) -> long {
        _dictionary* state = nullptr;
        child->momentaryvalid = 0; // plug-ins don't tell all that changes in them
        // A non-zero answer means there is no state to store; the object is skipped and the walk
        // goes on, since a visitor that returned it would end the traversal for the others too.
        if (snapshotlist_momentary_snapshot(child, &state))
            return 0;
        // The path is written twice: as the key in the collection and as "boxpath" inside the
        // state. Restoring goes by the entry inside, because jpatcher_snapshots_boxesmoved changes
        // that one and leaves the key as it was.
        symbol* const path = jbox_get_boxpath(box);
        dictionary_appendsym(state, "boxpath"_sym, path);
        dictionary_appenddictionary(all, path, state);
        return 0;
    });
    return all;
}

// With neither a hub nor a child state the payload stays null, and type, kind and name are not
// written, though the answer is still KERR_NONE. Callers have to look at the payload and not at
// the result alone.
static long jpatcher_createsnapshotpayload(_jpatcher* x, symbol** type, symbol** kind,
                                           symbol** name, _dictionary** payload) {
    *payload = nullptr;
    void* const hub = hub_of(x);
    _dictionary* const children = new_childsnapshots(x);
    const bool alone = !dictionary_getentrycount(children);
    if (hub || !alone) {
        *type = "patcher"_sym;
        *kind = "Undefined"_sym;
        *name = x->name;
        *payload = dictionary_new();
    }
    if (hub) {
        _dictionary* const values = dictionary_new();
        object_method(hub, "getvaluedictionary"_sym, values);
        object_method(hub, "appendrealvalues"_sym, values);
        dictionary_appenddictionary(*payload, "valuedictionary"_sym, values);
    }
    // An empty collection is freed here, so that "childsnapshots" is present only when it has
    // entries; a filled one is handed over to the payload.
    if (alone)
        object_free(children);
    else
        dictionary_appenddictionary(*payload, "childsnapshots"_sym, children);
    return KERR_NONE;
}

static _dictionary* values_in(_dictionary* payload) {
    return dictionary_in(payload, "valuedictionary"_sym);
}

// Adds to payload what before holds for parameters and boxes that are absent now, and answers
// whether anything was added. Parameter values are merged by the hub, which is asked only when
// both sides have a value dictionary. What payload already has under a path is never replaced, and
// before itself is not changed, since child states are cloned.
bool jpatcher_keepmissing(void* patcher, _dictionary* payload, _dictionary* before) {
    auto* const x = (_jpatcher*)patcher;
    bool keeps = false;
    if (void* const hub = values_in(payload) && values_in(before) ? hub_of(x) : nullptr)
        keeps = object_method(hub, "keepwaiting"_sym, values_in(payload), values_in(before));
    _dictionary* const old = dictionary_in(before, "childsnapshots"_sym);
    for (symbol* const path : keys_of(old)) {
        _dictionary* const child = dictionary_in(old, path);
        _dictionary* all = dictionary_in(payload, "childsnapshots"_sym);
        if (!child || (all && dictionary_hasentry(all, path)) || !boxpath_ismissing(x, path->name))
            continue;
        // The collection is made only when the first state needs it, so a payload to which nothing
        // is added gets no empty "childsnapshots". When it can't be added, there is nowhere to put
        // the rest either.
        if (!all && !add_record(payload, "childsnapshots"_sym, all = new_record()))
            break;
        keeps |= add_record(all, path, dictionary_clone(child));
    }
    return keeps;
}

Owned<_dictionary> jpatcher_missingstate(void* patcher,
                                         std::initializer_list<_dictionary*> states) {
    // The frame starts with a value dictionary and its two empty records, because
    // jpatcher_keepmissing passes values to the hub only if the payload already has that
    // dictionary.
    Owned<_dictionary> all(new_record());
    _dictionary* const values = new_record();
    if (!all || !values || !add_record(all.get(), "valuedictionary"_sym, values))
        return nullptr;
    for (symbol* const key : {"parameter_values"_sym, "real_values"_sym})
        add_record(values, key, new_record());
    bool any = false;
    // For child states the order of the list counts: when two states hold the same path, the
    // earlier one's is kept, as the later finds the path taken. If none adds anything, the frame
    // is dropped and the answer is null.
    for (_dictionary* const each : states)
        any |= each && jpatcher_keepmissing(patcher, all.get(), each);
    return any ? std::move(all) : nullptr;
}

// Without a hub there are no parameters that could lack a value, so the answer is true.
bool jpatcher_hasvalues(void* patcher, _dictionary* payload) {
    void* const hub = hub_of((_jpatcher*)patcher);
    return !hub || object_method(hub, "hasvalues"_sym, values_in(payload));
}

bool jpatcher_takesvalue(void* patcher, _dictionary* payload, symbol* parameter) {
    void* const hub = values_in(payload) ? hub_of((_jpatcher*)patcher) : nullptr;
    return hub && object_method(hub, "takesvalue"_sym, values_in(payload), parameter);
}

void jpatcher_addvalues(_dictionary* payload, _dictionary* others) {
    _dictionary *const values = values_in(payload), *const more = values_in(others);
    if (!more)
        return;
    // Values already there are not overwritten: the new ones go beside them as a whole, under
    // "others". Both ways store a clone, so the other payload keeps its own.
    if (values)
        dictionary_appenddictionary(values, "others"_sym, dictionary_clone(more));
    else // there was no parameter yet
        dictionary_appenddictionary(payload, "valuedictionary"_sym, dictionary_clone(more));
}

// Of what the user sets. A button is only pressed.
static long add_leftout(_jpatcher* x, std::vector<symbol*>* names) {
    for (_jbox* box = jpatcher_get_firstobject(x); box; box = jbox_get_nextobject(box)) {
        // The class name is noted once however many boxes share it. The attribute has to exist and
        // be off: a class without "parameter_enable" could not be a parameter anyway and is not
        // reported.
        symbol* const name = object_classname(box);
        if (class_is_ui(object_class(box)) && name != "button"_sym &&
            object_attr_get(box, "parameter_enable"_sym) &&
            !object_attr_getlong(box, "parameter_enable"_sym) &&
            std::find(names->begin(), names->end(), name) == names->end())
            names->push_back(name);
    }
    return 0;
}

// Joins the class names with commas, so two names found as "slider" and "dial" give "slider,
// dial". A client that is not a patcher gives an empty text.
std::string snapshotlist_leftout(void* client) {
    main_thread_only();
    std::vector<symbol*> names;
    if (jpatcher_is_patcher(client))
        jpatcher_traverse(client, (method)add_leftout, &names, nullptr);
    std::string text;
    for (const symbol* const name : names)
        text += (text.empty() ? "" : ", ") + std::string(name->name);
    return text;
}

// States of objects that have snapshots of their own.
static void apply_childsnapshots(_jpatcher* x, _dictionary* children) {
    const WalkedPatcher walked(x);
    for (symbol* const key : keys_of(children)) {
        // Applying a state runs code of the object, which may take the patcher away, so this is
        // asked again before x is used in the next round.
        if (!walked.there())
            return;
        _dictionary* const child = dictionary_in(children, key);
        symbol* path = nullptr;
        if (!child || dictionary_getsym(child, "boxpath"_sym, &path))
            continue;
        if (object* const owner = jpatcher_resolveobj_boxpath(x, path))
            object_method(owner, "applysnapshot"_sym, child);
    }
}

static void mark_valid(_jpatcher* x) {
    object_attr_setlong(x, "snapshotvalid"_sym, 1);
}

// Parameter values go first, then the states of objects, then the deferred mark and the call that
// ends the restore. The patcher is checked after both of the steps that run other code, and
// nothing more is done once it is gone.
static void jpatcher_applysnapshotpayload(_jpatcher* x, _dictionary* payload) {
    const WalkedPatcher walked(x);
    void* const hub = hub_of(x);
    _dictionary* const values = values_in(payload);
    if (hub && values)
        object_method(hub, "setvaluedictionary"_sym, values);
    if (!walked.there())
        return;
    // When the patcher opens, they are as they were saved, which may be later than the snapshot.
    const _snapshotlist* const list = jpatcher_get_snapshotlist(x);
    if (!list || !list->data->opening)
        apply_childsnapshots(x, dictionary_in(payload, "childsnapshots"_sym));
    if (!walked.there())
        return;
    // Values that objects report a little later are still those of the snapshot.
    defer_low(x, (method)mark_valid, nullptr, 0, nullptr);
    jpatcher_aftersnapshotrestore(x);
}

// Values stand under the names of their parameters. A parameter that is gone may have had the new
// name, and come back: its value goes under the other one until then.
static void exchange_names(_dictionary* values, symbol* from, symbol* to) {
    // Both entries are copied out before either is removed, since removing would change the list
    // being walked, and adding one first would hit the other. With a = 1 and b = 2, exchanging a
    // and b gives b = 1 and a = 2; with a alone, only b = 1 is left.
    std::vector<std::pair<symbol*, atom>> moved;
    for (const linklistelem* e = values->order->head; e; e = e->next) {
        const auto* const entry = (_dictionary_entry*)e->thing;
        if (entry->key == from || entry->key == to)
            moved.emplace_back(entry->key, entry->value);
    }
    for (const auto& [name, value] : moved)
        dictionary_chuckentry(values, name);
    for (auto& [name, value] : moved)
        dictionary_appendatom(values, name == from ? to : from, &value);
}

// The states in the patcher's snapshots, also in those that undo may bring back, to change names in
// them: their files keep the old ones.
static std::vector<_dictionary*> payloads_of(void* patcher, long since = 0) {
    std::vector<_dictionary*> all;
    _snapshotlist* const list = jpatcher_get_snapshotlist(patcher);
    if (!list)
        return all;
    // The momentary snapshot would still carry the old names, so it is no longer valid once the
    // callers have changed the others.
    list->momentaryvalid = 0;
    std::vector<_dictionary*> snapshots = jpatchercontroller_recordedsnapshots(patcher, since);
    for (long i = 0; i < snapshotlist_count(list); ++i)
        snapshots.push_back(snapshotlist_at(list, i));
    snapshots.push_back(list->data->lastsaved);
    for (_dictionary* const d : snapshots) {
        // A snapshot that lacks its state gets it loaded into the dictionary first, as names can
        // be changed only there. One that still has none afterwards is left out.
        if (d && !dictionary_hasentry(d, "snapshot"_sym))
            snapshot_holdpayload(d);
        if (_dictionary* const payload = dictionary_in(d, "snapshot"_sym))
            all.push_back(payload);
    }
    return all;
}

// The path itself, then those of the boxes around, until use(length) answers true.
template <class Use> static void each_start(const std::string& path, Use use) {
    // For "a::b::c" the ends are 7, 4 and 1, which give "a::b::c", "a::b" and "a". The search
    // begins one place before the last end, so the same separator isn't found twice; an empty path
    // gives no call.
    for (size_t end = path.size(); end != path.npos && end && !use(end);)
        end = path.rfind("::", end - 1);
}

// Goes down the path one box at a time. The first id without a box is reserved in the patcher
// reached so far, and the walk stops there, as the patcher that would hold the deeper ids is
// absent as well. For "obj-3::obj-1" with obj-3 present, it is obj-1 that gets reserved, inside
// the patcher of obj-3.
static void reserve_ids(_jpatcher* x, std::string path) {
    while (x && !path.empty()) {
        const size_t end = path.find("::");
        symbol* const id = gensym(path.substr(0, end).c_str());
        _jbox* const box = jpatcher_getboxfromid(x, id);
        if (!box)
            return patcher_reserveid(x, id);
        x = jpatcher_subpatcherfrombox_withindex(box, 0);
        path.erase(0, end == path.npos ? end : end + 2);
    }
}

void jpatcher_snapshots_reserveids(void* patcher, _dictionary* file) {
    main_thread_only();
    for (symbol* const path : keys_of(dictionary_in(file, "parameters"_sym)))
        reserve_ids((_jpatcher*)patcher, path->name);
    const _snapshotlist* const list = jpatcher_get_snapshotlist(patcher);
    for (long i = 0; list && i < snapshotlist_count(list); ++i) {
        _dictionary* const payload = dictionary_in(snapshotlist_at(list, i), "snapshot"_sym);
        _dictionary* const children = dictionary_in(payload, "childsnapshots"_sym);
        for (symbol* const key : keys_of(children))
            if (_dictionary* const state = dictionary_in(children, key))
                reserve_ids((_jpatcher*)patcher, text_at(state, "boxpath"_sym)->name);
    }
}

bool jpatcher_snapshots_boxesmoved(void* patcher, const BoxMoves& moves) {
    main_thread_only();
    std::vector<std::pair<_dictionary*, std::string>> states; // with their paths
    std::set<std::string> known;
    for (_dictionary* const payload : payloads_of(patcher)) {
        _dictionary* const children = dictionary_in(payload, "childsnapshots"_sym);
        for (symbol* const key : keys_of(children))
            if (_dictionary* const state = dictionary_in(children, key)) {
                const std::string path = text_at(state, "boxpath"_sym)->name;
                states.emplace_back(state, path);
                // A start that is already known ends the walk, because the shorter ones were
                // entered together with it. After "a::b", the path "a::c" adds itself and stops at
                // "a".
                each_start(path,
                           [&](size_t end) { return !known.insert(path.substr(0, end)).second; });
            }
    }
    // ways leads from an old path to the new one, back from the new path to the old. Only moves
    // that touch a stored state or a box around it count, and the first move from a path wins.
    std::map<std::string, std::string> ways, back;
    for (const auto& [from, to] : moves)
        if (from != to && known.contains(from->name) &&
            ways.try_emplace(from->name, to->name).second)
            back[to->name] = from->name;
    // A state may wait under a path that a moved box now takes, for a box that is gone; it has to
    // make room. With moves a to b and b to c, following back from c leads over b to a, which no
    // box took, so a state kept at c goes to a. In a swap of a and b the chain returns to its
    // start and ends, and try_emplace leaves the real moves as they are.
    for (const auto& [to, from] : back) {
        std::string free = from; // where no box is any more
        while (free != to && back.contains(free))
            free = back.at(free);
        ways.try_emplace(to, free);
    }
    // The longest start with a way wins, and the rest of the path is kept: with a to b, "a::x"
    // becomes "b::x". The paths are those read at the beginning, and stopping after the first
    // match means that no state is moved twice.
    for (const auto& [state, path] : states)
        each_start(path, [&](size_t end) {
            const auto way = ways.find(path.substr(0, end));
            if (way == ways.end())
                return false;
            dictionary_appendsym(state, "boxpath"_sym,
                                 gensym((way->second + path.substr(end)).c_str()));
            return true;
        });
    return !ways.empty();
}

void jpatcher_snapshots_parameterrenamed(void* patcher, symbol* from, symbol* to, long since) {
    main_thread_only();
    symbol *const blobs = "blob"_sym, *const files = "fileref"_sym;
    bool changed = false;
    for (_dictionary* const payload : payloads_of(patcher, since)) {
        _dictionary* const d = dictionary_in(values_in(payload), "parameter_values"_sym);
        _dictionary* const real = dictionary_in(values_in(payload), "real_values"_sym);
        // Blobs and file references stand in dictionaries of their own inside "parameter_values",
        // next to the plain values. If a parameter has one of those two names, the outer
        // dictionary is left alone, or the exchange would move a whole inner dictionary.
        std::vector<_dictionary*> holders{dictionary_in(d, blobs), dictionary_in(d, files)};
        if (from != blobs && from != files && to != blobs && to != files) // its own entries
            holders.push_back(d);
        bool known = false;
        for (_dictionary* const each : holders)
            if (each && dictionary_hasentry(each, from)) {
                exchange_names(each, from, to);
                known = true;
            }
        // Real values follow only if the old name was found among the parameter values, so that
        // the two dictionaries stay matched.
        if (known && real)
            exchange_names(real, from, to);
        changed |= known;
    }
    if (changed) // also by a script, which no step tells
        editorlog_documentchanged((_jpatcher*)patcher);
}

_snapshotlist* jpatcher_get_snapshotlist(void* patcher) {
    main_thread_only();
    void* list = nullptr;
    // This key is also used for storing and for removing the list, so its spelling must stay the
    // same in all three places. If nothing is stored under it, list stays null and callers get
    // null.
    object_obex_lookup(patcher, "jpatcher_snaphotlist"_sym, &list);
    return (_snapshotlist*)list;
}

// The setting of the list under the name by which parameter windows know it.

static long autosavesnapshot_get(_jpatcher* x, void*, long* count, atom** atoms) {
    // No value is kept under this second name: reading and writing both go to "autosave", so the
    // two can't differ.
    return object_attr_getvalueof(x, "autosave"_sym, count, atoms);
}

static long autosavesnapshot_set(_jpatcher* x, void*, long count, atom* atoms) {
    return object_attr_setvalueof(x, "autosave"_sym, count, atoms);
}

void jpatcher_init_snapshotlist(void* patcher, _dictionary* d) {
    main_thread_only();
    const messagerow calls[] = {
        {"cansnapshot", (method)jpatcher_cansnapshot},
        {"snapshotname", (method)jpatcher_snapshotname},
        {"createsnapshotpayload", (method)jpatcher_createsnapshotpayload},
        {"applysnapshotpayload", (method)jpatcher_applysnapshotpayload},
        {"getsearchdata", (method)jpatcher_getsearchdata},
        {"getsnapshotlist", (method)jpatcher_get_snapshotlist},
        {"exportallsnapshots", (method)snapshotlist_exportall},
        {"importsnapshots", (method)snapshotlist_importany},
    };
    object_addmessages(patcher, calls);
    symbol* types[] = {"patcher"_sym, "list"_sym};
    // The patcher keeps only a reference to the list. If the setup answers null, nothing is
    // stored, and jpatcher_get_snapshotlist answers null from then on.
    if (_snapshotlist* const list =
            snapshotlist_setup(patcher, "snapshotlist"_sym, "jpatcher"_sym, 2, types, d, 0))
        object_obex_storeflags(patcher, "jpatcher_snaphotlist"_sym, list, KFLAG_REF);
    void* const attribute =
        attribute_new("autosavesnapshot", "long"_sym, 0, (method)autosavesnapshot_get,
                      (method)autosavesnapshot_set);
    // A non-zero answer means that the patcher didn't take the attribute, which then has to be
    // freed here; otherwise it belongs to the patcher.
    if (attribute && object_addattr(patcher, attribute))
        object_free(attribute);
    object_attr_addattr_parse(patcher, "autosavesnapshot", "invisible", "long"_sym, 0, "1");
}

// The list itself goes with the patcher's extension.
void jpatcher_free_snapshotlist(void* patcher) {
    main_thread_only();
    object_obex_chuck(patcher, "jpatcher_snaphotlist"_sym);
}

void jpatcher_snapshot_appendtodictionary(void* patcher, _dictionary* d) {
    main_thread_only();
    snapshotlist_appendtodictionary(jpatcher_get_snapshotlist(patcher), d);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
