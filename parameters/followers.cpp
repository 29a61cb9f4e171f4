/*
 * Provides two classes through which other code follows a patcher's parameters: paramlistener for
 * the value of one, paraminfoprovider for the names and their details. Both are a follower, which
 * bind connects to the hub of the top patcher and to that hub's registry. Notices from these just
 * set a qelem; when it runs, clients are sent modified and ask for the news themselves. Queries
 * call bind again, so a hub that was missing or replaced can be picked up.
 */
#include "parameters/followers.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "parameters/hub.h"
#include "parameters/parameters.h"
#include "zub/atom.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

namespace {

// What both have in common.
struct follower {
    object ob;
    _jpatcher* patcher; // null once it is gone
    qelem* changed;
    // Also tells the two classes apart: a listener has a name, an information provider has null,
    // and the registry is attached to just for the latter.
    symbol* name;    // of the parameter; or null
    _hashtab* names; // the registry
    param_hub* hub;
    // A pointer, because object_alloc doesn't run the constructor of a set. Null until getchanges
    // first succeeds.
    std::unordered_set<symbol*>* known; // at the last "getchanges"
};

} // namespace

static zubclass* s_listener_class;
static zubclass* s_infoprovider_class;

static void notify_clients(follower* x) {
    object_notify(x, common_sym(modified), nullptr);
}

// Does nothing once hub and registry are there, so it can be called ahead of a query. Without a
// registry nothing is attached, and the next call tries again.
static void bind(follower* x) {
    if ((x->hub && x->names) || !x->patcher)
        return;
    x->patcher = jpatcher_get_toppatcher(x->patcher);
    x->hub = (param_hub*)parameter_get_hub_for_patcher(x->patcher, 1);
    x->names = x->hub ? x->hub->data->names : nullptr;
    if (!x->names)
        return;
    object_attach_byptr(x, x->hub);
    // A listener hears of its value from the hub and needs no word of names coming and going.
    if (!x->name)
        object_attach_byptr(x, x->names);
}

// name and the qelem are set before bind, which looks at name to decide what to attach to and may
// let notices in. hub, names and known aren't set here, so object_alloc has to deliver them as
// null.
static void* follower_new(zubclass* c, void* patcher, symbol* name) {
    auto* const x = patcher ? (follower*)object_alloc(c) : nullptr;
    if (!x)
        return nullptr;
    x->patcher = (_jpatcher*)patcher;
    x->name = name;
    x->changed = qelem_new(x, (method)notify_clients);
    bind(x);
    object_register("nobox"_sym, symbol_unique(), x);
    return x;
}

// Detaches under the same condition as bind attached, and before the qelem goes, since a later
// notice would set it.
static void follower_free(follower* x) {
    if (x->names && !x->name)
        object_detach_byptr(x, x->names);
    if (x->hub)
        object_detach_byptr(x, x->hub);
    qelem_free(x->changed);
    delete x->known;
}

// True when the sender was the hub or its registry, which go together.
static bool forget(follower* x, void* sender) {
    object_detach_byptr(x, sender);
    if (sender != x->hub && sender != x->names)
        return false;
    if (sender == x->names) {
        x->names = nullptr;
        return true;
    }
    // A hub without an owner means the patcher itself has gone, and clearing patcher makes bind
    // give up for good. Otherwise the next query can find a new hub.
    if (!x->hub->data->owner)
        x->patcher = nullptr;
    x->hub = nullptr;
    x->names = nullptr; // went before it
    return true;
}

// A parameter without an owner counts as not found, so callers can go straight on to the owner.
static param_object* parameter_named(follower* x, symbol* name) {
    bind(x);
    void* found = nullptr;
    if (x->hub && x->hub->data->names && name) // a listener doesn't hear when they go
        hashtab_lookup(x->hub->data->names, name, &found);
    auto* const p = (param_object*)found;
    return p && p->owner ? p : nullptr;
}

// Listener.

static void* param_listener_new(void* patcher, symbol* name) {
    // A null name is refused, because bind and follower_free would take the object for an
    // information provider.
    return name ? follower_new(s_listener_class, patcher, name) : nullptr;
}

