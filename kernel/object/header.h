// What an object's header tells: its class and the kind of its message table. No checks; any
// thread.
#pragma once

#include "zub/base.h"
#include "zub/class.h"

inline zubclass* header_class(const void* x) {
    return (zubclass*)((const object*)x)->entry[-1].selector;
}

// object_class: null for null and for what was never given a class.
inline zubclass* class_of(const void* x) {
    return x && ((const object*)x)->entry ? header_class(x) : nullptr;
}

inline int64_t header_kind(const void* x) {
    int64_t kind;
    __builtin_memcpy(&kind, ((const object*)x)->entry[-1].types, sizeof(kind));
    return kind;
}

// Also asked about objects that a call may have freed: the address sanitizer has to bear it.
__attribute__((no_sanitize("address"))) inline bool header_alive(const void* x) {
    return x && ((const object*)x)->magic == OBJECT_MAGIC;
}

// For values that may as well be numbers or symbols: a table with KFLAG_OBJ holds them, too.
inline bool looks_like_object(const void* x) {
    return (uintptr_t)x > 0xffff && !((uintptr_t)x & 7) &&
           ((const object*)x)->magic == OBJECT_MAGIC;
}

// The object that bears the name, or null. Names that only the program uses may be bound to
// functions and numbers; users can type them all the same.
inline void* bound_object(const symbol* name) {
    return looks_like_object(name->thing) ? name->thing : nullptr;
}

// The same for an object of one class: buses, and other objects that users name, take any name that
// is free, also one under which the program itself looks.
inline void* bound_object(const symbol* name, symbol* classname) {
    void* const x = bound_object(name);
    return x && object_classname_compare(x, classname) ? x : nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
