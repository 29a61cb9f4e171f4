#include "zub/table.h"

#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/typedmess.h"

static void* find_table(symbol* name) {
    void* bound = name ? name->thing : nullptr;
    const bool found =
        bound && !object_isnogood(bound) && object_classname_compare(bound, "tabledata"_sym);
    return found ? bound : nullptr;
}

long table_get(symbol* name, long*** handle, long* size) {
    void* table = find_table(name);
    if (!table)
        return -1;
    object_method(table, "gettabhandle"_sym, handle);
    object_method(table, "getsize"_sym, size);
    return 0;
}

long table_dirty(symbol* name) {
    void* table = find_table(name);
    if (!table)
        return -1;
    object_notify(table, "modified"_sym, nullptr);
    return 0;
}

// Tables of old patchers: no class here holds them.
extern "C" void* tabfromhandle(char**, long) {
    return nullptr;
}
