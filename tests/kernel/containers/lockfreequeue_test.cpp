/*
 * Checks how a queue rounds up the sizes asked of it, and that one producer thread and one
 * consumer thread pass items through it in order, each yielding and trying again while the queue
 * is full or empty.
 */
#include "kernel/containers/lockfreequeue.h"

#include <gtest/gtest.h>

#include <thread>

TEST(LockFreeQueue, RoundsItsSizesUp) {
    const struct {
        long capacity, itemsize, rounded, roundedsize;
    } cases[] = {{0, 0, 32, 8}, {1, -1, 32, 8}, {33, 5, 64, 8}, {64, 4, 64, 4}};
    for (const auto& c : cases) {
        lockfreequeue* q = lockfreequeue_new(c.capacity, c.itemsize);
        EXPECT_EQ(q->capacity, c.rounded);
        EXPECT_EQ(q->itemsize, c.roundedsize);
        // Asking for the sizes the queue already has is answered with KERR_GENERIC.
        EXPECT_EQ(lockfreequeue_resize(q, c.rounded, c.roundedsize), KERR_GENERIC);
        lockfreequeue_free(q);
    }
}

TEST(LockFreeQueue, HandsItemsOnInOrderBetweenTwoThreads) {
    constexpr uint32_t items = 20000;
    lockfreequeue* q = lockfreequeue_new(4, sizeof(uint32_t));
    // Set before the producer thread starts, and to the same value, so that the queue still counts
    // as empty.
    q->written = q->read = UINT32_MAX - 99; // the counters wrap on the way
    std::thread producer([&] {
        for (uint32_t i = 0; i < items; ++i)
            while (lockfreequeue_push(q, &i) != 0)
                std::this_thread::yield();
    });
    for (uint32_t i = 0; i < items; ++i) {
        uint32_t item = 0;
        while (lockfreequeue_pop(q, &item) != 0)
            std::this_thread::yield();
        ASSERT_EQ(item, i);
    }
    producer.join();
    uint32_t item = 0;
    EXPECT_EQ(lockfreequeue_pop(q, &item), 1);
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(lockfreequeue_push(q, &item), 0);
    EXPECT_EQ(lockfreequeue_push(q, &item), 1);
    lockfreequeue_free(q);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
