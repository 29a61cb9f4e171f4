// Symbols as objects, categories of object names, box names and the floats of AIFF files.
#include "zub/symobject.h"

#include "kernel/containers/linklist.h"
#include "kernel/upcalls.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cmath>
#include <strings.h>

// Symbols as objects.

static zubclass* symobject_class;

symobject* symobject_new(symbol* sym) {
    auto* x = (symobject*)object_alloc(symobject_class);
    if (x)
        x->sym = sym ? sym : ps_;
    return x;
}

long symobject_linklist_match(symobject* x, symbol* sym) {
    return x->sym == sym;
}

void symobject_initclass() {
    symobject_class = class_new("symobject", (method)symobject_new, nullptr, sizeof(symobject),
                                nullptr, ATYPE_DEFSYM, 0);
    class_register(common_sym(nobox), symobject_class);
}

// Categories of object names. Main thread.

struct category {
    _linklist* names;
    symbol* name;
};

static _linklist* s_categories;

static long belongs_before(symbol* added, symbol* held) {
    return strcasecmp(held->name, added->name) > 0;
}

static long category_belongs_before(category* added, category* held) {
    return belongs_before(added->name, held->name);
}

static category* find_category(symbol* name) {
    void* found = nullptr;
    linklist_findfirst(
        s_categories, &found,
        (method) + [](category* c, symbol* wanted) -> long { return c->name == wanted; }, name);
    return (category*)found;
}

static _linklist* new_plain_list() {
    _linklist* list = linklist_new_readonly(1);
    if (list)
        linklist_flags(list, KFLAG_DATA);
    return list;
}

long finder_symaddclass(void*, symbol* name, symbol* classname, symbol*) {
    if (!s_categories && !(s_categories = new_plain_list()))
        return 0;
    category* c = find_category(name);
    if (!c) {
        c = (category*)sysmem_newptr(sizeof(category));
        if (!c)
            return 0;
        *c = {new_plain_list(), name};
        linklist_insert_sorted(s_categories, c, (method)category_belongs_before);
    }
    linklist_insert_sorted(c->names, classname, (method)belongs_before);
    return 0;
}

// Copies out one symbol for each element of a list.
template <class Read>
static void list_symbols(_linklist* list, long* count, symbol*** names, Read read) {
    *count = linklist_getsize(list);
    *names = *count ? (symbol**)sysmem_newptr(*count * sizeof(symbol*)) : nullptr;
    if (!*names)
        *count = 0;
    for (long i = 0; i < *count; ++i)
        (*names)[i] = read(linklist_getindex(list, i));
}

void finder_getcategories(long* count, symbol*** categories) {
    list_symbols(s_categories, count, categories, [](void* c) { return ((category*)c)->name; });
}

void finder_getclasses(symbol* name, long* count, symbol*** names) {
    category* c = s_categories ? find_category(name) : nullptr;
    list_symbols(c ? c->names : nullptr, count, names, [](void* sym) { return (symbol*)sym; });
}

void finder_test(void*) {
    long category_count, class_count;
    symbol **categories, **classes;
    finder_getcategories(&category_count, &categories);
    for (long i = 0; i < category_count; ++i) {
        post("cat: %s", categories[i]->name);
        finder_getclasses(categories[i], &class_count, &classes);
        for (long k = 0; k < class_count; ++k)
            post(" %s", classes[k]->name);
        sysmem_freeptr(classes);
    }
    sysmem_freeptr(categories);
}

void finder_addclass(const char*, const char*) {
}

long patcher_boxname(void*, void* box, symbol** name) {
    if (!box || !name)
        return -1;
    *name = g_upcalls.jbox_get_varname(box);
    return 0;
}

void double_to_ieee_80(unsigned char* bytes, double value) {
    int exponent = 0;
    const double fraction = frexp(fabs(value), &exponent); // at least 0.5, below 1
    const bool finite = std::isfinite(value);
    const uint64_t mantissa = finite ? (uint64_t)ldexp(fraction, 64) : uint64_t{1} << 63;
    const unsigned head = !finite ? 0x7fff : value == 0 ? 0 : (unsigned)(exponent - 1 + 16383);
    bytes[0] = (unsigned char)(head >> 8 | (value < 0 ? 0x80 : 0));
    bytes[1] = (unsigned char)head;
    for (int i = 0; i < 8; ++i)
        bytes[2 + i] = (unsigned char)(mantissa >> (56 - 8 * i));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
