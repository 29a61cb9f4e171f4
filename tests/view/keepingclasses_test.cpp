// Which classes keep what others store with their objects (zub/obex.h): all that windows are made
// of.
#include "kernel/object/symbol_literal.h"
#include "tests/support/stored.h"
#include "tests/view/support/view.h"
#include "zub/class.h"
#include "zub/hashtab.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <string>
#include <vector>

class KeepingClasses : public ViewTest {};

// In a program of its own: others leave classes of theirs.
TEST_F(KeepingClasses, AreThoseStored) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto tell = [] {
        std::string all;
        for (symbol* const space : {"nobox"_sym, "box"_sym}) {
            long count = 0;
            symbol** names = nullptr;
            hashtab_getkeys(class_namespace_fromsym(space), &count, &names);
            std::sort(names, names + count, [](const symbol* a, const symbol* b) {
                return std::string(a->name) < b->name;
            });
            for (long i = 0; i < count; ++i)
                if (zubclass* const c = class_getifloaded(space, names[i]);
                    c && !(c->flags & CLASS_FLAG_ALIAS) && class_obexoffset_get(c))
                    all += std::string(space->name) + " " + names[i]->name + "\n";
            sysmem_freeptr(names);
        }
        expect_stored("tests/view/keepingclasses.txt", all);
        _exit(testing::Test::HasFailure());
    };
    EXPECT_EXIT(tell(), testing::ExitedWithCode(0), "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
