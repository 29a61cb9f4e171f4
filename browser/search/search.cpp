/*
 * Turns what the user typed into one SELECT over _things and puts the rows, with the text as it
 * was understood, into a dictionary. The text becomes tokens, the tokens are tidied, and the
 * search language compiles them into a condition behind a fixed head. The result object is copied
 * row by row into dictionaries and then freed. The object of the day takes its own way: a fixed
 * statement, then a random draw whose seed comes from the date.
 */
#include "browser/search.h"

#include "browser/search/filedatabase.h"
#include "browser/search/searchlanguage.h"
#include "browser/search/searchtokens.h"
#include "browser/search/sqltext.h"
#include "browser/snippets.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/database.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/random.h"
#include "zub/zubstring.h"

#include <ctime>
#include <vector>

// Begins with OR, so it must be appended inside an open parenthesis behind a first condition on
// _status, and the caller closes it. An open project named Demo adds " OR _status IS
// 'project:Demo'". With no list of open projects nothing is added.
void unibrowser_search_addprojectstatus(std::string& sql) {
    const auto* const open = (const _linklist*)"##currently_open_projects##"_sym->thing;
    for (const linklistelem* e = open ? open->head : nullptr; e; e = e->next)
        if (const symbol* const name =
                e->thing ? object_attr_getsym(e->thing, "name"_sym) : nullptr)
            sql += " OR _status IS 'project:" + escape_singlequotes(name->name) + "'";
}

// The rows stay the caller's to free. Null rows have no fields and no records, so they leave an
// empty array under "sqlresult".
void db_result_to_dictionary(void* rows, _dictionary* result) {
    main_thread_only();
    const long fields = db_result_numfields(rows);
    // The column names are looked up once here and serve as keys for each row.
    std::vector<symbol*> names;
    for (long i = 0; i < fields; ++i)
        names.push_back(gensym(db_result_fieldname(rows, i)));
    _atomarray* const all = atomarray_new(0, nullptr);
    // With this flag the array frees the row dictionaries along with itself, so nobody has to free
    // them one by one.
    atomarray_flags(all, ATOMARRAY_FLAG_FREECHILDREN);
    const long count = db_result_numrecords(rows);
    for (long record = 0; record < count; ++record) {
        _dictionary* const row = dictionary_new();
        for (long i = 0; i < fields; ++i) {
            const char* const value = db_result_string(rows, record, i);
            // A NULL in the table becomes an empty text, so each row has a key for each column.
            dictionary_appendstring(row, names[(size_t)i], value ? value : "");
        }
        atom a;
        atom_setobj(&a, row);
        atomarray_appendatom(all, &a);
    }
    dictionary_appendatomarray(result, "sqlresult"_sym, all);
}

// --- Searching

// The statement for a text, or an empty one when it asks for nothing.
static std::string statement_for(const char* text, std::string& understood, _dictionary* elements) {
    _linklist* const tokens = unibrowser_search_searchstring_to_tokenlist(text);
    _string* const optimized = string_new("");
    unibrowser_search_optimize(tokens, optimized, elements, nullptr);
    understood = string_getptr(optimized);
    object_free(optimized);
    // pop_back on an empty string is undefined, hence the test.
    if (!understood.empty())
        understood.pop_back();

    // Begins unscoped, so unibrowser_search_parse adds the factory restriction unless a term lifts
    // it.
    t_unibrowser_queryinfo query(tokens, false);
    query.head = "SELECT DISTINCT _filename, _kind, _type, _typedesc, _added, _created, _modified, "
                 "_tags, _path, _name, _desc, _package, _icon FROM _things WHERE (_filename IS NOT "
                 "NULL AND (_status IS ''";
    unibrowser_search_addprojectstatus(query.head);
    query.head += ") AND _kind NOT IN ('folder', 'application')) AND ";
    // Looks for the key in the tidied text. Documentation is left out of the head only when none
    // of these three keys is there; otherwise a search for the kind 'reffile' would contradict the
    // head and find nothing.
    const auto names = [&](const char* key) { return understood.find(key) != understood.npos; };
    if (!names("kind:") && !names("collection:") && !names("lastadded:"))
        query.head += std::string(" (_kind NOT IN ") + documentation_kinds + ") AND ";
    const bool asks = !unibrowser_search_parse(&query, nullptr);
    // The compiled condition is text of its own, so the tokens can go before querystring is
    // called.
    object_free(tokens);
    return asks ? query.querystring() : "";
}

// Nothing is put into result unless the statement ran and gave rows, so on -1 it is as it was. On
// success the elements dictionary is handed to result and no longer freed here.
long unibrowser_search_dosearch(const char* text, _dictionary* result) {
    main_thread_only();
    std::string understood;
    _dictionary* const elements = dictionary_new();
    const std::string sql = statement_for(text, understood, elements);
    void* rows = nullptr;
    if (sql.empty() || zubdb_query_direct(&rows, sql.c_str()) || !rows) {
        object_free(elements);
        return -1;
    }
    db_result_to_dictionary(rows, result);
    object_free(rows);
    dictionary_appendstring(result, "optimized"_sym, understood.c_str());
    dictionary_appenddictionary(result, "elements"_sym, elements);
    return 0;
}

// --- The object of the day

static int32_t seed_of_today() {
    // Clearing the time of day makes the seed follow the date. In UTC, 1 January 2026 begins at
    // 1767225600 seconds; divided by 3600 that is 490896, so the seed is -490896, and a day later
    // it is 24 less.
    const time_t now = time(nullptr);
    tm midnight{};
    localtime_r(&now, &midnight);
    midnight.tm_hour = midnight.tm_min = midnight.tm_sec = 0;
    return (int32_t) - (mktime(&midnight) / 3600); // a negative one begins a sequence
}

// Returns the code of the query, not whether an object was found: with 0 and no fitting object,
// "name" is missing from result. When the query gives no rows, left is empty and the draw is
// skipped.
long unibrowser_search_ootd(_dictionary* result) {
    main_thread_only();
    // Documented objects of the program's own, without their other names.
    void* rows = nullptr;
    const long code = zubdb_query_direct(
        &rows, "SELECT _name, _desc FROM _things WHERE _status IS '' AND _kind IS 'object' AND "
               "_aliasof IS NULL AND _name IN (SELECT _name from _things WHERE _kind IS 'reffile' "
               "AND _status IS '' AND _package in ('Zub', 'Kwt', 'Vurble', 'Zub for Rondo') AND "
               "(_path LIKE 'Vx9:/docs%'))");
    std::vector<long> left((size_t)db_result_numrecords(rows));
    for (size_t i = 0; i < left.size(); ++i)
        left[i] = (long)i;
    // The generator's state is local and starts anew with each call, so the same seed and the same
    // rows lead to the same object.
    int32_t state = seed_of_today(), table[32] = {}, last = 0;
    while (!left.empty()) {
        // Draws without putting back. From {0, 1, 2, 3}, a draw of 1 without a snippet puts the
        // last number in its place and leaves {0, 3, 2}. Each pass either finds an object or
        // shortens the list, so the loop ends.
        const auto drawn = left.begin() + ran1s(&state, table, &last) % (long)left.size();
        const char* const name = db_result_string(rows, *drawn, 0);
        if (name && snippet_exists_forobjectname(name)) {
            const char* const description = db_result_string(rows, *drawn, 1);
            dictionary_appendstring(result, "name"_sym, name);
            dictionary_appendstring(result, "description"_sym, description ? description : "");
            break;
        }
        *drawn = left.back();
        left.pop_back();
    }
    if (rows)
        object_free(rows);
    return code;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
