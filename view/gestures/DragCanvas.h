// Moves the canvas under the mouse, as with the middle button.
#pragma once

#include "view/gestures/Drag.h"

class DragCanvas : public Drag {
public:
    DragCanvas(PatcherComponent& patcherComponent, const juce::MouseEvent& press)
        : Drag(patcherComponent, press) {
        canvas->getContentComponent().setMouseCursor(juce::MouseCursor::DraggingHandCursor);
    }

private:
    // The point that was pressed stays below the mouse.
    void moveTo(juce::Point<double> place, const juce::MouseEvent&) override {
        const _rect seen = canvas->getVisibleCanvasRect();
        canvas->scrollTo(seen.x + start.x - place.x, seen.y + start.y - place.y, false);
    }
    bool scrolls() const override { return false; }
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
