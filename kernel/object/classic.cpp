/*
 * Builds message classes from a run of calls. c_setup pushes an install record on a stack of the
 * thread, c_new or setup describes the class, addmess and its relatives append messages, and
 * c_install makes a class and its message table from the top record, registers it, adds aliases
 * and pops the record. The calls in between act on whatever record is on top, so their order
 * matters and installs can nest. obj_new and box_obj_new run this sequence when a class is first
 * needed and afterwards go straight to the finished table.
 */
#include "kernel/object/classic.h"

#include "files/types/filetype.h"
#include "kernel/messaging/olderplugins.h"
#include "kernel/object/class.h"
#include "kernel/upcalls.h"
#include "zub/commonsyms.h"
#include "zub/fileformat.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <mutex>

// Top of this thread's stack of open records, linked through `next`; null while nothing is being
// installed.
thread_local constinit installrecord* s_util_zub_install;

namespace {

constexpr long entries_step = 10;
constexpr uint32_t bundle_type = filetype("iLaX"); // a plug-in

void out_of_memory() {
    cpost("out of memory while creating a class\n");
}

// The name without the suffix of plug-ins.
symbol* strip_bundle_suffix(const char* filename) {
    char name[512];
    snprintf(name, sizeof(name), "%s", filename);
    fileformat_stripsuffix(name, &bundle_type, 1);
    return gensym(name);
}

// Reads types up to the 0 that ends them. At most `max`: the list in an entry ends with a 0, too.
void read_types(int8_t* types, int max, int first, va_list more) {
    memset(types, 0, sizeof(messlist::types));
    // Another argument is fetched only after a nonzero type, so va_arg never goes past the ending
    // 0: for ATYPE_LONG, ATYPE_FLOAT, 0 it runs twice, and the second result stops the loop.
    for (int i = 0, type = first; i < max && (int8_t)type; ++i, type = va_arg(more, int))
        types[i] = (int8_t)type;
}

// With no record open, or no memory for a slot, install_add returns null and the message is
// dropped.
void add_entry(method function, symbol* selector, int type = 0) {
    if (messlist* entry = install_add(s_util_zub_install))
        *entry = {selector, function, {(int8_t)type}};
}

void add_entry(method function, symbol* selector, int type, va_list more) {
    messlist entry = {selector, function, {}};
    read_types(entry.types, 7, type, more);
    check_types(entry);
    if (messlist* added = install_add(s_util_zub_install))
        *added = entry;
}

void add_inlet_entry(method function, const char* prefix, short inlet, int type) {
    // A bad inlet is reported, but the method is still entered, as that of inlet 1.
    if (inlet < 1 || inlet > 9) {
        error("inlet method out of range");
        inlet = 1;
    }
    char selector[8];
    // Inlet 3 gives "in3" or "ft3". Two letters, one digit and the zero byte fit the buffer, which
    // the range check above guarantees.
    snprintf(selector, sizeof(selector), "%s%d", prefix, inlet);
    add_entry(function, gensym(selector), type);
}

void prepend_alias(installrecord* record, symbol* name) {
    auto node = (installalias*)sysmem_newptr(sizeof(installalias));
    if (!node)
        return out_of_memory();
    *node = {name, record->aliases};
    record->aliases = node;
}

// Pops and frees the record. It must be the one on top, because the stack goes on with its `next`.
void* close_record(installrecord* record) {
    void* result = record->result;
    s_util_zub_install = record->next;
    install_free(record);
    return result;
}

// The message of "#N" that makes the boxes of a kernel class, or null. Its first three messages
// stand for files and for patchers.
messlist* box_constructor(symbol* name) {
    void* constructors = common_sym(hash_N)->thing;
    if (!constructors)
        return nullptr;
    // Slot 0 of a message table holds the class itself, so the messages start one slot later. A
    // null selector ends them.
    messlist* entry = header_class(constructors)->messages + 1;
    for (int i = 0; entry->selector; ++entry, ++i)
        if (i >= 3 && entry->selector == name)
            return entry;
    return nullptr;
}

// The finished class with its message table; null when memory runs out.
zubclass* build_class(installrecord* record) {
    auto c = (zubclass*)sysmem_newptr(sizeof(zubclass));
    if (!c) {
        // The request is made once more after the flag for low memory is raised; only a second
        // failure gives up.
        g_zub_memislow = 1;
        c = (zubclass*)sysmem_newptr(sizeof(zubclass));
    }
    if (!c)
        return nullptr;
    // This has to come before the table is sized: it raises record->count and may move
    // record->entries. add_entry writes to the top record, so `record` must be that one.
    if ((record->type.flags & CLASS_FLAG_BOX) || record->path)
        add_entry((method)object_sendbox, common_sym(sendbox), ATYPE_GIMME);
    // Two slots more than there are messages: the first for the class, the last left zero to end
    // the list. Three messages make five slots, and entry_count is then 5, too.
    auto table = (messlist*)sysmem_newptrclear((record->count + 2) * sizeof(messlist));
    if (!table) {
        sysmem_freeptr(c);
        return nullptr;
    }
    *c = record->type;
    // The way back from a table to its class: class_noinlet and c_newobject read this slot.
    table[0].selector = (symbol*)c;
    memcpy(table + 1, record->entries, record->count * sizeof(messlist));
    c->messages = table;
    c->entry_count = record->count + 2;
    // setup has already put a constructor into the type. Other classes get their own table here,
    // which c_install may replace with an entry of "#N".
    if (!c->constructor)
        c->constructor = table;
    return c;
}

// Installs the class once, whichever threads ask first.
messlist* install_once(messlist** table, void (*define)(), bool box) {
    static std::recursive_mutex installing; // a class may need another one
    std::lock_guard hold(installing);
    // Another thread may have finished the class while this one waited for the lock.
    if (messlist* made = *table)
        return made;
    installrecord* around = s_util_zub_install;
    c_setup(nullptr, nullptr, 0, nullptr);
    // c_setup returns nothing, so an unchanged top is the sign that it failed. Going on would let
    // define() write into the record of an enclosing install.
    if (s_util_zub_install == around)
        return nullptr;
    define();
    // Set after define(), because c_new clears the whole type and the flags with it.
    if (box)
        s_util_zub_install->type.flags |= CLASS_FLAG_BOX;
    messlist* made = nullptr;
    // Goes to a local first: c_install fills in the pointer before it registers the class, and
    // other threads must not see the table until all of that is done.
    c_install(&made);
    // Pairs with the acquire load in make_object, so a thread that sees the pointer also sees the
    // table and class behind it. If the install failed, null is stored and the next call tries
    // again.
    __atomic_store_n(table, made, __ATOMIC_RELEASE);
    return made;
}

void* make_object(messlist** table, void (*define)(), bool box) {
    messlist* known = __atomic_load_n(table, __ATOMIC_ACQUIRE);
    if (!known)
        known = install_once(table, define, box);
    return known ? c_newobject(known) : nullptr;
}

} // namespace

