#include "ui/colour/draggedpicture.h"

void drag_picture(juce::Component& source, const juce::MouseEvent& event, const juce::String& text,
                  juce::Image picture) {
    auto* const container = juce::DragAndDropContainer::findParentDragContainerFor(&source);
    if (text.isEmpty() || !container || container->isDragAndDropActive())
        return;
    picture.multiplyAllAlphas(0.9f);
    const juce::Point<int> offset = -event.getPosition();
    container->startDragging(text, &source, juce::ScaledImage(picture), true, &offset);
}

juce::Image picture_of(juce::Component& component, int width, int height) {
    juce::Image picture(juce::Image::ARGB, std::max(1, width), std::max(1, height), true);
    juce::Graphics g(picture);
    g.fillAll(juce::Colour(83, 88, 95));
    component.paintEntireComponent(g, false);
    return picture;
}
