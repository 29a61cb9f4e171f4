// The view whose window counts when a patcher has several: a box may show it, too.
#pragma once

#include "patcher/views/eachview.h"

inline void* main_view(const _jpatcher* x) {
    void* const view = view_withwindow(x);
    return view ? view : first_view(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
