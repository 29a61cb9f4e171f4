/*
 * Moves the identities, settings and mappings of parameters between a hub and the dictionaries
 * that boxes are pasted, saved and loaded from. For pasted text, names that are free and paths
 * with the new box ids go into the hub's `cached` dictionary before the boxes come, and the
 * mappings are made under those names. For a box with its own file, the same data is stored under
 * paths that start from that box, and is put back in front of the path it has later. The mappings
 * of a single box travel in its own dictionary and are taken up once its parameter has a name.
 */
#include "files/loading/waitingrecords.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/hub.h"
#include "parameters/mapping/parameter_map.h"
#include "parameters/mapping/sources.h"
#include "parameters/mapping/undoableedits.h"
#include "parameters/parameters.h"
#include "patcher/names/freenames.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/walkedpatcher.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/obex.h"
#include "zub/post.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

// Collects the ids of the boxes at the top level of the pasted text, both those that
// WaitingRecords still holds and those in "boxes". Pasting::new_path uses them to tell pasted
// paths from others.
static std::set<std::string> box_ids(_dictionary* d) {
    const std::vector<std::string> waiting = WaitingRecords::ids(d);
    std::set<std::string> ids(waiting.begin(), waiting.end());
    for (_dictionary* const record : dictionaries_in(d, "boxes"_sym))
        if (symbol* id = nullptr;
            !dictionary_getsym(dictionary_in(record, "box"_sym), "id"_sym, &id))
            ids.insert(id->name);
    return ids;
}

namespace {
// What one paste needs: where it goes, which ids come along, and which names have been given out.
// new_name has to run for the parameters before `names` can serve the mappings.
class Pasting {
public:
    Pasting(_jpatcher* in, _jpatcher* holder, _dictionary* d)
        : patcher(in), hub((param_hub*)parameter_get_hub_for_patcher(holder, 1)), ids(box_ids(d)) {
        // Paths in the hub start at the patcher that holds it. In a patcher further in, they need
        // the path of its box in front. The box must exist, which parameter_pastefromdictionary
        // checks.
        if (patcher != holder)
            start = std::string(object_parameter_boxpath(jpatcher_get_box(patcher))->name) + "::";
    }

    // "obj-3::obj-8" begins with the id of a box that is pasted. Null for any other.
    symbol* new_path(const symbol* path) const {
        const std::string old = path->name;
        // Without either separator both searches give npos, and the whole path is the id. Pasted
        // into the patcher of box "obj-5", with "obj-3" renamed "obj-12", the path "obj-3::obj-8"
        // becomes "obj-5::obj-12::obj-8".
        const size_t end = std::min(old.find("::"), old.find('.'));
        const std::string id = old.substr(0, end);
        if (!ids.contains(id))
            return nullptr;
        const symbol* const given = jpatcher_getnamechange(patcher, gensym(id.c_str()));
        return gensym((start + given->name + old.substr(id.size())).c_str());
    }

    // A free name stays as it is. For a taken "Gain[3]" the number is tried on the base "Gain"
    // from 1 upwards, so brackets don't pile up. If an old name comes twice, `names` keeps the
    // later choice.
    symbol* new_name(symbol* name) {
        const std::string whole = name->name, base = whole.substr(0, whole.find('['));
        symbol* chosen = name;
        for (long i = 1; is_taken(chosen); ++i)
            chosen = name_withnumber(base, i);
        taken.insert(chosen);
        return names[name] = chosen;
    }

    _jpatcher* const patcher;
    param_hub* const hub;
    std::map<symbol*, symbol*> names; // of parameters: old and new

private:
    // Names given out in this paste aren't in the hub yet, so `taken` is asked too; without it two
    // pasted parameters could get the same name. An entry in the hub with a null holder counts as
    // free.
    bool is_taken(symbol* name) const {
        void* holder = nullptr;
        return taken.contains(name) ||
               (hub->data->names && !hashtab_lookup(hub->data->names, name, &holder) && holder);
    }

