// Points, rectangles and colours, as they are passed everywhere: by value, in doubles.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _pt {
    double x, y;
} _pt;

typedef struct _size {
    double width, height;
} _size;

typedef struct _rect {
    double x, y, width, height;
} _rect;

typedef struct _jrgba {
    double red, green, blue, alpha; // 0 to 1
} _jrgba;

ZUB_STATIC_ASSERT(sizeof(_pt) == 16);
ZUB_STATIC_ASSERT(sizeof(_size) == 16);
ZUB_STATIC_ASSERT(sizeof(_rect) == 32);
ZUB_STATIC_ASSERT(sizeof(_jrgba) == 32);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
