// Finds the entry for a key among many: beside the lists that hold the entries of hash tables and
// dictionaries. Open addressing, at most half full.
//
// Its owner locks. Where a table is read without locks, one thread may still add keys meanwhile: a
// cell is a single word, and outgrown cells stay until the index goes (`shared`).
#pragma once

#include "zub/sysmem.h"

#include <atomic>
#include <cstdint>
#include <utility>

// A key stands at the same place in all entries, behind the object header.
constexpr uint64_t keyindex_key_offset = 32;

struct keyindex {
    // The head of the cells, which follow it. Each is 0 when free, 1 when its entry was removed,
    // else the entry's address and, in the upper 16 bits that addresses don't use, a part of its
    // key's hash.
    struct block {
        uint32_t mask;
        bool allocated;
        block* outgrown;

        std::atomic<uint64_t>& cell(uint64_t i) {
            return ((std::atomic<uint64_t>*)(this + 1))[i & mask];
        }
    };
    // Cells for the first few keys, inside of what owns the index.
    struct small_block {
        block head;
        std::atomic<uint64_t> cells[16];
    };

    std::atomic<block*> table; // null: no index
    uint32_t used;             // cells that aren't free
    uint32_t live;             // entries

    // The cells are empty.
    void use(small_block* first) {
        first->head = {15, false, nullptr};
        table.store(&first->head, std::memory_order_relaxed);
    }

    void* find(const void* key) const {
        block* const b = table.load(std::memory_order_acquire);
        const uint64_t h = hash(key);
        for (uint64_t i = h >> 32;; ++i) {
            const uint64_t cell = b->cell(i).load(std::memory_order_acquire);
            if (((cell ^ h) >> 48) == 0 && cell > removed && key_of(cell) == key)
                return entry_of(cell);
            if (cell == 0)
                return nullptr;
        }
    }

    // Keeps the entry that the key has already. False when memory runs out: nothing has changed
    // then.
    bool add(void* entry, bool shared) {
        if ((used + 1) * 2ull > table.load(std::memory_order_relaxed)->mask + 1ull &&
            !grow(live + 1, shared))
            return false;
        const void* const key = key_of((uint64_t)entry);
        if (!find(key))
            put(table.load(std::memory_order_relaxed), entry, key);
        return true;
    }

    void remove(void* entry) {
        block* const b = table.load(std::memory_order_relaxed);
        const uint64_t h = hash(key_of((uint64_t)entry));
        for (uint64_t i = h >> 32;; ++i) {
            std::atomic<uint64_t>& place = b->cell(i);
            const uint64_t cell = place.load(std::memory_order_relaxed);
            if (cell == 0)
                return;
            if (entry_of(cell) == entry) {
                place.store(removed, std::memory_order_relaxed);
                --live;
                return;
            }
        }
    }

    // Moves to cells with room for twice as many entries as given.
    bool grow(uint64_t entries, bool shared) {
        uint64_t count = 32;
        while (count < entries * 3)
            count *= 2;
        block* const b = count <= UINT32_MAX
                             ? (block*)sysmem_newptrclear(sizeof(block) + count * sizeof(uint64_t))
                             : nullptr;
        if (!b)
            return false;
        b->mask = count - 1;
        b->allocated = true;
        block* const old = table.load(std::memory_order_relaxed);
        used = live = 0;
        for (uint64_t i = 0; old && i <= old->mask; ++i) {
            const uint64_t cell = old->cell(i).load(std::memory_order_relaxed);
            if (cell > removed)
                put(b, entry_of(cell), key_of(cell));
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
            for (std::atomic<uint64_t>& cell : first->cells)
                cell.store(0, std::memory_order_relaxed);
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
    enum : uint64_t { removed = 1 };

    static uint64_t hash(const void* key) { return (uint64_t)key * 0x9e3779b97f4a7c15; }
    static void* entry_of(uint64_t cell) { return (void*)(cell & 0xffffffffffff); }
    static const void* key_of(uint64_t cell) {
        return *(const void**)((char*)entry_of(cell) + keyindex_key_offset);
    }
    // The key isn't there yet.
    void put(block* b, void* entry, const void* key) {
        const uint64_t h = hash(key);
        uint64_t i = h >> 32;
        while (b->cell(i).load(std::memory_order_relaxed) > removed)
            ++i;
        std::atomic<uint64_t>& place = b->cell(i);
        used += place.load(std::memory_order_relaxed) == 0;
        ++live;
        place.store((uint64_t)entry | h >> 48 << 48, std::memory_order_release);
    }
};
