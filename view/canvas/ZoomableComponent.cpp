/*
 * Maps canvas units to whole pixels of a reference component and back, and places the components
 * by that mapping. A new zoom or origin is stored first and then walked through the component
 * tree, where each zoomable component works out its bounds anew and jumps or glides to them.
 */
#include "view/canvas/ZoomableComponent.h"

#include <algorithm>
#include <cmath>

double ZoomController::getPossibleZoom(double factor) {
    // fmax drops a NaN in favour of 0.1; std::clamp would let it through.
    return std::fmin(std::fmax(factor, 0.1), 16); // 0.1 for what is no number
}

// Takes the factor unchecked. It must not be 0, since worldToCanvas divides by it.
void ZoomController::ZoomTo(double factor) {
    zoom = factor;
    transform = juce::AffineTransform::scale((float)factor);
    notifyZoom(&reference);
}

void ZoomController::moveOrigin(juce::Point<int> distance) {
    offset += distance;
    notifyZoom(&reference);
}

void ZoomController::notifyZoom(juce::Component* c) {
    // A parent is placed before its children, because their bounds are computed relative to where
    // it lies.
    if (auto* zoomable = dynamic_cast<ZoomableComponent*>(c))
        zoomable->updateComponentBounds();
    for (int i = c->getNumChildComponents(); --i >= 0;)
        notifyZoom(c->getChildComponent(i));
}

juce::Point<int> ZoomController::canvasToWorld(double x, double y) const {
    transform.transformPoint(x, y);
    const auto whole = [](double position) {
        // A hair above, so that halves go one way, also those that the product just missed.
        constexpr double hair = 0.000000015, farthest = 1 << 22;
        // The clamp, at 4194304 either way, keeps the result within an int even after the offset
        // is added. With the hair, 2.5 becomes 3 and 3.5 becomes 4.
        return juce::roundToInt(std::clamp(position + hair, -farthest, farthest));
    };
    return juce::Point<int>(whole(x), whole(y)) + offset;
}

juce::Point<int> ZoomController::canvasToComponentPosition(const juce::Component& c, double x,
                                                           double y) const {
    return c.getLocalPoint(&reference, canvasToWorld(x, y));
}

juce::Point<double> ZoomController::worldToCanvas(juce::Point<float> position) const {
    return {((double)position.x - offset.x) / zoom, ((double)position.y - offset.y) / zoom};
}

juce::Point<double> ZoomController::componentPositionToCanvas(const juce::Component& c,
                                                              juce::Point<float> position) const {
    return worldToCanvas(reference.getLocalPoint(&c, position));
}

void ZoomableComponent::paint(juce::Graphics& g) {
    painted = true;
    paint(g, zoomController.getTransform());
}

void ZoomableComponent::paintOverChildren(juce::Graphics& g) {
    paintOverChildren(g, zoomController.getTransform());
}

juce::Rectangle<int> ZoomableComponent::getComponentBounds() {
    double x = 0, y = 0, width = 0, height = 0;
    getBoundsCanvasRelative(x, y, width, height);
    const juce::Component& parent = getParentComponent() ? *getParentComponent() : *this;
    // Both corners are rounded, not the size, so neighbours that share an edge meet without a gap.
    // At zoom 1.5, a width of 1 covers pixels 2 to 3 from x = 1, but 3 to 5 from x = 2.
    return {zoomController.canvasToComponentPosition(parent, x, y),
            zoomController.canvasToComponentPosition(parent, x + width, y + height)};
}

// Each animation looks through all others: thousands of boxes outside the window don't glide.
static bool is_in_window(const juce::Component& c, juce::Rectangle<int> next) {
    const juce::Component& window = *c.getTopLevelComponent();
    const auto sees = [&](juce::Rectangle<int> bounds) {
        return window.getLocalBounds().intersects(
            window.getLocalArea(c.getParentComponent(), bounds));
    };
    // Either place is enough, so what glides into or out of the window is animated too.
    return c.isShowing() && (sees(c.getBounds()) || sees(next));
}

void ZoomableComponent::updateComponentBounds() {
    auto& animator = juce::Desktop::getInstance().getAnimator();
    const juce::Rectangle<int> next = getComponentBounds();
    if (zoomController.animationTime > 0 && is_in_window(*this, next)) {
        animator.animateComponent(this, next, 1, zoomController.animationTime, false, 3, 0);
        return;
    }
    // An animation still running would pull the component back to its old goal.
    animator.cancelAnimation(this, true);
    setBounds(next);
}

void SelectableComponent::setSelected(bool isSelected) {
    // Set before the hook is called, so that an override already sees the new state.
    selected = isSelected;
    selectionStatusChanged(isSelected);
    repaint();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
