// The messages that a thread sent last, and the entries that answered them: the dispatcher finds
// them in the time of a few comparisons, however many messages a class has.
#pragma once

#include "kernel/object/class.h"

#include <atomic>

// Grows whenever the messages of any class change: what was found before is out of date then.
extern std::atomic<uint32_t> g_class_generation;

struct methodcache_slot {
    const messlist* table;
    symbol* selector;
    messlist* entry;
    uint32_t generation;
};

// The library is linked to the program, never loaded later, so its thread-locals need no lookup.
extern constinit thread_local methodcache_slot t_methodcache[128]
    __attribute__((tls_model("initial-exec"), visibility("hidden")));

messlist* methodcache_fill(methodcache_slot& slot, zubclass* c, symbol* selector);

// A bit for each hash of a selector for which some object has, or had, a method of its own. With
// the bit off every object answers like its class, and nobody looks for methods in the object.
extern std::atomic<uint64_t> g_own_selectors[64];

inline uint64_t selector_hash(const symbol* selector) {
    return (uintptr_t)selector * 0x9e3779b97f4a7c15 >> 52; // up to 4095
}

inline void note_own_selector(const symbol* selector) {
    const uint64_t hash = selector_hash(selector);
    g_own_selectors[hash / 64].fetch_or(uint64_t(1) << hash % 64, std::memory_order_release);
}

inline bool may_be_own(const symbol* selector) {
    const uint64_t hash = selector_hash(selector);
    return g_own_selectors[hash / 64].load(std::memory_order_relaxed) >> hash % 64 & 1;
}

// Answers like class_fastmess.
inline messlist* methodcache_find(zubclass* c, symbol* selector) {
    const uintptr_t hash = (uintptr_t)selector / sizeof(void*) ^ (uintptr_t)c->messages / 64;
    methodcache_slot& slot = t_methodcache[hash % 128];
    if (__builtin_expect(slot.selector == selector && slot.table == c->messages &&
                             slot.generation == g_class_generation.load(std::memory_order_relaxed),
                         1))
        return slot.entry;
    return methodcache_fill(slot, c, selector);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
