// Drags the frame or a handle of a BoxScalingComponent.
#pragma once

#include "ui/bubbles/MyBubbleMessageComponent.h"
#include "view/boxes/BoxScalingComponent.h"
#include "view/gestures/Drag.h"
#include "view/gestures/MovedBoxes.h"

#include <optional>
#include <vector>

// Drag whose frame and bubble are held through SafePointers, so they read as null once the
// component is deleted, even in the middle of the gesture. Its undo step, moved boxes and cord
// points live as long as the drag.
class ScaleBoxes : public Drag {
public:
    ScaleBoxes(PatcherComponent& patcherComponent, const juce::MouseEvent& press,
               BoxScalingComponent* frame, int handle);
    ~ScaleBoxes() override;

    void cancel() override;
    void forget(const void* boxOrCord) override;

private:
    struct Corners {
        _jpatchline* line;
        std::vector<_pt> first;
    };

    void begin(const juce::MouseEvent& event) override;
    void moveTo(juce::Point<double> place, const juce::MouseEvent& event) override;
    void drop(const juce::MouseEvent& event) override;
    void scale(double left, double top, double right, double bottom, bool sizes);
    void tell(bool sizes);

    // Declared before `moved`, so it is destroyed after it, as members go in reverse order. Its
    // destructor closes a step that is still open.
    UndoStep step;
    const juce::Component::SafePointer<BoxScalingComponent> overlay;
    const int mode;
    _rect first{}; // the frame
    std::optional<MovedBoxes> moved;
    std::vector<Corners> cords;
    juce::Component::SafePointer<MyBubbleMessageComponent> bubble;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
