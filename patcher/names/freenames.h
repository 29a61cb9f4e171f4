// What is remembered of scripting names: the search for a free one goes on where it stopped the
// last time, and scripts needn't look up again which box has a name.
#pragma once

#include "zub/base.h"

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

inline std::atomic<uint64_t> g_namesfreed;

// A name may be free again, or another box's, or a patcher is gone.
inline void jpatcher_namesfreed() {
    g_namesfreed.fetch_add(1, std::memory_order_relaxed);
}

// How often that was so: while it stays, boxes keep their names.
inline uint64_t jpatcher_countnamesfreed() {
    return g_namesfreed.load(std::memory_order_relaxed);
}

// Main thread. Another patcher may have this one's global name now.
void jpatcher_freeglobalname(struct _jpatcher* x);

// "osc[3]". Of a stem as long as symbols can be, the end goes rather than the number.
symbol* name_withnumber(std::string_view stem, long number);
std::string name_withoutnumber(const std::string& name); // "osc[3]" asks for the next of "osc"

// Main thread. The first of stem[1], stem[2]... that no box but `own` has.
symbol* name_numberedbox(void* patcher, const std::string& stem, const struct _jbox* own);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
