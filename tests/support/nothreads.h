// The system refuses new threads while this lives, as when there are too many.
//
//     const NoThreads refused;
//     EXPECT_EQ(sysprocesswatcher_new(child, tell, nullptr), nullptr);
#pragma once

#include <pthread.h>

class NoThreads {
public:
    NoThreads() {
        pthread_getattr_default_np(&before);
        pthread_attr_t without_room;
        pthread_attr_init(&without_room);
        pthread_attr_setstacksize(&without_room, 1ul << 47); // there are no so many addresses
        pthread_setattr_default_np(&without_room);
        pthread_attr_destroy(&without_room);
    }
    ~NoThreads() {
        pthread_setattr_default_np(&before);
        pthread_attr_destroy(&before);
    }
    NoThreads(const NoThreads&) = delete;

private:
    pthread_attr_t before;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
