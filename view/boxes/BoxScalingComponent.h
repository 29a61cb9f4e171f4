// A frame with handles around some boxes, which scales them, or the room between them, or opens
// room in a patcher. The canvas finds out when it is pressed; gestures/ScaleBoxes does the rest.
#pragma once

#include "view/canvas/ZoomableComponent.h"
#include "zub/geometry.h"

#include <optional>
#include <vector>

class PatcherComponent;
typedef struct _jbox _jbox;

class BoxScalingComponent : public ZoomableComponent {
public:
    enum Mode {
        SCALE_BOXES,
        SCALE_SPACING,
        OPEN_SPACE, // moves what lies below and to the right of a point
    };

    // Without boxes: those that are selected. `corner` is the point of OPEN_SPACE.
    BoxScalingComponent(PatcherComponent& patcherComponent, Mode mode,
                        const std::vector<_jbox*>& boxes, _pt corner, bool add);

    void updateBoxes(const std::vector<_jbox*>& boxes);
    void selectObjectsBelowAndToTheRight();
    void forget(const void* box);
    const std::vector<_jbox*>& getBoxes() const { return boxes; }

    Mode getScaleMode() const { return mode; }
    const _rect& getFrame() const { return frame; }
    void setFrame(const _rect& rect); // of OPEN_SPACE; the others follow their boxes
    void setAllowMoveSizingMode(bool allow) { mayMove = allow; }
    void setWantsRectangles(bool wants);
    void setColour(juce::Colour outline) { colour = outline; }
    void setGrabbed(int sizingMode);                     // SIZE_NONE: none
    int sizingModeForPosition(double x, double y) const; // on the canvas

    using ZoomableComponent::paint;
    void paint(juce::Graphics& g, const juce::AffineTransform& transform) override;
    void getBoundsCanvasRelative(double& x, double& y, double& width, double& height) override;

protected:
    PatcherComponent& canvas;

private:
    _rect getRectangleBounds(int sizingMode) const; // from the frame's corner

    const Mode mode;
    std::vector<_jbox*> boxes;
    _rect frame{};
    bool mayMove = true, rectangles = true;
    int grabbed;
    bool lifted = false; // out of the layer that is hidden meanwhile
    std::optional<juce::Colour> colour;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(BoxScalingComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
