/*
 * Finds or makes the owner object for a category and variant, records which files each collection
 * holds, and builds shared pieces of SQL and description text. A creator has to be registered
 * before a lookup can find it; the first lookup stores what the creator makes, and later ones
 * return the same object. The collection tables are filled once, then dropped and rebuilt when the
 * collection manager sends a notice. The membership tests only read these tables, so a lookup or
 * an explicit setup must come first.
 */
#include "browser/windows/filebrowser/categoryowner.h"

#include "browser/search/sqltext.h"
#include "browser/windows/filebrowser/owner.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <unordered_map>
#include <utility>

// --- The owners

static std::unordered_map<symbol*, categoryowner_creator> s_creators;
static std::map<std::pair<symbol*, symbol*>, object*> s_owners;

void categoryowner_register(symbol* category, categoryowner_creator create) {
    s_creators[category] = create;
}

long categoryowner_isregistered(symbol* category) {
    return s_creators.count(category) > 0;
}

void categoryowner_lookup(symbol* category, symbol* variant, void** owner) {
    categoryowner_setupcollections();
    *owner = nullptr;
    const auto creator = s_creators.find(category);
    if (creator == s_creators.end())
        return;
    // A null variant becomes ps_, so both share one owner. The creator runs only for a new key; if
    // it returns null, that is stored too and isn't tried again.
    const auto [known, added] = s_owners.try_emplace({category, variant ? variant : ps_}, nullptr);
    if (added)
        known->second = creator->second(category, known->first.second);
    *owner = known->second;
}

// --- Collections

static constexpr long shown_collections = COLLECTIONS_USER | COLLECTIONS_PACKAGES;

static std::unordered_map<symbol*, _dictionary*>
    s_testers; // by collection: 1 for each of its files
static bool s_collectionsknown;

void categoryowner_setupcollections() {
    // The flag is set before the work starts, so a call that arrives while the tables are being
    // filled returns at once.
    if (std::exchange(s_collectionsknown, true))
        return;
    for (symbol* const each : collection_names(shown_collections)) {
        collection* const found = collection_findnamed(each, shown_collections);
        if (!found)
            continue;
        // The key is the name that the collection itself reports. If two report the same one, the
        // table made first is kept.
        _dictionary*& tester = s_testers[(symbol*)object_method(found, "getname"_sym)];
        if (!tester)
            collection_maketestdictionary(found, &tester);
        object_free(found);
    }
}

void categoryowner_reinitializecollections() {
    for (const auto& [name, tester] : s_testers)
        if (tester)
            object_free(tester);
    s_testers.clear();
    // Without this reset the setup below would return at once and leave the tables empty.
    s_collectionsknown = false;
    categoryowner_setupcollections();
}

bool categoryowner_handlecollectionnotify(object*, void* sender, symbol* message, void* data) {
    // The sender's class is checked before data is read as a symbol; other notices leave the
    // tables alone.
    if (!sender || !data || object_classname(sender) != "collectionmanager"_sym)
        return false;
    cpost("collections_categoryowner_notify: collection %s: %s\n", ((symbol*)data)->name,
          message->name);
    categoryowner_reinitializecollections();
    return true;
}

void categoryowner_testcollectionmembership(object*, const char* filename,
                                            std::vector<symbol*>& names) {
    symbol* const file = gensym(filename);
    for (const auto& [name, tester] : s_testers)
        if (tester && dictionary_hasentry(tester, file) &&
            std::find(names.begin(), names.end(), name) == names.end())
            names.push_back(name);
}

bool categoryowner_isfileincollection(symbol* filename, symbol* collection) {
    const auto tester = s_testers.find(collection);
    long held = 0;
    // The entry must be readable and not 0; an unknown collection gives false.
    return tester != s_testers.end() && tester->second &&
           !dictionary_getlong(tester->second, filename, &held) && held;
}

void categoryowner_sortcollectionlist(std::vector<symbol*>& names) {
    std::sort(names.begin(), names.end(),
              [](const symbol* a, const symbol* b) { return strcmp(a->name, b->name) < 0; });
}

// --- Queries

void categoryowner_setfiltercondition(std::string& sql, const char* column, symbol* text,
                                      long flags) {
    sql.clear();
    if (!text || text == ps_)
        return;
    const std::string escaped = escape_forlike(text->name), escape = escape_clause(escaped);
    const auto like = [&](const char* before) {
        return std::string(column) + " LIKE '" + before + escaped + "%'" + escape;
    };
    // For the column _filename, "ab" gives LIKE 'ab%', to which FILTER_PARTS adds '%.ab%'; "abc"
    // adds '%abc%' whatever the flags. The length is in bytes, after escaping.
    if (escaped.size() >= 3)
        sql = "AND ( " + like("") + " OR " + like("%") + " )";
    else if (flags & FILTER_PARTS)
        sql = "AND ( " + like("") + " OR " + like("%.") + " )";
    else
        sql = "AND " + like("");
}

void categoryowner_setfactorycontentcondition(std::string& sql, bool include) {
    sql = include ? ""
                  : "AND (_path NOT LIKE 'Vx9:/%%' AND _path NOT LIKE './%%' AND _path NOT LIKE "
                    "'%%examples%%')";
}

void categoryowner_append_description(const char* text, _dictionary* d) {
    const char* start = text ? strstr(text, "##") : nullptr;
    if (!start)
        return;
    start += 2;
    if (*start == ' ')
        ++start;
    const char* end = strstr(start, " ##");
    // A closing mark with a space before it is preferred, so "## a tone ##" gives "a tone" and
    // "##a##b ##" gives "a##b". The bare mark serves texts such as "##a##".
    if (!end)
        end = strstr(start, "##");
    if (!end)
        return;
    constexpr size_t most = 511;
    std::string description(start, end);
    description.resize(std::min(description.size(), most));
    dictionary_appendstring(d, "description"_sym, description.c_str());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
