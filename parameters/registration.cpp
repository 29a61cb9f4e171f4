// How a parameter gets its place, and who takes it over. Its name: see uniquenames.h.
#include "kernel/attributes/attributevalue.h"
#include "kernel/attributes/registry.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/obex.h"
#include "kernel/object/object_attr.h"
#include "kernel/object/patcheraround.h"
#include "kernel/upcalls.h"
#include "parameters/classes.h"
#include "parameters/hub.h"
#include "parameters/mapping.h"
#include "parameters/mapping/banks.h"
#include "parameters/mapping/undoableedits.h"
#include "parameters/parameters.h"
#include "parameters/uniquenames.h"
#include "parameters/valueof.h"
#include "patcher/boxes/passage.h"
#include "patcher/editing/controller.h"
#include "patcher/plugdevice.h"
#include "patcher/snapshots/snapshotlist.h"
#include "system/schedulerregion.h"
#include "zub/atom.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>
#include <string>

symbol* param_object_patcher_to_hashtab_name(void* patcher) {
    if (!patcher)
        return ps_;
    char name[256];
    snprintf(name, sizeof(name), "__parameter_%p", patcher);
    return gensym(name);
}

static _jpatcher* patcher_of(const param_object* p) {
    return (_jpatcher*)patcher_around(p->owner);
}

_jpatcher* param_object_toplevelpatcher(param_object* p) {
    return jpatcher_get_hubholder(patcher_of(p));
}

// Within a patcher that was loaded from a file of its own, parameters keep what the file says.
static bool is_in_file(_jpatcher* patcher, const _jpatcher* holder) {
    for (_jpatcher* x = patcher; x && x != holder; x = jpatcher_getparentpatcher(x))
        if (symbol* const path = object_attr_getsym(x, common_sym(filepath)); path && path != ps_)
            return true;
    return false;
}

long param_object_determine_readonly(param_object* p) {
    return is_in_file(patcher_of(p), param_object_toplevelpatcher(p));
}

// What the parameters of one patcher have in common.
namespace {
struct place {
    _jpatcher* holder; // null: there is no place for them
    param_hub* hub;
    bool infile;
};
} // namespace

static _jpatcher* s_loading; // the patcher whose parameters load just now; or null
static place s_place;        // of these, once one has looked it up

LoadingParameters::LoadingParameters(_jpatcher* patcher) : outer(s_loading) {
    s_loading = patcher;
    s_place = {};
}

LoadingParameters::~LoadingParameters() {
    s_loading = outer;
    s_place = {};
}

void param_object_forgetplace() {
    s_place = {};
}

static place place_of(const param_object* p) {
    // Until it has a hub, it is attached to the patcher that its owner lies in.
    _jpatcher* const patcher = p->hub || !p->patcher ? patcher_of(p) : p->patcher;
    if (patcher && patcher == s_loading && s_place.hub)
        return s_place;
    place found = {jpatcher_get_hubholder(patcher), nullptr, false};
    if (found.holder) {
        found.hub = (param_hub*)parameter_get_hub_for_patcher(found.holder, 1);
        found.infile = is_in_file(patcher, found.holder);
    }
    if (patcher == s_loading)
        s_place = found;
    return found;
}

void param_object_get_automation_state(param_object* p) {
    void* const device = p->index >= 0 ? param_object_get_plugdevice(p) : nullptr;
    if (!device)
        return;
    atom index, state = {};
    atom_setlong(&index, p->index);
    object_method_typed(device, param_sym(getparameterstate), 1, &index, &state);
    p->automation_state = state.type == ATYPE_LONG ? (int32_t)atom_getlong(&state) : 0;
}

void param_object_forget(param_object* p) {
    if (p->hub && p->registeredas) {
        void* holder = nullptr;
        _hashtab* const names = p->hub->data->names;
        if (names && !hashtab_lookup(names, p->registeredas, &holder) && holder == p)
            hashtab_chuckkey(names, p->registeredas);
    }
    p->registeredas = nullptr;
    p->registryname = ps_;
    p->registered = 0;
}

static void replace_array(_atomarray*& to, const _atomarray* from) {
    free_atoms(to);
    if (from)
        to = keep_atoms(from->ac, from->av);
}

