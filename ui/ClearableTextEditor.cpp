/*
 * Draws a rounded field around a child text editor, with a magnifying glass on the left and a
 * button on the right that empties the text, both optional. The editor's own background and
 * outlines are transparent, so that what paint draws shows through. Whether the button is visible
 * is kept in hasText, which follows the editor's change messages and is false while the button is
 * switched off. Room for the glass and the button is set aside in resized, so both are to be
 * switched on before the component gets its size.
 */
#include "ui/ClearableTextEditor.h"

#include "kernel/object/symbol_literal.h"
#include "ui/ZubLookAndFeel.h"

#include <algorithm>
#include <utility>

UnfocusedTextEditor::UnfocusedTextEditor() {
    setWantsKeyboardFocus(false);
}

void UnfocusedTextEditor::mouseDown(const juce::MouseEvent& event) {
    // The wish for focus must come back before the focus is grabbed, as JUCE doesn't give it to a
    // component that doesn't want it. The base class then handles the click as usual.
    if (!hasKeyboardFocus(true)) {
        setWantsKeyboardFocus(true);
        grabKeyboardFocus();
    }
    juce::TextEditor::mouseDown(event);
}

void UnfocusedTextEditor::focusLost(FocusChangeType cause) {
    // From here on the editor is passed over again until the next click.
    setWantsKeyboardFocus(false);
    juce::TextEditor::focusLost(cause);
}

ClearableTextEditor::ClearableTextEditor(bool unfocused)
    : editor(unfocused ? std::make_unique<UnfocusedTextEditor>()
                       : std::make_unique<juce::TextEditor>()),
      background(juce::Colours::white), glass(juce::Colours::transparentBlack),
      emptyTextColour(juce::Colours::black.brighter(0.75f)) {
    editor->setColour(juce::TextEditor::backgroundColourId, juce::Colours::transparentBlack);
    editor->setColour(juce::TextEditor::outlineColourId, juce::Colours::transparentBlack);
    editor->setColour(juce::TextEditor::focusedOutlineColourId, juce::Colours::transparentBlack);
    setHighlightBackgroundColour(interface_color("standardappletexthilite"_sym));
    editor->setPopupMenuEnabled(false);
    setMargins(5, 3);
    editor->setFont(interface_font(14));
    editor->addListener(this);
    addAndMakeVisible(*editor);
}

ClearableTextEditor::~ClearableTextEditor() {
    editor->removeListener(this);
}

void ClearableTextEditor::setMargins(int left, int top) {
    editor->setIndents(left, top);
}

void ClearableTextEditor::setHasClearButton(bool on) {
    hasClearButton = on;
    // Text may have come in while the button was off, when the listener kept this false, so it is
    // worked out anew.
    hasText = on && !editor->isEmpty();
    repaint();
}

void ClearableTextEditor::setHasMagnifyingGlass(bool on) {
    hasMagnifyingGlass = on;
}

// The text is kept because JUCE takes it together with its colour: setEmptyTextColour passes it
// again.
void ClearableTextEditor::setEmptyText(const juce::String& text) {
    emptyText = text;
    editor->setTextToShowWhenEmpty(emptyText, emptyTextColour);
}

void ClearableTextEditor::setTextColour(juce::Colour c) {
    editor->setColour(juce::TextEditor::backgroundColourId, c.withAlpha(0.0f));
    editor->setColour(juce::TextEditor::textColourId, c);
    editor->setColour(juce::TextEditor::highlightedTextColourId, c);
    editor->setColour(juce::CaretComponent::caretColourId, c);
    editor->applyColourToAllText(c, true); // it keeps the colour that it was typed in
}

void ClearableTextEditor::setEmptyTextColour(juce::Colour c) {
    emptyTextColour = c;
    setEmptyText(emptyText);
}

void ClearableTextEditor::setHighlightBackgroundColour(juce::Colour c) {
    // Kept here as well, since paint draws the ring of the focused field in this colour.
    highlight = c;
    editor->setColour(juce::TextEditor::highlightColourId, c);
}

// --- Places

constexpr int side = 18; // of the glass and of the button

void ClearableTextEditor::resized() {
    // With both switched on and a width of 200, the editor gets 164 pixels, from 18 to 182.
    juce::Rectangle<int> area = getLocalBounds();
    if (hasMagnifyingGlass)
        area.removeFromLeft(side);
    if (hasClearButton)
        area.removeFromRight(side);
    editor->setBounds(area);
}

juce::Rectangle<int> ClearableTextEditor::getClearButton() const {
    // In a field of 200 by 24 this is the square from (182, 6) to (194, 18), which leaves 6 pixels
    // to the right edge.
    return {getWidth() - side, getHeight() / 2 - 6, 12, 12};
}

void ClearableTextEditor::paint(juce::Graphics& g) {
    const float width = (float)getWidth(), height = (float)getHeight();
    // The shorter side decides: 200 by 24 gives 9.6, rounded to 10.
    const auto corner = (float)juce::roundToInt(std::min(0.4f * width, 0.4f * height));
    g.setColour(background);
    g.fillRoundedRectangle(2, 2, width - 4, height - 4, corner);
    if (editor->hasKeyboardFocus(false)) {
        g.setColour(highlight);
        // The line is 2.5 thick and lies centred on the edge, so it reaches 1.25 outwards, within
        // the margin of 2.
        g.drawRoundedRectangle(2, 2, width - 4, height - 4, corner, 2.5f);
    }
    const auto top = (float)(getHeight() / 2 - 6);
    if (hasMagnifyingGlass) {
        g.setColour(glass);
        g.drawEllipse(7, top + 1, 8, 8, 2);
        g.drawLine(14, top + 8, 18, top + 12, 2);
    }
    if (!hasClearButton || !hasText)
        return;
    g.setColour(pressed ? glass.darker(0.4f) : glass);
    g.fillEllipse(getClearButton().toFloat());
    const juce::Rectangle<float> cross = getClearButton().reduced(3).toFloat();
    // In the background's colour the cross looks cut out of the disc.
    g.setColour(background);
    g.drawLine({cross.getTopLeft(), cross.getBottomRight()}, 1);
    g.drawLine({cross.getBottomLeft(), cross.getTopRight()}, 1);
}

// --- The button

void ClearableTextEditor::mouseDown(const juce::MouseEvent& event) {
    pressed = hasClearButton && hasText && getClearButton().contains(event.getPosition());
    if (pressed)
        repaint();
}

void ClearableTextEditor::mouseUp(const juce::MouseEvent& event) {
    // A release anywhere ends the press, but only one on the button empties the text.
    if (!std::exchange(pressed, false))
        return;
    repaint();
    if (getClearButton().contains(event.getPosition()))
        editor->setText({}, true);
}

void ClearableTextEditor::textEditorTextChanged(juce::TextEditor&) {
    const bool before = hasText;
    hasText = hasClearButton && !editor->isEmpty();
    if (hasText != before)
        repaint();
}
