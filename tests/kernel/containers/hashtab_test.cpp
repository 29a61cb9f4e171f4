/*
 * Exercises the hash table: what it stores and returns, which values it frees, what it tells
 * listeners, and how it bears changes during walks and from several threads. Each case starts with
 * an empty table from the fixture, which also frees it unless the case has left a null pointer.
 * Many keys are plain integers cast to symbol pointers, chosen so that they share a slot or spread
 * over several. Where freeing matters, the values are counted objects, and counted::alive tells
 * how many still exist.
 */
#include "kernel/containers/hashtab.h"
#include "tests/support/counted.h"
#include "tests/support/kernel.h"
#include "tests/support/listener.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <map>
#include <random>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace {

struct HashTable : KernelTest {
    // The count of living objects is static and outlasts a test, so it is set back here before the
    // new table can own anything.
    void SetUp() override {
        KernelTest::SetUp();
        counted::class_of();
        counted::alive = 0;
        table = hashtab_new(0);
    }
    void TearDown() override {
        // Null when a case has disposed of the table itself.
        if (table)
            object_free(table);
        KernelTest::TearDown();
    }
    // A missing key gives -99, so no case may store that number. The lookup runs before the value
    // is read, which keeps an unset variable from being returned.
    long get(const char* key) {
        long value;
        return hashtab_lookuplong(table, gensym(key), &value) ? -99 : value;
    }

    _hashtab* table;
    // Initialized while the fixture is constructed, which is before SetUp runs. Hence the comma:
    // the kernel is started first, then the symbol is made.
    symbol* const a = (start_kernel(), gensym("a"));
};

} // namespace

TEST_F(HashTable, RoundsItsSlotsToOddNumbers) {
    // Zero and negative requests get the default of 59 slots, an even number goes up by one, and
    // odd ones stay.
    const std::pair<long, long> cases[] = {{0, 59}, {-5, 59}, {100, 101}, {1, 1}, {7, 7}};
    for (const auto& [asked, made] : cases) {
        _hashtab* const t = hashtab_new(asked);
        EXPECT_EQ(t->slotcount, made);
        object_free(t);
    }
}

TEST_F(HashTable, AnswersWhatIsThereAndZeroForTheRest) {
    // Both results start with something other than zero, so that the checks prove that the lookups
    // wrote them.
    void* value = this;
    long flags = 1;
    EXPECT_EQ(hashtab_lookup(table, a, &value), KERR_GENERIC);
    EXPECT_EQ(value, nullptr);
    EXPECT_EQ(hashtab_storelong(table, a, 8192), KERR_NONE); // could be an address
    EXPECT_EQ(get("a"), 8192);
    // Replaces the number under the same key. The flag marks the symbol as somebody else's, and
    // the lookup hands it back beside the value.
    EXPECT_EQ(hashtab_storeflags(table, a, a, KFLAG_REF), KERR_NONE);
    EXPECT_EQ(hashtab_lookupflags(table, a, &value, &flags), KERR_NONE);
    EXPECT_EQ(value, a);
    EXPECT_EQ(flags, KFLAG_REF);
    EXPECT_EQ(hashtab_store(table, nullptr, (void*)5), KERR_NONE); // a key like any other
    EXPECT_EQ(hashtab_lookup(table, nullptr, &value), KERR_NONE);
    EXPECT_EQ(value, (void*)5);
    EXPECT_EQ(hashtab_getsize(table), 2);
    // Returns -1 although there were entries to remove. One of them is the bare number 5, stored
    // without a flag, which must not be taken for an object.
    EXPECT_EQ(hashtab_clear(table), -1);
    EXPECT_EQ(hashtab_getsize(table), 0);
    EXPECT_EQ(hashtab_store(nullptr, a, nullptr), KERR_GENERIC);
}

