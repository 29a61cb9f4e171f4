// A text under construction, and atoms while their number isn't known yet. Both start on the stack
// and never throw: when memory runs out, what is added is lost and `failed` is set.
#pragma once

#include "kernel/text/numbertext.h"
#include "zub/base.h"

#include <cstdlib>
#include <cstring>

template <class Item, long local_size> class GrowingArray {
public:
    GrowingArray() = default;
    GrowingArray(const GrowingArray&) = delete;
    GrowingArray& operator=(const GrowingArray&) = delete;
    ~GrowingArray() {
        if (items != local)
            free(items);
    }

    // Room for `more` items at the end, or null. Follow it with `added`.
    Item* room(long more) {
        if (count + more > capacity && !grow(count + more))
            return nullptr;
        return items + count;
    }
    void added(long more) { count += more; }

    void add(const Item& item) {
        if (Item* at = room(1)) {
            *at = item;
            ++count;
        }
    }
    void add(const Item* more, long howmany) {
        if (Item* at = howmany ? room(howmany) : nullptr) {
            memcpy(at, more, howmany * sizeof(Item));
            count += howmany;
        }
    }

    Item* items = local;
    long count = 0;
    bool failed = false;

private:
    bool grow(long needed) {
        const long larger = capacity * 2 > needed ? capacity * 2 : needed;
        auto* moved =
            static_cast<Item*>(realloc(items == local ? nullptr : items, larger * sizeof(Item)));
        if (!moved) {
            failed = true;
            return false;
        }
        if (items == local)
            memcpy(moved, local, count * sizeof(Item));
        items = moved;
        capacity = larger;
        return true;
    }

    long capacity = local_size;
    Item local[local_size];
};

using TextBuffer = GrowingArray<char, 4096>;
using AtomBuffer = GrowingArray<atom, 256>;

inline void add_text(TextBuffer& to, const char* text) {
    to.add(text, long(strlen(text)));
}

inline void add_integer(TextBuffer& to, int64_t value) {
    if (char* at = to.room(longest_integer_text))
        to.added(write_integer(at, value));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
