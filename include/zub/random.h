// The kernel's pseudo-random numbers, from 1 to 2147483646. Any thread: a race only perturbs the
// sequence.
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

void rand_setseed(long seed); // 0: from the clock
long rerand(void);
long ran1(int32_t* state);

// Everything lives with the caller: a table of 32 words, and the last value, 0 at first. A negative
// state starts a new sequence.
long ran1s(int32_t* state, int32_t* table, int32_t* last);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