// What a store, a delete and the table's end release.
TEST_F(HashTable, FreesTheValuesItOwns) {
    // A reference or data flag protects the value, no matter whether the table or the entry has
    // it. Silence is about messages and changes nothing here.
    const struct {
        long tableflags, entryflags;
        bool freed;
    } cases[] = {
        {0, 0, true},           {KFLAG_REF, 0, false},  {0, KFLAG_REF, false},
        {KFLAG_DATA, 0, false}, {0, KFLAG_DATA, false}, {KFLAG_SILENT, 0, true},
    };
    // The three ways to lose a value are storing another under its key, deleting the key, and
    // clearing the table.
    for (const auto& c : cases)
        for (int way = 0; way < 3; ++way) {
            SCOPED_TRACE(std::to_string(c.tableflags) + " " + std::to_string(c.entryflags) + " " +
                         std::to_string(way));
            hashtab_flags(table, c.tableflags);
            void* const x = counted::make();
            hashtab_storeflags(table, a, x, c.entryflags);
            if (way == 0)
                hashtab_store(table, a, a);
            else if (way == 1)
                hashtab_delete(table, a);
            else
                hashtab_clear(table);
            // One object exists per round, so the count is 1 if the table left it alone and 0 if
            // it was freed.
            EXPECT_EQ(counted::alive, !c.freed);
            if (!c.freed)
                object_free(x);
            hashtab_clear(table);
        }
    hashtab_flags(table, 0);
    void* const x = counted::make();
    hashtab_store(table, a, x);
    // Replacing a value normally frees the old one. With the same pointer that would leave a dead
    // object in the table.
    hashtab_store(table, a, x); // the same again
    EXPECT_EQ(counted::alive, 1);
    // This variant replaces the value without freeing the old one, which is why it can be stored
    // again below.
    hashtab_store_safe(table, a, a);
    EXPECT_EQ(counted::alive, 1);
    hashtab_store(table, a, x);
    hashtab_chuckkey(table, a);
    EXPECT_EQ(counted::alive, 1);
    hashtab_store(table, a, x);
    // Ends the table but spares its values. The exchange clears the field first, so that TearDown
    // can't meet the dead table.
    EXPECT_EQ(hashtab_chuck(std::exchange(table, nullptr)), -1);
    EXPECT_EQ(counted::alive, 1);
    object_free(x);
    table = hashtab_new(0);
    void* const lent = sysmem_newptr(8);
    hashtab_storeflags(table, a, lent, KFLAG_MEMORY | KFLAG_REF);
    hashtab_delete(table, a);
    EXPECT_EQ(sysmem_ptrsize(lent), 8u); // a freed block has lost its size
    sysmem_freeptr(lent);
    // Without the reference flag the table owns the block and has to return it to sysmem when
    // TearDown frees the table.
    hashtab_storeflags(table, a, sysmem_newptr(8), KFLAG_MEMORY); // left to the leak checker
}

// More keys than slots, so that every slot gets an index, and now and then one index for all in
// place of these, against a map.
TEST_F(HashTable, AgreesWithAMap) {
    object_free(table);
    table = hashtab_new(3);
    std::map<long, long> expected;
    // A fixed seed gives the same operations in each run, so a failure can be repeated.
    std::mt19937 random(4711);
    for (int i = 0; i < 20000; ++i) {
        // Switches the mode every 1000 steps: off for 0 to 999, on for 1000 to 1999, and so on.
        // The contents must survive each switch.
        if (i % 1000 == 0)
            hashtab_readonly(table, i / 1000 % 2);
        // Gives one of 500 multiples of 16, from 0 to 7984. The null key is among them.
        const long key = random() % 500 * 16;
        if (random() % 3) {
            hashtab_storelong(table, (symbol*)key, i);
            expected[key] = i;
        } else {
            // Deleting succeeds exactly when the map had the key too, so errors are compared as
            // well as contents.
            EXPECT_EQ(hashtab_delete(table, (symbol*)key),
                      expected.erase(key) ? KERR_NONE : KERR_GENERIC);
        }
    }
    ASSERT_EQ(hashtab_getsize(table), (long)expected.size());
    // Goes through the 500 possible keys rather than the expected ones, which also uncovers
    // entries that should be gone.
    for (long key = 0; key < 500 * 16; key += 16) {
        long value;
        const bool there = !hashtab_lookuplong(table, (symbol*)key, &value);
        ASSERT_EQ(there, expected.count(key) == 1);
        if (there) {
            ASSERT_EQ(value, expected[key]);
        }
    }
}

