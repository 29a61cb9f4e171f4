// Symbols as objects.
#include "zub/symobject.h"

#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/symbol.h"

// Set by symobject_initclass, which must run before the first symobject_new.
static zubclass* symobject_class;

// A null symbol becomes ps_, so a new object always holds one.
symobject* symobject_new(symbol* sym) {
    auto* x = (symobject*)object_alloc(symobject_class);
    if (x)
        x->sym = sym ? sym : ps_;
    return x;
}

// Compares addresses, not texts.
long symobject_linklist_match(symobject* x, symbol* sym) {
    return x->sym == sym;
}

void symobject_initclass() {
    symobject_class = class_new("symobject", (method)symobject_new, nullptr, sizeof(symobject),
                                nullptr, ATYPE_DEFSYM, 0);
    class_register(common_sym(nobox), symobject_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
