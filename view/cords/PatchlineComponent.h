// A patch cord on the canvas. The cord paints itself and says what was hit.
#pragma once

#include "view/canvas/ZoomableComponent.h"
#include "zub/geometry.h"

#include <memory>
#include <vector>

typedef struct _jpatchline _jpatchline;
class MyBubbleMessageComponent;
class PatcherComponent;
class PatchlineBadgeComponent;
class PatchlineComponent;
class PatchlineInfoBadgeComponent;
class PatchlineMessageAnimation;

// An end of a selected cord.
class PatchlineHandleComponent : public ZoomableComponent {
public:
    PatchlineHandleComponent(PatcherComponent& patcherComponent, PatchlineComponent& cord,
                             int pointIndex);

    void update() { updateComponentBounds(); }
    PatchlineComponent* getLineComponent() const { return line; }
    void setLineComponent(PatchlineComponent* cord) { line = cord; }

    using ZoomableComponent::paint;
    void paint(juce::Graphics& g, const juce::AffineTransform& transform) override;
    void getBoundsCanvasRelative(double& x, double& y, double& width, double& height) override;

private:
    PatchlineComponent* line;
    const int point; // 0: the start
};

class PatchlineComponent : public SelectableComponent, public juce::ChangeBroadcaster {
public:
    PatchlineComponent(PatcherComponent& patcherComponent, _jpatchline* shownLine);
    ~PatchlineComponent() override;

    void notify_linechanged(); // points, colour or connection

    void updateBadge(); // of watched and of disabled cords
    void updatePulsation();
    void watchpointGotMessage();
    // The number of channels, while the mouse is over the cord or `force` is set.
    void updateTemporaryBadge(bool force);
    void endMessageAnimation();
    const PatchlineBadgeComponent* getBadge() const { return badge.get(); }
    PatcherComponent& getCanvas() const { return canvas; }

    void setMouseIsOver(bool isOver);
    bool swings() const;
    void hiliteConnectedInletAndOutlet(bool on);

    // Positions in the component, rectangles in its parent. `segment` may be null.
    bool hitTest(int x, int y, int* segment);
    bool hitTest(int x, int y) override { return hitTest(x, y, nullptr); }
    bool intersects(const juce::Rectangle<int>& area, int* segment);
    // What the mouse touches; a position in the parent.
    static juce::Rectangle<int> getMouseArea(juce::Point<int> position, double zoom);

    // All 0 without two points.
    void getLongestSegmentCanvasRelative(double& x1, double& y1, double& x2, double& y2);
    int getHandleAt(_pt point); // 0: at its start, 1: at its end, -1: none
    void movePatchlineHandleComponentToThisLine(PatchlineHandleComponent* handle);
    void showHandles(bool on);

    using ZoomableComponent::paint;
    void paint(juce::Graphics& g, const juce::AffineTransform& transform) override;
    // The cord alone, where `corner` of the canvas is the target's.
    void paintPicture(juce::Graphics& target, const juce::AffineTransform& transform,
                      juce::Point<double> corner);
    void getBoundsCanvasRelative(double& x, double& y, double& width, double& height) override;
    juce::Rectangle<int> getComponentBounds() override;
    object* getObject() override;
    symbol* getType() override;
    void selectionStatusChanged(bool selected) override;
    void resized() override;
    void visibilityChanged() override;
    void moved() override { resized(); }

private:
    void showAtBadge(const char* text);
    void paintCord(juce::Graphics& target, const juce::AffineTransform& transform, bool selected,
                   bool hot);
    std::vector<double> getPoints() const; // x and y in turn

    PatcherComponent& canvas;
    _jpatchline* const line;
    bool mouseIsOver = false;
    std::vector<std::unique_ptr<PatchlineHandleComponent>> handles;
    std::unique_ptr<PatchlineBadgeComponent> badge;
    std::unique_ptr<PatchlineInfoBadgeComponent> temporaryBadge;
    std::unique_ptr<PatchlineMessageAnimation> animation; // of a message that waits here
    SafePointer<MyBubbleMessageComponent> watchpointDisplay;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
