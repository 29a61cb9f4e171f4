/*
 * Takes the keys, composed text and mouse presses of a box while its text is typed, and decides
 * for each key whether it edits the text or ends the edit. A key passes the text field's handlers,
 * then the box's filter, then the test for an ending key, and only then reaches the JUCE editor.
 * Since nearly any of these steps can end the edit and take the box along, the code asks again
 * after them whether it is still the current editor. An editor taken off the screen waits in a
 * list until its counter of running calls is back at 0.
 */
#include "view/typing/TextfieldTextEditor.h"

#include "kernel/object/symbol_literal.h"
#include "ui/menus/ZubMenuModel.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/typing/TextfieldComponent.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/textfield.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <utility>
#include <vector>

// --- Life

// Editors that nobody sees any more.
class TextfieldTextEditor::Retired : private juce::Timer, private juce::DeletedAtShutdown {
public:
    // A later add() then makes a new list instead of reaching for this deleted one.
    ~Retired() override { current = nullptr; }

    static void add(std::unique_ptr<TextfieldTextEditor> editor) {
        if (!current)
            current = new Retired;
        // The list now owns the editor. Its timer looks every 20 ms, so even an editor with no
        // running call is freed later and not inside the call that retired it.
        current->editors.push_back(std::move(editor));
        current->startTimer(20);
    }

private:
    void timerCallback() override {
        // An editor with a call still on the stack, say one that opened a modal loop, stays for
        // the next tick.
        std::erase_if(editors, [](const auto& editor) { return editor->calls == 0; });
        if (editors.empty())
            stopTimer();
    }

    // A plain pointer, because JUCE deletes the object at shutdown through DeletedAtShutdown.
    static inline Retired* current = nullptr;
    std::vector<std::unique_ptr<TextfieldTextEditor>> editors;
};

TextfieldTextEditor::TextfieldTextEditor(BoxComponent& boxComponent,
                                         TextfieldComponent& textfieldComponent)
    : box(&boxComponent), field(&textfieldComponent) {
}

// The editor must not be null. It leaves its parent before the list takes it, so the parent keeps
// no pointer to a component that is freed later.
void TextfieldTextEditor::retire(std::unique_ptr<TextfieldTextEditor> editor) {
    editor->setVisible(false);
    if (juce::Component* const parent = editor->getParentComponent())
        parent->removeChildComponent(editor.get());
    Retired::add(std::move(editor));
}

// --- Keys

static bool is_key(const juce::KeyPress& key, int code) {
    // Shift, Alt and the like still count as the plain key; only the command modifier rules it
    // out.
    return key.isKeyCode(code) && !key.getModifiers().isCommandDown();
}

bool TextfieldTextEditor::endsEdit(const juce::KeyPress& key) const {
    void* const text = field->getTextfield();
    if (is_key(key, juce::KeyPress::tabKey))
        return !textfield_get_wantstab(text);
    if (!is_key(key, juce::KeyPress::returnKey))
        return false;
    // Shift turns the meaning of Return around, except in a "newobj", where it plays no part here.
    const bool inverted =
        key.getModifiers().isShiftDown() && object_classname(box->getObject()) != "newobj"_sym;
    // With wantsreturn 0, plain Return gives false == false and ends the edit, while Shift+Return
    // in a "message" gives false == true and goes into the text. With wantsreturn 1 the two swap.
    return (textfield_get_wantsreturn(text) != 0) == inverted;
}

// Whoever typed "comment" goes on with its words, as behind the key that makes one.
static void edit_words(PatcherComponent& canvas, atom& moniker) {
    // Looked up only now, by moniker, because the box that was edited may have been replaced by
    // the one meant here.
    _jbox* const box = jpatcher_boxfromatom(canvas.getPatcher(), &moniker);
    // Without a box or a text field the name stays null, which matches neither class below, so
    // nothing is begun.
    symbol* const name = box && box->textfield ? object_classname(box) : nullptr;
    if ((name != "comment"_sym && name != "message"_sym) ||
        *(const char*)object_method(box->textfield, "getptr"_sym))
        return;
    if (BoxComponent* const component = canvas.boxComponentFromBox(box))
        component->beginEdit();
}

