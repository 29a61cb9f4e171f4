// What stands between the file browser's views and the owners of its categories. The classes are
// made by name in "nobox", and their messages pass plain arguments. Main thread.
#pragma once

#include "zub/base.h"

typedef struct _dictionary _dictionary;

// Runs the queries of a category. Whoever attaches to it hears "results" with a dictionary: under
// "results" stand dictionaries with "filename", "kind", "displayname" and perhaps "metadata".
struct browsermodel;

// Lists the names that one query finds.
struct querykind;
typedef long (*querykind_function)(querykind* x, void** result); // 0 with a result

// A stand-in for what fills a list: three made-up rows with the search text.
struct objectsearch;

extern "C" {
void browsermodel_initclass();
void querykind_initclass();
void objectsearch_initclass();

browsermodel* browsermodel_new(); // registered under a name of its own, so that one can attach
// "query": copies the dictionary's "category", "classnamespace", "text" and "extra". The results
// follow a little later, once for several queries in a row.
void browsermodel_query(browsermodel* x, _dictionary* query);
// "basequery": hands the owner what it builds its tables from.
void browsermodel_basequery(browsermodel* x, symbol* category, symbol* name_space);
// The results stay as they were when nobody owns the category.
void browsermodel_createresults(browsermodel* x, symbol* category, symbol* name_space, symbol* text,
                                _dictionary* extra);

querykind* querykind_new(symbol* category, void* label, querykind_function query, void* data);
// "execute": new arrays (sysmem_freeptr) when the count isn't 0. The place for the descriptions may
// be null.
void querykind_execute(querykind* x, long* count, symbol*** names, symbol*** descriptions);
void querykind_getlabel(querykind* x, void** label); // "getlabel"
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
