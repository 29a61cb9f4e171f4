#include "browser/reference/refpages.h"

#include "browser/search/sources.h"
#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/typedmess.h"

// Texts about classes are asked for anew each time: nothing is kept, and the class is but a name.
void object_refpage_init() {
    class_register("nobox"_sym, class_new("classinfo_provider", nullptr, nullptr, sizeof(object),
                                          nullptr, ATYPE_NOTHING));
}

void object_refpage_free() {
    if (void* const zub = "zub"_sym->thing)
        object_method(zub, "killjargon"_sym);
}

void object_refpage_invalidate_cache() {
}

void* object_refpage_get_class_info_fromclassname_ex(symbol* name_space, symbol* classname) {
    return g_browsersources.classinfo(name_space, classname);
}

// No pages are generated.

void object_refpage_setsourcepath(t_pathid) {
}

void object_refpage_setdestinationpath(t_pathid) {
}

void object_refpage_settestpath(t_pathid) {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
