// The mouse was pressed on the contents of a box, which hears of all it does until its release.
#pragma once

#include "ui/HiddenPointer.h"
#include "view/gestures/Gesture.h"

#include <optional>

class PlayBox : public Gesture {
public:
    PlayBox(PatcherComponent& patcherComponent, _jbox* pressed);

    void press(const juce::MouseEvent& event);
    void drag(const juce::MouseEvent& event) override;
    void finish(const juce::MouseEvent& event) override;
    void cancel() override { box = nullptr; }
    void forget(const void* boxOrCord) override;
    bool isEdit() const override { return false; }

private:
    // The listeners of the patcher hear first.
    void tell(symbol* listeners, symbol* selector, const juce::MouseEvent& event);

    _jbox* box;                           // null once it has gone
    std::optional<HiddenPointer> pointer; // while the box counts how far the mouse moves
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
