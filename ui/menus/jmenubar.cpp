/*
 * Builds bars as objects that list their menus in the order of their names, and puts the native
 * menu of each into the application's menu bar while it is being listed. A bar from a dictionary
 * takes the same path: its names are read into atoms, which the constructor looks up one by one.
 * The class must be initialised before the first bar is made, since new bars are allocated from
 * it.
 */
#include "ui/menus/jmenubar.h"

#include "kernel/object/symbol_literal.h"
#include "ui/menus/interfacefile.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/object.h"

static zubclass* s_class;

void jmenubar_addmenu(jmenubar* bar, t_jmenu* menu, long position) {
    if (!bar || !menu)
        return;
    // The bar lists the menu whatever the position is, so a bar that isn't shown still knows its
    // menus.
    bar->menus->push_back(menu);
    sysmenu_insert(menu->native, position);
}

jmenubar* jmenubar_new(symbol* id, long position, long count, atom* names) {
    auto* const x = (jmenubar*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->id = id;
    x->menus = new std::vector<t_jmenu*>;
    for (const atom* each = names; each != names + count; ++each)
        if (each->type == ATYPE_SYM)
            jmenubar_addmenu(x, jmenu_lookup(each->value.as_sym), position);
    return x;
}

jmenubar* jmenubar_fromdictionary(_dictionary* d, symbol* id, const char* listkey) {
    if (!id)
        id = jmenu_getsym(d, "id"_sym);
    std::vector<atom> names;
    jmenu_platform_getatomarray(d, listkey, names);
    return jmenubar_new(id ? id : ""_sym, *listkey == '_' ? -1 : 0, (long)names.size(),
                        names.data());
}

static void free_bar(jmenubar* x) {
    delete x->menus;
}

void jmenubar_free(jmenubar* bar) {
    if (bar)
        object_free(bar);
}

void jmenubar_initclass() {
    zubclass* const c = class_new("jmenubar", (method)jmenubar_new, (method)free_bar,
                                  sizeof(jmenubar), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
