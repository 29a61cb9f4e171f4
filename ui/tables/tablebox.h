// A box that fills a tool window with a table. The classes of such boxes differ in what they answer
// the table (see zub/jdataview.h).
#pragma once

#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "zub/jbox.h"
#include "zub/jdataview.h"

#include <initializer_list>
#include <span>
#include <string>

struct tablebox {
    _jbox box;
    _jdataview* table;
    double rowheight;
    object* owner;   // of the window
    int8_t disabled; // nothing can be edited
};

// With the messages and attributes that all have, and more. Registered in "box". Whoever has fields
// for them puts these behind a tablebox, and says how large the whole is.
zubclass* tablebox_newclass(const char* name, method create,
                            std::initializer_list<messagerow> messages,
                            std::span<const attributerow> attributes = {},
                            long size = sizeof(tablebox));
tablebox* tablebox_new(zubclass* c, long count, atom* atoms); // null when it can't be made

struct tablecolumn {
    const char *name, *label;
    long width;
    bool visible, hideable, numeric;
};
// Sortable, and edited by the messages for cells and values.
_jcolumn* tablebox_addcolumn(tablebox* x, const tablecolumn& column, const char* component,
                             const char* value);

tablebox* toolwindow_addtable(object* patcher, const char* boxclass, const _rect& place);

// A column's text for whoever reads it, as getcelltext wants it.
void put_text(const std::string& from, char* text, long size);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