    const std::set<std::string> ids;
    std::string start; // of all paths
    std::set<symbol*> taken;
};
} // namespace

// The hub keeps them for the boxes that are about to come.

static void expect(param_hub* hub, symbol* path, const std::vector<atom>& identity) {
    // A reference, so that a dictionary made here stays in the hub. The identity is the long name,
    // the short name and the order, with the atoms of the value behind them if there are any.
    _dictionary*& cached = hub->data->cached;
    if (!cached)
        cached = dictionary_new();
    dictionary_appendatoms(cached, path, (long)identity.size(), (atom*)identity.data());
}

// The settings sit in a record of their own inside `cached`, by path. `cached` has to exist, which
// callers check first. The clone leaves `settings` with the caller, who may free it.
static void expect_settings(param_hub* hub, symbol* path, _dictionary* settings) {
    _dictionary* const cached = hub->data->cached;
    _dictionary* all = dictionary_in(cached, param_sym(parameter_overrides));
    if (!all)
        add_record(cached, param_sym(parameter_overrides), all = new_record());
    add_record(all, path, dictionary_clone(settings));
}

// Keys that aren't paths of pasted boxes get no new path and are passed over. The names go first,
// because expect makes the `cached` dictionary that the settings need.
static void paste_names(Pasting& pasting, _dictionary* saved) {
    const bool inherited = dictionary_hasentry(saved, param_sym(inherited_shortname));
    for (symbol* const key : keys_of(saved)) {
        symbol* const path = pasting.new_path(key);
        long count = 0;
        atom* atoms = nullptr;
        if (!path || dictionary_getatoms(saved, key, &count, &atoms) || count < 3)
            continue;
        // Three atoms are the least an identity can have. A value saved behind them is dropped
        // here, unlike in param_hub_takekept.
        std::vector<atom> identity(atoms, atoms + 3);
        atom_setsym(&identity[0], pasting.new_name(atom_getsym(atoms)));
        if (inherited)
            atom_setsym(&identity[1], ps_);
        expect(pasting.hub, path, identity);
    }
    _dictionary* const overrides = dictionary_in(saved, param_sym(parameter_overrides));
    for (symbol* const key : keys_of(overrides)) {
        symbol* const path = pasting.new_path(key);
        _dictionary* const one = path ? dictionary_in(overrides, key) : nullptr;
        if (one && pasting.hub->data->cached)
            expect_settings(pasting.hub, path, one);
    }
}

// `all` holds the mappings by type and then by the old name of the parameter. One whose parameter
// got no new name in paste_names is left out, so this has to run after it. Inside a transaction
// the controller makes the mapping, so that undo knows of it. `full` stays ours and is freed in
// either case.
static void paste_mappings(const Pasting& pasting, _dictionary* all) {
    void* const controller = jpatcher_get_controller(pasting.patcher);
    const bool undoable = controller && jpatchercontroller_insidetransaction(controller);
    for (symbol* const type : keys_of(all)) {
        _dictionary* const oftype = dictionary_in(all, type);
        for (symbol* const name : keys_of(oftype)) {
            const auto now = pasting.names.find(name);
            _dictionary* const form = dictionary_in(oftype, name);
            _parameter_mapinfo m;
            if (!form || now == pasting.names.end() ||
                parameter_mapinfo_fromdictionary(&m, type, now->second, form))
                continue;
            _dictionary* const full = parameter_mapinfo_todictionary(&m, 1);
            if (undoable)
                jpatchercontroller_mapping_create(controller, full, 1);
            else
                parameter_map_docreate_direct(pasting.patcher, full);
            object_free(full);
        }
    }
}

