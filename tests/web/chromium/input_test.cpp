// What pages are told of keys and the mouse, and the cursors that they ask for: whole tables, as
// they stand in input.txt.
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "web/chromium/input.h"

#include <gtest/gtest.h>

using namespace chromium;
using Key = juce::KeyPress;

// Keys, characters, modifier flags and cursor names are put through the conversions for pages, and
// the results are written into one text that is compared with a stored one. Each key becomes a
// line through describe, while modifiers and cursors are written out in the test itself. JUCE is
// started before the first conversion. The order of the lists is the order of the stored text, so
// adding or moving an entry changes what must be stored.
static std::string describe(const std::string& name, const juce::KeyPress& pressed) {
    const PageKey key = page_key(pressed);
    std::string text = key.text;
    // Control characters are told as the letter 64 places higher, so that the stored text stays
    // readable: 13 becomes M and 1 becomes A.
    for (char& c : text)
        c = c < ' ' ? char(c + '@') : c;
    return "  " + name + ": " + key.key + " " + key.code + " " + std::to_string(key.number) + " " +
           text + "\n";
}

TEST(PageInput, IsAsStored) {
    start_juce();
    std::string all = "keys\n";
    const int special[] = {
        Key::backspaceKey, Key::tabKey,  Key::returnKey, Key::escapeKey, Key::pageUpKey,
        Key::pageDownKey,  Key::endKey,  Key::homeKey,   Key::leftKey,   Key::upKey,
        Key::rightKey,     Key::downKey, Key::insertKey, Key::deleteKey, Key::numberPadDelete,
        Key::F1Key,        Key::F2Key,   Key::F3Key,     Key::F4Key,     Key::F5Key,
        Key::F6Key,        Key::F7Key,   Key::F8Key,     Key::F9Key,     Key::F10Key,
        Key::F11Key,       Key::F12Key,  Key::F13Key,    Key::playKey,
    };
    for (const int code : special)
        all += describe(Key(code).getTextDescription().toStdString(), Key(code));
    all += "characters\n";
    // From 32 to 126, the 95 printable ASCII characters, each given both as key code and as
    // character.
    for (juce::juce_wchar c = ' '; c < 127; ++c)
        all += describe(std::string(1, (char)c), Key((int)c, {}, c));
    all += describe("a without a character", Key('A'));
    // Control turns the letter into character 1, which differs from the key code here.
    all += describe("control and a", Key('a', juce::ModifierKeys::ctrlModifier, 1));
    all += describe("o with dots", Key(0xf6, {}, 0xf6));
    all += describe("nothing", Key());
    all += "modifiers\n";
    // No flag, then each of seven bits alone, then mixtures: 3, 12, 21 and all seven together as
    // 127.
    for (const int flags : {0, 1, 2, 4, 8, 16, 32, 64, 1 | 2, 4 | 8, 1 | 4 | 16, 127}) {
        // The protocol's values are made from this converted number, not from JUCE's flags.
        const int held = modifiers_from_juce(juce::ModifierKeys(flags));
        all += "  " + std::to_string(flags) + ": " + std::to_string(held) + " " +
               std::to_string(protocol_modifiers(held)) + " " +
               std::to_string(protocol_buttons(held)) + " " + protocol_button(held) + "\n";
    }
    all += "cursors\n";
    for (const char* const name :
         {"none",        "wait",      "progress",   "text",      "vertical-text", "crosshair",
          "cell",        "copy",      "pointer",    "grab",      "grabbing",      "move",
          "all-scroll",  "ew-resize", "col-resize", "e-resize",  "w-resize",      "ns-resize",
          "row-resize",  "n-resize",  "s-resize",   "nw-resize", "nwse-resize",   "ne-resize",
          "nesw-resize", "sw-resize", "se-resize",  "default",   "url(a.png)",    ""}) {
        const juce::MouseCursor cursor = cursor_named(name);
        // A cursor's number is found by comparing it with the standard ones in turn, and the first
        // equal one counts. If none is equal, the count itself is stored.
        int type = 0;
        while (type < juce::MouseCursor::NumStandardCursorTypes &&
               cursor != juce::MouseCursor((juce::MouseCursor::StandardCursorType)type))
            ++type;
        all += std::string("  ") + name + ": " + std::to_string(type) + "\n";
    }
    expect_stored("tests/web/chromium/input.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
