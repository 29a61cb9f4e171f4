// "browsecollections": what the collections of the user and of packages hold, or find.
#include "packages/collections.h"

#include "browser/search.h"
#include "browser/search/filedatabase.h"
#include "browser/search/sqltext.h"
#include "browser/windows/filebrowser/owner.h"
#include "browser/windows/filebrowser/owners.h"
#include "files/types/filetype.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/atomtext.h"
#include "zub/database.h"
#include "zub/dictionary.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cstddef>
#include <utility>

static constexpr ownerclass s_what{.name = "collections_categoryowner",
                                   .category = "browsecollections",
                                   .label = "Collections",
                                   .description = "collections"};

static constexpr long shown_collections = COLLECTIONS_USER | COLLECTIONS_PACKAGES;
static constexpr uint32_t text_type = filetype("TEXT");

namespace {
struct foundfile {
    std::string name, path;
    symbol* kind;
};

struct collections_state {
    // Each entry is owned and freed by forget_collections. Its position is also the number of its
    // tab.
    std::vector<collection*> collections;
    // Filled by collections_query; collections_nthresult and collections_filter read it by row
    // index, so it must not change while those rows are in use.
    std::vector<foundfile> results;
    std::string details;
};

struct collections_categoryowner {
    categoryowner base;
    collections_state* state;
    collectionlife life;
};
} // namespace

static zubclass* s_class;

// --- Tabs

static void forget_collections(collections_categoryowner* x) {
    // The list is emptied after its entries are freed, so a second call does nothing, as when
    // collections_free follows collections_close.
    for (collection* const each : x->state->collections)
        object_free(each);
    x->state->collections.clear();
}

// The list is built once, but the closed mark is reset on each call, before the early return.
static void collections_finalize(collections_categoryowner* x) {
    x->life.closed = 0;
    if (std::exchange(x->life.built, 1))
        return;
    // A name whose collection is not found is left out, so the list holds no null and name_of
    // needs no check.
    for (symbol* const each : collection_names(shown_collections))
        if (collection* const found = collection_findnamed(each, shown_collections))
            x->state->collections.push_back(found);
}

static symbol* name_of(collection* c) {
    return (symbol*)object_method(c, "getname"_sym);
}

// Null stands where the other owners pass an "All" label, so tab 0 is the first collection. Of 130
// collections, the first 100 would get a tab; the rest stay in the list without one.
static void collections_filtertab(collections_categoryowner* x, _dictionary** result) {
    constexpr size_t most = 100;
    std::vector<symbol*> names;
    for (collection* const each : x->state->collections)
        if (names.size() < most)
            names.push_back(name_of(each));
    *result = new_filtertabs(nullptr, names);
}

static void collections_ouc_dictionary(collections_categoryowner* x, long tab, long,
                                       _dictionary** result) {
    const auto& all = x->state->collections;
    *result = dictionary_new();
    if (tab >= 0 && tab < (long)all.size())
        dictionary_appendstring(*result, "category"_sym, name_of(all[(size_t)tab])->name);
}

// --- Results

static std::string lower(std::string text) {
    // Only A to Z change, whatever the locale. The bytes of other UTF-8 characters lie outside
    // that range and pass as they are, so "É" and "é" stay different.
    std::transform(text.begin(), text.end(), text.begin(),
                   [](char c) { return c >= 'A' && c <= 'Z' ? (char)(c - 'A' + 'a') : c; });
    return text;
}

// Runs one query for each name that add_result accepts. A failed query, no row or a null text
// leave the kind at ps_, so the result is not null.
static symbol* kind_of(const std::string& name) {
    void* rows = nullptr;
    symbol* kind = ps_;
    if (zubdb_query_direct(&rows, ("SELECT DISTINCT _kind FROM _things WHERE _filename IS '" +
                                   escape_singlequotes(name) + "'")
                                      .c_str()) ||
        !rows)
        return kind;
    // If a name has several kinds, the first row decides. The symbol is made before the rows that
    // the text came from are freed.
    if (const char* const text =
            db_result_numrecords(rows) > 0 ? db_result_string(rows, 0, 0) : nullptr)
        kind = gensym(text);
    object_free(rows);
    return kind;
}

// Words that the user typed, in lower case.
static void add_result(collections_categoryowner* x, const std::string& typed, const char* name,
                       const char* path) {
    // From three characters on, the typed text may stand anywhere in the name: "kic" finds
    // "sidekick.wav", while "ki" finds "kick.wav" but not "sidekick.wav". Empty typed text is a
    // prefix of every name, so it accepts all but empty names.
    constexpr size_t short_text = 3;
    const std::string file = lower(name);
    if (file.empty() || !(file.starts_with(typed) ||
                          (typed.size() >= short_text && file.find(typed) != std::string::npos)))
        return;
    x->state->results.push_back({name, path, kind_of(name)});
}

// An entry of a file list can be a symbol or a string object. Other objects give "", which
// add_result drops.
static const char* text_of(const atom* a) {
    if (a->type == ATYPE_SYM)
        return a->value.as_sym->name;
    void* const held = atom_getobj(a);
    const bool is_string = held && object_classname(held) == "string"_sym;
    return is_string ? string_getptr((_string*)held) : "";
}

// The collection's atoms form the search text that is run here; what the user typed only narrows
// the rows afterwards, in add_result.
static void search(collections_categoryowner* x, const std::string& typed, long count,
                   atom* words) {
    long size = 0;
    char* text = nullptr;
    atom_gettext(count, words, &size, &text, ATOM_GETTEXT_SYM_NO_QUOTE);
    _dictionary* const found = dictionary_new();
    long files = 0;
    atom* rows = nullptr;
    // Both calls return nonzero on failure. The loop is then passed over, and control still
    // reaches the two releases below, which must follow it because the rows are read from the
    // dictionary.
    if (text && !unibrowser_search_dosearch(text, found) &&
        !dictionary_getatoms(found, "sqlresult"_sym, &files, &rows))
        for (long i = 0; i < files; ++i)
            if (auto* const row = (_dictionary*)atom_getobj(rows + i))
                add_result(x, typed, get_text(row, "_filename"_sym), get_text(row, "_path"_sym));
    object_free(found);
    sysmem_freeptr(text);
}

