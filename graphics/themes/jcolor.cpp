// The table of the interface's colours.

#include "zub/jcolor.h"

#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/jgraphics.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/symbol.h"

// Keeps the interface's colours in one table by name and tells the table's listeners when one
// changes. Entries come from jcolor_new, directly or through jcolor_fromdictionary, and are
// updated in place. jcolor_setcolor and jcolor_fromdictionary send the notification; jcolor_new by
// itself does not. The table is also reachable through the symbol "jcolor_id2color", which
// jcolor_initclass fills.
static zubclass* s_class;
static _hashtab* s_colors; // from name to colour; none is ever taken out

void jcolor_initclass() {
    if (s_class)
        return;
    s_class =
        class_new("jcolor", (method)jcolor_new, nullptr, sizeof(jcolor), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, s_class);
    s_colors = hashtab_new(599);
    hashtab_flags(s_colors, KFLAG_REF | KFLAG_SILENT);
    hashtab_readonly(s_colors, 1);
    "jcolor_id2color"_sym->thing = s_colors;
}

// Null for a null or unknown name, and also before the table exists.
jcolor* jcolor_lookup(symbol* name) {
    void* color = nullptr;
    if (s_colors && name)
        hashtab_lookup(s_colors, name, &color);
    return (jcolor*)color;
}

long jcolor_getcolor(symbol* name, _jrgba* on, _jrgba* off) {
    const jcolor* const color = jcolor_lookup(name);
    if (!color)
        return KERR_GENERIC;
    if (on)
        *on = color->on;
    // A single colour leaves the caller's `off` as it was and still succeeds.
    if (off && !(color->flags & JCOLOR_SINGLE))
        *off = color->off;
    return KERR_NONE;
}

void jcolor_getnames(long* count, symbol*** names) {
    *count = 0;
    *names = nullptr;
    if (s_colors)
        hashtab_getkeys(s_colors, count, names);
}

static void tell(symbol* name) {
    object_notify(s_colors, "color_modified"_sym, name);
}

long jcolor_setcolor(symbol* name, const _jrgba* on, const _jrgba* off) {
    jcolor* const color = jcolor_lookup(name);
    // An unknown name is no error: nothing is stored and nobody is told.
    if (!color)
        return KERR_NONE;
    if (on)
        color->on = *on;
    if (off && !(color->flags & JCOLOR_SINGLE))
        color->off = *off;
    tell(name);
    return KERR_NONE;
}

jcolor* jcolor_new(symbol* name, const _jrgba* on, const _jrgba* off, long flags, const char* label,
                   const char* category) {
    // Creates the class and the table on first use; both are needed below.
    jcolor_initclass();
    jcolor* color = jcolor_lookup(name);
    // A known name keeps its object, so pointers from jcolor_lookup still hold after a theme is
    // loaded. All fields but the name are overwritten, and a null label or category clears the old
    // one.
    if (!color) {
        color = (jcolor*)object_alloc(s_class);
        if (!color)
            return nullptr;
        color->name = name;
        hashtab_store(s_colors, name, color);
    }
    color->on = on ? *on : _jrgba{0, 0, 0, 1};
    color->off = off ? *off : color->on;
    color->flags = flags;
    color->label = label ? gensym(label) : nullptr;
    color->category = category ? gensym(category) : nullptr;
    return color;
}

// Integers count from 0 to 255 and floats are taken as they are: the integer 51 becomes 0.2. Fewer
// than three atoms give opaque black, three give alpha 1, and those after the fourth are ignored.
void jcolor_atoms2color(long count, const atom* atoms, _jrgba* color) {
    double parts[4] = {0, 0, 0, 1};
    for (long i = 0; count >= 3 && i < count && i < 4; ++i)
        parts[i] = atoms[i].type == ATYPE_LONG ? (double)atoms[i].value.as_long / 255
                                               : atom_getfloat(atoms + i);
    *color = {parts[0], parts[1], parts[2], parts[3]};
}

static bool read_color(_dictionary* d, symbol* key, _jrgba* color) {
    long count = 0;
    atom* atoms = nullptr;
    const bool there = !dictionary_getatoms(d, key, &count, &atoms);
    // A missing key passes a count of 0, so the colour becomes opaque black and `atoms` is not
    // read.
    jcolor_atoms2color(there ? count : 0, atoms, color);
    return there;
}

void jcolor_fromdictionary(_dictionary* d) {
    symbol* name = nullptr;
    if (dictionary_getsym(d, "id"_sym, &name) || !name || name == ps_)
        return;
    _jrgba on, off;
    read_color(d, "oncolor"_sym, &on);
    long flags = 0;
    dictionary_getlong(d, "flags"_sym, &flags);
    // A theme marks a single colour simply by leaving out "offcolor".
    if (!read_color(d, "offcolor"_sym, &off))
        flags |= JCOLOR_SINGLE;
    symbol *label = nullptr, *category = nullptr;
    dictionary_getsym(d, "label"_sym, &label);
    dictionary_getsym(d, "category"_sym, &category);
    if (jcolor_new(name, &on, &off, flags, label ? label->name : nullptr,
                   category ? category->name : nullptr))
        tell(name);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
