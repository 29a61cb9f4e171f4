// number: shows, sends and changes a whole number.
#include "numberbox.h"

void ext_main(void* bundle) {
    numberbox_initclass("number", false);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
