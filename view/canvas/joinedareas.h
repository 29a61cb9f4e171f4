// What comes, goes or changes on a canvas has its area painted anew. The framework takes longer to
// join thousands of areas, and to paint only there, than to paint the whole canvas.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

constexpr long many_areas = 200;

// To be called for each such change.
inline void join_areas(juce::Component& canvas) {
    static long s_changes;
    if (++s_changes % many_areas == 0)
        canvas.repaint();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
