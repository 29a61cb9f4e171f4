// The categories of the file browser. Each has an owner, an object that knows what it shows: it
// writes the queries, filters their rows and describes what is chosen. The model (browsermodel.h)
// and the panel (patcherbrowser.h) talk to it by messages only; README.md lists them.
//
// There is one owner for each category and kind of patcher. It is made on first use and stays.
#pragma once

#include "zub/base.h"

#include <string>
#include <vector>

typedef struct _dictionary _dictionary;

typedef object* (*categoryowner_creator)(symbol* category, symbol* variant); // or null

extern "C" {
void categoryowner_register(symbol* category, categoryowner_creator create);
// Null for a category that nobody has registered. The variant is the class name space of the
// patcher that the owner serves.
void categoryowner_lookup(symbol* category, symbol* variant, void** owner);
long categoryowner_isregistered(symbol* category);

// --- Which files the user's collections, and those of packages, hold

void categoryowner_setupcollections(); // does nothing when they are known
void categoryowner_reinitializecollections();
// Whether it was about a collection.
bool categoryowner_handlecollectionnotify(object* owner, void* sender, symbol* message, void* data);
bool categoryowner_isfileincollection(symbol* filename, symbol* collection);
}

// Adds the names of the collections that hold the file and aren't in the list yet.
void categoryowner_testcollectionmembership(object* owner, const char* filename,
                                            std::vector<symbol*>& names);
void categoryowner_sortcollectionlist(std::vector<symbol*>& names);

// --- Parts of queries

enum { FILTER_PARTS = 1 }; // a short text may also begin a part of the name, behind a dot
void categoryowner_setfiltercondition(std::string& sql, const char* column, symbol* text,
                                      long flags);
void categoryowner_setfactorycontentcondition(std::string& sql, bool include);

// Stores what stands between "##" and "##" in the text as "description".
void categoryowner_append_description(const char* text, _dictionary* d);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
