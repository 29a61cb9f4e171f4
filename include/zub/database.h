// SQL databases, on the class "sqlite" that an extension brings. Without that extension, and for a
// null database or result, functions return -1, 0 or null.
//
// Databases, views and results are objects. A database is used by one thread at a time.
#pragma once

#include "zub/base.h"

#include <stdarg.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { DB_READONLY = 1 };

void db_init(void); // main thread, once the extension is there

// A database that `*database` holds already is freed: set it to null before the first call. Without
// a file the database lives in memory. 0 or -1.
long db_open(symbol* name, const char* pathname, void** database);
long db_open_ext(symbol* name, const char* pathname, void** database, long flags);
long db_close(void** database);

// 0 when the statement ran; from db_query also for a null database. `*result`, which the caller
// frees, stays as it was when there are no rows; `result` may be null. Formatted statements have at
// most 4095 bytes: longer ones aren't run. Text from outside needs its quotes doubled.
long db_query(void* database, void** result, const char* format, ...);
long db_vquery(void* database, void** result, const char* format, va_list arguments);
long db_query_direct(void* database, void** result, const char* sql);
long db_query_silent(void* database, void** result, const char* format, ...); // posts no errors
long db_query_getlastinsertid(void* database, long* id);

// The key column of the table "files" is "file_id". Columns that are there already stay.
long db_query_table_new(void* database, const char* table);
long db_query_table_addcolumn(void* database, const char* table, const char* column,
                              const char* type, const char* constraint);

long db_transaction_start(void* database);
long db_transaction_end(void* database);
long db_transaction_flush(void* database);

// A view is a query whose result follows the database.
long db_view_create(void* database, const char* sql, void** view);
long db_view_remove(void* database, void** view);
long db_view_getresult(void* view, void** result); // it stays the view's
long db_view_setquery(void* view, const char* sql);

// Texts and records stay the result's.
char** db_result_nextrecord(void* result); // the values of a row, or null after the last
void db_result_reset(void* result);        // back to the first
void db_result_clear(void* result);
long db_result_numrecords(void* result);
long db_result_numfields(void* result);
const char* db_result_fieldname(void* result, long field);
const char* db_result_string(void* result, long record, long field); // may be null
long db_result_long(void* result, long record, long field);
float db_result_float(void* result, long record, long field);
uint64_t db_result_datetimeinseconds(void* result, long record, long field); // zub/systime.h

// "2021-03-07 21:05:00", in local time.
void db_util_stringtodate(const char* text, uint64_t* seconds);
void db_util_datetostring(uint64_t seconds, char* text); // room for 20 bytes

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