void parameter_pastefromdictionary(void* patcher, _dictionary* d) {
    main_thread_only();
    _jpatcher* const holder = jpatcher_get_hubholder(patcher);
    _dictionary* const saved = dictionary_in(d, param_sym(parameters));
    // replace_placeholders changes what it is given, so it works on a clone and `d` stays as it
    // was. A patcher that neither holds the hub nor has a box gives no path to start from, and
    // nothing is pasted.
    _dictionary* const copy = holder && saved && (patcher == holder || jpatcher_get_box(patcher))
                                  ? dictionary_clone(saved)
                                  : nullptr;
    if (!copy)
        return;
    replace_placeholders(copy, patcher);
    Pasting pasting((_jpatcher*)patcher, holder, d);
    if (pasting.hub && pasting.hub->data) {
        paste_names(pasting, copy);
        paste_mappings(pasting, dictionary_in(d, "parameter_map"_sym));
    }
    object_free(copy);
}

// What the patcher around keeps, by the paths from the box with the file on.

namespace {
// Handed to keep for each object visited. Both records are made by param_hub_appendkept, which
// either hands them on or frees them.
struct Kept {
    std::string start; // of all paths
    bool withvalues;
    _dictionary *identities, *settings;
};
} // namespace

static long keep(Kept* kept, void* x) {
    const param_object* const p = object_parameter_getparameter(x);
    const std::string path = p && p->registered ? object_parameter_boxpath(x)->name : "";
    if (path.empty() || !path.starts_with(kept->start))
        return 0;
    // The key is what follows the path of the box with the file. With that box at "obj-5",
    // "obj-5::obj-8" is kept as "::obj-8"; if the box is "obj-9" when it loads, param_hub_takekept
    // makes "obj-9::obj-8" of it.
    symbol* const key = gensym(path.substr(kept->start.size()).c_str());
    std::vector<atom> identity(3);
    atom_setsym(&identity[0], p->longname);
    atom_setsym(&identity[1], p->shortname);
    atom_setlong(&identity[2], p->order);
    if (kept->withvalues) {
        const AttributeValue value(x, param_sym(valueof));
        // One object among the atoms is enough to leave out the whole value, since a pointer to it
        // would mean nothing later. The identity itself is kept all the same.
        if (std::none_of(value.atoms, value.atoms + value.count,
                         [](const atom& a) { return a.type == ATYPE_OBJ; }))
            identity.insert(identity.end(), value.atoms, value.atoms + value.count);
    }
    dictionary_appendatoms(kept->identities, key, (long)identity.size(), identity.data());
    if (p->overrides)
        add_record(kept->settings, key, dictionary_clone(p->overrides));
    return 0;
}

static symbol* path_of(void* patcher) {
    return object_parameter_boxpath(jpatcher_get_box_loadsafe(patcher));
}

// Adds nothing when the hub has no parameters or the patcher has no path. A record that got
// entries goes into its parent, an empty one is freed, so `d` gets no empty "##parameters##".
void param_hub_appendkept(param_hub* hub, void* patcher, _dictionary* d, long withvalues) {
    main_thread_only();
    symbol* const path = path_of(patcher);
    if (param_hub_parameters(hub).empty() || path == ps_)
        return;
    Kept kept{path->name, withvalues != 0, new_record(), new_record()};
    jpatcher_iterate((_jpatcher*)patcher, (method)keep, &kept,
                     PI_DEEP | PI_REQUIREFIRSTIN | PI_BOXNAMESPACE, nullptr);
    if (dictionary_getentrycount(kept.settings))
        add_record(kept.identities, param_sym(parameter_overrides), kept.settings);
    else
        object_free(kept.settings);
    if (dictionary_getentrycount(kept.identities))
        add_record(d, "##parameters##"_sym, kept.identities);
    else
        object_free(kept.identities);
}

// Finds the record or makes it, and gives null when a new one can't be made or added.
static _dictionary* record_in(_dictionary* d, symbol* key) {
    _dictionary* const found = dictionary_in(d, key);
    _dictionary* const made = found ? nullptr : new_record();
    return found ? found : made && add_record(d, key, made) ? made : nullptr;
}

