/*
 * Scrolls the canvas, at once or in a glide driven by a timer, and tells the view and the canvas
 * when another part becomes visible. A nonzero end time marks a glide: until it ends, the position
 * getters answer with the goal, and setting a position without a duration moves only that goal.
 * This lets constrainVisibleArea correct a glide that has just begun without breaking it off.
 */
#include "view/canvas/PatcherViewport.h"

#include "kernel/object/symbol_literal.h"
#include "view/canvas/PatcherComponent.h"
#include "zub/preferences.h"
#include "zub/typedmess.h"

constexpr int tick = 33; // milliseconds

PatcherViewport::PatcherViewport(PatcherComponent& patcherComponent) : canvas(patcherComponent) {
    setWantsKeyboardFocus(false);
}

PatcherViewport::~PatcherViewport() {
    setViewedComponent(nullptr, false);
}

void PatcherViewport::setViewPosition(int x, int y) {
    if (endTime)
        target = {x, y};
    else
        juce::Viewport::setViewPosition(x, y);
}

// A new scroll replaces one that is under way. The old end time must be cleared even for a jump,
// or the getters would go on answering with the old goal.
void PatcherViewport::setViewPosition(int x, int y, int milliseconds) {
    stopTimer();
    endTime = 0;
    if (milliseconds == 0) {
        juce::Viewport::setViewPosition(x, y);
        return;
    }
    endTime = juce::Time::getMillisecondCounter() + (juce::uint32)milliseconds;
    target = {x, y};
    startTimer(tick);
}

void PatcherViewport::timerCallback() {
    // The cast makes a late tick negative, so it ends the glide instead of counting as a huge time
    // left.
    const int steps = (int)(endTime - juce::Time::getMillisecondCounter()) / tick;
    // The real position, unlike what getViewPositionX gives during a glide.
    const juce::Point<int> now = getViewPosition();
    if (steps >= 1) {
        // Covering one part in `steps` of what is left keeps the speed even: 300 pixels in 5 steps
        // move 60, then 240 in 4 steps move 60 again.
        const int dx = juce::roundToInt((double)(target.x - now.x) / steps);
        const int dy = juce::roundToInt((double)(target.y - now.y) / steps);
        if (dx || dy) {
            juce::Viewport::setViewPosition(now.x + dx, now.y + dy);
            return;
        }
    }
    stopTimer();
    // Cleared before the last move, so that whoever hears of it finds no glide under way.
    endTime = 0;
    juce::Viewport::setViewPosition(target.x, target.y);
}

void PatcherViewport::constrainVisibleArea() {
    const juce::Component* content = getViewedComponent();
    if (!constrain || !content)
        return;
    const auto into = [](int position, int size, int seen) {
        // Content of 1000 in a view of 400 allows 0 to 600; smaller content allows only 0.
        return juce::jlimit(0, juce::jmax(0, size - seen), position);
    };
    const int x = getViewPositionX(), y = getViewPositionY();
    // Two scroll bars may be there only because each covers what the other one scrolls to. Those
    // that stay go on covering it.
    const bool fits = getVerticalScrollBar().autoHides() && content->getWidth() <= getWidth() &&
                      content->getHeight() <= getHeight();
    const int nearx = fits ? 0 : into(x, content->getWidth(), getMaximumVisibleWidth());
    const int neary = fits ? 0 : into(y, content->getHeight(), getMaximumVisibleHeight());
    if (nearx != x || neary != y)
        setViewPosition(nearx, neary);
}

// The strips where a scroll bar could be and is not.
void PatcherViewport::paint(juce::Graphics& g) {
    const int width = getMaximumVisibleWidth(), height = getMaximumVisibleHeight();
    g.setColour(canvas.getCurrentBackgroundColour());
    if (getWidth() > width)
        g.fillRect(width, 0, getWidth() - width, getHeight());
    if (getHeight() > height)
        g.fillRect(0, height, getWidth(), getHeight() - height);
}

// Arrow keys move boxes, unless the user wants them to scroll.
bool PatcherViewport::keyPressed(const juce::KeyPress& key) {
    // A key that is not used here is answered with false, which passes it on to the parent
    // component.
    return preferences_getlong("arrowkeysscrollpatcher") && juce::Viewport::keyPressed(key);
}

void PatcherViewport::visibleAreaChanged(const juce::Rectangle<int>&) {
    // The notification may end with the canvas deleted, so this is asked before the canvas is used
    // again.
    const juce::WeakReference<juce::Component> alive(&canvas);
    if (void* view = canvas.getView())
        object_method(view, "visiblecanvasrectnotify"_sym);
    if (alive)
        canvas.visibleAreaChanged();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
