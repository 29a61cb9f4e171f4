// What may stand at the left of a row in a list of results: the row's controller supplies it.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class PreviewComponent : public juce::Component {
public:
    // It stands for another row from now on, whose file name is its component's identifier.
    virtual void initializePreview() {}
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
