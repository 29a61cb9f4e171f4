/*
 * Registers classes of owners, fills in their common attributes and builds the answers they share.
 * ownerclass_new is called once for a class, with a description that owner_alloc needs again for
 * each object. The answers form a path: new_filtertabs makes the tabs, new_extra turns the chosen
 * one into a dictionary, and get_category reads the category back out when a query comes. The life
 * functions decide when tabs made from collections are to be forgotten, by three flags that the
 * owner keeps.
 */
#include "browser/windows/filebrowser/owner.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/containers/dictionaryparts.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/path.h"
#include "zub/preferences.h"
#include "zub/registry.h"
#include "zub/translation.h"

#include <cstddef>
#include <cstring>
#include <utility>

// Most show no preview, and build their tables from no query.
static void createpreviewcomponent(categoryowner*, object*, void** component) {
    *component = nullptr;
}

static void basequery(categoryowner*, long, const char** sql) {
    *sql = nullptr;
}

static void do_nothing(categoryowner*) {
}

zubclass* ownerclass_new(const ownerclass& what, categoryowner_creator make, method free, long size,
                         std::span<const messagerow> messages) {
    zubclass* const c = class_new(what.name, (method)make, free, size, nullptr, ATYPE_CANT, 0);
    // The attributes are found through this offset, so an owner's structure has to begin with a
    // categoryowner.
    class_obexoffset_set(c, offsetof(categoryowner, obex));
#define FIELD(field, kind)                                                                         \
    { .name = #field, .type = kind, .offset = offsetof(categoryowner, field) }
    const attributerow rows[] = {
        FIELD(rowheight, "long"),    FIELD(label, "symbol"),  FIELD(description, "symbol"),
        FIELD(omnistring, "symbol"), FIELD(prefix, "symbol"), FIELD(kind, "symbol"),
        FIELD(multiselect, "char"),
    };
    class_addrows(c, rows);
    // A class gets this attribute only if it has details. panel_layout looks whether the attribute
    // exists and takes 0 when it doesn't.
    if (what.detailsheight)
        class_addrow(c, FIELD(detailsheight, "long"));
    // Likewise absent where there is no choice of view. owner_classname in panelboxes.cpp then
    // falls back to "results", whatever the field holds.
    if (what.viewpreference)
        class_addrow(c, FIELD(results_classname, "symbol"));
#undef FIELD
    const messagerow usual[] = {
        {"createpreviewcomponent", (method)createpreviewcomponent},
        {"basequery", (method)basequery},
        {"baseresult", (method)do_nothing},
        {"finalize", (method)do_nothing},
    };
    class_addmessages(c, usual);
    // May repeat a name from `usual`, as the operators do with "finalize", so the owner's messages
    // are added second.
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    categoryowner_register(gensym(what.category), make);
    return c;
}

categoryowner* owner_alloc(zubclass* c, const ownerclass& what) {
    auto* const x = (categoryowner*)object_alloc(c);
    if (!x)
        return nullptr;
    x->rowheight = what.rowheight;
    x->detailsheight = what.detailsheight;
    // Only the label and the description are shown to the user and translated; the other texts are
    // looked up or compared as they are.
    x->label = gensym_tr(what.label);
    x->description = gensym_tr(what.description);
    x->omnistring = gensym(what.omnistring);
    x->prefix = gensym(what.prefix);
    x->kind = gensym(what.kind);
    x->multiselect = what.multiselect;
    _dictionary* const preferences = simpleprefs_dictionary();
    // Set before the lookup, so that the field is valid even without preferences or a key for
    // them.
    x->results_classname = "photogrid"_sym;
    if (preferences && what.viewpreference)
        dictionary_getdefsym(preferences, gensym(what.viewpreference), &x->results_classname,
                             "photogrid"_sym);
    return x;
}

// Writes under the key that owner_alloc reads, so the next owner of the class starts with this
// view. It is meant for classes with a viewpreference, and does not test for one.
void owner_saveview(const categoryowner* x, const ownerclass& what) {
    if (_dictionary* const preferences = simpleprefs_dictionary())
        dictionary_appendsym(preferences, gensym(what.viewpreference), x->results_classname);
}

// --- Answers

_dictionary* new_filtertabs(std::vector<atom>& tabs) {
    _dictionary* const d = dictionary_new();
    dictionary_appendatoms(d, "tabs"_sym, (long)tabs.size(), tabs.data());
    dictionary_appendlong(d, "defaultvalue"_sym, 0);
    return d;
}

_dictionary* new_filtertabs(symbol* first, const std::vector<symbol*>& names) {
    std::vector<atom> tabs;
    const auto add = [&](symbol* name) {
        _dictionary* const tab = dictionary_new();
        dictionary_appendsym(tab, "label"_sym, name);
        // The reference from emplace_back is used at once, since the next tab may move the
        // vector's contents.
        atom_setobj(&tabs.emplace_back(), tab);
    };
    if (first)
        add(first);
    for (symbol* const name : names)
        add(name);
    return new_filtertabs(tabs);
}

_dictionary* new_extra(const std::vector<symbol*>& names, long tab) {
    _dictionary* const d = dictionary_new();
    // Tab 0 is the one put in front of the names, so tab 1 is names[0]. With two names, tab 2
    // gives names[1], and tab 3 or a negative one gives an empty dictionary.
    if (tab > 0 && tab <= (long)names.size())
        dictionary_appendsym(d, "category"_sym, names[(size_t)tab - 1]);
    return d;
}

symbol* get_category(_dictionary* extra) {
    symbol* category = ps_;
    if (extra)
        dictionary_getdefsym(extra, "category"_sym, &category, ps_);
    return category;
}

std::string without_suffix(const char* filename) {
    // Cuts at the last dot: "kick.loop.wav" becomes "kick.loop", and a name without a dot stays
    // whole.
    const char* const dot = strrchr(filename, '.');
    return dot ? std::string(filename, dot) : filename;
}

bool find_file(const char* folder, const char* name, short* id, std::string& filename) {
    const std::string pathname = std::string(folder) + "/" + name;
    char file[PATH_NAME_SIZE] = "";
    // The length is tested first, because `file` holds PATH_NAME_SIZE bytes with the closing zero.
    // path_frompathname returns 0 on success; after a failure `filename` is untouched.
    if (pathname.size() >= sizeof file || path_frompathname(pathname.c_str(), id, file))
        return false;
    filename = file;
    return true;
}

const char* get_text(_dictionary* d, symbol* key) {
    symbol* text = ps_;
    if (d)
        dictionary_getdefsym(d, key, &text, ps_);
    return text->name;
}

_dictionary* get_metadata(_dictionary* result) {
    return dictionary_in(result, "metadata"_sym);
}

std::string escaped_for_markup(const char* text) {
    std::string result;
    // One pass over the original text, so the ampersands that the replacements bring in are not
    // escaped a second time.
    for (; *text; ++text)
        result += *text == '&'   ? "&amp;"
                  : *text == '<' ? "&lt;"
                  : *text == '>' ? "&gt;"
                                 : std::string(1, *text);
    return result;
}

// "(2400 x 1600)", or nothing.
static std::string dimensions_of(_dictionary* metadata) {
    long count = 0;
    atom* sizes = nullptr;
    // Anything but exactly two numbers counts as no dimensions.
    if (!metadata || dictionary_getatoms(metadata, "dimensions"_sym, &count, &sizes) || count != 2)
        return "";
    return "(" + std::to_string(atom_getlong(sizes)) + " x " +
           std::to_string(atom_getlong(sizes + 1)) + ")";
}

std::string file_details(_dictionary* result) {
    _dictionary* const metadata = get_metadata(result);
    const char* const path = get_text(metadata, "path"_sym);
    // The name comes from the result itself, the path from its metadata. Without a path the line
    // break is left out too.
    return "<b>" + escaped_for_markup(get_text(result, "filename"_sym)) + "</b> " +
           dimensions_of(metadata) + (*path ? "<br />" + escaped_for_markup(path) : "");
}

std::string escape_clause(const std::string& pattern) {
    // In standard SQL a backslash in a LIKE pattern is an ordinary character until an ESCAPE
    // clause names it. A pattern without one needs no clause.
    return pattern.find('\\') == std::string::npos ? "" : " ESCAPE '\\'";
}

// --- Collections

void life_listen(void* owner) {
    categoryowner_reinitializecollections(); // nobody may have heard of the last changes
    if (void* const manager = "##collectionmanager##"_sym->thing)
        object_attach_byptr_register(owner, manager, "nobox"_sym);
}

// With built 1 and closed 0, a change only sets stale and returns false, so the tabs on show stay.
// life_closed then clears stale and built and returns true. A further change while closed returns
// false, as nothing is built any more.
bool life_changed(collectionlife& life) {
    if (!life.closed)
        life.stale = 1;
    return life.closed && std::exchange(life.built, 0);
}

bool life_closed(collectionlife& life) {
    life.closed = 1;
    // When nothing is stale the second exchange is not reached, so `built` survives and the tabs
    // can be used again.
    return std::exchange(life.stale, 0) && std::exchange(life.built, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
