// Colours as atoms and as attributes, and the old palette of box colours.

#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jgraphics.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>

void atoms_to_jrgba(long count, const atom* atoms, _jrgba* color) {
    if (!color)
        return;
    double parts[4] = {0, 0, 0, 1};
    for (long i = 0; atoms && i < std::min(count, 4L); ++i)
        parts[i] = atom_getfloat(atoms + i);
    *color = {parts[0], parts[1], parts[2], parts[3]};
}

void jrgba_to_atoms(const _jrgba* color, atom* atoms) {
    if (!color || !atoms)
        return;
    atom_setfloat(atoms, color->red);
    atom_setfloat(atoms + 1, color->green);
    atom_setfloat(atoms + 2, color->blue);
    atom_setfloat(atoms + 3, color->alpha);
}

long jrgba_compare(const _jrgba* a, const _jrgba* b) {
    return a && b && a->red == b->red && a->green == b->green && a->blue == b->blue &&
           a->alpha == b->alpha;
}

void jrgba_set(_jrgba* color, double red, double green, double blue, double alpha) {
    if (color)
        *color = {red, green, blue, alpha};
}

void jrgba_copy(_jrgba* to, const _jrgba* from) {
    if (to && from)
        *to = *from;
}

long jgraphics_attr_setrgba(void* x, void* attribute, long count, atom* atoms) {
    auto store = attribute ? (method)object_method(attribute, "set_default"_sym) : nullptr;
    if (!x || !store)
        return KERR_INVALID_PTR;
    _jrgba color;
    atoms_to_jrgba(count, atoms, &color);
    atom all[4];
    jrgba_to_atoms(&color, all);
    return (long)store(x, attribute, 4L, all);
}

long object_attr_getjrgba(void* x, symbol* name, _jrgba* color) {
    long count = 0;
    atom* atoms = nullptr;
    if (!x || !name || !color)
        return KERR_GENERIC;
    if (long result = object_attr_getvalueof(x, name, &count, &atoms))
        return result;
    if (count > 0)
        atoms_to_jrgba(count, atoms, color);
    if (atoms)
        sysmem_freeptr(atoms);
    return count > 0 ? KERR_NONE : KERR_GENERIC;
}

long object_attr_setjrgba(void* x, symbol* name, const _jrgba* color) {
    if (!x || !name || !color)
        return KERR_GENERIC;
    atom atoms[4];
    jrgba_to_atoms(color, atoms);
    return object_attr_setvalueof(x, name, 4, atoms);
}

// The palette.

#define COLOR(red, green, blue)                                                                    \
    { red * 257, green * 257, blue * 257 }
static const uint16_t s_first_palette[16][3] = {
    COLOR(255, 255, 255), COLOR(204, 156, 97),  COLOR(255, 189, 156), COLOR(204, 140, 140),
    COLOR(255, 156, 156), COLOR(255, 227, 23),  COLOR(40, 204, 140),  COLOR(74, 156, 97),
    COLOR(97, 156, 156),  COLOR(156, 179, 255), COLOR(194, 181, 207), COLOR(153, 153, 255),
    COLOR(102, 102, 204), COLOR(153, 102, 153), COLOR(255, 92, 174),  COLOR(255, 138, 215),
};
#undef COLOR
static uint16_t s_palette[16][3];

void boxcolor_init() {
    memcpy(s_palette, s_first_palette, sizeof(s_palette));
}

void boxcolor_setcolor(long index, const uint16_t* rgb, long) {
    if (rgb && index >= 1 && index <= 15)
        memcpy(s_palette[index], rgb, sizeof(s_palette[index]));
}

long boxcolor_rgb2index(const uint16_t* rgb) {
    for (long i = 0; rgb && i < 16; ++i)
        if (!memcmp(s_palette[i], rgb, sizeof(s_palette[i])))
            return i;
    return -1;
}

void palette_getcolor(t_jgraphics*, long index, uint16_t* rgb) {
    if (rgb)
        memcpy(rgb, s_palette[std::clamp(index, 0L, 15L)], sizeof(s_palette[0]));
}
