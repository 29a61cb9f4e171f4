/*
 * Shows a round button beside a box, which turns a click into the box's menu and a drag into a
 * drag of the box on the canvas. A timer makes it visible after a moment, and leaving both button
 * and box hides it. The calls into the canvas can end the box or this button, so `box` becomes
 * null when the box goes, and code after such calls checks whether the button is still there.
 */
#include "view/boxes/InspectorButtonComponent.h"

#include "view/boxes/BoxComponent.h"
#include "view/boxes/PostCircularMenu.h"
#include "view/canvas/PatcherComponent.h"
#include "view/typing/MouseHider.h"
#include "zub/jbox.h"

constexpr double side = 18;

InspectorButtonComponent::InspectorButtonComponent(PatcherComponent& patcherComponent,
                                                   BoxComponent& boxComponent)
    : ZoomableComponent(patcherComponent.getZoomController()), canvas(patcherComponent),
      box(&boxComponent) {
    setMouseCursor(juce::MouseCursor::PointingHandCursor);
    box->addComponentListener(this);
    startTimer(400);
}

InspectorButtonComponent::~InspectorButtonComponent() {
    if (box)
        box->removeComponentListener(this);
}

void InspectorButtonComponent::componentBeingDeleted(juce::Component&) {
    box->removeComponentListener(this);
    box = nullptr;
    stopTimer();
    setVisible(false);
}

void InspectorButtonComponent::timerCallback() {
    // The timer goes on meanwhile, so this is tried again every 400 ms.
    if (MouseHider::getInstance().isHidden())
        return; // somebody types
    stopTimer();
    updateComponentBounds();
    setVisible(true);
}

void InspectorButtonComponent::getBoundsCanvasRelative(double& x, double& y, double& width,
                                                       double& height) {
    if (box)
        box->getBoundsCanvasRelative(x, y, width, height);
    // The disc is drawn from 2 to 16 within the button. For a box that begins at 100 the button
    // starts at 84 and the disc ends at 100.
    x += BoxComponent::getMargin() - 16; // its disc ends where the box begins
    y += height / 2 - side / 2;
    width = height = side;
}

void InspectorButtonComponent::paint(juce::Graphics& g, const juce::AffineTransform& transform) {
    g.addTransform(transform);
    PostCircularMenu::paintLogoCircle(g, 2, 14, isMouseOver(), menuIsOpen);
}

void InspectorButtonComponent::mouseExit(const juce::MouseEvent& event) {
    repaint();
    if (!menuIsOpen && !dragging && box &&
        !box->getScreenBounds().contains(event.getScreenPosition()))
        setVisible(false);
}

void InspectorButtonComponent::mouseDrag(const juce::MouseEvent& event) {
    if (!box || (!dragging && !event.source.hasMovedSignificantlySincePressed()))
        return;
    const SafePointer<juce::Component> alive(this);
    if (!dragging) {
        dragging = true;
        // The canvas gets the press at the place where it happened, so the way the mouse has
        // already gone isn't lost.
        canvas.mouseDown(event.withNewPosition(event.mouseDownPosition), box, HIT_BOX, 0);
    }
    if (alive)
        canvas.mouseDrag(event, box);
}

void InspectorButtonComponent::mouseUp(const juce::MouseEvent& event) {
    if (dragging) {
        // Reset before the call, since nothing here may be touched after it.
        dragging = false;
        canvas.mouseUp(event, box);
        return;
    }
    if (!box)
        return;
    const SafePointer<InspectorButtonComponent> alive(this);
    // Keeps the button visible and highlighted while the mouse is off in the menu.
    menuIsOpen = true;
    repaint();
    canvas.showCircleMenuFor(box);
    if (!alive)
        return;
    menuIsOpen = false;
    setVisible(isMouseOver());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
