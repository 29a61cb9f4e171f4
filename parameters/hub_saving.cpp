// How the state of parameters gets into files, snapshots and hosts, and back. A restore begins, is
// told values, and gives them to the parameters at its end, in their order.
#include "kernel/attributes/attributevalue.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/watch.h"
#include "kernel/upcalls.h"
#include "parameters/hub.h"
#include "parameters/mapping/banks.h"
#include "parameters/parameters.h"
#include "patcher/boxes/typedname.h"
#include "patcher/editing/controller.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "system/schedulerregion.h"
#include "zub/atom.h"
#include "zub/boxlists.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/jbox.h"
#include "zub/json.h"
#include "zub/obex.h"
#include "zub/post.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <string>

// The patcher's file.

static void sort_keys(_dictionary* d) {
    // An entry compared with itself gives 0 before any names are compared. Only the order list is
    // rearranged; the entries themselves stay where they are, so pointers to them remain good.
    linklist_sort(
        d->order, (method) + [](_dictionary_entry* a, _dictionary_entry* b) -> long {
            return a != b && jpatcher_string_cmpfn(a->key->name, b->key->name);
        });
}

// In the order in which files hold them. What no parameter has asked for yet stays as it was: its
// box may belong to a plug-in that is missing.
static std::vector<_dictionary_entry*> unclaimed(_dictionary* cached) {
    // The three keys that are left out share the dictionary with the box paths but describe the
    // whole patcher, so their callers handle them apart. The pointers lead into the cached
    // dictionary and hold only as long as its entries do. Null gives an empty list.
    std::vector<_dictionary_entry*> entries;
    for (const linklistelem* e = cached ? cached->order->head : nullptr; e; e = e->next) {
        auto* const entry = (_dictionary_entry*)e->thing;
        if (entry && entry->key != param_sym(parameterbanks) &&
            entry->key != param_sym(parameter_overrides) &&
            entry->key != param_sym(inherited_shortname))
            entries.push_back(entry);
    }
    return entries;
}

// Copies one entry whatever its kind: dictionary, array or single atom. The dictionary is tried
// first and the single atom last, and what lands in d is a copy, so that either side can be freed
// without the other. A key that can't be read adds nothing.
static void append_copy(_dictionary* d, _dictionary* from, symbol* key) {
    long count = 0;
    atom* atoms = nullptr;
    if (_dictionary* const inner = dictionary_in(from, key)) {
        if (_dictionary* const copy = dictionary_clone(inner))
            add_record(d, key, copy);
    } else if (dictionary_entryisatomarray(from, key)) {
        // A nonzero result means failure. The copy is freed here only when the dictionary didn't
        // take it, as otherwise it belongs to d.
        if (!dictionary_getatoms(from, key, &count, &atoms))
            if (_atomarray* const copy = keep_atoms(count, atoms))
                if (dictionary_appendatomarray(d, key, copy))
                    object_free(copy);
    } else if (atom one; !dictionary_getatom(from, key, &one)) {
        append_kept(d, key, 1, &one);
    }
}

// In the list of the document itself. What its abstractions have is what their boxes gave them.
static symbol* name_forfile(const param_hub* hub, const param_object* p) {
    // An owner may be a box itself or an object that has one, which is then looked up. With
    // neither, the long name is used as it is.
    void* box = class_is_box(object_class(p->owner)) ? p->owner : nullptr;
    if (!box)
        object_obex_lookup(p->owner, common_sym(hash_B), &box);
    _jpatcher* around = box ? (_jpatcher*)jbox_get_patcher(box) : nullptr;
    // Climbs through plain subpatchers, which have no path, and stops at the document or at the
    // first patcher with a file of its own. A box in a subpatcher of the document thus gets its
    // typed name; one inside an abstraction stops there, which is not the hub's owner, and keeps
    // the long name.
    while (around && around != hub->data->owner && !around->path)
        around = jpatcher_getparentpatcher(around);
    return around && around == hub->data->owner ? jbox_typedname((_jbox*)box, p->longname)
                                                : p->longname;
}

// Builds the section in a dictionary of its own: box path to long name, short name and order, then
// the entries still waiting in the cache, then the keys for the whole patcher. It joins d only at
// the end, so leaving early adds nothing to d.
static void param_hub_appendtodictionary(param_hub* hub, _dictionary* d) {
    hubdata& data = *hub->data;
    _dictionary *entries = new_record(), *overrides = nullptr;
    if (!entries)
        return;
    bool registered = false;
    for (param_object* p : param_hub_parameters(hub)) {
        // Set before the value is asked for: a parameter without a value gets no entry but still
        // makes the hub write its section and the short name mark.
        registered = true;
        if (!param_object_get_valueof(p)) // it is none just now
            continue;
        symbol* const path = param_object_get_boxpath(p);
        atom identity[3];
        atom_setsym(identity, name_forfile(hub, p));
        // A short name equal to the long one follows the name that is written. With long and short
        // name "gain[1]" and the typed name "gain", both atoms become "gain", so they are still
        // equal after loading.
        atom_setsym(identity + 1,
                    p->shortname == p->longname ? atom_getsym(identity) : p->shortname);
        atom_setlong(identity + 2, p->order);
        dictionary_appendatoms(entries, path, 3, identity);
        if (p->overrides) {
            // Sorting the parameter's own dictionary before it is cloned keeps the file's order
            // steady from one save to the next.
            sort_keys(p->overrides);
            if (!overrides)
                overrides = new_record();
            if (_dictionary* const copy = overrides ? dictionary_clone(p->overrides) : nullptr)
                add_record(overrides, path, copy);
        }
        // Only parameters that have an index are marked as saved.
        if (p->index >= 0)
            p->dirty = 0;
    }
    // Taken before anything is copied. The loop reads the cache without deleting from it, so these
    // pointers last. A live parameter at the same path wins over the waiting entry.
    const auto waiting = unclaimed(data.cached);
    for (const _dictionary_entry* e : waiting)
        if (!dictionary_hasentry(entries, e->key))
            append_copy(entries, data.cached, e->key);
    if (!data.plugdevice)
        param_hub_gatherandswap(hub);
    // With no parameter and nothing waiting, d gets no section at all rather than an empty one.
    if (!registered && waiting.empty()) {
        object_free(entries);
        return;
    }
    // Sorted before the keys for the whole patcher are added, so these come after the box paths
    // instead of among them.
    sort_keys(entries);
    // There are three cases. Banks with content are written as they are now; banks that were never
    // set up here are copied from the cache; banks that exist but are empty write nothing, so that
    // banks the user has emptied don't come back from the cache.
    if (data.banks && !data.banks->empty())
        add_record(entries, param_sym(parameterbanks), param_banks_todictionary(hub));
    else if (!data.banks && data.cached &&
             dictionary_hasentry(data.cached, param_sym(parameterbanks)))
        append_copy(entries, data.cached, param_sym(parameterbanks));
    // Overrides of waiting boxes are kept as well. If live parameters have some too, only paths
    // that these lack are added, so the present settings win.
    _dictionary* const left = dictionary_in(data.cached, param_sym(parameter_overrides));
    if (!overrides && left)
        overrides = dictionary_clone(left);
    else if (left)
        dictionary_copyunique(overrides, left);
    if (overrides) {
        sort_keys(overrides);
        add_record(entries, param_sym(parameter_overrides), overrides);
    }
    // The mark tells take_cached to blank the short names when it reads them. With live parameters
    // it is always set; otherwise the cache's own mark, if there is one, is carried over
    // unchanged.
    if (registered)
        dictionary_appendlong(entries, param_sym(inherited_shortname), 1);
    else if (data.cached && dictionary_hasentry(data.cached, param_sym(inherited_shortname)))
        append_copy(entries, data.cached, param_sym(inherited_shortname));
    add_record(d, param_sym(parameters), entries);
}

