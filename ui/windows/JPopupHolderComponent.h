// A patcher on a panel that floats over the desktop, without the frame of a window: a popover. It
// may point at a toolbar button, follow the window that it belongs to, and go away by a click
// outside. The holder object owns it; the view owns the canvas that it shows.
#pragma once

#include "ui/windows/WindowFollower.h"
#include "view/canvas/PatcherComponent.h"
#include "zub/geometry.h"

#include <memory>

// What the holder's attributes set.
struct PopupHolderSettings {
    object* ownerview = nullptr;
    symbol* toolbarcmd = nullptr; // the command of the button that opened it
    bool followownerview = false;
    bool ignorekeypresses = false;
    bool positioninsidetoolbar = false; // over the window instead of beside it
    bool drawarrow = false;
    bool candragbackground = false;
    bool clickscreenshouldblockmouse = false;
    bool floats = false; // with the edge, corners and shadow of a menu, instead of its own border
    float borderthickness = 3, bordercornersize = 10;
    juce::Colour bordercolor = juce::Colours::darkgrey;
    int toolbaroffset = 0;
    int animationtime = 0;    // milliseconds
    int animationgrowpos = 0; // from the left edge, the top, the right, the bottom
    int followedges = WindowFollower::leftEdge | WindowFollower::topEdge;
};

class JPopupHolderComponent : public juce::Component,
                              public juce::DragAndDropContainer { // out of what it shows
public:
    explicit JPopupHolderComponent(_patcherview* shownView);
    ~JPopupHolderComponent() override;

    PopupHolderSettings settings;
    void setBorderThickness(float thickness); // the canvas stays where it is
    void setupClickScreenComponent();
    void followedEdgesChanged();
    void floatsChanged(); // the canvas stays where it is

    // Of the canvas, on the screen.
    void setrect(const _rect* rect);
    void getrect(_rect* rect);                             // also while it grows or shrinks
    void setPatcherComponent(PatcherComponent* component); // null: it shows none

    void positionNearToolbarButton();

    void vis(bool isModal); // when modal, a click outside or Escape closes it
    void invis();
    void addWindowFollower();
    void removeWindowFollower() { windowFollower.reset(); }

    juce::BorderSize<int> getBorderSize() const;
    juce::Rectangle<int> getAnimationBounds() const; // from which it grows
    void setupBorderPath(juce::Path& path) const;

    void paint(juce::Graphics& g) override;
    void resized() override;
    bool hitTest(int x, int y) override { return getPanel().contains(x, y); }
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseDrag(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent&) override {}
    void inputAttemptWhenModal() override;
    bool keyPressed(const juce::KeyPress& key) override; // modal ones get those of the window, too
    // Panels that float over all windows stay usable beside it.
    bool canModalEventBeSentToComponent(const juce::Component* target) override;

private:
    enum Side { top, left, bottom, right };

    juce::Rectangle<int> getToolbarButton(long& bar) const;
    Side chooseSide(const juce::Rectangle<int>& button, long bar, int width, int height) const;
    void setPatcherComponentBounds(juce::Rectangle<int> bounds);
    int getRoomAround() const; // for the shadow
    juce::Rectangle<int> getPanel() const { return getLocalBounds().reduced(getRoomAround()); }
    void adjustBoundsToKeepOnScreen();
    juce::Colour getBackgroundColor() const;
    void animateVisible();
    void animateInvisible();
    void endAnimation();
    bool isCollapsed();

    static constexpr int arrowSize = 16;

    _patcherview* const view;
    juce::WeakReference<juce::Component> canvas;  // a PatcherComponent, our child
    juce::WeakReference<juce::Component> content; // what it scrolls: we hear its mouse
    std::unique_ptr<WindowFollower> windowFollower;
    std::unique_ptr<juce::ImageEffectFilter> corners; // of the canvas, when they are round
    std::unique_ptr<juce::Component> clickScreen;     // swallows what is meant for the patcher
    juce::Rectangle<int> wholeBounds;                 // while an animation has others
    bool shrunk = false;                              // an animation has hidden it
    juce::Point<int> dragStart;                       // where the panel lay
    juce::Point<int> arrowTip;                        // from the corner of the panel
    Side arrowSide = top;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(JPopupHolderComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
