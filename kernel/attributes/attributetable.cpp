#include "kernel/attributes/attributetable.h"

#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/sysmem.h"

#include <cstring>
#include <string>

static void describe(zubclass* c, const char* name, const char* key, symbol* value) {
    atom a;
    atom_setsym(&a, value);
    class_attr_addattr_atoms(c, name, key, "symbol"_sym, 0, 1, &a);
}

static void add_enumvals(zubclass* c, const attributerow& row) {
    long count = 0;
    atom* atoms = nullptr;
    if (atom_setparse(&count, &atoms, row.enumvals))
        return;
    for (long i = 0; i < count; ++i)
        if (atoms[i].type == ATYPE_SYM)
            atom_setsym(atoms + i, g_upcalls.gensym_tr(atoms[i].value.as_sym->name));
    class_attr_addattr_atoms(c, row.name, "enumvals", "atom"_sym, 0, count, atoms);
    sysmem_freeptr(atoms);
}

static long refuse(void*, void*, long, atom*) {
    return KERR_GENERIC;
}

// An object that nobody may replace holds the owner's structure together: a box without its patcher
// would stay in that patcher's list when it is freed.
static method setter_of(const attributerow& row, const symbol* type) {
    const bool fixed = row.flags & ATTR_FLAG_NOSET && type == "object"_sym;
    return fixed && !row.set.function ? (method)refuse : row.set.function;
}

void class_addrow(zubclass* c, const attributerow& row) {
    symbol* const type = gensym(row.type);
    const method set = setter_of(row, type);
    void* const attribute =
        row.offset && row.size ? attr_offset_array_new(row.name, type, row.size, row.flags,
                                                       row.get.function, set, 0, row.offset)
        : row.offset ? attr_offset_new(row.name, type, row.flags, row.get.function, set, row.offset)
                     : attribute_new(row.name, type, row.flags, row.get.function, set);
    if (!attribute)
        return;
    class_addattr(c, attribute);
    if (row.label)
        describe(c, row.name, "label", g_upcalls.gensym_tr(row.label));
    if (row.category)
        describe(c, row.name, "category", g_upcalls.gensym_tr(row.category));
    if (row.style)
        describe(c, row.name, "style", gensym(row.style));
    if (row.alias)
        describe(c, row.name, "alias", gensym(row.alias));
    for (const char* mark = row.marks; mark && *mark;) {
        const size_t length = strcspn(mark, " ");
        class_attr_addattr_parse(c, row.name, std::string(mark, length).c_str(), "long"_sym, 0,
                                 "1");
        mark += length + (mark[length] == ' ');
    }
    if (row.standard)
        class_attr_addattr_parse(c, row.name, "default", type, 0, row.standard);
    if (row.defaultname)
        class_attr_addattr_parse(c, row.name, "defaultname", type, 0, row.defaultname);
    if (row.min)
        class_attr_addattr_parse(c, row.name, "min", type, 0, row.min);
    if (row.enumvals)
        add_enumvals(c, row);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
