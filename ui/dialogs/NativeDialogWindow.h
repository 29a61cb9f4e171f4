// A dialog in a window of the desktop. Its close button ends it with 0.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class NativeDialogWindow : public juce::DialogWindow {
public:
    // Shows the content, which stays the caller's, around another component or in the middle of the
    // screen, and waits for the result.
    static int showModalDialog(const juce::String& title, juce::Component* content,
                               juce::Component* around, juce::Colour background, bool escapeCloses,
                               bool resizable, bool cornerResizer);

    void closeButtonPressed() override { setVisible(false); }

private:
    using DialogWindow::DialogWindow;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
