// A query with a label, which lists ask for the names that it finds.
#include "browser/browsermodel.h"
#include "kernel/checks.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "zub/database.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

struct querykind {
    object ob;
    symbol* category;
    void* label; // the maker's, as is the data
    void* data;
    querykind_function queryfn; // or null
};

static zubclass* s_class;

// Gives null when the object can't be allocated. Label and data are kept as pointers, so they have
// to outlive the query.
querykind* querykind_new(symbol* category, void* label, querykind_function query, void* data) {
    auto* const x = (querykind*)object_alloc(s_class);
    if (x) {
        x->category = category;
        x->label = label;
        x->queryfn = query;
        x->data = data;
    }
    return x;
}

// Sets the count in every case, but writes the arrays only when there are records. They then
// belong to the caller; `descriptions` may be null.
void querykind_execute(querykind* x, long* count, symbol*** names, symbol*** descriptions) {
    main_thread_only();
    void* result = nullptr;
    // The query function gives 0 for success. A query without a function finds nothing.
    const bool found = x->queryfn && !x->queryfn(x, &result);
    *count = found ? db_result_numrecords(result) : 0;
    const auto column = [&](long field) {
        auto** const all = (symbol**)sysmem_newptr((uint64_t)*count * sizeof(symbol*));
        for (long i = 0; all && i < *count; ++i) {
            // Symbols outlast the database result, which can therefore be freed below. A missing
            // text becomes the empty symbol, so no entry is null.
            const char* const text = db_result_string(result, i, field);
            all[i] = gensym(text ? text : "");
        }
        return all;
    };
    if (*count) {
        *names = column(0);
        if (descriptions)
            *descriptions = column(1);
        // Without memory for the names the count goes back to 0, so that nobody reads through a
        // null array.
        if (!*names)
            *count = 0;
    }
    // Also reached when the query failed but left a result behind.
    if (result)
        object_free(result);
}

void querykind_getlabel(querykind* x, void** label) {
    *label = x->label;
}

void querykind_initclass() {
    s_class = class_new("querykind", (method)querykind_new, nullptr, sizeof(querykind), nullptr,
                        ATYPE_CANT, 0);
    class_addmessages(s_class, {{"execute", (method)querykind_execute},
                                {"getlabel", (method)querykind_getlabel}});
    class_register("nobox"_sym, s_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
