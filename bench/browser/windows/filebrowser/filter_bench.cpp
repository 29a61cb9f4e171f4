// What a panel lists: each row goes through the owner of its category.
#include "bench/support/yardstick.h"
#include "browser/browsermodel.h"
#include "browser/windows/filebrowser/owners.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "tests/support/start_kernel.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/dictionary.h"
#include "zub/object.h"

#include <string>
#include <vector>

// Times browsermodel_createresults for a group of 50,000 names listed through the operators'
// category owner. The names are put into a dictionary that hangs on the symbol dsp.fexo, and the
// extra dictionary of the request names the group. The yardstick makes similar entries by direct
// calls. Both sides share one list of symbols, made on first use.
static constexpr long rows = 50000;

static const std::vector<symbol*>& names() {
    static const std::vector<symbol*> all = [] {
        // The kernel has to run before the first gensym, and new_model relies on names() having
        // started it.
        start_kernel();
        std::vector<symbol*> made;
        for (long i = 0; i < rows; ++i)
            made.push_back(gensym(("row" + std::to_string(i)).c_str()));
        return made;
    }();
    return all;
}

static browsermodel* new_model() {
    browsermodel_initclass();
    operators_categoryowner_initclass();
    // Two levels: groups maps "many" to group, and group holds each row's name as a key with the
    // number 1.
    _dictionary *const groups = dictionary_new(), *const group = dictionary_new();
    for (symbol* const name : names())
        dictionary_appendlong(group, name, 1);
    dictionary_appenddictionary(groups, "many"_sym, group);
    "dsp.fexo"_sym->thing = groups;
    return browsermodel_new();
}

static void filter_rows(benchmark::State& state) {
    // Built once, so preparing the 50,000 names is not part of the measured loop.
    static browsermodel* const model = new_model();
    _dictionary* const extra = dictionary_new();
    // The same word under which new_model filed its group; with another one the rows would not be
    // the prepared ones.
    dictionary_appendsym(extra, "category"_sym, "many"_sym);
    for (auto _ : state)
        browsermodel_createresults(model, "browsefexoop_dsp"_sym, "box"_sym, ps_, extra);
    // Freed after the loop, since every round passes the same dictionary.
    object_free(extra);
}

static void make_dictionaries(benchmark::State& state) {
    for (auto _ : state) {
        _atomarray* const entries = atomarray_new(0, nullptr);
        // Lets the array free its entries, so that the one object_free below releases the whole
        // round.
        atomarray_flags(entries, ATOMARRAY_FLAG_FREECHILDREN);
        for (symbol* const name : names()) {
            _dictionary* const entry = dictionary_new();
            dictionary_appendsym(entry, "filename"_sym, name);
            dictionary_appendsym(entry, "kind"_sym, "object"_sym);
            dictionary_appendsym(entry, "displayname"_sym, name);
            // Each row also gets an empty metadata dictionary, which makes two dictionaries per
            // row and 100,000 per round.
            dictionary_appenddictionary(entry, "metadata"_sym, dictionary_new());
            atom a;
            atom_setobj(&a, entry);
            atomarray_appendatom(entries, &a);
        }
        // Freeing lies inside the loop and is part of the time.
        object_free(entries);
    }
}

YARDSTICK("filter 50,000 rows of a panel", filter_rows, "the same dictionaries by direct calls",
          make_dictionaries, 1.5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
