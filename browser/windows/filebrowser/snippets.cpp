// "browser_snippet": pieces of patchers that the user has saved, by collection. Each kind of
// patcher sees those that were made for it.
#include "browser/windows/filebrowser/owner.h"
#include "browser/windows/filebrowser/owners.h"
#include "patcher/dragging/jdrag.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/path.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <cstddef>
#include <utility>

static constexpr ownerclass s_what{.name = "snippet_categoryowner",
                                   .category = "browser_snippet",
                                   .label = "Snippets",
                                   .description = "snippets",
                                   .omnistring = "kind:snippet factory:true",
                                   .kind = "snippetfile",
                                   .detailsheight = 60,
                                   .viewpreference = "snippet_categoryowner_resultsclass"};

namespace {
struct snippet_state {
    // Filled by the base query, sorted in snippet_finalize, and emptied when the collections
    // change. Tab numbers are places in it.
    std::vector<symbol*> collections;
    // Each string backs a pointer that a method hands out, and is overwritten when that method
    // runs again.
    std::string basequery, query, name, details;
};

struct snippet_categoryowner {
    categoryowner base;
    snippet_state* state;
    // Points to a literal, so it is never freed. Set once, when the owner is made.
    const char* condition; // of the kind of patcher
    collectionlife life;
};
} // namespace

static zubclass* s_class;

// Symbols are unique, so comparing pointers is enough. The first three patterns look for the
// quoted kind after a colon within _meta; any other variant gets the rows that have no _meta at
// all. Each text begins with AND and ends with a space, since both queries splice it in after
// another condition.
static const char* condition_for(const symbol* variant) {
    return variant == "dsp.fexo"_sym   ? "AND (_meta LIKE '%: \"fexoaudio\"%') "
           : variant == "vbl.fexo"_sym ? "AND (_meta LIKE '%: \"fexovurble\"%') "
           : variant == "krev"_sym     ? "AND (_meta LIKE '%: \"krev\"%') "
                                       : "AND (_meta IS NULL) ";
}

// --- Queries

static void snippet_basequery(snippet_categoryowner* x, long index, const char** sql) {
    *sql = nullptr;
    // Null means that there is nothing to ask: the list is already built, or the one statement,
    // index 0, has been given.
    if (x->life.built || index != 0)
        return;
    // A run that never reached snippet_finalize may have left names, which would mix with the new
    // ones.
    x->state->collections.clear();
    // Uses the same kind, folder and condition as snippet_query, so that tabs are made only from
    // snippets that can also be listed.
    x->state->basequery = std::string("SELECT _filename, _path, _text FROM _things WHERE (_status "
                                      "= '' AND _kind IS 'snippetfile' AND _path NOT LIKE "
                                      "'Vx9:/snippets/%'  ") +
                          x->condition + ") ";
    *sql = x->state->basequery.c_str();
}

static void snippet_baseresult(snippet_categoryowner* x, long, long, long count,
                               const char* const* fields) {
    t_pathid folder = 0;
    std::string name;
    // The tests run from left to right, so no field is read before the count is known. The path is
    // the second column and the file the first, the reverse of what find_file takes. A row whose
    // file isn't found adds no collection.
    if (count > 1 && fields[0] && fields[1] && find_file(fields[1], fields[0], &folder, name))
        categoryowner_testcollectionmembership(&x->base.header, name.c_str(),
                                               x->state->collections);
}

static void snippet_finalize(snippet_categoryowner* x) {
    // From here on snippet_basequery answers null, for as long as built stays set.
    x->life.built = 1;
    x->life.closed = 0;
    // Has to happen before the tabs are made, because sorting later would move the collections
    // under their tab numbers.
    categoryowner_sortcollectionlist(x->state->collections);
}

static void snippet_filtertab(snippet_categoryowner* x, _dictionary** result) {
    *result = new_filtertabs(gensym_tr("All"), x->state->collections);
}

