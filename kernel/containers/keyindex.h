// Finds what belongs to a key among many: beside the lists that hold hash table slots and the
// entries of dictionaries. Open addressing, at most half full. Its owner locks.
#pragma once

#include <cstdint>
#include <cstdlib>

struct keyindex {
    struct cell {
        const void* key;
        void* value; // null: free
    };
    cell* cells; // null while there is no index
    uint32_t mask;
    uint32_t used;

    void* find(const void* key) const { return cells[place_of(key)].value; }

    // Keeps what the key has already. False when memory runs out: nothing has changed then.
    bool add(const void* key, void* value) {
        if ((used + 1) * 2 > mask + 1 && !grow())
            return false;
        cell& c = cells[place_of(key)];
        if (!c.value) {
            c = {key, value};
            ++used;
        }
        return true;
    }

    void remove(const void* key) {
        uint32_t hole = place_of(key);
        if (!cells[hole].value)
            return;
        --used;
        // Moves up what would not be found any more behind the hole.
        for (uint32_t i = (hole + 1) & mask; cells[i].value; i = (i + 1) & mask)
            if (((i - home(cells[i].key)) & mask) >= ((i - hole) & mask)) {
                cells[hole] = cells[i];
                hole = i;
            }
        cells[hole].value = nullptr;
    }

    // Makes an empty index with room for so many keys.
    bool start(uint64_t keys) {
        uint64_t count = 32;
        while (count < keys * 2)
            count *= 2;
        cell* const made = count <= UINT32_MAX ? (cell*)calloc(count, sizeof(cell)) : nullptr;
        if (!made)
            return false;
        cells = made;
        mask = count - 1;
        used = 0;
        return true;
    }

    void drop() {
        free(cells);
        cells = nullptr;
        mask = used = 0;
    }

private:
    uint32_t home(const void* key) const {
        return (uint32_t)((uint64_t)key * 0x9e3779b97f4a7c15 >> 32) & mask;
    }
    uint32_t place_of(const void* key) const {
        uint32_t i = home(key);
        while (cells[i].value && cells[i].key != key)
            i = (i + 1) & mask;
        return i;
    }
    bool grow() {
        const keyindex old = *this;
        if (!start((uint64_t)old.used * 2 + 2))
            return false;
        for (uint64_t i = 0; i <= old.mask; ++i)
            if (old.cells && old.cells[i].value)
                add(old.cells[i].key, old.cells[i].value);
        free(old.cells);
        return true;
    }
};