// Puts a copy of d into the cache, from which boxes later take their entries one by one. The
// caller keeps d. Null empties the cache.
static void param_hub_restorefromdictionary(param_hub* hub, _dictionary* d) {
    _dictionary*& cached = hub->data->cached;
    _dictionary* const copy = d ? dictionary_clone(d) : nullptr;
    if (copy && cached) {
        // The overrides are merged one level down and first. Were only the outer dictionaries
        // merged, a new one with overrides of its own would hide all that the cache still has
        // under the same key. At both levels the new entries win.
        _dictionary* const settings = dictionary_in(copy, param_sym(parameter_overrides));
        _dictionary* const left = dictionary_in(cached, param_sym(parameter_overrides));
        if (settings && left)
            dictionary_copyunique(settings, left);
        dictionary_copyunique(copy, cached);
    }
    object_free(cached);
    cached = copy;
}

// What a box in the place of another one gets.

static bool replaces(const jpatchercontroller* controller) {
    // Tells whether the controller is just putting a box in the place of another one, be it by
    // undo or redo or by a paste that replaces.
    if (!controller)
        return false;
    if (is_replaying(controller)) // the box comes back
        return true;
    const undoable_command* const command = controller->command;
    // A command whose kind has a name is judged by that kind alone; symbols are unique, so
    // comparing pointers is enough. Only where the kind is blank does the command's title decide,
    // compared with the localized text of the same step.
    if (!command || *command->kind->name)
        return command && command->kind == "pastereplace"_sym;
    const char* text = nullptr;
    g_upcalls.localize_lookupstring("transactions"_sym, "Paste Replace"_sym, &text);
    return text && !strcmp(command->name, text);
}

// Each patcher has steps of its own.
static bool is_replaced_in(_jpatcher* patcher) {
    // Goes outward from the given patcher, as the step may belong to a patcher further out. Null
    // at the end means that no level is replacing anything.
    while (patcher && !replaces((jpatchercontroller*)jpatcher_get_controller(patcher)))
        patcher = jpatcher_getparentpatcher(patcher);
    return patcher != nullptr;
}

bool param_hub_expectsparameters(param_hub* hub) {
    main_thread_only();
    // True while there is something that a new box could claim: entries in the cache or bogus
    // parameters, the two places where param_hub_cachedvals looks.
    return (hub->data->cached && dictionary_getentrycount(hub->data->cached)) ||
           param_hub_hasbogusparameters(hub);
}

// The value goes in as a single atom that holds the whole array, which makes it the fourth one
// after long name, short name and order. Without a value the identity keeps its length.
static void append_value(_atomarray* identity, _atomarray* value) {
    atom a;
    atom_setobj(&a, value);
    if (value)
        atomarray_appendatom(identity, &a);
}

// Takes the entry out of the cache, so a second box with the same path finds nothing there. The
// caller owns the array and the clone of the overrides.
static _atomarray* take_cached(_dictionary* cached, symbol* path, _dictionary** overrides) {
    _dictionary* const all =
        overrides ? dictionary_in(cached, param_sym(parameter_overrides)) : nullptr;
    // Overrides are taken even if the path turns out to have no entry of its own. When the last
    // ones are gone, their dictionary goes too, so that the cache can count as empty.
    if (all) {
        if (_dictionary* const own = dictionary_in(all, path)) {
            *overrides = dictionary_clone(own);
            dictionary_deleteentry(all, path);
        }
        if (!dictionary_getentrycount(all))
            dictionary_deleteentry(cached, param_sym(parameter_overrides));
    }
    long count = 0;
    atom* atoms = nullptr;
    // A path whose entry is a dictionary or has no atoms isn't an identity; it stays in the cache.
    if (dictionary_getatoms(cached, path, &count, &atoms) || count < 1 ||
        dictionary_entryisdictionary(cached, path))
        return nullptr;
    constexpr long names = 3; // with the order; a value may follow
    // An entry of five atoms, "gain", "gain", 0, 0.5 and 0.7, gives the first three as they are
    // and a nested array with 0.5 and 0.7. An entry of one or two atoms stays that short.
    _atomarray* const found = keep_atoms(std::min(count, names), atoms);
    // Where the file carries the mark, the stored short name is replaced by ps_ and isn't passed
    // on as if it were the box's own setting.
    if (found && count > 1 && dictionary_hasentry(cached, param_sym(inherited_shortname)))
        atom_setsym(found->av + 1, ps_);
    if (found && count > names)
        append_value(found, keep_atoms(count - names, atoms + names));
    // The atoms belong to this entry, so it may go only after both parts have been copied from
    // them.
    dictionary_deleteentry(cached, path);
    return found;
}

_atomarray* param_hub_getcachedvalsforboxpath(param_hub* hub, symbol* path,
                                              _dictionary** overrides) {
    main_thread_only();
    return param_hub_cachedvals(hub, path, overrides, hub->data->owner);
}

// Looks in two places, in this order: the cache, which gives its entry away, and the bogus
// parameters, which are only copied. The caller owns what it gets. Null means that the box starts
// afresh.
_atomarray* param_hub_cachedvals(param_hub* hub, symbol* path, _dictionary** overrides,
                                 _jpatcher* inside) {
    hubdata& d = *hub->data;
    if (!path || path == ps_)
        return nullptr;
    if (d.cached)
        if (_atomarray* const found = take_cached(d.cached, path, overrides))
            return found;
    // Outside of loading and replacing, a new box that happens to get the path of a deleted one
    // must not inherit its state.
    if (!jpatcher_loading_eventcontext() && !is_replaced_in(inside))
        return nullptr;
    const bool inherited =
        d.cached && dictionary_hasentry(d.cached, param_sym(inherited_shortname));
    for (param_object* p : param_hub_parameters(hub)) {
        if (!is_bogus(p) || p->deadpath != path)
            continue;
        // Has the same layout as the result of take_cached, so callers needn't know where it came
        // from: three atoms, and a fourth with the value if one was kept.
        atom all[4];
        atom_setsym(all, p->longname);
        atom_setsym(all + 1, inherited ? ps_ : p->shortname);
        atom_setlong(all + 2, p->order);
        long count = 3;
        if (p->cached) {
            atom_setobj(all + 3, keep_atoms(p->cached->ac, p->cached->av));
            count = 4;
        }
        if (overrides && p->overrides)
            *overrides = dictionary_clone(p->overrides);
        _atomarray* const found = atomarray_new(count, all);
        // The fourth atom holds an array that nobody else owns. The flag makes it go together with
        // the outer one.
        if (found)
            atomarray_flags(found, ATOMARRAY_FLAG_FREECHILDREN);
        return found;
    }
    return nullptr;
}

