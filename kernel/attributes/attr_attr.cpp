// Attributes of attributes, and what one object keeps about its attributes: which are disabled,
// hidden or frozen.

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/values.h"
#include "kernel/containers/atomlist.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/watch.h"
#include "kernel/text/format.h"
#include "kernel/upcalls.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/symbol.h"

#include <cstdarg>

// Whoever hears of a new attribute may free the object: that counts as a failure here.

long object_attr_enforcelocal(void* x, symbol* name) {
    // A nonzero result of hashtab_lookup means that the name is not there, so the negated call
    // lets a name already in the object's own table through as done, without a second clone.
    void *own = nullptr, *known;
    if (!object_obex_lookup(x, common_sym(attributes), &own) && own &&
        !hashtab_lookup((_hashtab*)own, name, &known))
        return KERR_NONE;
    void* attribute = object_attr_get(x, name);
    // Null has two causes here, no attribute of that name or a clone that failed, and both end at
    // the error line below.
    if (void* copy = attribute ? object_clone(attribute) : nullptr) {
        // The watch has to stand before object_addattr runs, or a free during that call would go
        // unnoticed. Afterwards owner.x is tested and x itself is not touched again.
        ObjectWatch owner(x);
        const long result = object_addattr(x, copy);
        // A refused copy still belongs to this function, so it goes here.
        if (result)
            object_free(copy);
        return owner.x ? result : (long)KERR_GENERIC;
    }
    error("object_attr_enforcelocal: could not enforce %s in %s", name ? name->name : "",
          object_classname(x)->name);
    return KERR_GENERIC;
}

// Describes the object's own copy of the attribute. Without the local copy made first, the
// description could land on an attribute of the class and show in its other objects. On failure
// `attribute` is not freed here; add() does that for the callers below.
long object_attr_addattr(void* x, symbol* name, void* attribute) {
    if (object_attr_enforcelocal(x, name))
        return KERR_GENERIC;
    // Looked up after the local copy was made, because the attribute to describe is now that copy
    // and not the one found before.
    void* described = object_attr_get(x, name);
    return described ? object_addattr(described, attribute) : (long)KERR_GENERIC;
}

// No copy is made here: the description goes onto the attribute of the class itself, so it counts
// for whatever shares that attribute.
long class_attr_addattr(zubclass* c, symbol* name, void* attribute) {
    void* described = class_attr_get(c, name);
    return described ? object_addattr(described, attribute) : (long)KERR_GENERIC;
}

// Two lookups in a row: an attribute is an object too, so the second asks it for an attribute of
// its own. Null when either is missing.
void* object_attr_attr_get(void* x, symbol* name, symbol* attrname) {
    void* described = object_attr_get(x, name);
    return described ? object_attr_get(described, attrname) : nullptr;
}

void* class_attr_attr_get(zubclass* c, symbol* name, symbol* attrname) {
    void* described = class_attr_get(c, name);
    return described ? object_attr_get(described, attrname) : nullptr;
}

// These four pass a missing attribute on as null, which gives KERR_GENERIC.

long object_attr_attr_setvalueof(void* x, symbol* name, symbol* attrname, long count, atom* atoms) {
    // The attribute stands where an object is expected, so the usual value calls do the work. No
    // local copy is made first: the value lands on whichever attribute object_attr_get finds.
    return object_attr_setvalueof(object_attr_get(x, name), attrname, count, atoms);
}

long class_attr_attr_setvalueof(zubclass* c, symbol* name, symbol* attrname, long count,
                                atom* atoms) {
    return object_attr_setvalueof(class_attr_get(c, name), attrname, count, atoms);
}

// A caller that passes a count of 0 and null atoms gets memory of its own and gives it back with
// sysmem_freeptr, as object_attr_freeze does with the values it reads.
long object_attr_attr_getvalueof(void* x, symbol* name, symbol* attrname, long* count,
                                 atom** atoms) {
    return object_attr_getvalueof(object_attr_get(x, name), attrname, count, atoms);
}

