/*
 * Translates modifiers and keys between the framework and the program. Special keys go through one
 * table that is searched from both sides: by the framework's code for a key that comes in, by the
 * program's negative number for one that goes back. Other keys keep their code as their number.
 */
#include "view/canvas/modifiers.h"

#include "platform/desktop.h"
#include "zub/desktop.h"

#include <span>

namespace juce {
bool isCapsLockOn() noexcept; // as of the last event
}

long zub_modifiers_from_juce_modifier_keys(const juce::ModifierKeys& keys, long) {
    // The right button sets two bits, its own and that of a context click. Caps lock is not part
    // of the framework's modifier keys, so it is asked for apart.
    return (keys.isCommandDown() ? MODIFIER_COMMAND : 0) |
           (keys.isShiftDown() ? MODIFIER_SHIFT : 0) | (keys.isAltDown() ? MODIFIER_OPTION : 0) |
           (keys.isLeftButtonDown() ? MODIFIER_LEFTBUTTON : 0) |
           (keys.isRightButtonDown() ? MODIFIER_RIGHTBUTTON | MODIFIER_CONTEXTCLICK : 0) |
           (keys.isMiddleButtonDown() ? MODIFIER_MIDDLEBUTTON : 0) |
           (juce::isCapsLockOn() ? MODIFIER_CAPSLOCK : 0);
}

// The framework knows only keys that were pressed in its own windows: none while another program
// drags something here.
long jkeyboard_getcurrentmodifiers() {
    // The two sources are joined by or: a key counts as held as soon as one of them reports it.
    const long held = g_desktop.heldmodifiers();
    return zub_modifiers_from_juce_modifier_keys(juce::ModifierKeys::getCurrentModifiersRealtime(),
                                                 0) |
           (held & HELD_SHIFT ? MODIFIER_SHIFT : 0) | (held & HELD_CTRL ? MODIFIER_COMMAND : 0) |
           (held & HELD_ALT ? MODIFIER_OPTION : 0);
}

namespace {
struct specialkey {
    int juce;
    long keycode;
    long character; // -1: the one that was typed
};
} // namespace

static std::span<const specialkey> special_keys() {
    using Key = juce::KeyPress;
    // Code and number are unique in each column, so a search from either side finds one row. The
    // character is not: 127 stands for delete (-6), backspace (-7) and the keypad's delete (-50).
    static const specialkey keys[] = {
        {Key::spaceKey, -2, 32},
        {Key::escapeKey, -3, 27},
        {Key::returnKey, -4, 13},
        {Key::tabKey, -5, 9},
        {Key::deleteKey, -6, 127},
        {Key::backspaceKey, -7, 127},
        {Key::insertKey, -8, 0},
        {Key::upKey, -9, 30},
        {Key::downKey, -10, 31},
        {Key::leftKey, -11, 28},
        {Key::rightKey, -12, 29},
        {Key::pageUpKey, -13, 0},
        {Key::pageDownKey, -14, 0},
        {Key::homeKey, -15, 0},
        {Key::endKey, -16, 0},
        {Key::F1Key, -17, 0},
        {Key::F2Key, -18, 0},
        {Key::F3Key, -19, 0},
        {Key::F4Key, -20, 0},
        {Key::F5Key, -21, 0},
        {Key::F6Key, -22, 0},
        {Key::F7Key, -23, 0},
        {Key::F8Key, -24, 0},
        {Key::F9Key, -25, 0},
        {Key::F10Key, -26, 0},
        {Key::F11Key, -27, 0},
        {Key::F12Key, -28, 0},
        {Key::F13Key, -29, 0},
        {Key::F14Key, -30, 0},
        {Key::F15Key, -31, 0},
        {Key::F16Key, -32, 0},
        {Key::numberPad0, -33, -1},
        {Key::numberPad1, -34, -1},
        {Key::numberPad2, -35, -1},
        {Key::numberPad3, -36, -1},
        {Key::numberPad4, -37, -1},
        {Key::numberPad5, -38, -1},
        {Key::numberPad6, -39, -1},
        {Key::numberPad7, -40, -1},
        {Key::numberPad8, -41, -1},
        {Key::numberPad9, -42, -1},
        {Key::numberPadAdd, -43, -1},
        {Key::numberPadSubtract, -44, -1},
        {Key::numberPadMultiply, -45, -1},
        {Key::numberPadDivide, -46, -1},
        {Key::numberPadSeparator, -47, -1},
        {Key::numberPadDecimalPoint, -48, -1},
        {Key::numberPadEquals, -49, -1},
        {Key::numberPadDelete, -50, 127},
    };
    return keys;
}

static const specialkey* find_special(int code) {
    for (const specialkey& key : special_keys())
        if (key.juce == code)
            return &key;
    return nullptr;
}

typedkey typedkey_from_juce(const juce::KeyPress& key) {
    const long typed = (long)key.getTextCharacter();
    // The mask drops the mouse buttons, so a key pressed during a drag gives the same modifiers as
    // without one.
    const long modifiers =
        zub_modifiers_from_juce_modifier_keys(key.getModifiers(), 0) & modifiers_of_keys;
    // Return gives character 13 and number -4 whatever text came with it. Keypad 7 has -1 in the
    // table, so it keeps the typed character and gets number -40.
    if (const specialkey* special = find_special(key.getKeyCode()))
        return {special->character < 0 ? typed : special->character,
                g_desktop.keycode(key.getKeyCode()), special->keycode, modifiers};
    const long code = key.getKeyCode();
    // A key that came without text gives its code as the character: S without text gives 83.
    return {typed ? typed : code, g_desktop.keycode(code), code, modifiers};
}

typedkey heardkey_from_juce(const juce::KeyPress& key) {
    typedkey heard = typedkey_from_juce(key);
    // Code, number and modifiers stay, so the shortcut can still be recognised.
    if (heard.modifiers & MODIFIER_COMMAND)
        heard.character = 0;
    return heard;
}

juce::KeyPress juce_from_typedkey(const typedkey& key) {
    const int modifiers =
        (key.modifiers & MODIFIER_COMMAND ? juce::ModifierKeys::commandModifier : 0) |
        (key.modifiers & MODIFIER_SHIFT ? juce::ModifierKeys::shiftModifier : 0) |
        (key.modifiers & MODIFIER_OPTION ? juce::ModifierKeys::altModifier : 0);
    for (const specialkey& special : special_keys())
        if (special.keycode == key.keycode) {
            // Text goes back only for keys that type something. The up arrow has 30 as its
            // character here, which must not reach a text field as text, so it gets 0.
            const bool typed = special.character < 0 || special.character == ' ' ||
                               special.character == '\r' || special.character == '\t';
            return {special.juce, modifiers, typed ? (juce::juce_wchar)key.character : 0};
        }
    return {(int)key.keycode, modifiers, (juce::juce_wchar)key.character};
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