// Restoring.

kept_atoms one_value(double value) {
    atom a;
    atom_setfloat(&a, value);
    return kept_atoms(keep_atoms(1, &a));
}

// Whether the parameter gets its present or initial value back when a restore doesn't name it.
static bool falls_back(param_hub* hub, const param_object* p) {
    // In this case only the first restore falls back. Once param_hub_endrestore has run, a
    // parameter that isn't named keeps what it has. During the first one, stored numbers, blobs
    // and files outside of such a device fall back, but hidden ones only if they have an initial
    // value.
    if (param_hub_is_in_Rondo(hub)) {
        if (hub->data->restoredonce)
            return false;
        if (is_numeric(p) && p->invisible == VISIBLE_STORED)
            return true;
        if (p->invisible == VISIBLE_HIDDEN)
            return has_initial(p);
        return p->type == PARAMETER_TYPE_BLOB ||
               (p->type == PARAMETER_TYPE_FILE && !object_parameter_is_in_Rondo(p->owner));
    }
    return has_initial(p) || (param_hub_is_in_kdev(hub) && p->invisible != VISIBLE_HIDDEN);
}

static kept_atoms fallback_value(param_object* p) {
    kept_atoms value;
    // An enabled initial value takes precedence, and if it is enabled but absent the result is
    // null: the present value isn't asked for then.
    if (p->initial_enable) {
        if (p->initial)
            value.reset(keep_atoms(p->initial->ac, p->initial->av));
    } else if (const AttributeValue present(p->owner, param_sym(valueof)); present.count > 0) {
        value.reset(keep_atoms(present.count, present.atoms));
    }
    // What is automated is restored as a host sets it.
    if (value && value->ac > 0 && param_object_is_automated(p))
        atom_setfloat(value->av, param_object_real2linear(p, atom_getfloat(value->av)));
    return value;
}

bool param_hub_keep_for_restore(param_hub* hub, symbol* name, kept_atoms value) {
    hubdata& d = *hub->data;
    const std::lock_guard hold(d.restorelock);
    // False tells the caller that no restore is open and that the value was dropped. While one is
    // open, a later value for the same name replaces the earlier one.
    if (!d.restoring)
        return false;
    std::swap((*d.restoring)[name], value); // the caller frees the old one, without the lock
    return true;
}

// Exchanges the table to which hosts add values, and returns the former one.
static std::unique_ptr<kept_values> change_restore(hubdata& d, uint32_t state,
                                                   std::unique_ptr<kept_values> values) {
    // State and table change under one lock, so a host that adds a value on another thread finds
    // either a table that is still open or none. The former table is freed by the caller, after
    // the lock is gone.
    const std::lock_guard hold(d.restorelock);
    d.restore = state;
    d.restoring.swap(values);
    return values;
}

// Opens the table and fills it with fallbacks. Hosts then overwrite these through
// param_hub_keep_for_restore, and param_hub_endrestore hands the result to the parameters.
void param_hub_beginrestore(param_hub* hub) {
    main_thread_only();
    hubdata& d = *hub->data;
    // The messages stop nothing: the earlier table is thrown away with its values and the new
    // restore goes on.
    if (d.restoring)
        cpost("param hub restore -- recursive restore: THIS IS BAD\n");
    if (d.applying)
        cpost("param hub restore -- recursive restore (inrestore): THIS IS BAD\n");
    d.applying = nullptr;
    change_restore(d, RESTORE_OPEN, std::make_unique<kept_values>());
    for (param_object* p : param_hub_parameters(hub)) {
        if (!p->owner)
            continue;
        // Cleared until param_hub_endrestore reaches the parameter, or until the restore is given
        // up; both set it again.
        p->restoreallowed = 0;
        if (falls_back(hub, p))
            if (kept_atoms value = fallback_value(p)) {
                // The value is fetched before the lock is taken, since asking the owner may run
                // other code. That is also why the table is tested again here.
                const std::lock_guard hold(d.restorelock);
                if (d.restoring) // what a host has set meanwhile stays
                    d.restoring->try_emplace(p->longname, std::move(value));
            }
    }
}

// Sets the ramp and the live value without the owner's attribute, then sends the value out. The
// ramp gets the clipped and stepped number, the setter the one that came in.
static void apply_linear(param_hub* hub, param_object* p, double value) {
    param_ramp_put(&p->automation, param_object_clip_and_step(p, value));
    // The setter may run a patch that deletes the parameter or the hub. Its state ends with the
    // inner block, before the output, which follows only if both are still there.
    ObjectWatch alive(p), there(hub);
    {
        const SettingState state(p, SETTING_ORDINARY, true);
        param_object_parameter_liveval_setter(p, value);
    }
    if (alive.x && there.x)
        param_hub_value_output(hub, p);
}

static void apply_file(param_object* p, symbol* path) {
    // Between the beginning and the end of decoding, the owner's file is left alone.
    if (p->filedecoding)
        return;
    const SettingState state(p, SETTING_FILE, true);
    object_attr_setsym(p->owner, param_sym(valueof), path);
}

// Hands one parameter its value. The kind of parameter decides the way: linear number, file path,
// the parameter's own attribute or the owner's value. The order of the tests matters, as a hidden
// file is both hidden and a file.
static void apply(param_hub* hub, param_object* p, kept_values& values) {
    p->restoreallowed = 1;
    const auto found = values.find(p->longname);
    // A patch that runs may begin another restore, which frees the others.
    const kept_atoms value(found == values.end() ? nullptr : found->second.release());
    const bool indevice = p->type == PARAMETER_TYPE_FILE && object_parameter_is_in_Rondo(p->owner);
    // Without a value most parameters are left alone. Outside of zub, a file is set again from the
    // path that the parameter remembers; in kdev, a visible number is sent again with its live
    // value.
    if (!value || value->ac < 1) {
        if (!param_hub_is_in_zub(hub) && p->type == PARAMETER_TYPE_FILE)
            apply_file(p, p->fileref_path);
        else if (param_hub_is_in_kdev(hub) && is_numeric(p) && p->invisible != VISIBLE_HIDDEN)
            apply_linear(hub, p, p->liveval);
        return;
    }
    const long count = value->ac;
    atom* const atoms = value->av;
    // What stands in the table for an automated parameter is linear, so it must not reach the
    // owner as a plain value.
    if (param_object_is_automated(p)) {
        apply_linear(hub, p, atom_getfloat(atoms));
    } else if (p->type == PARAMETER_TYPE_FILE && (indevice || p->invisible == VISIBLE_HIDDEN)) {
        apply_file(p, atom_getsym(atoms));
    } else if (p->invisible == VISIBLE_HIDDEN) {
        const SettingState state(p, SETTING_ORDINARY, true);
        // Goes to the parameter instead of its owner, the same way that param_hub_backtodefault
        // takes for initial values.
        object_attr_setvalueof(p, param_sym(parameter_maxval), count, atoms);
    } else {
        object_attr_setvalueof(p->owner, param_sym(valueof), count, atoms);
    }
}

