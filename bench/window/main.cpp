// The yardstick for our own start: opens a window that shows a file as text, and says so.
#include <juce_gui_basics/juce_gui_basics.h>

#include <cstdio>

namespace {

class Viewer : public juce::JUCEApplication {
public:
    const juce::String getApplicationName() override { return "window"; }
    const juce::String getApplicationVersion() override { return "1"; }
    void initialise(const juce::String& file) override {
        text.setMultiLine(true);
        text.setText(
            juce::File::getCurrentWorkingDirectory().getChildFile(file).loadFileAsString());
        text.setSize(600, 400);
        window = std::make_unique<juce::DocumentWindow>(file, juce::Colours::white,
                                                        juce::DocumentWindow::allButtons);
        window->setContentNonOwned(&text, true);
        window->setVisible(true);
        std::puts("shown");
        std::fflush(stdout);
    }
    void shutdown() override { window.reset(); }

private:
    juce::TextEditor text;
    std::unique_ptr<juce::DocumentWindow> window;
};

} // namespace

START_JUCE_APPLICATION(Viewer)

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
