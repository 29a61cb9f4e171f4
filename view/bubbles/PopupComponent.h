// The bubble in which an object says something: it points at the object's box.
#pragma once

#include "ui/bubbles/MyBubbleMessageComponent.h"

class BoxComponent;

class PopupComponent : public MyBubbleMessageComponent {
public:
    explicit PopupComponent(BoxComponent& boxComponent);

    void show(const juce::String& text);

private:
    BoxComponent& box; // the bubble goes before it
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
