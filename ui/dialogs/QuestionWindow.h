// A question, or a warning, with up to a few buttons: the title, what explains it, and the buttons
// on the right, the first of them last. Add the buttons, then call layOut.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class QuestionWindow : public juce::AlertWindow {
public:
    QuestionWindow(const juce::String& question, const juce::String& explanationText,
                   juce::Component* windowBelow);

    void layOut();
    void paint(juce::Graphics& g) override;
    void lookAndFeelChanged() override;

private:
    juce::TextLayout textInWidth(float width) const;

    const juce::String explanation;
    const juce::Component::SafePointer<juce::Component> below; // it may close first
};
