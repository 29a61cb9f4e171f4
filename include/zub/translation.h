// The texts of the user interface, in the user's language. Each is its own translation while there
// is none.
//
// Any thread, but for mayquote.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

symbol* symbol_tr(symbol* text); // null for null
symbol* gensym_tr(const char* text);
const char* str_tr(const char* text);
// A translated format, or the format itself where the translation has other conversions.
const char* format_tr(const char* format) __attribute__((format_arg(1)));
// As sprintf, with the translated format. Returns the length.
long sprintf_tr(char* buffer, const char* format, ...) __attribute__((format(printf, 2, 3)));

// In double quotes when it holds a blank. The next call overwrites the quoted text. Main thread.
const char* mayquote(const char* text);

// The label of an interface element. 0, or -1 and the element's own name when it has none.
long localize_lookupstring(symbol* classname, symbol* element, const char** text);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
