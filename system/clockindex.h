// Finds a clock's place in a scheduler's sorted list: by walking while the list is short, else in
// an index beside it.
//
// The caller holds the mutex that guards the list. The list itself is the truth: when there is no
// memory for an index, places are found by walking.
#pragma once

#include "zub/clock.h"

#include <memory>
#include <vector>

// Some neighbours of the list. Their keys stand side by side, padded with infinities, so that they
// are compared several at a time.
struct clockchunk {
    static constexpr int capacity = 32;
    double keys[capacity];
    struct clock* clocks[capacity];
    int count = 0;
};

class clockindex {
public:
    // Enters a clock behind all clocks of the same key. Returns who has to point to it: `first`,
    // where the list begins, or the link of the clock before it.
    struct clock** add(struct clock** first, struct clock* c);
    void remove(struct clock* c);
    void clear();

private:
    bool build(struct clock* first);
    size_t find_chunk(double key) const;
    void split(size_t number);

    // The keys in chunk n lie between separators n and n + 1. Without chunks there is no index.
    std::vector<double> separators;
    std::vector<std::unique_ptr<clockchunk>> chunks;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
