// The keyboard in a window that shows a plug-in's own editor. The server gives each key to the
// plug-in as long as the mouse is over it, and nobody hears whether the plug-in had a use for it.
// So the program has its shortcuts there, but for those of texts, and its boxes hear what is typed
// until the plug-in takes the keyboard, as most do when they are clicked. From then on both get the
// space bar, and the plug-in has the rest: somebody may be writing in it.
#pragma once

#include "view/canvas/modifiers.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <utility>
#include <vector>

class PluginKeys : public juce::KeyListener {
public:
    // The window is on the desktop, not yet visible, and lives as long as this. While windows
    // appear behind others, it takes no keyboard.
    PluginKeys(juce::TopLevelWindow& window, juce::Component& editor);
    ~PluginKeys() override;

    void windowActivated();
    void releaseAll(); // the keyboard goes elsewhere
    bool keyPressed(const juce::KeyPress& press, juce::Component* origin) override;
    bool keyStateChanged(bool isDown, juce::Component* origin) override;

private:
    juce::TopLevelWindow& window;
    juce::Component::SafePointer<juce::Component> editor;
    std::vector<std::pair<int, typedkey>> held; // with the framework's codes

    JUCE_DECLARE_NON_COPYABLE(PluginKeys)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
