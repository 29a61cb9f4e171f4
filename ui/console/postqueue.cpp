/*
 * Hands rows from any number of posting threads to one reader through a ring of pointers. Writers
 * take the lock; the reader moves the read position without it, so the two positions are atomic. A
 * row that finds no room is freed, and the first loss of a flood is remembered with its poster.
 * Two flags keep the reader from being woken for every row: one is reset by each pass, the other
 * when the reader says that the flood is over.
 */
#include "ui/console/postqueue.h"

#include "kernel/messaging/debugger.h"
#include "ui/console/postrow.h"

#include <algorithm>

Postqueue::~Postqueue() {
    for (Postrow* const row : take((long)buffer.size()))
        delete row;
}

// One slot stays empty, as equal positions mean an empty queue. With 4 slots, reading at 0 and
// writing at 3, (3 + 1) % 4 is 0: full with three rows. Without the lock the answer may be
// outdated at once, so add asks again.
bool Postqueue::isFull() const {
    return (writePosition + 1) % size == readPosition;
}

static bool is_tracing() {
    return g_msg_debug_tracing.load(std::memory_order_relaxed) != 0;
}

// Others hold it for a moment only: sleeping would take longer.
template <class Lock> static std::unique_lock<Lock> lock_soon(Lock& lock) {
    std::unique_lock hold(lock, std::try_to_lock);
    // After 1000 failed tries the thread gives up spinning and sleeps until the lock is free.
    for (int i = 0; i < 1000 && !hold; ++i) {
#ifdef __x86_64__
        __builtin_ia32_pause();
#endif
        hold.try_lock();
    }
    if (!hold)
        hold.lock();
    return hold;
}

void Postqueue::add(Postrow* row) {
    std::unique_lock hold = lock_soon(lock);
    if (!closed && !isFull()) {
        row->loop = loop;
        if (row->kind)
            ++errorcount;
        // The slot is filled before the position moves: take reads without the lock and trusts
        // each slot before the write position.
        buffer[writePosition] = row;
        writePosition = (writePosition + 1) % size;
        // While messages are traced, the queue element that was set before may not run: then the
        // reader sets another one.
        if (reader && (!told.exchange(true) || is_tracing()))
            reader->rowsWait();
        return;
    }
    // drop looks up the poster before it locks, and that work shouldn't hold up other writers.
    hold.unlock();
    drop(row->referent, row->kind);
    delete row;
}

// Errors are counted even when their rows are lost.
void Postqueue::drop(void* poster, long kind) {
    if (kind)
        ++errorcount;
    if (flooded)
        return;
    const std::pair<void*, uint64_t> first(zubwindow_getlivereference(poster, 1),
                                           livereference_serial(poster));
    std::lock_guard hold(lock);
    // Several threads may have passed the test above; the exchange lets only the first one record
    // its poster. A closed queue isn't marked as flooded.
    if (closed || flooded.exchange(true))
        return;
    dropped = first;
    if (reader)
        reader->rowsWereDropped();
}

// Resetting the flag before the positions are read matters: a row added after that wakes the
// reader again. In the other order it could wait unnoticed.
std::vector<Postrow*> Postqueue::take(long most) {
    told = false; // rows that come from now on may miss this pass
    const size_t from = readPosition;
    // The ring may wrap: with 10 slots, reading at 8 and writing at 3, (3 + 10 - 8) % 10 gives 5
    // rows, from slots 8, 9, 0, 1 and 2.
    const size_t count = std::min((size_t)most, (writePosition + size - from) % size);
    std::vector<Postrow*> rows(count);
    for (size_t i = 0; i < count; ++i)
        rows[i] = buffer[(from + i) % size];
    // Only now may writers use these slots again, as the pointers have been copied out.
    readPosition = (from + count) % size;
    return rows;
}

// Whoever shrinks it has taken the rows before.
void Postqueue::resize(long slots) {
    std::lock_guard hold(lock);
    if ((size_t)slots == buffer.size())
        return;
    std::vector<Postrow*> waiting = take((long)buffer.size());
    buffer.assign((size_t)slots, nullptr);
    size = buffer.size();
    // The newest rows go first, until one slot is free: 4 slots keep three rows.
    while (waiting.size() >= buffer.size()) {
        delete waiting.back();
        waiting.pop_back();
    }
    std::copy(waiting.begin(), waiting.end(), buffer.begin());
    readPosition = 0;
    writePosition = waiting.size();
}

// A new reader hears at once of rows and of a flood that came before it.
void Postqueue::setReader(Reader* next) {
    std::lock_guard hold(lock);
    reader = next;
    told = false;
    if (reader && flooded)
        reader->rowsWereDropped();
    if (reader && !isEmpty())
        reader->rowsWait();
}

void Postqueue::close() {
    std::lock_guard hold(lock);
    closed = true;
    reader = nullptr;
    for (Postrow* const row : take((long)buffer.size()))
        delete row;
}

std::pair<void*, uint64_t> Postqueue::getDroppedPoster() {
    std::lock_guard hold(lock);
    return dropped;
}

void Postqueue::floodIsOver() {
    std::lock_guard hold(lock);
    flooded = false;
}

// Concerns rows added from now on; those already waiting keep the loop they were given.
void Postqueue::setLoop(object* x) {
    std::lock_guard hold(lock);
    loop = x;
}

object* Postqueue::getLoop() {
    std::lock_guard hold(lock);
    return loop;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
