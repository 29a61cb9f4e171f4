// A switch of the string helpers, for the system itself.
#pragma once

#include "zub/stringutil.h"

extern "C" {
extern int8_t g_zub_floatcorrect; // 0: eatzeros only removes zeros
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