void c_setup(messlist* constructor, symbol* name, short path, symbol* filename) {
    auto record = (installrecord*)sysmem_newptrclear(sizeof(installrecord));
    messlist* entries =
        record ? (messlist*)sysmem_newptr(entries_step * sizeof(messlist)) : nullptr;
    // Covers both allocations. Nothing is pushed in this case, which install_once relies on.
    if (!entries) {
        sysmem_freeptr(record);
        return out_of_memory();
    }
    record->entries = entries;
    record->capacity = entries_step;
    record->type.name = name;
    record->type.filename = filename;
    record->constructor = constructor;
    record->path = path;
    record->next = s_util_zub_install;
    s_util_zub_install = record;
}

// Describes a class whose constructor entry comes from the loader: completes that entry, keeps a
// copy for the class and leaves `table` in the record, where c_install finds it when called with
// null.
void setup(messlist** table, method constructor, method free_function, long size,
           method menu_function, int type, ...) {
    installrecord* record = s_util_zub_install;
    if (menu_function) {
        symbol* name = record ? record->type.name : nullptr;
        error("%s: old user interface objects not supported", name ? name->name : "");
        // Makes c_install close the record without building a class.
        if (record)
            record->refused = 1;
        return;
    }
    if (!record || !record->constructor) {
        bug("extern class install: no newmess defined");
        return;
    }
    messlist* completed = record->constructor;
    completed->function = constructor;
    va_list more;
    va_start(more, type);
    read_types(completed->types, 6, type, more);
    va_end(more);
    check_types(*completed);

    // The loader's entry doesn't outlive the loading.
    auto kept = (messlist*)sysmem_newptr(sizeof(messlist));
    if (!kept) {
        record->refused = 1;
        return out_of_memory();
    }
    *kept = *completed;
    // c_new wipes the type, so the flags and the constructor have to be set after it. The name is
    // passed by value and survives.
    c_new(record->type.name, free_function, size, 0, 0);
    record->table = table;
    record->result = nullptr;
    record->type.flags = CLASS_FLAG_BOX | CLASS_FLAG_NOATTRIBUTES;
    record->type.constructor = kept;
}

