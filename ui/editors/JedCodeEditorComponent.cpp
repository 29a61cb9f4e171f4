/*
 * Extends the code editor with the program's colours, shortcuts, indentation and paste, and tells
 * listeners about scrolling, font changes and the evaluate key. Scrolling and fonts aren't
 * reported as they happen: paint() compares them with the last known values. Pasting by key is
 * left to the owner, while the popup menu pastes directly through handlePaste(). Listeners and the
 * owner may delete the editor, which is why several methods watch themselves with a safe pointer.
 */
#include "ui/editors/JedCodeEditorComponent.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/editing/clipboard.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/atom.h"
#include "zub/compression.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>

using juce::KeyPress;
using juce::ModifierKeys;

JedCodeEditorComponent::JedCodeEditorComponent(juce::CodeDocument& document,
                                               juce::CodeTokeniser* codeTokeniser)
    : LineCodeEditorComponent(document, codeTokeniser), tokeniser(codeTokeniser),
      lastFont(getFont()) {
    // Tabs go into the text as tabs, not as spaces. insertNewLine() relies on that when it counts
    // the depth.
    setTabSize(4, false);
    updateColors();
}

// --- Listeners

void JedCodeEditorComponent::addJedListener(JedListener* listener) {
    // A listener added twice is still told once.
    if (std::find(listeners.begin(), listeners.end(), listener) == listeners.end())
        listeners.push_back(listener);
}

void JedCodeEditorComponent::removeJedListener(JedListener* listener) {
    std::erase(listeners, listener);
}

// They may add and remove listeners, or delete the editor.
template <class Tell> void JedCodeEditorComponent::tellListeners(Tell tell) {
    // Walks over a copy, since the list may change under it. Each one is looked up again before it
    // is told: one removed by an earlier listener is skipped, and one added meanwhile waits for
    // the next event. The safe pointer is checked first, because the list itself goes with the
    // editor.
    const SafePointer<JedCodeEditorComponent> self(this);
    for (JedListener* const each : std::vector<JedListener*>(listeners)) {
        if (!self)
            return;
        if (std::find(listeners.begin(), listeners.end(), each) != listeners.end())
            tell(*each);
    }
}

void JedCodeEditorComponent::tellWhatChanged() {
    // The new value is stored before the listeners are told, so a listener that leads back here
    // doesn't set off the same event again.
    if (std::exchange(lastFirstLine, getFirstLineOnScreen()) != getFirstLineOnScreen())
        tellListeners([](JedListener& l) { l.codeEditorFirstLineChanged(); });
    if (lastFont != getFont()) {
        lastFont = getFont();
        tellListeners([](JedListener& l) { l.codeEditorFontChanged(); });
    }
}

// --- Colours

bool is_in_activewindow(const juce::Component& component) {
    // A component that isn't in a window yet counts as inactive.
    const auto* const window = component.findParentComponentOfClass<juce::TopLevelWindow>();
    return window && window->isActiveWindow();
}

juce::Colour bar_color(const juce::Component& component) {
    return interface_color(is_in_activewindow(component) ? "toolbar_background_active"_sym
                                                         : "toolbar_background_inactive"_sym);
}

bool JedCodeEditorComponent::isInActiveWindow() const {
    return is_in_activewindow(*this);
}

void JedCodeEditorComponent::updateColors() {
    const struct {
        int id;
        symbol* name;
    } colours[] = {
        {backgroundColourId, "jed_background"_sym},
        {defaultTextColourId, "jed_defaulttext"_sym},
        {lineNumberBackgroundId, "toolbar_background_active"_sym},
        {lineNumberTextId, "jed_linenumber_text"_sym},
        {highlightColourId, "jed_hilite"_sym},
        {unfocusedHighlightColourId, "jed_hilite"_sym},
        {juce::CaretComponent::caretColourId, "jed_defaulttext"_sym},
    };
    for (const auto& each : colours)
        setColour(each.id, interface_color(each.name));
    // Must follow the loop, which has just set the text colour from the interface colours. So a
    // colour set by setTextColour() outlasts a change of the look.
    if (textColour)
        setColour(defaultTextColourId, *textColour);
    if (tokeniser)
        setColourScheme(tokeniser->getDefaultColourScheme());
    repaint();
}

void JedCodeEditorComponent::setTextColour(juce::Colour colour) {
    textColour = colour;
    updateColors();
}

void JedCodeEditorComponent::lookAndFeelChanged() {
    LineCodeEditorComponent::lookAndFeelChanged();
    updateColors();
}

