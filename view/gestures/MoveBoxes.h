// A press on a box: a click selects it, a drag moves all that is selected. With Alt or Ctrl held at
// first, copies move.
#pragma once

#include "view/gestures/Drag.h"
#include "view/gestures/MovedBoxes.h"
#include "view/gestures/Snapping.h"

#include <optional>

// A property of the canvas, until a box is pressed: its selection came back when it was unlocked.
constexpr const char* selected_by_unlocking = "selectedByUnlocking";

class MoveBoxes : public Drag {
public:
    MoveBoxes(PatcherComponent& patcherComponent, const juce::MouseEvent& press, _jbox* pressed);

    void cancel() override;
    void forget(const void* boxOrCord) override;
    void viewMoved() override;

private:
    void begin(const juce::MouseEvent& event) override;
    void moveTo(juce::Point<double> place, const juce::MouseEvent& event) override;
    void drop(const juce::MouseEvent& event) override;
    void click(const juce::MouseEvent& event) override;

    bool copy();
    void lookForCord();
    void spliceIntoCord();
    void setCord(_jpatchline* line);

    UndoStep step;
    _jbox* box; // that was pressed, or its copy; null once it has gone
    bool wasSelected, wasAlone;
    bool copying = false;
    bool free = false;              // a box without cords: it can go into one
    std::vector<symbol*> originals; // ids
    std::optional<MovedBoxes> moved;
    std::optional<Snapping> snapping;
    _jpatchline* cord = nullptr; // below it
    juce::uint32 cordSince = 0;
    bool cordLit = false;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