// The edit may put another object into the place of the box.
void TextfieldTextEditor::endEdit(const juce::KeyPress& key) {
    PatcherComponent& shownIn = box->getPatcherComponent();
    // Turns null if the canvas is deleted while the edit ends; the plain reference above is used
    // only before that.
    const SafePointer<PatcherComponent> canvas(&shownIn);
    symbol* const name = object_classname(box->getObject());
    const bool edited = name == "newobj"_sym || name == "message"_sym || name == "comment"_sym;
    // Other classes, and edits in a locked view, end without touching selection or focus.
    if (!edited || shownIn.getLocked()) {
        box->endEdit();
        return;
    }
    // Worked out before the edit ends, as box may be gone afterwards.
    const bool again = preferences_getlong("patchingmechanics") && !shownIn.getPresentation() &&
                       name == "newobj"_sym && key.getModifiers().isShiftDown();
    atom moniker;
    // The moniker stands for the box across a replacement, which a pointer to the old box would
    // not.
    atom_setobj(&moniker, jpatcher_monikerforobject(shownIn.getPatcher(), box->getObject()));
    box->endEdit();
    if (canvas && key.isKeyCode(juce::KeyPress::returnKey)) {
        canvas->setSelectedLines(0, nullptr);
        // Tested anew, since changing the selection may itself cost the canvas.
        if (canvas)
            canvas->setSelectedBoxes(1, &moniker);
    }
    if (canvas)
        canvas->grabKeyboardFocus();
    if (canvas && name == "newobj"_sym && key.isKeyCode(juce::KeyPress::returnKey))
        edit_words(*canvas, moniker);
    // The moniker belongs to this function and goes only after its last use in edit_words.
    object_free(atom_getobj(&moniker));
    if (canvas && again)
        canvas->keyPressedFromContentComponent(
            juce::KeyPress(juce::KeyPress::returnKey, juce::ModifierKeys::shiftModifier, '\r'));
}

bool TextfieldTextEditor::keyPressed(const juce::KeyPress& received) {
    // Keeps calls above 0 until this function returns, so that a retired editor isn't freed
    // beneath it.
    const Counted busy(calls);
    // A living field isn't enough: it may have dropped this editor, or already have another one
    // for a new edit.
    const auto there = [this] { return field && field->getEditor() == this; };
    if (!there())
        return true;
    box->getPatcherComponent().keyTyped(received);
    const bool space = received.isKeyCode(juce::KeyPress::spaceKey);
    const bool arrow =
        received.isKeyCode(juce::KeyPress::upKey) || received.isKeyCode(juce::KeyPress::downKey);
    // The first handler that answers true uses up the key, and the later ones aren't asked.
    if ((space && received.getTextCharacter() == ' ' && field->handleSpaceBar()) ||
        (arrow && field->handleUpOrDownArrowKey(received)) ||
        (is_key(received, juce::KeyPress::tabKey) && field->handleTabKey(received)) ||
        (is_key(received, juce::KeyPress::escapeKey) && field->handleEscapeKey()))
        return true;
    if (!there())
        return true;
    // A copy, because Return is rewritten below while the box is told of the key as it came.
    juce::KeyPress key = received;
    if (!box->keyPressedFilter(key) || !there())
        return true;
    if (endsEdit(key)) {
        endEdit(key);
        return true;
    }
    bool used;
    {
        // While this is above 0, insertTextAtCaret puts the characters straight in. Otherwise a
        // letter inserted by the JUCE editor would be turned into a key again and come back here
        // without end.
        const Counted handling(handledKeys);
        if (is_key(key, juce::KeyPress::returnKey)) // shift makes no difference any more
            key = juce::KeyPress(juce::KeyPress::returnKey, {}, '\r');
        // Ctrl+I comes with the character of Tab.
        const bool shortcut =
            key.getTextCharacter() == '\t' && !key.isKeyCode(juce::KeyPress::tabKey);
        used = !shortcut && juce::TextEditor::keyPressed(key);
        // The canvas would take it for one of its own keys, so it goes to the menus from here.
        if (!used && there())
            jm_shortcuts().keyPressed(key, this);
    }
    if (used && there() && !received.isKeyCode(juce::KeyPress::tabKey))
        box->editorKeyPressed(received);
    // Every path answers true, so no key travels on to the parents of the editor.
    return true;
}

