// Takes what other programs drop on a window where nothing in it wants that, and does nothing with
// it. Without a taker the framework doesn't notice that a drag is over, and ignores the next one
// that begins in the same place.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class UnwantedDrops : public juce::FileDragAndDropTarget, public juce::TextDragAndDropTarget {
public:
    bool isInterestedInFileDrag(const juce::StringArray&) override { return true; }
    bool isInterestedInTextDrag(const juce::String&) override { return true; }
    void filesDropped(const juce::StringArray&, int, int) override {}
    void textDropped(const juce::String&, int, int) override {}
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
