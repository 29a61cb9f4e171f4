// The headings under which plug-ins put objects, such as "Math". Main thread.
#include "kernel/containers/linklist.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/symobject.h"
#include "zub/sysmem.h"

#include <strings.h>

// One heading and the sorted list of the class names under it.
struct category {
    _linklist* names;
    symbol* name;
};

// Null until the first finder_symaddclass makes it, so readers check it before they search.
static _linklist* s_categories;

// Ignores case. Equal names answer 0, as does a held name that sorts earlier.
static long belongs_before(symbol* added, symbol* held) {
    return strcasecmp(held->name, added->name) > 0;
}

static long category_belongs_before(category* added, category* held) {
    return belongs_before(added->name, held->name);
}

// Compares symbols by address, so headings that differ only in case stay apart although they sort
// as equals. The list must exist already, and null means that the heading is new.
static category* find_category(symbol* name) {
    void* found = nullptr;
    linklist_findfirst(
        s_categories, &found,
        (method) + [](category* c, symbol* wanted) -> long { return c->name == wanted; }, name);
    return (category*)found;
}

// Both kinds of list hold structs or symbols, not objects, which is what the flag is set for.
static _linklist* new_plain_list() {
    _linklist* list = linklist_new_readonly(1);
    if (list)
        linklist_flags(list, KFLAG_DATA);
    return list;
}

// Returns 0 whether or not the class was added. A heading is made when its first class arrives,
// and the class isn't looked for in the list before it is inserted.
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
    // Makes a failed allocation look like an empty list, so that neither the loop nor the caller
    // goes through a null array.
    if (!*names)
        *count = 0;
    for (long i = 0; i < *count; ++i)
        (*names)[i] = read(linklist_getindex(list, i));
}

// The caller frees the array with sysmem_freeptr, but not the symbols in it, which the headings
// still use.
void finder_getcategories(long* count, symbol*** categories) {
    list_symbols(s_categories, count, categories, [](void* c) { return ((category*)c)->name; });
}

void finder_getclasses(symbol* name, long* count, symbol*** names) {
    category* c = s_categories ? find_category(name) : nullptr;
    list_symbols(c ? c->names : nullptr, count, names, [](void* sym) { return (symbol*)sym; });
}

// Each array of classes is freed before the next heading overwrites its pointer.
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

// Does nothing: headings come from finder_symaddclass alone.
void finder_addclass(const char*, const char*) {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
