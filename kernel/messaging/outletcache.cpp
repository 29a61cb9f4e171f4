// The last message of every outlet, for those who want to see what went through a cord.
#include "kernel/attributes/values.h"
#include "kernel/messaging/sends.h"
#include "zub/commonsyms.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <utility>

// Keeps a copy of the last message of each connected outlet and passes it to a probe, if one is
// set. One lock guards the copies, but the probe is called without it, and a record in
// s_probe_calls shows that the call is under way. Whoever replaces or clears a probe waits until
// other threads are done with it. outlet_cache_init has to run before anything else here, as it
// makes the lock.
outlet_switches g_outlet_switches;

static systhread_mutex*
    s_outlet_lock; // guards the cache fields of all outlets, and the calls below
static systhread_cond* s_probe_done;

// A "setdata" on its way to a probe.
struct probe_call {
    void* probe;
    // Lets is_called tell a thread's own calls from those of others.
    systhread* thread;
    probe_call* next;
};
static probe_call* s_probe_calls;

void outlet_cache_init() {
    if (!s_outlet_lock) {
        systhread_mutex_new(&s_outlet_lock, SYSTHREAD_MUTEX_NORMAL);
        systhread_cond_new(&s_probe_done, 0);
    }
}

// Returns how many atoms are kept: none without memory for a new block.
static long store_atoms(outlet* x, long argc, const atom* argv) {
    // Up to one atom fits into the outlet itself, so single numbers and bangs need no block.
    if (argc < 2) {
        sysmem_freeptr(std::exchange(x->cached_atoms, nullptr));
        x->cached_atom = argc ? *argv : atom{};
        return argc;
    }
    // A block is used again if the count is the same. cached_count still holds the old count here.
    if (!x->cached_atoms || x->cached_count != argc) {
        atom* block = (atom*)sysmem_newptr(argc * sizeof(atom));
        if (!block)
            return store_atoms(x, 0, nullptr);
        sysmem_freeptr(std::exchange(x->cached_atoms, block));
    }
    std::copy_n(argv, argc, x->cached_atoms);
    return argc;
}

static const atom* cached(const outlet* x) {
    // Must agree with store_atoms about where the atoms are.
    return x->cached_count > 1 ? x->cached_atoms : &x->cached_atom;
}

void outlet_cache(outlet* x, symbol* selector, long argc, atom* argv) {
    if (!x->connections)
        return;
    systhread_mutex_lock(s_outlet_lock);
    ++x->message_count;
    x->cached_selector = selector;
    // Judged by the full count, before it is clamped below.
    outlet_setflag(x, OUTLET_CACHE_CUT, argc > OUTLET_CACHE_CAPACITY);
    x->cached_count = store_atoms(x, std::clamp(argc, 0L, (long)OUTLET_CACHE_CAPACITY), argv);

    void* probe = selector ? x->probe : nullptr;
    if (!probe) {
        systhread_mutex_unlock(s_outlet_lock);
        return;
    }
    // The probe gets its own copy, since another message may replace the cached atoms once the
    // lock is released.
    atom copy[OUTLET_CACHE_CAPACITY];
    long count = x->cached_count;
    std::copy_n(cached(x), count, copy);
    // Entered before the lock is released, so there is no moment in which the probe is in use but
    // not listed.
    probe_call call = {probe, systhread_self(), s_probe_calls};
    s_probe_calls = &call;
    systhread_mutex_unlock(s_outlet_lock);

    // Called without the lock, so the probe may use the functions here itself.
    object_method(probe, common_sym(setdata), selector, count, copy);

    systhread_mutex_lock(s_outlet_lock);
    probe_call** link = &s_probe_calls;
    // Calls begun later on other threads may stand before this one.
    while (*link != &call)
        link = &(*link)->next;
    *link = call.next;
    systhread_cond_broadcast(s_probe_done);
    systhread_mutex_unlock(s_outlet_lock);
}

static bool is_called(void* probe) {
    // The thread's own calls don't count: a probe that removes itself would wait for its own end.
    for (probe_call* call = s_probe_calls; call; call = call->next)
        if (call->probe == probe && !systhread_equal(call->thread, systhread_self()))
            return true;
    return false;
}

void outlet_cache_setprobe(outlet* x, void* probe) {
    systhread_mutex_lock(s_outlet_lock);
    void* old = std::exchange(x->probe, probe);
    while (old && old != probe && is_called(old))
        systhread_cond_wait(s_probe_done, s_outlet_lock);
    systhread_mutex_unlock(s_outlet_lock);
}

void outlet_cache_clearprobe(outlet* x, void* only) {
    if (!only)
        return;
    systhread_mutex_lock(s_outlet_lock);
    if (x->probe == only)
        x->probe = nullptr;
    // The wait releases the lock, which lets the calling thread take its record off the list.
    while (is_called(only))
        systhread_cond_wait(s_probe_done, s_outlet_lock);
    systhread_mutex_unlock(s_outlet_lock);
}

long outlet_cache_getdata(outlet* x, symbol** selector, long* argc, atom** argv,
                          uint64_t* counter) {
    systhread_mutex_lock(s_outlet_lock);
    if (selector && argc && argv) {
        *selector = x->cached_selector;
        attr_atoms_out(x->cached_count, argc, argv);
        // Copies as many atoms as attr_atoms_out left in argc.
        std::copy_n(cached(x), *argc, *argv);
    }
    if (counter)
        *counter = x->message_count;
    // Nonzero when the message had more atoms than are kept.
    long cut = x->flags & OUTLET_CACHE_CUT;
    systhread_mutex_unlock(s_outlet_lock);
    return cut;
}

void outlet_cache_clear(outlet* x) {
    systhread_mutex_lock(s_outlet_lock);
    if (x->cached_atoms) {
        sysmem_freeptr(std::exchange(x->cached_atoms, nullptr));
        // With the block gone, cached must not look there any more.
        x->cached_count = 0;
    }
    x->cached_atom = {};
    x->cached_selector = nullptr;
    systhread_mutex_unlock(s_outlet_lock);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