long class_attr_attr_getvalueof(zubclass* c, symbol* name, symbol* attrname, long* count,
                                atom** atoms) {
    return object_attr_getvalueof(class_attr_get(c, name), attrname, count, atoms);
}

// A value that cannot be read comes back as 0, so the result does not tell a missing attribute
// from one that holds 0. object_attr_getdisabled and object_attr_getvalueof_frozen build on that.
long object_attr_attr_getlong(void* x, symbol* name, symbol* attrname) {
    return object_attr_getlong(object_attr_get(x, name), attrname);
}

symbol* object_attr_attr_getsym(void* x, symbol* name, symbol* attrname) {
    return object_attr_getsym(object_attr_get(x, name), attrname);
}

// New attributes with a first value. The attribute is freed when nobody takes it.

template <class Add> static long add(void* attribute, Add adding) {
    // A constructor that failed hands null on to here, so neither the functions that build
    // attributes nor the lambdas need a check of their own.
    if (!attribute)
        return KERR_GENERIC;
    long result = adding(attribute);
    // Ownership ends here either way: the class or object has taken the attribute, or it is freed.
    // Callers must not use the pointer after a nonzero result.
    if (result)
        object_free(attribute);
    return result;
}

static long add_to_class(zubclass* c, void* attribute) {
    return add(attribute, [c](void* a) { return class_addattr(c, a); });
}

static long add_to_object(void* x, void* attribute) {
    return add(attribute, [x](void* a) { return object_addattr(x, a); });
}

// The lambda holds the bare `name` pointer. That is enough because add() calls it before
// returning, while the caller's text still stands.
static long add_to_class_attr(zubclass* c, const char* name, void* attribute) {
    return add(attribute, [=](void* a) { return class_attr_addattr(c, gensym(name), a); });
}

// This goes through object_attr_addattr, so x gets its own copy of the attribute `name` even when
// the description is refused afterwards.
static long add_to_object_attr(void* x, const char* name, void* attribute) {
    return add(attribute, [=](void* a) { return object_attr_addattr(x, gensym(name), a); });
}

// The result is that of class_addattr, or KERR_GENERIC when the attribute could not be made. The
// atoms are its first value.
long class_addattr_atoms(zubclass* c, const char* name, symbol* type, long flags, long count,
                         atom* atoms) {
    return add_to_class(c, attribute_new_atoms(name, type, flags, count, atoms));
}

long class_addattr_parse(zubclass* c, const char* name, symbol* type, long flags,
                         const char* text) {
    return add_to_class(c, attribute_new_parse(name, type, flags, text));
}

long class_addattr_format(zubclass* c, const char* name, symbol* type, long flags,
                          const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    // The text is formed inside this call, so the argument list can be ended before the attribute
    // is added.
    void* attribute = attribute_new_format_valist(name, type, flags, format, arguments);
    va_end(arguments);
    return add_to_class(c, attribute);
}

// The new attribute belongs to this one object, unlike that of class_addattr_atoms.
long object_addattr_atoms(void* x, const char* name, symbol* type, long flags, long count,
                          atom* atoms) {
    return add_to_object(x, attribute_new_atoms(name, type, flags, count, atoms));
}

long object_addattr_parse(void* x, const char* name, symbol* type, long flags, const char* text) {
    return add_to_object(x, attribute_new_parse(name, type, flags, text));
}

long object_addattr_format(void* x, const char* name, symbol* type, long flags, const char* format,
                           ...) {
    va_list arguments;
    va_start(arguments, format);
    void* attribute = attribute_new_format_valist(name, type, flags, format, arguments);
    va_end(arguments);
    return add_to_object(x, attribute);
}

// `name` is the attribute described and `attrname` the new one that describes it. Both are plain
// texts, so the compiler does not notice when they are swapped.
long class_attr_addattr_atoms(zubclass* c, const char* name, const char* attrname, symbol* type,
                              long flags, long count, atom* atoms) {
    return add_to_class_attr(c, name, attribute_new_atoms(attrname, type, flags, count, atoms));
}

