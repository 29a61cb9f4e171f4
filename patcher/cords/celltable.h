// Values for cells of a grid without ends. Those that are near each other lie together in memory,
// and are made with their neighbours.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <unordered_map>

template <class Value> class CellTable {
public:
    Value& at(int64_t x, int64_t y) {
        const int64_t key = (y >> bits) * 0x1'0000'0000 + (x >> bits);
        if (key != lastkey || !last) {
            std::unique_ptr<Tile>& tile = tiles[key];
            if (!tile)
                tile = std::make_unique<Tile>();
            last = tile.get();
            lastkey = key;
        }
        return (*last)[size_t((y & mask) << bits | (x & mask))];
    }

private:
    static constexpr int bits = 5, mask = (1 << bits) - 1;
    using Tile = std::array<Value, 1 << 2 * bits>;

    std::unordered_map<int64_t, std::unique_ptr<Tile>> tiles;
    Tile* last = nullptr; // the cells that are asked for next are mostly there, too
    int64_t lastkey = 0;
};