// Closes the table for hosts and then gives each parameter its value in the hub's order. Needs a
// param_hub_beginrestore before it; without one it only prints a message.
void param_hub_endrestore(param_hub* hub) {
    main_thread_only();
    hubdata& d = *hub->data;
    if (!d.restoring) {
        cpost("param hub restore -- end restore called without begin: THIS IS BAD\n");
        return;
    }
    // From here on param_hub_keep_for_restore returns false, so values that arrive while patches
    // run are no longer added to this restore.
    d.applying = change_restore(d, RESTORE_APPLIES, nullptr);
    d.restoredonce = true;
    // A patch that runs may free parameters, the hub and all.
    std::vector<symbol*> names;
    for (const param_object* p : param_hub_parameters(hub))
        names.push_back(p->longname);
    const bool empty = d.applying->empty();
    kept_values* const values = d.applying.get();
    ObjectWatch alive(hub);
    for (symbol* name : names) {
        void* p = nullptr;
        // Looked up anew each time, since an earlier parameter's patch may have deleted this one.
        // Names stay good where pointers wouldn't.
        if (d.names)
            hashtab_lookup(d.names, name, &p);
        if (!p || !((param_object*)p)->owner)
            continue;
        // With nothing in the table, parameters are only released for later changes; even files
        // aren't set again.
        if (empty)
            ((param_object*)p)->restoreallowed = 1;
        else
            apply(hub, (param_object*)p, *values);
        // The hub is tested first, as d goes with it. A restore that began inside a patch has
        // cleared or changed d.applying, so the pointers differ and this older one stops without
        // touching the newer one's state.
        if (!alive.x || d.applying.get() != values)
            return;
    }
    d.restore = RESTORE_NONE;
    d.applying = nullptr;
    d.savedblob.clear();
}

static void param_hub_endrestorepreset(param_hub* hub) {
    // The device is marked for as long as the values are handed out, so that code which runs
    // meanwhile can tell a preset from an ordinary restore.
    const SettingState state(hub->data->plugdevice, SETTING_PRESET, true);
    param_hub_endrestore(hub);
}

static void param_hub_endrestorepreset_invalid(param_hub* hub) {
    hubdata& d = *hub->data;
    // Without an open restore there is nothing to give up, and one that is already handing out its
    // values isn't disturbed.
    if (!d.restoring)
        return;
    // Drops the table without applying any of it. The parameters keep their values and are only
    // released again.
    change_restore(d, RESTORE_NONE, nullptr);
    d.applying = nullptr;
    d.savedblob.clear();
    for (param_object* p : param_hub_parameters(hub))
        p->restoreallowed = 1;
}

static long param_hub_is_in_endrestorepreset(param_hub* hub) {
    return object_parameter_is_in_endrestorepreset(hub->data->plugdevice);
}

// Values that are stored as atoms.

static _dictionary* param_hub_getblob_dictionary(param_hub* hub) {
    _dictionary* d = nullptr;
    const std::vector<param_object*> all = param_hub_parameters(hub);
    for (param_object* p : all) {
        if (p->bogus != BOGUS_LIVE || !p->owner || !param_object_keeps_value(p))
            continue;
        // Where no value is cached, or caching is switched off, the owner is asked first. The
        // atoms it hands over are freed here, after the parameter has taken them.
        if (!p->value || p->noblobcache) {
            long count = 0;
            atom* atoms = nullptr;
            if (!object_getvalueof_ext(p->owner, &count, &atoms, nullptr) && count > 0)
                param_object_parameter_setblobval(p, count, atoms);
            sysmem_freeptr(atoms);
        }
        // Only the copying happens under the lock; the dictionary is filled after it, so other
        // threads wait no longer than needed.
        p->valuelock.lock();
        _atomarray* copy = p->value ? keep_atoms(p->value->ac, p->value->av) : nullptr;
        p->valuelock.unlock();
        // The dictionary is made for the first value that isn't empty. The exchange hands the copy
        // over and leaves null behind, so the line after this one frees only what wasn't appended.
        if (copy && copy->ac > 0 && (d || (d = dictionary_new())))
            dictionary_appendatomarray(d, p->longname, std::exchange(copy, nullptr));
        free_atoms(copy);
    }
    return d;
}

static kept_atoms kept_value(const param_object* p, long count, const atom* atoms) {
    // Copies the atoms and, for parameters with whole numbers, rounds floats: 2.6 becomes the
    // integer 3. Going through float first drops tiny errors, so 2.9999999999 counts as 3. Symbols
    // and integers stay as they are.
    kept_atoms value(keep_atoms(count, atoms));
    for (long i = 0; value && is_whole(p) && i < value->ac; ++i)
        if (value->av[i].type == ATYPE_FLOAT)
            atom_setlong(value->av + i, (int64_t)round_away((float)value->av[i].value.as_float));
    return value;
}

static void param_hub_setblob_dictionary(param_hub* hub, _dictionary* d) {
    // All values are gathered before the first one is set, because setting one may run a patch
    // that changes the list of parameters or frees the dictionary's readers.
    kept_values values;
    for (const param_object* p : param_hub_parameters(hub)) {
        long count = 0;
        atom* atoms = nullptr;
        if (!param_object_keeps_value(p) || dictionary_getatoms(d, p->longname, &count, &atoms) ||
            count < 1)
            continue;
        if (kept_atoms value = kept_value(p, count, atoms))
            values[p->longname] = std::move(value);
    }
    // During a restore the values wait in the table with the others and reach their owners in
    // param_hub_endrestore.
    if (hub->data->restoring) {
        for (auto& [name, value] : values)
            param_hub_keep_for_restore(hub, name, std::move(value));
        return;
    }
    // Applied at once, each parameter is looked up again by name, and the loop ends when a patch
    // has deleted the hub.
    ObjectWatch alive(hub);
    for (const auto& [name, value] : values) {
        void* p = nullptr;
        hashtab_lookup(hub->data->names, name, &p);
        if (p && ((param_object*)p)->owner)
            object_attr_setvalueof(((param_object*)p)->owner, param_sym(valueof), value->ac,
                                   value->av);
        if (!alive.x)
            return;
    }
}

static long param_hub_getblob(param_hub* hub, char** block, long* length) {
    hubdata& d = *hub->data;
    // The block that went out last is freed with each call, even one that fails, so a host may use
    // it only until it asks again.
    sysmem_freeptr(std::exchange(d.blob, nullptr));
    if (!block || !length)
        return KERR_GENERIC;
    *block = nullptr;
    *length = 0;
    std::string text;
    // While a restore is open the parameters don't have their new values yet. A host that asks now
    // gets back exactly the bytes it has set.
    if (d.restoring && !d.savedblob.empty()) {
        text.assign(d.savedblob.begin(), d.savedblob.end());
    } else if (_dictionary* const values = param_hub_getblob_dictionary(hub)) {
        char** handle = nullptr;
        if (!dictionary_serializeblob(values, &handle) && handle) {
            text = *handle;
            sysmem_freehandle(handle);
        }
        object_free(values);
    }
    // No text counts as failure. The block holds the text without a final zero, so its length is
    // the only sign of its end.
    if (text.empty() || !(d.blob = (char*)sysmem_newptr(text.size())))
        return KERR_GENERIC;
    text.copy(d.blob, text.size());
    *block = d.blob;
    *length = (long)text.size();
    return KERR_NONE;
}

