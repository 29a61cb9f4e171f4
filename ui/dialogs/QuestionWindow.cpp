#include "ui/dialogs/QuestionWindow.h"

#include "ui/ZubLookAndFeel.h"

#include <algorithm>
#include <cmath>
#include <vector>

constexpr int width = 420, margin = 24;

QuestionWindow::QuestionWindow(const juce::String& question, const juce::String& explanationText,
                               juce::Component* windowBelow)
    : AlertWindow(question, explanationText, juce::MessageBoxIconType::NoIcon, windowBelow),
      explanation(explanationText), below(windowBelow) {
}

juce::TextLayout QuestionWindow::textInWidth(float widthOfText) const {
    juce::AttributedString string;
    const juce::Colour color = findColour(textColourId);
    string.append(getName(), interface_font(15, "Bold"), color);
    if (explanation.isNotEmpty())
        string.append("\n" + explanation, interface_font(15), color);
    string.setLineSpacing(0.35f * 15);
    juce::TextLayout layout;
    layout.createLayout(string, widthOfText);
    return layout;
}

void QuestionWindow::layOut() {
    std::vector<juce::Component*> buttons; // in the order in which they were added
    int needed = 2 * margin;
    for (juce::Component* child : getChildren())
        if (dynamic_cast<juce::TextButton*>(child)) {
            buttons.push_back(child);
            needed += child->getWidth() + 8;
        }
    const int text = (int)std::ceil(textInWidth(width - 2 * margin).getHeight());
    const int buttonHeight = getLookAndFeel().getAlertWindowButtonHeight();
    centreAroundComponent(below, std::max(width, needed), 3 * margin + text + buttonHeight);
    int right = getWidth() - margin, order = 0;
    for (juce::Component* button : buttons) {
        button->setExplicitFocusOrder(++order); // Return presses the one with the focus
        button->setTopLeftPosition(right - button->getWidth(), getHeight() - margin - buttonHeight);
        right = button->getX() - 8;
    }
}

void QuestionWindow::lookAndFeelChanged() {
    AlertWindow::lookAndFeelChanged();
    layOut();
}

void QuestionWindow::paint(juce::Graphics& g) {
    g.fillAll(findColour(backgroundColourId));
    g.setColour(findColour(outlineColourId));
    g.drawRect(getLocalBounds(), 1);
    const auto area = getLocalBounds().toFloat().reduced(margin);
    textInWidth(area.getWidth()).draw(g, area);
}
