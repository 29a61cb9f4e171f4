/*
 * Puts a database that the test fills in place of what the file browser asks. While a FileIndex
 * lives, the table g_browsersources leads to functions that query this database and look up class
 * texts in a map. The functions reach both through statics, so there can be one index at a time.
 * The destructor puts the old table back before it frees what the new one used.
 */
#include "tests/browser/support/fileindex.h"

#include "browser/search/sources.h"
#include "browser/search/sqltext.h"
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/support/fromjson.h"
#include "zub/attr.h"
#include "zub/database.h"
#include "zub/dictionary.h"
#include "zub/object.h"

#include <gtest/gtest.h>

#include <map>

static const browser_sources s_before = g_browsersources; // the fixed answers
static FileIndex* s_index;
static void* s_database;
static std::map<std::pair<symbol*, symbol*>, _dictionary*> s_texts;

FileIndex::FileIndex() {
    load_external("sqlite");
    db_init();
    EXPECT_EQ(db_open("files"_sym, nullptr, &s_database), 0);
    run("CREATE TABLE _things (_id INTEGER PRIMARY KEY, _filename, _path, _name, _desc, _tags,"
        " _filtertext, _kind, _type, _typedesc, _added, _created, _modified, _package, _icon,"
        " _status DEFAULT '', _meta, _refs, _text, _aliasof);"
        "CREATE TABLE _environment (_key, _value);"
        "INSERT INTO _environment VALUES ('builddate', '2020-01-01')");
    s_index = this;
    g_browsersources = {
        [](void** result, const char* sql) {
            // Noted before it runs, so a statement that fails is in the list too.
            s_index->asked.push_back(sql);
            return db_query_direct(s_database, result, sql);
        },
        [] { return 0L; },
        [](symbol* name_space, symbol* classname) -> void* {
            // `find` instead of [], which would add a null entry for each class that is asked for
            // in vain.
            const auto found = s_texts.find({name_space, classname});
            return found == s_texts.end() ? nullptr : found->second;
        },
    };
}

FileIndex::~FileIndex() {
    g_browsersources = s_before;
    db_close(&s_database);
    for (const auto& each : s_texts)
        object_free(each.second);
    s_texts.clear();
}

void FileIndex::add(const std::string& kind, const std::string& filename, const Columns& others) {
    std::string columns = "_kind, _filename";
    // The quote of the last value stays open: each further column closes it and opens its own, and
    // the end of the statement closes the last. With "_path" given this makes ('audiofile',
    // 'drum.wav', '~/sounds').
    std::string values = "'" + escape_singlequotes(kind) + "', '" + escape_singlequotes(filename);
    for (const auto& [column, value] : others) {
        columns += ", " + column;
        values += "', '" + escape_singlequotes(value);
    }
    run("INSERT INTO _things (" + columns + ") VALUES (" + values + "')");
}

void FileIndex::describe(const std::string& name_space, const std::string& classname,
                         const std::string& json) {
    // A reference into the map, null for a new class. A second text for the same class frees the
    // first.
    _dictionary*& place = s_texts[{gensym(name_space.c_str()), gensym(classname.c_str())}];
    if (place)
        object_free(place);
    place = parse_record(json.c_str());
}

void FileIndex::run(const std::string& sql) {
    EXPECT_EQ(db_query_direct(s_database, nullptr, sql.c_str()), 0) << sql;
}

bool FileIndex::accepts(const std::string& sql) {
    object_attr_setlong(s_database, "log"_sym, 0);
    // EXPLAIN has the statement compiled without carrying it out, so the rows stay as they are.
    const bool accepted = !db_query_direct(s_database, nullptr, ("EXPLAIN " + sql).c_str());
    object_attr_setlong(s_database, "log"_sym, 1);
    return accepted;
}

std::string FileIndex::rows(const std::string& sql) {
    return rows_of(s_database, sql);
}

std::string rows_of(void* database, const std::string& sql) {
    void* result = nullptr;
    EXPECT_EQ(db_query_direct(database, &result, sql.c_str()), 0) << sql;
    std::string all;
    while (char** const record = db_result_nextrecord(result)) {
        all += all.empty() ? "" : ", ";
        for (long i = 0; i < db_result_numfields(result); ++i)
            all += std::string(i ? "|" : "") + (record[i] ? record[i] : "NULL");
    }
    // The result belongs to the caller of the query.
    if (result)
        object_free(result);
    return all;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