// Otherwise a table that is changed for hours would eat the memory: it keeps outgrown cells.
TEST_F(HashTable, DoesNotGrowWhileKeysComeAndGo) {
    // In this mode one index serves the whole table, and its blocks are the ones counted below.
    hashtab_readonly(table, 1);
    for (long i = 1; i <= 100000; ++i) {
        hashtab_storelong(table, (symbol*)(i * 48), i);
        // Removes the key stored 20 steps before, so about 20 keys are there at a time: at step 21
        // it is key 48, from step 1. In the first 20 steps there is nothing to delete.
        hashtab_delete(table, (symbol*)((i - 20) * 48));
    }
    long blocks = 0;
    // Follows the chain of outgrown blocks. A table that grew with the number of stores instead of
    // the number of living keys would leave a long one.
    for (auto* b = ((tablebody*)table)->index.table.load(); b; b = b->outgrown)
        ++blocks;
    EXPECT_LT(blocks, 10);
}

TEST_F(HashTable, KeepsSecondEntriesForAKey) {
    for (const int others : {0, 1000}) { // with and without an index
        for (int i = 1; i <= others; ++i)
            hashtab_storelong(table, (symbol*)(i * 59L), i);
        // The flag adds an entry beside those that the key already has, where a store without it
        // would replace the value.
        for (const long value : {1, 2, 3})
            hashtab_storeflags(table, a, (void*)value, KFLAG_DUPLICATE | KFLAG_DATA);
        EXPECT_EQ(hashtab_getsize(table), others + 3);
        // The oldest entry answers first, and each delete takes away just that one, so the values
        // surface in the order 1, 2, 3.
        for (const long value : {1, 2, 3}) {
            EXPECT_EQ(get("a"), value);
            EXPECT_EQ(hashtab_delete(table, a), KERR_NONE);
        }
        EXPECT_EQ(hashtab_delete(table, a), KERR_GENERIC);
    }
}

TEST_F(HashTable, TellsItsClients) {
    std::string heard;
    // Notes the name of each message and, if there is one, the key in brackets, which makes the
    // order of messages comparable as text.
    Listener listener([&](symbol* message, void*, void* key) {
        heard += std::string(message->name) +
                 (key ? std::string("(") + ((symbol*)key)->name + ") " : " ");
    });
    listener.attach(table);
    hashtab_storelong(table, a, 1);
    // Overwriting is announced as a new entry, too, and no message tells that the old value went.
    hashtab_storelong(table, a, 2);
    hashtab_delete(table, a);
    // An entry stored as silent stays so: its delete isn't announced either.
    hashtab_storeflags(table, gensym("quiet"), nullptr, KFLAG_SILENT);
    hashtab_delete(table, gensym("quiet"));
    hashtab_clear(table);
    EXPECT_EQ(heard, "hashtab_entry_new(a) hashtab_entry_new(a) hashtab_entry_free(a) "
                     "hashtab_free ");
    hashtab_flags(table, KFLAG_SILENT);
    heard.clear();
    hashtab_storelong(table, a, 1);
    hashtab_clear(table);
    EXPECT_EQ(heard, "");
}

TEST_F(HashTable, HandsOutItsKeys) {
    // For an empty table both results are overwritten: the count becomes 0 and the pointer null,
    // although room was offered.
    long count = 3;
    symbol* room[2];
    symbol** keys = room;
    EXPECT_EQ(hashtab_getkeys(table, &count, &keys), KERR_NONE);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(keys, nullptr);
    for (const char* key : {"a", "b", "c", "d", "e"})
        hashtab_storesym(table, gensym(key), a);
    // The pointer is null now, so the call allocates an array for the keys, which the caller has
    // to free.
    EXPECT_EQ(hashtab_getkeys(table, &count, &keys), KERR_NONE);
    EXPECT_EQ(count, 5);
    std::sort(keys, keys + 5, [](symbol* x, symbol* y) { return *x->name < *y->name; });
    EXPECT_EQ(keys[4], gensym("e"));
    sysmem_freeptr(keys);
    _linklist* const values = hashtab_tolinklist(table, nullptr);
    // The list only borrows the values. Without the flag, freeing it would try to free the symbol.
    linklist_flags(values, KFLAG_DATA);
    EXPECT_EQ(linklist_getsize(values), 5);
    EXPECT_EQ(linklist_getindex(values, 4), a);
    object_free(values);
    keys = room;
    // Here the count says how much room there is. The call fills the caller's own array and stops
    // at 2 of the 5 keys.
    count = 2;
    hashtab_getkeys(table, &count, &keys);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(keys, room);
}

