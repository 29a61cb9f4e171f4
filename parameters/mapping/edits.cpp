// Changes of mappings: with undo, and as the controller does and undoes them.
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/hub.h"
#include "parameters/mapping/sources.h"
#include "parameters/mapping/undoableedits.h"
#include "parameters/parameters.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/object_attr.h"

#include <algorithm>
#include <cstring>
#include <tuple>

// Makes the dictionary for as long as somebody looks at it.
namespace {
// Owns the dictionary it makes and frees it at the end of the scope, so every early return below
// stays free of cleanup. Copying is deleted because two copies would free the same dictionary.
// Callers check `d` for null before handing it on.
class Form {
public:
    explicit Form(const _parameter_mapinfo* m) : d(parameter_mapinfo_todictionary(m, 1)) {}
    ~Form() { object_free(d); }
    Form(const Form&) = delete;
    _dictionary* const d;
};
} // namespace

// --- With undo

static void* controller_of(const _parameter_map* x) {
    // A null map gives a null controller, so the callers need just the one check.
    return x ? jpatcher_get_controller(x->patcher) : nullptr;
}

// Needs `m` only while the form is made. Callers still pass a copy where `m` came from a lookup,
// since the entry itself goes away.
long parameter_map_dodelete(_parameter_map* x, const _parameter_mapinfo* m) {
    void* const controller = controller_of(x);
    const Form form(m);
    return controller && form.d ? jpatchercontroller_mapping_delete(controller, form.d, 1)
                                : (long)KERR_GENERIC;
}

// One that replaces another is one step with the removal.
long parameter_map_docreate(_parameter_map* x, const _parameter_mapinfo* m) {
    void* const controller = controller_of(x);
    const Form form(m);
    // Everything that can be refused is checked before the wrapper opens, so a failure here leaves
    // no step behind.
    if (!controller || !form.d || !parameter_map_global_verify_srctype(m->srctype))
        return KERR_GENERIC;
    // The lookup goes by source type and parameter: a parameter keeps one mapping per type, and
    // one from another type of source is not replaced.
    const _parameter_mapinfo* const before = parameter_map_lookup_dst(x, m->srctype, m->dstname);
    jpatchercontroller_mapping_begin(controller, "mapping_create_wrapper"_sym);
    if (before) {
        const _parameter_mapinfo old = *before;
        parameter_map_dodelete(x, &old);
    }
    const long result = jpatchercontroller_mapping_create(controller, form.d, 1);
    jpatchercontroller_wrapper_end(controller, 0);
    return result;
}

// Takes names, type and flags from `source` and ignores its other options. Fails for an empty
// source name or a parameter that can't be found.
long parameter_map_create(_parameter_map* x, const _parameter_mapinfo* source) {
    param_apiinfo info = {};
    if (!x || !source || !source->srcname || source->srcname == ps_ || !source->dstname ||
        parameter_api_getinfo(x->patcher, source->dstname, &info))
        return KERR_GENERIC;
    _parameter_mapinfo m = {};
    m.srctype = source->srctype;
    m.srcname = source->srcname;
    m.dstname = source->dstname;
    m.flags = source->flags;
    // The range starts as the parameter's own, whatever range the caller filled in.
    m.min = info.min;
    m.max = info.max;
    return parameter_map_docreate(x, &m);
}

// For options only: with another source or parameter it fails, as that takes a removal and a
// creation. Equal options fail too, so no empty step is recorded. `active` is not compared: a new
// maximum of 100 instead of 127 passes, a change of `active` alone does not. `before` must not be
// null.
long parameter_map_doupdate(_parameter_map* x, const _parameter_mapinfo* before,
                            const _parameter_mapinfo* now) {
    void* const controller = controller_of(x);
    const auto source = [](const _parameter_mapinfo* m) {
        return std::tie(m->patcher, m->srctype, m->srcname, m->dstname);
    };
    const auto options = [](const _parameter_mapinfo* m) {
        return std::tie(m->min, m->max, m->exponent, m->steps, m->relative, m->trigger, m->pickup);
    };
    // `now` has to be tested before the two lambdas, which read through it.
    if (!controller || !now || source(before) != source(now) || options(before) == options(now))
        return KERR_GENERIC;
    const Form old(before), changed(now);
    return old.d && changed.d ? jpatchercontroller_mapping_update(controller, old.d, changed.d)
                              : (long)KERR_GENERIC;
}

