// Where a box that is dragged, or its edge, comes to rest: with its cord running straight down, in
// line with others, on the grid. Lines show with what it is in line.
#pragma once

#include "view/canvas/PatcherComponent.h"

#include <array>
#include <functional>
#include <memory>
#include <vector>

class Snapping {
public:
    // `moves` tells which boxes can't hold it, as they go along.
    Snapping(PatcherComponent& patcherComponent, const _jbox* leader,
             std::function<bool(const _jbox*)> moves);
    ~Snapping();

    void collect(); // what is in sight

    // Corrects the distance by which a box moves, and the place of the edges that are dragged.
    void correctMove(const _rect& first, double& dx, double& dy);
    void correctSize(bool left, bool top, bool right, bool bottom, _rect& rect);
    void letGo(); // without snapping: hides the lines

private:
    class Guide;
    enum Kind { LOW, MIDDLE, HIGH, CORD };
    struct Line {
        Kind kind;
        double at;       // in the direction of the drag
        double from, to; // across it
    };
    struct Axis {
        std::vector<Line> lines;
        Line held{};
        bool holds = false;
        std::unique_ptr<Guide> guide;
    };

    // How far the nearest line is from one of the values, or from the one that holds; else false.
    bool findLine(Axis& axis, const std::array<double, 4>& values, double& correction);
    void showGuide(Axis& axis, bool vertical, double from, double to);

    PatcherComponent& canvas;
    const _jbox* const box;
    const std::function<bool(const _jbox*)> goesAlong;
    const double margin; // how near a line catches, in pixels
    Axis across, down;

    JUCE_DECLARE_NON_COPYABLE(Snapping)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
