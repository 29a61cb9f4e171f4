// What the kernel alone uses of the string object.
#pragma once

#include "zub/zubstring.h"

extern "C" {
void string_initclass(); // makes and registers the class
void string_free(_string* x);
_string* string_clone(_string* x);
void string_clear(_string* x);
void string_replace(_string* x, const char* text);
void string_substitute(_string* x, const char* search, const char* replacement, long nocase);
long string_getvalueof(_string* x, long* ac, atom** av);
long string_setvalueof(_string* x, long ac, atom* av);
long string_getvaluetext(_string* x, long* size, char** text);
long string_setvaluetext(_string* x, const char* text);
void string_setptr(_string* x, char* text); // takes over a block of sysmem_newptr
long string_serializeblob(_string* x, char*** text);
long string_deserializeblob(_string* x, long length, const char* text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
