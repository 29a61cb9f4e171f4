// Mac Roman, in which old patchers and preferences are written. The C library has no exact table of
// it. Any thread.
#pragma once

#include <cstddef>

// Return the bytes written; `utf8` holds three times the length.
size_t macroman_to_utf8(const char* text, size_t length, char* utf8);
// -1 when a letter is missing in Mac Roman, or the text is not UTF-8. `macroman` holds the length.
long utf8_to_macroman(const char* text, size_t length, char* macroman);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
