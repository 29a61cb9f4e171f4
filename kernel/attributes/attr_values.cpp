// One attribute as a C value or a C array.

#include "kernel/attributes/values.h"
#include "kernel/object/object_attr.h"
#include "zub/attr.h"
#include "zub/class.h"

#include <algorithm>
#include <iterator>

// A getter that brings atoms of its own, against the rules, is understood all the same.
static bool take(const atom* atoms, atom* value) {
    // The getter was given `value` as its room. If `atoms` still points there, the atom is already
    // in place; otherwise the first one is copied over. There must be at least one. The constant
    // true lets the call end a chain of conditions.
    if (atoms != value)
        *value = *atoms;
    return true;
}

// The first atom of the value. False when there is none.
static bool first_atom(void* x, symbol* name, atom* value) {
    zubclass* c = class_of(x);
    if (!c || !name)
        return false;
    // Offers the caller's single atom as room for the answer, so that reading one value needs no
    // allocation.
    atom* atoms = value;
    long count = 1;
    void* attribute = attribute_find(x, c, name);
    if (!attribute) // an object box may have it inside
        return !object_attr_getvalueof(x, name, &count, &atoms) && count > 0 && take(atoms, value);

    // The object that holds the value, which need not be x itself.
    void* target = attribute_target(x, c, name);
    // The short way reads memory directly, without a call. It is open only to an attr_offset with
    // the standard getter and no filter, since a getter or filter of its own would be passed over.
    if (target && header_class(attribute) == g_attribute_classes[0]) {
        const auto* inside = (const attr_offset*)attribute;
        if (inside->a.get == (method)attr_offset_get && !inside->a.filter_get) {
            element_read(element_of(inside->a.type), (char*)target + inside->offset, value);
            return true;
        }
    }
    method get = attribute_getter(attribute);
    // Each step must succeed for the next to run: a getter, a result of 0, at least one atom, and
    // then the copy.
    return get && !get(target, attribute, &count, &atoms) && count > 0 && take(atoms, value);
}

// The counterpart of first_atom, with the same three ways: the general call for an attribute not
// found here, direct memory for a plain offset, and attribute_setvalue for the rest.
static long set_atom(void* x, symbol* name, atom* value) {
    zubclass* c = class_of(x);
    if (!c || !name)
        return KERR_GENERIC;
    void* attribute = attribute_find(x, c, name);
    if (!attribute)
        return object_attr_setvalueof(x, name, 1, value);
    if (header_class(attribute) == g_attribute_classes[0]) {
        const auto* inside = (const attr_offset*)attribute;
        // A setter or filter of its own must see the value, so either one rules out the direct
        // write.
        if (inside->a.set == (method)attr_offset_set && !inside->a.filter_set) {
            void* target = attribute_target(x, c, name);
            if (!target)
                return KERR_INVALID_PTR;
            element_write(element_of(inside->a.type), (char*)target + inside->offset, value);
            // The direct write goes past attribute_setvalue, so the change has to be reported
            // here, and after the memory holds the new value.
            attribute_modified(nullptr, x, target, attribute);
            return KERR_NONE;
        }
    }
    return attribute_setvalue(nullptr, x, name, attribute, 1, value);
}

// 0 stands both for a value of 0 and for one that could not be read. The getters for floats,
// symbols and objects answer 0.0 and null in the same way.
long object_attr_getlong(void* x, symbol* name) {
    atom a;
    if (!first_atom(x, name, &a))
        return 0;
    return element_long(&a);
}

long object_attr_setlong(void* x, symbol* name, long value) {
    // The atom lives on the stack and is good only until set_atom returns.
    atom a = {.type = ATYPE_LONG, .value = {.as_long = value}};
    return set_atom(x, name, &a);
}

double object_attr_getfloat(void* x, symbol* name) {
    atom a;
    return first_atom(x, name, &a) ? element_float(&a) : 0.0;
}

long object_attr_setfloat(void* x, symbol* name, double value) {
    atom a = {.type = ATYPE_FLOAT, .value = {.as_float = value}};
    return set_atom(x, name, &a);
}

symbol* object_attr_getsym(void* x, symbol* name) {
    atom a;
    return first_atom(x, name, &a) ? atom_getsym(&a) : nullptr;
}