TEST_F(HashTable, CallbacksMayRemoveKeys) {
    for (long i = 1; i <= 200; ++i)
        hashtab_storelong(table, (symbol*)i, i);
    struct context {
        _hashtab* table;
        long calls;
    } c{table, 0};
    const auto remove = [](_hashtab_entry* entry, context* c) -> long {
        // Read before the first delete, which removes the very entry that the walk is standing on.
        const long key = (long)entry->key;
        ++c->calls;
        hashtab_delete(c->table, (symbol*)key);
        // With 59 slots, keys 1 and 60 share one. The walk has to skip an entry that vanished
        // ahead of it, not only the current one.
        hashtab_delete(c->table, (symbol*)(key + 59)); // the next in this slot
        if (c->calls == 20)
            hashtab_clear(c->table);
        return 0;
    };
    hashtab_funall(table, (method)(long (*)(_hashtab_entry*, context*))remove, &c);
    // The clear in the twentieth call leaves nothing to visit, so the walk ends there.
    EXPECT_EQ(c.calls, 20);
    EXPECT_EQ(hashtab_getsize(table), 0);
    hashtab_storelong(table, a, 7);
    EXPECT_EQ(get("a"), 7);
}

// Also when it is emptied under a walk, and when it has one index for all, of few or many.
TEST_F(HashTable, AFreedValueMayUseTheTable) {
    // Static because the callbacks are plain function pointers and can't capture the table.
    static _hashtab* used;
    for (const auto& [readonly, count] : {std::pair(0L, 20L), {1L, 20L}, {1L, 2000L}}) {
        used = table;
        hashtab_readonly(table, readonly);
        for (long i = 1; i <= count; ++i)
            hashtab_store(table, (symbol*)(i * 59), counted::make()); // all in one slot
        // Runs in the middle of the table's own clearing, once for each value. It reads one key
        // and stores another in the table that is being emptied.
        counted::on_free = [](counted*) {
            long value;
            hashtab_lookuplong(used, (symbol*)59, &value);
            hashtab_storelong(used, (symbol*)60, 7);
        };
        hashtab_funall(
            table, (method) + [](_hashtab_entry*, void*) { return hashtab_clear(used); }, nullptr);
        // Switched off before the clears below and before the next round fills the table again.
        counted::on_free = nullptr;
        EXPECT_EQ(counted::alive, 0);
        hashtab_clear(table);
        // Proves that the table recovered: the 7 stored during the freeing must not come back or
        // be counted beside the 8.
        hashtab_storelong(table, (symbol*)60, 8);
        long value;
        EXPECT_EQ(hashtab_lookuplong(table, (symbol*)60, &value), KERR_NONE);
        EXPECT_EQ(value, 8);
        EXPECT_EQ(hashtab_getsize(table), 1);
        hashtab_clear(table);
    }
}

TEST_F(HashTable, DescribesItself) {
    // Key 59 falls into slot 0 of the default 59, which the printed text relies on.
    hashtab_storelong(table, (symbol*)59, 1);
    hashtab_print(table);
    EXPECT_EQ(posted(), "slot[0] contains 1 entries\ntotal size is 1 entries\n"
                        "using 1 out of 59 slots\naverage entries per non-empty slot is 1.000000\n"
                        "maximum entries in a slot is 1");
}

// Keys that are there already may be stored, deleted and read from every thread.
TEST_F(HashTable, IsSharedOnceItIsFilled) {
    for (long i = 1; i <= 400; ++i)
        hashtab_storelong(table, (symbol*)i, i);
    std::vector<std::thread> threads;
    for (long t = 0; t < 3; ++t)
        threads.emplace_back([this, t] {
            for (int round = 0; round < 20; ++round)
                for (long i = 1; i <= 400; ++i) {
                    long value;
                    // Each thread changes only its own third of the keys and reads the others, so
                    // no two threads store or delete the same key.
                    if (i % 3 == t) {
                        hashtab_delete(table, (symbol*)i);
                        hashtab_storelong(table, (symbol*)i, i);
                    } else if (!hashtab_lookuplong(table, (symbol*)i, &value)) {
                        // A miss is no error, as the key's thread may be between its delete and
                        // its store. A value that is found must be the right one, though.
                        EXPECT_EQ(value, i);
                    }
                }
        });
    for (std::thread& t : threads)
        t.join();
    // Each delete was followed by a store of the same key, so the number of entries is back where
    // it began.
    EXPECT_EQ(hashtab_getsize(table), 400);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
