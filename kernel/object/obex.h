// What the kernel alone uses of object extensions, with the short ways to what every message needs.
#pragma once

#include "kernel/object/header.h"
#include "zub/hashtab.h"
#include "zub/inlet.h"
#include "zub/obex.h"

struct _method_object {
    object header;
    messlist entry;
};

extern "C" {
extern zubclass* method_object_class; // null while the first classes are made

// Stands in an object's inlet chain while there is no inlet to hold the extension. Null when memory
// runs out.
struct inlet* obex_container_new(void* owner);

// Whether the console hears of the object's end. KERR_GENERIC for an object without extension.
long object_obex_needsconsolepurge_set(void* x, long on);
}

// Extensions, and tables in them, are made while other threads look for them.
template <class T> inline T* published(T* const& place) {
    return __atomic_load_n(&place, __ATOMIC_ACQUIRE);
}
template <class T> inline void publish(T*& place, T* made) {
    __atomic_store_n(&place, made, __ATOMIC_RELEASE);
}

// object_obex_get for an object that is known to live.
inline _hashtab* obex_of(const void* x) {
    const zubclass* c = header_class(x);
    if (c->obex_offset > 0)
        return published(*(_hashtab**)((char*)x + c->obex_offset));
    if (c->tiny)
        return nullptr;
    const inlet* first = published(((object*)x)->inlets);
    return first ? published(first->extensions) : nullptr;
}

inline mobex* obex_record(const _hashtab* extension) {
    return extension ? (mobex*)extension->reserved : nullptr;
}

// Any thread, as work is deferred from all of them.
inline void set_mobex_flag(mobex* record, int64_t flag, bool on) {
    if (((__atomic_load_n(&record->flags, __ATOMIC_RELAXED) & flag) != 0) == on)
        return;
    if (on)
        __atomic_or_fetch(&record->flags, flag, __ATOMIC_RELAXED);
    else
        __atomic_and_fetch(&record->flags, ~flag, __ATOMIC_RELAXED);
}

// The object's own attributes, or null.
inline _hashtab* object_attributes(void* x) {
    const mobex* record = header_alive(x) ? obex_record(obex_of(x)) : nullptr;
    return record ? published(record->attributes) : nullptr;
}

// Whether a notification of the object reaches anybody. False for what isn't an object any more.
inline bool object_heard(const void* x) {
    const mobex* record = header_alive(x) ? obex_record(obex_of(x)) : nullptr;
    return record && (__atomic_load_n(&record->flags, __ATOMIC_RELAXED) &
                          (MOBEX_AUTOSTIMULATE | MOBEX_HASCLIENTS) ||
                      record->box != nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