void JedCodeEditorComponent::paint(juce::Graphics& g) {
    // Depends on whether the window is active, which may have changed since the last paint, so it
    // is set anew before the base class draws.
    setColour(lineNumberBackgroundId, bar_color(*this));
    tellWhatChanged();
    LineCodeEditorComponent::paint(g);
}

// --- Keys

bool JedCodeEditorComponent::keyPressed(const KeyPress& key) {
    // The key may lead to the editor's deletion. After the paste and evaluate messages nothing of
    // it is touched, and the escape case below checks the pointer before it reads the owner.
    const SafePointer<JedCodeEditorComponent> self(this);
    if (key == KeyPress('v', ModifierKeys::commandModifier, 0) ||
        key == KeyPress(KeyPress::insertKey, ModifierKeys::shiftModifier, 0)) {
        atom editor, answer;
        atom_setobj(&editor, this);
        object_method_typed(owner, "paste"_sym, 1, &editor, &answer);
        return true;
    }
    if (key == KeyPress(KeyPress::returnKey, ModifierKeys::commandModifier, 0)) {
        tellListeners([](JedListener& l) { l.evaluate(); });
        return true;
    }
    // Shortcuts such as Ctrl+= come with a character, which isn't typed.
    const ModifierKeys held = key.getModifiers();
    // Ctrl+= is passed on with its key code but character 0. Alt is left out because AltGr arrives
    // as Ctrl+Alt on Windows: a brace typed that way must keep its character.
    const bool shortcut = held.isCommandDown() && !held.isAltDown();
    const bool used =
        LineCodeEditorComponent::keyPressed(shortcut ? KeyPress(key.getKeyCode(), held, 0) : key);
    // The owner hears of the escape key whether or not the base class has used it.
    if (self && key == KeyPress(KeyPress::escapeKey))
        object_method(owner, "finddoneclicked"_sym);
    return used;
}

// The line's text includes its line break, which trim() removes too.
bool JedCodeEditorComponent::whitespaceUntilEnd() const {
    const juce::CodeDocument::Position caret = getCaretPos();
    return caret.getLineText().substring(caret.getIndexInLine()).trim().isEmpty();
}

// As deep as the line above, and one deeper for each block that it opens.
void JedCodeEditorComponent::insertNewLine(const juce::String& newLine) {
    const juce::CodeDocument::Position caret = getCaretPos();
    const juce::String line = caret.getLineText();
    int depth = 0;
    // Only a break at the end of a line is indented; one in the middle of the code, or in a text
    // without a tokeniser, starts at column 0. After a line with one tab and "if (x) {" the depth
    // is 1 for the tab and 1 for the brace, so two tabs follow.
    if (tokeniser && (whitespaceUntilEnd() || caret.getIndexInLine() >= line.length() - 1)) {
        depth = line.length() - line.trimCharactersAtStart("\t").length();
        for (auto at = line.getCharPointer(); const juce::juce_wchar c = at.getAndAdvance();)
            depth += c == '{';
    }
    insertTextAtCaret(newLine + juce::String::repeatedString("\t", depth));
}

// --- Pasting

void JedCodeEditorComponent::performPopupMenuAction(int item) {
    if (item == juce::StandardApplicationCommandIDs::paste)
        handlePaste();
    else
        LineCodeEditorComponent::performPopupMenuAction(item);
}

// Inserts the clipboard's text, unpacked first if it is compressed JSON. When unpacking fails, the
// text goes in as it came. If a handle can't be made or the clipboard gives no text, nothing is
// inserted.
void JedCodeEditorComponent::handlePaste() {
    const sysmem_handle text = sysmem_newhandle(0), plain = sysmem_newhandle(0);
    if (text && plain && !clipboard_getdata(nullptr, text, CLIPBOARD_TEXT)) {
        // The calls below read up to a zero, which the clipboard's data needn't end with.
        sysmem_nullterminatehandle(text);
        const auto length = (long)strlen(*text);
        const bool unpacked = compression_istextcompressedjson(*text, length) &&
                              !compression_decompressjson(*text, length, plain);
        if (unpacked)
            sysmem_nullterminatehandle(plain);
        // A transaction on either side makes the paste one undo step, apart from the typing before
        // and after it.
        getDocument().newTransaction();
        insertTextAtCaret(juce::String::fromUTF8(unpacked ? *plain : *text));
        getDocument().newTransaction();
    }
    // Reached on all paths; one handle may exist though the other couldn't be made.
    for (const sysmem_handle each : {text, plain})
        if (each)
            sysmem_freehandle(each);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
