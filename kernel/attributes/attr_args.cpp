// Attributes given as creation arguments ("@name" and its values) or in a dictionary.

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/cleaning.h"
#include "kernel/containers/dictionary.h"
#include "kernel/object/class.h"
#include "kernel/object/object_attr.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <vector>

// Those who hear that an attribute changed may free the object. So whoever sets several looks
// before each whether it is still there.

static bool opens_group(const atom& a) {
    // A lone "@" opens no group and stays an ordinary value, as does a symbol atom that holds
    // null.
    return a.type == ATYPE_SYM && a.value.as_sym && a.value.as_sym->name[0] == '@' &&
           a.value.as_sym->name[1];
}

// How many atoms stand before the first group: 2 for 1 2 @size 5. Without a group it is the whole
// count, and a null array or a count of 0 or less gives the count back as it came.
long attr_args_offset(short count, atom* atoms) {
    return atoms && count > 0 ? std::find_if(atoms, atoms + count, opens_group) - atoms : count;
}

// Calls use(name, count, values) for each group.
template <class Use> static void for_each_group(short count, atom* atoms, Use use) {
    if (!atoms || count <= 0)
        return;
    atom* end = atoms + count;
    // Atoms before the first group are passed over. For 7 @size 10 20 @name, use gets "size" with
    // 2 values and then "name" with 0. With a count of 0 the values pointer may be the end of the
    // array and mustn't be read.
    for (atom* opening = std::find_if(atoms, end, opens_group); opening != end;) {
        atom* next = std::find_if(opening + 1, end, opens_group);
        use(gensym(opening->value.as_sym->name + 1), next - opening - 1, opening + 1);
        opening = next;
    }
}

void attr_args_process(void* x, short count, atom* atoms) {
    for_each_group(count, atoms, [x](symbol* name, long n, atom* values) {
        if (object_isnogood(x))
            return;
        // The values go out as a message with the attribute's name. A name that is refused is
        // reported, and the groups after it are still handled.
        if (object_attr_usercanset(x, name))
            object_method(x, name, n, values);
        else
            object_error(x, "\"%s\" is not a valid attribute argument", name->name);
    });
}

void attr_args_dictionary(_dictionary* d, short count, atom* atoms) {
    for_each_group(count, atoms, [d](symbol* name, long n, atom* values) {
        // A single value is stored as a plain atom and several together. A name without values
        // adds no entry.
        if (n == 1)
            dictionary_appendatom(d, name, values);
        else if (n)
            dictionary_appendatoms(d, name, n, values);
    });
}

static long attr_flags(void* attribute) {
    static symbol* getflags = gensym("getflags");
    // Flags of a plain attribute are read straight from its structure. Others, for which
    // attr_plain gives null, are asked with a message.
    const _attr* plain = attr_plain(attribute);
    return plain ? plain->flags : (long)object_method(attribute, getflags);
}

// Whether the attribute would keep an object that the dictionary owns, and frees before long. Only
// a setter of its own can know how to copy one.
static bool keeps_owned_object(const _dictionary_entry* entry, void* attribute, long count,
                               const atom* atoms) {
    static symbol* set_default = gensym("set_default");
    // Entries with either flag, and values without an object among them, need no such care and
    // pass.
    if (entry->flags & (KFLAG_REF | KFLAG_DATA) ||
        std::none_of(atoms, atoms + count, [](const atom& a) { return a.type == ATYPE_OBJ; }))
        return false;
    const _attr* plain = attr_plain(attribute);
    // The attribute's setter is compared with the default one that it names itself. An attribute
    // that isn't plain passes, too.
    return plain && plain->set == (method)object_method(attribute, set_default);
}

static long attr_dictionary_process_cb(_dictionary_entry* entry, void* x) {
    // The parameter_enable entry is left for object_attr_parameter_process, which runs after all
    // the others. Once the object is gone, the remaining entries fall through here.
    symbol* key = dictionary_entry_getkey(entry);
    if (object_isnogood(x) || key == common_sym(style) || key == common_sym(parameter_enable))
        return 0;
    void* attribute = object_attr_get(x, key);
    if (!attribute || (attr_flags(attribute) & ATTR_FLAG_NODICT))
        return 0;

    atom value;
    dictionary_entry_getvalue(entry, &value);
    // A single value is the usual case. As atoms points at value, the conversions below reach the
    // setter without further steps.
    long count = 1;
    atom* atoms = &value;
    if (value.type == ATYPE_OBJ && atomisatomarray(&value)) {
        // An attribute whose own "atomarray" attribute is nonzero gets the array as one object.
        // For others it is unpacked: an array of three atoms sets three values.
        if (!object_attr_getlong(attribute, common_sym(atomarray))) {
            atomarray_getatoms((_atomarray*)value.value.as_obj, &count, &atoms);
            std::for_each_n(atoms, count, [](atom& a) { string_toatom(&a); });
        }
    } else if (atomisstring(&value) || (value.type == ATYPE_SYM && !value.value.as_sym)) {
        // Strings become symbols, and a null symbol becomes the common empty one, so that setters
        // get a real symbol.
        atom_setsym(&value, value.type == ATYPE_SYM ? common_sym(empty) : atom_getsym(&value));
    } else if (atom_ismark(&value)) {
        attribute_marktotext(attribute, &value);
    }
    // A value that would leave the attribute with a dangling object is skipped without a message.
    if (!keeps_owned_object(entry, attribute, count, atoms))
        object_attr_setvalueof(x, key, count, atoms);
    return 0;
}

