/*
 * Turns JUCE keys, modifier states and cursor names into the terms of web pages, and back for
 * cursors. For a key, page_key first searches a table of named keys, then falls back on the
 * character typed, from which it derives number and code. Modifiers take two steps:
 * modifiers_from_juce packs JUCE's state into the bits of Modifier, and the protocol functions
 * each read from these what they need. Nothing here keeps state between calls, apart from constant
 * tables.
 */
#include "web/chromium/input.h"

#include <cstring>

namespace chromium {

namespace {
// A key that has a name instead of a character. page_key uses the name for both key and code.
struct SpecialKey {
    int juce;
    int number;
    const char* name;
    // Empty rather than null for keys that type nothing, as page_key makes a std::string of it.
    const char* text = "";
};
} // namespace

// The result points into a static table, so it stays valid after the call; null means that the key
// has no row.
static const SpecialKey* find_special(int code) {
    using Key = juce::KeyPress;
    static const SpecialKey keys[] = {
        {Key::backspaceKey, 8, "Backspace"},
        {Key::tabKey, 9, "Tab", "\t"},
        {Key::returnKey, 13, "Enter", "\r"},
        {Key::escapeKey, 27, "Escape"},
        {Key::pageUpKey, 33, "PageUp"},
        {Key::pageDownKey, 34, "PageDown"},
        {Key::endKey, 35, "End"},
        {Key::homeKey, 36, "Home"},
        {Key::leftKey, 37, "ArrowLeft"},
        {Key::upKey, 38, "ArrowUp"},
        {Key::rightKey, 39, "ArrowRight"},
        {Key::downKey, 40, "ArrowDown"},
        {Key::insertKey, 45, "Insert"},
        {Key::deleteKey, 46, "Delete"},
        {Key::numberPadDelete, 46, "Delete"},
        {Key::F1Key, 112, "F1"},
        {Key::F2Key, 113, "F2"},
        {Key::F3Key, 114, "F3"},
        {Key::F4Key, 115, "F4"},
        {Key::F5Key, 116, "F5"},
        {Key::F6Key, 117, "F6"},
        {Key::F7Key, 118, "F7"},
        {Key::F8Key, 119, "F8"},
        {Key::F9Key, 120, "F9"},
        {Key::F10Key, 121, "F10"},
        {Key::F11Key, 122, "F11"},
        {Key::F12Key, 123, "F12"},
    };
    for (const SpecialKey& each : keys)
        if (each.juce == code)
            return &each;
    return nullptr;
}

// By the characters of an English keyboard, whose keys have these numbers everywhere.
static int number_of(juce::juce_wchar character) {
    // Letters of either case share the number of the capital: 'a' and 'A' both give 65. The limit
    // comes first because isalnum is undefined for values beyond a byte.
    if (character < 128 && isalnum((int)character))
        return toupper((int)character);
    // Runs parallel to the numbers below, index by index, so both must change together. '%' is at
    // index 28, where the number is '5', that of the key it shares.
    static const char characters[] = " ;:=+,<-_.>/?`~[{\\|]}'\")!@#$%^&*(";
    static const uint8_t numbers[] = {32,  186, 186, 187, 187, 188, 188, 189, 189, 190, 190,
                                      191, 191, 192, 192, 219, 219, 220, 220, 221, 221, 222,
                                      222, '0', '1', '2', '3', '4', '5', '6', '7', '8', '9'};
    // Zero is kept out because strchr would find the terminator, whose index is one past the last
    // number.
    const char* const found =
        character && character < 128 ? strchr(characters, (int)character) : nullptr;
    return found ? numbers[found - characters] : 0;
}

PageKey page_key(const juce::KeyPress& key) {
    // This goes first: Enter's "\r" is below the space, so the code further down would give it
    // neither a key nor a number.
    if (const SpecialKey* const special = find_special(key.getKeyCode()))
        return {special->name, special->name, special->number, special->text};
    // Without a text character the key code stands in, if it is in the range of plain characters;
    // larger codes aren't characters.
    juce::juce_wchar character = key.getTextCharacter();
    if (!character && key.getKeyCode() >= ' ' && key.getKeyCode() < 0x10000)
        character = (juce::juce_wchar)key.getKeyCode();
    PageKey made;
    // Control characters leave key and text empty.
    if (character >= ' ')
        made.key = made.text = juce::String::charToString(character).toStdString();
    made.number = number_of(character);
    // The code follows from the number, so shift makes no difference: '%' has the number 53 and
    // becomes "Digit5", while key stays "%". Punctuation gets a number but no code, and a
    // character such as 'é' has the number 0.
    if (isalpha(made.number))
        made.code = std::string("Key") + (char)made.number;
    else if (isdigit(made.number))
        made.code = std::string("Digit") + (char)made.number;
    else if (made.number == ' ')
        made.code = "Space";
    return made;
}

// Caps lock and the mouse buttons are dropped. CONTROL_DOWN with SHIFT_DOWN, 6, becomes 2 + 8 =
// 10.
int protocol_modifiers(int modifiers) {
    return (modifiers & ALT_DOWN ? 1 : 0) |
           (modifiers & (CONTROL_DOWN | COMMAND_DOWN) ? 2 : 0) | // one key here
           (modifiers & SHIFT_DOWN ? 8 : 0);
}

// The right button comes before the middle one here, unlike in Modifier, so a shift of the bits
// wouldn't do: left and right, 16 + 64, give 3.
int protocol_buttons(int modifiers) {
    return (modifiers & LEFT_BUTTON ? 1 : 0) | (modifiers & RIGHT_BUTTON ? 2 : 0) |
           (modifiers & MIDDLE_BUTTON ? 4 : 0);
}

// Names a single button even if several are held: left wins over middle, and middle over right.
const char* protocol_button(int modifiers) {
    return modifiers & LEFT_BUTTON     ? "left"
           : modifiers & MIDDLE_BUTTON ? "middle"
           : modifiers & RIGHT_BUTTON  ? "right"
                                       : "none";
}

// CAPSLOCK_ON is never set here. Except on the Mac, JUCE counts Ctrl as the command key too, so
// both bits are set; protocol_modifiers merges them again.
int modifiers_from_juce(const juce::ModifierKeys& keys) {
    return (keys.isShiftDown() ? SHIFT_DOWN : 0) | (keys.isCtrlDown() ? CONTROL_DOWN : 0) |
           (keys.isAltDown() ? ALT_DOWN : 0) | (keys.isCommandDown() ? COMMAND_DOWN : 0) |
           (keys.isLeftButtonDown() ? LEFT_BUTTON : 0) |
           (keys.isMiddleButtonDown() ? MIDDLE_BUTTON : 0) |
           (keys.isRightButtonDown() ? RIGHT_BUTTON : 0);
}

// The name must match a row whole and in lower case. Anything else, such as "default" or an empty
// name, gives the normal cursor.
juce::MouseCursor cursor_named(std::string_view name) {
    using Cursor = juce::MouseCursor;
    static const struct {
        std::string_view name;
        Cursor::StandardCursorType type;
    } cursors[] = {
        {"none", Cursor::NoCursor},
        {"wait", Cursor::WaitCursor},
        {"progress", Cursor::WaitCursor},
        {"text", Cursor::IBeamCursor},
        {"vertical-text", Cursor::IBeamCursor},
        {"crosshair", Cursor::CrosshairCursor},
        {"cell", Cursor::CrosshairCursor},
        {"copy", Cursor::CopyingCursor},
        {"pointer", Cursor::PointingHandCursor},
        {"grab", Cursor::DraggingHandCursor},
        {"grabbing", Cursor::DraggingHandCursor},
        {"move", Cursor::UpDownLeftRightResizeCursor},
        {"all-scroll", Cursor::UpDownLeftRightResizeCursor},
        {"ew-resize", Cursor::LeftRightResizeCursor},
        {"col-resize", Cursor::LeftRightResizeCursor},
        {"e-resize", Cursor::RightEdgeResizeCursor},
        {"w-resize", Cursor::LeftEdgeResizeCursor},
        {"ns-resize", Cursor::UpDownResizeCursor},
        {"row-resize", Cursor::UpDownResizeCursor},
        {"n-resize", Cursor::TopEdgeResizeCursor},
        {"s-resize", Cursor::BottomEdgeResizeCursor},
        {"nw-resize", Cursor::TopLeftCornerResizeCursor},
        {"nwse-resize", Cursor::TopLeftCornerResizeCursor},
        {"ne-resize", Cursor::TopRightCornerResizeCursor},
        {"nesw-resize", Cursor::TopRightCornerResizeCursor},
        {"sw-resize", Cursor::BottomLeftCornerResizeCursor},
        {"se-resize", Cursor::BottomRightCornerResizeCursor},
    };
    for (const auto& each : cursors)
        if (each.name == name)
            return each.type;
    return Cursor::NormalCursor;
}

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
