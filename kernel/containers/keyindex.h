// Finds the entry for a key among many: beside the lists that hold the entries of hash tables and
// dictionaries. Open addressing, at most two thirds full: the fewer cells, the more of
// them are in the processor's caches.
//
// Its owner locks. Where a table is read without locks, one thread may still add keys meanwhile: a
// cell is a single word, and outgrown cells stay until the index goes (`shared`).
#pragma once

#include "zub/sysmem.h"

#include <atomic>
#include <cstdint>
#include <utility>

// Where the key stands in all entries, behind the object header.
struct keyindex_entry {
    uint64_t header[4];
    const void* key;
};

struct keyindex {
    using entry = const keyindex_entry;

    // The head of the cells, which follow it. Each is null when free, `removed` when its entry was
    // taken out, else the entry.
    struct block {
        uint32_t mask;
        bool allocated;
        block* outgrown;

        std::atomic<entry*>& cell(uint64_t i) {
            return *(std::atomic<entry*>*)((char*)this + sizeof(block) +
                                           (i & mask) * sizeof(entry*));
        }
    };
    // Cells for the first few keys, inside of what owns the index.
    struct small_block {
        block head;
        std::atomic<entry*> cells[16];
    };

    std::atomic<block*> table; // null: no index
    uint32_t used;             // cells that aren't free
    uint32_t live;             // entries

    // The cells are empty.
    void use(small_block* first) {
        first->head = {15, false, nullptr};
        table.store(&first->head, std::memory_order_relaxed);
    }

    void* find(const void* key) const { return find(table.load(std::memory_order_acquire), key); }

    static void* find(block* b, const void* key) {
        uint64_t i = home(key);
        entry* e = b->cell(i).load(std::memory_order_acquire);
        while (__builtin_expect(e && e->key != key, 0))
            e = b->cell(++i).load(std::memory_order_acquire);
        return (void*)e;
    }

    // Keeps the entry that the key has already. False when memory runs out: nothing has changed
    // then.
    bool add(void* added, bool shared) {
        if ((used + 1) * 3ull > (table.load(std::memory_order_relaxed)->mask + 1ull) * 2 &&
            !grow(live + 1, shared))
            return false;
        if (!find(((entry*)added)->key))
            put(table.load(std::memory_order_relaxed), (entry*)added);
        return true;
    }

    void remove(void* gone) {
        block* const b = table.load(std::memory_order_relaxed);
        for (uint64_t i = home(((entry*)gone)->key);; ++i) {
            std::atomic<entry*>& place = b->cell(i);
            entry* const e = place.load(std::memory_order_relaxed);
            if (!e)
                return;
            if (e == gone) {
                place.store(&removed, std::memory_order_relaxed);
                --live;
                return free_removed(b, i);
            }
        }
    }

    // Moves to new cells, at least twice as many as there are to be entries.
    bool grow(uint64_t entries, bool shared) {
        uint64_t count = 32;
        while (count < entries * 2)
            count *= 2;
        block* const b = count <= UINT32_MAX
                             ? (block*)sysmem_newptrclear(sizeof(block) + count * sizeof(entry*))
                             : nullptr;
        if (!b)
            return false;
        b->mask = count - 1;
        b->allocated = true;
        block* const old = table.load(std::memory_order_relaxed);
        used = live = 0;
        for (uint64_t i = 0; old && i <= old->mask; ++i) {
            entry* const e = old->cell(i).load(std::memory_order_relaxed);
            if (e && e != &removed)
                put(b, e);
        }
        table.store(b, std::memory_order_release);
        if (shared)
            b->outgrown = old;
        else if (old && old->allocated)
            sysmem_freeptr(old);
        return true;
    }

    // Forgets everything. Without first cells there is no index any more.
    void drop(small_block* first = nullptr) {
        for (block *b = table.load(std::memory_order_relaxed), *next; b; b = next) {
            next = b->outgrown;
            if (b->allocated)
                sysmem_freeptr(b);
        }
        table.store(nullptr, std::memory_order_relaxed);
        used = live = 0;
        if (first) {
            for (std::atomic<entry*>& cell : first->cells)
                cell.store(nullptr, std::memory_order_relaxed);
            use(first);
        }
    }

    // Exchanges two indexes that have first cells.
    static void exchange(keyindex& a, small_block& first_a, keyindex& b, small_block& first_b) {
        const auto swap = [](auto& x, auto& y) { y = x.exchange(y.load()); };
        for (int i = 0; i < 16; ++i)
            swap(first_a.cells[i], first_b.cells[i]);
        swap(a.table, b.table);
        std::swap(a.used, b.used);
        std::swap(a.live, b.live);
        if (a.table == &first_b.head)
            a.table = &first_a.head;
        if (b.table == &first_a.head)
            b.table = &first_b.head;
    }

private:
    // Its key is its own address, which nobody stores anything under.
    static const keyindex_entry removed;

    // The factor was searched for: keys at any equal distances, as objects made one after the other
    // have, and small numbers hardly ever share a cell.
    static uint64_t home(const void* key) { return (uint64_t)key * 0x40b92ea6cf8b547d >> 33; }

    // No search goes on from the last cell of a row: removed ones at its end are free again. So a
    // table whose keys come and go keeps its size.
    void free_removed(block* b, uint64_t i) {
        if (b->cell(i + 1).load(std::memory_order_relaxed))
            return;
        for (; b->cell(i).load(std::memory_order_relaxed) == &removed; --i, --used)
            b->cell(i).store(nullptr, std::memory_order_relaxed);
    }

    // The key isn't there yet.
    void put(block* b, entry* e) {
        uint64_t i = home(e->key);
        entry* there;
        while ((there = b->cell(i).load(std::memory_order_relaxed)) && there != &removed)
            ++i;
        used += !there;
        ++live;
        b->cell(i).store(e, std::memory_order_release);
    }
};
inline const keyindex_entry keyindex::removed{{}, &keyindex::removed};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
