// What processes share by name: semaphores and memory. Any thread. Results are 0 or -1.
//
// They keep their name until somebody makes a new one with it, or the system starts again. Closing
// only gives back this process's end.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct syssem syssem;     // never dereferenced: the system's semaphore
typedef struct sysshmem sysshmem; // freed by sysshmem_close

long syssem_create(syssem** sem, const char* name, long flags, long value); // flags are unused
long syssem_open(syssem** sem, const char* name, long flags);
long syssem_close(syssem* sem);
long syssem_wait(syssem* sem);
long syssem_trywait(syssem* sem); // -1 instead of waiting
long syssem_post(syssem* sem);

enum { SYSSHMEM_READONLY = 1 };

long sysshmem_alloc(sysshmem** mem, const char* name, uint64_t size, long flags); // 0: as it is
long sysshmem_open(sysshmem** mem, const char* name, long flags);
long sysshmem_close(sysshmem* mem);
uint64_t sysshmem_getsize(sysshmem* mem);
void* sysshmem_getptr(sysshmem* mem);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
