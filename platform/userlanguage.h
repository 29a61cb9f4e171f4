// The language that the user speaks, and the names of languages in it.
//
// Any thread, once the language was read.
#pragma once

#include <string>
#include <vector>

// For programs that we start: the environment, with the user's locale in place of ours.
std::vector<std::string> userlanguage_environment();

extern "C" {
// From the environment, as it is at the first call: start-up removes the user's locale from it.
void userlanguage_read();

// New texts: sysmem_freeptr. Null when memory runs out.
void cocoa_utils_getpreferredlanguage(char** code, char** name); // "de-DE", "Deutsch (Deutschland)"
void cocoa_utils_getnameforlanguagecode(const char* code, char** name); // null for an unknown code

// A text of the system's libraries, in UTF-16, as a new one in UTF-8. What is no character becomes
// U+FFFD.
void cocoa_utils_nstoc(const char16_t* text, char** result);

long cocoa_utils_getfirstweekday(); // where the user lives: 1 for Sunday to 7 for Saturday
long cocoa_utils_runninglion();     // always 0
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
