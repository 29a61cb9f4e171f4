// What the owners of categories share: the attributes that the panel reads, and how they answer.
//
// Texts that an owner hands out stay as they are until it is asked the same again. They are members
// of its state, a C++ structure that the owner's free function deletes.
#pragma once

#include "browser/windows/filebrowser/categoryowner.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <span>
#include <string>
#include <vector>

struct categoryowner {
    object header;
    void* obex;
    int64_t rowheight;     // of the list of tabs
    int64_t detailsheight; // 0: it has nothing to tell
    symbol* label;
    symbol* description; // of its things, in the plural
    symbol* omnistring;  // finds the same in the search language
    symbol* prefix;
    symbol* kind;
    symbol* results_classname; // "results" or "photogrid"
    int8_t multiselect;
};

struct ownerclass {
    const char* name;
    const char* category;
    const char* label; // translated, as the next
    const char* description;
    const char* omnistring = "";
    const char* prefix = "";
    const char* kind = "";
    long rowheight = 20, detailsheight = 40;
    bool multiselect = false;
    const char* viewpreference = nullptr; // remembers the view, where there are two
};

// The attributes, the messages that all owners answer alike, and these. Registers the class, and
// that its category has owners, which `make` makes.
zubclass* ownerclass_new(const ownerclass& what, categoryowner_creator make, method free, long size,
                         std::span<const messagerow> messages);
// Null when memory runs out.
categoryowner* owner_alloc(zubclass* c, const ownerclass& what);
void owner_saveview(const categoryowner* x, const ownerclass& what);

// --- Answers

// {"tabs": [{"label": name}, ...], "defaultvalue": 0}, the caller's. A null `first` is left out.
_dictionary* new_filtertabs(symbol* first, const std::vector<symbol*>& names);
_dictionary* new_filtertabs(std::vector<atom>& tabs); // dictionaries, which it takes over
// {"category": name}, or {} for the first tab, which holds everything. The caller's.
_dictionary* new_extra(const std::vector<symbol*>& names, long tab);
symbol* get_category(_dictionary* extra); // the empty symbol: all
std::string without_suffix(const char* filename);
// A file's folder and name in one. False when there is no such folder.
bool find_file(const char* folder, const char* name, short* id, std::string& filename);
const char* get_text(_dictionary* d, symbol* key); // "" when it has none
std::string file_details(_dictionary* result);     // as markup: name, dimensions and path
_dictionary* get_metadata(_dictionary* result);    // or null
std::string escaped_for_markup(const char* text);
std::string escape_clause(const std::string& pattern); // after escape_forlike, if it needs one

// --- Owners whose tabs are collections build them anew when these change: at once while no panel
// shows them, else when it closes.

struct collectionlife {
    int8_t built, closed, stale;
};
void life_listen(void* owner); // to the collections
// For "notify" and "close": whether to forget the tabs now.
bool life_changed(collectionlife& life);
bool life_closed(collectionlife& life);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