void param_object_copy(const param_object* from, param_object* to) {
    to->longname = from->longname;
    to->shortname = from->shortname;
    to->order = from->order;
    to->index = from->index;
    to->automation_state = from->automation_state;
    to->dirty = from->dirty;
    to->assignment_midi = from->assignment_midi;
    to->assignment_key = from->assignment_key;
    to->assignment_macro = from->assignment_macro;
    to->learning_mode = from->learning_mode;
    to->mapping_index = from->mapping_index;
    to->fileref_path = from->fileref_path;
    to->fileref_displaypath = from->fileref_displaypath;
    to->fileref_displayname = from->fileref_displayname;
    to->readonly = from->readonly;
    to->type = from->type;
    to->type_enable = from->type_enable;
    to->mmin = from->mmin;
    to->mmax = from->mmax;
    param_object_setenum(to, from->enumcount, from->enumeration);
    param_object_seticons(to, from->iconcount, from->icons);
    to->lmin = from->lmin;
    to->lmax = from->lmax;
    to->modmode = from->modmode;
    to->modmin = from->modmin;
    to->modmax = from->modmax;
    to->initial_enable = from->initial_enable;
    replace_array(to->initial, from->initial);
    to->unitstyle = from->unitstyle;
    to->exponent = from->exponent;
    to->steps = from->steps;
    to->speedlim = from->speedlim;
    to->defer = from->defer;
    to->units = from->units;
    to->info = from->info;
    to->annotation_name = from->annotation_name;
    to->invisible = from->invisible;
    if (from->value)
        replace_array(to->value, from->value);
    if (from->overrides) {
        object_free(to->overrides);
        to->overrides = dictionary_clone(from->overrides);
    }
    to->gesture = 1;
    to->registered = 1;
}

// Registration.

static const reg_object* followers_of(const param_object* p) {
    return (const reg_object*)obex_record(obex_of(p))->registry_entry;
}

// Mostly the owner is the only one.
static void tell_followers(param_object* p, symbol* message, void* data) {
    const reg_object* const followers = followers_of(p);
    if (!p->owner || __atomic_load_n(&followers->client_count, __ATOMIC_RELAXED) != 1)
        registry_tell(p, message, data);
    else if (const method notify = object_obex_notify_get(p->owner))
        notify(p->owner, followers->name, message, p, data);
}

// Undo or redo makes the box: its record holds all settings, as they were then.
static bool comes_back(_jpatcher* patcher) {
    for (_jpatcher* x = patcher; x; x = jpatcher_getparentpatcher(x))
        if (const auto* const controller = (jpatchercontroller*)jpatcher_get_controller(x);
            controller && is_replaying(controller))
            return true;
    return false;
}

namespace {
// What the hub remembers of a box in this place. For one that comes back only the value: the rest
// stands in its record, unless it lies in a file of its own.
struct remembered {
    symbol* longname = nullptr;
    symbol* shortname = nullptr;
    long order = -1;
    _atomarray* value = nullptr;
    _dictionary* settings = nullptr;
    bool known = false;

    remembered(param_hub* hub, param_object* p, bool infile) {
        if (!param_hub_expectsparameters(hub))
            return;
        _atomarray* const all =
            param_hub_cachedvals(hub, param_object_get_boxpath(p), &settings, patcher_of(p));
        if (!all)
            return;
        known = true;
        long count = all->ac;
        if (count > 0 && atomisdictionary(all->av + count - 1))
            --count;
        if (count > 0)
            longname = atom_getsym(all->av);
        if (count > 1)
            shortname = atom_getsym(all->av + 1);
        if (count > 2)
            order = atom_getlong(all->av + 2);
        if (count > 3 && atomisatomarray(all->av + 3)) {
            const auto* const atoms = (_atomarray*)all->av[3].value.as_obj;
            value = keep_atoms(atoms->ac, atoms->av);
        }
        object_free(all);
        if (infile || !comes_back(patcher_of(p)))
            return;
        longname = shortname = nullptr;
        order = -1;
        object_free(std::exchange(settings, nullptr));
    }
    ~remembered() {
        free_atoms(value);
        object_free(settings);
    }
    remembered(const remembered&) = delete;
};
} // namespace

// It lies in a part whose file was missing when the document was opened: its value as that was
// saved last. Null: the document knows none.
static kept_atoms waiting_value(param_object* p, _jpatcher* holder) {
    const _snapshotlist* const list =
        jpatcher_in_toplevel_load(holder) ? nullptr : jpatcher_get_snapshotlist(holder);
    _dictionary* const waiting =
        list ? dictionary_in(list->data->waiting.get(), "valuedictionary"_sym) : nullptr;
    return waiting ? param_hub_takewaiting(p, waiting) : nullptr;
}

