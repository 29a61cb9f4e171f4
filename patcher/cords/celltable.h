// Values for cells of a grid without ends. Those that are near each other lie together in memory,
// and are made with their neighbours.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <unordered_map>

template <class Value> class CellTable {
public:
    static constexpr int64_t side = 8; // cells are made in squares

    Value& at(int64_t x, int64_t y) {
        return at(x, y, [](Value*, int64_t, int64_t) {});
    }
    // Where no cell was asked for, fill(cells, x, y) is called with a square's cells, row by row,
    // and the place of the first.
    template <class Fill> Value& at(int64_t x, int64_t y, const Fill& fill) {
        const int64_t key = (y >> bits) * 0x1'0000'0000 + (x >> bits);
        if (key != lastkey || !last) {
            std::unique_ptr<Tile>& tile = tiles[key];
            if (!tile) {
                tile = std::make_unique<Tile>();
                fill(tile->data(), x & ~mask, y & ~mask);
            }
            last = tile.get();
            lastkey = key;
        }
        return (*last)[size_t((y & mask) << bits | (x & mask))];
    }

private:
    static constexpr int bits = 3;
    static constexpr int64_t mask = side - 1;
    static_assert(side == 1 << bits);
    using Tile = std::array<Value, side * side>;

    std::unordered_map<int64_t, std::unique_ptr<Tile>> tiles;
    Tile* last = nullptr; // the cells that are asked for next are mostly there, too
    int64_t lastkey = 0;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
