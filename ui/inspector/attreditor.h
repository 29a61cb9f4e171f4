// A row of an inspector: one attribute of all the objects that the row edits. Its value is read
// from the first of them and written to all. Main thread.
//
// The attribute is looked up at each use: objects exchange theirs, as when one is frozen.
#pragma once

#include "zub/objectlist.h"

#include <vector>

struct jinspector;

struct attreditor {
    object header;
    void* obex;
    jinspector* inspector; // which owns the row
    objectlist* list;      // the inspector's: the inspectees, or the objects in them
    symbol* name;
    symbol* label;
    symbol* dragrole;
    symbol* filetype;          // how the last cell chooses a file; or null
    long order;                // see attreditor_sort
    std::vector<atom>* revert; // the value when the row was made. Empty: unknown
    int8_t followed;           // at that time, that was the value of the style
    int8_t hasprototype;       // the class has a standard value
    int8_t shown;              // in the table
    int8_t objectlevel;        // `list` are the objects in the boxes
    int8_t boxattribute;       // that all boxes have
    int8_t basic;
};

void attreditor_initclass();
attreditor* attreditor_new(jinspector* x, objectlist* list, symbol* name, bool objectlevel);

void* attreditor_first(const attreditor* row);             // null when the objects are gone
long attreditor_mark(const attreditor* row, symbol* mark); // the number there, of the first object
symbol* attreditor_category(const attreditor* row);
bool attreditor_canset(const attreditor* row);
bool attreditor_changed(const attreditor* row); // since the row was made
void attreditor_keepvalue(attreditor* row);     // for "revert"

// Whether row a stands before row b: first those with a place, by place, then the others by label,
// and at the end those whose place counts from there. In shownattributes.cpp.
bool attreditor_sort(const attreditor* a, const attreditor* b);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
