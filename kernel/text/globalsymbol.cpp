// Names that stand for an object of one class, whoever holds them at the moment.
#include "zub/globalsymbol.h"

#include "kernel/checks.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/hashtab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/systhread.h"

#include <cstdio>

// Keeps one holder for each name and class in use, so that clients can refer to a name before,
// while and after an object is bound to it. Clients attach to the holder and hear through
// object_notify when an object is bound, is unbound or sends a message of its own. A holder is
// created by the first reference or binding, and freed once it has no references, no bound object
// and no notification under way. The table and the fields of the holders are changed under
// s_region, and globalsymbol_initclass has to run before any other call.
struct globalsymbol {
    object header;
    symbol* name;
    symbol* classname;
    int64_t references;
    int64_t telling; // calls that go on with the holder once its clients have heard
    void* bound;
};

static zubclass* s_class;
static _hashtab* s_holders;       // by name and class name
static critical_region* s_region; // guards the table and the holders
static symbol* ps_binding;
static symbol* ps_unbinding;

namespace {
struct region_hold {
    region_hold() { critical_enter(s_region); }
    ~region_hold() { critical_exit(s_region); }
    region_hold(const region_hold&) = delete;
};
} // namespace

// Joins both parts into one symbol: "x" with "y_z" and "x_y" with "z" both give "x_y_z".
static symbol* key_of(const char* name, const char* classname) {
    char key[1024];
    snprintf(key, sizeof(key), "%s_%s", name, classname);
    return gensym(key);
}

// May return a holder for another class, so callers compare classname or use find_same.
static globalsymbol* find(const char* name, const char* classname) {
    void* holder = nullptr;
    hashtab_lookup(s_holders, key_of(name, classname), &holder);
    return (globalsymbol*)holder;
}

// The holder of that name for exactly that class: two pairs may join to one key.
static globalsymbol* find_same(const char* name, const char* classname) {
    globalsymbol* holder = find(name, classname);
    // gensym gives the same pointer for the same text, so comparing pointers is enough.
    return holder && holder->classname == gensym(classname) ? holder : nullptr;
}

// Call it with the region held. The new holder has neither a reference nor an object, so the
// caller must add one of them.
static globalsymbol* globalsymbol_new(const char* name, const char* classname) {
    auto* holder = (globalsymbol*)object_alloc(s_class);
    if (!holder)
        return nullptr;
    holder->name = gensym(name);
    holder->classname = gensym(classname);
    hashtab_store(s_holders, key_of(name, classname), holder);
    // Registered under a unique name, so that clients can attach to it and later detach by name.
    object_register(common_sym(nobox), symbol_unique(), holder);
    return holder;
}

// After true the holder is gone and must not be touched.
static bool free_if_unused(globalsymbol* holder) {
    needs_region(s_region);
    if (holder->references || holder->bound || holder->telling)
        return false;
    // Runs globalsymbol_free, which takes the holder out of the table.
    freeobject(holder);
    return true;
}

static void globalsymbol_free(globalsymbol* holder) {
    hashtab_chuckkey(s_holders, key_of(holder->name->name, holder->classname->name));
}

symbol* globalsymbol_getname(void* holder) {
    return ((globalsymbol*)holder)->name;
}

void globalsymbol_initclass() {
    s_class = class_new("globalsymbol", (method)globalsymbol_new, (method)globalsymbol_free,
                        sizeof(globalsymbol), nullptr, ATYPE_CANT, 0);
    class_addmethod(s_class, (method)globalsymbol_getname, "getname", ATYPE_CANT, 0);
    s_holders = hashtab_new(0);
    critical_new(&s_region);
    ps_binding = gensym("globalsymbol_binding");
    ps_unbinding = gensym("globalsymbol_unbinding");
}

// Returns the object bound at present, or null. Null does not mean failure: the client is attached
// all the same and hears of a later binding.
void* globalsymbol_reference(void* client, const char* name, const char* classname) {
    if (!name || !*name || !classname)
        return nullptr;
    globalsymbol* holder;
    void* bound;
    {
        region_hold hold;
        holder = find(name, classname);
        if (!holder)
            holder = globalsymbol_new(name, classname);
        if (!holder || holder->classname != gensym(classname))
            return nullptr;
        // Counted before the region is left, which keeps the holder alive while the client is
        // attached.
        ++holder->references;
        bound = holder->bound;
    }
    object_attach_byptr(client, holder);
    return bound;
}

void globalsymbol_dereference(void* client, const char* name, const char* classname) {
    if (!name || !*name || !classname)
        return;
    symbol *name_space, *registered;
    {
        region_hold hold;
        globalsymbol* holder = find_same(name, classname);
        if (!holder)
            return;
        // Surplus calls must not take the count below zero.
        if (holder->references)
            --holder->references;
        if (free_if_unused(holder))
            return;
        object_findregisteredbyptr(&name_space, &registered, holder);
    }
    // By name: another thread may free the holder now.
    object_detach(name_space, registered, client);
}

// Returns 0 on success and -1 otherwise. A new holder has no clients yet, so nobody is notified.
long globalsymbol_bind(void* x, const char* name) {
    if (!name || !*name)
        return -1;
    const char* classname = object_classname(x)->name;
    region_hold hold;
    globalsymbol* holder = find(name, classname);
    if (!holder) {
        holder = globalsymbol_new(name, classname);
        if (holder)
            holder->bound = x;
        return holder ? 0 : -1;
    }
    if (holder->classname != object_classname(x)) {
        object_error(x, "%s: already bound to a %s", name, holder->classname->name);
        return -1;
    }
    // Set before the notification, so a client that asks for the name meanwhile already gets x.
    holder->bound = x;
    // Keeps the holder from being freed if a client gives up its reference while being notified.
    ++holder->telling;
    object_notify(holder, ps_binding, x);
    --holder->telling;
    free_if_unused(holder);
    return 0;
}

void globalsymbol_unbind(void* x, const char* name) {
    if (!name || !*name)
        return;
    region_hold hold;
    globalsymbol* holder = find_same(name, object_classname(x)->name);
    if (!holder)
        return;
    const void* const before = holder->bound;
    ++holder->telling;
    object_notify(holder, ps_unbinding, x);
    --holder->telling;
    if (holder->bound == before) // else a client bound the next one
        holder->bound = nullptr;
    free_if_unused(holder);
}

void globalsymbol_notify(void* x, const char* name, symbol* message, void* data) {
    if (!name || !*name)
        return;
    globalsymbol* holder;
    {
        region_hold hold;
        holder = find_same(name, object_classname(x)->name);
        if (!holder)
            return;
        // Keeps the holder alive while the region is released for the notification.
        ++holder->telling;
    }
    object_notify(holder, message, data);
    // Taken again because the count and the possible freeing need the region.
    region_hold hold;
    --holder->telling;
    free_if_unused(holder);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
