// Text for the framework, which trusts that all of it is UTF-8.
#pragma once

#include <juce_core/juce_core.h>

#include <cstring>

// What is no UTF-8 is read as the Latin letters of old files. Not for file names: they must stay as
// they are. Null gives an empty text.
inline juce::String readable_text(const char* text) {
    return text ? juce::String::createStringFromData(text, (int)strlen(text)) : juce::String();
}

// Names of files have the ":" and "\" that they have on disk, for which the system writes others
// that no font shows. As long as before.
inline juce::String with_disk_signs(const juce::String& text) {
    return text.replaceCharacter(0xF03A, ':').replaceCharacter(0xF05C, '\\');
}

// For titles, menus and questions.
inline juce::String readable_title(const char* text) {
    return with_disk_signs(readable_text(text));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
