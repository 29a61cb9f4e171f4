// Data that all objects of one name share, such as the lists of colls. It is an object of a class
// of its own, bound to the name's symbol, where the system and others find it. It lives as long as
// the last that joined, and all of them hear its notifications in "notify".
#pragma once

#include "zub.h"

// The first members of the data.
typedef struct shared {
    object ob;
    symbol* name; // null: belongs to one object alone
} shared;

// The program binds functions and numbers to some names.
static inline bool shared_isobject(const void* x) {
    return (uintptr_t)x > 0xffff && !((uintptr_t)x & 7) &&
           ((const object*)x)->magic == OBJECT_MAGIC;
}

// Takes `made`, new data for that name, and returns what is shared: that, or older data that has
// the name already. Main thread, as the others.
static inline void* shared_join(void* x, symbol* name, void* made) {
    shared* data = made;
    if (!data)
        return NULL;
    symbol* kind = object_classname(data);
    if (name &&
        (name->thing ? !shared_isobject(name->thing) || object_classname(name->thing) != kind
                     : name_isprograms(name))) {
        object_error(x, "%s is the name of something else", name->name);
        name = NULL;
    }
    data = object_register(kind, name, data);
    if (!data)
        return NULL;
    data->name = name;
    if (name)
        name->thing = data;
    object_attach_byptr(x, data);
    return data;
}

static inline void shared_leave(void* x, void* data) {
    if (!data)
        return;
    object_detach_byptr(x, data);
    object_release(data);
}

// For "holdshared", beside shared_isheld. Data that nobody has changed since the patcher
// around was opened follow what its file says now. `joined`: others had the data already.
static inline bool shared_holds(long held, bool joined, bool changed) {
    return held == 2 || ((held == 1 || held == 4) && joined && changed);
}

// For the free function of the data.
static inline void shared_free(void* data) {
    shared* s = data;
    if (s->name && s->name->thing == data)
        s->name->thing = NULL;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
