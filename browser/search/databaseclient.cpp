/*
 * Reaches SQLite through objects of the "sqlite" and "sqlite_result" classes, whose functions are
 * looked up by name and kept as pointers. db_init has to run first, on the main thread: until it
 * succeeds the pointers are null and the wrappers answer with -1, 0 or null instead of calling.
 * Statements with a format go through db_vquery to db_query_direct, which hands the text to the
 * database object. Rows come back as a result object, read by record and field index as text, and
 * the number and date readers convert that text. Databases and views are held through a pointer to
 * the caller's pointer, which is cleared when they go.
 */
#include "zub/database.h"

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/numbertext.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/systime.h"
#include "zub/typedmess.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

// The functions of the classes, which db_init finds. All null without the extension.
static struct {
    // A statement whose rows nobody reads may pass a null result, as db_query_table_new does.
    long (*execstring)(void* database, const char* sql, void** result);
    long (*getlastinsertid)(void* database);
    long (*starttransaction)(void* database);
    long (*endtransaction)(void* database);
    long (*flush)(void* database);
    void* (*createview)(void* database, symbol* sql);
    void (*removeview)(void* database, void* view);
} s_database;

// Stands apart from the database's functions because it belongs to the view's class and can only
// be looked up on a view.
static void* (*s_getresult)(void* view, symbol* message);

static struct {
    char** (*nextrecord)(void* result);
    void (*reset)(void* result);
    void (*clear)(void* result);
    long (*numrecords)(void* result);
    long (*numfields)(void* result);
    const char* (*fieldnamebyindex)(void* result, long field);
    const char* (*valuebyindex)(void* result, long record, long field);
} s_result;

// A template, so that one line can fill pointers of different types; the cast gives the looked-up
// function the type of the pointer it goes into.
template <typename Function> static void find(Function& function, void* x, symbol* message) {
    function = (Function)zgetfn(x, message);
}

// Opens a throwaway database, view and result just to ask them for their functions, then lets them
// go. What is kept are functions of the classes, so they outlive these objects. Calling it again
// does nothing once execstring is known; after a failed open it tries afresh.
void db_init() {
    main_thread_only();
    void *database = nullptr, *view = nullptr;
    if (s_database.execstring || db_open("template"_sym, nullptr, &database))
        return;
    find(s_database.getlastinsertid, database, "getlastinsertid"_sym);
    find(s_database.starttransaction, database, "starttransaction"_sym);
    find(s_database.endtransaction, database, "endtransaction"_sym);
    find(s_database.flush, database, "flush"_sym);
    find(s_database.createview, database, "createview"_sym);
    find(s_database.removeview, database, "removeview"_sym);
    // The view's function can't be had from the database object, so a view must exist for a
    // moment. createview has to be looked up before this.
    if (s_database.createview)
        view = s_database.createview(database, ""_sym);
    if (view)
        find(s_getresult, view, "getresult"_sym);
    if (void* const result = object_new("nobox"_sym, "sqlite_result"_sym)) {
        find(s_result.nextrecord, result, "nextrecord"_sym);
        find(s_result.reset, result, "reset"_sym);
        find(s_result.clear, result, "clear"_sym);
        find(s_result.numrecords, result, "numrecords"_sym);
        find(s_result.numfields, result, "numfields"_sym);
        find(s_result.fieldnamebyindex, result, "fieldnamebyindex"_sym);
        find(s_result.valuebyindex, result, "valuebyindex"_sym);
        object_free(result);
    }
    // Looked up last, because execstring is also the mark that the whole lookup is done.
    find(s_database.execstring, database, "execstring"_sym);
    // The view goes before the database that made it. This call already relies on the removeview
    // pointer found above.
    db_view_remove(database, &view);
    object_free(database);
}

// --- Databases

long db_open(symbol* name, const char* pathname, void** database) {
    return db_open_ext(name, pathname, database, 0);
}

