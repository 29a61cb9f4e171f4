// Semantic versions: major.minor.patch-prerelease+metadata. Any thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct semver {
    int32_t major;
    int32_t minor;
    int32_t patch;
    char* metadata;   // after the +, or null
    char* prerelease; // after the -, or null
} semver;

// Fills a zeroed record; numbers that the text leaves out stay 0. 0, or -1 when it is no version:
// call semver_free in either case.
long semver_parse(const char* text, semver* version);
void semver_free(semver* version);

long semver_is_valid(const char* text); // its length and characters only

// 1 when `a` ranks above `b`, -1 when below, 0 when they are equal.
long semver_compare(semver a, semver b);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
