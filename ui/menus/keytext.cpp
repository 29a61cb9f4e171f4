/*
 * Turns "ctrl + shift + z" into "Ctrl+Shift+Z": a character is raised at the start and after a
 * plus sign.
 */
#include "ui/menus/keytext.h"

juce::String shortcut_text(const juce::String& description) {
    juce::String text;
    for (const juce::juce_wchar c : description.replace(" + ", "+"))
        text +=
            text.isEmpty() || text.endsWithChar('+') ? juce::CharacterFunctions::toUpperCase(c) : c;
    return text;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
