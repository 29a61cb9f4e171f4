// "browsefexoop_dsp" and "browsefexoop_vbl": what the patchers of codefiles.cpp are
// made of. These are classes of a name space of their own; a dictionary that is bound to its symbol
// groups them, and comes with whatever makes the code.
#include "browser/windows/filebrowser/owner.h"
#include "browser/windows/filebrowser/owners.h"
#include "kernel/containers/dictionaryparts.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>

namespace {
// The index into this array is the number that each owner keeps in `which`. s_namespaces, s_errors
// and s_classes use the same order, so a third kind needs a row in each of them and a creator of
// its own in operators_categoryowner_initclass.
constexpr ownerclass s_what[] = {{.name = "fexoop_dsp_categoryowner",
                                  .category = "browsefexoop_dsp",
                                  .label = "Operators",
                                  .description = "Fexo DSP Operators"},
                                 {.name = "fexoop_vbl_categoryowner",
                                  .category = "browsefexoop_vbl",
                                  .label = "Operators",
                                  .description = "Fexo Vurbe Operators"}};
constexpr const char* s_namespaces[] = {"dsp.fexo", "vbl.fexo"};
constexpr const char* s_errors[] = {"fexoop_dsp can't get operator dictionary",
                                    "fexoop_vbl can't get operator dictionary"};

struct operators_state {
    // `classes` is filled by "finalize" and stays, `groups` by "filtertab", and `results` anew by
    // "results". `name` and `details` back the pointers that "filter" and "makedetails" hand out,
    // so the next call of the same message overwrites them.
    std::vector<symbol*> classes, groups, results;
    std::string name, details;
};

struct operators_categoryowner {
    // First, because the owner is handed around as a categoryowner and as an object, and cast
    // back.
    categoryowner base;
    operators_state* state;
    symbol *category, *text; // of the last query
    int64_t which;
};
} // namespace

// Set by operators_categoryowner_initclass. operators_new allocates from it, so no owner can be
// made before that has run.
static zubclass* s_classes[std::size(s_what)];

static _dictionary* operators_of(const operators_categoryowner* x) { // or null, with an error
    void* const bound = gensym(s_namespaces[x->which])->thing;
    // Anything may be bound to a symbol, so the class is checked before the cast.
    if (bound && object_classname(bound) == "dictionary"_sym)
        return (_dictionary*)bound;
    error("%s", s_errors[x->which]);
    return nullptr;
}

static void operators_finalize(operators_categoryowner* x) {
    long count = 0;
    symbol** names = nullptr;
    // The array is ours to free, but the symbols in it are not, so copying the pointers is enough.
    class_namespace_getclassnames(gensym(s_namespaces[x->which]), &count, &names);
    std::vector<symbol*>& classes = x->state->classes;
    classes.assign(names, names + count);
    sysmem_freeptr(names);
    std::erase(classes, "newobj"_sym);
    // Sorted by their texts, since comparing the pointers would give an order without meaning to
    // the user.
    std::sort(classes.begin(), classes.end(),
              [](const symbol* a, const symbol* b) { return strcmp(a->name, b->name) < 0; });
}

static void operators_filtertab(operators_categoryowner* x, _dictionary** result) {
    constexpr size_t most = 99;
    std::vector<symbol*>& groups = x->state->groups;
    groups.clear();
    // Without the dictionary `groups` stays empty, and the tab "All" stands alone.
    if (_dictionary* const all = operators_of(x))
        groups = keys_of(all);
    // Cut here and not just in the answer, because operators_ouc_dictionary looks tabs up in the
    // same vector. With "All" in front there are at most 100 tabs, and tab 3 is groups[2].
    groups.resize(std::min(groups.size(), most));
    *result = new_filtertabs(gensym_tr("All"), groups);
}

static void operators_ouc_dictionary(operators_categoryowner* x, long tab, long,
                                     _dictionary** result) {
    *result = new_extra(x->state->groups, tab);
}

