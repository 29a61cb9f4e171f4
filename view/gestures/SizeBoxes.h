// Drags an edge or a corner of a selected box. All that are selected change by the same distance.
#pragma once

#include "view/boxes/BoxSizingComponent.h"
#include "view/gestures/Drag.h"
#include "view/gestures/MovedBoxes.h"
#include "view/gestures/Snapping.h"

#include <optional>

// Which edges a handle moves.
struct DraggedEdges {
    explicit DraggedEdges(int handle); // a SizingMode
    bool left, top, right, bottom;
};

// Keeps the shape that the rectangle had: the edges that aren't dragged follow on the right and
// below, or in the middle.
void constrainAspectRatio(int handle, double& left, double& top, double& right, double& bottom,
                          const _rect& first);

class SizeBoxes : public Drag {
public:
    SizeBoxes(PatcherComponent& patcherComponent, const juce::MouseEvent& press, _jbox* pressed,
              int handle);

    void cancel() override;
    void forget(const void* boxOrCord) override;
    void viewMoved() override;

private:
    void begin(const juce::MouseEvent& event) override;
    void moveTo(juce::Point<double> place, const juce::MouseEvent& event) override;
    void drop(const juce::MouseEvent& event) override;

    UndoStep step;
    const _jbox* box;
    const int mode;
    const DraggedEdges edges;
    std::optional<MovedBoxes> moved;
    std::optional<Snapping> snapping;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
