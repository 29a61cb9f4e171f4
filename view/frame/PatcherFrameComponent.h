// What surrounds the canvas in a window: toolbars, sidebar, tabs. A view answers with it to
// "getframecomponent" and "getcomponent"; one without a frame answers null and its canvas.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class PatcherFrameComponent : public juce::Component {
public:
    // Exact inverses of each other: windows are sized with them, and would creep otherwise.
    virtual juce::Rectangle<int>
    getBoundsForPatcherComponentBounds(juce::Rectangle<int> canvasBounds) const = 0;
    virtual juce::Rectangle<int>
    getPatcherComponentBoundsForPatcherFrameComponentBounds(juce::Rectangle<int> bounds) const = 0;
};
