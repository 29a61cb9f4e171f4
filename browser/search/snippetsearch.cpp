// Finds snippets in the file database.
#include "browser/search.h"
#include "browser/search/filedatabase.h"
#include "browser/search/sqltext.h"
#include "browser/snippets.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "zub/database.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"

#include <cstring>

// A copy of what the file says about itself, or null.
static _dictionary* read_info(const char* file, t_pathid folder) {
    _dictionary *whole = nullptr, *copy = nullptr;
    void *patcher = nullptr, *info = nullptr;
    if (!dictionary_read(file, folder, &whole) && whole) {
        // Both lookups have to succeed, so a file whose "patcher" has no "snippetinfo" gives null.
        // What they find still belongs to whole, which is why it is cloned before whole is freed.
        if (!dictionary_getdictionary(whole, "patcher"_sym, &patcher) &&
            !dictionary_getdictionary((_dictionary*)patcher, "snippetinfo"_sym, &info))
            copy = dictionary_clone((_dictionary*)info);
        object_free(whole);
    }
    return copy;
}

// The keys "readonly" and "gensnippet" are written only when they apply, so a reader has to take a
// missing key as no.
static void add_row(_dictionary* info, t_pathid folder, long id, const char* meta) {
    dictionary_appendlong(info, "id"_sym, id);
    if (snippet_pathisreadonly(folder))
        dictionary_appendlong(info, "readonly"_sym, 1);
    if (meta && strstr(meta, "\"type\" : \"fexo")) // it generates code
        dictionary_appendlong(info, "gensnippet"_sym, 1);
}

// The folder in the file database's form, or 0.
static t_pathid folder_of(const char* path) {
    t_pathid folder = 0;
    char name[PATH_NAME_SIZE] = "";
    // A path counts only when it resolves and leaves no name over; a remaining name would mean
    // that it leads to a file and not to a folder. A null path gives 0 too.
    return path && !path_frompathname(path, &folder, name) && !*name ? folder : (t_pathid)0;
}

// --- Searching

static std::string clause_for(const std::string& text) {
    // For "cat" this finds a _name that begins with it or has it behind a blank, dot, hyphen or
    // underscore: "big cat" and "my_cat", but not "bobcat". In _refs the word has to follow a
    // colon, dot, hyphen or underscore. The parentheses let callers join several clauses with OR.
    const std::string word = escape_forlike(text);
    std::string sql = "(";
    append_likes(sql, "_name", {"", "% ", "%.", "%-"}, word);
    sql += " OR ";
    append_likes(sql, "_refs", {"%:", "%.", "%-"}, word);
    return sql + ") ";
}

// The text is escaped in two ways: IS compares literally and needs only its quotes doubled, while
// LIKE also needs the wildcards escaped. The colons on both sides keep the match whole, so "cat"
// is found in ":dog:cat:" but not in ":cats:".
static std::string exact_clause_for(const std::string& text) {
    const std::string word = escape_forlike(text);
    return "(_name IS '" + escape_singlequotes(text) + "' OR _refs LIKE '%:" + word + ":%'" +
           like_escape(word) + ") ";
}

// A nonzero id wins over the text, which may then be null. Returns 0 as soon as one snippet is in
// the result, and -1 for no query, a failed one, or rows whose files can't be read.
long unibrowser_search_snippets_dosearch(long id, const char* text, _dictionary* result,
                                         long exact) {
    main_thread_only();
    if (!id && (!text || !*text))
        return -1;
    std::string sql = "SELECT _filename, _path, _id, _meta FROM _things WHERE _kind IS "
                      "'snippetfile' AND _status IS '' AND (";
    if (id) {
        sql += "_id IS " + std::to_string(id);
    } else if (exact) {
        sql += exact_clause_for(text);
    } else {
        // Text with blanks is looked for as a whole and word by word. "big cat" gives three
        // clauses joined by OR, for "big cat", "big" and "cat", so a snippet with just one of the
        // words is found as well.
        sql += clause_for(text);
        if (strchr(text, ' '))
            for (const std::string& word : split(text, " "))
                sql += " OR " + clause_for(word);
    }
    void* rows = nullptr;
    if (zubdb_query_direct(&rows, (sql + ")").c_str()) || !rows)
        return -1;
    long code = -1;
    for (long i = 0; i < db_result_numrecords(rows); ++i) {
        const char* const file = db_result_string(rows, i, 0);
        const t_pathid folder = folder_of(db_result_string(rows, i, 1));
        _dictionary* const info = file && folder ? read_info(file, folder) : nullptr;
        if (!info)
            continue;
        add_row(info, folder, db_result_long(rows, i, 2), db_result_string(rows, i, 3));
        // The result takes info over, so it isn't freed here. The key is the file name.
        dictionary_appenddictionary(result, gensym(file), info);
        code = 0;
    }
    object_free(rows);
    return code;
}

