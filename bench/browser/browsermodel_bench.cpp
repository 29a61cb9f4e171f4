// The file browser's results: 50,000 rows pass the owner of their category, which says what each
// is.
#include "bench/support/yardstick.h"
#include "browser/browsermodel.h"
#include "browser/windows/filebrowser/categoryowner.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "tests/support/start_kernel.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/object.h"

#include <string>
#include <vector>

// Times browsermodel_createresults for 50,000 rows that come from a category owner with almost no
// work of its own. The owner's results method announces the row count, nthresult points at a
// prepared name, and filter picks the display name and the kind. The yardstick builds similar
// dictionaries by direct calls, so the two differ by what the model adds around them. Both sides
// read one shared list of names, which is made on first use and kept.
static constexpr long row_count = 50000;

// Nothing changes the vector once it is made, so the character pointers that nthresult hands out
// stay valid until the program ends.
static const std::vector<std::string>& names() {
    static const std::vector<std::string> all = [] {
        std::vector<std::string> made;
        for (long i = 0; i < row_count; ++i)
            made.push_back("drum " + std::to_string(i) + ".wav");
        return made;
    }();
    return all;
}

static void query(object*, symbol*, _dictionary*, const char**) {
}

// The field count of 2 has to agree with nthresult, which writes fields[0] and fields[1].
static void results(object*, long* count, long* fields) {
    *count = row_count;
    *fields = 2;
}

// Both fields point into the shared names and nothing is copied. For row 7 each of them reads
// "drum 7.wav".
static void nthresult(object*, long row, const char** fields) {
    fields[0] = fields[1] = names()[(size_t)row].c_str();
}

// Takes the second field that nthresult filled. The kind is the same one that by_direct_calls
// stores, to keep the entries comparable.
static void filter(object*, long, long, const char** row, _dictionary*, const char** displayname,
                   char*, _dictionary**, symbol** kind) {
    *displayname = row[1];
    *kind = "audiofile"_sym;
}

// The instance needs no more than a plain object, since its methods take everything from names().
// The class is registered before the first object is allocated from it.
static object* owner_new(symbol*, symbol*) {
    zubclass* const c = class_new("bench_owner", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_addmessages(c, {{"query", (method)query},
                          {"results", (method)results},
                          {"nthresult", (method)nthresult},
                          {"filter", (method)filter}});
    class_register("nobox"_sym, c);
    return (object*)object_alloc(c);
}

static void through_the_model(benchmark::State& state) {
    // The kernel, the classes and the owner are set up once, before the timed loop, and the model
    // is reused by later runs.
    static browsermodel* const model = [] {
        start_kernel();
        collection_initclass();
        browsermodel_initclass();
        categoryowner_register("bench"_sym, owner_new);
        return browsermodel_new();
    }();
    for (auto _ : state)
        browsermodel_createresults(model, "bench"_sym, "box"_sym, ps_, nullptr);
}

static void by_direct_calls(benchmark::State& state) {
    start_kernel();
    static _dictionary* last = nullptr; // the model keeps its last results, too
    for (auto _ : state) {
        _atomarray* const entries = atomarray_new(0, nullptr);
        // The flag hands the entries to the array, so that freeing it also frees the 50,000
        // dictionaries.
        atomarray_flags(entries, ATOMARRAY_FLAG_FREECHILDREN);
        for (const std::string& name : names()) {
            _dictionary* const entry = dictionary_new();
            dictionary_appendsym(entry, "filename"_sym, gensym(name.c_str()));
            dictionary_appendsym(entry, "kind"_sym, "audiofile"_sym);
            dictionary_appendsym(entry, "displayname"_sym, gensym(name.c_str()));
            atom a;
            atom_setobj(&a, entry);
            atomarray_appendatom(entries, &a);
        }
        _dictionary* const all = dictionary_new();
        dictionary_appendatomarray(all, "results"_sym, entries);
        // The previous results go after the new ones are complete, so two sets exist at that
        // moment. As last is static, the set left by one run is freed in the first round of the
        // next.
        if (last)
            object_free(last);
        last = all;
    }
}

YARDSTICK("50,000 rows of the file browser", through_the_model, "the same dictionaries by calls",
          by_direct_calls, 1.5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
