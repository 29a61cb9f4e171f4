/*
 * Adds line indenting, a short flash of the matching bracket and a second selection colour to
 * JUCE's code editor. Keys enter through keyPressed: the two indent shortcuts end in changeLines,
 * which rewrites the selected lines in one replacement, and a plain arrow step ends in
 * flashPartner, which looks for the other bracket. The timer is the state behind the flash:
 * startCharacterHighlight starts it, paint draws the mark while it runs, and timerCallback stops
 * it.
 */
#include "juce-additions/LineCodeEditorComponent.h"

#include <algorithm>
#include <optional>

using juce::CodeDocument;
using juce::KeyPress;
using Position = CodeDocument::Position;

// --- Brackets

Position findNextMatchingCharacter(const Position& position, juce::juce_wchar matching,
                                   juce::juce_wchar opening, int lastLine) {
    CodeDocument::Iterator at(position);
    // Passes the bracket at the position itself, which would otherwise count as a nested one.
    at.skip();
    for (int depth = 0; at.getLine() <= lastLine;) {
        // nextChar moves on past what it returns, so the place of the character has to be kept
        // before the call.
        const CodeDocument::Iterator here(at);
        const juce::juce_wchar c = at.nextChar();
        if (c == 0)
            break;
        // In "(a(b)c)" searched from 0, the bracket at 2 raises depth to 1, the one at 4 lowers it
        // to 0, and the one at 6 meets 0 and is the partner.
        if (c == opening)
            ++depth;
        else if (c == matching && depth-- == 0)
            return here.toPosition();
    }
    return position;
}

Position findPreviousMatchingCharacter(const Position& position, juce::juce_wchar matching,
                                       juce::juce_wchar closing, int lastLine) {
    CodeDocument::Iterator at(position);
    // No skip and no copy are needed here: previousChar steps back first, so the bracket at the
    // position isn't read, and afterwards the iterator stands on the character it returned.
    for (int depth = 0; at.getLine() >= lastLine;) {
        const juce::juce_wchar c = at.previousChar();
        if (c == 0)
            break;
        if (c == closing)
            ++depth;
        else if (c == matching && depth-- == 0)
            return at.toPosition();
    }
    return position;
}

// What isn't on the screen can't flash, so it isn't searched either.
void LineCodeEditorComponent::flashPartner(const Position& bracket) {
    const juce::juce_wchar c = bracket.getCharacter();
    for (const char* const pair : {"()", "[]", "{}"}) {
        const auto opening = (juce::juce_wchar)pair[0], closing = (juce::juce_wchar)pair[1];
        if (c != opening && c != closing)
            continue;
        const int first = getFirstLineOnScreen();
        const Position partner =
            c == opening ? findNextMatchingCharacter(bracket, closing, opening,
                                                     first + getNumLinesOnScreen())
                         : findPreviousMatchingCharacter(bracket, opening, closing, first);
        // The searches answer with the bracket itself when they find no partner.
        if (partner != bracket)
            startCharacterHighlight(partner);
    }
}

void LineCodeEditorComponent::startCharacterHighlight(const Position& position) {
    // A second call while the timer runs moves the mark and starts the quarter of a second anew.
    highlighted = position;
    startTimer(250);
    repaint();
}

void LineCodeEditorComponent::timerCallback() {
    // Timers repeat until they are stopped. Once this one is, paint leaves the mark out.
    stopTimer();
    repaint();
}

// --- Lines

LineCodeEditorComponent::LineCodeEditorComponent(CodeDocument& document,
                                                 juce::CodeTokeniser* tokeniser)
    : CodeEditorComponent(document, tokeniser), highlighted(document, 0) {
    // Edits made while the mark shows move it along with its character.
    highlighted.setPositionMaintained(true);
}

// change(line) gives the line's new text; only its beginning may differ. All lines are replaced at
// once: one by one, a long text would take minutes.
template <class Change> void LineCodeEditorComponent::changeLines(Change change) {
    if (isReadOnly())
        return;
    CodeDocument& document = getDocument();
    const Position start = getSelectionStart(), end = getSelectionEnd();
    // Remembers which end of the selection the caret is at, since start and end are ordered by
    // place in the text.
    const bool caretleads = getCaretPos() == start;
    juce::MemoryOutputStream changed;
    int shifts[2] = {}; // of the ends of the selection
    bool differs = false;
    for (int line = start.getLineNumber(); line <= end.getLineNumber(); ++line) {
        const juce::String before = document.getLine(line), after = change(before);
        const int shift = after.length() - before.length();
        // Only lengths are compared, so a change that keeps the length of every line counts as
        // none and is dropped.
        differs = differs || shift != 0;
        if (line == start.getLineNumber())
            shifts[0] = shift;
        if (line == end.getLineNumber())
            shifts[1] = shift;
        // The section replaced below ends before the line break of the last line. Keeping that
        // break here would add an empty line.
        changed << (line < end.getLineNumber() ? after : after.trimCharactersAtEnd("\r\n"));
    }
    if (!differs)
        return;
    // The transactions before and after keep this one replacement apart from typing around it in
    // the undo history.
    document.newTransaction();
    document.replaceSection(
        Position(document, start.getLineNumber(), 0).getPosition(),
        Position(document, end.getLineNumber(), std::numeric_limits<int>::max()).getPosition(),
        changed.toUTF8());
    document.newTransaction();
    // The number of lines stays the same, so the old line numbers still hold. With four characters
    // removed, index 6 becomes 2, and index 2 would be -2 and becomes 0.
    const auto moved = [&](const Position& p, int shift) {
        return Position(document, p.getLineNumber(), std::max(0, p.getIndexInLine() + shift));
    };
    const Position newStart = moved(start, shifts[0]), newEnd = moved(end, shifts[1]);
    // The caret ends up at the second argument, so the ends are swapped when it was at the front.
    selectRegion(caretleads ? newEnd : newStart, caretleads ? newStart : newEnd);
}

