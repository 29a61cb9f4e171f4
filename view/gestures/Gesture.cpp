// What all gestures do: they tell the kernel that the user is at work.
#include "view/gestures/Gesture.h"

#include "zub/eventcontext.h"

static const Gesture* s_opener; // of the user gesture: there is one for all canvases

Gesture::Gesture(PatcherComponent& patcherComponent) : canvas(&patcherComponent) {
    if (usergesture_isopen(USERGESTURE_MOUSE))
        return;
    s_opener = this;
    usergesture_begin(USERGESTURE_MOUSE);
}

Gesture::~Gesture() {
    if (s_opener != this)
        return;
    s_opener = nullptr;
    usergesture_end();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