static void move_to(param_object* p, _jpatcher* holder) {
    if (p->patcher)
        object_detach_byptr(p, p->patcher);
    p->patcher = object_attach_byptr_register(p, holder, "nobox"_sym) ? nullptr : holder;
}

static void give_value(param_object* p, const _atomarray* value) {
    const kept_atoms kept(keep_atoms(value->ac, value->av)); // a patch may change the original
    const SettingState state(p, SETTING_ORDINARY, true);
    if (kept)
        object_attr_setvalueof(p, param_sym(parameter_maxval), kept->ac, kept->av);
    param_object_forgetplace(); // the patch may have changed it
}

// A control that is made anew has played what it shows: whatever that started goes on.
static bool goes_on(const param_object* p) {
    return Passage::road() >= Road::reread && object_parameter_getbox(p->owner) == p->owner &&
           !passage_isnew((const _jbox*)p->owner) && zgetfn(p->owner, "set"_sym);
}

// The box says what the parameter is for. A new one without these texts gets those of its
// predecessor.
static void share_texts(param_object* p) {
    const struct {
        symbol* attribute;
        symbol*& text;
    } all[] = {{common_sym(annotation), p->info}, {"annotation_name"_sym, p->annotation_name}};
    for (const auto& [attribute, text] : all) {
        symbol* const own = object_attr_getsym(p->owner, attribute);
        if (own && own != ps_)
            text = own;
        else if (text && text != ps_)
            object_attr_setsym(p->owner, attribute, text);
    }
}

// Those that the patcher around a file of its own keeps. The type decides what the others can be,
// and the present value is no initial one.
static void take_settings(param_object* p, _dictionary* settings, const ObjectWatch& alive) {
    const auto take = [&](symbol* name) {
        if (alive.x && dictionary_hasentry(settings, name))
            dictionary_getattribute(settings, name, name, p);
    };
    take(param_sym(parameter_type));
    for (symbol* const key : keys_of(settings))
        if (key != param_sym(parameter_enable) && key != param_sym(parameter_type) &&
            key != param_sym(parameter_longname) && key != param_sym(parameter_order) &&
            key != param_sym(parameter_initial_enable) && key != param_sym(parameter_linknames))
            take(key);
    long linked = 0, enabled = 0;
    if (alive.x && !dictionary_getlong(settings, param_sym(parameter_linknames), &linked))
        p->linknames = linked != 0; // the name is the one that was kept, whatever the box's is
    if (!dictionary_hasentry(settings, param_sym(parameter_initial)))
        take(param_sym(parameter_initial_enable));
    else if (alive.x &&
             !dictionary_getlong(settings, param_sym(parameter_initial_enable), &enabled))
        p->initial_enable = enabled != 0;
    if (!alive.x)
        return;
    object_free(p->overrides);
    p->overrides = dictionary_clone(settings);
}

static bool wants_initial(const param_object* p, param_hub* hub, _jpatcher* holder) {
    return p->initial && p->initial_enable &&
           ((!jpatcher_in_toplevel_load(holder) && !jpatcher_is_in_zubtilde(holder)) ||
            object_method(hub, "has_gathered"_sym));
}

// What it took over is what it shows and plays, although its record may have brought another value
// since. Where it took over nothing, the record is right.
void param_object_ownerready(param_object* p) {
    const ObjectWatch alive(p);
    if (const kept_atoms kept(std::exchange(p->cached, nullptr)); kept) {
        if (AttributeValue(p->owner, param_sym(valueof)).equals(kept->ac, kept->av))
            return;
        if (zgetfn(p->owner, "set"_sym))
            object_method_typed(p->owner, "set"_sym, kept->ac, kept->av, nullptr);
        else
            give_value(p, kept.get());
    }
    if (alive.x)
        param_object_readowner(p);
}

// Whether it has nothing to do with one that had its name before, and may come back by undo.
static bool is_another(const param_object* p, const param_object* predecessor) {
    return (!predecessor || predecessor->bogus == BOGUS_FREED) && Passage::road() < Road::typed &&
           !jpatcher_loading_eventcontext() && !comes_back(patcher_of(p));
}

