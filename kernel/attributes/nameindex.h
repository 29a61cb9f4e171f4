// Finds the registered object of a name without a lock, beside the table that holds the names.
//
// One thread at a time changes it, any number read. A reader notices a change that came in between
// and asks again with the writers locked out.
#pragma once

#include "zub/base.h"

#include <atomic>
#include <cstdlib>
#include <new>

class NameIndex {
public:
    // False when a writer was at work; then *found means nothing.
    bool find(const symbol* name, void** found) const {
        const uint32_t before = changes.load(std::memory_order_acquire);
        const Table* table = present.load(std::memory_order_acquire);
        *found = table ? table->place(name)->object.load(std::memory_order_relaxed) : nullptr;
        std::atomic_thread_fence(std::memory_order_acquire);
        return !(before & 1) && changes.load(std::memory_order_relaxed) == before;
    }

    // False when memory runs out: nothing has changed then. A name stands here once at most.
    bool add(symbol* name, void* object) {
        const Table* table = present.load(std::memory_order_relaxed);
        if ((!table || (used + 1) * 3 > (table->mask + 1) * 2) && !grow())
            return false;
        Change change(changes);
        put(present.load(std::memory_order_relaxed), name, object);
        ++used;
        return true;
    }

    void remove(const symbol* name) {
        Table* table = present.load(std::memory_order_relaxed);
        Cell* hole = table ? table->place(name) : nullptr;
        if (!hole || !hole->name.load(std::memory_order_relaxed))
            return;
        Change change(changes);
        --used;
        // Moves up what would not be found any more behind the hole.
        const uint64_t mask = table->mask;
        uint64_t empty = hole - table->cells;
        for (uint64_t i = (empty + 1) & mask; table->cells[i].name; i = (i + 1) & mask) {
            symbol* moved = table->cells[i].name;
            if (((i - table->home(moved)) & mask) >= ((i - empty) & mask)) {
                table->cells[empty].set(moved, table->cells[i].object);
                empty = i;
            }
        }
        table->cells[empty].set(nullptr, nullptr);
    }

private:
    struct Cell {
        std::atomic<symbol*> name;
        std::atomic<void*> object;
        void set(symbol* n, void* o) {
            name.store(n, std::memory_order_relaxed);
            object.store(o, std::memory_order_relaxed);
        }
    };
    struct Table {
        Table* outgrown; // a reader may still be in there, so it is kept
        uint64_t mask;
        Cell cells[];

        uint64_t home(const symbol* name) const {
            return ((uint64_t)name * 0x9e3779b97f4a7c15 >> 32) & mask;
        }
        // Where the name stands or would stand. There is always a free cell; a reader that is
        // overtaken by a writer gives up after one round.
        const Cell* place(const symbol* name) const {
            uint64_t i = home(name);
            for (uint64_t tries = 0; tries < mask; ++tries, i = (i + 1) & mask) {
                const symbol* there = cells[i].name.load(std::memory_order_relaxed);
                if (there == name || !there)
                    break;
            }
            return &cells[i];
        }
        Cell* place(const symbol* name) {
            return const_cast<Cell*>(((const Table*)this)->place(name));
        }
    };
    // Odd while a change is under way.
    struct Change {
        explicit Change(std::atomic<uint32_t>& counter) : changes(counter) {
            changes.store(changes.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
            std::atomic_thread_fence(std::memory_order_release);
        }
        ~Change() {
            changes.store(changes.load(std::memory_order_relaxed) + 1, std::memory_order_release);
        }
        std::atomic<uint32_t>& changes;
    };

    static void put(Table* table, symbol* name, void* object) {
        table->place(name)->set(name, object);
    }

    bool grow() {
        Table* old = present.load(std::memory_order_relaxed);
        const uint64_t count = old ? (old->mask + 1) * 2 : 64;
        Table* table = (Table*)calloc(1, sizeof(Table) + count * sizeof(Cell));
        if (!table)
            return false;
        table->mask = count - 1;
        table->outgrown = old;
        for (uint64_t i = 0; old && i <= old->mask; ++i)
            if (symbol* name = old->cells[i].name)
                put(table, name, old->cells[i].object);
        present.store(table, std::memory_order_release);
        return true;
    }

    std::atomic<Table*> present{nullptr};
    std::atomic<uint32_t> changes{0};
    uint64_t used = 0;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
