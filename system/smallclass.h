// The class of records that clocks and queues make and that callers free with freeobject. It is
// registered nowhere and understands no message.
#pragma once

#include "zub/object.h"
#include "zub/symbol.h"

struct smallclass {
    smallclass(const char* classname, method free_function, uint64_t size) : name(classname) {
        type.free_function = free_function;
        type.size = size;
        type.tiny = 1;
        type.noinlet = 1;
        type.messages = table;
        table[0].selector = reinterpret_cast<symbol*>(&type);
    }

    void* make() {
        give_name();
        return object_alloc(&type);
    }

    // For records that live inside another allocation and are never passed to freeobject.
    void fill_header(tinyobject* ob) {
        give_name();
        ob->entry = table + 1;
        ob->magic = OBJECT_MAGIC;
    }

    // With the first record, as symbols come to life after static objects. Any thread: all find the
    // same symbol.
    void give_name() {
        if (__atomic_load_n(&type.name, __ATOMIC_ACQUIRE) == nullptr)
            __atomic_store_n(&type.name, gensym(name), __ATOMIC_RELEASE);
    }

    const char* name;
    zubclass type{};
    messlist table[2]{};
};

// Whether the object can have an extension, and so can tell when it is freed.
inline bool is_full_object(const void* x) {
    return x != nullptr && static_cast<const object*>(x)->magic == OBJECT_MAGIC &&
           !reinterpret_cast<const zubclass*>(static_cast<const object*>(x)->entry[-1].selector)
                ->tiny;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
