/*
 * Places the remarks of a compiler over a code editor and keeps them at their lines. The holder
 * owns the editor and the annotations; each annotation adds a badge and a strip to the holder as
 * children and listens to the editor, so that scrolling or a new font moves them. An annotation
 * follows its line through a position that the document maintains, or remembers a bare number
 * while the text has no such line. All changes of place go through updateComponents(), which also
 * decides whether anything is seen.
 */
#include "ui/editors/JedCodeAnnotation.h"

#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/ZubMenuModel.h"
#include "zub/dictionary.h"

#include <algorithm>

using Position = juce::CodeDocument::Position;

// --- The editor and all annotations

JedCodeAnnotationComponent::JedCodeAnnotationComponent(juce::CodeDocument& document,
                                                       juce::CodeTokeniser* tokeniser)
    : editor(std::make_unique<JedCodeEditorComponent>(document, tokeniser)) {
    addAndMakeVisible(*editor);
    editor->setCommandManager(jm_getcommandmanager());
    editor->addJedListener(this);
}

// The annotations must go while the editor still lives, as each removes itself from the editor's
// listeners.
JedCodeAnnotationComponent::~JedCodeAnnotationComponent() {
    clearAnnotations();
    editor->removeJedListener(this);
}

JedCodeAnnotation& JedCodeAnnotationComponent::addAnnotation(int type, const juce::String& message,
                                                             int line, int column) {
    // The vector holds pointers, so the returned reference stays good when more are added, until
    // clearAnnotations().
    return *annotations.emplace_back(
        std::make_unique<JedCodeAnnotation>(*this, type, message, line, column));
}

void JedCodeAnnotationComponent::updateAnnotations() {
    for (const auto& each : annotations)
        each->updateComponents();
}

void JedCodeAnnotationComponent::resized() {
    // The editor comes first, because the annotations take their places from its bounds and lines.
    editor->setBounds(getLocalBounds());
    updateAnnotations();
}

void JedCodeAnnotationComponent::codeEditorFontChanged() {
    resized();
    repaint();
}

// --- What one consists of

class JedCodeAnnotation::Badge : public juce::Component {
public:
    explicit Badge(JedCodeAnnotation& shown) : annotation(shown) { setAlwaysOnTop(true); }

    void paint(juce::Graphics& g) override {
        const juce::Font font = annotation.holder.getEditor().getFont();
        g.setColour(interface_color("zubwindow_errorbackground"_sym));
        g.fillEllipse(getLocalBounds().toFloat().reduced(1));
        g.setColour(interface_color("zubwindow_errortext"_sym));
        g.setFont(font);
        g.drawSingleLineText("!", (getWidth() - font.getStringWidth("!")) / 2,
                             juce::roundToInt(font.getAscent()) + 1);
    }

    void mouseUp(const juce::MouseEvent& event) override {
        if (event.originalComponent != this)
            return;
        // A collapsed strip stays visible as a component but paints nothing, so a repaint is
        // enough and no layout is needed.
        annotation.expanded = !annotation.expanded;
        annotation.strip->repaint();
    }

private:
    JedCodeAnnotation& annotation;
};

// Tabs depend on the column reached so far. With size 4, "a", a tab and "b" give "a", three spaces
// and "b": the tab starts at column 1 and fills up to 4. A tab at column 4 would take all four.
// The size must be above 0, since the column is divided by it.
juce::String convertTabs(const juce::String& text, int tabSize) {
    juce::String spaced;
    int column = 0;
    for (auto at = text.getCharPointer(); const juce::juce_wchar c = at.getAndAdvance();) {
        const int width = c == '\t' ? tabSize - column % tabSize : 1;
        spaced +=
            c == '\t' ? juce::String::repeatedString(" ", width) : juce::String::charToString(c);
        column += width;
    }
    return spaced;
}

// Clicks go to the text under it.
class JedCodeAnnotation::Strip : public juce::Component {
public:
    explicit Strip(JedCodeAnnotation& shown) : annotation(shown) { setAlwaysOnTop(true); }

    bool hitTest(int, int) override { return false; }

