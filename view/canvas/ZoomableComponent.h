// Where things of the canvas are on the screen, and the base of all that lie there.
#pragma once

#include "zub/base.h"

#include <juce_gui_basics/juce_gui_basics.h>

// Turns canvas units into whole pixels of the reference component. There canvas point (0, 0) lies
// at `origin` at first, so that there is room on each side. Nothing is painted left of or above the
// component: who needs more room moves the point on.
class ZoomController {
public:
    explicit ZoomController(juce::Component& referenceComponent) : reference(referenceComponent) {}

    static constexpr int origin = 32768;

    static double getPossibleZoom(double factor); // the nearest

    void ZoomTo(double factor);
    void moveOrigin(juce::Point<int> distance);
    void notifyZoom(juce::Component* c); // places it and all that lies in it anew

    double getZoomFactor() const { return zoom; }
    const juce::AffineTransform& getTransform() const { return transform; }
    juce::Point<int> getOrigin() const { return offset; }

    juce::Point<int> canvasToWorld(double x, double y) const;
    juce::Point<int> canvasToComponentPosition(const juce::Component& c, double x, double y) const;
    juce::Point<double> worldToCanvas(juce::Point<float> position) const;
    juce::Point<double> componentPositionToCanvas(const juce::Component& c,
                                                  juce::Point<float> position) const;

    int animationTime = 0; // milliseconds in which components move to new places

private:
    juce::Component& reference;
    double zoom = 1;
    juce::AffineTransform transform;
    juce::Point<int> offset{origin, origin};
};

class ZoomableComponent : public juce::Component {
public:
    explicit ZoomableComponent(ZoomController& controller) : zoomController(controller) {}

    using juce::Component::paint;
    using juce::Component::paintOverChildren;
    virtual void paint(juce::Graphics&, const juce::AffineTransform&) {}
    virtual void paintOverChildren(juce::Graphics&, const juce::AffineTransform&) {}
    virtual void getBoundsCanvasRelative(double& x, double& y, double& width, double& height) = 0;

    void paint(juce::Graphics& g) final;
    void paintOverChildren(juce::Graphics& g) final;

    virtual juce::Rectangle<int> getComponentBounds();
    void updateComponentBounds();
    bool hasPainted() const { return painted; }

protected:
    ZoomController& zoomController;

private:
    bool painted = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ZoomableComponent)
};

// What can be selected: a box or a cord.
class SelectableComponent : public ZoomableComponent {
public:
    using ZoomableComponent::ZoomableComponent;

    virtual object* getObject() = 0;
    virtual symbol* getType() = 0; // "box" or "patchline"
    virtual bool canSelect() { return true; }
    virtual void selectionStatusChanged(bool) {}

    bool isSelected() const { return selected; }
    void setSelected(bool isSelected); // for the set that holds it

private:
    bool selected = false;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