// Builds the attribute list for the new object, at most @rambased 0, @readonly 1, @filename with
// its file and @db with its name: 8 atoms, which is just what the array holds. Another attribute
// needs a larger array. Without a pathname only @db and its name are passed, and flags have no
// effect.
long db_open_ext(symbol* name, const char* pathname, void** database, long flags) {
    // Whatever the caller's pointer holds is freed first, so it must be null or an open database,
    // never uninitialized. This also leaves it null when the path can't be conformed below.
    db_close(database);
    atom arguments[8];
    long count = 0;
    const auto add_name = [&](symbol* argument) { atom_setsym(arguments + count++, argument); };
    const auto add_flag = [&](symbol* argument, long value) {
        add_name(argument);
        atom_setlong(arguments + count++, value);
    };
    if (pathname) {
        char file[PATH_NAME_SIZE];
        if (path_nameconform(pathname, file, PATH_STYLE_NATIVE, PATH_TYPE_BOOT))
            return -1;
        add_flag("@rambased"_sym, 0);
        if (flags & DB_READONLY)
            add_flag("@readonly"_sym, 1);
        add_name("@filename"_sym);
        add_name(gensym(file));
    }
    add_name("@db"_sym);
    add_name(name);
    *database = object_new_typed("nobox"_sym, "sqlite"_sym, count, arguments);
    return *database ? 0 : -1;
}

long db_close(void** database) {
    // The caller's pointer is null before the object is freed, so nothing that runs during the
    // freeing can find the old database through it. Closing twice is harmless.
    if (void* const old = std::exchange(*database, nullptr))
        object_free(old);
    return 0;
}

// --- Statements

long db_query_direct(void* database, void** result, const char* sql) {
    return database && s_database.execstring ? s_database.execstring(database, sql, result) : -1;
}

// A statement that doesn't fit is refused rather than run cut off. vsnprintf returns the length
// the full text would have, so 4095 characters still fit beside the final zero, and 4096 give -1.
long db_vquery(void* database, void** result, const char* format, va_list arguments) {
    char sql[4096];
    if (vsnprintf(sql, sizeof(sql), format, arguments) >= (int)sizeof(sql)) {
        cpost("DB: Query Overrun!\n");
        return -1;
    }
    return db_query_direct(database, result, sql);
}

// A null database counts as success here and leaves the result untouched, while db_query_silent
// and db_query_direct give -1 for it.
long db_query(void* database, void** result, const char* format, ...) {
    if (!database)
        return 0;
    va_list arguments;
    va_start(arguments, format);
    const long code = db_vquery(database, result, format, arguments);
    va_end(arguments);
    return code;
}

long db_query_silent(void* database, void** result, const char* format, ...) {
    if (!database)
        return -1;
    // The former value is put back afterwards, not a fixed 1, so a database that already had its
    // log off keeps it off.
    const long log = object_attr_getlong(database, "log"_sym);
    object_attr_setlong(database, "log"_sym, 0);
    va_list arguments;
    va_start(arguments, format);
    const long code = db_vquery(database, result, format, arguments);
    va_end(arguments);
    object_attr_setlong(database, "log"_sym, log);
    return code;
}

// Gives 0 through id when there is no database or no function; the return value is 0 in either
// case, so only id tells.
long db_query_getlastinsertid(void* database, long* id) {
    *id = database && s_database.getlastinsertid ? s_database.getlastinsertid(database) : 0;
    return 0;
}

// Names the key column after the table without its final s: "files" gets the column file_id, and
// "media" gets media_id. The copy in one is cut at 255 characters, the table's own name is not.
// Because of IF NOT EXISTS a second call leaves an existing table as it is.
long db_query_table_new(void* database, const char* table) {
    char one[256];
    strncpy_zero(one, table, sizeof(one));
    const size_t length = strlen(one);
    if (length && one[length - 1] == 's')
        one[length - 1] = 0;
    return db_query(database, nullptr,
                    "CREATE TABLE IF NOT EXISTS %s ( %s_id INTEGER PRIMARY KEY NOT NULL )", table,
                    one);
}

// SQLite has no IF NOT EXISTS for a column, so adding one that is already there fails. It runs
// with the log attribute at 0, and the caller still gets the code.
long db_query_table_addcolumn(void* database, const char* table, const char* column,
                              const char* type, const char* constraint) {
    return constraint ? db_query_silent(database, nullptr, "ALTER TABLE %s ADD COLUMN %s %s %s",
                                        table, column, type, constraint)
                      : db_query_silent(database, nullptr, "ALTER TABLE %s ADD COLUMN %s %s", table,
                                        column, type);
}

