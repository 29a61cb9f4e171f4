#include "app/ZubApplication.h"

class MainWindow : public juce::DocumentWindow {
public:
    MainWindow() : DocumentWindow("Zub", juce::Colours::white, allButtons) {
        setUsingNativeTitleBar(true);
        setResizable(true, false);
        centreWithSize(800, 600);
        setVisible(true);
    }

    void closeButtonPressed() override { juce::JUCEApplication::quit(); }
};

void ZubApplication::initialise(const juce::String& commandLine) {
    window = std::make_unique<MainWindow>();
}

void ZubApplication::shutdown() {
    window.reset();
}
