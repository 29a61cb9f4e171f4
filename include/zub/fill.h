// Fills: a colour, or a gradient between two. As the value of an attribute, a gradient is a
// dictionary: "type" ("gradient" or "color"), "color", "color1", "color2", "angle", "proportion",
// "pt1", "pt2".
#pragma once

#include "zub/jgraphics.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _dictionary _dictionary;

typedef struct _fillspec {
    int8_t gradient;       // 0: `color` alone
    int8_t explicitpoints; // from pt1 to pt2, which are parts of the rectangle (0 to 1)
    _pt pt1, pt2;
    double angle;      // degrees, 0 to the right and 90 up; without explicit points
    double proportion; // of the rectangle that the change takes, about its centre
    _jrgba color1, color2;
    _jrgba color;
    int8_t autogradient;
} _fillspec;

// What the dictionary doesn't have stays as it was, but without both points the angle counts.
void fillspec_fromdictionary(_fillspec* fill, _dictionary* d);
void fillspec_setdictionary(const _fillspec* fill, _dictionary* d);
// As attributes: the colour under the name, the rest under "name_type", "name_color1" ...
void fill_appendtodictionary(const _fillspec* fill, symbol* name, _dictionary* d);

// Colour attributes that may hold a gradient.
void class_attr_setfill(zubclass* c, const char* name);
long object_attr_getfill(void* x, symbol* name); // 1: it may
// The attribute's value becomes the source for drawing in the rectangle. Not 0 without a value.
long jgraphics_attr_setfill(void* x, symbol* name, t_jgraphics* g, const _rect* rect);
long jgraphics_attr_setfill_transformed(void* x, symbol* name, t_jgraphics* g, const _rect* rect,
                                        const jgraphics_matrix* matrix);
long jgraphics_attr_fillrect(void* x, symbol* name, t_jgraphics* g, const _rect* rect);
// From 0, the gradient's start, to 1.
long object_attr_getfillcolor_atposition(void* x, symbol* name, double position, _jrgba* color);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