static long param_hub_setblob(param_hub* hub, const char* block, long length) {
    // An empty block is accepted and changes nothing. Text that can't be parsed is dropped quietly
    // too: the result is KERR_NONE on every path.
    if (!block || length <= 0)
        return KERR_NONE;
    // Kept as raw bytes for param_hub_getblob until the restore ends.
    if (hub->data->restoring)
        hub->data->savedblob.assign(block, block + length);
    _dictionary* const values = dictionary_new();
    if (!values)
        return KERR_NONE;
    const std::string text(block, (size_t)length); // the host's block needn't end with a zero
    ObjectWatch alive(hub);
    // Stays set while owners get their values. They may delete the hub, so it is cleared only if
    // the hub is still there; the dictionary is freed in either case.
    hub->data->insetblob = true;
    if (!dictionary_deserializeblob(values, length, text.c_str()))
        param_hub_setblob_dictionary(hub, values);
    object_free(values);
    if (alive.x)
        hub->data->insetblob = false;
    return KERR_NONE;
}

// Sends the blob through a whole restore: it is written, read back into the open table and applied
// at the end.
static void param_hub_blobtest(param_hub* hub) {
    char* block = nullptr;
    long length = 0;
    param_hub_beginrestore(hub);
    if (!param_hub_getblob(hub, &block, &length)) {
        // The block belongs to the hub, so a copy is handed back rather than the hub's own memory.
        const std::string copy(block, (size_t)length);
        param_hub_setblob(hub, copy.data(), length);
    }
    param_hub_endrestore(hub);
}

// Files that parameters name.

static bool is_filereference(const param_object* p) {
    return p->type == PARAMETER_TYPE_FILE &&
           (p->invisible == VISIBLE_HIDDEN || object_parameter_is_in_Rondo(p->owner));
}

static void param_hub_getfilerefcount(param_hub* hub, long* count) {
    // Gathers first if need be, as the count comes from the current record. A negative count is
    // reported as 0.
    param_hub_gatherfirst(hub);
    *count = hub->data->current ? std::max(hub->data->current->filecount, 0L) : 0;
}

static void param_hub_getfilerefname(param_hub* hub, long index, const char** name) {
    const param_record* const r = hub->data->current;
    *name = r && index >= 0 && index < (long)r->files.size() ? r->files[index]->longname->name : "";
}

static param_object* file_named(param_hub* hub, const char* name) {
    // Looks through the current record only and skips parameters without an owner, so callers may
    // use the owner of what they get. Names are compared as text, since hosts pass plain strings.
    if (hub->data->current && name)
        for (param_object* p : hub->data->current->files)
            if (p->owner && !strcmp(p->longname->name, name))
                return p;
    return nullptr;
}

static void set_file(param_hub* hub, const char* name, symbol* path, symbol* displaypath,
                     symbol* displayname) {
    param_object* const p = file_named(hub, name);
    if (!p)
        return;
    // The paths are remembered at once, even during a restore, because
    // param_object_fileref_changed, append_files and apply read them from the parameter.
    p->fileref_path = path;
    p->fileref_displaypath = displaypath;
    p->fileref_displayname = displayname;
    // The owner gets the file only at the end of the restore, in its turn among the other
    // parameters.
    if (hub->data->restoring) {
        atom a;
        atom_setsym(&a, path);
        param_hub_keep_for_restore(hub, p->longname, kept_atoms(keep_atoms(1, &a)));
        return;
    }
    const SettingState state(p, SETTING_FILE, true);
    object_attr_setsym(p->owner, param_sym(valueof), path);
}

static void param_hub_openfileref(param_hub* hub, const char* name, const char* displayname,
                                  const char* displaypath, const char* path) {
    set_file(hub, name, gensym(path), gensym(displaypath), gensym(displayname));
}

static void param_hub_clearfileref(param_hub* hub, const char* name) {
    set_file(hub, name, ps_, ps_, ps_);
}

static void param_hub_filerefprogress(param_hub* hub, const char* name, long value) {
    if (param_object* const p = file_named(hub, name))
        object_attr_setlong(p->owner, "filerefprogress"_sym, value);
}

static void param_hub_filerefdecodemode(param_hub* hub, const char* name, long* value) {
    // Without such a file the caller's number stays as it was.
    if (param_object* const p = file_named(hub, name))
        *value = object_attr_getlong(p->owner, "decodemode"_sym);
}

static void param_hub_filerefdecode_begin(param_hub* hub, const char* name) {
    // Until the matching end, a restore leaves this parameter's file alone; see apply_file.
    if (param_object* const p = file_named(hub, name))
        p->filedecoding = 1;
}

static void param_hub_filerefdecode_end(param_hub* hub, const char* name) {
    if (param_object* const p = file_named(hub, name))
        p->filedecoding = 0;
}

void param_object_fileref_changed(param_object* p) {
    const param_hub* const hub = param_object_get_hub(p);
    const param_record* const r = hub ? hub->data->current : nullptr;
    // The device is told only of files that the current record lists, as these are the names that
    // param_hub_getfilerefname gives out.
    if (r && hub->data->plugdevice && std::count(r->files.begin(), r->files.end(), p)) {
        atom names[2];
        atom_setsym(names, p->longname);
        atom_setsym(names + 1, p->fileref_path);
        object_method_typed(hub->data->plugdevice, "fileref_changed"_sym, 2, names, nullptr);
    }
}

// All values in one dictionary. Two names in it are taken: a number of such a parameter stands
// among the blobs.

static bool is_taken(const symbol* name) {
    return name == param_sym(blob) || name == param_sym(fileref);
}

static void append_files(param_hub* hub, _dictionary* d) {
    _dictionary* files = nullptr;
    // The dictionary is made with the first file found, so d gets no empty entry.
    for (const param_object* p : param_hub_parameters(hub))
        if (p->owner && is_filereference(p) && (files || (files = dictionary_new())))
            dictionary_appendsym(files, p->longname, p->fileref_path);
    if (files)
        dictionary_appenddictionary(d, param_sym(fileref), files);
}

static long param_hub_saveparamstodictionary(param_hub* hub, _dictionary* d) {
    if (!d)
        return KERR_GENERIC;
    // Brings the record up to date first, since the numbers below come from its indexed
    // parameters.
    param_hub_gatherandswap(hub);
    _dictionary* blob = param_hub_getblob_dictionary(hub);
    if (hub->data->current)
        for (const param_object* p : hub->data->current->indexed) {
            // Under a taken name the number would collide with a whole dictionary in d. It goes
            // among the blobs instead, which are created for it if there are none. value_in looks
            // for it in the same place.
            if (p && is_taken(p->longname) && !blob)
                blob = dictionary_new();
            if (p)
                dictionary_appendfloat(is_taken(p->longname) ? blob : d, p->longname,
                                       p->automation.value);
        }
    if (blob)
        dictionary_appenddictionary(d, param_sym(blob), blob);
    append_files(hub, d);
    return KERR_NONE;
}

