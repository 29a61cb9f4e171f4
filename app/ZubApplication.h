// The application object, which JUCE creates when the program starts.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>

class ZubApplication : public juce::JUCEApplication {
public:
    const juce::String getApplicationName() override { return "Zub"; }
    const juce::String getApplicationVersion() override { return "0.1"; }
    void initialise(const juce::String& commandLine) override;
    void shutdown() override;

private:
    std::unique_ptr<juce::DocumentWindow> window;
};
