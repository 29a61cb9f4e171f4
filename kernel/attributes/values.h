// How attributes keep values of each type, and how getters hand out atoms.
#pragma once

#include "zub/atom.h"
#include "zub/commonsyms.h"
#include "zub/sysmem.h"

#include <algorithm>

enum class Element { unknown, byte, word, int32, float32, float64, sym, obj, whole_atom, path };

extern symbol* g_sym_atom_long;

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
    constexpr long sizes[] = {0, 1, 8, 4, 4, 8, 8, 8, 16, 2};
    return sizes[(int)kind];
}

inline void element_read(Element kind, const void* from, atom* to) {
    switch (kind) {
    case Element::byte:
        atom_setlong(to, *(const unsigned char*)from);
        break;
    case Element::word:
        atom_setlong(to, *(const int64_t*)from);
        break;
    case Element::int32:
        atom_setlong(to, *(const int32_t*)from);
        break;
    case Element::float32:
        atom_setfloat(to, *(const float*)from);
        break;
    case Element::float64:
        atom_setfloat(to, *(const double*)from);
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
        atom_setlong(to, *(const int16_t*)from);
        break;
    case Element::unknown:
        atom_setlong(to, 0);
        break;
    }
}

inline void element_write(Element kind, void* to, const atom* from) {
    switch (kind) {
    case Element::byte:
        *(unsigned char*)to = (unsigned char)atom_getlong(from);
        break;
    case Element::word:
        *(int64_t*)to = atom_getlong(from);
        break;
    case Element::int32:
        *(int32_t*)to = (int32_t)atom_getlong(from);
        break;
    case Element::float32:
        *(float*)to = (float)atom_getfloat(from);
        break;
    case Element::float64:
        *(double*)to = atom_getfloat(from);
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
        *(int16_t*)to = (int16_t)atom_getlong(from);
        break;
    case Element::unknown:
        break;
    }
}

// Makes room for `available` atoms the way callers of getters expect it: the caller's array, when
// both are given, else a new one. Sets the count to what fits.
inline long attr_atoms_out(long available, long* count, atom** atoms) {
    if (!count || !atoms)
        return KERR_INVALID_PTR;
    if (*count && *atoms) {
        *count = std::clamp(*count, 0L, available);
        return KERR_NONE;
    }
    *atoms = available > 0 ? (atom*)sysmem_newptr(available * sizeof(atom)) : nullptr;
    *count = *atoms ? available : 0;
    return *atoms || available <= 0 ? KERR_NONE : KERR_OUT_OF_MEMORY;
}
