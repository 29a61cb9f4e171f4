// The program: everything it does stands in libzub.
#include <juce_gui_basics/juce_gui_basics.h>

class ZubApplication : public juce::JUCEApplication {
public:
    const juce::String getApplicationName() override { return "Zub"; }
    const juce::String getApplicationVersion() override { return "0.1"; }
    void initialise(const juce::String&) override {}
    void shutdown() override {}
};

START_JUCE_APPLICATION(ZubApplication)