// Symbols are unique, so comparing pointers is enough to tell whether the notice is about this
// parameter.
static void param_listener_notify(follower* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == common_sym(free))
        forget(x, sender);
    else if (message == param_sym(parameter_valuemodified) && data == x->name)
        qelem_set(x->changed);
}

static long param_listener_getvalue(follower* x, long* count, atom** atoms) {
    param_object* const p = parameter_named(x, x->name);
    if (!p)
        return KERR_GENERIC;
    return object_attr_getvalueof(p->owner, param_sym(valueof), count, atoms)
               ? object_getvalueof_ext(p->owner, count, atoms, nullptr)
               : KERR_NONE;
}

// Tries the valueof attribute, then the object's general value call, as getvalue does. owner is
// held in a local, so p isn't read again after the object's code has run. silent leaves out just
// the notice made here; a parameter_valuemodified still sets one off.
static long param_listener_setvalue_impl(follower* x, long count, atom* atoms, bool silent) {
    param_object* const p = parameter_named(x, x->name);
    if (!p)
        return KERR_GENERIC;
    void* const owner = p->owner;
    long result = object_attr_setvalueof(owner, param_sym(valueof), count, atoms);
    if (result)
        result = object_setvalueof_ext(owner, count, atoms, nullptr);
    if (!result && !silent)
        qelem_set(x->changed);
    return result;
}

static long param_listener_setvalue(follower* x, long count, atom* atoms) {
    return param_listener_setvalue_impl(x, count, atoms, false);
}

static long param_listener_setvalue_silent(follower* x, long count, atom* atoms) {
    return param_listener_setvalue_impl(x, count, atoms, true);
}

// Information.

static void* param_infoprovider_new(void* patcher) {
    return follower_new(s_infoprovider_class, patcher, nullptr);
}

// Three things count as news: the hub or its registry going, an entry coming or going, and a
// parameter whose bogus state has become BOGUS_FREED. A changed value isn't among them.
static void param_infoprovider_notify(follower* x, symbol*, symbol* message, void* sender,
                                      void* data) {
    bool news = false;
    if (message == common_sym(free)) {
        news = forget(x, sender);
    } else if (message == "hashtab_entry_new"_sym || message == "hashtab_entry_free"_sym) {
        news = true;
    } else if (message == param_sym(param_modify)) {
        const auto* const record = (const param_modification*)data;
        news =
            record->name == param_sym(parameter_bogus) && record->parameter->bogus == BOGUS_FREED;
    }
    if (news)
        qelem_set(x->changed);
}

// Parameters without an owner are left out, and the rest are sorted, so the order doesn't depend
// on the hub.
static long names_now(follower* x, std::vector<symbol*>& names) {
    bind(x);
    if (!x->hub)
        return KERR_GENERIC;
    for (const param_object* p : param_hub_parameters(x->hub))
        if (p->owner)
            names.push_back(p->longname);
    symbolarray_sort((long)names.size(), names.data());
    return KERR_NONE;
}

static long give_names(const std::vector<symbol*>& names, long* count, atom** atoms) {
    *count = 0;
    *atoms = nullptr;
    if (names.empty())
        return KERR_NONE;
    return give_atoms((long)names.size(), count, atoms,
                      [&](atom* a) {
                          for (symbol* name : names)
                              atom_setsym(a++, name);
                      })
               ? KERR_OUT_OF_MEMORY
               : KERR_NONE;
}

static long param_infoprovider_getnames(follower* x, long* count, atom** atoms) {
    std::vector<symbol*> names;
    const long result = names_now(x, names);
    return result ? result : give_names(names, count, atoms);
}

// The words stand in the order of the constants: type 2 is enum, an invisible of 1 is storedonly.
// A number outside the list gives the unknown entry instead of reading past its end.
static void describe_type(const param_object* p, _dictionary* d) {
    static const char* const types[] = {"float", "int", "enum", "blob", "file"};
    static const char* const visibilities[] = {"automated", "storedonly", "hidden"};
    const auto known = [](auto& names, long i) {
        return gensym(i >= 0 && i < (long)std::size(names) ? names[i] : "<unknown>");
    };
    dictionary_appendsym(d, "type"_sym, known(types, p->type));
    dictionary_appendsym(d, "visibility"_sym, known(visibilities, p->invisible));
}

