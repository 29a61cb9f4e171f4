// The kernel's two maps: by two keys, and by key and position.
#include "kernel/containers/indexmap.h"
#include "kernel/containers/quickmap.h"
#include "tests/support/kernel.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <random>
#include <vector>

using QuickMap = KernelTest;
using IndexMap = KernelTest;

TEST_F(QuickMap, FindsBothWays) {
    _quickmap* const map = quickmap_new();
    const std::pair<const char*, long> pairs[] = {{"a", 10}, {"b", 20}, {"c", 40}};
    for (const auto& [name, number] : pairs)
        quickmap_add(map, gensym(name), (void*)number);
    quickmap_readonly(map, 1);
    void* found;
    EXPECT_EQ(quickmap_lookup_key1(map, gensym("b"), &found), KERR_NONE);
    EXPECT_EQ(found, (void*)20);
    EXPECT_EQ(quickmap_lookup_key2(map, (void*)40, &found), KERR_NONE);
    EXPECT_EQ(found, gensym("c"));

    // An approximate lookup takes the pair whose second key is equal or the next one above: 25 has
    // no pair of its own and gives 40 with "c". Nothing lies above 41, so that lookup fails and
    // hands back 41 itself as matched.
    const struct {
        long asked;
        const char* name; // null: none
        long matched;
    } cases[] = {{20, "b", 20}, {25, "c", 40}, {0, "a", 10}, {41, nullptr, 41}};
    for (const auto& c : cases) {
        void* matched;
        EXPECT_EQ(quickmap_lookup_key2_approximate(map, (void*)c.asked, &found, &matched),
                  c.name ? KERR_NONE : KERR_GENERIC);
        EXPECT_EQ(matched, (void*)c.matched);
        // On a miss, found may still hold the symbol of the case before, so it is compared only
        // after a match.
        if (c.name) {
            EXPECT_EQ(found, gensym(c.name));
        }
    }
    // Dropping names both keys, and the pair must be gone from either direction.
    EXPECT_EQ(quickmap_drop(map, gensym("a"), (void*)10), KERR_NONE);
    EXPECT_EQ(quickmap_lookup_key1(map, gensym("a"), &found), KERR_GENERIC);
    EXPECT_EQ(quickmap_lookup_key2(map, (void*)10, &found), KERR_GENERIC);
    object_free(map);
}

// Against a vector.
TEST_F(IndexMap, KnowsEveryPosition) {
    indexmap* const map = indexmap_new();
    std::vector<void*> expected;
    std::mt19937 random(11);
    // Items are the distinct multiples of 8 from 16 on, so no item is null and none comes twice.
    long next = 8;
    // An ASSERT in here leaves only the lambda, so the test itself goes on after a mismatch.
    const auto check = [&] {
        ASSERT_EQ(indexmap_getsize(map), (long)expected.size());
        for (long i = 0; i < (long)expected.size(); ++i) {
            long index = -1;
            ASSERT_EQ(indexmap_datafromindex(map, i), expected[i]);
            ASSERT_EQ(indexmap_indexfromdata(map, expected[i], &index), KERR_NONE);
            ASSERT_EQ(index, i);
        }
        EXPECT_EQ(indexmap_datafromindex(map, expected.size()), nullptr);
        EXPECT_EQ(indexmap_datafromindex(map, -1), nullptr);
    };
    for (int i = 0; i < 350; ++i) {
        void* const data = (void*)(next += 8);
        const long place = random() % (expected.size() + 1);
        // Odd turns append. Even turns insert at any place from 0 to the size itself, so the end
        // is a legal place to insert too.
        if (i % 2) {
            indexmap_append(map, data);
            expected.push_back(data);
        } else {
            indexmap_insert(map, place, data);
            expected.insert(expected.begin() + place, data);
        }
        // The first turn already deletes, which empties the map again. In all 70 of the 350 items
        // go, and 280 are left.
        if (i % 5 == 0) {
            const auto removed = expected.begin() + random() % expected.size();
            EXPECT_EQ(indexmap_delete(map, *removed), KERR_NONE);
            expected.erase(removed);
        }
    }
    check();
    EXPECT_EQ(indexmap_delete(map, &next), KERR_GENERIC);
    // One stranger and one item named twice: both must be passed over without stopping the rest,
    // so three items go.
    void* several[] = {expected[0], &next, expected[2], expected[2], expected.back()};
    indexmap_delete_multi(map, 5, several);
    // Erased from the back to the front, because erasing position 0 first would shift what
    // position 2 means.
    expected.pop_back();
    expected.erase(expected.begin() + 2);
    expected.erase(expected.begin());
    check();
    // Nonzero means that a may stay before b, which gives the ascending order of std::sort.
    const auto not_after = [](void* a, void* b) -> long { return a <= b; };
    indexmap_sort(map, (method)(long (*)(void*, void*))not_after);
    std::sort(expected.begin(), expected.end());
    check();
    indexmap_clear(map);
    expected.clear();
    indexmap_append(map, map);
    expected.push_back(map);
    check();
    object_free(map);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
