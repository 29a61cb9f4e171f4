/*
 * A text field with a rounded background, an optional magnifying glass on the left and an optional
 * button on the right that clears it. The JUCE editor inside is transparent, and the component
 * paints everything around it. Changes of the text come back through textEditorTextChanged, which
 * keeps hasText up to date and repaints when the button has to appear or go. One variant of the
 * editor takes the keyboard focus only when it is clicked.
 */
#include "ui/widgets/ClearableTextEditor.h"

#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"

#include <algorithm>
#include <utility>

constexpr int usual_margin = 5; // of the text, to the left

namespace {
// What stands in it while it is empty lies where a text will.
template <class Editor> class FieldEditor : public Editor {
    void paintOverChildren(juce::Graphics& g) override {
        // Moves the origin only when JUCE draws the text for an empty field, so that whatever else
        // is painted here stays in place.
        if (this->isEmpty() && !this->hasKeyboardFocus(false))
            g.setOrigin(this->getBorder().getLeft(), this->getBorder().getTop());
        Editor::paintOverChildren(g);
    }
};

std::unique_ptr<juce::TextEditor> new_editor(bool unfocused) {
    if (unfocused)
        return std::make_unique<FieldEditor<UnfocusedTextEditor>>();
    return std::make_unique<FieldEditor<juce::TextEditor>>();
}
} // namespace

// Keeps the editor from getting the focus on its own, for instance when a window opens; mouseDown
// lifts this.
UnfocusedTextEditor::UnfocusedTextEditor() {
    setWantsKeyboardFocus(false);
}

void UnfocusedTextEditor::mouseDown(const juce::MouseEvent& event) {
    if (!hasKeyboardFocus(true)) {
        // Has to come before the grab, since JUCE gives the focus only to a component that wants
        // it.
        setWantsKeyboardFocus(true);
        grabKeyboardFocus();
    }
    juce::TextEditor::mouseDown(event);
}

void UnfocusedTextEditor::focusLost(FocusChangeType cause) {
    // Back to the state of the constructor, so that the next focus again takes a click.
    setWantsKeyboardFocus(false);
    juce::TextEditor::focusLost(cause);
}

ClearableTextEditor::ClearableTextEditor(bool unfocused)
    : editor(new_editor(unfocused)), background(juce::Colours::white),
      glass(juce::Colours::transparentBlack),
      emptyTextColour(juce::Colours::black.brighter(0.75f)) {
    // Otherwise the editor would cover the rounded shape that paint draws behind it.
    editor->setColour(juce::TextEditor::backgroundColourId, juce::Colours::transparentBlack);
    editor->setColour(juce::TextEditor::outlineColourId, juce::Colours::transparentBlack);
    editor->setColour(juce::TextEditor::focusedOutlineColourId, juce::Colours::transparentBlack);
    setHighlightBackgroundColour(interface_color("standardappletexthilite"_sym));
    editor->setPopupMenuEnabled(false);
    setMargins(usual_margin, 1);
    editor->setFont(interface_font(14));
    editor->addListener(this);
    addAndMakeVisible(*editor);
}

ClearableTextEditor::~ClearableTextEditor() {
    // The editor is still alive here; its unique_ptr frees it after this body.
    editor->removeListener(this);
}

void ClearableTextEditor::setMargins(int left, int top) {
    editor->setIndents(left, top);
}

void ClearableTextEditor::setText(const juce::String& text) {
    // False keeps the editor from telling its listeners, so the next line updates hasText
    // directly.
    editor->setText(text, false);
    textEditorTextChanged(*editor);
}

void ClearableTextEditor::setHasClearButton(bool on) {
    hasClearButton = on;
    // True only while the button is on, so it says whether the button is to be seen.
    hasText = on && !editor->isEmpty();
    repaint();
}

void ClearableTextEditor::setHasMagnifyingGlass(bool on) {
    hasMagnifyingGlass = on;
}

void ClearableTextEditor::setEmptyText(const juce::String& text) {
    // Kept because JUCE takes text and colour together, and setEmptyTextColour has to pass the
    // text again.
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
    // paint uses it too, for the ring around a focused field.
    highlight = c;
    editor->setColour(juce::TextEditor::highlightColourId, c);
}

