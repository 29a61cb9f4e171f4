// What is known about each object that a user can type: one line that says what it does, and the
// categories in which the browser, the palette and the reference list it.
//
// The table is the file "obj-qlookup.json" of the interface; packages add their own.
#pragma once

#include "zub/base.h"

#include <functional>
#include <memory>
#include <vector>

struct _dictionary;

extern "C" {
long objdata_load();        // reads the table anew. 0 or an error code
void objdata_addpackages(); // adds the objects of packages that have come since

const char* objdata_getdigest(symbol* name); // or null
symbol* objdata_getpicture(symbol* name);    // the file of its icon, or null
long objdata_islisted(symbol* name);         // 0: it is for the program itself. -1: unknown

long objdata_ismemberofcategory(symbol* name, symbol* category); // 1 or 0
symbol* objdata_getcategorybadge(symbol* category);              // or null

// Objects and categories that the table doesn't hold are passed over.
void objdata_addobjecttocategory(symbol* name, symbol* category);
void objdata_setcategorybadge(symbol* category, symbol* badge);
}

// Entries have "name", "digest" and "flags": 1 it has a picture ("palette_caption", "pic"), 2 it
// comes from somewhere else ("rolename"), 8 sound, 16 video. They are sorted by name.
struct objcategory {
    symbol* name;
    std::vector<std::shared_ptr<_dictionary>> entries;
};
using objcategories = std::vector<objcategory>; // "Basic" first

bool objdata_categoryname_sort(const symbol* a, const symbol* b); // whether a comes first

// The digest may be null. The role is "object", or what an offering object says.
using objecttest = std::function<bool(symbol* name, const char* digest, long flags, symbol* role)>;
// With 2 in `flags`, also what the objects in `offering` give by "execute" and "getlabel".
objcategories objdata_performfilter(const objecttest& passes, long flags, long count,
                                    void** offering);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
