// The menu bar of a window. What has no room in a narrow window stands in a menu at the right end.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class WindowMenuBar : public juce::MenuBarComponent {
public:
    WindowMenuBar();
    ~WindowMenuBar() override;

    void resized() override;

private:
    class Model;
    std::unique_ptr<Model> model;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(WindowMenuBar)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
