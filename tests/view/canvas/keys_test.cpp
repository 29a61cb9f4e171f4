// By which numbers boxes and patchers know keys, buttons and what is held, and which key that is
// again, against keys.txt.
#include "platform/desktop.h"
#include "tests/support/stored.h"
#include "view/canvas/modifiers.h"
#include "zub/desktop.h"
#include "zub/keys.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

using Key = juce::KeyPress;

// The raw numbers go into the record, so a change in how a key is numbered shows up as a changed
// line.
static std::string told(const typedkey& key) {
    return std::to_string(key.keycode) + " character " + std::to_string(key.character) + " with " +
           std::to_string(key.modifiers);
}

// The framework's own description names the key and what is held with it. The character is written
// as a number, since it may be 0 or not printable.
static std::string told(const Key& key) {
    return key.getTextDescription().toStdString() + " character " +
           std::to_string((long)key.getTextCharacter());
}

// Builds one long text from the conversions and compares it with the stored one at the end. The
// order of the lists is part of that text, so a key added in the middle moves the lines after it.
TEST(NumbersOfKeys, LeadBackToTheSameKeys) {
    std::vector<int> codes = {'A',
                              '7',
                              '.',
                              Key::spaceKey,
                              Key::escapeKey,
                              Key::returnKey,
                              Key::tabKey,
                              Key::deleteKey,
                              Key::backspaceKey,
                              Key::insertKey,
                              Key::upKey,
                              Key::downKey,
                              Key::leftKey,
                              Key::rightKey,
                              Key::pageUpKey,
                              Key::pageDownKey,
                              Key::homeKey,
                              Key::endKey};
    // Function keys and the number pad follow the others. The pad has its own codes, so its digits
    // can be told from the ordinary ones.
    for (const int code : {Key::F1Key,
                           Key::F2Key,
                           Key::F3Key,
                           Key::F4Key,
                           Key::F5Key,
                           Key::F6Key,
                           Key::F7Key,
                           Key::F8Key,
                           Key::F9Key,
                           Key::F10Key,
                           Key::F11Key,
                           Key::F12Key,
                           Key::F13Key,
                           Key::F14Key,
                           Key::F15Key,
                           Key::F16Key,
                           Key::numberPad0,
                           Key::numberPad1,
                           Key::numberPad2,
                           Key::numberPad3,
                           Key::numberPad4,
                           Key::numberPad5,
                           Key::numberPad6,
                           Key::numberPad7,
                           Key::numberPad8,
                           Key::numberPad9,
                           Key::numberPadAdd,
                           Key::numberPadSubtract,
                           Key::numberPadMultiply,
                           Key::numberPadDivide,
                           Key::numberPadSeparator,
                           Key::numberPadDecimalPoint,
                           Key::numberPadEquals,
                           Key::numberPadDelete})
        codes.push_back(code);
    const int shift = juce::ModifierKeys::shiftModifier, ctrl = juce::ModifierKeys::ctrlModifier,
              alt = juce::ModifierKeys::altModifier;
    std::string all;
    for (const int code : codes) {
        // Each key is tried alone and with Ctrl and Alt. The plain one brings a character, a for
        // the key A and x for the rest, so the record shows where that character is used and where
        // the code decides. The held one brings none.
        const Key plain(code, 0, code == 'A' ? 'a' : 'x'), held(code, ctrl | alt, 0);
        // Under each key stands what it becomes when it is converted and then converted back. For
        // the held key the result of heardkey_from_juce is there too, so the two conversions can
        // be compared.
        all += told(plain) + ": " + told(typedkey_from_juce(plain)) +
               "\n  again: " + told(juce_from_typedkey(typedkey_from_juce(plain))) + "\n  " +
               told(held) + ": " + told(typedkey_from_juce(held)) + ", heard " +
               told(heardkey_from_juce(held)) +
               "\n  again: " + told(juce_from_typedkey(typedkey_from_juce(held))) + "\n";
    }
    // Each flag is converted alone, so a line shows the number of just that key or button.
    const std::pair<const char*, int> flags[] = {
        {"shift", shift},
        {"ctrl", ctrl},
        {"alt", alt},
        {"left button", juce::ModifierKeys::leftButtonModifier},
        {"right button", juce::ModifierKeys::rightButtonModifier},
        {"middle button", juce::ModifierKeys::middleButtonModifier}};
    for (const auto& [name, flag] : flags)
        all += std::string(name) + ": " +
               std::to_string(zub_modifiers_from_juce_modifier_keys(juce::ModifierKeys(flag), 0)) +
               "\n";
    // The variable is static so that the lambda can read it without a capture, and the loop below
    // can change what counts as held without replacing the function again.
    static long s_held;
    const auto nothing = std::exchange(g_desktop.heldmodifiers, [] { return s_held; });
    for (const long held : {0L, (long)HELD_SHIFT, (long)HELD_CTRL, (long)HELD_ALT}) {
        s_held = held;
        all += "held " + std::to_string(held) + ": " +
               std::to_string(jkeyboard_getcurrentmodifiers()) + "\n";
    }
    // Put back before the comparison, so the other tests ask the real desktop again whatever its
    // outcome.
    g_desktop.heldmodifiers = nothing;
    expect_stored("tests/view/canvas/keys.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
