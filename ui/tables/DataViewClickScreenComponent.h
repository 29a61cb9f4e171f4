// Covers a table while a popup is open: a click beside the popup tells its owner.
#pragma once

#include "kernel/object/symbol_literal.h"
#include "zub/typedmess.h"

#include <juce_gui_basics/juce_gui_basics.h>

class DataViewClickScreenComponent : public juce::Component {
public:
    explicit DataViewClickScreenComponent(void* toldOfClicks) : target(toldOfClicks) {}

    void mouseDown(const juce::MouseEvent&) override {
        object_method(target, "clickinscreen"_sym); // deletes this component
    }

private:
    void* const target;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(DataViewClickScreenComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