// Answers without SQL: *sql stays null and the rows go into x->state->results, from where
// collections_results and collections_nthresult hand them out.
static void collections_query(collections_categoryowner* x, symbol* text, _dictionary* extra,
                              const char** sql) {
    const auto& all = x->state->collections;
    *sql = nullptr;
    // Cleared before the first early return, so an unknown category or a collection without
    // contents does not show the rows of the last query.
    x->state->results.clear();
    symbol* const category = get_category(extra);
    const auto chosen = std::find_if(all.begin(), all.end(),
                                     [=](collection* each) { return name_of(each) == category; });
    if (chosen == all.end())
        return;
    auto* const contents = (_atomarray*)object_method(*chosen, "getcontents"_sym);
    if (!contents)
        return;
    const auto* const type = (symbol*)object_method(*chosen, "gettype"_sym);
    const std::string typed = text ? lower(text->name) : "";
    long count = 0;
    atom* atoms = nullptr;
    atomarray_getatoms(contents, &count, &atoms);
    if (type == "query"_sym)
        search(x, typed, count, atoms);
    // The type is part of the loop condition, so a collection that is neither "query" nor
    // "filelist" gives no rows. A file list supplies names alone; the path stays empty, and
    // collections_getname relies on that.
    for (long i = 0; type == "filelist"_sym && i < count; ++i)
        add_result(x, typed, text_of(atoms + i), "");
    object_free(contents);
}

static void collections_results(collections_categoryowner* x, long* count, long* fields) {
    *count = (long)x->state->results.size();
    *fields = 2;
}

// The pointers lead into the stored results and hold until the next query clears them. An index
// out of range gives two empty strings, not null.
static void collections_nthresult(collections_categoryowner* x, long index, const char** row) {
    const auto& results = x->state->results;
    const bool there = index >= 0 && index < (long)results.size();
    row[0] = there ? results[(size_t)index].name.c_str() : "";
    row[1] = there ? results[(size_t)index].path.c_str() : "";
}

static void collections_filter(collections_categoryowner* x, long index, long, const char** fields,
                               _dictionary*, const char** name, char*, _dictionary** metadata,
                               symbol** kind) {
    const auto& results = x->state->results;
    *name = fields[0];
    *kind = index >= 0 && index < (long)results.size() ? results[(size_t)index].kind : ps_;
    *metadata = dictionary_new();
    dictionary_appendstring(*metadata, "path"_sym, fields[1]);
}

static void collections_makedetails(collections_categoryowner* x, _dictionary* result,
                                    const char** text, char* isnew) {
    const char* const name = get_text(result, "filename"_sym);
    symbol* kind = ps_;
    filekind_getname_fromfilename(name, text_type, &kind);
    x->base.kind = kind;
    // Kept in the state because *text points into it; the next call overwrites it.
    x->state->details =
        "<b>" + escaped_for_markup(name) + "</b><br />" + escaped_for_markup(kind->name);
    *text = x->state->details.c_str();
    *isnew = 0;
}

static void collections_getname(collections_categoryowner*, object* panel, long row, symbol* usual,
                                symbol** name) {
    auto* const result = (_dictionary*)object_method(panel, "getnthresult"_sym, row);
    // The path is empty for rows from a file list, and these keep the usual name; rows with a path
    // use their file name.
    const bool known = *get_text(get_metadata(result), "path"_sym);
    *name = known ? gensym(get_text(result, "filename"_sym)) : usual;
}

// --- Life

static void collections_notify(collections_categoryowner* x, symbol*, symbol*, void* sender,
                               void* data) {
    // The sender is checked before life_changed is called, so messages from other senders leave
    // x->life alone.
    if (sender && data && object_classname(sender) == "collectionmanager"_sym &&
        life_changed(x->life))
        forget_collections(x);
}

static void collections_close(collections_categoryowner* x) {
    if (life_closed(x->life))
        forget_collections(x);
}

static void collections_free(collections_categoryowner* x) {
    forget_collections(x);
    delete std::exchange(x->state, nullptr);
}

static object* collections_new(symbol*, symbol*) {
    auto* const x = (collections_categoryowner*)owner_alloc(s_class, s_what);
    if (!x)
        return nullptr;
    // The state must exist before life_listen, because the handlers for notify and close reach
    // through it.
    x->state = new collections_state;
    life_listen(x);
    return &x->base.header;
}

void collections_categoryowner_initclass() {
    // There is no "basequery" here, because collections_finalize gathers the tabs without SQL. The
    // casts hide the parameter lists from the compiler, so a changed signature must be matched by
    // hand.
    const messagerow messages[] = {
        {"makedetails", (method)collections_makedetails},
        {"filtertab", (method)collections_filtertab},
        {"ouc_dictionary", (method)collections_ouc_dictionary},
        {"finalize", (method)collections_finalize},
        {"results", (method)collections_results},
        {"nthresult", (method)collections_nthresult},
        {"query", (method)collections_query},
        {"filter", (method)collections_filter},
        {"getname", (method)collections_getname},
        {"close", (method)collections_close},
        {"notify", (method)collections_notify},
    };
    s_class = ownerclass_new(s_what, collections_new, (method)collections_free,
                             sizeof(collections_categoryowner), messages);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