// The new dictionary goes to the caller with info, which is left as it was on an error. An
// enumeration adds its values, a numeric parameter its limits and exponent.
static long param_infoprovider_getinfo(follower* x, symbol* name, _dictionary** info, void** box) {
    param_object* const p = parameter_named(x, name);
    _dictionary* const d = p && info ? dictionary_new() : nullptr;
    if (!d)
        return KERR_GENERIC;
    dictionary_appendsym(d, "longname"_sym, p->longname);
    dictionary_appendsym(d, "shortname"_sym, p->shortname);
    dictionary_appendsym(d, "scriptname"_sym,
                         object_attr_getsym(p, param_sym(parameter_scriptname)));
    describe_type(p, d);
    if (p->type == PARAMETER_TYPE_ENUM)
        dictionary_appendatoms(d, "enumvals"_sym, p->enumcount, p->enumeration);
    if (p->initial_enable && p->initial)
        append_kept(d, "initial"_sym, p->initial->ac, p->initial->av);
    if (is_numeric(p)) {
        dictionary_appendfloat(d, "min"_sym, param_object_parameter_do_mmin_get(p));
        dictionary_appendfloat(d, "max"_sym, param_object_parameter_do_mmax_get(p));
        dictionary_appendfloat(d, "exponent"_sym, p->exponent);
    }
    *info = d;
    if (box)
        object_obex_lookup(p->owner, common_sym(hash_B), box);
    return KERR_NONE;
}

// The result says nothing: callers look at the lists.
static long param_infoprovider_getchanges(follower* x, long* addedcount, atom** added,
                                          long* removedcount, atom** removed) {
    *addedcount = *removedcount = 0;
    *added = *removed = nullptr;
    std::vector<symbol*> names, gone;
    // Without a hub known stays as it was, so the next comparison is still with the last good
    // answer.
    if (names_now(x, names))
        return KERR_GENERIC;
    auto* const now = new std::unordered_set<symbol*>(names.begin(), names.end());
    const std::unordered_set<symbol*> before = x->known ? std::move(*x->known) : *now;
    // With a and b known and b and c there now, a is removed and c added. The first call has
    // nothing to compare with, so the whole list counts as added.
    if (x->known && !before.empty()) {
        std::copy_if(before.begin(), before.end(), std::back_inserter(gone),
                     [now](symbol* name) { return !now->count(name); });
        std::erase_if(names, [&](symbol* name) { return before.count(name) != 0; });
    }
    // The old set's contents were moved into before, so it can go now; the new one is deleted here
    // next time or by follower_free.
    delete std::exchange(x->known, now);
    give_names(names, addedcount, added);
    give_names(gone, removedcount, removed);
    return KERR_GENERIC;
}

void parameter_jsutils_init() {
    main_thread_only();
    if (s_listener_class)
        return;
    s_listener_class = class_new("paramlistener", (method)param_listener_new, (method)follower_free,
                                 sizeof(follower), nullptr, ATYPE_CANT, 0);
    class_addmessages(s_listener_class,
                      {
                          {"notify", (method)param_listener_notify},
                          {"getvalue", (method)param_listener_getvalue},
                          {"setvalue", (method)param_listener_setvalue},
                          {"setvalue_silent", (method)param_listener_setvalue_silent},
                      });
    class_register("nobox"_sym, s_listener_class);
    s_infoprovider_class =
        class_new("paraminfoprovider", (method)param_infoprovider_new, (method)follower_free,
                  sizeof(follower), nullptr, ATYPE_CANT, 0);
    class_addmessages(s_infoprovider_class,
                      {
                          {"notify", (method)param_infoprovider_notify},
                          {"getnames", (method)param_infoprovider_getnames},
                          {"getinfo", (method)param_infoprovider_getinfo},
                          {"getchanges", (method)param_infoprovider_getchanges},
                      });
    class_register("nobox"_sym, s_infoprovider_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
