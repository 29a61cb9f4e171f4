// Resampling of images: each pixel of the result is a weighted sum of those around its place, first
// across, then down. The four bytes of a pixel are channels that know nothing of each other.
//
// Any thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct bitwrap {
    void* pixels; // the first row's
    int32_t width;
    int32_t height;
    int32_t rowbytes;    // from one row to the next
    int32_t pixelbytes;  // 4
    int32_t channelbits; // 8
    int32_t unused[2];
} bitwrap;

ZUB_STATIC_ASSERT(sizeof(bitwrap) == 40);

// The weight of a pixel at that distance from the middle, in pixels.
typedef double (*bitwrap_filter)(double distance);

double bitwrap_filter_filter(double distance);
double bitwrap_box_filter(double distance);
double bitwrap_triangle_filter(double distance);
double bitwrap_bell_filter(double distance);
double bitwrap_bspline_filter(double distance);
double bitwrap_mitchell_filter(double distance);
double bitwrap_lanczos3_filter(double distance);
bitwrap_filter bitwrap_filter_default(void); // Mitchell's

// Fills the destination with the source, which may share no memory with it. `support` is the
// distance from which on a filter of the caller's own gives no weight; those above know theirs.
// Returns 0, or -1 with the destination as it was: no images of this kind, no filter, no memory.
long bitwrap_interp(const bitwrap* source, const bitwrap* destination, bitwrap_filter filter,
                    double support);

long bitwrap_wrap_gworld(); // obsolete: only says so in the console

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