// Does for entries still waiting in `cached` what param_hub_appendkept does for parameters that
// exist, so that they aren't lost when the box is saved before they are taken up.
void param_hub_appendwaiting(param_hub* hub, void* box, _dictionary* d) {
    main_thread_only();
    _dictionary* const cached = hub->data->cached;
    const std::string start = cached ? object_parameter_boxpath(box)->name : "";
    if (start.empty())
        return;
    const auto each_inside = [&](_dictionary* from, auto copy) {
        for (symbol* const path : keys_of(from)) {
            const std::string all = path->name,
                              rest = all.substr(std::min(start.size(), all.size()));
            // The start of the text alone isn't enough: for the box "obj-5", the path
            // "obj-50::obj-1" leaves "0::obj-1" and is turned away, while "obj-5::obj-1" leaves
            // "::obj-1" and is taken. The min above keeps substr within paths shorter than
            // `start`.
            if (all.starts_with(start) && (rest.empty() || rest[0] == ':' || rest[0] == '.'))
                if (_dictionary* const kept = record_in(d, "##parameters##"_sym))
                    copy(kept, path, gensym(rest.c_str()));
        }
    };
    const bool inherited = dictionary_hasentry(cached, param_sym(inherited_shortname));
    each_inside(cached, [&](_dictionary* kept, symbol* path, symbol* rest) {
        long count = 0;
        atom* atoms = nullptr;
        if (dictionary_getatoms(cached, path, &count, &atoms) || count < 3)
            return;
        std::vector<atom> identity(atoms, atoms + count);
        if (inherited)
            atom_setsym(&identity[1], ps_);
        dictionary_appendatoms(kept, rest, count, identity.data());
    });
    _dictionary* const settings = dictionary_in(cached, param_sym(parameter_overrides));
    each_inside(settings, [&](_dictionary* kept, symbol* path, symbol* rest) {
        if (_dictionary* const all = record_in(kept, param_sym(parameter_overrides)))
            add_record(all, rest, dictionary_clone(dictionary_in(settings, path)));
    });
}

// The way back from param_hub_appendkept and param_hub_appendwaiting. The identities go first and
// with all their atoms, values included; settings are taken only if `cached` exists by then.
void param_hub_takekept(param_hub* hub, void* box, _dictionary* d) {
    main_thread_only();
    _dictionary* const saved = dictionary_in(d, "##parameters##"_sym);
    const std::string start = saved ? object_parameter_boxpath(box)->name : "";
    if (start.empty())
        return;
    const auto path = [&](const symbol* key) { return gensym((start + key->name).c_str()); };
    for (symbol* const key : keys_of(saved)) {
        long count = 0;
        atom* atoms = nullptr;
        if (key != param_sym(parameter_overrides) &&
            !dictionary_getatoms(saved, key, &count, &atoms) && count >= 3)
            expect(hub, path(key), {atoms, atoms + count});
    }
    _dictionary* const settings = dictionary_in(saved, param_sym(parameter_overrides));
    for (symbol* const key : keys_of(settings)) {
        if (_dictionary* const one = dictionary_in(settings, key); one && hub->data->cached)
            expect_settings(hub, path(key), one);
    }
}

