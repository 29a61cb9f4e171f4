/*
 * Paints a component into an image and hands an image, made slightly see-through, to the drag
 * container above the source.
 */
#include "ui/colour/draggedpicture.h"

bool can_drag_from(juce::Component& source) {
    auto* const container = juce::DragAndDropContainer::findParentDragContainerFor(&source);
    return container && !container->isDragAndDropActive();
}

void drag_picture(juce::Component& source, const juce::MouseEvent& event, const juce::String& text,
                  juce::Image picture) {
    if (text.isEmpty() || !can_drag_from(source))
        return;
    picture.multiplyAllAlphas(0.9f);
    // The negated mouse position keeps the picture under the hand: a drag at (10, 4) puts its
    // corner at (-10, -4) from the mouse.
    const juce::Point<int> offset = -event.getPosition();
    juce::DragAndDropContainer::findParentDragContainerFor(&source)->startDragging(
        text, &source, juce::ScaledImage(picture), true, &offset);
}

juce::Image picture_of(juce::Component& component, int width, int height) {
    // At least one pixel each way, as an image cannot be empty.
    juce::Image picture(juce::Image::ARGB, std::max(1, width), std::max(1, height), true);
    juce::Graphics g(picture);
    g.fillAll(juce::Colour(83, 88, 95));
    component.paintEntireComponent(g, false);
    return picture;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
