/*
 * Measures, places and paints a dialog on top of what AlertWindow offers. layOut adds up the text,
 * the contents and the buttons, sets the minimum size and centres the window; resized then places
 * the children, and paint draws the text through the same textInWidth that measured it. The
 * contents are held as plain pointers, so their owner must keep them alive as long as the window
 * uses them. A timer started by layOut gives the keyboard to the first content.
 */
#include "ui/dialogs/QuestionWindow.h"

#include "system/qelem.h"
#include "ui/frameclue.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/lookandfeel/floating.h"

#include <algorithm>
#include <cmath>

// The initial contentWidth in the header, 420 - 2 * 24 = 372, has this margin written out, so both
// must change together.
constexpr int margin = 24, between = 12;

// Such as the clue window, which would cover the dialog.
static bool something_floats() {
    const juce::Desktop& desktop = juce::Desktop::getInstance();
    for (int i = 0; i < desktop.getNumComponents(); ++i)
        if (const juce::ComponentPeer* const peer = desktop.getComponent(i)->getPeer();
            peer && peer->getStyleFlags() & juce::ComponentPeer::windowIsFloating)
            return true;
    return false;
}

QuestionWindow::QuestionWindow(const juce::String& question, const juce::String& explanationText,
                               juce::Component* windowBelow)
    : AlertWindow(question, explanationText, juce::MessageBoxIconType::NoIcon, windowBelow),
      explanation(explanationText), below(windowBelow) {
    // With room for a shadow, the border around the panel is not painted solid, so the window
    // can't claim to be opaque.
    setOpaque(!get_roomforshadow());
    if (something_floats())
        setAlwaysOnTop(true);
    sched_triggerqueues();
}

void QuestionWindow::addContent(juce::Component& content) {
    contents.push_back(&content);
    addAndMakeVisible(content);
}

// Lines break between words only: of a word that is wider than one, the middle goes.
static juce::String fit_words(const juce::String& text, const juce::Font& font, float width) {
    juce::String fitting;
    for (int start = 0, end = 0; start < text.length(); start = end) {
        // The search starts one further because start stands on the separator that ended the last
        // word. Each later word thus carries its separator in front: "a b" is taken as "a" and "
        // b".
        end = text.indexOfAnyOf(" \n", start + 1);
        if (end < 0)
            end = text.length();
        juce::String word = text.substring(start, end);
        // (no letter is narrower than a pixel: long words needn't be tried whole)
        for (int kept = std::min(end - start, (int)width) / 2;
             font.getStringWidthFloat(word) > width && kept > 0;) {
            // This counts the characters left at each end. For 1000 characters in a width of 372
            // it starts at 186, so the first try keeps 185 on either side of the ellipsis. At 0
            // the ellipsis stands alone and the loop ends.
            --kept;
            word = text.substring(start, start + kept) + juce::String::charToString(0x2026) +
                   text.substring(end - kept, end);
        }
        fitting += word;
    }
    return fitting;
}

juce::TextLayout QuestionWindow::textInWidth(float widthOfText) const {
    juce::AttributedString string;
    const juce::Colour color = findColour(textColourId);
    const juce::Font bold = interface_font(15, "Bold"), plain = interface_font(15);
    string.append(fit_words(getName(), bold, widthOfText), bold, color);
    if (explanation.isNotEmpty())
        string.append("\n" + fit_words(explanation, plain, widthOfText), plain, color);
    string.setLineSpacing(0.35f * 15);
    juce::TextLayout layout;
    layout.createLayout(string, widthOfText);
    return layout;
}

juce::Rectangle<int> QuestionWindow::getPanel() const {
    return getLocalBounds().reduced(get_roomforshadow());
}

int QuestionWindow::getTextHeight() const {
    // Measured at contentWidth even when the window has become wider, so the contents don't move
    // up or down while the user drags the corner.
    return (int)std::ceil(textInWidth((float)contentWidth).getHeight());
}

namespace {
class QuietCorner : public juce::ResizableCornerComponent {
public:
    using ResizableCornerComponent::ResizableCornerComponent;
    void paint(juce::Graphics&) override {} // the mouse shows it
};
} // namespace

void QuestionWindow::setGrowing() {
    // The corner keeps a pointer to the limits, so the minimum that layOut sets later holds for it
    // too.
    corner = std::make_unique<QuietCorner>(this, &limits);
    addAndMakeVisible(*corner);
}

