// The drag from within: what the adapters of components, which turn the framework's callbacks into
// messages, need of it.
#pragma once

#include "zub/jdrag.h"

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

struct dragitem {
    ::object* object; // null once a source is gone
    bool owned;
};

// What can happen to what is dropped.
struct dropaction {
    std::string label;
    symbol* message;
    void* target;
    void* argument;
    bool iterated;
};

struct _jdrag {
    object header;
    void* obex;
    std::vector<dragitem>* items;
    std::vector<dropaction>* actions;
    int32_t globalx, globaly; // of the drop, on the screen
    int32_t x, y;             // the same, on the canvas
    long selectdropped;       // whether new boxes are selected
    void* boxlocation;        // above which new boxes go
    symbol* identity;         // of what the items were made from; or the empty symbol
    char forcemenu;           // show the actions also without the Option key
};

constexpr char MENU_FOR_THESE = 2; // in forcemenu: until the actions are cleared

extern "C" {
void jdrag_initclass();

// The drag that a text stands for. Null for every other text.
_jdrag* jdrag_fromstring(const char* text);
// The drag as it is when it was made from the same, else an empty one, and `fresh` is set.
_jdrag* jdrag_newhash(symbol* identity, bool* fresh);
void jdrag_additem(_jdrag* drag, void* object); // owned from then on
void jdrag_clearactions(_jdrag* drag);
void* filedrag_new(symbol* identity, symbol* name, symbol* kind);

symbol* jdrag_getitemsymbol(_jdrag* drag, long index); // a file's name, without known suffix
}
std::vector<symbol*> jdrag_getnames(_jdrag* drag);

// A translated text with names in place of its "%s". These may hold anything.
std::string with_names(std::string text, std::initializer_list<std::string_view> names);

// The class of the boxes that an action of patchers makes; null when any will do.
symbol* drop_classname(const symbol* action);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