// --- Places

constexpr int side = 18; // of the glass and of the button

// Both flags affect the editor's bounds only here, so they should be set before the component gets
// its size. With both on, a width of 200 leaves the editor 164, starting at 18.
void ClearableTextEditor::resized() {
    juce::Rectangle<int> area = getLocalBounds();
    if (hasMagnifyingGlass)
        area.removeFromLeft(side);
    if (hasClearButton)
        area.removeFromRight(side);
    editor->setBounds(area);
}

// Centred in height and 6 from the right edge: a field of 200 by 24 gives x 182, y 6 and 12 by 12.
juce::Rectangle<int> ClearableTextEditor::getClearButton() const {
    return {getWidth() - side, getHeight() / 2 - 6, 12, 12};
}

static juce::Rectangle<float> shape(int width, int height) {
    // The margin of 2 leaves room for the focus ring, whose line of 2.5 reaches 1.25 beyond the
    // shape.
    return juce::Rectangle<float>((float)width, (float)height).reduced(2);
}

static float corner(int width, int height) {
    // A field of 200 by 24 gives 9.6, rounded to 10.
    return (float)juce::roundToInt(0.4f * (float)std::min(width, height));
}

static void paint_glass(juce::Graphics& g, int height, juce::Colour color) {
    // Centres a sign 12 high: at height 24 top is 6, the circle spans 7 to 15 and the handle ends
    // at 18.
    const auto top = (float)(height / 2 - 6);
    g.setColour(color);
    g.drawEllipse(7, top + 1, 8, 8, 2);
    g.drawLine(14, top + 8, 18, top + 12, 2);
}

void ClearableTextEditor::paintEmptyField(juce::Graphics& g, int width, int height,
                                          const juce::String& text, int topMargin,
                                          juce::Colour background, juce::Colour glass,
                                          juce::Colour textColour) {
    // Draws the look of an empty field from its arguments alone, so it needs no editor. The text
    // starts at 18 + 5 + 1 = 24, where the editor would put it after the glass.
    g.setColour(background);
    g.fillRoundedRectangle(shape(width, height), corner(width, height));
    paint_glass(g, height, glass);
    g.setColour(textColour);
    g.setFont(interface_font(14));
    constexpr int border = 1; // of the editor that will stand here
    g.drawText(text, side + usual_margin + border, topMargin + border,
               width - 2 * side - usual_margin, height - topMargin, juce::Justification::topLeft,
               true);
}

void ClearableTextEditor::paint(juce::Graphics& g) {
    g.setColour(background);
    g.fillRoundedRectangle(shape(getWidth(), getHeight()), corner(getWidth(), getHeight()));
    if (editor->hasKeyboardFocus(false)) {
        g.setColour(highlight);
        g.drawRoundedRectangle(shape(getWidth(), getHeight()), corner(getWidth(), getHeight()),
                               2.5f);
    }
    if (hasMagnifyingGlass)
        paint_glass(g, getHeight(), glass);
    if (!hasClearButton || !hasText)
        return;
    g.setColour(pressed ? glass.darker(0.4f) : glass);
    g.fillEllipse(getClearButton().toFloat());
    // A cross of 6 by 6 in the background's colour, so that it looks cut out of the disc.
    const juce::Rectangle<float> cross = getClearButton().reduced(3).toFloat();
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
    // Clears the flag and ends here when the press did not begin on the button.
    if (!std::exchange(pressed, false))
        return;
    repaint();
    // Letting go elsewhere cancels the click. True makes the editor tell its listeners, this
    // component among them, so that the button disappears.
    if (getClearButton().contains(event.getPosition()))
        editor->setText({}, true);
}

void ClearableTextEditor::textEditorTextChanged(juce::TextEditor&) {
    const bool before = hasText;
    hasText = hasClearButton && !editor->isEmpty();
    // Only the first character typed and the last one removed change the button; other edits need
    // no repaint here.
    if (hasText != before)
        repaint();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
