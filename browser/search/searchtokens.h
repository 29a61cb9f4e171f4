// A typed search text as a tree. The language has words, "quoted phrases", terms such as
// kind:audio, the operators AND, OR and NOT, and parentheses, which may have a key too: tag:(loud
// fast).
#pragma once

#include "zub/linklist.h"

#include <cstdint>

typedef struct _dictionary _dictionary;
typedef struct _string _string;

enum t_searchterm_tokentype : int32_t { SEARCHTERM_GROUP, SEARCHTERM_TERM };
// How a token is joined to those before it. Only one of them is set.
enum t_searchterm_flags : int32_t { SEARCHTERM_NOT = 1, SEARCHTERM_AND = 2, SEARCHTERM_OR = 4 };

// An object of the class "searchterm_token".
struct _searchterm_token {
    object ob;
    t_searchterm_tokentype type;
    _searchterm_token* parent; // the group that holds it; null at the top
    char* key;                 // its own; null without one
    union {
        char* value;         // of a term: its own, never empty
        _linklist* children; // of a group, which frees them
    };
    int32_t flags;
};

extern "C" {
void unibrowser_search_initclass();

// Null for a term without a value. The token isn't in any list.
_searchterm_token* searchterm_token_new(long type, _searchterm_token* parent, const char* key,
                                        const char* value, long flags);

// A new list of the tokens at the top, which frees them. The text may be null.
_linklist* unibrowser_search_searchstring_to_tokenlist(const char* text);

// Puts all terms with the key "kind" and all with "package" together, level by level. Appends the
// search as it was understood to the text, and what it looks for to the dictionary: arrays of words
// by their keys, "other" for those without.
void unibrowser_search_optimize(_linklist* tokens, _string* text, _dictionary* elements,
                                const char* parentkey);
void unibrowser_search_do_optimize(_linklist* tokens, const char* key);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