// Turns a tab number back into a collection by the list that made the tabs. snippet_filter gets
// the outcome as its extra.
static void snippet_ouc_dictionary(snippet_categoryowner* x, long tab, long, _dictionary** result) {
    *result = new_extra(x->state->collections, tab);
}

// The chosen collection plays no part in the statement; snippet_filter tests it row by row. The
// text narrows the search by file name.
static void snippet_query(snippet_categoryowner* x, symbol* text, _dictionary*, const char** sql) {
    std::string name;
    categoryowner_setfiltercondition(name, "_filename", text, 0);
    // snippet_filter takes file, path and description as fields 0, 1 and 2, so these must stay the
    // first three columns.
    x->state->query = "SELECT _filename, _path, _desc, _text FROM _things WHERE (_status = '' AND "
                      "_kind IS 'snippetfile' " +
                      name + " AND _status = '' AND _path NOT LIKE 'Vx9:/snippets/%'  " +
                      x->condition + ") ORDER BY _filename";
    *sql = x->state->query.c_str();
}

static void snippet_filter(snippet_categoryowner* x, long, long count, const char** fields,
                           _dictionary* extra, const char** name, char* skip,
                           _dictionary** metadata, symbol** kind) {
    const auto field = [=](long i) { return i < count && fields[i] ? fields[i] : ""; };
    symbol* const category = get_category(extra);
    // Without a chosen collection every row passes. Otherwise the test takes the full file name,
    // suffix included, and a row that fails leaves before its dictionary is made.
    if (category != ps_ && !categoryowner_isfileincollection(gensym(field(0)), category)) {
        *skip = 1;
        return;
    }
    // Held in the state because the name handed out points into it. The next row replaces it.
    x->state->name = without_suffix(field(0));
    *name = x->state->name.c_str();
    *kind = "snippetfile"_sym;
    *metadata = dictionary_new();
    // pathname_of relies on this entry: without it a row can be neither named by its path nor
    // deleted.
    dictionary_appendstring(*metadata, "path"_sym, field(1));
    dictionary_appendstring(*metadata, "description"_sym, field(2));
}

static void snippet_makedetails(snippet_categoryowner* x, _dictionary* result, const char** text,
                                char* isnew) {
    // Kept in the state, as the caller gets a pointer into the text and not a copy.
    x->state->details = file_details(result);
    *text = x->state->details.c_str();
    *isnew = 0;
}

// --- For the panel

static void snippet_results_customize(snippet_categoryowner*, object* view) {
    // Opaque white: red, green, blue and alpha all at the top of their range from 0 to 1.
    const _jrgba white{1, 1, 1, 1};
    object_attr_setlong(view, "itemsize"_sym, 120);
    object_attr_setlong(view, "centeringmode"_sym, 0);
    object_attr_setlong(view, "scalingmode"_sym, 1);
    object_attr_setjrgba(view, "imagebgcolor"_sym, &white);
}

static void snippet_viewcontrol(snippet_categoryowner*, const char** grid, const char** list) {
    *grid = str_tr("View by Preview");
    *list = str_tr("View by Name");
}

// Folder and name of the snippet in a row of the panel, or an empty text.
static std::string pathname_of(object* panel, long row) {
    auto* const result = (_dictionary*)object_method(panel, "getnthresult"_sym, row);
    // The folder was stored by snippet_filter. With "/parts" and the file "intro.x" the result is
    // "/parts/intro.x"; without a folder it is empty, which both callers test for.
    const char* const folder = get_text(get_metadata(result), "path"_sym);
    return *folder ? std::string(folder) + "/" + get_text(result, "filename"_sym) : "";
}

static void snippet_getname(snippet_categoryowner*, object* panel, long row, symbol* usual,
                            symbol** name) {
    // The full path tells apart two snippets of the same file name in different folders. Where
    // there is none, the usual name stays.
    const std::string pathname = pathname_of(panel, row);
    *name = pathname.empty() ? usual : gensym(pathname.c_str());
}

