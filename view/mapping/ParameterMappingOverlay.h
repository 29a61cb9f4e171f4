// Lies over the visible part of a canvas while controllers or keys are mapped. It tints what can be
// mapped; a click chooses the box that gets the next source, and a click with the right button
// removes a mapping.
//
// The canvas owns it, and tells it when a box goes.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

typedef struct _jbox _jbox;
typedef struct symbol symbol;
class PatcherComponent;

class ParameterMappingOverlay : public juce::Component {
public:
    ParameterMappingOverlay(PatcherComponent& patcherComponent, symbol* sourceType,
                            juce::Colour sourceColour);

    _jbox* getFocusBox() const { return focus; } // or null
    void setFocusBox(_jbox* box);                // null also for boxes of other patchers
    void forget(const _jbox* box);
    void placeOverVisibleArea();

    void paint(juce::Graphics& g) override;
    bool hitTest(int x, int y) override;
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseWheelMove(const juce::MouseEvent& event,
                        const juce::MouseWheelDetails& wheel) override;

private:
    juce::Rectangle<int> boundsOf(_jbox* box) const; // empty when it isn't seen
    bool canBeMapped(_jbox* box) const;
    // The topmost one that is wanted, or null.
    template <class Test> _jbox* boxAt(juce::Point<int> place, Test isWanted) const;
    ParameterMappingOverlay* innerAt(juce::Point<int> place) const; // or null
    void choose(const juce::MouseEvent& event);
    symbol* getParameterName(_jbox* box) const; // or null
    void offerRemoval(_jbox* box, const juce::MouseEvent& event);

    PatcherComponent& canvas;
    symbol* const type;
    const juce::Colour colour;
    _jbox* focus = nullptr;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ParameterMappingOverlay)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
