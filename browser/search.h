// What the search field of the file browser finds. The language is that of
// browser/search/searchlanguage.h.
//
// Results go into the caller's dictionary, which then owns them; when nothing is found, it stays as
// it was.
#pragma once

#include <string>

typedef struct _dictionary _dictionary;
typedef struct _atomarray _atomarray;

extern "C" {
// Runs a search text. The result receives "sqlresult", an array of dictionaries with "_filename",
// "_kind", "_path", "_name", "_desc" and others, "optimized", the text as it was understood, and
// "elements", its words by key. -1 when nothing is searched.
long unibrowser_search_dosearch(const char* text, _dictionary* result);

// "name" and "description" of an object that has an example and changes every day.
long unibrowser_search_ootd(_dictionary* result);

// "factory", "collections" (the user's) and "packages". Always -1.
long unibrowser_search_collection_getall(_dictionary* result);

// Completes the last of the pieces that commas part. The others narrow what is found.
enum { COMPLETE_FILES = 0, COMPLETE_TAGS = 1, COMPLETE_COLLECTIONS = 2 };
long unibrowser_search_autocomplete_dosearch(long mode, const char* text, _dictionary* result);

// The snippet with the id or, when that is 0, those that the text names. Each file's name leads to
// what is known about it.
long unibrowser_search_snippets_dosearch(long id, const char* text, _dictionary* result,
                                         long exact);
_dictionary* unibrowser_search_getsnippetdictionary(const char* file); // the caller's, or null

// The rows of a query, each with its fields' names, under "sqlresult".
void db_result_to_dictionary(void* rows, _dictionary* result);
}

// Appends what makes the files of the open projects count as indexed.
void unibrowser_search_addprojectstatus(std::string& sql);
// From a folder, or from a file of many there (else null).
void unibrowser_search_collection_append_to_atomarray(const char* file, short folder,
                                                      _atomarray* collections);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
