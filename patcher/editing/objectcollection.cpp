// The objects that the user likes and used last.
#include "zub/objectcollection.h"

#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/qelem.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

namespace {
// Keeps named lists of symbols, newest first, in one collection for each "name space|kind" key. An
// addition looks its collection up, which makes it on first use, and puts the value at the front
// of the list. Only if that changed the list is the qelem set, so the write into the preferences
// happens later and several additions can share it. A save writes the whole table, and class
// initialisation reads it back through the same lookup.
struct objectcollection {
    object ob;
    _dictionary* lists; // from name to atom array
    qelem* save;
};
} // namespace

static zubclass* s_class;
static _hashtab* s_collections; // by "name space|kind"

// Limits the list "recent" alone; lists of other names grow without a bound here.
constexpr size_t recent_size = 20;

// All collections, into the small preferences, which write their file by themselves.
static void objectcollection_save() {
    _dictionary* const preferences = simpleprefs_dictionary();
    _dictionary* const all = preferences ? dictionary_new() : nullptr;
    if (!all)
        return;
    hashtab_funall(
        s_collections,
        (method) + [](_hashtab_entry* e, _dictionary* all) -> long {
            // A clone goes into the preferences, so that they don't share the live lists, which
            // later additions change.
            if (_dictionary* const copy = dictionary_clone(((objectcollection*)e->value)->lists))
                dictionary_appenddictionary(all, (symbol*)e->key, copy);
            return 0;
        },
        all);
    dictionary_appenddictionary(preferences, "objectcollection"_sym, all);
}

static objectcollection* lookup(symbol* key) {
    void* known = nullptr;
    // One return for two cases: without a table the result is null, and for a known key it is the
    // stored collection.
    if (!s_collections || !hashtab_lookup(s_collections, key, &known))
        return (objectcollection*)known;
    auto* const x = (objectcollection*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->lists = dictionary_new();
    x->save = qelem_new(x, (method)objectcollection_save);
    hashtab_storeflags(s_collections, key, x, KFLAG_REF);
    return x;
}

static objectcollection* objectcollection_lookup(symbol* name_space, symbol* kind) {
    const std::string key = std::string(name_space->name) + "|" + kind->name;
    // Keys are cut to at most 255 bytes, so longer ones that agree up to there share a collection.
    const long length = whole_characters(key.c_str(), std::min<long>((long)key.size(), 255));
    return lookup(gensym(key.substr(0, (size_t)length).c_str()));
}

// Whether the list changed.
static bool objectcollection_insert_limited(objectcollection* x, symbol* name, symbol* value) {
    if (value == ps_)
        return false;
    long count = 0;
    atom* atoms = nullptr;
    dictionary_getatoms(x->lists, name, &count, &atoms);
    // Works on a copy, because the entry that the atoms came from is replaced below.
    std::vector<atom> list(atoms, atoms + count);
    const auto is_value = [=](const atom& a) { return atom_getsym(&a) == value; };
    // Already in front: the order stays, and false spares the caller a save.
    if (!list.empty() && is_value(list.front()))
        return false;
    // Taking the old place out first keeps the value from being listed twice: adding c to a, b, c
    // gives c, a, b.
    std::erase_if(list, is_value);
    atom first;
    atom_setsym(&first, value);
    list.insert(list.begin(), first);
    // A 21st value pushes out the one at the end, which was used longest ago.
    if (name == "recent"_sym && list.size() > recent_size)
        list.resize(recent_size);
    if (_atomarray* const array = atomarray_new((long)list.size(), list.data()))
        dictionary_appendatomarray(x->lists, name, array);
    return true;
}

void objectcollection_addtext(symbol* name_space, symbol* kind, symbol* list, const char* text) {
    main_thread_only();
    objectcollection* const x = objectcollection_lookup(name_space, kind);
    if (x && objectcollection_insert_limited(x, list, gensym(text)))
        qelem_set(x->save);
}

void objectcollection_addobject(symbol* name_space, symbol* list, void* x) {
    main_thread_only();
    if (symbol* const name = object_classname(x))
        objectcollection_addtext(name_space, "newobj"_sym, list, name->name);
}

static void restore() {
    _dictionary* const saved = dictionary_in(simpleprefs_dictionary(), "objectcollection"_sym);
    for (const linklistelem* e = saved ? saved->order->head : nullptr; e; e = e->next) {
        auto* const entry = (_dictionary_entry*)e->thing;
        // Saved keys are used as they stand, so an entry without the separator, or one that holds
        // no dictionary, is passed over.
        if (!strchr(entry->key->name, '|') || !atomisdictionary(&entry->value))
            continue;
        if (objectcollection* const x = lookup(entry->key))
            dictionary_clone_to_existing((_dictionary*)entry->value.value.as_obj, x->lists);
    }
}

extern "C" void objectcollection_initclass() {
    if (s_class)
        return;
    s_class = class_new("objectcollection", nullptr, nullptr, sizeof(objectcollection), nullptr, 0);
    class_register("nobox"_sym, s_class);
    // The table has to exist before restore(), as lookup() makes nothing without it.
    s_collections = hashtab_new(0);
    restore();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
