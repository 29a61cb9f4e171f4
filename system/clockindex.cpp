/*
 * Keeps the clocks of a sorted list in chunks of up to 32 neighbours, with one separator per chunk
 * by which a search picks the chunk. Adding a clock enters it here and returns the link that the
 * caller has to set; removing one leaves the list's links alone too. The index is built when a
 * walk has passed 20 clocks, and dropped when memory runs out, until another long walk builds it
 * again.
 */
#include "system/clockindex.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <new>

constexpr double lowest = -std::numeric_limits<double>::infinity();

// Shorter lists are walked faster than searched.
constexpr int longest_walk = 20;

constexpr double highest = std::numeric_limits<double>::infinity();

// How many of the keys are not above `key`. It compares them all: a search that branches or waits
// for one comparison after the other takes longer.
template <size_t count> static size_t count_up_to(const double* keys, double key) {
    typedef double doubles __attribute__((vector_size(16)));
    typedef int64_t longs __attribute__((vector_size(16)));
    longs below = {}, below_too = {};
    for (size_t i = 0; i < count; i += 4) {
        doubles pair, next;
        memcpy(&pair, keys + i, sizeof pair);
        memcpy(&next, keys + i + 2, sizeof next);
        // A true comparison gives -1 in its half of the vector, so subtracting counts upwards. For
        // the keys 1, 2, 2, 5 and the key 2, `below` becomes {1, 1} and `below_too` {1, 0},
        // together 3.
        below -= pair <= key;
        below_too -= next <= key;
    }
    below += below_too;
    return below[0] + below[1];
}

// The padding counts too when `key` is itself infinite, hence the limit.
static size_t place_in(const clockchunk& chunk, double key) {
    return std::min<size_t>(count_up_to<clockchunk::capacity>(chunk.keys, key), chunk.count);
}

size_t clockindex::find_chunk(double key) const {
    constexpr size_t together = 16;
    const double* base = separators.data();
    size_t count = separators.size();
    // The last separator not above `key` stays within the `count` entries from `base`. An odd
    // count may keep one entry too many, which is above `key` and adds nothing.
    while (count > together) {
        const size_t half = count / 2;
        base = base[half] <= key ? base + half : base;
        count -= half;
    }
    size_t below = base - separators.data();
    if (count == together)
        below += count_up_to<together>(base, key);
    else
        for (size_t i = 0; i < count; ++i)
            below += base[i] <= key;
    return std::max<size_t>(below, 1) - 1;
}

static std::unique_ptr<clockchunk> make_chunk() {
    auto made = std::make_unique<clockchunk>();
    std::fill(std::begin(made->keys), std::end(made->keys), highest);
    return made;
}

bool clockindex::build(struct clock* first) {
    try {
        for (struct clock* c = first; c != nullptr; c = c->next) {
            // Half-filled chunks leave room for later clocks: a list of 20 gives chunks of 16 and
            // 4.
            if (chunks.empty() || chunks.back()->count == clockchunk::capacity / 2) {
                separators.push_back(chunks.empty() ? lowest : c->key);
                chunks.push_back(make_chunk());
            }
            clockchunk& last = *chunks.back();
            last.keys[last.count] = c->key;
            last.clocks[last.count++] = c;
            c->chunk = &last;
        }
        return true;
    } catch (const std::bad_alloc&) {
        clear();
        return false;
    }
}

// Moves the second half of a full chunk into a new one behind it.
void clockindex::split(size_t number) {
    constexpr int half = clockchunk::capacity / 2;
    auto made = make_chunk();
    clockchunk& full = *chunks[number];
    std::copy(full.keys + half, full.keys + full.count, made->keys);
    std::copy(full.clocks + half, full.clocks + full.count, made->clocks);
    std::fill(full.keys + half, full.keys + full.count, highest);
    made->count = full.count - half;
    for (int i = 0; i < made->count; ++i)
        made->clocks[i]->chunk = made.get();
    full.count = half;
    separators.insert(separators.begin() + number + 1, made->keys[0]);
    chunks.insert(chunks.begin() + number + 1, std::move(made));
}

struct clock** clockindex::add(struct clock** first, struct clock* c) {
    const double key = c->key;
    if (chunks.empty()) {
        struct clock** place = first;
        int steps = 0;
        for (; *place != nullptr && (*place)->key <= key; ++steps)
            place = &(*place)->next;
        if (steps < longest_walk || !build(*first))
            return place;
    }
    size_t number = find_chunk(key);
    if (chunks[number]->count == clockchunk::capacity) {
        try {
            split(number);
        } catch (const std::bad_alloc&) {
            clear();
            // The index is empty now, so this walks. If it builds a new one, its chunks are half
            // full at most and need no split, so the recursion ends.
            return add(first, c);
        }
        number = find_chunk(key);
    }
    clockchunk& chunk = *chunks[number];
    const size_t at = place_in(chunk, key);
    struct clock** place = first;
    // Before a chunk's first clock, the link to set is in the last clock of the chunk before. That
    // chunk has one, for `remove` erases chunks that become empty.
    if (at > 0)
        place = &chunk.clocks[at - 1]->next;
    else if (number > 0)
        place = &chunks[number - 1]->clocks[chunks[number - 1]->count - 1]->next;
    memmove(chunk.keys + at + 1, chunk.keys + at, (chunk.count - at) * sizeof(double));
    memmove(chunk.clocks + at + 1, chunk.clocks + at, (chunk.count - at) * sizeof(c));
    chunk.keys[at] = key;
    chunk.clocks[at] = c;
    ++chunk.count;
    c->chunk = &chunk;
    return place;
}

void clockindex::remove(struct clock* c) {
    if (chunks.empty())
        return;
    clockchunk& chunk = *c->chunk;
    // The key must still be the one it was entered with. This finds the last clock of that key,
    // and the loop steps back to `c`.
    size_t at = place_in(chunk, c->key) - 1;
    while (chunk.clocks[at] != c)
        --at;
    --chunk.count;
    memmove(chunk.keys + at, chunk.keys + at + 1, (chunk.count - at) * sizeof(double));
    memmove(chunk.clocks + at, chunk.clocks + at + 1, (chunk.count - at) * sizeof(c));
    chunk.keys[chunk.count] = highest;
    if (chunk.count > 0)
        return;
    // Chunks of one key have equal separators.
    size_t number = find_chunk(c->key);
    while (chunks[number].get() != &chunk)
        --number;
    chunks.erase(chunks.begin() + number);
    separators.erase(separators.begin() + number);
    // The first chunk has to take keys however low.
    if (!separators.empty())
        separators.front() = lowest;
}

// Clocks keep stale chunk pointers, which `remove` doesn't follow while there are no chunks.
void clockindex::clear() {
    separators.clear();
    chunks.clear();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
