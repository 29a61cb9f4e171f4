#include "browser/browsermodel.h"

#include "browser/search/filedatabase.h"
#include "browser/windows/filebrowser/categoryowner.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/clock.h"
#include "zub/database.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>

struct browsermodel {
    object ob;
    _dictionary* querydict;   // the last query; null before the first one
    _dictionary* resultsdict; // what it found
    struct clock* clock;      // waits for the next letter
};

static zubclass* s_class;
constexpr long most_fields = 100;

static void replace(_dictionary*& place, _dictionary* d) {
    object_free(place);
    place = d;
}

static void browsermodel_free(browsermodel* x) {
    if (x->clock)
        freeobject(x->clock);
    replace(x->querydict, nullptr);
    replace(x->resultsdict, nullptr);
}

static symbol* name_in(_dictionary* d, symbol* key) {
    symbol* name = ps_;
    dictionary_getdefsym(d, key, &name, ps_);
    return name;
}

static void browsermodel_results(browsermodel* x) {
    browsermodel_createresults(
        x, name_in(x->querydict, "category"_sym), name_in(x->querydict, "classnamespace"_sym),
        name_in(x->querydict, "text"_sym), dictionary_in(x->querydict, "extra"_sym));
    if (x->resultsdict)
        object_notify(x, "results"_sym, x->resultsdict);
}

static void browsermodel_tick(browsermodel* x) {
    defer_low(x, (method)browsermodel_results, nullptr, 0, nullptr);
}

browsermodel* browsermodel_new() {
    main_thread_only();
    auto* const x = (browsermodel*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->clock = clock_new(x, (method)browsermodel_tick);
    return (browsermodel*)object_register("nobox"_sym, symbol_unique(), x);
}

void browsermodel_query(browsermodel* x, _dictionary* query) {
    main_thread_only();
    replace(x->querydict, dictionary_clone(query));
    if (x->querydict)
        clock_delay(x->clock, 10);
}

static void* owner_of(symbol* category, symbol* name_space) {
    void* owner = nullptr;
    categoryowner_lookup(category, name_space, &owner);
    return owner;
}

void browsermodel_basequery(browsermodel*, symbol* category, symbol* name_space) {
    main_thread_only();
    void* const owner = owner_of(category, name_space);
    if (!owner)
        return;
    for (long query = 0;; ++query) {
        const char* sql = nullptr;
        object_method(owner, "basequery"_sym, query, &sql);
        if (!sql)
            break;
        void* rows = nullptr;
        zubdb_query_direct(&rows, sql);
        const long fields = db_result_numfields(rows);
        for (long i = 0; char** const row = db_result_nextrecord(rows); ++i)
            object_method(owner, "baseresult"_sym, query, i, fields, row);
        object_free(rows);
    }
    object_method(owner, "finalize"_sym);
}

// --- Results

namespace {

// What the owner of a category says about a row.
struct Row {
    const char* fields[most_fields];
    const char* displayname = nullptr;
    char skip = 0;
    _dictionary* metadata = nullptr; // a new one, or null
    symbol* kind = nullptr;
};

_dictionary* entry_for(const Row& row) {
    _dictionary* const entry = dictionary_new();
    symbol* const filename = gensym(row.fields[0] ? row.fields[0] : "");
    dictionary_appendsym(entry, "filename"_sym, filename);
    dictionary_appendsym(entry, "kind"_sym, row.kind ? row.kind : ps_);
    const bool same = !row.displayname || !strcmp(row.displayname, filename->name);
    dictionary_appendsym(entry, "displayname"_sym, same ? filename : gensym(row.displayname));
    if (row.metadata)
        dictionary_appenddictionary(entry, "metadata"_sym, row.metadata);
    return entry;
}

} // namespace

void browsermodel_createresults(browsermodel* x, symbol* category, symbol* name_space, symbol* text,
                                _dictionary* extra) {
    main_thread_only();
    void* const owner = owner_of(category, name_space);
    if (!owner)
        return;
    const char* sql = nullptr;
    void* rows = nullptr;
    long count = 0, fields = 0;
    method nthresult = nullptr;
    object_method(owner, "query"_sym, text, extra, &sql);
    if (sql) {
        zubdb_query_direct(&rows, sql);
        count = db_result_numrecords(rows);
        fields = db_result_numfields(rows);
    } else {
        object_method(owner, "results"_sym, &count, &fields);
        nthresult = zgetfn(owner, "nthresult"_sym);
    }
    fields = std::min(fields, most_fields);

    _atomarray* const entries = atomarray_new(0, nullptr);
    atomarray_flags(entries, ATOMARRAY_FLAG_FREECHILDREN);
    const method filter = zgetfn(owner, "filter"_sym);
    for (long i = 0; i < count && filter; ++i) {
        Row row;
        if (char** const record = sql ? db_result_nextrecord(rows) : nullptr) {
            std::copy_n(record, fields, row.fields);
        } else {
            std::fill_n(row.fields, std::max(fields, 1L), nullptr);
            if (nthresult)
                nthresult(owner, i, row.fields);
        }
        filter(owner, i, fields, row.fields, extra, &row.displayname, &row.skip, &row.metadata,
               &row.kind);
        if (row.skip) {
            object_free(row.metadata);
            continue;
        }
        atom entry;
        atom_setobj(&entry, entry_for(row));
        atomarray_appendatom(entries, &entry);
    }
    object_free(rows);
    _dictionary* const results = dictionary_new();
    dictionary_appendatomarray(results, "results"_sym, entries);
    replace(x->resultsdict, results);
}

void browsermodel_initclass() {
    s_class = class_new("browsermodel", (method)browsermodel_new, (method)browsermodel_free,
                        sizeof(browsermodel), nullptr, ATYPE_CANT, 0);
    class_addmessages(s_class, {{"query", (method)browsermodel_query},
                                {"basequery", (method)browsermodel_basequery}});
    class_register("nobox"_sym, s_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
