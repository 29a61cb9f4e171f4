// Vector drawings, read from SVG files. Functions that make one answer null when they can't.
#pragma once

#include "zub/jgraphics.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct t_jsvg t_jsvg;
typedef struct t_jsvg_remap t_jsvg_remap;

t_jsvg* jsvg_create_from_file(const char* name, short path);
t_jsvg* jsvg_create_from_resource(void* bundle, const char* name); // a plug-in's
t_jsvg* jsvg_create_from_xmlstring(const char* text);
// Found along the search path and read once.
t_jsvg* jsvg_load_cached(const char* name);
void jsvg_uncache_drawable(const char* name); // the next one who asks gets the file as it is then
void jsvg_destroy(t_jsvg* svg);
void jsvg_get_size(t_jsvg* svg, double* width, double* height);

void jsvg_render(t_jsvg* svg, t_jgraphics* g); // in its own size, from (0, 0)
// Into the rectangle: with its proportions and centred, with flag 1 stretched.
void jgraphics_draw_jsvg(t_jgraphics* g, t_jsvg* svg, const _rect* rect, long flags,
                         double opacity);

// Copies in other colours. Colours are the same when they have the same 8 bits for each part.
t_jsvg_remap* jsvg_remap_create(t_jsvg* svg);
void jsvg_remap_addcolor(t_jsvg_remap* remap, const _jrgba* from, const _jrgba* to);
void jsvg_remap_addsinglecolor(t_jsvg_remap* remap, const _jrgba* to); // for every colour
void jsvg_remap_perform(t_jsvg_remap* remap, t_jsvg** svg);            // the copy is the caller's
void jsvg_remap_destroy(t_jsvg_remap* remap);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
