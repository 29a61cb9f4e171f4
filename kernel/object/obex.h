// What the kernel alone uses of object extensions, with the short ways to what every message needs.
#pragma once

#include "kernel/object/header.h"
#include "zub/hashtab.h"
#include "zub/obex.h"

struct _method_object {
    object header;
    messlist entry;
};

extern "C" {
extern zubclass* method_object_class; // null while the first classes are made
}

inline mobex* obex_record(const _hashtab* extension) {
    return extension ? (mobex*)extension->reserved : nullptr;
}

// The object's own attributes, or null.
inline _hashtab* object_attributes(void* x) {
    const mobex* record = obex_record(object_obex_get(x));
    return record ? record->attributes : nullptr;
}
