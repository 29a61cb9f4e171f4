/*
 * Fills the grid row by row with small squares. The clip area, widened by two units, is turned
 * into canvas coordinates to find the first and last grid positions, and each of these is turned
 * back into a place in the component.
 */
#include "view/canvas/grid.h"

#include "graphics/context.h"
#include "graphics/themecolor.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"

#include <cmath>
#include <vector>

// A dot at each crossing, never smaller than a pixel of the screen.
void paint_grid(juce::Graphics& g, PatcherComponent& canvas, const juce::Component& content) {
    const _patcherview* const view = canvas.getView();
    if (!view->gridvisible || canvas.getLocked() || canvas.getZoomFactor() < 0.5)
        return;
    const double* const step = view->patcher->gridsize;
    const ZoomController& zoom = canvas.getZoomController();
    const juce::Rectangle<int> clip = g.getClipBounds().expanded(2);
    const juce::Point<double> first =
        zoom.componentPositionToCanvas(content, clip.getTopLeft().toFloat());
    const juce::Point<double> last =
        zoom.componentPositionToCanvas(content, clip.getBottomRight().toFloat());
    const float pixel = 1 / g.getInternalContext().getPhysicalPixelScaleFactor();
    // At zoom 0.5 a dot would be 0.65 wide; on a screen of scale 1 it is raised to 1.
    const float size = std::max(pixel, 1.3f * (float)canvas.getZoomFactor());
    // From one beyond the edge on: the framework blends a single dot in another way than several.
    std::vector<float> columns;
    // With a step of 15 and a left edge at 37 this starts at 30, one column outside; rows start at
    // 45. The columns are the same for each row, so they are worked out once.
    for (double x = std::ceil(first.x / step[0] - 1) * step[0]; x <= last.x; x += step[0])
        columns.push_back((float)zoom.canvasToComponentPosition(content, x, 0).x);
    juce::RectangleList<float> dots;
    dots.ensureStorageAllocated((int)columns.size());
    g.setColour(juce_color_from_jrgba(theme_color("inspector_headerline"_sym)));
    for (double y = std::ceil(first.y / step[1]) * step[1]; y <= last.y; y += step[1]) {
        const auto row = (float)zoom.canvasToComponentPosition(content, 0, y).y;
        dots.clear();
        for (const float column : columns)
            dots.addWithoutMerging({column - size / 2 + 0.5f, row - size / 2 + 0.5f, size, size});
        g.fillRectList(dots);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
