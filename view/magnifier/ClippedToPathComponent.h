// Shows other components cut to a path, and lets the user work with them.
//
// A path can't cut live components. So the content lies in a component of its own, which is on the
// desktop without a window: it is painted into a picture here, and gets the mouse events from here.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class ClippedToPathComponent : public juce::Component {
public:
    ClippedToPathComponent();
    ~ClippedToPathComponent() override;

    void setContentComponent(juce::Component* component); // not owned; null: none
    void setClippingPath(const juce::Path& path);
    bool isComponentContentComponentOrHolderComponent(const juce::Component* component) const {
        return component && (component == content || component == holder.get());
    }

    juce::MouseCursor getMouseCursor() override; // that of the content
    void mouseMove(const juce::MouseEvent& event) override;
    void mouseEnter(const juce::MouseEvent& event) override;
    void mouseExit(const juce::MouseEvent& event) override;
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseDrag(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent& event) override;
    void mouseWheelMove(const juce::MouseEvent& event,
                        const juce::MouseWheelDetails& wheel) override;
    bool hitTest(int x, int y) override;
    void paint(juce::Graphics& g) override;
    void resized() override;

private:
    class PeerHolderComp;
    class ClippedToPathPeer;

    void passOnMouseEventToPeer(const juce::MouseEvent& event, juce::ModifierKeys held);

    juce::Component* content = nullptr;
    juce::Path clippingPath, border;
    juce::Image picture;
    std::unique_ptr<juce::Component> holder;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ClippedToPathComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
