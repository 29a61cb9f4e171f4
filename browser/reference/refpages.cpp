// What is known about classes is kept by one object, until the file database has changed.
#include "browser/reference/refpages.h"

#include "browser/search/filedatabase.h"
#include "browser/search/sources.h"
#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <utility>

namespace {
struct classinfo_provider {
    object ob;
    _hashtab* cache;
    void* listener; // the file database's; null without one
};
} // namespace

static classinfo_provider* s_provider;

// Where reference pages are generated from and to, and where they are tried.
static t_pathid s_sourcepath, s_destinationpath, s_testpath;

static void provider_free(classinfo_provider* x) {
    if (x->listener)
        object_detach_byptr(x, x->listener);
    object_free(x->cache);
}

static void provider_notify(classinfo_provider* x, symbol*, symbol* message, void* sender,
                            void* data) {
    if (message == "free"_sym) {
        object_detach_byptr(x, sender);
        if (sender == x->listener)
            x->listener = nullptr;
    } else if (message == "update"_sym && !data) {
        // Not inside the database's work.
        defer_low(x, (method)object_refpage_invalidate_cache, nullptr, 0, nullptr);
    }
}

void object_refpage_init() {
    zubclass* const c = class_new("classinfo_provider", nullptr, (method)provider_free,
                                  sizeof(classinfo_provider), nullptr, ATYPE_NOTHING);
    class_addmethod(c, (method)provider_notify, "notify", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    auto* const x = (classinfo_provider*)object_alloc(c);
    if (!x)
        return;
    x->cache = hashtab_new(0);
    x->listener = zubdb_getlistener();
    if (x->listener)
        object_attach_byptr_register(x, x->listener, "nobox"_sym);
    s_provider = x;
}

void object_refpage_free() {
    if (classinfo_provider* const x = std::exchange(s_provider, nullptr))
        object_free(x);
    if (void* const zub = "zub"_sym->thing)
        object_method(zub, "killjargon"_sym);
}

void object_refpage_invalidate_cache() {
    if (s_provider)
        hashtab_clear(s_provider->cache);
}

void* object_refpage_get_class_info_fromclassname_ex(symbol* name_space, symbol* classname) {
    return g_browsersources.classinfo(name_space, classname);
}

void object_refpage_setsourcepath(t_pathid folder) {
    s_sourcepath = folder;
}

void object_refpage_setdestinationpath(t_pathid folder) {
    s_destinationpath = folder;
}

void object_refpage_settestpath(t_pathid folder) {
    s_testpath = folder;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
