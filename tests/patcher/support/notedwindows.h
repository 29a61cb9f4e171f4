// Windows that say what patchers ask of them, among the notices of views: "view vis", "outline of
// a b shown". Views have lists of what is selected, as real ones do, and a frame.
#pragma once

#include "patcher/windowcalls.h"

class NotedWindows {
public:
    NotedWindows();
    ~NotedWindows();
    NotedWindows(const NotedWindows&) = delete;

    static void frame(void* view);

private:
    const window_calls before;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
