// How attributes keep values of each type, and how getters hand out atoms.
#pragma once

#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/sysmem.h"

#include <algorithm>

// The value stands inside the owner.
struct attr_offset {
    _attr a;
    int64_t offset;
};
struct attr_offset_array {
    _attr a;
    int64_t offset;
    int64_t size;         // most elements
    int64_t offset_count; // where the owner counts them; 0: there are always `size`
};
long attr_offset_get(void* owner, attr_offset* x, long* count, atom** atoms);
long attr_offset_set(void* owner, attr_offset* x, long count, atom* atoms);

// The order matters: element_size uses the value as an index into its table, so a new kind needs
// its size at the same position.
enum class Element { unknown, byte, word, int32, float32, float64, sym, obj, whole_atom, path };

extern symbol* g_sym_atom_long;

// Compares symbols by pointer. Different names may share a kind, as object and pointer do, and a
// name that isn't listed gives unknown.
inline Element element_of(const symbol* type) {
    if (type == common_sym(long) || type == g_sym_atom_long)
        return Element::word;
    if (type == common_sym(char))
        return Element::byte;
    if (type == common_sym(float64))
        return Element::float64;
    if (type == common_sym(symbol))
        return Element::sym;
    if (type == common_sym(atom))
        return Element::whole_atom;
    if (type == common_sym(float32))
        return Element::float32;
    if (type == common_sym(int32))
        return Element::int32;
    if (type == common_sym(object) || type == common_sym(pointer))
        return Element::obj;
    if (type == common_sym(filepath))
        return Element::path;
    return Element::unknown;
}

inline long element_size(Element kind) {
    // Bytes per element, in the order of Element: word is 2 and finds 8, path is 9 and finds 2. An
    // unknown kind has size 0.
    constexpr long sizes[] = {0, 1, 8, 4, 4, 8, 8, 8, 16, 2};
    return sizes[(int)kind];
}

// Widens each stored value to what an atom can hold: whole numbers to a 64-bit long, float32 to
// double. The memory must hold a value of exactly this kind, since nothing here can check it.
inline void element_read(Element kind, const void* from, atom* to) {
    const auto set_long = [to](int64_t value) {
        to->type = ATYPE_LONG;
        to->value.as_long = value;
    };
    const auto set_float = [to](double value) {
        to->type = ATYPE_FLOAT;
        to->value.as_float = value;
    };
    switch (kind) {
    case Element::byte:
        // Read as unsigned, so the byte 0xFF gives 255 and not -1.
        set_long(*(const unsigned char*)from);
        break;
    case Element::word:
        set_long(*(const int64_t*)from);
        break;
    case Element::int32:
        set_long(*(const int32_t*)from);
        break;
    case Element::float32:
        set_float(*(const float*)from);
        break;
    case Element::float64:
        set_float(*(const double*)from);
        break;
    case Element::sym:
        atom_setsym(to, *(symbol* const*)from);
        break;
    case Element::obj:
        atom_setobj(to, *(void* const*)from);
        break;
    case Element::whole_atom:
        *to = *(const atom*)from;
        break;
    case Element::path:
        set_long(*(const int16_t*)from);
        break;
    case Element::unknown:
        // Gives 0 without touching the memory, so the atom is set in every case.
        set_long(0);
        break;
    }
}

// Atoms that are longs already skip the call; other types are left to atom_getlong to convert.
inline int64_t element_long(const atom* a) {
    return a->type == ATYPE_LONG ? a->value.as_long : atom_getlong(a);
}

inline double element_float(const atom* a) {
    return a->type == ATYPE_FLOAT ? a->value.as_float : atom_getfloat(a);
}

// The reverse of element_read. Narrow kinds keep only the low bits and aren't clamped: 300 written
// as a byte becomes 44, and 40000 written as a path becomes -25536. Limits have to be applied
// before.
inline void element_write(Element kind, void* to, const atom* from) {
    switch (kind) {
    case Element::byte:
        *(unsigned char*)to = (unsigned char)element_long(from);
        break;
    case Element::word:
        *(int64_t*)to = element_long(from);
        break;
    case Element::int32:
        *(int32_t*)to = (int32_t)element_long(from);
        break;
    case Element::float32:
        *(float*)to = (float)element_float(from);
        break;
    case Element::float64:
        *(double*)to = element_float(from);
        break;
    case Element::sym:
        *(symbol**)to = atom_getsym(from);
        break;
    case Element::obj:
        *(void**)to = atom_getobj(from);
        break;
    case Element::whole_atom:
        *(atom*)to = *from;
        break;
    case Element::path:
        *(int16_t*)to = (int16_t)element_long(from);
        break;
    case Element::unknown:
        // The target stays as it was, since its size isn't known.
        break;
    }
}

// Makes room for `available` atoms the way callers of getters expect it: the caller's array, when
// both are given, else a new one. Sets the count to what fits.
inline long attr_atoms_out(long available, long* count, atom** atoms) {
    if (!count || !atoms)
        return KERR_INVALID_PTR;
    // The count is first the size of the caller's array, then the number of atoms to fill. With 3
    // available, 10 becomes 3 and 2 stays 2; the atoms that don't fit are left out without an
    // error.
    if (*count && *atoms) {
        *count = std::clamp(*count, 0L, available);
        return KERR_NONE;
    }
    *atoms = available > 0 ? (atom*)sysmem_newptr(available * sizeof(atom)) : nullptr;
    *count = *atoms ? available : 0;
    // Null atoms with a count of 0 are a good result when nothing is available; only a failed
    // allocation is an error.
    return *atoms || available <= 0 ? KERR_NONE : KERR_OUT_OF_MEMORY;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
