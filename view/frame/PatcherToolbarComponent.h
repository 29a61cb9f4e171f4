// A toolbar at one side of a window. When it is too short, its controls shrink, and then the last
// items fold into a menu.
#pragma once

#include "view/frame/PatcherToolbarItemComponent.h"

#include <vector>

class PatcherFrameComponent;

class PatcherToolbarComponent : public juce::Component {
public:
    enum Side { bottom, top, left, right }; // the number is also the place of its captions
    static constexpr int thickness = 32;

    PatcherToolbarComponent(PatcherFrameComponent& frameComponent, Side whichSide,
                            jtoolbar* definition);
    ~PatcherToolbarComponent() override;

    PatcherFrameComponent& getFrame() const { return frame; }
    Side getSide() const { return side; }
    bool isVertical() const { return side == left || side == right; }
    bool isWindowActive() const;

    void updateStatus();
    // Null when it isn't there.
    PatcherToolbarItemComponent* getItemForCommand(symbol* command) const;
    PatcherToolbarItemComponent* getItemWithMessage(symbol* message) const; // a control that has it

    void takeOver(const PatcherToolbarComponent& former); // what was typed into its search field
    void unfold(const PatcherToolbarItemComponent& item); // in place of others

    void setMargins(int before, int behind); // where other toolbars end
    void showCaption(PatcherToolbarItemComponent& item);
    void hideCaption();

    void resized() override;
    void paint(juce::Graphics& g) override;
    void mouseDown(const juce::MouseEvent& event) override; // also on what lies in it

private:
    class FoldButton;
    struct Slot { // an item, a line or a gap that grows
        std::unique_ptr<PatcherToolbarItemComponent> item;
        bool gap = false;
        int length = 0; // 0: folded
        int place = 0;
    };

    bool isShown(symbol* name) const;
    void choosePlaces(int room);
    void fold(int room);
    void showItemMenu(juce::Point<int> place);
    void showFoldedItems();

    PatcherFrameComponent& frame;
    const Side side;
    jtoolbar* const bar;
    std::vector<Slot> slots;
    std::unique_ptr<juce::Component> foldButton;
    const PatcherToolbarItemComponent* wanted = nullptr; // isn't to be folded
    int marginBefore = 0, marginBehind = 0;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PatcherToolbarComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
