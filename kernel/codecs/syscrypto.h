// Signed texts and base64.
#pragma once

extern "C" {
void syscrypto_init();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