namespace {
// Only points to dictionaries; whoever has passed them in goes on owning them, and they must
// outlive it.
struct SavedValues {
    _dictionary* all = nullptr;
    // Numbers lie on the linear scale as it was then. Here are the real ones that differ from that;
    // null: none are known.
    _dictionary* real = nullptr;
};
} // namespace

// Both may have got other settings since: what a parameter is now counts, not what it was.
static bool is_linear(const param_object* p) {
    return is_numeric(p) && p->invisible == VISIBLE_AUTOMATED;
}

static kept_atoms linear_value(const param_object* p, double linear) {
    return one_value(param_object_clip_and_step(p, linear));
}

// As a restore gives it to the parameter; null when that leaves it alone.
static kept_atoms value_in(const SavedValues& saved, const param_object* p) {
    // Tries files, then blobs, then numbers, and converts what it finds to what the parameter is
    // now. Automated numbers come back linear, all others real.
    symbol* const name = p->longname;
    if (symbol* path = nullptr;
        p->type == PARAMETER_TYPE_FILE &&
        !dictionary_getsym(dictionary_in(saved.all, param_sym(fileref)), name, &path)) {
        atom a;
        atom_setsym(&a, path);
        return kept_atoms(keep_atoms(1, &a));
    }
    if (!is_linear(p) && !param_object_keeps_value(p))
        return nullptr;
    _dictionary* const blobs = dictionary_in(saved.all, param_sym(blob));
    long count = 0;
    atom* atoms = nullptr;
    // Under a taken name only an array is a blob; a single number there is the linear value that
    // was moved among them, and is read further down.
    if (blobs && (!is_taken(name) || dictionary_entryisatomarray(blobs, name)) &&
        !dictionary_getatoms(blobs, name, &count, &atoms) && count > 0) {
        if (!is_linear(p))
            return kept_value(p, count, atoms);
        // The parameter kept atoms when this was saved and is automated now. One number can be
        // converted; a list or a symbol can't, so the parameter counts as not saved.
        const bool number = count == 1 && (atoms->type == ATYPE_FLOAT || atoms->type == ATYPE_LONG);
        return number ? linear_value(p, param_object_real2linear(p, atom_getfloat(atoms)))
                      : nullptr;
    }
    double linear = 0;
    if (dictionary_getfloat(is_taken(name) && blobs ? blobs : saved.all, name, &linear))
        return nullptr;
    const double now = param_object_linear2owner(p, linear);
    // Where real values were saved, one that is absent equals its linear number, because
    // param_hub_appendrealvalues leaves those out. Where none were saved, the present curve is all
    // there is to go by.
    double real = saved.real ? linear : now;
    if (saved.real)
        dictionary_getfloat(saved.real, name, &real);
    // Say 0.5 was saved with the real value 50, on an even range from 0 to 100. If the range now
    // goes to 200, now is 100, which differs from 50, so 50 is converted to 0.25. If nothing has
    // changed, 0.5 passes as it is, without a rounding error from going there and back.
    if (is_linear(p))
        return linear_value(p, real == now ? linear : param_object_real2linear(p, real));
    // It was automated once but isn't now, so it gets the real number, rounded if it is whole.
    atom a;
    atom_setfloat(&a, real);
    return kept_value(p, 1, &a);
}

// What the first don't know may stand in the others.
static void restore_values(param_hub* hub, const SavedValues& saved, const SavedValues& others) {
    param_hub_beginrestore(hub);
    for (const param_object* p : param_hub_parameters(hub)) {
        // An automated parameter without an index isn't among the indexed ones, so nothing is read
        // for it; it keeps the fallback from the beginning of the restore, if it has one.
        if (is_linear(p) && p->index < 0)
            continue;
        kept_atoms value = value_in(saved, p);
        if (!value && others.all)
            value = value_in(others, p);
        // Replaces the fallback under that name. What neither source knows keeps it.
        if (value)
            param_hub_keep_for_restore(hub, p->longname, std::move(value));
    }
    param_hub_endrestore(hub);
}

static long param_hub_restoreparamsfromdictionary(param_hub* hub, _dictionary* d) {
    if (!d)
        return KERR_GENERIC;
    // There are no real values here, so the numbers are read through the curves that the
    // parameters have now.
    restore_values(hub, {d}, {});
    return KERR_NONE;
}

// The text belongs to the caller from then on.
static long to_json(param_hub* hub, long (*save)(param_hub*, _dictionary*), char*** text) {
    // The caller must pass a pointer that is null, as the text is put there. One that is already
    // filled is refused rather than overwritten.
    if (!text || *text)
        return KERR_GENERIC;
    _dictionary* const d = dictionary_new();
    const long result = d && !save(hub, d) ? dictionary_serializeblob(d, text) : (long)KERR_GENERIC;
    object_free(d);
    return result ? KERR_GENERIC : KERR_NONE;
}

static long from_json(param_hub* hub, long (*restore)(param_hub*, _dictionary*), const char* text) {
    jsonreader* const reader = text ? jsonreader_new() : nullptr;
    if (!reader)
        return KERR_GENERIC;
    atom value = {};
    long result = KERR_GENERIC;
    // The parsed object belongs to this function and is freed after use, even if it is no
    // dictionary. So restore must copy what it wants to keep.
    if (!jsonreader_parse(reader, text, &value) && value.type == ATYPE_OBJ && value.value.as_obj) {
        if (atomisdictionary(&value))
            result = restore(hub, (_dictionary*)value.value.as_obj);
        object_free(value.value.as_obj);
    }
    object_free(reader);
    return result;
}

static long param_hub_saveparamstojson(param_hub* hub, char*** text) {
    return to_json(hub, param_hub_saveparamstodictionary, text);
}

static long param_hub_restoreparamsfromjson(param_hub* hub, const char* text) {
    return from_json(hub, param_hub_restoreparamsfromdictionary, text);
}

static long param_hub_getvaluedictionary(param_hub* hub, _dictionary* d) {
    _dictionary* const values = d ? dictionary_new() : nullptr;
    if (!values)
        return KERR_GENERIC;
    // After a successful append the values belong to d. In all other cases they are freed below.
    if (!param_hub_saveparamstodictionary(hub, values) &&
        !dictionary_appenddictionary(d, "parameter_values"_sym, values))
        return KERR_NONE;
    object_free(values);
    return KERR_GENERIC;
}

