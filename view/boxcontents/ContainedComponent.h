// What a box shows in itself instead of painting it: a list, an editor, the canvas of another
// patcher. It is clipped to the box, takes the mouse only where the box would be played, and is
// deleted with the box unless its maker did that before.
#pragma once

#include "zub/geometry.h"

#include <juce_gui_basics/juce_gui_basics.h>

typedef struct _jbox _jbox;
class PatcherComponent;

// Tells the canvas that the mouse is over a box, when it is over a component of that box.
class BoxComponentMouseListener : public juce::MouseListener {
public:
    BoxComponentMouseListener(PatcherComponent& patcherComponent, _jbox* shownBox)
        : canvas(patcherComponent), box(shownBox) {}

    void mouseEnter(const juce::MouseEvent& event) override;
    void mouseMove(const juce::MouseEvent& event) override;
    void mouseExit(const juce::MouseEvent& event) override;
    void mouseDown(const juce::MouseEvent& event) override;

private:
    PatcherComponent& canvas;
    _jbox* const box;
};

class ContainedComponent : public juce::Component {
public:
    // Scaled: with the zoom of the canvas, in whose units the component then lays itself out.
    ContainedComponent(PatcherComponent& patcherComponent, _jbox* shownBox, juce::Component* c,
                       bool isScaled);
    ~ContainedComponent() override;

    juce::Component* getShown() const { return shown; } // null when its maker deleted it
    juce::Component* release();                         // the caller owns it from now on

    void resized() override;
    bool hitTest(int x, int y) override;
    void paintPicture(juce::Graphics& target, float scale); // of a canvas unit

private:
    bool wantsMouseWhileEdited(juce::Point<int> position, _pt onCanvas) const;

    PatcherComponent& canvas;
    _jbox* const box;
    const bool scaled;
    juce::Component::SafePointer<juce::Component> shown;
    BoxComponentMouseListener listener;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ContainedComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