long db_transaction_start(void* database) {
    return database && s_database.starttransaction ? s_database.starttransaction(database) : -1;
}

long db_transaction_end(void* database) {
    return database && s_database.endtransaction ? s_database.endtransaction(database) : -1;
}

long db_transaction_flush(void* database) {
    return database && s_database.flush ? s_database.flush(database) : -1;
}

// --- Views

long db_view_create(void* database, const char* sql, void** view) {
    *view = nullptr;
    // A null or empty statement becomes a null symbol, so the view starts without a query;
    // db_view_setquery can give it one later.
    if (database && s_database.createview)
        *view = s_database.createview(database, sql && *sql ? gensym(sql) : nullptr);
    return *view ? 0 : -1;
}

// Needs the database that made the view. The caller's pointer is cleared even when there is no
// database to remove it from.
long db_view_remove(void* database, void** view) {
    void* const old = std::exchange(*view, nullptr);
    if (database && old && s_database.removeview)
        s_database.removeview(database, old);
    return 0;
}

// Only a missing place for the result is an error. Without a view it returns 0 with a null result,
// which the readers below take as having no records.
long db_view_getresult(void* view, void** result) {
    if (!result)
        return -1;
    *result = view && s_getresult ? s_getresult(view, "getresult"_sym) : nullptr;
    return 0;
}

long db_view_setquery(void* view, const char* sql) {
    return view ? object_attr_setsym(view, "query"_sym, gensym(sql ? sql : "")) : -1;
}

// --- Results

char** db_result_nextrecord(void* result) {
    return result && s_result.nextrecord ? s_result.nextrecord(result) : nullptr;
}

void db_result_reset(void* result) {
    if (result && s_result.reset)
        s_result.reset(result);
}

void db_result_clear(void* result) {
    if (result && s_result.clear)
        s_result.clear(result);
}

// 0 without a result, so a loop over the records simply doesn't run and callers need no test of
// their own.
long db_result_numrecords(void* result) {
    return result && s_result.numrecords ? s_result.numrecords(result) : 0;
}

long db_result_numfields(void* result) {
    return result && s_result.numfields ? s_result.numfields(result) : 0;
}

const char* db_result_fieldname(void* result, long field) {
    return result && s_result.fieldnamebyindex ? s_result.fieldnamebyindex(result, field) : nullptr;
}

const char* db_result_string(void* result, long record, long field) {
    return result && s_result.valuebyindex ? s_result.valuebyindex(result, record, field) : nullptr;
}

// Reads decimal digits up to the first other character, so "12abc" gives 12. A missing value and a
// stored 0 both give 0; db_result_string tells them apart.
long db_result_long(void* result, long record, long field) {
    const char* const value = db_result_string(result, record, field);
    return value ? strtol(value, nullptr, 10) : 0;
}

float db_result_float(void* result, long record, long field) {
    const char* const value = db_result_string(result, record, field);
    return value ? (float)read_float(value, value + strlen(value)) : 0;
}

// 0 stands for a missing value, as seconds is only written when there is text.
uint64_t db_result_datetimeinseconds(void* result, long record, long field) {
    uint64_t seconds = 0;
    if (const char* const value = db_result_string(result, record, field))
        db_util_stringtodate(value, &seconds);
    return seconds;
}

// --- Dates

void db_util_stringtodate(const char* text, uint64_t* seconds) {
    // Starts at zero, so parts the text lacks stay 0: "2021-03-07" is read as midnight of that
    // day.
    datetime date{};
    sscanf(text, "%4d-%2d-%2d %2d:%2d:%2d", &date.year, &date.month, &date.day, &date.hour,
           &date.minute, &date.second);
    *seconds = systime_datetoseconds(&date);
}

// The sample text has 19 characters, so size is 20 with the final zero, and the caller's buffer
// needs that much room. The form is the one db_util_stringtodate reads.
void db_util_datetostring(uint64_t seconds, char* text) {
    constexpr size_t size = sizeof("2021-03-07 21:05:00");
    datetime date;
    systime_secondstodate(seconds, &date);
    snprintf(text, size, "%4u-%02u-%02u %02u:%02u:%02u", date.year, date.month, date.day, date.hour,
             date.minute, date.second);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