// Needs both the file on disk and its row in the database. The dictionary returned is the caller's
// to free.
_dictionary* unibrowser_search_getsnippetdictionary(const char* snippet) {
    main_thread_only();
    char file[PATH_NAME_SIZE], pathname[PATH_NAME_SIZE], conformed[PATH_NAME_SIZE];
    strncpy_zero(file, snippet, sizeof(file));
    t_pathid folder = 0;
    uint32_t type = 0;
    if (locatefile_extended(file, &folder, &type, nullptr, 0) ||
        path_topathname(folder, "", pathname))
        return nullptr;
    _dictionary* info = read_info(file, folder);
    if (!info)
        return nullptr;
    // The query compares _path with the conformed spelling, so the path from path_topathname can't
    // go into it directly.
    zubdb_pathname_conform(pathname, conformed);
    void* rows = nullptr;
    const std::string sql = "SELECT DISTINCT _id, _meta FROM _things WHERE _status IS '' AND _kind "
                            "IS 'snippetfile' AND _filename IS \"" +
                            escape_doublequotes(file) + "\" AND _path IS \"" +
                            escape_doublequotes(conformed) + "\"";
    // A file that could be read but has no row is dropped: info is freed and null returned.
    const bool known = !zubdb_query_direct(&rows, sql.c_str()) && db_result_numrecords(rows) > 0;
    if (known)
        add_row(info, folder, db_result_long(rows, 0, 0), db_result_string(rows, 0, 1));
    else
        object_free(std::exchange(info, nullptr));
    if (rows)
        object_free(rows);
    return info;
}

// --- One snippet

long snippet_file_to_dbid(const char*, t_pathid) {
    return 0;
}

// Both outputs are cleared first, so the early failures leave an empty name and folder 0. A
// nonzero "id" is preferred, and "name" counts only without one.
long snippet_locate(_dictionary* wanted, char* file, t_pathid* folder) {
    main_thread_only();
    *file = 0;
    *folder = 0;
    long id = 0;
    const char* name = nullptr;
    std::string sql = "SELECT _filename, _path FROM _things WHERE _kind IS 'snippetfile' AND "
                      "_status IS ''";
    if (!wanted)
        return -1;
    if (!dictionary_getlong(wanted, "id"_sym, &id) && id)
        sql += " AND _id IS " + std::to_string(id);
    else if (!dictionary_getstring(wanted, "name"_sym, &name) && name)
        sql += " AND _name IS \"" + escape_doublequotes(name) + "\"";
    else
        return -1;
    void* rows = nullptr;
    if (zubdb_query_direct(&rows, sql.c_str()) || !rows)
        return -1;
    const char* const found = db_result_string(rows, 0, 0);
    *folder = folder_of(db_result_string(rows, 0, 1));
    // The name is copied out before the rows it came from are freed. It stays empty when the
    // folder can't be resolved, and that makes the result -1.
    if (found && *folder)
        strncpy_zero(file, found, FILE_NAME_SIZE);
    object_free(rows);
    return *file ? 0 : -1;
}

// An example is a snippet named after the object with " Example" behind it, so "button" asks for
// "button Example".
long snippet_exists_forobjectname(const char* name) {
    _dictionary* const wanted = dictionary_new();
    dictionary_appendstring(wanted, "name"_sym, (std::string(name) + " Example").c_str());
    char file[FILE_NAME_SIZE];
    t_pathid folder = 0;
    const bool exists = !snippet_locate(wanted, file, &folder);
    object_free(wanted);
    return exists;
}

void snippet_showbrowserforname(const char* file) {
    if (!"##zidozozev_file##"_sym->thing)
        return;
    const std::string address = std::string("#browse/false/kind/snippet/") + file;
    object_new("nobox"_sym, "unibrowser"_sym, gensym(address.c_str()), "file"_sym);
}

void snippet_showbrowserforid(long id) {
    void* rows = nullptr;
    // The name is used while rows is still alive, so rows may be freed only after the browser has
    // been opened.
    if (!zubdb_query(&rows, "SELECT _filename FROM _things WHERE _id = %ld", id))
        if (const char* const file = db_result_string(rows, 0, 0))
            snippet_showbrowserforname(file);
    if (rows)
        object_free(rows);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
