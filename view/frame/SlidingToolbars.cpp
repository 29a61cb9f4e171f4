/*
 * Slides a toolbar in over the edge of the frame where the pointer waits, and takes it away once
 * the pointer has left. One timer serves two phases: while shown is -1 it fires once after 200 ms
 * to confirm the side that mouseMove() noted in awaited; with a toolbar shown it ticks at 50 ms
 * and calls hide() after 400 ms without a reason to stay. One toolbar at most is out, since show()
 * hides the former. The side numbers index toolbars, which holds plain pointers.
 */
#include "view/frame/SlidingToolbars.h"

#include "ui/frameclue.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/PatcherToolbarComponent.h"

#include <algorithm>
#include <utility>

constexpr int edge = 4;                                                      // pixels
constexpr int time_to_come = 200, time_to_go = 400, tick = 50, motion = 200; // milliseconds

SlidingToolbars::SlidingToolbars(PatcherFrameComponent& frameComponent) : frame(frameComponent) {
    frame.addMouseListener(this, true);
}

SlidingToolbars::~SlidingToolbars() {
    frame.removeMouseListener(this);
}

void SlidingToolbars::setToolbar(int side, PatcherToolbarComponent* toolbar) {
    // A toolbar replaced while it is out is not hidden here; shown is reset, and the next tick
    // stops the timer.
    if (side == shown && toolbar != toolbars[(size_t)side])
        shown = -1;
    toolbars[(size_t)side] = toolbar;
    if (!toolbar)
        return;
    toolbar->setVisible(side == shown);
    set_frameclue(*toolbar, "slideout");
}

juce::Rectangle<int> SlidingToolbars::getPlace(int side) const {
    constexpr int thickness = PatcherToolbarComponent::thickness;
    juce::Rectangle<int> area = frame.getLocalBounds();
    return side == PatcherToolbarComponent::bottom ? area.removeFromBottom(thickness)
           : side == PatcherToolbarComponent::top  ? area.removeFromTop(thickness)
           : side == PatcherToolbarComponent::left ? area.removeFromLeft(thickness)
                                                   : area.removeFromRight(thickness);
}

void SlidingToolbars::layOut() {
    if (shown < 0)
        return;
    // false leaves the toolbar where it is, since the target of the running motion fits the old
    // size.
    juce::Desktop::getInstance().getAnimator().cancelAnimation(toolbars[(size_t)shown], false);
    toolbars[(size_t)shown]->setBounds(getPlace(shown));
}

int SlidingToolbars::getSideAt(juce::Point<int> position) const {
    const juce::Rectangle<int> area = frame.getLocalBounds();
    if (!area.contains(position))
        return -1;
    // The entries follow the side numbers. With a height of 600, y = 596 is 3 from the bottom and
    // counts, 595 is 4 and doesn't. In a corner the lower number wins.
    const int distances[] = {area.getBottom() - 1 - position.y, position.y, position.x,
                             area.getRight() - 1 - position.x};
    for (int side = 0; side < 4; ++side)
        if (toolbars[(size_t)side] && distances[side] < edge)
            return side;
    return -1;
}

void SlidingToolbars::show(int side) {
    PatcherToolbarComponent* const toolbar = toolbars[(size_t)side];
    if (!toolbar || side == shown)
        return;
    hide();
    shown = side;
    // keep() has to come after show(), which clears it.
    kept = false;
    // Gives the pointer the full 400 ms to arrive when a command shows the toolbar.
    lastInside = juce::Time::getMillisecondCounter();
    toolbar->updateStatus();
    const juce::Rectangle<int> place = getPlace(side);
    constexpr int away = PatcherToolbarComponent::thickness;
    const juce::Point<int> from = side == PatcherToolbarComponent::bottom ? juce::Point(0, away)
                                  : side == PatcherToolbarComponent::top  ? juce::Point(0, -away)
                                  : side == PatcherToolbarComponent::left ? juce::Point(-away, 0)
                                                                          : juce::Point(away, 0);
    toolbar->setBounds(place + from);
    toolbar->setVisible(true);
    toolbar->toFront(false);
    juce::Desktop::getInstance().getAnimator().animateComponent(toolbar, place, 1, motion, false, 2,
                                                                0);
    startTimer(tick);
}

void SlidingToolbars::hide() {
    if (shown < 0)
        return;
    PatcherToolbarComponent* const toolbar = toolbars[(size_t)std::exchange(shown, -1)];
    juce::Desktop::getInstance().getAnimator().cancelAnimation(toolbar, true);
    toolbar->hideCaption();
    toolbar->setVisible(false);
    stopTimer();
}

void SlidingToolbars::mouseMove(const juce::MouseEvent& event) {
    if (shown >= 0)
        return;
    const int side = getSideAt(event.getEventRelativeTo(&frame).getPosition());
    // Moves along the same edge don't restart the timer.
    if (side == awaited)
        return;
    awaited = side;
    if (side >= 0)
        startTimer(time_to_come);
    else
        stopTimer();
}

void SlidingToolbars::mouseExit(const juce::MouseEvent& event) {
    mouseMove(event);
}

void SlidingToolbars::timerCallback() {
    const juce::Point<int> mouse = frame.getMouseXYRelative();
    const bool pressed = juce::ModifierKeys::currentModifiers.isAnyMouseButtonDown();
    if (shown < 0) {
        stopTimer();
        const int side = std::exchange(awaited, -1);
        // The pointer may have left, or begun a drag, since the timer started.
        if (!pressed && side >= 0 && getSideAt(mouse) == side)
            show(side);
        return;
    }
    const juce::uint32 now = juce::Time::getMillisecondCounter();
    const bool inside = getPlace(shown).contains(mouse);
    if (inside)
        kept = false;
    const PatcherToolbarComponent* const toolbar = toolbars[(size_t)shown];
    const bool typed = toolbar && toolbar->hasKeyboardFocus(true); // into its search field
    // The unsigned difference holds when the counter wraps: from 4294967200 to 204 it is 300, so
    // the toolbar stays.
    if (inside || pressed || kept || typed ||
        juce::Component::getNumCurrentlyModalComponents() > 0)
        lastInside = now;
    else if (now - lastInside >= (juce::uint32)time_to_go)
        hide();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
