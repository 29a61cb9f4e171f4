#include "kernel/object/classic.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/kernel.h"
#include "zub/class.h"
#include "zub/object.h"

using Constructors = KernelTest;

TEST_F(Constructors, AreNamedLikeOldBoxes) {
    void* const constructors = "#N"_sym->thing;
    ASSERT_TRUE(constructors);
    std::string names;
    for (const messlist* m = object_class(constructors)->messages + 1; m->selector; ++m)
        names += std::string(m->selector->name) + ' ';
    EXPECT_EQ(names, "anything vpatcher vpreset picture comlet f float unpack swap fswap "
                     "select sel vtable seq stripnote setclock opened ");

    // The kernel's own class of such a name is one of boxes, made by that constructor.
    static messlist* table;
    void* const x = obj_new(&table, [] { c_new("setclock"_sym, nullptr, sizeof(object), 0, 0); });
    const zubclass* const c = object_class(x);
    EXPECT_TRUE(c->flags & CLASS_FLAG_BOX);
    EXPECT_EQ(c->constructor->selector, "setclock"_sym);
    EXPECT_EQ(c->constructor->types[0], ATYPE_GIMME);
    EXPECT_EQ(class_getifloaded("box"_sym, "setclock"_sym), c);
    freeobject(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
