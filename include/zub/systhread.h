// Threads, locks and critical regions, and the question which role the calling thread plays.
//
// Any thread may call everything here. Results are 0 or an error number of the system.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct systhread systhread; // never dereferenced: the system's thread identifier
typedef struct systhread_mutex systhread_mutex;
typedef struct systhread_cond systhread_cond;
typedef struct systhread_rwlock systhread_rwlock;
typedef struct critical_region critical_region;
typedef unsigned int systhread_key;

enum {
    SYSTHREAD_MUTEX_NORMAL = 0,
    SYSTHREAD_MUTEX_ERRORCHECK = 1,
    SYSTHREAD_MUTEX_RECURSIVE = 2,
};

enum {
    SYSTHREAD_RWLOCK_POSIX = 0,
    SYSTHREAD_RWLOCK_LITE = 1, // spins: for short sections only
};

void systhread_init(void); // once, on the main thread, before all else

// Calls entry(arg) on a new thread that treats denormal numbers as zero. Priorities run from -30 to
// 30; 0 keeps the system's. `stacksize` and `flags` are ignored.
long systhread_create(method entry, void* arg, long stacksize, long priority, long flags,
                      systhread** thread);
long systhread_terminate(systhread* thread); // does nothing: a thread ends by returning
void systhread_shutdown(void);               // does nothing
void systhread_exit(long result);
long systhread_join(systhread* thread, unsigned int* result); // `result` may be null
long systhread_detach(systhread* thread);
systhread* systhread_self(void);
long systhread_equal(systhread* a, systhread* b);
long systhread_set_name(const char* name); // of the calling thread
void systhread_sleep(long n);              // milliseconds; microseconds when negative
long systhread_setpriority(systhread* thread, int priority);
long systhread_getpriority(systhread* thread);
void systhread_eliminatedenormals(void);

long systhread_ismainthread(void);
long systhread_istimerthread(void); // has run a scheduler
long systhread_isaudiothread(void);
void systhread_markasaudiothread_begin(void); // marks nest
void systhread_markasaudiothread_end(void);
void systhread_timerstacksetup(void);
long systhread_getstacksize(void);
void* systhread_getstackbase(void); // below it, outlets refuse to send

// A destructor is refused: threads clean up in their entry function.
long systhread_key_create(systhread_key* key, void (*destructor)(void*));
long systhread_key_delete(systhread_key key);
long systhread_setspecific(systhread_key key, const void* value);
void* systhread_getspecific(systhread_key key);

long systhread_mutex_new(systhread_mutex** mutex, long flags);
long systhread_mutex_free(systhread_mutex* mutex);
long systhread_mutex_lock(systhread_mutex* mutex);
long systhread_mutex_unlock(systhread_mutex* mutex);
long systhread_mutex_trylock(systhread_mutex* mutex); // not 0 when busy
// Locks *mutex, which it makes first when it is null: once, however many threads come.
long systhread_mutex_newlock(systhread_mutex** mutex, long flags);

long systhread_cond_new(systhread_cond** cond, long flags);
long systhread_cond_free(systhread_cond* cond);
long systhread_cond_wait(systhread_cond* cond, systhread_mutex* mutex);
long systhread_cond_timedwait(systhread_cond* cond, systhread_mutex* mutex, double seconds);
long systhread_cond_signal(systhread_cond* cond);
long systhread_cond_broadcast(systhread_cond* cond);

// Recursive locks. Null and -1 both stand for the global region, in which the global scheduler
// runs its clocks.
void critical_new(critical_region** region);
long critical_enter(critical_region* region);
long critical_exit(critical_region* region);
long critical_tryenter(critical_region* region); // not 0 when busy
void critical_free(critical_region* region);
void critical_setglobal(critical_region* region); // for the global scheduler, at start-up

long systhread_rwlock_new(systhread_rwlock** lock, long kind);
long systhread_rwlock_free(systhread_rwlock* lock);
long systhread_rwlock_rdlock(systhread_rwlock* lock);
long systhread_rwlock_tryrdlock(systhread_rwlock* lock);
long systhread_rwlock_rdunlock(systhread_rwlock* lock);
long systhread_rwlock_wrlock(systhread_rwlock* lock);
long systhread_rwlock_trywrlock(systhread_rwlock* lock);
long systhread_rwlock_wrunlock(systhread_rwlock* lock);
// After so many milliseconds a lite lock gives up; 0 waits for ever.
long systhread_rwlock_setspintime(systhread_rwlock* lock, double milliseconds);
long systhread_rwlock_getspintime(systhread_rwlock* lock, double* milliseconds);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
