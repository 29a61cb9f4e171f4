// From what is typed into the file browser to the statement, against the time that the database
// takes to read that statement.
#include "bench/support/yardstick.h"
#include "browser/search.h"
#include "browser/search/searchtokens.h"
#include "browser/search/sources.h"
#include "tests/support/start_kernel.h"
#include "zub/dictionary.h"
#include "zub/object.h"

#include <sqlite3.h>
#include <string>

// Times the way from search text to SQL and compares it with sqlite3_prepare_v2 on the SQL that
// comes out. The query function of g_browsersources is replaced by one that stores the statement
// in this string, so compile leaves the text here for prepare_statement to pick up. Both
// benchmarks are templates over the search text and run for a single word and for several terms.
static std::string s_statement;

static void compile(const char* text) {
    // Done once: the query hook is replaced after the search is initialised, and one result
    // dictionary serves all calls. The hook returns -1 in place of running the statement, so no
    // database takes part.
    static _dictionary* const result = [] {
        start_kernel();
        unibrowser_search_initclass();
        g_browsersources.query = [](void**, const char* sql) {
            // Copies the text, because prepare_statement uses it after the search has returned.
            s_statement = sql;
            return -1L;
        };
        return dictionary_new();
    }();
    unibrowser_search_dosearch(text, result);
}

// A template can take these arrays as arguments because they have static storage; a string literal
// would not be accepted.
static constexpr char one_word[] = "drum",
                      terms[] = "kind:audio kind:video tag:loud (fast OR slow)";

template <const char* text> static void compile_text(benchmark::State& state) {
    for (auto _ : state)
        compile(text);
}

template <const char* text> static void prepare_statement(benchmark::State& state) {
    // Fills s_statement for this text first, as the string may still hold the statement of another
    // benchmark.
    compile(text);
    sqlite3* database = nullptr;
    sqlite3_open(":memory:", &database);
    // Preparing a statement needs the columns it names but no rows, so the table stays empty.
    sqlite3_exec(database,
                 "CREATE TABLE _things (_id INTEGER PRIMARY KEY, _filename, _path, _name, _desc,"
                 " _tags, _filtertext, _kind, _type, _typedesc, _added, _created, _modified,"
                 " _package, _icon, _status, _meta, _refs, _text, _aliasof)",
                 nullptr, nullptr, nullptr);
    for (auto _ : state) {
        sqlite3_stmt* statement = nullptr;
        if (sqlite3_prepare_v2(database, s_statement.c_str(), -1, &statement, nullptr))
            state.SkipWithError(sqlite3_errmsg(database));
        // After a failed prepare the pointer is null, which sqlite3_finalize accepts.
        sqlite3_finalize(statement);
    }
    sqlite3_close(database);
}

YARDSTICK("search text to SQL: a word", compile_text<one_word>, "sqlite3_prepare_v2 of it",
          prepare_statement<one_word>, 1.0);
YARDSTICK("search text to SQL: six terms", compile_text<terms>, "sqlite3_prepare_v2 of it",
          prepare_statement<terms>, 1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
