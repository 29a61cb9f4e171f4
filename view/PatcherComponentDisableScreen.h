// Lies over a component in a colour and takes its clicks, while a patcher is disabled or a device
// frozen. Its maker adds it to the component.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class PatcherComponentDisableScreen : public juce::Component, private juce::ComponentListener {
public:
    PatcherComponentDisableScreen(juce::Component& watchedComponent, juce::Colour overlay);
    ~PatcherComponentDisableScreen() override;

    void setColour(juce::Colour overlay);
    void paint(juce::Graphics& g) override { g.fillAll(colour); }

private:
    void componentMovedOrResized(juce::Component& c, bool wasMoved, bool wasResized) override;

    juce::Component& watched;
    juce::Colour colour;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PatcherComponentDisableScreen)
};
