// Whatever was done to a tour, it shows what it does when it is begun anew and led to the same
// stop.
#pragma once

#include "browser/lessons/tour.h"
#include "zub/symbol.h"

#include <gtest/gtest.h>

// Ends the tour. `guide` gives that of the shown one, or null; `follow` does as a button with that
// identifier, and `settle` what is due.
template <class Text>
void expect_tour_asanew(_tourguide* (*guide)(), Text (*state)(), void (*follow)(const char*),
                        void (*settle)()) {
    const _tourguide* const x = guide();
    if (!x || x->name == ps_)
        return;
    symbol *const name = x->name, *const stop = x->parts->stops[(size_t)x->stop].id;
    const bool begins = x->stop == 0;
    const Text left = state();
    follow("end");
    EXPECT_EQ(guide(), nullptr);
    zub_showtour(nullptr, name);
    settle();
    ASSERT_NE(guide(), nullptr);
    if (!begins)
        follow(stop->name);
    EXPECT_EQ(left, state());
    follow("end");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
