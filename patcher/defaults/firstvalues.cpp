// The dictionaries with the first values of an object's attributes: one for each class, and others
// for patchers that have defaults of their own.

#include "kernel/attributes/attributevalue.h"
#include "kernel/containers/dictionary.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/defaults.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

// Runs for one attribute of the class: e->key is its name, e->value the attribute object. Its
// first value goes into the class's prototype under that same name.
static void class_attr_prototype_cb(_hashtab_entry* e, zubclass* c) {
    // "default" is asked first, and the return at the end of the body stops the loop at the first
    // source that exists. An attribute with both is therefore not registered for its
    // "defaultname".
    for (symbol* source : {"default"_sym, "defaultname"_sym}) {
        if (!object_attr_get(e->value, source))
            continue;
        const AttributeValue value(e->value, source);
        if (value.count > 0)
            dictionary_appendatoms(dictionary_prototypefromclass(c), (symbol*)e->key, value.count,
                                   value.atoms);
        if (source == "defaultname"_sym)
            defaults_register(c, e->value);
        return;
    }
}

int class_buildprototype(zubclass* c) {
    if (c->attributes)
        hashtab_funall(c->attributes, (method)class_attr_prototype_cb, c);
    return 0;
}

// A class without a prototype gives an empty dictionary. Null means that cloning or making one
// failed.
void* class_cloneprototype(zubclass* c) {
    auto* const prototype = (_dictionary*)class_extra_lookup(c, common_sym(prototype));
    _dictionary* const d = prototype ? dictionary_clone(prototype) : dictionary_new();
    if (d)
        dictionary_readonly(d, 1);
    return d;
}

// Null tells the caller to fall back on the class's own prototype, as
// dictionary_copyunique_defaults does.
void* jpatcher_getoverriddenprototype(_jpatcher* x, zubclass* c) {
    void *defaults = nullptr, *cache = nullptr, *prototype = nullptr;
    object_obex_lookup(x, "defaults"_sym, &defaults);
    if (!defaults)
        return nullptr;
    // The patcher keeps one table, keyed by class name. A prototype is built on the first request
    // for a class and shared afterwards, so callers copy from it and don't free it.
    object_obex_lookup(x, "overriddenprototypes"_sym, &cache);
    if (!cache) {
        cache = hashtab_new(0);
        if (!cache)
            return nullptr;
        object_obex_store(x, "overriddenprototypes"_sym, cache);
    }
    if (!hashtab_lookup((_hashtab*)cache, c->name, &prototype))
        return prototype;
    // A failure isn't stored, so the next request for this class tries again.
    prototype = object_method(defaults, "createoverriddenprototype"_sym, c);
    if (!prototype)
        return nullptr;
    // The patcher goes in as a reference, since it must not be freed along with the prototype.
    dictionary_appendobject_flags((_dictionary*)prototype, common_sym(hash_P), x, KFLAG_REF);
    hashtab_store((_hashtab*)cache, c->name, prototype);
    return prototype;
}

// What the class began with when the patcher was written.
static bool append_legacy(_dictionary* d, zubclass* c, symbol* name) {
    long count = 0;
    atom* atoms = nullptr;
    const bool found = class_attr_get(c, name) &&
                       !class_attr_attr_getvalueof(c, name, "legacydefault"_sym, &count, &atoms) &&
                       count > 0;
    if (found)
        dictionary_appendatoms(d, name, count, atoms);
    // Whatever was handed over is freed, also when the count is 0 and nothing was found.
    if (atoms)
        sysmem_freeptr(atoms);
    return found;
}

// What d already holds wins, then the legacy default when the patcher isn't a modern one, then the
// source. With a "fontsize" of 20 in d and 12 in the source, 20 stays.
int dictionary_copyunique_defaults(void* dictionary, zubclass* c) {
    auto* const d = (_dictionary*)dictionary;
    auto* const patcher = (_jpatcher*)common_sym(hash_P)->thing;
    auto* source =
        patcher ? (_dictionary*)object_method(patcher, "getoverriddenprototype"_sym, c) : nullptr;
    if (!source)
        source = (_dictionary*)class_extra_lookup(c, common_sym(prototype));
    if (!d || !source)
        return 0;
    const bool legacy = !jpatcher_dictionary_modernui(nullptr);
    for (const linklistelem* e = source->order->head; e; e = e->next) {
        auto* const entry = (_dictionary_entry*)e->thing;
        if (dictionary_hasentry(d, entry->key) || (legacy && append_legacy(d, c, entry->key)))
            continue;
        atom value = entry->value;
        // Plain atoms are copied with their flags. So is the patcher under the hash_P key: it must
        // not be cloned, and its reference flag has to come along.
        if (value.type != ATYPE_OBJ || entry->key == common_sym(hash_P)) {
            dictionary_appendatom_flags(d, entry->key, &value, (long)entry->flags);
            continue;
        }
        // An object needs a clone, as otherwise two dictionaries would hold, and later free, the
        // same one.
        value.value.as_obj = object_clone(value.value.as_obj);
        if (!value.value.as_obj)
            cpost("dictionary_copyunique_defaults_cb: non-clonable entity for key %s; class is %s",
                  entry->key->name,
                  entry->value.value.as_obj ? object_classname(entry->value.value.as_obj)->name
                                            : "<NULL>");
        dictionary_appendatom(d, entry->key, &value);
    }
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
