// Drawing the same path again and again, as patch cords do whenever something below them changes:
// its pixels are computed once and stay with the path. Main thread.
#pragma once

#include "graphics/context.h"

// As jgraphics_append_path with jgraphics_fill or jgraphics_stroke in an empty context.
void jgraphics_fill_kept(t_jgraphics* g, jgraphics_path* path);
void jgraphics_stroke_kept(t_jgraphics* g, jgraphics_path* path);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
