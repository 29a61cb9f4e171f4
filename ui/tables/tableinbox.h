// How a box shows the table in its field `table`: its "newpatcherview" and "freepatcherview".
#pragma once

#include "zub/jdataview.h"

template <class Box> void show_table(Box* x, void* view) {
    jdataview_patchervis(x->table, view, x);
}

template <class Box> void hide_table(Box* x, void* view) {
    jdataview_patcherinvis(x->table, view);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
