// typedmess for a message that passes on another one, so that the two take little more than one.
//
// What most classes declare, one atom of the right type or any atoms, is called right here. All
// else, and whatever goes wrong, is the dispatcher's.
#pragma once

#include "kernel/object/header.h"
#include "kernel/object/methodcache.h"
#include "zub/commonsyms.h"
#include "zub/typedmess.h"

inline void* send_quickly(void* target, symbol* selector, long count, atom* atoms) {
    // "obj:" selectors have no atoms, and longer lists may have too many. "#N" makes objects.
    if (count > 0 && count < 256 && header_alive(target) && target != common_sym(hash_N)->thing) {
        zubclass* const c = header_class(target);
        const bool own = c->flags & CLASS_FLAG_OBJECTMETHODS && may_be_own(selector);
        if (const messlist* const entry = own ? nullptr : methodcache_find(c, selector)) {
            const method function = entry->function;
            const int8_t type = entry->types[0];
            if (type == ATYPE_GIMME)
                return ((void* (*)(void*, symbol*, long, atom*))function)(target, selector, count,
                                                                          atoms);
            if (count == 1 && atoms->type == type && !entry->types[1]) {
                if (type == ATYPE_LONG || type == ATYPE_SYM)
                    return ((void* (*)(void*, long))function)(target, atoms->value.as_long);
                if (type == ATYPE_FLOAT)
                    return ((void* (*)(void*, double))function)(target, atoms->value.as_float);
            }
        }
    }
    return typedmess(target, selector, (short)count, atoms);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