static void snippet_getresultinfo(snippet_categoryowner*, long, _dictionary*, const char** text) {
    *text = nullptr;
}

// Offers one entry, which names the snippet. The array is allocated here and not freed here, so it
// passes to the caller.
static void snippet_getcontextmenu(snippet_categoryowner*, object* panel, long row, long* count,
                                   symbol*** items) {
    auto* const result = (_dictionary*)object_method(panel, "getnthresult"_sym, row);
    *count = 0;
    *items = (symbol**)sysmem_newptr(sizeof(symbol*));
    // The count is already 0, so a failed allocation leaves an empty menu and not a count without
    // entries.
    if (!*items)
        return;
    **items =
        gensym(with_names(str_tr("Remove %s"), {get_text(result, "displayname"_sym)}).c_str());
    *count = 1;
}

// The number of the chosen entry is ignored, since snippet_getcontextmenu offers just one.
static void snippet_contextmenu(snippet_categoryowner*, object* panel, long row, long) {
    const std::string pathname = pathname_of(panel, row);
    t_pathid folder = 0;
    char name[PATH_NAME_SIZE];
    // The length is checked before the path is split, because the name is written to a buffer of
    // fixed size. path_frompathname returns 0 on success, hence the negation. What follows deletes
    // the file on disk, not merely the row.
    if (!pathname.empty() && pathname.size() < sizeof name &&
        !path_frompathname(pathname.c_str(), &folder, name))
        path_deletefile(name, folder);
}

static void snippet_notify(snippet_categoryowner* x, symbol*, symbol* message, void* sender,
                           void* data) {
    // The order matters: life_changed is asked only when the message did concern the collections.
    // If it agrees, the list is emptied.
    if (categoryowner_handlecollectionnotify(&x->base.header, sender, message, data) &&
        life_changed(x->life))
        x->state->collections.clear();
}

static void snippet_close(snippet_categoryowner* x) {
    // Unless life_closed says otherwise, the list outlives the closing and needn't be gathered
    // again.
    if (life_closed(x->life))
        x->state->collections.clear();
    owner_saveview(&x->base, s_what);
}

// --- Life

static void snippet_free(snippet_categoryowner* x) {
    delete std::exchange(x->state, nullptr);
}

static object* snippet_new(symbol*, symbol* variant) {
    auto* const x = (snippet_categoryowner*)owner_alloc(s_class, s_what);
    if (!x)
        return nullptr;
    // State and condition are in place before life_listen, since a notification leads to
    // snippet_notify, which uses the state.
    x->state = new snippet_state;
    x->condition = condition_for(variant);
    life_listen(x);
    return &x->base.header;
}

void snippet_categoryowner_initclass() {
    const messagerow messages[] = {
        {"makedetails", (method)snippet_makedetails},
        {"filtertab", (method)snippet_filtertab},
        {"ouc_dictionary", (method)snippet_ouc_dictionary},
        {"basequery", (method)snippet_basequery},
        {"baseresult", (method)snippet_baseresult},
        {"finalize", (method)snippet_finalize},
        {"query", (method)snippet_query},
        {"filter", (method)snippet_filter},
        {"results_customize", (method)snippet_results_customize},
        {"getname", (method)snippet_getname},
        {"getresultinfo", (method)snippet_getresultinfo},
        {"notify", (method)snippet_notify},
        {"close", (method)snippet_close},
        {"viewcontrol", (method)snippet_viewcontrol},
        {"contextmenu", (method)snippet_contextmenu},
        {"getcontextmenu", (method)snippet_getcontextmenu},
    };
    // The size is that of the whole struct, so that there is room for the members behind the base.
    s_class = ownerclass_new(s_what, snippet_new, (method)snippet_free,
                             sizeof(snippet_categoryowner), messages);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
