// What lies over the window of a tour: a shade with holes, and in its middle the patcher of the
// stop. It covers all that the window's frame holds but the sidebar.
#pragma once

#include "browser/lessons/tour.h"

#include <juce_gui_basics/juce_gui_basics.h>

class PatcherComponent;
class PatcherFrameComponent;

class TourHolderComponent : public juce::Component,
                            public juce::KeyListener, // of the frame
                            private juce::ComponentListener {
public:
    explicit TourHolderComponent(_patcherview* shownView);
    ~TourHolderComponent() override;

    void setOwnerView(_patcherview* owner); // over whose frame it lies
    void setGuide(_tourguide* ofStop) { guide = ofStop; }
    void animateVisible();
    void animateInvisible();

    void paint(juce::Graphics& g) override;
    void resized() override;
    // A click in a hole is for the toolbar below.
    bool hitTest(int x, int y) override;
    void mouseDown(const juce::MouseEvent& event) override;
    using juce::Component::keyPressed;
    bool keyPressed(const juce::KeyPress& key, juce::Component* from) override;

private:
    void refit();
    juce::Rectangle<int> getSidebar() const; // empty when it is closed
    juce::Rectangle<int> getHole(const tourmask& mask) const;
    void componentMovedOrResized(juce::Component&, bool, bool) override { refit(); }
    void componentChildrenChanged(juce::Component&) override;

    _patcherview* const view;
    _tourguide* guide; // or null
    SafePointer<juce::Component> canvas;
    SafePointer<PatcherFrameComponent> frame;
    SafePointer<juce::Component> sidebar;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(TourHolderComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