void param_object_loadfn(param_object* p) {
    if (!p->owner || !p->enabled || (is_bogus(p) && !p->registered))
        return;
    const auto [holder, hub, infile] = place_of(p);
    if (!holder)
        return;
    if (holder != p->patcher)
        move_to(p, holder);
    else if (p->registered)
        return;
    if (!hub || !hub->data->names) {
        cpost("missing phub in loadfn\n");
        return;
    }
    if (p->hub && p->hub != hub) {
        param_object_forget(p);
        param_hub_forget(p->hub, p);
    }
    const bool first = !p->hub;
    if (first)
        param_object_freetimers(p); // the hub may have another scheduler
    _hashtab* const names = hub->data->names;
    // When thousands load, most of the time goes into waiting for memory: what the end of this
    // function reads is fetched from here on.
    const _hashtab* const extension = obex_of(p->owner);
    __builtin_prefetch(extension);
    __builtin_prefetch(&followers_of(p)->client_count);
    remembered cache(hub, p, infile);
    std::optional<SchedulerRegion> region(std::in_place, holder);

    symbol* const before = p->longname;
    symbol* name = cache.longname && cache.longname != ps_ ? cache.longname : before;
    if (name == ps_)
        name = param_firstname(p, holder);
    param_object* predecessor = param_named(names, name);
    if (predecessor && predecessor != p && predecessor->bogus == BOGUS_OFF &&
        comes_back(patcher_of(p))) {
        // It kept the name of an owner that is no parameter now.
        param_object_forget(predecessor);
        param_hub_nameless(hub, predecessor);
        predecessor = nullptr;
    }
    bool inherits = false;
    if (predecessor == p) {
        p->registered = 1;
        p->longname = name;
        p->oldname = nullptr;
        return;
    }
    // Where the document opens, or undo brings boxes back, all have the names that they had.
    const bool awaited = name != cache.longname && !jpatcher_in_toplevel_load(holder) &&
                         !comes_back(patcher_of(p)) && param_isawaited(p, hub, name);
    if (awaited || (predecessor && !is_bogus(predecessor))) {
        const uniquename other = param_uniquename(p, hub, name);
        name = other.name;
        predecessor = other.predecessor;
        if (param_named(names, name) == p) { // it has one of these names already
            const bool changed = p->longname != name;
            p->longname = name;
            p->registered = 1;
            p->oldname = nullptr;
            if (changed)
                object_attr_touch(p, param_sym(parameter_longname));
            return;
        }
    } else if (predecessor) {
        inherits = predecessor->bogus == BOGUS_FREED && !jpatcher_loading_eventcontext() &&
                   !comes_back(patcher_of(p));
        if (inherits) {
            const double min = p->mmin, max = p->mmax;
            param_object_copy(predecessor, p);
            if (object_parameter_hasfixedrange(p->owner))
                param_object_setrange(p, min, max);
        }
        param_object_settype(p, p->type, true);
        p->bogus = BOGUS_LIVE;
        object_obex_storeflags(p->owner, param_sym(_parameter), p, KFLAG_DATA);
    }
    if (first)
        p->since = is_another(p, predecessor) ? invocation_lastnumber() : 0;
    if (predecessor)
        param_object_forget(predecessor);
    symbol* const former = p->registeredas;
    if (former && param_named(names, former) == p) {
        hashtab_chuckkey(names, former);
        param_hub_nameless(hub, p);
    }

    if (name != before && (!p->oldname || p->oldname == ps_))
        p->oldname = before;
    p->longname = name;
    symbol* shortname = cache.shortname && cache.shortname != ps_ ? cache.shortname : p->shortname;
    if (shortname == ps_)
        shortname = name;
    const bool shortchanged = shortname != p->shortname;
    p->shortname = shortname;
    if (cache.order >= 0)
        p->order = cache.order;
    p->readonly = infile;
    p->registryname = hub->data->registryname;
    p->registeredas = name;
    p->hub = hub;
    __builtin_prefetch(obex_record(extension));
    hashtab_storeflags(names, name, p, KFLAG_REF);
    p->registered = 1;
    param_hub_add_parameter(hub, p, predecessor);
    object_free(predecessor);
    region.reset(); // from here on patches run
    if (former && former != name) {
        parameter_map_parameterrenamed(holder, former, name);
        param_banks_parameterrenamed(hub, former, name);
        mappings_renamerecorded(holder, former, name, p->since);
        jpatcher_snapshots_parameterrenamed(holder, former, name, p->since);
    }

    // A new name is no reason for another value.
    const ObjectWatch alive(p);
    if (cache.settings)
        take_settings(p, cache.settings, alive);
    if (alive.x && inherits) {
        share_texts(p);
        if (alive.x)
            param_object_followowner(p); // the old one may have had another range
    }
    if (!alive.x)
        return;
    const bool waited = first && !cache.value && cache.known &&
                        (cache.value = waiting_value(p, holder).release()) != nullptr;
    if (first)
        p->early = 1; // what the box's record says is read later than this
    if (first && cache.value && !waited && goes_on(p)) {
        const kept_atoms kept(keep_atoms(cache.value->ac, cache.value->av));
        if (kept)
            object_method_typed(p->owner, "set"_sym, kept->ac, kept->av, nullptr);
        if (alive.x)
            param_object_readowner(p);
    } else if (first && cache.value) {
        give_value(p, cache.value); // also when the owner has it: what hangs on it may not
    } else if (first) {
        if (wants_initial(p, hub, holder))
            give_value(p, p->initial);
        else
            param_object_readowner(p);
    }
    if (!alive.x)
        return;
    if (first && cache.value && !comes_back(patcher_of(p))) // or the record may be newer
        std::swap(p->cached, cache.value);
    param_ramp_put(&p->automation, p->liveval);
    param_object_get_automation_state(p);

    symbol* const old = std::exchange(p->oldname, nullptr);
    if (name != before || old)
        object_attr_touch(p, param_sym(parameter_longname));
    if (old && old != ps_ && old != name)
        object_notify(p, "rename"_sym, old);
    if (shortchanged && alive.x && p->hub) { // at each loading: all parameters share the attribute
        static void* const attribute =
            class_attr_get(object_class(p), param_sym(parameter_shortname));
        attribute_touch(attribute);
        param_hub_modified(p->hub, p, param_sym(parameter_shortname), attribute); // p tells the hub
        if (alive.x)
            tell_followers(p, common_sym(attr_modified), attribute);
    }
}

