/*
 * Defines three methods of the two components with empty bodies, so none of them opens or frees
 * anything.
 */
#include "view/BoxComponent.h"
#include "view/PatcherComponent.h"

void PatcherComponent::showCircleMenuFor(BoxComponent*) {
}
void PatcherComponent::freeInspectorButtonIfSafe(const juce::MouseEvent&) {
}
void BoxComponent::showInletMenu(int) {
}
