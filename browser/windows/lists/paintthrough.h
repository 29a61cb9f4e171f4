// How an object draws a part of a component that it doesn't know.
#pragma once

#include "graphics/context.h"
#include "view/patcherview.h"

// Calls `paint` while the patcher view's drawing context is one for that area of `g`. The view has
// to stay meanwhile.
template <class Paint>
void paint_through(void* view, juce::Graphics& g, int width, int height, Paint paint) {
    const juce::Graphics::ScopedSaveState saved(g);
    t_jgraphics* const before = patcherview_get_jgraphics(view);
    t_jgraphics* const context = jgraphics_create_internal(g, {}, width, height);
    patcherview_set_jgraphics(view, context);
    jgraphics_clip(context, 0, 0, width, height);
    paint();
    patcherview_set_jgraphics(view, before);
    jgraphics_destroy(context);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
