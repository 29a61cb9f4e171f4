// While one of these lives, new boxes are what their records say, to the last digit: undo brings
// back what was here before. Otherwise a box grows until its text fits, as the fonts of a file's
// last machine may have been others, and a parameter's box gets a name.
//
// One has to live while the records are written, too. Main thread.
#pragma once

#include "zub/loader.h"

class Restoring {
public:
    explicit Restoring(bool on = true) : restores(on) { count += restores; }
    ~Restoring() { count -= restores; }
    Restoring(const Restoring&) = delete;

    static bool isOn() {
        return count > 0 && !g_loader_depth;
    } // not in files that are read meanwhile

private:
    static inline int count = 0;
    const bool restores;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