// From an input method, which may also have composed Return or Tab.
void TextfieldTextEditor::insertTextAtCaret(const juce::String& text) {
    const Counted busy(calls);
    const eventcontext* const event = eventcontext_get();
    // Text goes in unchanged when it comes from a key in progress or from no keyboard event at
    // all. Only what is left is taken apart into keys.
    if (handledKeys || !event || event->variant != EVENTVARIANT_KEYBOARD) {
        juce::TextEditor::insertTextAtCaret(text);
        return;
    }
    const juce::String characters = text; // it may belong to the event
    for (auto c = characters.getCharPointer(); !c.isEmpty();) {
        const juce::juce_wchar character = c.getAndAdvance();
        const bool ends = character == '\n' || character == '\r';
        // An 'a' becomes the key code of 'A' with the character 'a'; a line feed becomes Return
        // with '\r', so it can end the edit as the real key does.
        const int code = ends ? (int)juce::KeyPress::returnKey
                              : (int)juce::CharacterFunctions::toUpperCase(character);
        keyPressed(juce::KeyPress(code, {}, ends ? '\r' : character));
        // One of the characters ended the edit, and the rest of the text is dropped.
        if (!field || field->getEditor() != this)
            return;
    }
}

void TextfieldTextEditor::textChanged() {
    const Counted busy(calls);
    // The field hears of the change before the base class does its part, and not at all once it
    // has let go of this editor.
    if (field && field->getEditor() == this)
        field->textEditorTextChangedSync();
    juce::TextEditor::textChanged();
}

// --- The mouse

void TextfieldTextEditor::mouseEnter(const juce::MouseEvent& event) {
    if (box)
        box->getPatcherComponent().freeInspectorButtonIfSafe(event);
}

juce::String TextfieldTextEditor::getWordAtIndex(int index) const {
    const juce::String text = getText();
    const auto belongs = [&](int i) { return juce::CharacterFunctions::isLetterOrDigit(text[i]); };
    // In "foo bar" index 5 gives "bar", and index 3, just behind a word, gives "foo". An index
    // between two other characters gives an empty string.
    int start = std::clamp(index, 0, text.length()), end = start;
    while (start > 0 && belongs(start - 1))
        --start;
    while (end < text.length() && belongs(end))
        ++end;
    return text.substring(start, end);
}

void TextfieldTextEditor::mouseDown(const juce::MouseEvent& event) {
    const Counted busy(calls);
    ++presses;
    juce::TextEditor::mouseDown(event);
    const juce::String text = getText();
    if (!box || text.isEmpty())
        return;
    // The base class has already moved the caret to the click.
    const int index = getCaretPosition();
    // A click behind the last letter of "abc" gives index 3, so the character passed is the one at
    // 2, while the index stays 3.
    box->textfieldComponentMouseDownOnCharacter(index, text[std::min(index, text.length() - 1)],
                                                getWordAtIndex(index));
}

// The first click on a selected box begins the edit, so the second one arrives here. Together they
// are meant for the box, whose whole text a double click offers, selected before or not.
void TextfieldTextEditor::mouseDoubleClick(const juce::MouseEvent& event) {
    const Counted busy(calls);
    // A count of 1 means the first click fell on the box before this editor was there. With both
    // clicks in the editor the count is at least 2, and JUCE's own double click applies.
    if (presses == 1 && field && textfield_get_selectallonedit(field->getTextfield()))
        selectAll();
    else
        juce::TextEditor::mouseDoubleClick(event);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
