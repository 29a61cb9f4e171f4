// What a device shows in the window of the host that it runs in: the view of its patcher, over the
// place that the host keeps for it, or inside a window that the host gives.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

struct rondowind;

class RondoDeviceComponent : public juce::Component {
public:
    explicit RondoDeviceComponent(rondowind* x);

    virtual void makeVisible(void* native) = 0; // the host's window
    virtual void makeInvisible() = 0;
    virtual void updateDeviceRects() = 0;
    virtual void UnselectDevice() = 0; // the keyboard goes back to the host

    void paint(juce::Graphics& g) override;
    // What the device doesn't take isn't for the program's menus.
    bool keyPressed(const juce::KeyPress&) override { return true; }
    bool keyStateChanged(bool) override { return true; }
    void focusOfChildComponentChanged(FocusChangeType) override;

protected:
    bool takeContent(); // false when the owner gives none
    void takeScale();
    void tellEventsOfWindow();

    rondowind* const window;
    juce::WeakReference<juce::Component> content; // the owner's
};

// In a window without a frame, which follows the host's.
class RondoDeviceWindowComponent : public RondoDeviceComponent {
public:
    explicit RondoDeviceWindowComponent(rondowind* x);
    ~RondoDeviceWindowComponent() override;

    void makeVisible(void* native) override;
    void makeInvisible() override;
    void updateDeviceRects() override;
    void UnselectDevice() override;
};

class RondoDeviceViewComponent : public RondoDeviceComponent {
public:
    using RondoDeviceComponent::RondoDeviceComponent;

    void makeVisible(void* native) override; // null takes it out of the host's window
    void makeInvisible() override;
    void updateDeviceRects() override;
    void UnselectDevice() override {}
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