// Starts the type of the top record afresh. The path, the loader's entry and the messages added so
// far lie outside the type and stay. The class name also serves as file name until another is set.
void c_new(symbol* name, method free_function, long size, short tiny, short noinlet) {
    installrecord* record = s_util_zub_install;
    if (!record)
        return;
    record->type = {};
    record->type.name = name;
    record->type.filename = name;
    record->type.free_function = free_function;
    record->type.size = size;
    record->type.tiny = tiny != 0;
    record->type.noinlet = noinlet != 0;
}

void addmess(method function, const char* selector, int type, ...) {
    va_list more;
    va_start(more, type);
    add_entry(function, gensym(selector), type, more);
    va_end(more);
}

void c_addmess(method function, symbol* selector, int type, ...) {
    va_list more;
    va_start(more, type);
    add_entry(function, selector, type, more);
    va_end(more);
}

void addbang(method function) {
    add_entry(function, ps_bang);
}

void addint(method function) {
    add_entry(function, ps_int, ATYPE_LONG);
}

void addfloat(method function) {
    add_entry(function, ps_float, ATYPE_FLOAT);
}

void addinx(method function, short inlet) {
    add_inlet_entry(function, "in", inlet, ATYPE_LONG);
}

void addftx(method function, short inlet) {
    add_inlet_entry(function, "ft", inlet, ATYPE_FLOAT);
}

void alias(const char* name) {
    if (s_util_zub_install && name)
        prepend_alias(s_util_zub_install, gensym(name));
}

// Makes a class known under the name of its file as well, if the two differ: the class "tally"
// from a file "counter" gets the alias "counter".
void check_alias(const char* filename, const char* name) {
    if (!s_util_zub_install || !filename || !name || !strcmp(filename, name))
        return;
    symbol* stripped = strip_bundle_suffix(filename);
    // Names that differ only by the suffix need no alias.
    if (strcmp(stripped->name, name))
        prepend_alias(s_util_zub_install, stripped);
}

// Belongs after c_new or setup, since both put the class name in place of the file name. The
// symbol of the file is returned even when no record is open.
symbol* class_setname(const char* name, const char* filename) {
    symbol* file = gensym(filename);
    if (s_util_zub_install) {
        s_util_zub_install->type.name = gensym(name);
        s_util_zub_install->type.filename = file;
    }
    return file;
}

void class_noinlet(messlist* table) {
    if (table)
        class_setnoinlet((zubclass*)table->selector);
}

void class_setnoinlet(zubclass* c) {
    if (c)
        c->noinlet = 1;
}

