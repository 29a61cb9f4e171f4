// Selects what a rectangle touches that is drawn with the mouse: boxes, or cords while it touches
// none.
#pragma once

#include "view/gestures/Drag.h"

#include <memory>

class Marquee : public Drag {
public:
    Marquee(PatcherComponent& patcherComponent, const juce::MouseEvent& press);
    ~Marquee() override;

    void cancel() override;
    void forget(const void* boxOrCord) override;

private:
    class Frame;
    void begin(const juce::MouseEvent& event) override;
    void moveTo(juce::Point<double> place, const juce::MouseEvent& event) override;
    void drop(const juce::MouseEvent& event) override;
    void select(std::vector<SelectableComponent*> boxes, std::vector<SelectableComponent*> cords);
    void close();

    std::vector<SelectableComponent*> boxesBefore, cordsBefore; // what was selected
    std::unique_ptr<Frame> frame;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
