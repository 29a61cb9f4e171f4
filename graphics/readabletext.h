// Text for the framework, which trusts that all of it is UTF-8.
#pragma once

#include <juce_core/juce_core.h>

#include <cstring>

// What is no UTF-8 is read as the Latin letters of old files. Not for file names: they must stay as
// they are. Null gives an empty text.
inline juce::String readable_text(const char* text) {
    return text ? juce::String::createStringFromData(text, (int)strlen(text)) : juce::String();
}

// For titles, menus and questions: names of files in it have the ":" and "\" that they have on
// disk, for which the system writes others.
inline juce::String readable_title(const char* text) {
    return readable_text(text).replaceCharacter(0xF03A, ':').replaceCharacter(0xF05C, '\\');
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
