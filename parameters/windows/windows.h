// The classes of the windows that show the parameters and the banks of a hub, which makes one by
// its name with itself as the argument, and frees it. They answer "getpatcherview".
#pragma once

extern "C" {
void param_hub_window_init();
void param_banks_window_initclass();
}

// What these windows and that of the mappings answer to "getviewer" and "getpatcherview".
template <class Window> void* table_of(Window* x) {
    return x->table;
}
template <class Window> void* view_of(Window* x) {
    return x->view;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
