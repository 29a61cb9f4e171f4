// Text forms of dictionaries that only the kernel and its upper layers use.
#pragma once

#include "zub/dictionary_files.h"

extern "C" {
int dictionary_copy_to_existing(_dictionary* source, _dictionary* target, void* unused);

// For files that hold names of others. A single name that isn't UTF-8 would make dictionary_read
// take the whole text for one in an old encoding, and change all names with accents.
int dictionary_readunconverted(const char* filename, short path, _dictionary** dictionary);

_dictionary* dictionary_fromtext(const char* text);
_dictionary* dictionary_vsprintf(const char* format, va_list arguments);
_dictionary* dictionary_fromjson(const char* text); // null unless the text holds an object

// The JSON text in a new sysmem handle, with its zero byte.
int dictionary_serializeblob(_dictionary* dictionary, char*** blob);
// The contents stay as they are when the text doesn't parse.
int dictionary_deserializeblob(_dictionary* dictionary, long length, const char* text);

// Replaces "#1" to "#9" in the stored atoms of a key. When any text changed, answers 1 and gives
// the caller the atoms as they were, to free with sysmem_freeptr.
int dictionary_replaceargs(_dictionary* dictionary, symbol* key, long argument_count,
                           atom* arguments, char placeholder, long keep_unmatched, long* count,
                           atom** atoms);
}

// Where a walk through dictionaries in each other stands. One may refer to another that it is in.
struct dictionary_walk {
    const _dictionary* dictionary;
    const dictionary_walk* outer;

    bool is_inside(const _dictionary* other) const {
        const dictionary_walk* at = this;
        while (at && at->dictionary != other)
            at = at->outer;
        return at;
    }
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
