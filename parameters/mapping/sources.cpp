/*
 * Keeps the list of source types that can move parameters and leads their events to the mappings.
 * Registration looks up a source object's methods by name and stores them in a record, through
 * which names are later made readable. Events take their flags from the same record and go on to
 * parameter_map_offer. A type has to be registered before its events arrive, or they are turned
 * away.
 */
#include "parameters/mapping/sources.h"

#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/parameter.h"
#include "zub/post.h"
#include "zub/typedmess.h"

#include <deque>

// Filled at start-up. Records stay where they are, until the end.
static auto& s_sources = *new std::deque<_parameter_map_source>;

// Symbols are compared by address. The pointer stays valid while more sources are registered,
// because adding to the end of a deque moves no element.
const _parameter_map_source* parameter_map_global_getsource(const symbol* type) {
    for (const _parameter_map_source& each : s_sources)
        if (each.type == type)
            return &each;
    return nullptr;
}

long parameter_map_global_verify_srctype(const symbol* type) {
    return parameter_map_global_getsource(type) != nullptr;
}

std::vector<symbol*> parameter_map_types() {
    std::vector<symbol*> types;
    for (const _parameter_map_source& each : s_sources)
        types.push_back(each.type);
    return types;
}

// The type of the field decides the type of the cast, so each call needs only the field and the
// method's name.
template <class Function> static void find_method(void* x, Function*& place, const char* name) {
    place = (Function*)zgetfn(x, gensym(name));
}

long parameter_map_global_doregister(void* source, symbol* type, uint32_t flags) {
    const char* const name = type ? type->name : "";
    if (parameter_map_global_verify_srctype(type)) {
        object_error(nullptr, "parameter mapping source %s already registered", name);
        return KERR_GENERIC;
    }
    // Starts with null methods. Without a source or a type name none is looked up, so the test
    // below refuses both cases.
    _parameter_map_source made = {};
    if (source && *name) {
        find_method(source, made.getreadablename, "getreadablename");
        find_method(source, made.setreadablename, "setreadablename");
        find_method(source, made.custommap, "custommap");
        find_method(source, made.isequal, "isequal");
    }
    // Only the two naming methods are required. custommap and isequal may stay null.
    if (!made.getreadablename || !made.setreadablename) {
        object_error(nullptr, "could not register parameter mapping source %s: invalid arguments",
                     name);
        return KERR_GENERIC;
    }
    made.source = source;
    made.type = type;
    made.flags = flags;
    constexpr long key_assignment = 14, midi_assignment = 15; // the host's colours
    rondo_default_color_rgba(&made.color, type == "key"_sym ? key_assignment : midi_assignment);
    made.color.alpha = 1;
    s_sources.push_back(made);
    return KERR_NONE;
}

void parameter_map_global_new() {
    parameter_map_source_midi_initclass();
    parameter_map_source_key_initclass();
}

// With an unknown type the stored name comes back unchanged.
symbol* parameter_map_readablesrcname_fromsrcname(symbol* type, symbol* name) {
    const _parameter_map_source* const source = parameter_map_global_getsource(type);
    return source ? source->getreadablename(source->source, name) : name;
}

long parameter_map_global_sourceevent_flags(symbol* type, symbol* name,
                                            const _midi_eventnotification* midi, long raw,
                                            double value, long flags, symbol* anyport) {
    const _parameter_map_source* const source = parameter_map_global_getsource(type);
    if (!source)
        return 2;
    // Only -1 stands for the type's own flags, so 0 is passed on as no flags. The event is handed
    // over by address, and the answer is read from its result afterwards.
    _parameter_map_sourceevent event = {
        type, name,   midi, raw, value, source, flags == -1 ? source->flags : (uint32_t)flags,
        0,    anyport};
    parameter_map_offer(&event);
    return event.result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
