// For modules that lock mutexes at every turn.
#pragma once

#include "zub/systhread.h"

#include <pthread.h>

struct systhread_mutex {
    pthread_mutex_t native;
    void lock() { pthread_mutex_lock(&native); }
    void unlock() { pthread_mutex_unlock(&native); }
    pthread_mutex_t* native_handle() { return &native; }
};

// For checks only: they read the C library's own records.
bool mutex_isheld(const pthread_mutex_t* mutex);   // by this thread
bool mutex_isheld(const pthread_rwlock_t* rwlock); // by any thread

bool systhread_isstarted(); // before, there is one thread

// Whether others wait for a region that the caller is in.
bool critical_iswanted(critical_region* region);
bool critical_isheld(critical_region* region); // by this thread

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
