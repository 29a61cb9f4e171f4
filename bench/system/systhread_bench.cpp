// Taking and leaving locks that nobody else wants.
#include "bench/support/yardstick.h"
#include "zub/systhread.h"

#include <mutex>
#include <shared_mutex>

// Times one pair of taking and leaving a lock on a single thread, so no pass ever waits for
// another. A critical_region stands against std::recursive_mutex, and the lite kind of
// systhread_rwlock, locked for reading, against std::shared_mutex. Locks are made before the loop
// and freed after it, so only the pair itself is counted.
static void enter_region(benchmark::State& state) {
    critical_region* region = nullptr;
    critical_new(&region);
    for (auto _ : state) {
        critical_enter(region);
        critical_exit(region);
    }
    critical_free(region);
}

static void lock_recursive_mutex(benchmark::State& state) {
    std::recursive_mutex mutex;
    for (auto _ : state) {
        mutex.lock();
        mutex.unlock();
    }
}

static void lite_read_lock(benchmark::State& state) {
    systhread_rwlock* lock = nullptr;
    systhread_rwlock_new(&lock, SYSTHREAD_RWLOCK_LITE);
    // Each lock is given back before the next pass, so the count of readers goes from 0 to 1 and
    // back.
    for (auto _ : state) {
        systhread_rwlock_rdlock(lock);
        systhread_rwlock_rdunlock(lock);
    }
    systhread_rwlock_free(lock);
}

static void shared_mutex(benchmark::State& state) {
    std::shared_mutex mutex;
    for (auto _ : state) {
        mutex.lock_shared();
        mutex.unlock_shared();
    }
}

YARDSTICK("critical_enter and critical_exit", enter_region, "recursive_mutex", lock_recursive_mutex,
          1.0);
YARDSTICK("lite read lock", lite_read_lock, "shared_mutex", shared_mutex, 1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