void object_attr_parameter_process(void* x, _dictionary* d) {
    symbol* name = common_sym(parameter_enable);
    // Both are needed: the object must have the attribute and the dictionary an entry for it.
    if (object_attr_get(x, name) && dictionary_hasentry(d, name))
        dictionary_getattribute(d, name, name, x);
}

static void clean(void* attribute) {
    static symbol* setflags = gensym("setflags");
    // A null attribute counts as one without flags, so names that can't be looked up do no harm.
    const long flags = attribute ? attr_flags(attribute) : 0;
    if (flags & ATTR_FLAG_TOUCHED)
        object_method(attribute, setflags, flags & ~(long)ATTR_FLAG_TOUCHED);
}

static void clean_all(_hashtab* attributes) {
    if (attributes)
        hashtab_funall(
            attributes, (method) + [](_hashtab_entry* entry, void*) { clean(entry->value); },
            nullptr);
}

// How many SharedCleaning objects are alive on this thread. They may be nested.
static thread_local long t_sharing;
static thread_local std::vector<_hashtab*> t_shared; // of classes

SharedCleaning::SharedCleaning() {
    ++t_sharing;
}

SharedCleaning::~SharedCleaning() {
    // An inner one leaves the tables to the outermost. With a hundred objects of one class in
    // between, the class's table is cleaned once instead of a hundred times.
    if (--t_sharing)
        return;
    for (_hashtab* const attributes : t_shared)
        clean_all(attributes);
    t_shared = {};
}

void object_attr_cleanall(void* x) {
    zubclass* const c = class_of(x);
    if (!c || c->flags & CLASS_FLAG_NOATTRIBUTES)
        return;
    // Without a hook for the names, the attributes are those in the object's own table and in its
    // class's. The object's is cleaned at once, since it may be gone when the sharing ends; the
    // class's can wait.
    if (!attribute_hook(c, c->attr_getnames_hook, common_sym(attr_getnames))) {
        clean_all(object_attributes(x));
        if (!t_sharing)
            clean_all(c->attributes);
        else if (std::find(t_shared.begin(), t_shared.end(), c->attributes) == t_shared.end())
            t_shared.push_back(c->attributes);
        return;
    }
    long count = 0;
    symbol** names = nullptr;
    // With a hook, the names have to be asked for and looked up one by one. The array of names is
    // freed here.
    object_attr_getnames(x, &count, &names);
    for (long i = 0; i < count; ++i)
        clean(object_attr_get(x, names[i]));
    sysmem_freeptr(names);
}

long attr_dictionary_process(void* x, _dictionary* d) {
    // Cleaning comes last, so that it also clears the touched flags set by the two steps before
    // it. Each step needs the object to have outlived the one before.
    dictionary_funall(d, (method)attr_dictionary_process_cb, x);
    if (!object_isnogood(x))
        object_attr_parameter_process(x, d);
    if (!object_isnogood(x))
        object_attr_cleanall(x);
    return KERR_NONE;
}

static long attr_dictionary_check_cb(_dictionary_entry* entry, void* x) {
    symbol* key = dictionary_entry_getkey(entry);
    // Reports entries that attr_dictionary_process would pass over for want of a usable attribute,
    // and sets nothing. This key is exempt.
    if (key == common_sym(hash_P))
        return 0;
    void* attribute = object_attr_get(x, key);
    if (!attribute || (attr_flags(attribute) & ATTR_FLAG_NODICT))
        object_error(x, "invalid attribute %s", key->name);
    return 0;
}

long attr_dictionary_check(void* x, _dictionary* d) {
    dictionary_funall(d, (method)attr_dictionary_check_cb, x);
    // The result is the same whether or not something was reported.
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
