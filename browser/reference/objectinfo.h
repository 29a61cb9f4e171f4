// An entry of the lists of objects, files and what is written about them: it can be dragged into a
// patcher. The class "obc_objectinfo", or "objectinfo_", in "nobox".
#pragma once

#include "zub/base.h"

#include <juce_graphics/juce_graphics.h>

struct _dictionary;

struct objectinfo {
    object header;
    void* obex;
    symbol* name;
    symbol* name_space;     // of the class
    symbol* kind;           // its "dragrole": "object", a kind of file ...
    symbol* digest;         // one line about it; null until it is looked up
    symbol* displayname;    // in place of the name; null: none
    _dictionary* classinfo; // not its own; or null
    int8_t marked;          // the last filter lets it pass
};

void objectinfo_initclass();
objectinfo* objectinfo_new(symbol* name, symbol* kind); // freed with object_free

// One line about it: what is written about its class, when it has none of its own. Never null.
const char* objectinfo_getdigest(objectinfo* x);
juce::Image objectinfo_geticon(const objectinfo* x);       // of its kind; invalid without one
juce::Colour objectinfo_rowcolour(int row, bool selected); // behind it in a list

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
