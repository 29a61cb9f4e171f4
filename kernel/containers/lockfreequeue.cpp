// A queue that threads fill and empty without waiting for each other.
#include "zub/lockfreequeue.h"

#include "kernel/containers/lockfreequeue.h"
#include "zub/sysmem.h"

#include <bit>
#include <cstring>

namespace {

uint32_t advance(uint32_t* counter) {
    return __atomic_fetch_add(counter, 1, __ATOMIC_ACQ_REL);
}

// Two counts make one item, and the mask wraps because the capacity is a power of two. Counter 70
// in a queue of 32 items of 8 bytes is item 35, slot 3, byte 24.
char* slot(const lockfreequeue* q, uint32_t counter) {
    return q->storage + (counter / 2 & (q->capacity - 1)) * q->itemsize;
}

// Nearly all items are pointers.
void copy_item(void* to, const void* from, int64_t size) {
    if (size == sizeof(void*))
        memcpy(to, from, sizeof(void*));
    else
        memcpy(to, from, size);
}

} // namespace

lockfreequeue* lockfreequeue_new(long capacity, long itemsize) {
    auto* q = static_cast<lockfreequeue*>(sysmem_newptrclear(sizeof(lockfreequeue)));
    if (q != nullptr && lockfreequeue_resize(q, capacity < 2 ? 32 : capacity,
                                             itemsize <= 0 ? 8 : itemsize) != KERR_NONE) {
        sysmem_freeptr(q);
        q = nullptr;
    }
    return q;
}

long lockfreequeue_resize(lockfreequeue* q, long capacity, long itemsize) {
    // The counters are 32 bits wide.
    if (capacity < 1 || itemsize < 1 || capacity > 1L << 30 || itemsize > 1L << 30)
        return KERR_GENERIC;
    // A power of two, as the mask in slot needs: 100 becomes 128.
    capacity = static_cast<long>(std::bit_ceil(static_cast<uint64_t>(capacity)));
    itemsize = static_cast<long>(std::bit_ceil(static_cast<uint64_t>(itemsize)));
    if (capacity == q->capacity && itemsize == q->itemsize)
        return KERR_GENERIC;
    // Made before the old storage goes, so a failure leaves the queue as it was. Waiting items are
    // not carried over.
    auto* storage = static_cast<char*>(sysmem_newptrclear(capacity * itemsize));
    if (storage == nullptr)
        return KERR_OUT_OF_MEMORY;
    sysmem_freeptr(q->storage);
    q->storage = storage;
    q->capacity = capacity;
    q->span = 2 * capacity;
    q->itemsize = itemsize;
    return KERR_NONE;
}

void lockfreequeue_free(lockfreequeue* q) {
    if (q == nullptr)
        return;
    sysmem_freeptr(q->storage);
    sysmem_freeptr(q);
}

long lockfreequeue_push(lockfreequeue* q, const void* item) {
    const uint32_t written = __atomic_load_n(&q->written, __ATOMIC_RELAXED);
    // A counter moves by two per item, once before the copy and once after, so an odd one marks a
    // copy in progress. The unsigned difference survives wrapping: 2 written against 4294967294
    // read leaves 4, two items. At the span the queue is full; one less means that a pop is still
    // copying out of the slot needed here.
    const uint32_t waiting = written - __atomic_load_n(&q->read, __ATOMIC_ACQUIRE);
    if (waiting == q->span)
        return 1;
    if (waiting == q->span - 1)
        return 2;
    advance(&q->written);
    copy_item(slot(q, written), item, q->itemsize);
    // The release in this step makes the copied bytes visible together with the even count.
    advance(&q->written);
    return 0;
}

long lockfreequeue_pop(lockfreequeue* q, void* item) {
    const uint32_t read = __atomic_load_n(&q->read, __ATOMIC_RELAXED);
    const uint32_t waiting = __atomic_load_n(&q->written, __ATOMIC_ACQUIRE) - read;
    if (waiting == 0)
        return 1;
    // A push has taken its first step but not its second: the item isn't whole yet.
    if (waiting == 1)
        return 2;
    advance(&q->read);
    copy_item(item, slot(q, read), q->itemsize);
    advance(&q->read);
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
