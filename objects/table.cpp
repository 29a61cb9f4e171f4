// What plug-ins ask of the tables of old patchers.
#include "zub/table.h"

#include "kernel/object/header.h"
#include "kernel/object/symbol_literal.h"
#include "objects/builtin.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/typedmess.h"

static void* find_table(symbol* name) {
    void* bound = name ? bound_object(name) : nullptr;
    return bound && object_classname_compare(bound, "tabledata"_sym) ? bound : nullptr;
}

long table_get(symbol* name, long*** handle, long* size) {
    void* table = find_table(name);
    long** numbers = nullptr; // they stay null when the object doesn't answer
    long count = 0;
    if (table) {
        object_method(table, "gettabhandle"_sym, &numbers);
        object_method(table, "getsize"_sym, &count);
    }
    if (!numbers)
        return -1;
    *handle = numbers;
    *size = count;
    return 0;
}

long table_dirty(symbol* name) {
    void* table = find_table(name);
    if (!table)
        return -1;
    object_method(table, "changed"_sym);
    return 0;
}

// Tables of old patchers: no class here holds them.
void* tabfromhandle(char**, long) {
    return nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
