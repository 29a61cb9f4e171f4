/*
 * Finds a name of the form base[n] that no other working parameter in the hub holds and no missing
 * box still has a claim to. param_uniquename tries numbers, asks param_named who holds each one
 * and lets param_isawaited check for claims. The hub's tables are only read here, so entering the
 * chosen name is left to the caller.
 */
#include "parameters/uniquenames.h"

#include "kernel/text/wholechars.h"
#include "kernel/upcalls.h"
#include "parameters/hub.h"
#include "parameters/parameters.h"
#include "parameters/valueof.h"
#include "patcher/boxes/boxpath.h"
#include "zub/atom.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"
#include "zub/object.h"

#include <algorithm>
#include <string>

// Null stands both for a null name and for one that isn't in the table.
param_object* param_named(_hashtab* names, symbol* name) {
    void* found = nullptr;
    if (name)
        hashtab_lookup(names, name, &found);
    return (param_object*)found;
}

// A claim comes from a bogus holder whose deadpath is missing, or from a cached entry under a
// missing path. Neither counts while p's own box path is missing as well.
bool param_isawaited(param_object* p, const param_hub* hub, symbol* name) {
    const auto is_missing = [=](const symbol* path) {
        return path && boxpath_ismissing(hub->data->owner, path->name) &&
               !boxpath_ismissing(hub->data->owner,
                                  param_object_get_boxpath(p)->name); // it returns
    };
    const param_object* const gone = param_named(hub->data->names, name);
    if (gone && is_bogus(gone) && is_missing(gone->deadpath))
        return true;
    _dictionary* const cached = hub->data->cached;
    for (const linklistelem* e = cached ? cached->order->head : nullptr; e; e = e->next) {
        const auto* const entry = (const _dictionary_entry*)e->thing;
        long count = 0;
        atom* identity = nullptr;
        // The key is the box path and the first atom the parameter's name; entries with fewer than
        // three atoms are passed over.
        if (!dictionary_getatoms(cached, entry->key, &count, &identity) && count >= 3 &&
            atom_getsym(identity) == name && is_missing(entry->key))
            return true;
    }
    return false;
}

// Halves its way towards a free number, and doesn't always find the lowest.
uniquename param_uniquename(param_object* p, param_hub* hub, symbol* candidate) {
    _hashtab* const names = hub->data->names;
    std::string base = candidate->name;
    // "foo[3]" becomes "foo"; without a bracket, find gives npos and the size wins. Shortening
    // happens before the number is added, so the number stays whole.
    base.resize(std::min(base.find('['), base.size()));
    constexpr size_t longest = 256;
    if (base.size() > longest)
        base.resize((size_t)whole_characters(base.data(), longest));
    const auto half = [](long a, long b) { return (a + b + 1) / 2; };
    // An empty table starts with hi = 2: [2] is tried, then [1], which is returned. With two names
    // in the table, one of them foo[2], the search goes from 2 up to 3 and returns foo[3] though
    // foo[1] is free.
    long lo = 1, hi = std::max(hashtab_getsize(names) + 1, 2L), mid = half(lo, hi);
    for (;;) {
        const std::string text = base + "[" + std::to_string(mid) + "]";
        long chain;
        symbol* const known = lookupsym(text.c_str(), &chain);
        param_object* const holder = param_named(names, known);
        // The second test keeps a null p from matching a number nobody holds.
        if (holder == p && holder)
            return {known, nullptr};
        const bool awaited =
            known && (!holder || is_bogus(holder)) && param_isawaited(p, hub, known);
        // A bogus holder without a claim gives up its name, and is returned so the caller knows
        // whose it was.
        if (holder && is_bogus(holder) && !awaited)
            return {known, holder};
        if (holder || awaited) {
            // The range is used up but its last number is taken, so it grows by one and the search
            // goes on.
            if (lo >= hi)
                hi = lo + 1;
            lo = mid + 1;
            mid = half(lo, hi);
            continue;
        }
        hi = mid - 1;
        // Only the chosen text goes through gensym; the tries before it merely look for an
        // existing symbol.
        if (lo >= mid)
            return {gensym(text.c_str()), nullptr};
        mid = half(lo, hi);
    }
}

// The box's own varname wins unless it is ps_; without a box or a varname, the patcher makes a
// name from the owner's class.
symbol* param_firstname(param_object* p, _jpatcher* holder) {
    if (void* const box = object_parameter_getbox(p->owner))
        if (symbol* const name = g_upcalls.jbox_get_varname(box); name != ps_)
            return name;
    return jpatcher_uniqueboxname(holder, object_classname(p->owner));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
