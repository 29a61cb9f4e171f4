/*
 * Answers questions about the order of the application's windows, and zooms or minimizes them,
 * through JUCE. Each call builds a fresh front-to-back list with ordered_windows, so no order is
 * kept between calls. Windows are named by their native handles, which place_of turns into a
 * position in that list.
 */
#include "app/windoworder.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <vector>

// Front to back. Menus and tooltips aren't windows.
static std::vector<juce::ComponentPeer*> ordered_windows() {
    std::vector<juce::ComponentPeer*> windows;
    const juce::Desktop& desktop = juce::Desktop::getInstance();
    // JUCE numbers its desktop components from the back, so counting down puts the front one
    // first.
    for (int i = desktop.getNumComponents(); --i >= 0;) {
        const juce::Component* const component = desktop.getComponent(i);
        juce::ComponentPeer* const peer = component->getPeer();
        if (peer && component->isVisible() && peer->getNativeHandle() &&
            !(peer->getStyleFlags() & juce::ComponentPeer::windowIsTemporary))
            windows.push_back(peer);
    }
    return windows;
}

static auto place_of(const std::vector<juce::ComponentPeer*>& windows, const void* window) {
    return std::find_if(windows.begin(), windows.end(), [=](const juce::ComponentPeer* peer) {
        return peer->getNativeHandle() == window;
    });
}

void* cocoa_utils_topwindow() {
    const auto windows = ordered_windows();
    return windows.empty() ? nullptr : windows.front()->getNativeHandle();
}

void* cocoa_utils_bottomwindow() {
    const auto windows = ordered_windows();
    return windows.empty() ? nullptr : windows.back()->getNativeHandle();
}

void* cocoa_utils_nextwindow(void* window) {
    const auto windows = ordered_windows();
    const auto place = place_of(windows, window);
    // Null both for an unknown window and for the last one: there is no wrap to the front.
    return place == windows.end() || place + 1 == windows.end() ? nullptr
                                                                : place[1]->getNativeHandle();
}

void* cocoa_utils_prevwindow(void* window) {
    const auto windows = ordered_windows();
    const auto place = place_of(windows, window);
    if (place == windows.end())
        return nullptr;
    // Unlike the next one, this wraps: before the front window comes the back one. With A, B, C,
    // the one before A is C.
    return (place == windows.begin() ? windows.back() : place[-1])->getNativeHandle();
}

void cocoa_utils_zoom(void* window) {
    const auto windows = ordered_windows();
    const auto place = place_of(windows, window);
    if (place != windows.end())
        (*place)->setMaximised(!(*place)->isMaximised());
}

void cocoa_utils_miniaturizeall() {
    for (juce::ComponentPeer* const peer : ordered_windows())
        peer->setMinimised(true);
}
