// Goes on with what is typed into the search field: by tags, names of files or collections.
#include "browser/search.h"
#include "browser/search/collectionsearch.h"
#include "browser/search/filedatabase.h"
#include "browser/search/searchlanguage.h"
#include "browser/search/searchtokens.h"
#include "browser/search/sqltext.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/database.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"

// As the search language takes it: a value with blanks stands in quotes.
static std::string quoted(std::string piece) {
    trim(piece);
    // The value starts after the first colon, or at 0 without one: tag:slow jam becomes tag:"slow
    // jam", and slow jam is quoted whole. Values that already open with a quote or a bracket stay
    // as they are, and so does a piece that ends at its colon.
    const size_t colon = piece.find(':'), value = colon == piece.npos ? 0 : colon + 1;
    if (piece.find(' ') != piece.npos && value < piece.size() && piece[value] != '"' &&
        piece[value] != '(')
        piece = piece.substr(0, value) + "\"" + piece.substr(value) + "\"";
    return piece;
}

// A row holds several tags in one text, so the word is sought at its start, after a blank and
// after a comma. This only finds rows; tags_in then picks the matching tags out of them.
static std::string tags_with(const std::string& word) {
    std::string sql = "SELECT DISTINCT _tags FROM _things WHERE (";
    append_like(sql, "_tags", "", word);
    sql += "OR ";
    append_like(sql, "_tags", "% ", word);
    sql += "OR ";
    append_like(sql, "_tags", "%,", word);
    return sql + ")";
}

static std::string files_with(const std::string& word) {
    std::string sql =
        "SELECT _filename, _desc, _kind FROM _things WHERE (_filename IS NOT NULL AND "
        "(_status IS ''";
    // Must come before the bracket is closed, as it extends the test of _status.
    unibrowser_search_addprojectstatus(sql);
    sql += ") AND _kind NOT IN ('folder', 'application')) AND (";
    append_like(sql, "_filename", "", word);
    // The shorter the word, the stricter the place: from three characters on it may stand
    // anywhere, with two it must begin the name or follow a blank, hyphen or dot, with one it must
    // begin the name. So "ell" finds "hello", but "lo" does not.
    if (word.size() >= 3) {
        sql += " OR ";
        append_like(sql, "_filename", "%", word);
    } else if (word.size() == 2) {
        sql += " OR ";
        append_likes(sql, "_filename", {"% ", "%-", "%."}, word);
    }
    return sql + ")";
}

// Those that begin with the word, or have one that does.
static _atomarray* tags_in(void* rows, const std::string& word) {
    // Used as a set: the same tag from many rows is listed once, and the stored 1 means nothing.
    _hashtab* const found = hashtab_new(0);
    for (long i = 0; i < db_result_numrecords(rows); ++i)
        if (const char* const tags = db_result_string(rows, i, 0))
            for (const std::string& tag : split(tags, ",")) {
                std::string plain = tag;
                trim(plain);
                if (has_word(plain, word))
                    hashtab_storelong(found, gensym(tag.c_str()), 1);
            }
    _atomarray* const all = atomarray_new(0, nullptr);
    for (symbol* const tag : keys_of(found)) {
        atom a;
        atom_setsym(&a, tag);
        atomarray_appendatom(all, &a);
    }
    object_free(found);
    return all;
}

long unibrowser_search_autocomplete_dosearch(long mode, const char* text, _dictionary* result) {
    main_thread_only();
    std::vector<std::string> pieces = split(text ? text : "", ",");
    if (pieces.empty())
        return -1;
    std::string word = lowercase(pieces.back());
    trim(word);
    pieces.pop_back();
    // The pieces are joined with blanks for the search language: drum, slow jam, Ki gives drum
    // "slow jam" ki. The last word goes in before its quotes are removed below.
    std::string search;
    for (const std::string& each : pieces)
        search += quoted(each) + " ";
    search += word;
    word = unquote(word);
    // Leaves before the search is parsed, so the earlier pieces do not narrow collections.
    if (mode == COMPLETE_COLLECTIONS)
        return unibrowser_search_autocomplete_collections(word, result);
    if (mode != COMPLETE_FILES && mode != COMPLETE_TAGS)
        return -1;

    t_unibrowser_queryinfo others(unibrowser_search_searchstring_to_tokenlist(search.c_str()),
                                  false);
    const long code = unibrowser_search_parse(&others, nullptr);
    // The tokens are freed before the code is tested, so that a failed parse frees them too.
    object_free(others.tokens);
    if (code)
        return -1;
    // Only the SQL gets the escaped word. tags_in compares plain text and needs the word as typed.
    const std::string escaped = escape_forlike(word);
    t_unibrowser_queryinfo query(nullptr, true);
    others.passto(query);
    // Both helpers end with their alternatives in brackets, so the AND narrows all of them and not
    // just the last OR.
    query.condition = (mode == COMPLETE_TAGS ? tags_with(escaped) : files_with(escaped)) +
                      " AND (" + others.querystring() + ")";
    void* rows = nullptr;
    if (zubdb_query_direct(&rows, query.querystring().c_str()) || !rows)
        return -1;
    if (mode == COMPLETE_TAGS)
        dictionary_appendatomarray(result, "sqlresult"_sym, tags_in(rows, word));
    else
        db_result_to_dictionary(rows, result);
    object_free(rows);
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
