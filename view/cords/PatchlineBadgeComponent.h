// Small signs on patch cords: the number of a watchpoint, or that the cord is disabled; for a
// moment the number of its channels; and a dot that runs along a cord at which the debugger has
// stopped. They lie on the canvas's layer of tools and go with their cord.
#pragma once

#include "view/canvas/ZoomableComponent.h"

class PatcherComponent;
class PatchlineComponent;
typedef struct _jpatchline _jpatchline;

class PatchlineBadgeComponent : public ZoomableComponent, private juce::ChangeListener {
public:
    explicit PatchlineBadgeComponent(PatchlineComponent& cord);
    ~PatchlineBadgeComponent() override;

    // From the start of the cord to where the badge lies, along its path.
    float getDistance() const { return distance; }
    PatchlineComponent& getCord() const { return cord; }
    bool isHitBy(juce::Point<int> place) const; // in the parent
    // What the watchpoint does, in the clue window, while the mouse is on the cord.
    void tellClue(bool mouseIsOver) const;

    using ZoomableComponent::paint;
    void paint(juce::Graphics& g, const juce::AffineTransform& transform) override;
    void getBoundsCanvasRelative(double& x, double& y, double& width, double& height) override;

protected:
    static constexpr float diameter = 16;
    void drawLabel(juce::Graphics& g, const juce::String& number) const;

    PatchlineComponent& cord;
    _jpatchline* const line;

private:
    void changeListenerCallback(juce::ChangeBroadcaster*) override { updateComponentBounds(); }

    juce::DropShadowEffect shadow;
    float distance = 0;
};

class PatchlineInfoBadgeComponent : public PatchlineBadgeComponent {
public:
    using PatchlineBadgeComponent::PatchlineBadgeComponent;
    using ZoomableComponent::paint;
    void paint(juce::Graphics& g, const juce::AffineTransform& transform) override;
};

class PatchlineMessageAnimation : public ZoomableComponent,
                                  private juce::ChangeListener,
                                  private juce::Timer {
public:
    explicit PatchlineMessageAnimation(PatchlineComponent& cord);
    ~PatchlineMessageAnimation() override;

    void triggerBreakpointAnimation(); // to the badge, again and again
    void triggerContinueAnimation();   // from there to the end, and it is over

    using ZoomableComponent::paint;
    void paint(juce::Graphics& g, const juce::AffineTransform& transform) override;
    void getBoundsCanvasRelative(double& x, double& y, double& width, double& height) override;

private:
    void begin(float from, float to, bool isBreakpoint);
    void updatePath();
    float getBadgeDistance() const;
    void changeListenerCallback(juce::ChangeBroadcaster*) override;
    void timerCallback() override;

    PatchlineComponent& cord;
    juce::Path path;
    float start = 0, end = 0, current = 0; // along the path
    juce::uint32 startTime = 0;
    bool breakpoint = false;
    bool holding = false; // at the badge
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
