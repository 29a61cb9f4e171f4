// The way of rows from the threads that post them to the main thread. It has room for a limited
// number: the rest is dropped, and the reader is told once for each flood.
//
// The global queue lives from the first line of the process to the last one, longer than the
// console itself: its rows wait for a reader.
#pragma once

#include "zub/base.h"

#include <atomic>
#include <mutex>
#include <utility>
#include <vector>

struct Postrow;

class Postqueue {
public:
    struct Reader {
        virtual void rowsWait() = 0; // any thread, with the lock held: set a queue element, no more
        virtual void rowsWereDropped() = 0; // the same
    };

    explicit Postqueue(long slots) : size((size_t)slots), buffer(size) {}
    ~Postqueue();

    // Any thread. Whoever sees that there is no room needn't make the row.
    bool isFull() const;
    void add(Postrow* row); // takes it over
    void drop(void* poster, long kind);

    // Main thread.
    std::vector<Postrow*> take(long most);
    bool isEmpty() const { return readPosition == writePosition; }
    void resize(long slots);
    void setReader(Reader* next);                  // null: there is none for now
    void close();                                  // drops what comes from now on
    std::pair<void*, uint64_t> getDroppedPoster(); // of the first row of the flood
    void floodIsOver();

    void setLoop(object* x);
    object* getLoop();

    std::atomic<int64_t> errorcount{0}; // rows that weren't plain posts

private:
    std::recursive_mutex lock; // guards writing, and all below but the read position
    std::atomic<size_t> size;  // of the buffer
    std::vector<Postrow*> buffer;
    std::atomic<size_t> readPosition{0}, writePosition{0};
    Reader* reader = nullptr;
    object* loop = nullptr; // put into each row
    bool closed = false;
    std::atomic<bool> told = false; // the reader knows that rows wait
    std::atomic<bool> flooded = false;
    std::pair<void*, uint64_t> dropped; // the object, and its serial
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
