// The steps of reading and writing an attribute, inline for those who do it all the time.
#pragma once

#include "kernel/attributes/attributes.h"
#include "kernel/containers/hashtab.h"
#include "kernel/object/obex.h"
#include "zub/commonsyms.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

// Asks the class for a method with which it answers for its attributes itself. The class remembers
// it, or that there is none: -1.
method attribute_hook_lookup(zubclass* c, method& cache, symbol* selector);

inline method attribute_hook(zubclass* c, method& cache, symbol* selector) {
    method known = __atomic_load_n(&cache, __ATOMIC_RELAXED);
    if (__builtin_expect(!known, 0))
        known = attribute_hook_lookup(c, cache, selector);
    return known == (method)-1 ? nullptr : known;
}

// `c` is the class of `x`.
__attribute__((always_inline)) inline void* attribute_find(void* x, zubclass* c, symbol* name) {
    if (_hashtab* own = object_attributes(x))
        if (void* attribute = hashtab_value(own, name))
            return attribute;
    if (void* attribute = hashtab_value(c->attributes, name))
        return attribute;
    method supplied = attribute_hook(c, c->attr_get_hook, common_sym(attr_get));
    return supplied ? supplied(x, name) : nullptr;
}

inline void* attribute_target(void* x, zubclass* c, symbol* name) {
    method target = attribute_hook(c, c->attr_gettarget_hook, common_sym(attr_gettarget));
    return target ? target(x, name) : x;
}

// The kernel's own attributes are asked without a message.

inline method attribute_getter(void* attribute) {
    const _attr* plain = attr_plain(attribute);
    return plain && !plain->filter_get
               ? plain->get
               : (method)object_method(attribute, common_sym(getmethod), common_sym(get));
}

inline method attribute_setter(void* attribute) {
    const _attr* plain = attr_plain(attribute);
    return plain && !plain->filter_set
               ? plain->set
               : (method)object_method(attribute, common_sym(getmethod), common_sym(set));
}

inline void attribute_touch(void* attribute) {
    int64_t& flags = ((_attr*)attribute)->flags;
    if (!(__atomic_load_n(&flags, __ATOMIC_RELAXED) & ATTR_FLAG_TOUCHED))
        __atomic_fetch_or(&flags, ATTR_FLAG_TOUCHED, __ATOMIC_RELAXED);
}

// Tells those who listen. `box` is the object box through which `x` was reached, or null.
inline void attribute_modified(void* box, void* x, void* target, void* attribute) {
    attribute_touch(attribute);
    if (void* sender = box ? box : x; object_heard(sender))
        object_notify(sender, common_sym(attr_modified), attribute);
    if (!box && target != x && object_heard(target))
        object_notify(target, common_sym(attr_modified), attribute);
}

// Sets the attribute, then tells those who listen.
long attribute_setvalue(void* box, void* x, symbol* name, void* attribute, long count, atom* atoms);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
