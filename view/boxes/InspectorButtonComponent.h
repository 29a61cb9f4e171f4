// The round button at the left edge of the box on which the mouse rests. A click opens the box's
// menu, a drag moves the box.
#pragma once

#include "view/canvas/ZoomableComponent.h"

class BoxComponent;
class PatcherComponent;

class InspectorButtonComponent : public ZoomableComponent,
                                 private juce::ComponentListener,
                                 private juce::Timer {
public:
    // Appears after a moment.
    InspectorButtonComponent(PatcherComponent& patcherComponent, BoxComponent& boxComponent);
    ~InspectorButtonComponent() override;

    BoxComponent* getBoxComponent() const { return box; }
    bool isInUse() const { return menuIsOpen || dragging || (isVisible() && isMouseOver()); }

    using ZoomableComponent::paint;
    void paint(juce::Graphics& g, const juce::AffineTransform& transform) override;
    void getBoundsCanvasRelative(double& x, double& y, double& width, double& height) override;
    void mouseEnter(const juce::MouseEvent&) override { repaint(); }
    void mouseExit(const juce::MouseEvent& event) override;
    void mouseDrag(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent& event) override;

private:
    void timerCallback() override;
    void componentMovedOrResized(juce::Component&, bool, bool) override { updateComponentBounds(); }
    void componentBeingDeleted(juce::Component&) override;

    PatcherComponent& canvas;
    BoxComponent* box; // null once it is gone
    bool menuIsOpen = false, dragging = false;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
