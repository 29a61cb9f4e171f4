/*
 * Adds texts to named lists of recent and favorite entries, then reads the lists back from the
 * preferences dictionary as one string, newest first. The dictionary is cleared before each test.
 * Reading goes through saved(), which calls sched_dequeue() before it looks, so that a check comes
 * after queued work.
 */
#include "app/settings/preferences.h"
#include "kernel/object/symbol_literal.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/folder.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/objectcollection.h"
#include "zub/preferences.h"
#include "zub/qelem.h"

#include <string>

class Collections : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        simpleprefs_init();
        dictionary_clear(simpleprefs_dictionary());
    }

    TestFolder folder; // and a home for the preferences

    static void use(symbol* list, int from, int to) {
        for (int i = from; i <= to; ++i)
            objectcollection_addtext("test"_sym, "newobj"_sym, list, std::to_string(i).c_str());
    }

    // The list as it is saved: "3 2 1".
    static std::string saved(symbol* list) {
        sched_dequeue();
        void *all = nullptr, *lists = nullptr;
        long count = 0;
        atom* atoms = nullptr;
        // Both lookups return zero on success. If a level is absent, count stays 0 and the result
        // is "", the same as for an empty list.
        if (!dictionary_getdictionary(simpleprefs_dictionary(), "objectcollection"_sym, &all) &&
            !dictionary_getdictionary((_dictionary*)all, "test|newobj"_sym, &lists))
            dictionary_getatoms((_dictionary*)lists, list, &count, &atoms);
        std::string names;
        for (long i = 0; i < count; ++i)
            names += (i ? " " : "") + std::string(atom_getsym(atoms + i)->name);
        return names;
    }
};

TEST_F(Collections, KeepWhatWasUsedLast) {
    use("recent"_sym, 1, 3);
    use("recent"_sym, 2, 2);
    EXPECT_EQ(saved("recent"_sym), "2 3 1");
    // Only the saved copy goes; the list in memory keeps 2 3 1. An empty result afterwards
    // therefore shows that nothing was written again.
    dictionary_clear(simpleprefs_dictionary());
    use("recent"_sym, 2, 2); // is the first already: nothing to save
    objectcollection_addtext("test"_sym, "newobj"_sym, "recent"_sym, "");
    EXPECT_EQ(saved("recent"_sym), "");
    // Eighteen new entries join 2 3 1, which makes 21. The list holds twenty, so the oldest, 1,
    // drops out.
    use("recent"_sym, 4, 21);
    EXPECT_EQ(saved("recent"_sym), "21 20 19 18 17 16 15 14 13 12 11 10 9 8 7 6 5 4 2 3");
    use("recent"_sym, 3, 3);
    EXPECT_EQ(saved("recent"_sym), "3 21 20 19 18 17 16 15 14 13 12 11 10 9 8 7 6 5 4 2");
    // Favorites have no such limit at twenty: with thirty added, 1 is still at the end.
    use("favorite"_sym, 1, 30);
    EXPECT_EQ(saved("favorite"_sym).substr(0, 8), "30 29 28");
    EXPECT_TRUE(saved("favorite"_sym).ends_with(" 2 1"));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
