// The older, pen-based way to draw: whole pixels, colours of 16 bits, and one pen for everybody:
// the one that was made last. Begin each "paint" with a pen for its context. Main thread.
#pragma once

#include "zub/jgraphics.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct qd_point {
    int16_t v, h;
} qd_point;

typedef struct qd_rect {
    int16_t top, left, bottom, right;
} qd_rect;

typedef struct qd_trect {
    double top, left, bottom, right;
} qd_trect;

typedef struct qd_color {
    uint16_t red, green, blue;
} qd_color;

ZUB_STATIC_ASSERT(sizeof(qd_rect) == 8);
ZUB_STATIC_ASSERT(sizeof(qd_trect) == 32);
ZUB_STATIC_ASSERT(sizeof(qd_color) == 6);

typedef struct qd_poly qd_poly;
typedef struct qd_region qd_region;

// --- The pen

// The pen is black on white and 1 unit wide again, at 0, 0.
void qd_initialize(void);
// A new pen, which is used from now on. It goes with its context. Null, and nothing is drawn from
// now on, without one.
void* qd_new(t_jgraphics* g);
void qd_copystate(void* from, void* to); // colours, size and place of a pen
void qd_PenNormal(void);
void qd_PenSize(short width, short height);
void qd_MoveTo(short x, short y);
void qd_Move(short dx, short dy);
void qd_GetPenLoc(qd_point* place);
void qd_Black(void);
void qd_White(void);

// --- Colours

void qd_RGBForeColor(const qd_color* color);
void qd_RGBBackColor(const qd_color* color);
void qd_GetForeColor(qd_color* color);
void qd_GetBackColor(qd_color* color);
// White covers, a grey lets through, black draws nothing.
void qd_OpColor(const qd_color* color);  // framework only
void qd_GetPortOpColor(qd_color* color); // framework only
void qd_SetForeJColor(const _jrgba* color);
void qd_GetForeJColor(_jrgba* color);
void qd_SetBackJColor(const _jrgba* color);
void qd_GetBackJColor(_jrgba* color);
void qd_SetOpJColor(const _jrgba* color);   // framework only
void qd_GetOpJColor(_jrgba* color);         // framework only
void qd_BoxcolorIndexForeColor(long index); // of the palette of boxes
void qd_JRGBAToRGBColor(const _jrgba* from, qd_color* to);
void qd_RGBColorToJRGBA(const qd_color* from, _jrgba* to);

// --- Shapes. Frames lie inside the rectangle, as thick as the pen. Angles are in degrees, from the
// top, clockwise; in a rectangle that is no square, 45 leads to its corner.

void qd_LineTo(short x, short y);
void qd_Line(short dx, short dy);
void qd_LineSegment(short x1, short y1, short x2, short y2);
void qd_EraseRect(const qd_rect* rect);
void qd_PaintRect(const qd_rect* rect);
void qd_FrameRect(const qd_rect* rect);
void qd_PaintTRect(const qd_trect* rect);
void qd_PaintOval(const qd_rect* rect);
void qd_FrameOval(const qd_rect* rect);
void qd_PaintRoundRect(const qd_rect* rect, short width, short height);
void qd_FrameRoundRect(const qd_rect* rect, short width, short height);
void qd_PaintArc(const qd_rect* rect, short start, short angle);
void qd_FrameArc(const qd_rect* rect, short start, short angle);
void qd_GetCPixel(short x, short y, qd_color* color); // only surfaces can be read; else black
void qd_SetCPixel(short x, short y, const qd_color* color);

// --- Polygons and regions. What would be drawn from "open" to "close" isn't seen, but becomes
// their outline: lines, and for regions frames of rectangles and ovals, too. The caller frees them.

qd_poly* qd_OpenPoly(void);
void qd_ClosePoly(void);
void qd_KillPoly(qd_poly* poly);
void qd_PaintPoly(qd_poly* poly);
void qd_FramePoly(qd_poly* poly);
qd_region* qd_OpenRgn(void);
void qd_CloseRgn(qd_region* region);
void qd_DisposeRgn(qd_region* region);
void qd_PaintRgn(qd_region* region);
void qd_FrameRgn(qd_region* region);

// --- Rectangles

void qd_SetRect(qd_rect* rect, short left, short top, short right, short bottom);
void qd_InsetRect(qd_rect* rect, short dx, short dy);
void qd_OffsetRect(qd_rect* rect, short dx, short dy);
void qd_InsetTRect(qd_trect* rect, double dx, double dy);
void qd_OffsetTRect(qd_trect* rect, double dx, double dy);
long qd_EqualTRect(const qd_trect* a, const qd_trect* b);
long qd_TPtInTRect(_pt point, const qd_trect* rect);
void qd_TRectToRect(const qd_trect* from, qd_rect* to);
void qd_TRectToRectZero(const qd_trect* from, qd_rect* to); // with its corner at 0, 0
void qd_RectToTRect(const qd_rect* from, qd_trect* to);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