long class_attr_addattr_parse(zubclass* c, const char* name, const char* attrname, symbol* type,
                              long flags, const char* text) {
    return add_to_class_attr(c, name, attribute_new_parse(attrname, type, flags, text));
}

long class_attr_addattr_format(zubclass* c, const char* name, const char* attrname, symbol* type,
                               long flags, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    // Here `attrname` names the new attribute; `name` is needed later, when add_to_class_attr
    // looks for its place.
    void* attribute = attribute_new_format_valist(attrname, type, flags, format, arguments);
    va_end(arguments);
    return add_to_class_attr(c, name, attribute);
}

// The first description given to an attribute of the class also gives x a local copy of that
// attribute; later ones find the copy in the object's table.
long object_attr_addattr_atoms(void* x, const char* name, const char* attrname, symbol* type,
                               long flags, long count, atom* atoms) {
    return add_to_object_attr(x, name, attribute_new_atoms(attrname, type, flags, count, atoms));
}

long object_attr_addattr_parse(void* x, const char* name, const char* attrname, symbol* type,
                               long flags, const char* text) {
    return add_to_object_attr(x, name, attribute_new_parse(attrname, type, flags, text));
}

long object_attr_addattr_format(void* x, const char* name, const char* attrname, symbol* type,
                                long flags, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    void* attribute = attribute_new_format_valist(attrname, type, flags, format, arguments);
    va_end(arguments);
    return add_to_object_attr(x, name, attribute);
}

// Disabled

static symbol* s_disabledattrs() {
    // The symbol is made at the first call and kept, so later calls skip the search in the symbol
    // table.
    static symbol* name = gensym("disabledattrs");
    return name;
}

// Null means that nothing was ever disabled or enabled through this object, which is not the same
// as an empty table: object_attr_getdisabled then looks elsewhere.
static _hashtab* disabled_table(void* x) {
    void* table = nullptr;
    object_obex_lookup(x, s_disabledattrs(), &table);
    return (_hashtab*)table;
}

// Asks three places in order: the object's table, for a box the table of the object inside, and
// last the attribute's own "disabled". The first table found answers alone. If it holds just "a",
// a question about "b" gives 0, even when "b" has a "disabled" of 1.
long object_attr_getdisabled(void* x, symbol* name) {
    _hashtab* table = disabled_table(x);
    if (!table && class_is_ui(object_class(x)))
        table = disabled_table(g_upcalls.jbox_get_object(x));
    if (!table)
        return object_attr_attr_getlong(x, name, common_sym(disabled)) != 0;
    // Starts at 0, so a name that the table does not hold counts as enabled.
    long disabled = 0;
    hashtab_lookuplong(table, name, &disabled);
    return disabled != 0;
}

long object_attr_setdisabled(void* x, symbol* name, long disabled) {
    // A name without an attribute is refused before any table is made.
    void* attribute = object_attr_get(x, name);
    if (!attribute)
        return KERR_GENERIC;
    // Looks at x alone, not at the object inside a box. Once a box has a table of its own, that
    // table hides the inner one from object_attr_getdisabled.
    _hashtab* table = disabled_table(x);
    if (!table) {
        table = hashtab_new(3);
        if (!table)
            return KERR_GENERIC;
        // The entries are numbers and not objects, so the table is marked as plain data before it
        // is put to use.
        hashtab_flags(table, KFLAG_DATA);
        // After a successful store the table stays with the object. Only a refused one is freed
        // here.
        if (object_obex_store(x, s_disabledattrs(), table)) {
            object_free(table);
            return KERR_GENERIC;
        }
    }
    // Any nonzero value is kept as 1, so a 5 is stored and read back as 1.
    hashtab_storelong(table, name, disabled != 0);
    // Told after the table has changed, so a listener that asks object_attr_getdisabled gets the
    // new state.
    object_notify(x, common_sym(attr_setdisabled), attribute);
    return KERR_NONE;
}

// Hidden

