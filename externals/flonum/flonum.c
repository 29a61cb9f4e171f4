// flonum: shows, sends and changes a number with decimals.
#include "../number/numberbox.h"

void ext_main(void* bundle) {
    numberbox_initclass("flonum", true);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
