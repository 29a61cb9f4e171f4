// The boxes that atoms name, to be found among all others. A set of a few costs no walk through the
// patcher, as marks on all its boxes would.
#pragma once

#include "zub/jpatcher.h"

#include <algorithm>
#include <utility>
#include <vector>

class BoxSet {
public:
    BoxSet(void* patcher, long count, const atom* atoms) {
        for (long i = 0; atoms && i < count; ++i)
            if (_jbox* const box = jpatcher_boxfromatom(patcher, atoms + i))
                boxes.push_back(box);
        sort();
    }
    explicit BoxSet(std::vector<_jbox*> all) : boxes(std::move(all)) { sort(); }
    bool has(const _jbox* box) const { return std::binary_search(boxes.begin(), boxes.end(), box); }
    size_t size() const { return boxes.size(); }
    auto begin() const { return boxes.begin(); }
    auto end() const { return boxes.end(); }

private:
    void sort() {
        std::sort(boxes.begin(), boxes.end());
        boxes.erase(std::unique(boxes.begin(), boxes.end()), boxes.end());
    }

    std::vector<_jbox*> boxes; // by address
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