static void operators_query(operators_categoryowner* x, symbol* text, _dictionary* extra,
                            const char** sql) {
    // Never null afterwards, so operators_results can read the name without a test. The null query
    // leaves the finding to "results" and "nthresult", which work from what is kept here.
    x->text = text ? text : ps_;
    x->category = get_category(extra);
    *sql = nullptr;
}

// The start of a name matches at any length, its middle from three characters on: "la" finds
// "latch" but not "delay", while "lay" finds "delay". An empty text suits every name. Upper and
// lower case differ.
static bool suits(const symbol* name, const char* text) {
    return !strncmp(name->name, text, strlen(text)) ||
           (strlen(text) >= 3 && strstr(name->name, text));
}

static void operators_results(operators_categoryowner* x, long* count, long* fields) {
    std::vector<symbol*>& results = x->state->results;
    results.clear();
    *count = 0;
    *fields = 1;
    // Without the dictionary there are no results at all, not even from `classes`; the count set
    // above is then the answer.
    _dictionary* const all = operators_of(x);
    if (!all)
        return;
    // A category that is no entry of the dictionary gives the whole sorted list of classes. A
    // group keeps the order that keys_of returns. Both are copied, so the erasing below leaves
    // `classes` complete for the next query.
    results = dictionary_hasentry(all, x->category) ? keys_of(dictionary_in(all, x->category))
                                                    : x->state->classes;
    std::erase_if(results, [x](const symbol* each) { return !suits(each, x->text->name); });
    *count = (long)results.size();
}

static void operators_nthresult(operators_categoryowner* x, long index, const char** row) {
    const std::vector<symbol*>& results = x->state->results;
    // An index out of range gives an empty text instead of reading past the vector. The pointer is
    // the symbol's own name, so it outlasts a new query.
    row[0] = index >= 0 && index < (long)results.size() ? results[(size_t)index]->name : "";
}

static void operators_filter(operators_categoryowner* x, long, long, const char** fields,
                             _dictionary*, const char** name, char*, _dictionary** metadata,
                             symbol** kind) {
    // Kept in the state because the caller gets a bare pointer to the characters; a local string
    // would be gone on return.
    x->state->name = without_suffix(fields[0]);
    *name = x->state->name.c_str();
    *kind = "object"_sym;
    *metadata = dictionary_new();
}

static void operators_makedetails(operators_categoryowner* x, _dictionary* result,
                                  const char** text, char* isnew) {
    x->state->details = "<b>" + escaped_for_markup(get_text(result, "filename"_sym)) + "</b><br />";
    *text = x->state->details.c_str();
    *isnew = 0;
}

// --- Life

static void operators_free(operators_categoryowner* x) {
    // Accepts an owner whose state is null, since deleting null does nothing.
    delete std::exchange(x->state, nullptr);
}

// A creator gets no hint of which category it is for, so the number is part of its type:
// operators_new<1> makes owners from s_what[1].
template <size_t which> static object* operators_new(symbol*, symbol*) {
    auto* const x = (operators_categoryowner*)owner_alloc(s_classes[which], s_what[which]);
    if (!x)
        return nullptr;
    // The state is a C++ structure with vectors and strings, so it needs `new` to construct it and
    // operators_free to destroy it.
    x->state = new operators_state;
    x->which = which;
    x->category = x->text = ps_;
    return &x->base.header;
}

void operators_categoryowner_initclass() {
    const messagerow messages[] = {
        {"makedetails", (method)operators_makedetails},
        {"filtertab", (method)operators_filtertab},
        {"ouc_dictionary", (method)operators_ouc_dictionary},
        {"finalize", (method)operators_finalize},
        {"results", (method)operators_results},
        {"nthresult", (method)operators_nthresult},
        {"query", (method)operators_query},
        {"filter", (method)operators_filter},
    };
    const categoryowner_creator creators[] = {operators_new<0>, operators_new<1>};
    for (size_t i = 0; i < std::size(s_what); ++i) {
        // The size is that of the whole structure, not of categoryowner, or the fields after
        // `base` would lie outside the object.
        s_classes[i] = ownerclass_new(s_what[i], creators[i], (method)operators_free,
                                      sizeof(operators_categoryowner), messages);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