// The buttons come in the order in which they were added.
static std::vector<juce::TextButton*> buttons_of(const juce::Component& window) {
    // Only direct children are looked at. A TextButton added as a content would be taken for one
    // of the dialog's buttons.
    std::vector<juce::TextButton*> buttons;
    for (juce::Component* const child : window.getChildren())
        if (auto* const button = dynamic_cast<juce::TextButton*>(child))
            buttons.push_back(button);
    return buttons;
}

static void set_clue(juce::TextButton& button) {
    // Return is asked first, so a single button that has both keys gets the clue of the default.
    if (button.isRegisteredForShortcut(juce::KeyPress(juce::KeyPress::returnKey)))
        set_frameclue(button, "dialog_default");
    else if (button.isRegisteredForShortcut(juce::KeyPress(juce::KeyPress::escapeKey)))
        set_frameclue(button, "dialog_cancel");
}

void QuestionWindow::layOut() {
    int needed = 0;
    for (juce::TextButton* const button : buttons_of(*this)) {
        set_clue(*button);
        button->setHasFocusOutline(true); // the Tab key leads there
        needed += button->getWidth() + 8;
    }
    // The three margins lie above the text, above the buttons and below them. With a text of 20,
    // buttons of 28 and one content of 140, this gives 72 + 20 + 28 and then 12 + 140, which is
    // 272.
    int height = 3 * margin + getTextHeight() + getLookAndFeel().getAlertWindowButtonHeight();
    for (const juce::Component* const content : contents)
        height += between + content->getHeight();
    const int around = 2 * get_roomforshadow();
    const int width = std::max(contentWidth, needed) + 2 * margin;
    limits.setMinimumSize(width + around, height + around);
    centreAroundComponent(below, width + around, height + around);
    // Setting the bounds calls this only when the size changes, but new contents or buttons need
    // their places even in a window of the same size.
    resized();
    if (!contents.empty())
        startTimer(30);
}

// The desktop gives the window the keys some time after it is shown. Then they are for the first
// content, so that one can type at once.
void QuestionWindow::timerCallback() {
    // Focus on any child ends the timer, so a user who has already gone to a button isn't pulled
    // back.
    juce::Component* const focused = getCurrentlyFocusedComponent();
    if (focused && isParentOf(focused))
        stopTimer();
    else if (isShowing() && !isCurrentlyBlockedByAnotherModalComponent())
        contents.front()->grabKeyboardFocus();
}

int QuestionWindow::runModalLoop() {
    constexpr int most = 10;
    if (juce::MessageManager::getInstance()->hasStopMessageBeenSent() ||
        juce::ModalComponentManager::getInstance()->getNumModalComponents() >= most)
        return 0;
    return juce::AlertWindow::runModalLoop();
}

void QuestionWindow::resized() {
    juce::Rectangle<int> panel = getPanel();
    const juce::Rectangle<int> inside = panel.reduced(margin);
    const int buttonHeight = getLookAndFeel().getAlertWindowButtonHeight();
    int top = inside.getY() + getTextHeight(), order = 0;
    for (juce::Component* const content : contents) {
        // What is left for the last content when those before it have their places. At the minimum
        // size this is just its own height.
        const int rest = inside.getBottom() - buttonHeight - margin - top - between;
        const bool grows = corner && content == contents.back();
        content->setExplicitFocusOrder(++order);
        content->setBounds(
            inside.withY(top + between).withHeight(grows ? rest : content->getHeight()));
        top = content->getBottom();
    }
    int right = inside.getRight();
    for (juce::Component* const button : buttons_of(*this)) {
        button->setExplicitFocusOrder(++order); // Return presses the one with the focus
        button->setTopLeftPosition(right - button->getWidth(), inside.getBottom() - buttonHeight);
        right = button->getX() - 8;
    }
    if (corner)
        corner->setBounds(panel.removeFromRight(16).removeFromBottom(16));
}

void QuestionWindow::lookAndFeelChanged() {
    // The base class arranges the children in its own way here, so layOut has to come after it.
    AlertWindow::lookAndFeelChanged();
    layOut();
}

// Return presses the button with the focus by itself.
bool QuestionWindow::keyPressed(const juce::KeyPress& key) {
    auto* const button = dynamic_cast<juce::Button*>(getCurrentlyFocusedComponent());
    if (key != juce::KeyPress::spaceKey || !button || !isParentOf(button))
        return AlertWindow::keyPressed(key);
    button->triggerClick();
    return true;
}

void QuestionWindow::paint(juce::Graphics& g) {
    paint_floating(g, getPanel(), findColour(backgroundColourId));
    const auto area = getPanel().toFloat().reduced(margin);
    textInWidth(area.getWidth()).draw(g, area);
}

bool QuestionWindow::hitTest(int x, int y) {
    return getPanel().contains(x, y);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
