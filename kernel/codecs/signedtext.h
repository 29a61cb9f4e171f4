// Prepares what `zub/signedtext.h` offers, once at the start.
#pragma once

extern "C" {
void syscrypto_init();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