// Those of the events that a source of this name sends.
static uint32_t flags_of(const _parameter_map_source* source, const symbol* name) {
    // A name such as "60.note.1.chan" from the type "midi" gets MAP_PRESS on top of the flags of
    // its source.
    const bool isnote = source->type == "midi"_sym && strstr(name->name, ".note.");
    return source->flags | (isnote ? (uint32_t)MAP_PRESS : 0);
}

// `text` becomes the parameter's name if `parameter` is set; otherwise the source turns it into a
// source name.
long parameter_map_updatesrcdst(_parameter_map* x, const _parameter_mapinfo* m, symbol* text,
                                long parameter, _parameter_mapinfo* out) {
    void* const controller = controller_of(x);
    const _parameter_map_source* const source = parameter_map_global_getsource(m->srctype);
    if (!controller || !source || !text)
        return KERR_GENERIC;
    *out = *m;
    if (parameter)
        out->dstname = text;
    else
        out->srcname = source->setreadablename(source->source, text);
    // Refuses a text the source can't read, a parameter that doesn't verify and a name that
    // changes nothing. The parameter is checked even if only the source changes.
    if (!out->srcname || !parameter_api_verify_paramname(x->patcher, out->dstname) ||
        (out->srcname == m->srcname && out->dstname == m->dstname))
        return KERR_GENERIC;
    // From "20.ctrl.1.chan" to "20.note.1.chan" the events differ, so the old flags can't be kept.
    if (out->srcname != m->srcname)
        out->flags = flags_of(source, out->srcname);
    if (out->dstname != m->dstname)
        parameter_map_fit(x->patcher, out);
    const _parameter_mapinfo old = *m;
    jpatchercontroller_mapping_begin(controller, "mapping_update_wrapper"_sym);
    // Created only once the old one is gone, or both would exist. If the new parameter already has
    // a mapping of this type, parameter_map_docreate removes that one as well.
    long result = parameter_map_dodelete(x, &old);
    if (!result)
        result = parameter_map_docreate(x, out);
    jpatchercontroller_wrapper_end(controller, 0);
    return result;
}

// `name` is the parameter's, not the source's, as the lookup goes by type and parameter.
long parameter_map_dodeletemap_forsource(_parameter_map* x, symbol* type, symbol* name) {
    const _parameter_mapinfo* const found = parameter_map_lookup_dst(x, type, name);
    if (!found)
        return KERR_GENERIC;
    const _parameter_mapinfo m = *found;
    return parameter_map_dodelete(x, &m);
}

long parameter_map_deletemap_forsource(void* patcher, symbol* type, symbol* name) {
    main_thread_only();
    return parameter_map_dodeletemap_forsource(parameter_map_frompatcher(patcher, 0), type, name);
}

// Takes over `maps`, which is freed with the result; the caller frees that. Null gives an empty
// table.
static _dictionary* new_tableform(_dictionary* maps) {
    _dictionary* const d = dictionary_new();
    if (d)
        dictionary_appenddictionary(d, "parameter_map"_sym, maps ? maps : dictionary_new());
    return d;
}

// A null list means all mappings. A given list must not change during the removals, since the loop
// runs over it directly. The answer is that of the wrapper, not of single removals.
long parameter_map_dodeletemaps(_parameter_map* x, const std::vector<_parameter_mapinfo>* list) {
    void* const controller = controller_of(x);
    if (!controller)
        return KERR_GENERIC;
    jpatchercontroller_mapping_begin(controller, "mapping_delete_wrapper"_sym);
    if (list) {
        for (const _parameter_mapinfo& each : *list)
            parameter_map_dodelete(x, &each);
    } else if (_dictionary* const none = new_tableform(nullptr)) {
        // Setting an empty table clears everything in one call, without a lookup for each mapping.
        jpatchercontroller_mapping_state(controller, none);
        object_free(none);
    }
    return jpatchercontroller_wrapper_end(controller, 0);
}