// For snapshots, which outlive the curves of their parameters.
static long param_hub_appendrealvalues(param_hub* hub, _dictionary* d) {
    _dictionary* const real = d ? dictionary_new() : nullptr;
    if (!real)
        return KERR_GENERIC;
    // Only numbers that differ from their linear ones are listed. One that is absent reads as
    // equal, which value_in depends on.
    if (hub->data->current)
        for (const param_object* p : hub->data->current->indexed)
            if (const double linear = p ? (double)p->automation.value : 0;
                p && param_object_linear2owner(p, linear) != linear)
                dictionary_appendfloat(real, p->longname, param_object_linear2owner(p, linear));
    // Appended even when empty: an empty dictionary says that all real values equal the linear
    // ones, while an absent one says that nothing is known of them.
    if (!dictionary_appenddictionary(d, "real_values"_sym, real))
        return KERR_NONE;
    object_free(real);
    return KERR_GENERIC;
}

static bool keep_entry(_dictionary* now, _dictionary* before, symbol* name) {
    // What the new state already has is left alone; only gaps are filled from the old one.
    const bool keeps =
        before && dictionary_hasentry(before, name) && !dictionary_hasentry(now, name);
    if (keeps)
        append_copy(now, before, name);
    return keeps;
}

// A snapshot takes the place of another one: what that had of parameters that are still to come, as
// the file of their patcher is missing. 0: nothing.
static long param_hub_keepwaiting(param_hub* hub, _dictionary* now, _dictionary* before) {
    bool keeps = false;
    for (const _dictionary_entry* each : unclaimed(hub->data->cached)) {
        // The cache is keyed by box path but the values by long name, which is the first atom of
        // the entry. If that can't be read, the name stays ps_ and the entry is skipped.
        symbol* name = ps_;
        long count = 0;
        atom* identity = nullptr;
        if (!dictionary_getatoms(hub->data->cached, each->key, &count, &identity) && count > 0)
            name = atom_getsym(identity);
        for (symbol* const key : {"parameter_values"_sym, "real_values"_sym}) {
            _dictionary *const values = dictionary_in(now, key), *const old =
                                                                     dictionary_in(before, key);
            if (!values || !old || name == ps_)
                continue;
            // At this level a taken name stands for a whole dictionary and not for a parameter's
            // value.
            if (!is_taken(name))
                keeps |= keep_entry(values, old, name);
            for (symbol* const kind : {param_sym(blob), param_sym(fileref)})
                if (_dictionary* const others = dictionary_in(old, kind);
                    others && dictionary_hasentry(others, name)) {
                    // The new state may have no blobs or files of its own. Then the dictionary is
                    // made here, so that the old entry has a place to go.
                    if (!dictionary_in(values, kind))
                        add_record(values, kind, new_record());
                    if (_dictionary* const all = dictionary_in(values, kind))
                        keeps |= keep_entry(all, others, name);
                }
        }
    }
    return keeps;
}

static SavedValues saved_values(_dictionary* d) {
    return {dictionary_in(d, "parameter_values"_sym), dictionary_in(d, "real_values"_sym)};
}

static long param_hub_takesvalue(param_hub* hub, _dictionary* d, symbol* name) {
    const SavedValues saved = saved_values(d);
    void* p = nullptr;
    // Answers whether a restore from d would give this parameter a value. A name that the hub
    // doesn't know gives 0.
    if (saved.all && hub->data->names)
        hashtab_lookup(hub->data->names, name, &p);
    return p && value_in(saved, (param_object*)p);
}

static bool is_same(const atom& a, const atom& b) {
    const auto is_number = [](const atom& x) {
        return x.type == ATYPE_FLOAT || x.type == ATYPE_LONG;
    };
    // Unless both are numbers, the atoms must be equal, except that any two objects count as the
    // same. An integer and a float may match: 3 equals 3.0.
    if (!is_number(a) || !is_number(b))
        return a.type == ATYPE_OBJ ? b.type == ATYPE_OBJ // nobody compares what is in there
                                   : atom_equal(&a, &b) != 0;
    constexpr double digits = 1e-6; // that all owners keep
    const double x = atom_getfloat(&a), y = atom_getfloat(&b);
    // The tolerance grows with the size of the numbers. 440 and 440.0002 are the same, as 0.0002
    // is below about 0.00044; 0 and 0.000000001 are not. The first test is needed for equal
    // infinities, whose difference isn't a number.
    return x == y || std::abs(x - y) <= digits * std::max(std::abs(x), std::abs(y));
}

// What the state of missing parts says of a parameter that has come back; it is told once. Null:
// nothing.
kept_atoms param_hub_takewaiting(param_object* p, _dictionary* d) {
    const SavedValues saved = saved_values(d);
    kept_atoms value = saved.all ? value_in(saved, p) : nullptr;
    // value_in gives automated numbers on the linear scale, but the caller wants the one that the
    // owner uses.
    if (value && is_linear(p))
        atom_setfloat(value->av, param_object_linear2owner(p, atom_getfloat(value->av)));
    // Removed wherever it may stand, so that a later call doesn't find it again. A taken name is
    // left in place, since at the top level that would remove all blobs or all files.
    if (value)
        for (_dictionary* const each :
             {saved.all, saved.real, dictionary_in(saved.all, param_sym(blob)),
              dictionary_in(saved.all, param_sym(fileref))})
            if (each && !is_taken(p->longname))
                forget_entries(each, {p->longname});
    return value;
}

// Gathers nothing: a host goes on with the numbers that the parameters have.
static long param_hub_hasvalues(param_hub* hub, _dictionary* d) {
    // Holds the present blobs and files in the form of a saved state, so that value_in can read
    // both sides alike. It is freed on return.
    const Owned<_dictionary> present(dictionary_new());
    if (!present)
        return 0;
    if (_dictionary* const blob = param_hub_getblob_dictionary(hub))
        dictionary_appenddictionary(present.get(), param_sym(blob), blob);
    append_files(hub, present.get());
    const SavedValues now{present.get()}, saved = saved_values(d);
    const auto present_value = [&](const param_object* p) {
        // Automated numbers come straight from the parameter, which is why they needn't be in the
        // dictionary.
        return is_linear(p) ? linear_value(p, p->automation.value) : value_in(now, p);
    };
    const std::vector<param_object*>& all = param_hub_parameters(hub);
    // True if each live parameter has the value that a restore from d would give it. Parameters
    // that are dead or have no value don't count; one with a value that d doesn't know makes the
    // result 0. Lists of different length differ.
    return std::all_of(all.begin(), all.end(), [&](const param_object* p) {
        const kept_atoms is = p->owner && p->bogus == BOGUS_LIVE ? present_value(p) : nullptr,
                         was = saved.all ? value_in(saved, p) : nullptr;
        return !is ||
               (was && std::equal(is->av, is->av + is->ac, was->av, was->av + was->ac, is_same));
    });
}

static long param_hub_setvaluedictionary(param_hub* hub, _dictionary* d) {
    const SavedValues saved = saved_values(d);
    if (!saved.all)
        return KERR_GENERIC;
    // Indexes must be current, because restore_values passes over automated parameters that have
    // none.
    if (!hub->data->current || hub->data->current->count < 0 || param_hub_hasbogusparameters(hub) ||
        param_hub_hasnewparameters(hub))
        param_hub_gatherandswap(hub);
    restore_values(hub, saved, saved_values(dictionary_in(d, "others"_sym)));
    return KERR_NONE;
}

