#include "patcher/records.h"

#include "patcher/functions.h"
#include "patcher/patcher.h"

#include <atomic>
#include <utility>

// A chain, the newest first. Few, so a search is as fast as a table.
struct patcherrecords {
    const void* kind;
    std::shared_ptr<void> record;
    patcherrecords* next;
};

void* patcher_findrecord(const _jpatcher* x, const void* kind) {
    std::atomic_ref newest(const_cast<_jpatcher*>(x)->records);
    for (const patcherrecords* r = newest.load(std::memory_order_acquire); r; r = r->next)
        if (r->kind == kind)
            return r->record.get();
    return nullptr;
}

void* patcher_addrecord(_jpatcher* x, const void* kind, std::shared_ptr<void> record) {
    auto* const made = new patcherrecords{kind, std::move(record), x->records};
    std::atomic_ref(x->records).store(made, std::memory_order_release);
    return made->record.get();
}

void patcher_freerecords(_jpatcher* x) {
    while (patcherrecords* const newest = x->records) {
        x->records = newest->next;
        delete newest;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