// Puts the mappings in `d` in place of the whole table, and fails if it has no "parameter_map".
long parameter_map_dofromdictionary(_parameter_map* x, _dictionary* d) {
    void* const controller = controller_of(x);
    _dictionary* const maps = dictionary_in(d, "parameter_map"_sym);
    if (!controller || !maps)
        return KERR_GENERIC;
    // Cloned because the new form owns what it is given: without that, freeing `all` would take
    // away a part of the caller's `d`.
    _dictionary* const all = new_tableform(dictionary_clone(maps));
    const long result =
        all ? jpatchercontroller_mapping_state(controller, all) : (long)KERR_GENERIC;
    object_free(all);
    return result;
}

// --- Without undo

long parameter_map_doactive(_parameter_map* x, const _parameter_mapinfo* m, long on) {
    // `m` only says which mapping is meant; the options come from the one that is kept.
    const _parameter_mapinfo* const kept = parameter_map_lookup_dst(x, m->srctype, m->dstname);
    if (!kept || !parameter_api_verify_paramname(x->patcher, m->dstname))
        return KERR_GENERIC;
    _parameter_mapinfo changed = *kept;
    changed.active = on != 0;
    // No undo step is made here, so the patcher has to be marked as changed by hand.
    object_attr_setchar(x->patcher, "dirty"_sym, 1);
    return parameter_map_setoptions(x, &changed);
}

// --- For the controller

long parameter_map_docreate_direct(void* patcher, _dictionary* d) {
    _parameter_mapinfo m;
    // Read before the map is asked for, so a bad dictionary ends here without touching the
    // patcher.
    if (parameter_mapinfo_fromdictionary(&m, nullptr, nullptr, d))
        return KERR_GENERIC;
    _parameter_map* const x = parameter_map_frompatcher(patcher, 1);
    const long result = parameter_map_docreate_direct_imp(x, &m);
    // Without "place" in the dictionary the mapping stays where the creation put it.
    if (long place = -1; !result && !dictionary_getlong(d, "place"_sym, &place))
        parameter_map_setplace(x, m.srctype, m.dstname, place); // it was there before
    return result;
}

// Type and parameter are enough to find the mapping; the other entries of `d` don't matter.
long parameter_map_dodelete_direct(void* patcher, _dictionary* d) {
    _parameter_mapinfo m;
    return parameter_mapinfo_fromdictionary(&m, nullptr, nullptr, d)
               ? (long)KERR_GENERIC
               : parameter_map_dodelete_direct_imp(parameter_map_frompatcher(patcher, 0), m.srctype,
                                                   m.dstname);
}

// `before` only serves to find the mapping by type and parameter; its options are not compared
// with the present ones.
long parameter_map_doupdate_direct(void* patcher, _dictionary* before, _dictionary* now) {
    _parameter_map* const x = parameter_map_frompatcher(patcher, 0);
    _parameter_mapinfo m;
    symbol *type = nullptr, *name = nullptr;
    dictionary_getsym(before, "srctype"_sym, &type);
    dictionary_getsym(before, "dstname"_sym, &name);
    const _parameter_mapinfo* const kept = parameter_map_lookup_dst(x, type, name);
    if (!kept || parameter_mapinfo_fromdictionary(&m, type, name, now))
        return KERR_GENERIC;
    // parameter_map_doactive switches it outside of undo, so undoing a change of range must not
    // switch it back.
    m.active = kept->active; // undo leaves it alone
    param_apiinfo info = {};
    if ((m.min != kept->min || m.max != kept->max) &&
        !parameter_api_getinfo(x->patcher, name, &info)) {
        // Each end is clamped by itself, so reversed ranges stay reversed: for a parameter from 0
        // to 100, 127 to 0 becomes 100 to 0. A range that didn't change is left as it is.
        m.min = std::max(std::min(m.min, info.max), info.min);
        m.max = std::max(std::min(m.max, info.max), info.min);
    }
    return parameter_map_setoptions(x, &m);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
