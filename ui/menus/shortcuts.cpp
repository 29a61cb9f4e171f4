// Keyboard shortcuts of commands: read from the text of a command, told to the menus, and run.
#include "ui/menus/ZubMenuModel.h"
#include "ui/menus/jmenu.h"

#include <cstdlib>
#include <cstring>

// Searches the text for its words wherever they stand and in lower case: "shift ctrl K" gives the
// modifiers 1 + 4 = 5 and the last character, 'K', as the key.
static MenuShortcut parse_shortcut(const char* text) {
    MenuShortcut shortcut{};
    if (!*text)
        return shortcut;
    const auto has = [text](const char* word) { return strstr(text, word) != nullptr; };
    const int modifiers =
        (has("shift") ? 1 : 0) | (has("alt") || has("opt") ? 2 : 0) | (has("ctrl") ? 4 : 0);
    // A capital F with a number behind it means a function key: "shift F5" gives 5 with modifier
    // 1. In "ctrl F" nothing follows the F, so it is the key itself. An F before other text that
    // is no number leaves the shortcut zeroed.
    const char* const function = strchr(text, 'F');
    if (function && function[1]) {
        if (const long number = strtol(function + 1, nullptr, 10))
            shortcut = {16, 2, (int16_t)number, (int16_t)modifiers, 0};
    } else if (has("del")) {
        shortcut = {9, 1, 0, (int16_t)modifiers, 23};
    } else {
        shortcut = {(signed char)text[strlen(text) - 1], 1, 0, (int16_t)modifiers, 0};
    }
    return shortcut;
}

// Null counts as empty text, and both reset the shortcut to zeros.
void jcommand_setshortcut(_jcommand* command, const char* text) {
    command->shortcut = parse_shortcut(text ? text : "");
}

void jm_setshortcut(long, long id, long kind, long key, long modifiers, long function) {
    ZubMenuModel* const bar = jm_currentbar();
    if (!bar)
        return;
    // Function numbers begin at 1, so 5 gives F1Key + 4. Capitals become small letters, as 'K'
    // (75) becomes 'k' (107); other keys pass unchanged.
    const int code = kind == 2                  ? juce::KeyPress::F1Key + (int)function - 1
                     : key >= 'A' && key <= 'Z' ? (int)key + 'a' - 'A'
                                                : (int)key;
    // Kind 1 holds the command key without being told, kind 2 just what the bits say.
    const int held = (modifiers & 1 ? juce::ModifierKeys::shiftModifier : 0) |
                     (modifiers & 2 ? juce::ModifierKeys::altModifier : 0) |
                     (modifiers & 4 ? juce::ModifierKeys::ctrlModifier : 0) |
                     (kind == 1 ? juce::ModifierKeys::commandModifier : 0);
    bar->defineKeyPress((int)id, juce::KeyPress(code, held, 0));
}

// The zoom keys, wherever a keyboard has them, Ctrl+8, which X takes for a character, and the
// second key that people know for Redo.
static juce::KeyPress usual(const juce::KeyPress& key) {
    const int code = key.getKeyCode();
    const juce::ModifierKeys held = key.getModifiers();
    if (!held.isCommandDown())
        return key;
    if (code == '+' || code == juce::KeyPress::numberPadAdd || (code == '=' && held.isShiftDown()))
        return {'=', held.withoutFlags(juce::ModifierKeys::shiftModifier), 0};
    if (code == juce::KeyPress::numberPadSubtract)
        return {'-', held, 0};
    if (code == juce::KeyPress::numberPad0)
        return {'0', held, 0};
    if (constexpr int erase = 0x7f; code == erase)
        return {'8', held, 0};
    // Ctrl+Y becomes Ctrl+Shift+Z. With Shift or Alt held it is another shortcut and stays.
    if ((code == 'y' || code == 'Y') && !held.isShiftDown() && !held.isAltDown())
        return {'z', held.withFlags(juce::ModifierKeys::shiftModifier), 0};
    return key;
}

// A key that a command has for itself goes first: the substitutes of usual() must not take Ctrl+Y
// from a command that is mapped to it.
juce::KeyPress jm_menukey(const juce::KeyPress& key) {
    ZubMenuModel* const bar = jm_currentbar();
    return bar && bar->getCommandManager().getKeyMappings()->findCommandForKeyPress(key)
               ? key
               : usual(key);
}

namespace {
class Shortcuts : public juce::KeyListener {
public:
    using juce::KeyListener::keyPressed;

    bool keyPressed(const juce::KeyPress& key, juce::Component* origin) override {
        // Without a bar the answer is false, which lets JUCE offer the key elsewhere.
        ZubMenuModel* const bar = jm_currentbar();
        return bar && bar->runShortcut(jm_menukey(key), origin);
    }
};
} // namespace

juce::KeyListener& jm_shortcuts() {
    // Made at the first call and never deleted, so the reference also holds while the program
    // shuts down.
    static auto& keys = *new Shortcuts;
    return keys;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
