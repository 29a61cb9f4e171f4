// Collections: named sets of files that the user groups in the file browser. They come from the
// user's product folder, from the program and from packages. Main thread.
//
// Those in a container are called "container/name". Results that are objects are new ones, which
// the caller frees, or null.
#pragma once

#include "zub/collection.h"
#include "zub/path.h"

#include <vector>

typedef struct _dictionary _dictionary;

enum { COLLECTION_CONTAINER = 1, COLLECTION_FILELIST = 2, COLLECTION_QUERY = 4 };

struct collection;
struct collectionlist;

extern "C" {
void collection_initclass(); // clients of "##collectionmanager##" hear "modified" and "delete"

collection* collection_new(symbol* name, long kind, long count, atom* atoms);
_dictionary* collection_todictionary(collection* x);
collection* collection_fromdictionary(_dictionary* d);
// Into a folder. Containers aren't written.
long collection_write(collection* x, t_pathid path);
// The names of the files that it stands for, each with the value 1.
void collection_maketestdictionary(collection* x, _dictionary** names);

collectionlist* collectionlist_new();
collectionlist* collectionlist_fromdictionary(_dictionary* d);
_dictionary* collectionlist_todictionary(collectionlist* x);
long collectionlist_write(collectionlist* x, const char* file, t_pathid path);
long collectionlist_writeindividual(collectionlist* x, t_pathid path);
// A new array (sysmem_freeptr) of all names.
long collectionlist_getnames(collectionlist* x, long* count, symbol*** names);
// What is found stays the list's. 1 or 0.
long collectionlist_findbyname(collectionlist* x, collection** found, symbol* name);

// In one folder (0: the user's), or in a file of many there.
long collection_getnamesinvol(const char* file, t_pathid path, long* count, symbol*** names);
collection* collection_getnamedinvol(const char* file, t_pathid path, symbol* name);
_atomarray* collection_getatomarrayforvol(const char* file, t_pathid path);

// In all sources that the flags name.
long collection_getall(_atomarray** dictionaries, long flags);
collection* collection_findnamed(symbol* name, long flags);
}

std::vector<symbol*> collection_names(long flags); // in all sources that the flags name

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