long object_attr_setinvisible(void* x, symbol* name, long invisible) {
    void* attribute = object_attr_get(x, name);
    if (!attribute)
        return KERR_GENERIC;
    atom value;
    atom_setlong(&value, invisible);
    // Both branches below can reach listeners, and so can end the object. The watch covers them
    // until the check before the notification.
    ObjectWatch owner(x);
    // An attribute that already has "invisible" just gets the new value. Otherwise one is added as
    // a char, and that way also gives x a local copy of the attribute.
    if (object_attr_get(attribute, common_sym(invisible))) {
        object_attr_setvalueof(attribute, common_sym(invisible), 1, &value);
    } else if (long result = add_to_object_attr(
                   x, name->name, attribute_new_atoms("invisible", common_sym(char), 0, 1, &value)))
        return result;
    if (!owner.x)
        return KERR_GENERIC;
    object_notify(x, common_sym(attr_setinvisible), attribute);
    return KERR_NONE;
}

// Frozen

static symbol* s_freezevalue() {
    static symbol* name = gensym("freezevalue");
    return name;
}

// Texts and dictionaries change or go with what they are values of: copies take their places. Null
// when there are none.
static _atomarray* copy_objects(long count, atom* atoms) {
    _atomarray* copies = nullptr;
    // Works in the caller's array: each text, dictionary or atom array is replaced there by its
    // clone, and the same atom is listed in `copies`. For 1, a dictionary and a symbol, the second
    // atom changes and the list has one entry.
    for (atom* a = atoms; a < atoms + count; ++a) {
        if (!atomisstring(a) && !atomisdictionary(a) && !atomisatomarray(a))
            continue;
        atom_setobj(a, object_clone(atom_getobj(a)));
        // Made at the first object found, so a value of plain numbers and symbols costs no array.
        // The flag makes the array the owner of the clones: freeing it frees them.
        if (!copies && (copies = atomarray_new(0, nullptr)))
            atomarray_flags(copies, ATOMARRAY_FLAG_FREECHILDREN);
        atomarray_appendatom(copies, a);
    }
    return copies;
}

long object_attr_freeze(void* x, symbol* name, long frozen) {
    static symbol* s_attr_freeze = gensym("attr_freeze");
    void* attribute = object_attr_get(x, name);
    if (!attribute)
        return KERR_GENERIC;
    // Tells whether "frozen" exists, not what it holds. A thawed attribute keeps it with the value
    // 0, so freezing it again takes the branch that sets and not the one that adds.
    bool frozen_before = object_attr_get(attribute, common_sym(frozen));
    // Thawing what was never frozen is an error, and no attributes are added for it.
    if (!frozen_before && !frozen)
        return KERR_GENERIC;

    long count = 0;
    atom* atoms = nullptr;
    // Reads the live value, even while an older one is frozen, so a second freeze takes over what
    // the attribute holds now.
    object_attr_getvalueof(x, name, &count, &atoms);
    // Comes before the atoms are stored, so the frozen value points at the clones and not at
    // objects still in use.
    _atomarray* const copies = frozen ? copy_objects(count, atoms) : nullptr;
    long result = KERR_NONE;
    ObjectWatch owner(x);
    if (frozen_before) {
        if (frozen)
            object_attr_setvalueof(attribute, s_freezevalue(), count, atoms);
        // Set after the value, so a reader that sees the flag also finds the value that goes with
        // it. Thawing leaves the old freezevalue in place; with the flag at 0 it is not read.
        object_attr_setlong(attribute, common_sym(frozen), frozen);
    } else {
        atom flag;
        atom_setlong(&flag, frozen);
        // The value is added before the flag for the same reason: object_attr_getvalueof_frozen
        // goes by the flag and then expects a value.
        result = object_attr_addattr_atoms(x, name->name, "freezevalue", common_sym(atom), 0, count,
                                           atoms);
        if (!result && owner.x)
            result =
                object_attr_addattr_atoms(x, name->name, "frozen", common_sym(char), 0, 1, &flag);
    }
    // Frees the array of atoms alone. The clones they point at are still held by `copies`.
    sysmem_freeptr(atoms);
    // The clones must live as long as the frozen value points at them, so on success they are
    // stored with the attribute. If the object is gone or an attribute was refused, nothing else
    // holds them and they are freed.
    if (copies && (!owner.x || result))
        object_free(copies);
    else if (copies)
        object_obex_store(object_attr_get(x, name), s_freezevalue(), copies);
    if (!owner.x)
        return KERR_GENERIC;
    // Listeners hear of a change that is complete, with the value, the flag and the clones in
    // place.
    if (!result)
        object_notify(x, s_attr_freeze, attribute);
    return result;
}

