/*
 * Keeps values by key in one dictionary per patcher, plus one that holds everywhere. Setting and
 * removing touch just the dictionary of the given patcher, while reading climbs from the patcher
 * through its parents and ends at the common one.
 */
#include "kernel/checks.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/defaults.h"
#include "zub/dictionary.h"
#include "zub/obex.h"
#include "zub/symbol.h"

#include <algorithm>

static _dictionary* s_everywhere;

static bool is_everywhere(void* patcher) {
    return patcher == (void*)-1;
}

// Kept in the patcher's extension, so that a later patcher at its address doesn't find them.
static _dictionary* values_of(void* patcher, bool make) {
    // Has to come first: -1 is a mark and no object, so it must not reach the obex calls.
    if (is_everywhere(patcher)) {
        if (!s_everywhere && make)
            s_everywhere = dictionary_new();
        return s_everywhere;
    }
    symbol* key = gensym("##patcherdefaults##");
    void* values = nullptr;
    object_obex_lookup(patcher, key, &values);
    // Only a setter asks for a missing dictionary to be made; reading and removing leave the
    // patcher as it is.
    if (!values && make) {
        values = dictionary_new();
        object_obex_store(patcher, key, values);
    }
    return (_dictionary*)values;
}

long patcher_setdefault(void* patcher, symbol* key, long argc, atom* argv) {
    main_thread_only();
    _dictionary* values = values_of(patcher, true);
    return values ? dictionary_appendatoms(values, key, argc, argv) : (long)KERR_GENERIC;
}

static bool get(void* patcher, symbol* key, long* argc, atom* atoms) {
    _dictionary* values = values_of(patcher, false);
    atom* found = nullptr;
    if (!values || dictionary_getatoms(values, key, argc, &found))
        return false;
    // argc only reports the number of atoms and isn't read as a limit, so the caller has to
    // provide enough room.
    std::copy_n(found, *argc, atoms);
    return true;
}

long patcher_getdefault(void* patcher, symbol* key, long* argc, atom* atoms) {
    main_thread_only();
    *argc = 0;
    // Begins with the patcher itself, so its own value hides those further out. A null patcher
    // goes straight to the common values.
    for (void* each = patcher; each && !is_everywhere(each);
         each = object_attr_getobj(each, common_sym(parentpatcher)))
        if (get(each, key, argc, atoms))
            return KERR_NONE;
    return get((void*)-1, key, argc, atoms) ? KERR_NONE : KERR_GENERIC;
}

long patcher_removedefault(void* patcher, symbol* key) {
    main_thread_only();
    _dictionary* values = values_of(patcher, false);
    // Looks only at this patcher: a key that is set on a parent gives an error here and stays
    // there.
    return values && dictionary_hasentry(values, key) ? dictionary_deleteentry(values, key)
                                                      : (long)KERR_GENERIC;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