// An open record takes one of three ways, and each ends in close_record: a refused one is just
// closed; with a table, given here or left by setup, the class is built and registered; without
// one, the class is looked up under its file name.
void* c_install(messlist** table) {
    installrecord* record = s_util_zub_install;
    if (!record)
        return nullptr;
    if (record->refused)
        return close_record(record);
    if (!table)
        table = record->table;

    zubclass* c;
    if (table) {
        c = build_class(record);
        if (!c) {
            out_of_memory();
            return close_record(record);
        }
        *table = c->messages;
        class_setpath(c, record->path);
        // With a path the class becomes a box. Without one it does so only if "#N" has a
        // constructor message of its name, unless it was flagged before.
        if (record->path) {
            c->flags |= CLASS_FLAG_BOX;
            if (c->filename && c->name)
                check_alias(c->filename->name, c->name->name);
        } else if (messlist* constructor = box_constructor(c->name)) {
            c->flags |= CLASS_FLAG_BOX;
            c->constructor = constructor;
        }
        // The flag picks the name space, so it has to be final by now.
        class_doregister(c->flags & CLASS_FLAG_BOX ? common_sym(box) : common_sym(nobox), c);
    } else {
        // The bundle has registered its class itself.
        symbol* filename = record->type.filename;
        // box_class_register strips the file name with the same function, so both arrive at the
        // same symbol.
        c = class_getifloaded(common_sym(box), strip_bundle_suffix(filename ? filename->name : ""));
        if (!c)
            return close_record(record);
    }

    nametab_makealiases(c->filename);
    // Comes after check_alias, which may have put the file's name on this list.
    for (installalias* name = record->aliases; name; name = name->next)
        class_alias(c, name->name);
    return close_record(record);
}

// Hands out a cleared slot at the end of the list. The pointer holds only until the next call,
// which may move the entries.
messlist* install_add(installrecord* record) {
    if (!record)
        return nullptr;
    if (record->count == record->capacity) {
        // The eleventh message takes the list from 10 to 20 slots. If that fails, the old list
        // stays intact and only the new message is missing.
        const int64_t capacity = record->capacity + entries_step;
        auto entries = (messlist*)sysmem_newptr(capacity * sizeof(messlist));
        if (!entries) {
            out_of_memory();
            return nullptr;
        }
        memcpy(entries, record->entries, record->count * sizeof(messlist));
        sysmem_freeptr(record->entries);
        record->entries = entries;
        record->capacity = capacity;
    }
    messlist* entry = &record->entries[record->count++];
    *entry = {};
    return entry;
}

// Leaves the constructor entries alone: the one in the record is the loader's, and the copy made
// by setup stays with the class.
void install_free(installrecord* record) {
    while (installalias* name = record->aliases) {
        record->aliases = name->next;
        sysmem_freeptr(name);
    }
    sysmem_freeptr(record->entries);
    sysmem_freeptr(record);
}

// 0 also when nothing is being installed.
short install_loadingpath() {
    return s_util_zub_install ? s_util_zub_install->path : 0;
}

void* obj_new(messlist** table, void (*define)()) {
    return make_object(table, define, false);
}

void* box_obj_new(messlist** table, void (*define)()) {
    return make_object(table, define, true);
}

void* c_newobject(messlist* table) {
    auto c = (zubclass*)table->selector;
    if (!c->messages) // of a class in static storage
        c->messages = table;
    return object_alloc(c);
}

int box_class_register(zubclass* c) {
    if (!c)
        return KERR_INVALID_PTR;
    // During an install the class takes path and file name from the record; otherwise it keeps its
    // own.
    if (installrecord* record = s_util_zub_install) {
        if (record->type.filename)
            c->filename = strip_bundle_suffix(record->type.filename->name);
        class_setpath(c, record->path);
    }
    return class_doregister(common_sym(box), c);
}

messlist* qnew_getclass() {
    return nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