long object_attr_setsym(void* x, symbol* name, symbol* value) {
    atom a;
    atom_setsym(&a, value);
    return set_atom(x, name, &a);
}

// Keeps the low eight bits with a sign: a stored 200 comes back as -56. object_attr_getchar_array
// gives 200 for it.
signed char object_attr_getchar(void* x, symbol* name) {
    return (signed char)object_attr_getlong(x, name);
}

long object_attr_setchar(void* x, symbol* name, signed char value) {
    return object_attr_setlong(x, name, value);
}

// The pointer is handed over as it stands in the atom; no copy is made for the caller.
void* object_attr_getobj(void* x, symbol* name) {
    atom a;
    return first_atom(x, name, &a) ? atom_getobj(&a) : nullptr;
}

long object_attr_setobj(void* x, symbol* name, void* value) {
    atom a;
    atom_setobj(&a, value);
    return set_atom(x, name, &a);
}

template <class T, class Convert>
static long get_array(void* x, symbol* name, long max, T* values, Convert convert) {
    // Zero and null ask for memory of the right size, which is freed below once the elements are
    // converted.
    long count = 0;
    atom* atoms = nullptr;
    if (!x || !name || !values || object_attr_getvalueof(x, name, &count, &atoms))
        return 0;
    // Fills at most `max` elements but returns the full count. For ten atoms and a `max` of 4 the
    // result is 10 and four values are written, so a caller must not read as many as the result
    // says.
    for (long i = 0; i < std::min(max, count); ++i)
        values[i] = (T)convert(atoms + i);
    sysmem_freeptr(atoms);
    return count;
}

template <class T, class Convert>
static long set_array(void* x, symbol* name, long count, const T* values, Convert convert) {
    if (!x || !name || !values)
        return KERR_GENERIC;
    // Up to 256 elements are meant to fit on the stack. atom_dynamic_start chooses between this
    // array and allocated memory, and atom_dynamic_end needs both pointers to know which it was.
    atom few[256];
    atom* atoms = atom_dynamic_start(few, std::size(few), count);
    if (!atoms)
        return KERR_OUT_OF_MEMORY;
    for (long i = 0; i < count; ++i)
        convert(atoms + i, values[i]);
    // A negative count converts nothing and is passed on as 0, an empty value.
    long result = object_attr_setvalueof(x, name, std::max(count, 0L), atoms);
    atom_dynamic_end(few, atoms);
    return result;
}

long object_attr_getlong_array(void* x, symbol* name, long max, long* values) {
    return get_array(x, name, max, values, atom_getlong);
}

long object_attr_setlong_array(void* x, symbol* name, long count, const long* values) {
    return set_array(x, name, count, values, atom_setlong);
}

// Elements are unsigned bytes: each number is cut to its low eight bits, so 300 arrives as 44.
long object_attr_getchar_array(void* x, symbol* name, long max, unsigned char* values) {
    return get_array(x, name, max, values, atom_getlong);
}

// Bytes above 127 become positive numbers, 200 and not -56, because the C type is unsigned.
long object_attr_setchar_array(void* x, symbol* name, long count, const unsigned char* values) {
    return set_array(x, name, count, values, atom_setlong);
}

// The atoms hold doubles, so digits that a float cannot keep are rounded away. The other direction
// is exact.
long object_attr_getfloat_array(void* x, symbol* name, long max, float* values) {
    return get_array(x, name, max, values, atom_getfloat);
}

long object_attr_setfloat_array(void* x, symbol* name, long count, const float* values) {
    return set_array(x, name, count, values, atom_setfloat);
}

long object_attr_getdouble_array(void* x, symbol* name, long max, double* values) {
    return get_array(x, name, max, values, atom_getfloat);
}

long object_attr_setdouble_array(void* x, symbol* name, long count, const double* values) {
    return set_array(x, name, count, values, atom_setfloat);
}

// Symbols are passed as pointers, with nothing for the caller to free.
long object_attr_getsym_array(void* x, symbol* name, long max, symbol** values) {
    return get_array(x, name, max, values, atom_getsym);
}

long object_attr_setsym_array(void* x, symbol* name, long count, symbol* const* values) {
    return set_array(x, name, count, values, atom_setsym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
