// Checks that speak: a function that asks something of its callers says so in its first line, and a
// test that breaks it ends with the function's name. Off in what users run.
#pragma once

#include "system/systhread.h"

#include <source_location>

inline bool g_checks = false; // tests switch them on

[[noreturn]] void check_failed(const char* promise, const std::source_location& where);

inline void main_thread_only(std::source_location where = std::source_location::current()) {
    if (g_checks && !systhread_ismainthread() && systhread_isstarted()) [[unlikely]]
        check_failed("called on another thread than the main thread", where);
}

inline void needs_region(critical_region* region,
                         std::source_location where = std::source_location::current()) {
    if (g_checks && !critical_isheld(region)) [[unlikely]]
        check_failed("called without the region that it needs", where);
}

template <class Lock> bool lock_isheld(Lock& lock) {
    if constexpr (requires { lock.lock_shared(); })
        return mutex_isheld((const pthread_rwlock_t*)lock.native_handle());
    else if constexpr (requires { lock.native_handle(); })
        return mutex_isheld(lock.native_handle());
    else
        return lock.isheld();
}

// For a standard mutex, a systhread_mutex, or a lock of kernel/containers/wordlock.h.
template <class Lock>
void needs_lock(Lock& lock, std::source_location where = std::source_location::current()) {
    if (g_checks && !lock_isheld(lock)) [[unlikely]]
        check_failed("called without the lock that it needs", where);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
