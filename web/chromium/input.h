// The keyboard and the mouse, as pages know them.
#pragma once

#include "web/chromium/engine.h"

namespace chromium {

struct PageKey {
    std::string key;  // its character, or what it is called: "ArrowUp"
    std::string code; // where it is on the keyboard: "KeyA"; may be empty
    int number = 0;   // the one that pages know as keyCode
    std::string text; // what it types; may be empty
};
PageKey page_key(const juce::KeyPress& key);

int protocol_modifiers(int modifiers); // from Modifier
int protocol_buttons(int modifiers);   // as a set
const char* protocol_button(int modifiers);
int modifiers_from_juce(const juce::ModifierKeys& keys);

juce::MouseCursor cursor_named(std::string_view name); // as in style sheets

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
