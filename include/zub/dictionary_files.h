// Copies of dictionaries, and their forms outside memory: JSON text and files, and text whose keys
// begin with "@".
//
// Any thread. Copying holds the locks of both dictionaries.
#pragma once

#include "zub/base.h"

#include <stdarg.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _dictionary _dictionary;

// All copies are deep, but for values that the source holds as references.
_dictionary* dictionary_clone(_dictionary* source);
int dictionary_clone_to_existing(_dictionary* source, _dictionary* target); // replaces everything
int dictionary_merge_to_existing(_dictionary* source, _dictionary* target, void* unused);
int dictionary_copyunique(_dictionary* target, _dictionary* source); // only keys that target lacks
int dictionary_copyentries(_dictionary* source, _dictionary* target, symbol** keys); // ends with 0

_dictionary* dictionary_sprintf(const char* format, ...); // as in "@name foo @size 3 4"

// `path` is a folder's path id. dictionary_read gives 0 and a null dictionary for a file whose
// text is something else, such as an array. When writing fails, the old file stays.
int dictionary_read(const char* filename, short path, _dictionary** dictionary);
int dictionary_write(_dictionary* dictionary, const char* filename, short path);

// Posts every entry, to the system log when `log` is set.
int dictionary_dump(_dictionary* dictionary, long recurse, long log);

// A listing for people, a line for each key; free it with sysmem_freeptr. Null without memory.
void dictionary_stringify(_dictionary* dictionary, char** text);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
