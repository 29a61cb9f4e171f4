// How boxes are made and their records written while one of these lives, but not in files that are
// read meanwhile. `Kind` tells one mode from another. Main thread.
#pragma once

#include "zub/loader.h"

template <class Kind> class BoxMode {
public:
    explicit BoxMode(bool on = true) : counts(on) { count += counts; }
    ~BoxMode() { count -= counts; }
    BoxMode(const BoxMode&) = delete;

    static bool isOn() { return count > 0 && !g_loader_depth; }

private:
    static inline int count = 0;
    const bool counts;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