void LineCodeEditorComponent::prependToLines(const juce::String& prefix) {
    changeLines([&](const juce::String& line) { return prefix + line; });
}

void LineCodeEditorComponent::removeFromLines(const juce::String& prefix) {
    changeLines([&](const juce::String& line) {
        int same = 0;
        // Indexing a string at its end gives 0, which stops the loop on short lines. With a prefix
        // of four spaces, a line with two loses these two.
        while (same < prefix.length() && line[same] == prefix[same])
            ++same;
        return line.substring(same);
    });
}

void LineCodeEditorComponent::insertNewLine(const juce::String& newLine) {
    insertTextAtCaret(newLine);
}

// --- Keys

bool LineCodeEditorComponent::keyPressed(const KeyPress& key) {
    const bool indents = key == KeyPress(']', juce::ModifierKeys::commandModifier, 0);
    if (indents || key == KeyPress('[', juce::ModifierKeys::commandModifier, 0)) {
        const juce::String unit = getTabString(getTabSize());
        indents ? prependToLines(unit) : removeFromLines(unit);
        // A read-only editor changes nothing and leaves the key to others.
        return !isReadOnly();
    }
    const bool right = key == KeyPress(KeyPress::rightKey);
    // Read before the base class handles the key, because an arrow that merely drops a selection
    // shouldn't flash anything.
    const bool steps = (right || key == KeyPress(KeyPress::leftKey)) && !isHighlightActive();
    const Position before = getCaretPos();
    const bool used = CodeEditorComponent::keyPressed(key);
    // The bracket is the character stepped over: from 3 to 4 it is at 3, the old caret, and from 4
    // to 3 it is at 3 again, the new one. A caret that couldn't move flashes nothing.
    if (steps && getCaretPos() != before)
        flashPartner(right ? before : getCaretPos());
    return used;
}

void LineCodeEditorComponent::handleReturnKey() {
    // Return begins a new step of undo, also when a subclass inserts more than the line break.
    getDocument().newTransaction();
    insertNewLine(getDocument().getNewLineCharacters());
}

// --- Painting

namespace {

// The framework asks for its colours while it paints. This one is another meanwhile.
class ColourWhilePainting {
public:
    // The usual colour is read before it is replaced, and the destructor puts it back.
    ColourWhilePainting(juce::Component& c, int colourId, juce::Colour colour)
        : component(c), id(colourId), usual(c.findColour(colourId)) {
        component.setColour(id, colour);
    }
    ~ColourWhilePainting() { component.setColour(id, usual); }

private:
    juce::Component& component;
    const int id;
    const juce::Colour usual;

    JUCE_DECLARE_NON_COPYABLE(ColourWhilePainting)
};

} // namespace

void LineCodeEditorComponent::paint(juce::Graphics& g) {
    // Both live until the end of the function, so the other colours last through the base class's
    // painting.
    std::optional<ColourWhilePainting> selection, background;
    if (isHighlightActive() && !hasKeyboardFocus(true))
        selection.emplace(*this, highlightColourId, findColour(unfocusedHighlightColourId));
    if (isTimerRunning()) { // the mark lies under the text
        // The background is filled here because the base class then fills with a transparent one.
        // With its usual colour it would cover the mark.
        g.fillAll(findColour(backgroundColourId));
        g.setColour(juce::Colour(244, 123, 41).withAlpha((juce::uint8)179));
        g.fillRect(getCharacterBounds(highlighted));
        background.emplace(*this, backgroundColourId, juce::Colours::transparentBlack);
    }
    CodeEditorComponent::paint(g);
}

void LineCodeEditorComponent::focusGained(FocusChangeType cause) {
    CodeEditorComponent::focusGained(cause);
    // The colour of the selection depends on the focus, so a change of focus has to be painted.
    repaint();
}

void LineCodeEditorComponent::focusLost(FocusChangeType cause) {
    CodeEditorComponent::focusLost(cause);
    repaint();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
