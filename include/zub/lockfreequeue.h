// A ring of fixed-size items between one producer thread and one consumer thread. Push and pop
// never wait and never allocate.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct lockfreequeue {
    uint32_t written; // odd while an item is copied in
    uint32_t read;    // odd while an item is copied out
    int64_t capacity; // items, a power of two
    int64_t span;     // written - read when full
    int64_t itemsize;
    char* storage;
} lockfreequeue;

// Rounds both up to powers of two. A capacity below 2 counts as 32, a size below 1 as 8.
lockfreequeue* lockfreequeue_new(long capacity, long itemsize);
void lockfreequeue_free(lockfreequeue* q); // the record, too
// 0; 1 when full or empty; 2 when it is so only until the other side has copied its item.
long lockfreequeue_push(lockfreequeue* q, const void* item);
long lockfreequeue_pop(lockfreequeue* q, void* item);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
