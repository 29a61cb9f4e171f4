/*
 * Keeps packet bytes in a circular buffer that starts at 8192 bytes and doubles on demand. A
 * caller runs `makeRoom` before `write`, which copies without looking at the free space. `waiting`
 * repeats the fill level as an atomic, so other threads can ask `ready` without the lock.
 */
#include "objects/midi/packetring.h"

#include <cstring>
#include <new>

constexpr int first_capacity = 8192;
constexpr int64_t largest_capacity = 1 << 30;

PacketRing::PacketRing() : index(first_capacity), bytes(new char[first_capacity]()) {
}

bool PacketRing::makeRoom(int64_t needed) {
    int64_t wanted = capacity();
    // An empty ring of 8192 holds 8191 bytes, so a need of 8192 doubles it to 16384.
    while (wanted - ready() - 1 < needed) // one byte tells a full ring from an empty one
        if ((wanted *= 2) > largest_capacity)
            return false;
    return wanted == capacity() || grow((int)wanted);
}

bool PacketRing::grow(int newCapacity) {
    std::unique_ptr<char[]> larger(new (std::nothrow) char[newCapacity]());
    if (!larger)
        return false;
    const int count = ready();
    // Reading out first joins a wrapped run into one that starts at 0; `setTotalSize` then resets
    // both positions and `finishedWrite` puts the end behind the copied bytes.
    read(larger.get(), count);
    bytes = std::move(larger);
    index.setTotalSize(newCapacity);
    index.finishedWrite(count);
    waiting = count;
    return true;
}

void PacketRing::write(const void* from, int count) {
    int start1, size1, start2, size2;
    index.prepareToWrite(count, start1, size1, start2, size2);
    memcpy(bytes.get() + start1, from, size1);
    if (size2)
        memcpy(bytes.get() + start2, (const char*)from + size1, size2);
    index.finishedWrite(count);
    waiting.fetch_add(count, std::memory_order_relaxed);
}

void PacketRing::read(void* to, int count) {
    int start1, size1, start2, size2;
    index.prepareToRead(count, start1, size1, start2, size2);
    memcpy(to, bytes.get() + start1, size1);
    if (size2)
        memcpy((char*)to + size1, bytes.get() + start2, size2);
    skip(count);
}

void PacketRing::skip(int count) {
    index.finishedRead(count);
    waiting.fetch_sub(count, std::memory_order_relaxed);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
