// One attribute as a C value or a C array.

#include "kernel/attributes/attributes.h"
#include "zub/atom.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <iterator>

// The first atom of the value; without one an atom of type ATYPE_NOTHING.
static atom first_atom(void* x, symbol* name) {
    atom own = {};
    atom* atoms = &own;
    long count = 1;
    if (!x || !name || object_attr_getvalueof(x, name, &count, &atoms) || count < 1)
        return {};
    return *atoms;
}

static long set_atom(void* x, symbol* name, atom* value) {
    return x && name ? object_attr_setvalueof(x, name, 1, value) : (long)KERR_GENERIC;
}

long object_attr_getlong(void* x, symbol* name) {
    atom a = first_atom(x, name);
    return a.type == ATYPE_NOTHING ? 0 : atom_getlong(&a);
}

long object_attr_setlong(void* x, symbol* name, long value) {
    atom a;
    atom_setlong(&a, value);
    return set_atom(x, name, &a);
}

double object_attr_getfloat(void* x, symbol* name) {
    atom a = first_atom(x, name);
    return a.type == ATYPE_NOTHING ? 0.0 : atom_getfloat(&a);
}

long object_attr_setfloat(void* x, symbol* name, double value) {
    atom a;
    atom_setfloat(&a, value);
    return set_atom(x, name, &a);
}

symbol* object_attr_getsym(void* x, symbol* name) {
    atom own = {};
    atom* atoms = &own;
    long count = 1;
    if (!x || !name || object_attr_getvalueof(x, name, &count, &atoms) || count < 1)
        return nullptr;
    return atom_getsym(atoms);
}

long object_attr_setsym(void* x, symbol* name, symbol* value) {
    atom a;
    atom_setsym(&a, value);
    return set_atom(x, name, &a);
}

signed char object_attr_getchar(void* x, symbol* name) {
    return (signed char)object_attr_getlong(x, name);
}

long object_attr_setchar(void* x, symbol* name, signed char value) {
    return object_attr_setlong(x, name, value);
}

void* object_attr_getobj(void* x, symbol* name) {
    atom a = first_atom(x, name);
    return atom_getobj(&a);
}

long object_attr_setobj(void* x, symbol* name, void* value) {
    atom a;
    atom_setobj(&a, value);
    return set_atom(x, name, &a);
}

template <class T, class Convert>
static long get_array(void* x, symbol* name, long max, T* values, Convert convert) {
    long count = 0;
    atom* atoms = nullptr;
    if (!x || !name || !values || object_attr_getvalueof(x, name, &count, &atoms))
        return 0;
    for (long i = 0; i < std::min(max, count); ++i)
        values[i] = (T)convert(atoms + i);
    if (atoms)
        sysmem_freeptr(atoms);
    return count;
}

template <class T, class Convert>
static long set_array(void* x, symbol* name, long count, const T* values, Convert convert) {
    if (!x || !name || !values)
        return KERR_GENERIC;
    atom few[256];
    atom* atoms = atom_dynamic_start(few, std::size(few), count);
    if (!atoms)
        return KERR_OUT_OF_MEMORY;
    for (long i = 0; i < count; ++i)
        convert(atoms + i, values[i]);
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

long object_attr_getchar_array(void* x, symbol* name, long max, unsigned char* values) {
    return get_array(x, name, max, values, atom_getlong);
}

long object_attr_setchar_array(void* x, symbol* name, long count, const unsigned char* values) {
    return set_array(x, name, count, values, atom_setlong);
}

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

long object_attr_getsym_array(void* x, symbol* name, long max, symbol** values) {
    return get_array(x, name, max, values, atom_getsym);
}

long object_attr_setsym_array(void* x, symbol* name, long count, symbol* const* values) {
    return set_array(x, name, count, values, atom_setsym);
}
