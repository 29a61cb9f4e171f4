// A press on a part of a cord between two corners: a drag moves it.
#pragma once

#include "view/gestures/Drag.h"
#include "view/gestures/UndoStep.h"

class MoveSegment : public Drag {
public:
    MoveSegment(PatcherComponent& patcherComponent, const juce::MouseEvent& press,
                PatchlineComponent* cord, long segment);

    void cancel() override { step.takeBack(); }
    void forget(const void* boxOrCord) override;

private:
    void moveTo(juce::Point<double> place, const juce::MouseEvent& event) override;
    void drop(const juce::MouseEvent&) override { step.close(); }

    UndoStep step;
    _jpatchline* line;
    const long index;
    juce::Point<double> last;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
