// An item of a toolbar: the button of a command or a menu, or whatever the object of a control
// shows.
#pragma once

#include "ui/toolbars/jtoolbar.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <functional>
#include <memory>

struct _patcherview;
class PatcherToolbarComponent;
class ToolbarControlComponent;

class PatcherToolbarItemComponent : public juce::Component, private juce::Timer {
public:
    static constexpr int buttonSize = 28, iconSize = 20;

    PatcherToolbarItemComponent(PatcherToolbarComponent& toolbarComponent,
                                _jtoolbaritem* shownItem);
    ~PatcherToolbarItemComponent() override;

    _jtoolbaritem* getItem() const { return item; }
    PatcherToolbarComponent& getToolbar() const { return toolbar; }
    bool showsNothing() const; // it names nothing that exists
    bool isControl() const { return control != nullptr; }
    bool opensMenu() const; // with a press; others may do so when they are held

    _patcherview* getActivePatcherview() const; // of the tab in front; null: none
    _patcherview* getFramePatcherview() const;  // whose frame holds the toolbar
    bool isWindowActive() const;
    // The caller's, or null.
    static juce::Drawable* createDrawableForIcon(symbol* filename);
    // A square of the icon's size in the middle; 0 stands for the item's own width or height.
    juce::Rectangle<float> getContentCenterArea(float width, float height) const;

    // Along the toolbar.
    int getLength() const;
    int getMinimumLength() const;

    void updateStatus(); // asks whether it is enabled and on
    bool isOn() const { return on; }
    bool canAct() const { return enabled; }
    bool answers(symbol* message) const; // the object of the control does
    void* getObject() const { return object; }
    juce::String getCaption() const;
    void captionChanged(); // of the control: shows it anew under the mouse

    // Runs the command, or opens the menu.
    void act(bool popup);
    // Commands go to the view of this toolbar meanwhile, wherever the keyboard focus is.
    void actForItsView(const std::function<void()>& action);

    void paint(juce::Graphics& g) override;
    void resized() override;
    void mouseEnter(const juce::MouseEvent& event) override;
    void mouseExit(const juce::MouseEvent& event) override;
    void mouseMove(const juce::MouseEvent& event) override;
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseDrag(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent& event) override;

private:
    void makeControl();
    void timerCallback() override; // the button is held
    void setOver(bool isOver);
    const juce::Drawable* getIcon() const;
    juce::Colour getIconColor() const;

    PatcherToolbarComponent& toolbar;
    _jtoolbaritem* const item;
    void* object = nullptr; // of the control
    std::unique_ptr<juce::Component> control;
    bool enabled = true, on = false;
    bool over = false, down = false;
    bool captionWaits = false; // until the mouse moves
    bool open = false;         // its menu is

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PatcherToolbarItemComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
