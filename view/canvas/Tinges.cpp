/*
 * Draws attention to boxes with a ring that stays or fades. Each call of add() makes a group with
 * its own name; fade() gives that group a duration, and a shared timer lowers the strength until
 * the group is dropped.
 */
#include "view/canvas/Tinges.h"

#include "view/boxes/BoxComponent.h"

#include <algorithm>
#include <map>

static constexpr int usual_duration = 500;

long Tinges::add(const std::vector<BoxComponent*>& boxes, bool stay) {
    Tinge& tinge = all.emplace_back(Tinge{++last, {boxes.begin(), boxes.end()}});
    for (BoxComponent* box : boxes)
        box->setTinge(1);
    if (!stay)
        fade(tinge.name, -1);
    return last;
}

void Tinges::fade(long name, int milliseconds) {
    for (Tinge& tinge : all)
        if (tinge.name == name) {
            // At least 1, because a duration of 0 means that the group stays.
            tinge.duration = std::max(1, milliseconds < 0 ? usual_duration : milliseconds);
            tinge.start = juce::Time::getMillisecondCounter();
            startTimerHz(60);
        }
}

void Tinges::timerCallback() {
    const juce::uint32 now = juce::Time::getMillisecondCounter();
    std::map<BoxComponent*, float> rings; // the strongest of each box
    for (const Tinge& tinge : all) {
        // Cubed below, so the ring fades fast at first: halfway it has 0.125 of its strength.
        const float left =
            tinge.duration ? 1 - std::min(1.0f, float(now - tinge.start) / (float)tinge.duration)
                           : 1;
        for (const auto& box : tinge.boxes)
            if (box)
                rings[box] = std::max(rings[box], left * left * left);
    }
    for (const auto& [box, strength] : rings)
        box->setTinge(strength);
    // Only after the strengths were set: the last pass gives a finished group 0, which clears its
    // rings.
    std::erase_if(all, [now](const Tinge& tinge) {
        return tinge.duration && now - tinge.start >= (juce::uint32)tinge.duration;
    });
    if (std::none_of(all.begin(), all.end(), [](const Tinge& tinge) { return tinge.duration; }))
        stopTimer();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
