// The bytes of MIDI packets between the drivers and the scheduler, in the order of their arrival.
//
// One lock of the caller's guards everything but `ready`.
#pragma once

#include <juce_core/juce_core.h>

#include <atomic>
#include <memory>

class PacketRing {
public:
    PacketRing();

    int ready() const { return waiting.load(std::memory_order_relaxed); } // any thread
    int capacity() const { return index.getTotalSize(); }

    // Grows until so many bytes fit. False when there is no memory: all stays as it was.
    bool makeRoom(int64_t bytes);

    // No more than there is room for, and no more than are ready.
    void write(const void* from, int count);
    void read(void* to, int count);
    void skip(int count);

private:
    bool grow(int newCapacity);

    juce::AbstractFifo index;
    std::unique_ptr<char[]> bytes;
    std::atomic<int> waiting{0};
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
