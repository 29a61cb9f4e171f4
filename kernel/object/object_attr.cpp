/*
 * Finds, reads, sets and reports the attributes of an object by name. A name is looked up in the
 * object and, for an object box, in the object inside it. The getter or setter found is then
 * called on the attribute's target, which needn't be the object itself. After a set the change is
 * announced, unless the object was freed by it. Selectors that begin with get stand for reading,
 * and the dump functions cut off these three letters, read the value, send it to dumpout and free
 * the atoms.
 */
#include "kernel/object/object_attr.h"

#include "kernel/object/class.h"
#include "kernel/object/watch.h"
#include "kernel/upcalls.h"
#include "zub/commonsyms.h"
#include "zub/format.h"
#include "zub/hashtab.h"
#include "zub/legacy.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

// The flags forbid, so a set bit means no. An attribute that isn't a plain one is asked by message
// instead, and its answer is returned as it is.
static long user_may(void* attribute, long forbidden, symbol* question) {
    const _attr* plain = attr_plain(attribute);
    return plain ? !(plain->flags & forbidden) : (long)object_method(attribute, question);
}

static long user_may_get(void* attribute) {
    return user_may(attribute, ATTR_FLAG_USER_NOGET, common_sym(usercanget));
}

static long user_may_set(void* attribute) {
    return user_may(attribute, ATTR_FLAG_USER_NOSET, common_sym(usercanset));
}

// The result is kept in cache, with -1 for a class that has no such method, so that a failed
// search is remembered too. The -1 is also returned and must not be called. A relaxed store is
// enough for a lone pointer: threads that search at the same time only do the work twice.
method attribute_hook_lookup(zubclass* c, method& cache, symbol* selector) {
    messlist* entry = class_fastmess(c, selector);
    method found = entry && entry->function ? entry->function : (method)-1;
    __atomic_store_n(&cache, found, __ATOMIC_RELAXED);
    return found;
}

void* object_attr_get(void* x, symbol* name) {
    zubclass* c = class_of(x);
    return c ? attribute_find(x, c, name) : nullptr;
}

// Something without a class is its own target.
void* object_attr_gettarget(void* x, symbol* name) {
    zubclass* c = class_of(x);
    return c ? attribute_target(x, c, name) : x;
}

// The list belongs to the caller, who frees it with sysmem_freeptr. For a class without attributes
// count and names aren't written although the result is KERR_NONE, so they should be set to 0 and
// null before.
long object_attr_getnames(void* x, long* count, symbol*** names) {
    zubclass* c = class_of(x);
    if (!c || !count || !names)
        return KERR_GENERIC;
    if (c->flags & CLASS_FLAG_NOATTRIBUTES)
        return KERR_NONE;
    if (method listed = attribute_hook(c, c->attr_getnames_hook, common_sym(attr_getnames)))
        return (long)listed(x, count, names);

    long shared_count = 0, own_count = 0;
    symbol **shared = nullptr, **own = nullptr;
    hashtab_getkeys(c->attributes, &shared_count, &shared);
    hashtab_getkeys(object_attributes(x), &own_count, &own);
    // Joins both lists without duplicates. If the class has a and b and the object has b and c, b
    // is dropped from the second list and the result is a, b, c.
    if (own_count) {
        // Those that hide an attribute of the class are listed already.
        own_count =
            std::remove_if(own, own + own_count,
                           [&](symbol* name) { return hashtab_value(c->attributes, name); }) -
            own;
        auto* all = (symbol**)sysmem_newptr((shared_count + own_count) * sizeof(symbol*));
        if (all) {
            std::copy_n(shared, shared_count, all);
            std::copy_n(own, own_count, all + shared_count);
        }
        sysmem_freeptr(shared);
        shared = all;
        // When memory runs out the list is empty, and the result is still KERR_NONE.
        shared_count = all ? shared_count + own_count : 0;
    }
    sysmem_freeptr(own);
    *count = shared_count;
    *names = shared;
    return KERR_NONE;
}

// Messages.

static method named_by(_hashtab* attributes, symbol* selector, void** attribute, long* is_get) {
    *attribute = nullptr;
    *is_get = 0;
    if (!attributes)
        return nullptr;
    *is_get = !strncmp(selector->name, "get", 3);
    *attribute = hashtab_value(attributes, *is_get ? gensym(selector->name + 3) : selector);
    if (!*attribute)
        return nullptr;
    // May be null although the attribute was found. The attribute is left in place for the caller
    // then.
    return *is_get ? attribute_getter(*attribute) : attribute_setter(*attribute);
}

// The selector getattrint finds the attribute attrint and its getter, and attrint finds its
// setter. is_get tells which of the two it was.
method class_attr_method(zubclass* c, symbol* selector, void** attribute, long* is_get) {
    return named_by(c ? c->attributes : nullptr, selector, attribute, is_get);
}

method object_attr_method(void* x, symbol* selector, void** attribute, long* is_get) {
    zubclass* c = class_of(x);
    *attribute = nullptr;
    *is_get = 0;
    if (!c || c->flags & CLASS_FLAG_NOATTRIBUTES)
        return nullptr;
    // The class comes first. The object's own attributes are tried only if this gives no method,
    // and that second search overwrites both attribute and is_get.
    method found = class_attr_method(c, selector, attribute, is_get);
    return found ? found : named_by(object_attributes(x), selector, attribute, is_get);
}