void parameter_enablekept(void* patcher) {
    main_thread_only();
    _jpatcher* const holder = jpatcher_get_hubholder(patcher);
    const auto* const hub = (const param_hub*)parameter_get_hub_for_patcher(holder, 0);
    _dictionary* const settings =
        hub ? dictionary_in(hub->data->cached, param_sym(parameter_overrides)) : nullptr;
    std::vector<symbol*> enabled; // each takes its settings out of the list
    // It is the presence of parameter_enable in the settings that counts here, not its value. The
    // paths are gathered before any control is touched.
    for (symbol* const path : keys_of(settings))
        if (dictionary_hasentry(dictionary_in(settings, path), param_sym(parameter_enable)))
            enabled.push_back(path);
    if (enabled.empty())
        return;
    const WalkedPatcher walked(holder); // what a control sends may free it
    for (symbol* const path : enabled) {
        if (!walked.there())
            return;
        _jbox* const box = jpatcher_resolvebox_boxpath(holder, path);
        void* const x = box ? jbox_get_object(box) : nullptr;
        // Passes over paths that lead to no box, objects that are parameters already, and those
        // that don't have the attribute.
        if (!x || object_parameter_is_parameter(x) ||
            !object_attr_get(x, param_sym(parameter_enable)))
            continue;
        // Has to live while the attribute is set, so that the control becomes a parameter under
        // its rules.
        const BecomingMapped becoming(box);
        object_attr_setlong(x, param_sym(parameter_enable), 1);
    }
}

// Mappings, which go and come with a box that is cut and pasted.

static void* patcher_of(void* owner) {
    void* patcher = nullptr;
    object_obex_lookup(owner, "#P"_sym, &patcher);
    return patcher;
}

// The map isn't created for this: without one, or without a registered parameter, `d` stays as it
// is. The lookup goes by type and long name, so there is at most one mapping of each type. Their
// dictionaries aren't freed here; they go into the entry.
void param_hub_appendmappings(param_hub*, void* owner, _dictionary* d) {
    main_thread_only();
    const param_object* const p = object_parameter_getparameter(owner);
    _parameter_map* const maps =
        p && p->registered ? parameter_map_frompatcher(patcher_of(owner), 0) : nullptr;
    std::vector<atom> all;
    for (symbol* const type : maps ? parameter_map_types() : std::vector<symbol*>())
        if (const _parameter_mapinfo* const m = parameter_map_lookup_dst(maps, type, p->longname))
            atom_setobj(&all.emplace_back(), parameter_mapinfo_todictionary(m, 1));
    if (!all.empty())
        dictionary_appendatoms(d, "##mappings##"_sym, (long)all.size(), all.data());
}

// The step that brings the box may be one of a patcher further out.
static void* editor_around(void* patcher) {
    // Goes outwards from the patcher itself, and the nearest controller inside a transaction is
    // taken. Null means that param_hub_takemappings makes the mapping directly, without an undo
    // step.
    for (; patcher; patcher = jpatcher_getparentpatcher(patcher))
        if (void* const controller = jpatcher_get_controller(patcher);
            controller && jpatchercontroller_insidetransaction(controller))
            return controller;
    return nullptr;
}

// One that is pasted once more has another name: two parameters don't share a mapping unasked.
void param_hub_takemappings(param_hub*, void* owner, _dictionary* d) {
    main_thread_only();
    void* const patcher = patcher_of(owner);
    void* const controller = editor_around(patcher);
    for (_dictionary* const each : dictionaries_in(d, "##mappings##"_sym)) {
        // Looked up anew in each round, as making a mapping may change what is there. The mapping
        // is taken only if its "dstname" is the present long name and the parameter has none of
        // that type yet, so an existing mapping isn't replaced.
        const param_object* const p = object_parameter_getparameter(owner);
        _parameter_map* const maps = parameter_map_frompatcher(patcher, 1);
        symbol *type = nullptr, *name = nullptr;
        _dictionary* const copy = p && maps && !dictionary_getsym(each, "dstname"_sym, &name) &&
                                          name == p->longname &&
                                          !dictionary_getsym(each, "srctype"_sym, &type) &&
                                          !parameter_map_lookup_dst(maps, type, name)
                                      ? dictionary_clone(each)
                                      : nullptr;
        if (!copy)
            continue;
        if (controller)
            jpatchercontroller_mapping_create(controller, copy, 1);
        else
            parameter_map_docreate_direct(patcher, copy);
        object_free(copy);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