// Remotes.

static long param_hub_saveremotestodictionary(param_hub* hub, _dictionary* d) {
    if (!d)
        return KERR_GENERIC;
    if (hub->data->current)
        for (void* remote : hub->data->current->remotes)
            if (symbol* const path = remote ? object_parameter_boxpath(remote) : ps_; path != ps_)
                dictionary_appendlong(d, path, object_attr_getlong(remote, "lastindex"_sym));
    return KERR_NONE;
}

static long param_hub_restoreremotesfromdictionary(param_hub* hub, _dictionary* d) {
    hubdata& data = *hub->data;
    if (!d || !data.owner)
        return KERR_GENERIC;
    void* table = nullptr;
    object_obex_lookup(data.owner, param_sym(_remote_hash), &table);
    // Every remote in the table first loses its index, so that those which d doesn't name don't
    // keep an old one.
    if (table)
        hashtab_methodall((_hashtab*)table, "index"_sym, -1);
    for (symbol* const key : keys_of(d)) {
        // An entry that isn't a number leaves -1, the same as no index.
        long index = -1;
        dictionary_getlong(d, key, &index);
        if (void* const remote = jpatcher_resolveobj_boxpath(data.owner, key))
            object_method(remote, "index"_sym, index);
    }
    // Closes gaps and settles duplicates: remotes whose last indexes are 2, 5 and 5 get 0, 1 and
    // 2. The sort is stable, so the two with 5 keep their order. Null pointers go first, as the
    // comparison asks each remote for its attribute.
    if (data.current && !data.current->remotes.empty()) {
        auto& remotes = data.current->remotes;
        std::erase(remotes, nullptr);
        std::stable_sort(remotes.begin(), remotes.end(), [](void* a, void* b) {
            return object_attr_getlong(a, "lastindex"_sym) <
                   object_attr_getlong(b, "lastindex"_sym);
        });
        for (size_t i = 0; i < remotes.size(); ++i)
            object_method(remotes[i], "index"_sym, (long)i);
    }
    return KERR_NONE;
}

static long param_hub_saveremotestojson(param_hub* hub, char*** text) {
    return to_json(hub, param_hub_saveremotestodictionary, text);
}

static long param_hub_restoreremotesfromjson(param_hub* hub, const char* text) {
    return from_json(hub, param_hub_restoreremotesfromdictionary, text);
}

// Beginnings.

static void param_hub_backtodefault(param_hub* hub) {
    // Setting a value may run a patch that deletes parameters or the hub. So the names are
    // collected first, and each turn tests the hub and looks the parameter up again.
    ObjectWatch alive(hub);
    std::vector<symbol*> names;
    for (const param_object* p : param_hub_parameters(hub))
        names.push_back(p->longname);
    for (symbol* name : names) {
        void* found = nullptr;
        if (!alive.x || !hub->data->names)
            return;
        hashtab_lookup(hub->data->names, name, &found);
        auto* const p = (param_object*)found;
        if (!p || !p->owner || !has_initial(p))
            continue;
        // A copy, since the parameter's own array may change or vanish while it is being set.
        const kept_atoms initial(keep_atoms(p->initial->ac, p->initial->av));
        object_attr_setvalueof(p, param_sym(parameter_maxval), initial->ac, initial->av);
    }
}

static void param_hub_quicksetup(param_hub* hub) {
    ObjectWatch alive(hub);
    param_hub_parameters(hub); // those that came last take their places
    if (param_record* const r = hub->data->current) {
        // The region covers only the sorting. It ends before the restore, in which patches run.
        const SchedulerRegion region(hub->data->owner);
        std::stable_sort(r->parameters.begin(), r->parameters.end(), param_hub_param_sort_byorder);
    }
    // An empty restore: nobody adds values in between, so the parameters get only their fallbacks.
    // The hub may be gone afterwards, hence the test.
    param_hub_beginrestore(hub);
    param_hub_endrestore(hub);
    if (alive.x)
        param_hub_gatherandswap(hub);
}

void param_hub_addsavingmethods(zubclass* c) {
    main_thread_only();
    // Other code reaches these functions by name. The casts drop the types of the arguments, so
    // nothing checks at compile time that a caller passes what the function expects; a changed
    // signature needs all senders of that message changed with it.
    class_addmessages(
        c, {
               {"appendtodictionary", (method)param_hub_appendtodictionary},
               {"restorefromdictionary", (method)param_hub_restorefromdictionary},
               {"appendkept", (method)param_hub_appendkept},
               {"appendwaiting", (method)param_hub_appendwaiting},
               {"takekept", (method)param_hub_takekept},
               {"appendmappings", (method)param_hub_appendmappings},
               {"takemappings", (method)param_hub_takemappings},
               {"getcachedvalsforboxpath", (method)param_hub_getcachedvalsforboxpath},
               {"saveparamstodictionary", (method)param_hub_saveparamstodictionary},
               {"saveparamstojson", (method)param_hub_saveparamstojson},
               {"restoreparamsfromdictionary", (method)param_hub_restoreparamsfromdictionary},
               {"restoreparamsfromjson", (method)param_hub_restoreparamsfromjson},
               {"saveremotestodictionary", (method)param_hub_saveremotestodictionary},
               {"saveremotestojson", (method)param_hub_saveremotestojson},
               {"restoreremotesfromdictionary", (method)param_hub_restoreremotesfromdictionary},
               {"restoreremotesfromjson", (method)param_hub_restoreremotesfromjson},
               {"getvaluedictionary", (method)param_hub_getvaluedictionary},
               {"setvaluedictionary", (method)param_hub_setvaluedictionary},
               {"appendrealvalues", (method)param_hub_appendrealvalues},
               {"keepwaiting", (method)param_hub_keepwaiting},
               {"takesvalue", (method)param_hub_takesvalue},
               {"hasvalues", (method)param_hub_hasvalues},
               {"beginrestore", (method)param_hub_beginrestore},
               {"endrestore", (method)param_hub_endrestore},
               {"endrestorepreset", (method)param_hub_endrestorepreset},
               {"endrestorepreset_invalid", (method)param_hub_endrestorepreset_invalid},
               {"is_in_endrestorepreset", (method)param_hub_is_in_endrestorepreset},
               {"getblob", (method)param_hub_getblob},
               {"setblob", (method)param_hub_setblob},
               {"blobtest", (method)param_hub_blobtest},
               {"getfilerefcount", (method)param_hub_getfilerefcount},
               {"getfilerefname", (method)param_hub_getfilerefname},
               {"openfileref", (method)param_hub_openfileref},
               {"clearfileref", (method)param_hub_clearfileref},
               {"filerefprogress", (method)param_hub_filerefprogress},
               {"filerefdecodemode", (method)param_hub_filerefdecodemode},
               {"filerefdecode_begin", (method)param_hub_filerefdecode_begin},
               {"filerefdecode_end", (method)param_hub_filerefdecode_end},
               {"backtodefault", (method)param_hub_backtodefault},
               {"quicksetup", (method)param_hub_quicksetup},
           });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