long object_attr_getvalueof_frozen(void* x, symbol* name, long frozen_only, long* count,
                                   atom** atoms) {
    // A flag of 0 and a missing flag read alike, and both lead to the live value. With
    // `frozen_only` set they give KERR_GENERIC instead, and count and atoms stay untouched.
    if (object_attr_attr_getlong(x, name, common_sym(frozen)))
        return object_attr_attr_getvalueof(x, name, s_freezevalue(), count, atoms);
    return frozen_only ? (long)KERR_GENERIC : object_attr_getvalueof(x, name, count, atoms);
}

// Enumerated values that can be chosen

static symbol* s_enumenabled() {
    static symbol* name = gensym("enumenabled");
    return name;
}

// One dictionary for each object holds the lists, keyed by attribute name. Without that dictionary
// the result is KERR_GENERIC, so a caller can tell "no list was set" from a list.
long object_attr_getenumenabled(void* x, symbol* name, long* count, atom** atoms) {
    void* enabled = nullptr;
    object_obex_lookup(x, s_enumenabled(), &enabled);
    return enabled ? dictionary_copyatoms((_dictionary*)enabled, name, count, atoms)
                   : (long)KERR_GENERIC;
}

// The dictionary is made at the first call. Unlike object_attr_setdisabled, this neither asks
// whether the attribute exists nor notifies.
long object_attr_setenumenabled(void* x, symbol* name, long count, atom* atoms) {
    void* enabled = nullptr;
    object_obex_lookup(x, s_enumenabled(), &enabled);
    if (!enabled) {
        enabled = dictionary_new();
        if (!enabled)
            return KERR_GENERIC;
        // From here on the object keeps the dictionary; a refused one is freed so that it does not
        // stay behind.
        if (object_obex_store(x, s_enumenabled(), enabled)) {
            object_free(enabled);
            return KERR_GENERIC;
        }
    }
    return dictionary_appendatoms((_dictionary*)enabled, name, count, atoms);
}

// Arguments of the patcher

long object_replaceargs(void* x, long count, atom* atoms, char marker, long flag) {
    // The arguments come from the patcher that holds x, so an object outside a patcher gives an
    // error and its atoms stay as they are.
    void* const patcher = patcher_around(x);
    if (!patcher)
        return KERR_GENERIC;
    long argc = 0;
    atom* argv = nullptr;
    object_attr_getvalueof(patcher, common_sym(arguments), &argc, &argv);
    // Changes the caller's atoms in place, one by one. When the patcher has no arguments, argc is
    // 0 and argv null, and the loop still runs with those.
    for (long i = 0; i < count; ++i)
        atom_replacearg(atoms + i, argc, argv, marker, (char)flag, 0);
    // The array was made for this call, and it is needed until the last atom has been replaced.
    sysmem_freeptr(argv);
    return KERR_NONE;
}

// Kept for old patchers

long object_attr_obsolete_getter(void* x, void* attribute, long* count, atom** atoms) {
    *count = 0;
    *atoms = nullptr;
    // Success with no atoms: a reader sees an empty value and not an error.
    return KERR_NONE;
}

// Accepts any value and drops it, so a patcher that still sets the attribute gets no error.
long object_attr_obsolete_setter(void* x, void* attribute, long count, atom* atoms) {
    return KERR_NONE;
}

// Takes whatever arguments the old message had; null is the answer to each call.
void* object_method_obsolete(void* x, ...) {
    return nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
