/*
 * Splits what the mouse does after a press into the steps that subclasses fill in: begin once the
 * mouse is far enough away, moveTo with each movement from then on, and drop at the release, or
 * click if it never got that far. Any step may end the canvas, so it is looked at again after
 * each.
 */
#include "view/gestures/Drag.h"

#include "patcher/functions.h"
#include "zub/jpatchercontroller.h"

#include <algorithm>

static long last_step(PatcherComponent& canvas) {
    void* const controller = jpatcher_get_controller(canvas.getPatcher());
    return controller ? jpatchercontroller_topserialnumber(controller) : 0;
}

Drag::Drag(PatcherComponent& patcherComponent, const juce::MouseEvent& press)
    : Gesture(patcherComponent), start(patcherComponent.positionOf(press)),
      seenBefore(patcherComponent.getVisibleCanvasRect()), stepBefore(last_step(patcherComponent)),
      startOnScreen(press.getScreenPosition()), lastOnScreen(startOnScreen) {
}

void Drag::drag(const juce::MouseEvent& received) {
    lastOnScreen = received.getScreenPosition();
    if (!canvas)
        return;
    // What the mouse is over may scroll away from below it before its position is used.
    const juce::MouseEvent event = received.getEventRelativeTo(canvas);
    // Measured in a straight line: 2 across and 3 down is about 3.6 and still a click, 3 and 3 is
    // about 4.2 and a drag.
    constexpr int least = 4; // pixels
    if (!dragging) {
        if (lastOnScreen.getDistanceFrom(startOnScreen) < least)
            return;
        dragging = true;
        canvas->noteGesture();
        begin(event);
    }
    // Scrolling comes first, so that the place given to moveTo is measured in the view as it is
    // afterwards.
    if (canvas && scrolls())
        scrollAtEdge(event);
    if (canvas)
        moveTo(canvas->positionOf(event), event);
}

void Drag::finish(const juce::MouseEvent& event) {
    if (event.getScreenPosition() != lastOnScreen)
        drag(event); // the last movement may come with the release alone
    if (!dragging) {
        click(event);
        return;
    }
    drop(event);
    if (!canvas)
        return;
    const _rect seen = canvas->getVisibleCanvasRect();
    const long step = last_step(*canvas);
    // Noted only if the step on top of the undo history has changed since the press and the view
    // has moved; scrolling alone leaves no note.
    if (step != stepBefore && (seen.x != seenBefore.x || seen.y != seenBefore.y))
        canvas->noteScrolledStep(step, {seenBefore.x, seenBefore.y});
}

// Faster the further it is in.
void Drag::scrollAtEdge(const juce::MouseEvent& event) {
    constexpr int zone = 24, fastest = 24, interval = 16;
    constexpr juce::uint32 delay = 150;
    // JUCE then repeats the drag event every 16 ms while the mouse rests, which keeps the
    // scrolling going.
    event.eventComponent->beginDragAutoRepeat(interval);
    PatcherViewport& viewport = canvas->getViewport();
    const juce::Point<int> place =
        viewport.getLocalPoint(event.eventComponent, event.position).roundToInt();
    // In a width of 400, position 4 gives -5 and position 396 gives 5. The first pixels of the
    // zone still give 0, and the limit of 24 is reached only well outside the view.
    const auto depth = [=](int position, int size) {
        if (position < zone)
            return std::max(-fastest, (position - zone) / 4);
        return position > size - zone ? std::min(fastest, (position - size + zone) / 4) : 0;
    };
    const int dx = depth(place.x, viewport.getMaximumVisibleWidth());
    const int dy = depth(place.y, viewport.getMaximumVisibleHeight());
    const juce::uint32 now = juce::Time::getMillisecondCounter();
    // Scrolling starts 150 ms after the edge was reached. As 0 means "not there", a clock that
    // reads 0 is stored as 1.
    if (!dx && !dy)
        atEdgeSince = 0;
    else if (!atEdgeSince)
        atEdgeSince = std::max(1u, now);
    else if (now - atEdgeSince >= delay)
        canvas->scrollBy(dx, dy);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