// An object box answers for the object in it. `x` becomes that object then, and the box is
// returned.
static void* find_through_box(void*& x, symbol* name, void*& attribute) {
    // The box's own attributes win over those of the object inside. Null is returned both when x
    // has the attribute itself and when nobody has it, so the caller has to look at attribute to
    // tell these apart.
    zubclass* c = class_of(x);
    attribute = c ? attribute_find(x, c, name) : nullptr;
    if (attribute || !isnewex(x))
        return nullptr;
    void* box = x;
    void* inside = g_upcalls.jbox_get_object(box);
    attribute = object_attr_get(inside, name);
    if (!attribute)
        return nullptr;
    x = inside;
    return box;
}

// The getter may allocate the atoms, which the caller then frees. The target is worked out from x
// after the search, as x may have become the object in the box.
long object_attr_getvalueof(void* x, symbol* name, long* count, atom** atoms) {
    if (!x)
        return KERR_GENERIC;
    void* attribute;
    find_through_box(x, name, attribute);
    method get = attribute ? attribute_getter(attribute) : nullptr;
    return get ? (long)get(attribute_target(x, header_class(x), name), attribute, count, atoms)
               : (long)KERR_GENERIC;
}

long attribute_setvalue(void* box, void* x, symbol* name, void* attribute, long count,
                        atom* atoms) {
    method set = attribute_setter(attribute);
    if (!set)
        return KERR_GENERIC;
    void* target = attribute_target(x, header_class(x), name);
    const ObjectWatch there(x); // a value may be heard, and free it
    const long result = (long)set(target, attribute, count, atoms);
    // Depends only on the object being alive, not on the setter's result. If it is gone, target
    // and attribute mustn't be touched any more.
    if (there)
        attribute_modified(box, x, target, attribute);
    return result;
}

long object_attr_setvalueof(void* x, symbol* name, long count, atom* atoms) {
    if (!x)
        return KERR_GENERIC;
    void* attribute;
    void* box = find_through_box(x, name, attribute);
    return attribute ? attribute_setvalue(box, x, name, attribute, count, atoms)
                     : (long)KERR_GENERIC;
}

// An attribute that doesn't exist can't be read either: 0.
long object_attr_usercanget(void* x, symbol* name) {
    void* attribute = object_attr_get(x, name);
    return attribute ? user_may_get(attribute) : 0;
}

long object_attr_usercanset(void* x, symbol* name) {
    void* attribute = object_attr_get(x, name);
    return attribute ? user_may_set(attribute) : 0;
}

// Reporting values.

void* object_attr_getdump(void* x, symbol* selector, long, atom*) {
    method dumpout = zgetfn(x, common_sym(dumpout));
    // The name starts at the fourth character, so a shorter selector would be read past its end.
    if (!dumpout || strlen(selector->name) < 3)
        return nullptr;
    symbol* name = gensym(selector->name + 3);
    long count = 0;
    atom* atoms = nullptr;
    // The result isn't looked at. If there is no such attribute, count stays 0 and dumpout gets
    // the name without atoms, unlike in object_attr_dumpout, which sends nothing then.
    object_attr_getvalueof(x, name, &count, &atoms);
    if (count > INT16_MAX)
        object_error(x, "message too long: %ld atoms", count);
    else
        dumpout(x, name, count, atoms);
    sysmem_freeptr(atoms);
    return nullptr;
}

long object_attr_dumpout(void* x, symbol* selector, long, atom*) {
    // Needs get and at least one more character.
    if (strncmp(selector->name, "get", 3) || !selector->name[3])
        return KERR_GENERIC;
    char name[256];
    snprintf(name, sizeof(name), "%s", selector->name + 3);
    long count = 0;
    atom* atoms = nullptr;
    const long result = object_attr_getvalueof(x, gensym(name), &count, &atoms);
    // Sent as a message, and only if the value could be read. The atoms are freed afterwards in
    // either case.
    if (!result)
        object_method(x, common_sym(dumpout), gensym(name), count, atoms);
    sysmem_freeptr(atoms);
    return result ? KERR_GENERIC : KERR_NONE;
}

// Runs once for each attribute of the class and adds a method such as getattrint for it.
// Attributes that the user may not read are passed over.
static long class_dumpout_wrap_fn(void* attribute, zubclass* c) {
    auto* name = (symbol*)object_method(attribute, common_sym(getname));
    if (!name || !user_may_get(attribute))
        return 0;
    char selector[256];
    snprintf(selector, sizeof(selector), "get%s", name->name);
    return class_addmethod(c, (method)object_attr_dumpout, selector, ATYPE_GIMME, 0);
}

long class_dumpout_wrap(zubclass* c) {
    if (!c || !c->attributes)
        return KERR_GENERIC;
    // Covers the attributes that are in the table now. Those added later get no such method, so
    // this belongs after the last of them.
    hashtab_objfunall(c->attributes, (method)class_dumpout_wrap_fn, c);
    return KERR_NONE;
}

// Announces a change without setting anything. Only x itself is searched, not an object in a box.
long object_attr_touch(void* x, symbol* name) {
    void* attribute = object_attr_get(x, name);
    if (!attribute)
        return KERR_GENERIC;
    attribute_touch(attribute);
    return object_notify(x, common_sym(attr_modified), attribute);
}

long object_attr_touch_parse(void* x, const char* names) {
    // Room for 256 atoms on the stack. As count and atoms are set beforehand, atom_setparse fills
    // this buffer and there is nothing to free.
    atom buffer[256];
    atom* atoms = buffer;
    long count = 256;
    const long result = atom_setparse(&count, &atoms, names);
    // Nothing is touched if the text can't be parsed. Atoms that aren't symbols are skipped, so
    // attrint 5 attrsym touches two attributes, and unknown names have no effect on the result.
    for (long i = 0; !result && i < count; ++i)
        if (atoms[i].type == ATYPE_SYM)
            object_attr_touch(x, atoms[i].value.as_sym);
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
