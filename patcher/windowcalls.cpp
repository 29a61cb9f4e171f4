/*
 * Defines the shared table, naming only the entries whose default isn't neutral(); the others keep
 * the struct's initialisers. Names must follow the struct's order.
 */
#include "patcher/windowcalls.h"

window_calls g_windows = {
    .patcherview_showtab = [](void*) { return -1L; },
    .jboxview_hittest = [](_jbox*, void*, int32_t* result, _jbox**, int64_t*, double,
                           double) { *result = 0; },
    .progress_update = [](void*, double, const char*) { return 1L; },
    .unibrowser_search_dosearch = [](const char*, _dictionary*) { return -1L; },
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
