/*
 * Checks which default a patcher gets when several are set. A small class stands in for patchers
 * and links each to its parent, then values are set for all patchers, for the outer and for the
 * inner one, and taken away again. The nearest one holds: the patcher's own, then its parent's,
 * then the one for all.
 */
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/defaults.h"
#include "zub/object.h"
#include "zub/symbol.h"

namespace {

using PatcherDefaults = KernelTest;

struct patcher {
    object header;
    void* parent;
};

patcher* new_patcher(patcher* parent) {
    static zubclass* const c = [] {
        zubclass* made =
            class_new("defaultspatcher", nullptr, nullptr, sizeof(patcher), nullptr, 0);
        // The lookup goes from inner to outer through this attribute, so its name and the offset
        // of parent have to fit.
        class_addattr(made, attr_offset_new("parentpatcher", gensym("object"), 0, nullptr, nullptr,
                                            offsetof(patcher, parent)));
        class_register(nullptr, made);
        return made;
    }();
    auto* x = (patcher*)object_alloc(c);
    x->parent = parent;
    return x;
}

// The count is read only when the call returned 0, since it has no value of its own before. The
// room is for four atoms; the test stores two at most.
std::string value(void* x, symbol* key) {
    atom atoms[4];
    long count;
    return patcher_getdefault(x, key, &count, atoms) ? "none" : describe(count, atoms);
}

} // namespace

TEST_F(PatcherDefaults, NearestValueHolds) {
    symbol* key = gensym("size");
    patcher *outer = new_patcher(nullptr), *inner = new_patcher(outer);
    EXPECT_EQ(value(inner, key), "none");
    atom atoms[] = {long_atom(1), long_atom(2)};
    // The pointer -1 means all patchers rather than an object.
    patcher_setdefault((void*)-1, key, 1, atoms);
    EXPECT_EQ(value(inner, key), "l1");
    patcher_setdefault(outer, key, 2, atoms);
    EXPECT_EQ(value(inner, key), "l1 l2");
    patcher_setdefault(inner, gensym("colour"), 1, atoms);
    patcher_setdefault(inner, key, 1, atoms + 1);
    EXPECT_EQ(value(inner, key), "l2");
    EXPECT_EQ(value(inner, gensym("colour")), "l1");
    EXPECT_EQ(patcher_removedefault(inner, key), 0);
    // Nothing is left to remove in inner, and the value in outer isn't touched: it shows again
    // below.
    EXPECT_EQ(patcher_removedefault(inner, key), -1);
    EXPECT_EQ(value(inner, key), "l1 l2");
    object_free(inner);
    object_free(outer);
    patcher* later = new_patcher(nullptr); // perhaps at the same address
    EXPECT_EQ(value(later, key), "l1");
    object_free(later);
    // This value belongs to no patcher, so freeing them doesn't remove it.
    patcher_removedefault((void*)-1, key);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
