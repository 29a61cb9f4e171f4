/*
 * Hands SQL statements and the question of the index's state to g_browsersources, and the user's
 * single files to the singlefiles functions. A formatted statement is first written out in full
 * and then takes the same way as a ready one. The calls that would fill, change or watch an index
 * answer with a fixed value or do nothing. The text functions at the end stand alone: they bring
 * path names into a lasting form and double the quotes in text that goes into a statement.
 */
#include "browser/search/filedatabase.h"

#include "browser/search/sources.h"
#include "files/searchpath/singlefiles.h"
#include "kernel/checks.h"
#include "zub/path.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string>

long zubdb_query_direct(void** result, const char* sql) {
    main_thread_only();
    return g_browsersources.query(result, sql);
}

// Formats twice: the first pass only measures, the second writes into a string of that length, so
// there is no fixed limit as in db_query. The first pass uses up its va_list, hence the copy for
// the second. The + 1 lets vsnprintf write its final zero over the string's own.
long zubdb_query(void** result, const char* format, ...) {
    va_list arguments, again;
    va_start(arguments, format);
    va_copy(again, arguments);
    std::string sql((size_t)std::max(0, vsnprintf(nullptr, 0, format, arguments)), 0);
    vsnprintf(sql.data(), sql.size() + 1, format, again);
    va_end(again);
    va_end(arguments);
    return zubdb_query_direct(result, sql.c_str());
}

long zubdb_search(_dictionary*, _dictionary*) {
    return -1;
}

long zubdb_search_or(_dictionary*, _dictionary**, long) {
    return -1;
}

long zubdb_search_sprintf(const char*, ...) {
    return -1;
}

// Unlike the fixed answers around it, this depends on the sources, so it can change while the
// program runs.
long zubdb_getstate() {
    return g_browsersources.state();
}

long zubdb_getprogress() {
    return -1;
}

void* zubdb_getlistener() {
    return nullptr;
}

symbol* zubdb_getpath() {
    return gensym("");
}

const char* zubdb_vx9repos() {
    return nullptr;
}

// --- What would keep an index up to date

void zubdb_startup() {
}

void zubdb_new() {
}

void zubdb_config() {
}

void zubdb_filter() {
}

long zubdb_reset() {
    return 0;
}

void zubdb_setdroponquit(long) {
}

void zubdb_update_setready(long) {
}

void zubdb_enablenotifications(long) {
}

void zubdb_transaction_start() {
}

void zubdb_transaction_end() {
}

long zubdb_addfolder(short) {
    return 0;
}

void zubdb_removefolder(short) {
}

long zubdb_addfolder_kind_package(short, symbol*, symbol*) {
    return 0;
}

long zubdb_addfile(const char*, long) {
    return -1;
}

long zubdb_removefile(const char*) {
    return -1;
}

void zubdb_user_singleton_add(const char* pathname) {
    singlefiles_add(pathname);
}

void zubdb_user_singleton_remove(const char* pathname) {
    singlefiles_remove(pathname);
}

long zubdb_user_singleton_exists(const char* pathname) {
    return singlefiles_exists(pathname);
}

void zubdb_user_singleton_drop() {
}

void zubdb_user_singleton_purge() {
}

void zubdb_tag(const char*, const char*, symbol*) {
}

long zubdb_object_typed(void*, symbol*, long, atom*) {
    return 0;
}

void zubdb_enumerate_path(t_jmenu*, _jcommand*, short, long, void*, long, _hashtab*) {
}

// --- Texts

static bool names_a_plugin(const char* pathname) {
    // strstr finds these anywhere in the path, not just at its start, so a plain path through a
    // "/VSTs" folder counts as well as one with a prefix.
    for (const char* part :
         {"Vx9_AU:/", "Vx9_VST:/", "Vx9_VST3:/", "/AudioUnits", "/VSTs", "/VST3s"})
        if (strstr(pathname, part))
            return true;
    return false;
}

// Clears the result before reading the path, so the two must not share a buffer. Returns 0 in
// every case; when no form fits, the result is the path as it came, cut to PATH_NAME_SIZE.
long zubdb_pathname_conform(const char* pathname, char* conformed) {
    *conformed = 0;
    if (names_a_plugin(pathname) && !path_nameconform(pathname, conformed, 0, PATH_TYPE_PLUGIN) &&
        *conformed)
        return 0;
    // The first type that succeeds with a non-empty text wins, so the order matters: the absolute
    // form, which breaks when a folder moves, is the last resort.
    for (const long type :
         {PATH_TYPE_VX9, PATH_TYPE_TILDE, PATH_TYPE_RELATIVE, PATH_TYPE_BOOT, PATH_TYPE_ABSOLUTE})
        if (!path_nameconform(pathname, conformed, 0, type) && *conformed)
            return 0;
    strncpy_zero(conformed, pathname, PATH_NAME_SIZE);
    return 0;
}

// With 0, the result points at the caller's own text and must be neither changed nor freed. It is
// null after 0 when the text was null or memory ran out.
long zubdb_escape_singlequotes(const char* text, char** escaped) {
    *escaped = (char*)text;
    if (!text || !strchr(text, '\''))
        return 0;
    // Room for the worst case, a text of nothing but quotes. "it's" gets 4 * 2 + 1 = 9 bytes and
    // uses 6 of them for "it''s" and its zero.
    char* to = (char*)sysmem_newptr((long)strlen(text) * 2 + 1);
    *escaped = to;
    if (!to)
        return 0;
    for (; *text; ++text) {
        if (*text == '\'')
            *to++ = '\'';
        *to++ = *text;
    }
    *to = 0;
    return 1;
}

// Writes as it reads and gets ahead at each quote, so it can't work in place. Besides twice the
// text, the result needs a byte for the final zero, and the text must not be null.
void zubdb_escape_doublequotes(const char* text, char* escaped) {
    for (; *text; ++text) {
        if (*text == '"')
            *escaped++ = '"';
        *escaped++ = *text;
    }
    *escaped = 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
