#include "kernel/object/methodcache.h"

std::atomic<uint32_t> g_class_generation;
std::atomic<uint64_t> g_own_selectors[64];
constinit thread_local methodcache_slot t_methodcache[128];

messlist* methodcache_fill(methodcache_slot& slot, zubclass* c, symbol* selector) {
    // Read before looking: a change in between makes the slot out of date at once.
    const uint32_t generation = g_class_generation.load(std::memory_order_acquire);
    messlist* entry = class_fastmess(c, selector);
    if (entry)
        slot = {c->messages, selector, entry, generation};
    return entry;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
