// Changes the size of a lock-free queue, for the kernel's own queues.
#pragma once

#include "zub/lockfreequeue.h"

extern "C" {
// Only before the queue's first use. Rounds up like lockfreequeue_new; KERR_GENERIC when nothing
// would change.
long lockfreequeue_resize(lockfreequeue* q, long capacity, long itemsize);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
