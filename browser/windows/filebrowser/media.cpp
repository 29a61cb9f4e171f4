/*
 * Does the common work of owners that list media files by collection, while a mediakind supplies
 * the SQL, labels and preference that differ. First basequery and baseresult gather the
 * collections into two lists, without and with built-in files, and finalize sorts them and ends
 * that phase. From then on x->factorycontent selects both the list behind the tabs and the
 * condition in query. When the user changes the option, media_notify stores the choice and makes
 * the panel ask again. Texts are handed out as pointers into media_state, so they hold only until
 * the same field is set again.
 */
#include "browser/windows/filebrowser/media.h"

#include "zub/dictionary.h"
#include "zub/preferences.h"
#include "zub/translation.h"

#include <utility>

// The tabs and ouc_dictionary both go through here, so that a tab number means the same collection
// in each.
static const std::vector<symbol*>& shown_collections(const media_categoryowner* x) {
    return x->factorycontent ? x->state->all : x->state->own;
}

static void forget_collections(media_categoryowner* x) {
    x->state->own.clear();
    x->state->all.clear();
}

// --- Queries

// The first one leaves built-in files out.
static void basequery(media_categoryowner* x, long index, const char** sql) {
    *sql = nullptr;
    // There are two queries, 0 and 1. For other indexes, and once finalize has run, *sql stays
    // null.
    if (x->life.built || index < 0 || index > 1)
        return;
    // A new round starts with empty lists, or collections from an earlier one would remain.
    if (index == 0)
        forget_collections(x);
    std::string factory;
    categoryowner_setfactorycontentcondition(factory, index == 1);
    x->state->query = x->what->base + factory + x->what->baseend;
    *sql = x->state->query.c_str();
}

static void baseresult(media_categoryowner* x, long index, long, long count,
                       const char* const* fields) {
    // The query's index decides the list, matching the condition that basequery put into that
    // query.
    if (count > 0 && fields[0])
        categoryowner_testcollectionmembership(&x->base.header, fields[0],
                                               index == 0 ? x->state->own : x->state->all);
}

static void finalize(media_categoryowner* x) {
    x->life.built = 1;
    x->life.closed = 0;
    categoryowner_sortcollectionlist(x->state->own);
    categoryowner_sortcollectionlist(x->state->all);
}

static void filtertab(media_categoryowner* x, _dictionary** result) {
    *result = new_filtertabs(gensym_tr("All"), shown_collections(x));
}

static void ouc_dictionary(media_categoryowner* x, long tab, long, _dictionary** result) {
    *result = new_extra(shown_collections(x), tab);
}

static void query(media_categoryowner* x, symbol* text, _dictionary*, const char** sql) {
    std::string name, factory;
    categoryowner_setfiltercondition(name, "_filename", text, 0);
    // Uses the same flag as shown_collections, so that rows and tabs agree about built-in files.
    categoryowner_setfactorycontentcondition(factory, x->factorycontent != 0);
    x->state->query = x->what->files + name + " " + factory + x->what->filesend;
    *sql = x->state->query.c_str();
}

bool media_filter(media_categoryowner* x, const char* const* fields, _dictionary* extra,
                  const char** name, _dictionary** metadata, symbol** kind) {
    symbol* const category = get_category(extra);
    // Without a category each file passes. On refusal nothing has been written to the out
    // parameters yet.
    if (category != ps_ && !categoryowner_isfileincollection(gensym(fields[0]), category))
        return false;
    x->state->name = without_suffix(fields[0]);
    *name = x->state->name.c_str();
    *kind = gensym(x->what->kind);
    *metadata = dictionary_new();
    dictionary_appendstring(*metadata, "path"_sym, fields[1]);
    return true;
}

void media_makedetails(media_categoryowner* x, _dictionary* result, const char** text,
                       char* isnew) {
    x->state->details = file_details(result);
    *text = x->state->details.c_str();
    *isnew = 0;
}

// --- For the panel

static void viewcontrol(media_categoryowner* x, const char** grid, const char** list) {
    *grid = str_tr(x->what->gridlabel);
    *list = str_tr("View by Name");
}

static void option_layout(media_categoryowner* x, object* client, _jpatcher* patcher, void*,
                          const _rect* area) {
    x->state->option.layOut(x, client, patcher, {area->x + 3, area->y + 4, 24, 20},
                            {area->x + 22, area->y + 4, 115, 20}, "Include Built-in Content",
                            x->factorycontent);
}

void media_notify(media_categoryowner* x, symbol*, symbol* message, void* sender, void* data) {
    // News about collections is dealt with first and does not reach the option box.
    if (categoryowner_handlecollectionnotify(&x->base.header, sender, message, data)) {
        if (life_changed(x->life))
            forget_collections(x);
        return;
    }
    if (!x->state->option.hear(sender, message, x->factorycontent))
        return;
    *x->what->factorycontent = x->factorycontent;
    // The line above sets the default for owners made later in this session; this one puts the
    // choice into the preferences.
    preferences_setchar(x->what->preference, x->factorycontent);
    // The tabs are renewed before the rows, since the two lists of collections can differ.
    object_method(x->state->option.getClient(), "updatefiltertabs"_sym);
    object_method(x->state->option.getClient(), "sendquery"_sym);
}

void media_close(media_categoryowner* x) {
    if (life_closed(x->life))
        forget_collections(x);
    owner_saveview(&x->base, x->what->what);
    x->state->option.remove(x);
}

// --- Life

void media_free(media_categoryowner* x) {
    // The option box is part of the state, so it must be removed before the state is deleted.
    x->state->option.remove(x);
    delete std::exchange(x->state, nullptr);
}

media_categoryowner* media_alloc(zubclass* c, const mediakind& what) {
    auto* const x = (media_categoryowner*)owner_alloc(c, what.what);
    if (!x)
        return nullptr;
    x->state = new media_state;
    // Only the address is kept, so the mediakind must outlive the owner.
    x->what = &what;
    x->factorycontent = *what.factorycontent;
    life_listen(x);
    return x;
}

zubclass* mediaclass_new(const mediakind& what, categoryowner_creator make, method free, long size,
                         std::span<const messagerow> messages) {
    const messagerow shared[] = {
        {"makedetails", (method)media_makedetails},
        {"filtertab", (method)filtertab},
        {"ouc_dictionary", (method)ouc_dictionary},
        {"basequery", (method)basequery},
        {"baseresult", (method)baseresult},
        {"finalize", (method)finalize},
        {"query", (method)query},
        {"viewcontrol", (method)viewcontrol},
        {"option_layout", (method)option_layout},
        {"close", (method)media_close},
        {"notify", (method)media_notify},
    };
    std::vector<messagerow> all(std::begin(shared), std::end(shared));
    // The caller's rows follow the shared ones. A kind can bring a message that is absent above,
    // such as "filter", or its own handler for one that is present, such as "makedetails".
    all.insert(all.end(), messages.begin(), messages.end());
    preferences_defineoption(what.preference, what.preferencelabel, "interface",
                             what.factorycontent, nullptr, PREFERENCE_INVISIBLE);
    return ownerclass_new(what.what, make, free, size, all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
