/*
 * Drags one segment of a cord, sending the controller the distance from the previous movement each
 * time, within one undo step.
 */
#include "view/gestures/MoveSegment.h"

#include "kernel/object/symbol_literal.h"
#include "view/cords/PatchlineComponent.h"
#include "zub/jpatchercontroller.h"

#include <cmath>
#include <utility>

MoveSegment::MoveSegment(PatcherComponent& patcherComponent, const juce::MouseEvent& press,
                         PatchlineComponent* cord, long segment)
    : Drag(patcherComponent, press), step(patcherComponent, "movelines"_sym),
      line((_jpatchline*)cord->getObject()), index(segment),
      last(std::round(start.x), std::round(start.y)) {
}

void MoveSegment::moveTo(juce::Point<double> place, const juce::MouseEvent&) {
    // Places are rounded, not distances, so no error builds up: 10.4, 10.8 and 11.6 become 10, 11
    // and 12, two steps of 1.
    const juce::Point<double> next(std::round(place.x), std::round(place.y));
    const juce::Point<double> further = next - std::exchange(last, next);
    // Once forget has cleared the line, no step is opened and nothing moves.
    if (void* const controller = line ? step.open() : nullptr)
        jpatchercontroller_movesegment(controller, line, 1, index, further.x, further.y);
}

void MoveSegment::forget(const void* object) {
    if (line == object)
        line = nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