    void paint(juce::Graphics& g) override {
        if (!annotation.expanded)
            return;
        const JedCodeEditorComponent& editor = annotation.holder.getEditor();
        const juce::String line = editor.getDocument().getLine(annotation.getLine() - 1);
        const int columns = convertTabs(line, editor.getTabSize()).length() + 2;
        const int left = juce::roundToInt(editor.getCharWidth() * (float)columns) + 4;
        const juce::String& text =
            annotation.description.isNotEmpty() ? annotation.description : annotation.message;
        const juce::Rectangle<int> room(left, 0, getWidth() - left, getHeight());
        if (annotation.description.isNotEmpty() || room.getWidth() > 0) {
            g.setFont(editor.getFont());
            g.setColour(interface_color("zubwindow_posttext"_sym));
            g.drawFittedText(text, room, juce::Justification::centredRight, 1, 0.85f);
        }
        const auto grey = [](juce::uint8 level, juce::uint8 alpha) {
            return juce::Colour(level, level, level, alpha);
        };
        // Painted after the message and so on top of it. The gradient is translucent to let both
        // the message and the code below show through, with a sharp step in the middle between
        // 0.48 and 0.52.
        juce::ColourGradient gloss(grey(255, 204), 0, 0, grey(46, 25), 0, (float)getHeight(),
                                   false);
        gloss.addColour(0.48, grey(193, 38));
        gloss.addColour(0.52, grey(46, 25));
        g.setGradientFill(gloss);
        g.fillRect(getLocalBounds());
        g.setColour(grey(229, 255));
        g.fillRect(0, 0, getWidth(), 1);
        g.setColour(grey(209, 255));
        g.fillRect(0, getHeight() - 1, getWidth(), 1);
    }

private:
    const JedCodeAnnotation& annotation;
};

// --- One annotation

JedCodeAnnotation::JedCodeAnnotation(JedCodeAnnotationComponent& component, int newType,
                                     const juce::String& text, int line, int newColumn)
    : holder(component), type(newType), message(text),
      place(component.getEditor().getDocument(), 0), column(newColumn),
      badge(std::make_unique<Badge>(*this)), strip(std::make_unique<Strip>(*this)) {
    // From here on the document shifts the position when text before it is inserted or deleted.
    // The children start hidden, and setLine() shows them if their line is on screen.
    place.setPositionMaintained(true);
    holder.addChildComponent(*badge);
    holder.addChildComponent(*strip);
    holder.getEditor().addJedListener(this);
    setLine(line);
}

JedCodeAnnotation::~JedCodeAnnotation() {
    holder.getEditor().removeJedListener(this);
}

void JedCodeAnnotation::setDescription(const juce::String& text) {
    description = text;
    updateComponents();
}

// Positions count lines from 0, annotations from 1.
int JedCodeAnnotation::getLine() const {
    return missingLine ? *missingLine : place.getLineNumber() + 1;
}

void JedCodeAnnotation::setLine(int line) {
    missingLine = line;
    updateComponents();
}

// The strip covers the row below its line, so the text of the line itself can be read.
void JedCodeAnnotation::updateComponents() {
    const JedCodeEditorComponent& editor = holder.getEditor();
    const juce::CodeDocument& document = editor.getDocument();
    if (missingLine && *missingLine >= 1 && *missingLine <= document.getNumLines()) {
        // The assignment copies the place but leaves the position maintained, so it goes on
        // following the text.
        place = Position(document, *missingLine - 1, 0);
        missingLine.reset();
    }
    const int first = editor.getFirstLineOnScreen(), line = getLine();
    const bool seen = line > first && line <= std::min(document.getNumLines(),
                                                       first + editor.getNumLinesOnScreen() + 1);
    badge->setVisible(seen);
    strip->setVisible(seen);
    if (!seen)
        return;
    // Character bounds are relative to the editor, but the badge and strip are children of the
    // holder, so the editor's position is added. With rows 15 high and the line at 30, both go to
    // 45, and the badge is 15 by 15.
    const int height = editor.getLineHeight();
    const juce::Rectangle<int> row =
        editor.getCharacterBounds(Position(document, line - 1, 0)).translated(0, height) +
        editor.getPosition();
    strip->setBounds(row.getX(), row.getY(), editor.getWidth() - row.getX(), height);
    badge->setBounds(4, row.getY(), height, height);
    badge->repaint();
    strip->repaint();
}

// Yields an empty text when the key is missing. The cast is only there because the dictionary
// functions take no const pointer.
static juce::String text_in(const _dictionary* d, symbol* key) {
    const char* text = "";
    dictionary_getdefstring(const_cast<_dictionary*>(d), key, &text, "");
    return juce::String::fromUTF8(text ? text : "");
}

void annotation_component_add_annotation_to_editor(JedCodeAnnotationComponent& component,
                                                   const _dictionary* dictionary) {
    auto* const d = const_cast<_dictionary*>(dictionary);
    long line = 1, column = -1;
    dictionary_getdeflong(d, "line"_sym, &line, 1);
    dictionary_getdeflong(d, "col"_sym, &column, -1);
    // Keeps a long within int where long is wider: 5000000000 becomes 2147483647 and -7 becomes
    // -1. Such lines are normally outside the text and so stay hidden.
    const auto limited = [](long n) { return (int)std::clamp(n, -1L, 0x7fffffffL); };
    // Any type but "warning", even a missing one, makes an error. An empty description leaves the
    // message to be shown.
    JedCodeAnnotation& annotation = component.addAnnotation(
        text_in(d, "type"_sym) == "warning" ? JedCodeAnnotation::warning : JedCodeAnnotation::error,
        text_in(d, "msg"_sym), limited(line), limited(column));
    annotation.setDescription(text_in(d, "description"_sym));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
