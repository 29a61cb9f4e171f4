// The toolbar of a text window: buttons that run commands of the window's owner.
#pragma once

#include "ui/toolbars/jtoolbar.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>
#include <vector>

class JedToolbarComponent : public juce::Component,
                            private juce::MenuBarModel::Listener,
                            private juce::AsyncUpdater {
public:
    static constexpr int thickness = 32;

    // The owner outlives it.
    JedToolbarComponent(object* ownerObject, const jtoolbar* definition);
    ~JedToolbarComponent() override;

    void update() { triggerAsyncUpdate(); } // asks what is enabled, a little later

    void resized() override;
    void paint(juce::Graphics& g) override;

private:
    class CommandButton;
    struct Slot { // a button, a line or a gap that grows
        std::unique_ptr<CommandButton> button;
        bool gap = false;
        int place = 0;
    };

    void showCaption(const CommandButton& button);
    void hideCaption();
    void handleAsyncUpdate() override;
    void menuBarItemsChanged(juce::MenuBarModel*) override { update(); }
    void menuCommandInvoked(juce::MenuBarModel*,
                            const juce::ApplicationCommandTarget::InvocationInfo&) override {}

    object* const owner;
    object* const caption;
    std::vector<Slot> slots;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(JedToolbarComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
