// What a control of a toolbar shows. The item's object makes it when it gets "createcomponent"; the
// item deletes it before that object.
#pragma once

#include "ui/toolbars/jtoolbar.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <initializer_list>

class PatcherToolbarItemComponent;

class ToolbarControlComponent : public juce::Component {
public:
    // All three outlive it.
    ToolbarControlComponent(PatcherToolbarItemComponent* hostingItem, void* ownerObject,
                            _jcontrol* definition);

    bool isToolbarActive() const; // the toolbar is in the active window
    void getEnabledColors(juce::Colour& on, juce::Colour& off) const;
    void getDisabledColor(juce::Colour& color) const;
    void getBackgroundColor(juce::Colour& color) const;
    // Whether the click is for the toolbar instead.
    static bool checkEditClick(const juce::MouseEvent& event);
    PatcherToolbarItemComponent& getItem() const { return *item; }
    int getValue() const { return value; }

    void mouseEnter(const juce::MouseEvent& event) override; // the item's, too
    void mouseExit(const juce::MouseEvent& event) override;
    void enablementChanged() override { repaint(); }

    virtual void setValue(int newValue); // 0 to 127

protected:
    PatcherToolbarItemComponent* const item;
    void* const owner;
    _jcontrol* const control;

private:
    int value = 0;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ToolbarControlComponent)
};

// Whether x is told that the sender has changed this attribute.
bool toolbarcontrol_ischange(symbol* message, void* data, symbol* attribute);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
