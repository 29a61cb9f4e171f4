// What files keep of mappings, and what is read back. Undo remembers them in the same form.
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping/sources.h"
#include "parameters/parameters.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"

#include <cmath>
#include <type_traits>
#include <vector>

// --- One mapping

_dictionary* parameter_mapinfo_todictionary(const _parameter_mapinfo* m, long full) {
    _dictionary* const d = dictionary_new();
    if (!d)
        return nullptr;
    // The short form leaves out the type and the parameter's name, because
    // parameter_map_appendtodictionary nests it under both as keys. The full form has to stand
    // alone, as in an undo message.
    if (full)
        dictionary_appendsym(d, "srctype"_sym, m->srctype);
    dictionary_appendsym(d, "srcname"_sym, m->srcname);
    if (full)
        dictionary_appendsym(d, "dstname"_sym, m->dstname);
    dictionary_appendfloat(d, "min"_sym, m->min);
    dictionary_appendfloat(d, "max"_sym, m->max);
    // Entries are left out when reading can do without them. An absent "scale" comes back as
    // whatever exponent a fresh _parameter_mapinfo has, so this test and that default have to
    // agree.
    if (m->exponent != 1)
        dictionary_appendfloat(d, "scale"_sym, m->exponent);
    if (m->steps)
        dictionary_appendfloat(d, "steps"_sym, (double)m->steps);
    const auto append = [d](symbol* key, long value) {
        if (value)
            dictionary_appendlong(d, key, value);
    };
    append("flags"_sym, m->flags);
    // Written only when off, the other way round from the entries that append handles: those leave
    // out 0, this one leaves out everything else.
    if (!m->active)
        dictionary_appendlong(d, "active"_sym, 0);
    append("relative"_sym, m->relative);
    append("trigger"_sym, m->trigger);
    append("pickup"_sym, m->pickup);
    return d;
}

// A missing entry and an empty one both give null, so callers have one case to test.
static symbol* text_in(_dictionary* d, symbol* key) {
    symbol* text = nullptr;
    return !dictionary_getsym(d, key, &text) && text != ps_ ? text : nullptr;
}

// The value keeps what it had when the entry is missing, or is infinite or not a number. A damaged
// range therefore falls back to the default.
static void read_number(_dictionary* d, symbol* key, double& value) {
    double read = value;
    if (!dictionary_getfloat(d, key, &read) && std::isfinite(read))
        value = read;
}

// A type or name passed in wins over the one in the dictionary, since the short form has neither.
// Without all three names it fails, and m then holds only those found and defaults for the rest.
long parameter_mapinfo_fromdictionary(_parameter_mapinfo* m, symbol* type, symbol* name,
                                      _dictionary* d) {
    *m = {};
    m->srctype = type ? type : text_in(d, "srctype"_sym);
    m->srcname = text_in(d, "srcname"_sym);
    m->dstname = name ? name : text_in(d, "dstname"_sym);
    if (!m->srctype || !m->srcname || !m->dstname)
        return KERR_GENERIC;
    read_number(d, "min"_sym, m->min);
    read_number(d, "max"_sym, m->max);
    read_number(d, "scale"_sym, m->exponent);
    // Tells whether the entry was there, not whether it was nonzero. A stored "trigger" of 0
    // therefore still keeps "toggle" from being read.
    const auto read = [d](symbol* key, auto& value) {
        long number = 0;
        if (dictionary_getlong(d, key, &number))
            return false;
        // decltype of a reference parameter is itself a reference type. Without removing that, the
        // cast would reinterpret the bytes of the long instead of converting its value.
        value = (std::remove_reference_t<decltype(value)>)number;
        return true;
    };
    read("steps"_sym, m->steps);
    read("flags"_sym, m->flags);
    read("active"_sym, m->active);
    read("relative"_sym, m->relative);
    if (!read("trigger"_sym, m->trigger))
        read("toggle"_sym, m->trigger); // its name in older files
    read("pickup"_sym, m->pickup);
    return KERR_NONE;
}

// --- All of them

void parameter_map_fromdictionary_direct(void* patcher, _dictionary* d, long check) {
    main_thread_only();
    _dictionary* const maps = dictionary_in(d, "parameter_map"_sym);
    // Without a "parameter_map" table the present mappings stay. An empty table goes on to the
    // clearing below and removes them all.
    if (jpatcher_get_hubholder(patcher) != patcher || !maps)
        return;
    _parameter_map* const x = parameter_map_frompatcher(patcher, 1);
    if (!x)
        return;
    parameter_map_clear(x);
    for (symbol* const type : keys_of(maps)) {
        _dictionary* const oftype = dictionary_in(maps, type);
        for (symbol* const name : keys_of(oftype)) {
            _dictionary* const form = dictionary_in(oftype, name);
            _parameter_mapinfo m;
            // With check, a mapping whose parameter name is not found in the patcher is dropped.
            // Without it, the mapping is taken even if no parameter has that name yet.
            if (!form || (check && !parameter_api_box_fromparamname(patcher, name)) ||
                parameter_mapinfo_fromdictionary(&m, type, name, form))
                continue;
            if (check) // in another patcher it may have another range
                parameter_map_fit(patcher, &m);
            parameter_map_docreate_direct_imp(x, &m);
        }
    }
}

void parameter_map_appendtodictionary(void* patcher, _dictionary* d) {
    main_thread_only();
    _parameter_map* const x = jpatcher_get_hubholder(patcher) == patcher
                                  ? parameter_map_frompatcher(patcher, 0)
                                  : nullptr;
    if (!x)
        return;
    // Has to come before parameter_map_getmaps, which returns copies that a later change to the
    // map would not reach.
    parameter_map_followranges(x);
    const std::vector<_parameter_mapinfo> maps = parameter_map_getmaps(x, "all"_sym);
    _dictionary *const all = maps.empty() ? nullptr : dictionary_new(), *oftype = nullptr;
    const symbol* type = nullptr;
    for (const _parameter_mapinfo& each : maps) { // those of one type follow each other
        if (!all)
            return;
        // Sources midi, midi, key make two tables. If the types were mixed, a second table for
        // midi would take the place of the first and lose its mappings.
        if (each.srctype != type) {
            oftype = dictionary_new();
            dictionary_appenddictionary(all, each.srctype, oftype);
        }
        type = each.srctype;
        dictionary_appenddictionary(oftype, each.dstname, parameter_mapinfo_todictionary(&each, 0));
    }
    if (all)
        dictionary_appenddictionary(d, "parameter_map"_sym, all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
