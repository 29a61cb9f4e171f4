// What deferred calls need of the two queues.
#pragma once

#include "zub/qelem.h"

// The queue of work that may lag. Elements link themselves.
struct sysqitem {
    sysqitem* next;
    sysqitem** place; // who points to the item while it is set
    void* owner;
    void (*run)(void* owner, sysqitem* item);
    void* purgeowner;
    uint64_t lastpass; // in which the item ran
    int8_t set;
};

extern "C" {
// How long one pass of the main queue, or one poll of the clocks on the main thread, may go on
// before whoever called has a turn: what is left waits for the next one. No limit until this is
// called.
void sched_setlongestturn(long milliseconds);

// Notes whether the keys that stop the clocks are held now: a short press is over before a busy
// queue's next pass. That pass stops them.
void sched_notestop();

// Before an element's function runs an event loop, as of a dialog: that loop serves the elements
// that wait behind it.
void sched_triggerqueues();

// For an element inside another record.
void qelem_init(qelem* q, void* owner, method fn);

void sysqitem_set(sysqitem* item);

// Deferred calls, which end with their receiver. See defer.cpp.
bool defer_owns(const qelem* q);
void defer_free(qelem* q);
bool defer_owns_sys(const sysqitem* item);
void defer_free_sys(sysqitem* item);
void spawn_purge(void* receiver);
}

// A turn of the main thread, from its construction on.
class mainturn {
public:
    mainturn();
    bool isover() const;

private:
    long end; // milliseconds of the monotonic clock; 0 without a limit
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