// The owner goes.

// The kinds of steps that put a new object in the place of this one, by the key of a text that the
// names of such steps hold where a plug-in began them.
struct ReplacingStep {
    const char *kind, *key;
};

static long param_object_bogusify_testtransactions(_jpatcher* patcher,
                                                   std::initializer_list<ReplacingStep> steps) {
    const auto* const controller =
        patcher ? (jpatchercontroller*)jpatcher_get_controller(patcher) : nullptr;
    const undoable_command* const command = controller ? controller->command : nullptr;
    const auto is = [command](const ReplacingStep& step) {
        if (*command->kind->name)
            return !strcmp(command->kind->name, step.kind);
        const char* text = nullptr;
        g_upcalls.localize_lookupstring("transactions"_sym, gensym(step.key), &text);
        return text && *text && strstr(command->name, text);
    };
    return command && std::any_of(steps.begin(), steps.end(), is) ? BOGUS_REPLACED : BOGUS_FREED;
}

void param_object_bogusify(param_object* p, void* owner) {
    object_detach_byptr(p, owner);
    if (void* const box = object_parameter_getbox(owner); box && box != owner)
        object_detach_byptr(p, box);
    object_detach_byptr(owner, p);
    if (!p->patcher || !p->hub) {
        p->owner = p->valueof = nullptr;
        object_parameter_forgetrecent(owner);
        if (!p->hub) // nobody will ask for it any more
            object_free(p);
        return;
    }
    object_detach_byptr(p, std::exchange(p->patcher, nullptr));
    const SchedulerRegion region(p->hub->data->owner);
    param_object_usescheduler(p, p->hub->data->owner); // the owner's may go with its patcher
    void* const inside = patcher_around(owner);
    auto* const patcher = (_jpatcher*)inside;
    long state = param_object_bogusify_testtransactions(patcher, {{"replace", "replace"},
                                                                  {"pastereplace", "replace"},
                                                                  {"applyprototype", "Prototype"},
                                                                  {"encapsulate", "Encapsulate"}});
    if (state == BOGUS_FREED)
        state = param_object_bogusify_testtransactions(jpatcher_getparentpatcher(patcher),
                                                       {{"deencapsulate", "De-encapsulate"}});
    p->deadpath = param_object_get_boxpath(p);
    free_atoms(p->cached);
    if (const AttributeValue value(owner, param_sym(valueof)); value.count > 0)
        p->cached = keep_atoms(value.count, value.atoms);
    p->owner = p->valueof = p->plugdevice = nullptr;
    object_parameter_forgetrecent(owner); // last, as reading the value above looked it up
    p->devicecached = 0;
    p->enabled = 0;
    p->orphaned = 1;
    ++p->hub->data->orphans;
    parameter_map_parametergoes(p->hub->data->owner, p, inside);
    object_attr_setlong(p, param_sym(parameter_bogus), state);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
