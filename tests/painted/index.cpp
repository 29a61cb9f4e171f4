/*
 * Fills a database with a few invented entries, makes a dictionary with a text about one class,
 * and sets the functions of g_browsersources to read from both. The statics have to live as long
 * as these functions can be called, so nothing here releases them.
 */
#include "tests/painted/index.h"

#include "browser/search/sources.h"
#include "kernel/object/symbol_literal.h"
#include "zub/database.h"
#include "zub/dictionary.h"
#include "zub/object.h"

#include <string>

static void* s_database;
static _dictionary* s_metro;

static long query(void** result, const char* sql) {
    return db_query_direct(s_database, result, sql);
}

// Symbols are compared by address. All but this one pair get null.
static void* describe(symbol* name_space, symbol* name) {
    return name_space == "box"_sym && name == "metro"_sym ? s_metro : nullptr;
}

// The values go into the statement as they are: callers put quotes around their strings and give
// as many values as columns, in the same order. The kind is added in front of both.
static void add(const std::string& kind, const std::string& columns, const std::string& values) {
    db_query_direct(
        s_database, nullptr,
        ("INSERT INTO _things (_kind, " + columns + ") VALUES ('" + kind + "', " + values + ")")
            .c_str());
}

void make_index() {
    db_init(); // which comes later at the start
    db_open("files"_sym, nullptr, &s_database);
    db_query_direct(s_database, nullptr,
                    "CREATE TABLE _things (_id INTEGER PRIMARY KEY, _filename, _path, _name, _desc,"
                    " _tags, _filtertext, _kind, _type, _typedesc, _added, _created, _modified,"
                    " _package, _icon, _status DEFAULT '', _meta, _refs, _text, _aliasof)");
    db_query_direct(s_database, nullptr, "CREATE TABLE _environment (_key, _value)");
    db_query_direct(s_database, nullptr,
                    "INSERT INTO _environment VALUES ('builddate', '2020-01-01')");
    for (const char* const name : {"countdown", "delay", "metro", "timer"})
        add("object", "_name, _package, _tags", "'" + std::string(name) + "', 'Zub', 'Time'");
    // Raw strings, as the JSON in _meta has double quotes and SQL needs the single ones.
    add("audiofile", "_filename, _path, _tags, _meta",
        R"('drum.wav', '~/sounds', 'beat, loud', '{"duration": 900.0, "channels": 1}')");
    add("audiofile", "_filename, _path, _tags, _meta",
        R"('harp.wav', '~/sounds', 'soft', '{"duration": 4000.0, "channels": 2}')");
    add("imagefile", "_filename, _path", "'sea.png', '~/pictures'");
    add("moviefile", "_filename, _path", "'waves.mp4', '~/films'");
    add("snippetfile", "_filename, _path, _desc", "'strum.zubsnip', '~/snippets', 'Plays a chord'");
    add("audioplugin", "_filename, _path", "'Smooth Gain.vst3', '~/plugins'");
    s_metro = dictionary_new();
    dictionary_appendstring(s_metro, "digest"_sym, "Sends bangs");
    // Comes last, when the table is filled and s_metro is set, since query and describe use them.
    g_browsersources = {query, [] { return 0L; }, describe};
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
