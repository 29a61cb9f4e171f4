// For tests of calls that have to give back all they take: memory and open files.
//
//     EXPECT_FALSE(keeps_something([&] { object_free(dictionary_clone(d)); }));
#pragma once

#include "kernel/object/smallblocks.h"

#include <filesystem>
#include <iterator>
#include <malloc.h>

// What this thread holds. Small blocks come from shelves, which now and then are filled up.
struct held {
    long room = 0;
    size_t bytes = mallinfo2().uordblks + mallinfo2().hblkhd;
    long files = 0;

    held() {
        for (const smallblocks_shelf& shelf : smallblocks_shelves)
            room += shelf.room;
        files = std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
    }
    bool operator==(const held&) const = default;
};

// Whether most calls leave more behind than there was. Tables grow at some calls, and may do so
// often at first: what is kept grows on.
template <class Call> bool keeps_something(Call call, int rounds = 40) {
    for (int i = 0; i < rounds; ++i)
        call();
    for (int again = 0; again < 5; ++again) {
        int growing = 0;
        for (int i = 0; i < rounds; ++i) {
            const held before;
            call();
            const held after;
            growing += after.room > before.room || after.bytes > before.bytes ||
                       after.files > before.files;
        }
        if (growing <= rounds / 2)
            return false;
    }
    return true;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
