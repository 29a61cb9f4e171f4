/*
 * Compiles a list of search tokens into the condition of an SQL statement. unibrowser_search_parse
 * is the outer entry: it lets a Compiler write the clauses, then adds the restriction on places
 * unless a term has set scoped. Groups and stored searches go through the same compiler again with
 * a query of their own, whose order, limit and scope passto moves outward. The recursion shares
 * s_depth, s_open and s_compiled, so it belongs on one thread. Clauses that come out empty are
 * dropped, and a list that yields none gives -1.
 */
#include "browser/search/searchlanguage.h"

#include "browser/search/filedatabase.h"
#include "browser/search/searchtokens.h"
#include "browser/search/sqltext.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "packages/packages.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/atomtext.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

// Written as a complete SQL list with its parentheses, so it can stand right behind IN or NOT IN.
const char* const documentation_kinds = "('reffile', 'tutorial', 'vignette')";

// What "kind:other" measures against: a kind that is neither here nor in documentation_kinds
// counts as other. A new kind has to be added here too, or searches for other will start to find
// it.
static constexpr const char* known_kinds =
    "(  'object', 'patcher', 'project', 'helpfile', 'java', 'javascript', 'shader', 'pass', "
    "'material', 'model', 'textfile', 'json', 'xmlfile', 'yaml', 'audiofile', 'moviefile', "
    "'imagefile', 'vectorimagefile', 'snippetfile', 'zubforrondo', 'collective', 'fexodsp', "
    "'fexovbl', 'fexoexpr', 'fexoobject_common', 'fexoobject_dsp', 'fexoobject_vurble')";

// SQLite refuses parentheses that are nested deeper, with what stands between them. What lies
// deeper is left out.
static constexpr long deepest = 12;
// Counts the running calls of unibrowser_search_parse_do, through groups and stored searches
// alike.
static long s_depth;

// --- The statement

// What is joined to an OR needs parentheses around it.
static void close_or(t_unibrowser_queryinfo& query) {
    // AND binds tighter than OR in SQL: "a OR b" followed by "AND c" would mean a OR (b AND c).
    // The flag is reset because the parenthesized text now counts as one term, so a second call
    // adds nothing.
    if (std::exchange(query.has_or, false))
        query.condition = "(" + query.condition + ") ";
}

// The head ends in AND, so a condition with an OR behind it needs parentheses; without a head the
// caller puts them around the whole. A limit of 0 means no limit.
std::string t_unibrowser_queryinfo::querystring() const {
    std::string text = head;
    const bool joined = has_or && !head.empty();
    text += joined ? "(" + condition + ") " : condition;
    if (!orderby.empty())
        text += " ORDER BY " + orderby + " ";
    if (limit)
        text += " LIMIT " + std::to_string(limit) + " ";
    return text;
}

// Has to run before the inner querystring: ORDER BY and LIMIT can't stand inside a condition, and
// moving them out leaves just the condition there. What the outer query already has is kept, so an
// outer limit of 10 stays against an inner 50.
void t_unibrowser_queryinfo::passto(t_unibrowser_queryinfo& outer) {
    if (outer.orderby.empty())
        outer.orderby = orderby;
    orderby.clear();
    if (!outer.limit)
        outer.limit = limit;
    limit = 0;
    // Assigned rather than merged, so that a "factory" term within a group can also take the scope
    // away again.
    outer.scoped = scoped;
}

// --- Clauses

namespace {

struct renamed {
    std::string_view typed, kind;
};
// Applied before the groups are looked at, so a name may lead to a group: "picture" becomes
// "image", which then covers both image kinds.
constexpr renamed kind_names[] = {
    {"audio", "audiofile"}, {"sound", "audiofile"},     {"video", "moviefile"},
    {"movie", "moviefile"}, {"snippet", "snippetfile"}, {"picture", "image"},
};

struct kind_group {
    std::string_view kind, clause; // behind "_kind " or "_kind NOT "
};
// The underscore is a wildcard in LIKE, so the fexoobject clause escapes it to match a real one.
constexpr kind_group kind_groups[] = {
    {"code", "IN ('java', 'javascript')"},
    {"fexoobject", "LIKE 'fexoobject\\_%' ESCAPE '\\'"},
    {"opengl", "IN ('shader', 'pass', 'material', 'model')"},
    {"fexo", "IN ('fexodsp', 'fexovbl', 'fexoexpr')"},
    {"image", "IN ('imagefile', 'vectorimagefile')"},
    {"text", "IN ('textfile', 'json', 'xmlfile', 'yaml')"},
};

// The NOT is worked into the clause itself, because add_gathered joins the kinds with OR and
// ignores their operators. "sound" becomes "(_kind IS 'audiofile') ".
std::string kind_clause(const _searchterm_token& term) {
    const bool is_not = term.flags & SEARCHTERM_NOT;
    std::string_view kind = term.value;
    for (const renamed& each : kind_names)
        if (kind == each.typed) {
            kind = each.kind;
            break;
        }
    if (kind == "other") {
        // Negating "neither in this list nor in that" gives "in this list or in that", so both the
        // operator and the joining word change.
        const std::string in = is_not ? "_kind IN " : "_kind NOT IN ";
        return "(" + in + known_kinds + (is_not ? "OR " : "AND ") + in + documentation_kinds + ") ";
    }
    for (const kind_group& each : kind_groups)
        if (kind == each.kind)
            return (is_not ? "(_kind NOT " : "(_kind ") + std::string(each.clause) + ") ";
    return (is_not ? "(_kind IS NOT '" : "(_kind IS '") + escape_singlequotes(kind) + "') ";
}

// The value NULL, in capitals, asks for files without a package. Both a missing value and an empty
// text count as none.
std::string package_clause(const _searchterm_token& term) {
    const bool is_not = term.flags & SEARCHTERM_NOT;
    if (!strcmp(term.value, "NULL"))
        return is_not ? "(_package IS NOT NULL AND _package IS NOT '') "
                      : "(_package IS NULL OR _package IS '') ";
    return (is_not ? "(_package IS NOT '" : "(_package IS '") + escape_singlequotes(term.value) +
           "') ";
}

// Expects a word already escaped for LIKE. The shorter the word, the stricter the match, as short
// ones occur nearly everywhere: one byte must begin the filename or name, two may also follow a
// blank, dot or hyphen there, and from three on it may stand anywhere in either, and tags and
// description are searched too. The length is that of the escaped word, in bytes.
void add_word(std::string& sql, const std::string& word) {
    sql += "((_filename LIKE '" + word + "%'" + like_escape(word) + ") OR (";
    append_like(sql, "_name", "", word);
    if (word.size() >= 3) {
        sql += " OR (";
        append_like(sql, "_filename", "%", word);
        sql += ") OR (";
        append_like(sql, "_name", "%", word);
        sql += ") OR (";
        append_like(sql, "_tags", "", word);
        sql += "OR ";
        append_like(sql, "_tags", "% ", word);
        sql += ") OR (";
        append_likes(sql, "_desc", {"", "% ", "%.", "%-"}, word);
        sql += ")";
    } else if (word.size() == 2) {
        sql += " OR ";
        append_likes(sql, "_filename", {"% ", "%.", "%-"}, word);
        sql += " OR ";
        append_likes(sql, "_name", {"% ", "%.", "%-"}, word);
    }
    sql += ")) ";
}

// Compiles one list of tokens.
class Compiler {
public:
    // Serves for one list and one call of compile, since written and the gathered terms are never
    // reset. It keeps a reference, so the query must outlive it.
    explicit Compiler(t_unibrowser_queryinfo& queryToFill) : query(queryToFill) {}

    // The key passed in applies to tokens without one of their own, which is how a group's key
    // reaches its members. Kinds, packages and the newest files come after the other terms,
    // wherever they stood in the text. -1 means that nothing was written, so the caller can leave
    // the whole out instead of writing empty parentheses.
    long compile(const char* key) {
        for (const linklistelem* e = query.tokens->head; e; e = e->next) {
            const auto* const token = (const _searchterm_token*)e->thing;
            if (!token)
                continue;
            if (token->type == SEARCHTERM_GROUP)
                add_group(*token);
            else
                add_term(*token, token->key ? token->key : key);
        }
        add_gathered(kinds, kind_clause);
        add_gathered(packages, package_clause);
        if (!added.empty())
            add_lastadded();
        return written ? 0 : -1;
    }

private:
    // The first clause has nothing to be joined to, so it gets no AND or OR, though it can get a
    // NOT. A token with both flags is negated and joined with AND.
    const char* connective(const _searchterm_token& token) const {
        if (token.flags & SEARCHTERM_NOT)
            return written ? "AND NOT" : "NOT";
        return !written ? "" : token.flags & SEARCHTERM_OR ? "OR" : "AND";
    }

    // The connective comes without a blank, so a clause must begin with a blank or a parenthesis,
    // and end with a blank for the next connective. has_or stays set until close_or has put the
    // parentheses.
    void write(const char* connective, const std::string& clause) {
        query.has_or |= !strcmp(connective, "OR");
        query.condition += connective + clause;
        written = true;
    }

    // Uses parse_do, not parse, so the factory restriction is added once at the outside and not in
    // each group. A group that is empty or too deep leaves no trace in the condition.
    void add_group(const _searchterm_token& group) {
        t_unibrowser_queryinfo inner(group.children, query.scoped);
        if (unibrowser_search_parse_do(&inner, group.key))
            return;
        inner.passto(query);
        query.condition += " ";
        write(connective(group), " ( " + inner.querystring() + " ) ");
    }

    // Terms of kind, package and lastadded are only noted here and written at the end of compile.
    // A term whose clause stays empty, such as an unreadable date, is left out of the search.
    void add_term(const _searchterm_token& term, const char* key) {
        const std::string_view name = key ? key : "";
        const std::string word = escape_forlike(term.value);
        std::string clause;
        if (name.empty()) {
            add_word(clause, word);
            write(written ? connective(term) : "", clause);
            return;
        }
        // Keeps the token's address, so the token list must live until compile has returned.
        if (name == "kind") {
            kinds.push_back(&term);
        } else if (name == "package") {
            packages.push_back(&term);
            // Naming a package says where to look, so the factory restriction no longer applies.
            query.scoped = true;
        } else if (name == "name" || name == "filename") {
            clause = " ((";
            append_likes(clause, "_filename", {"", "% ", "%.", "%-"}, word);
            clause += ") OR (";
            append_likes(clause, "_name", {"", "% ", "%.", "%-"}, word);
            clause += ")) ";
        } else if (name == "tag" || name == "tags") {
            clause = " (";
            append_like(clause, "_tags", "", word);
            clause += "OR ";
            append_like(clause, "_tags", "% ", word);
            clause += "OR ";
            append_like(clause, "_tags", "%,", word);
            clause += ") ";
        } else if (name == "text") {
            clause = " (";
            append_like(clause, "_filtertext", "", word);
            clause += "OR ";
            append_like(clause, "_filtertext", "% ", word);
            clause += ") ";
        } else if (name == "path" || name == "location") {
            clause = " (";
            append_like(clause, "_path", "%", word);
            clause += ") ";
            query.scoped = true;
        } else if (name == "before" || name == "after") {
            // fixdate changes the token itself, so its value now has the form 2021-03-07. With
            // leading zeros, comparing as text gives the same order as comparing dates.
            auto& date = const_cast<_searchterm_token&>(term);
            if (!unibrowser_search_fixdate(&date))
                clause = (name == "before" ? " (_modified < '" : " (_modified > '") +
                         std::string(date.value) + "') ";
        } else if (name == "collection") {
            clause = unibrowser_search_collection_contents_to_string(term.value, query);
            // Only a collection that gave a clause lifts the restriction; an unknown name leaves
            // the scope alone.
            query.scoped |= !clause.empty();
        } else if (name == "recent") {
            // A value other than "true" asks for the files that are not recent. With no recent
            // files the list is empty, which SQLite allows: IN () matches nothing and NOT IN ()
            // everything.
            clause = strcmp(term.value, "true") ? " (_filename NOT IN (" : " (_filename IN (";
            clause += unibrowser_search_recentfiles_to_string() + ")) ";
            query.scoped = true;
        } else if (name == "factory") {
            // Writes no clause but sets the scope either way: "true" lets the factory files in,
            // another value keeps them out even if an earlier term had let them in. Alone in a
            // search it writes nothing, so compile returns -1.
            query.scoped = !strcmp(term.value, "true");
        } else if (name == "lastadded") {
            add_limit(term);
        }
        if (!clause.empty())
            write(connective(term), clause);
    }

    // The value may be a number: 20 gives the 20 newest, while a word gives no limit. An order or
    // limit that is already set is kept.
    void add_limit(const _searchterm_token& term) {
        added = " (_added > (SELECT _value from _environment WHERE _key IS 'builddate')) ";
        added_connective = connective(term);
        if (query.orderby.empty())
            query.orderby = "_added DESC";
        const bool digits = *term.value >= '0' && *term.value <= '9';
        // Clamped before the cast, as a larger number would not fit the 32-bit limit.
        if (digits && !query.limit)
            query.limit = (int32_t)std::min(strtol(term.value, nullptr, 10), (long)INT32_MAX);
    }

    // One of them is enough, whatever operators stand between them in the text.
    void add_gathered(const std::vector<const _searchterm_token*>& terms,
                      std::string (*clause_of)(const _searchterm_token&)) {
        // Without terms there must be no clause, since empty parentheses are an SQL error.
        if (terms.empty())
            return;
        std::string clause = " (";
        for (const _searchterm_token* each : terms)
            clause += (each == terms.front() ? "" : "OR ") + clause_of(*each);
        // The clause is joined with AND, so an earlier OR must be closed first: "x OR y" with a
        // kind becomes "(x OR y) AND (kind)".
        close_or(query);
        write(written ? "AND" : "", clause + ") ");
    }

    void add_lastadded() {
        // The connective dates from when the term was read, and clauses may have been written
        // since. An empty one then has to become AND, and a plain NOT has to become AND NOT. If
        // nothing has been written even now, it still fits as it is.
        const std::string_view own = added_connective;
        const bool is_not = own.ends_with("NOT");
        // An OR can follow what is there without parentheses, as AND binds tighter anyway; the
        // others join with AND.
        if (own != "OR")
            close_or(query);
        write(!written ? added_connective : own == "OR" ? "OR" : is_not ? "AND NOT" : "AND", added);
        query.scoped = true;
    }

    // Also the way out for order, limit and scope, which the terms set directly on it.
    t_unibrowser_queryinfo& query;
    bool written = false;
    std::vector<const _searchterm_token*> kinds, packages;
    std::string added; // the condition of the newest files, which comes last
    const char* added_connective = "";
};

} // namespace

// Twelve levels are compiled, the outermost included; a thirteenth finds s_depth at 12 and gives
// -1, so its group or collection is left out. Each increase must be matched by a decrease, or
// later searches would run out of depth.
long unibrowser_search_parse_do(t_unibrowser_queryinfo* query, const char* key) {
    main_thread_only();
    if (s_depth >= deepest)
        return -1;
    ++s_depth;
    const long code = Compiler(*query).compile(key);
    --s_depth;
    return code;
}

// For a whole search or a stored one, while groups go through parse_do. The restriction is joined
// with AND, so an open OR is closed first; otherwise it would bind only to the last alternative.
long unibrowser_search_parse(t_unibrowser_queryinfo* query, const char* key) {
    const long code = unibrowser_search_parse_do(query, key);
    if (!code && !query->scoped) {
        close_or(*query);
        query->condition += "AND" + unibrowser_search_factory_query();
    }
    return code;
}

// Takes year, month and day in this order, with hyphens or slashes: "2021/3/7" becomes
// "2021-03-07". A date already in that form comes out the same, so a token may pass through twice.
// With fewer than three numbers the token is left alone.
long unibrowser_search_fixdate(_searchterm_token* token) {
    int a = 0, b = 0, c = 0;
    if (sscanf(token->value, "%d-%d-%d", &a, &b, &c) != 3 &&
        sscanf(token->value, "%d/%d/%d", &a, &b, &c) != 3)
        return -1;
    char date[64];
    snprintf(date, sizeof(date), "%04d-%02d-%02d", a, b, c);
    char* const value = newstr(date);
    if (!value)
        return -1;
    // The old text is freed only once the new one exists, so a failure leaves the token whole.
    freestring(token->value);
    token->value = value;
    return 0;
}

// --- Where to search

const std::string& unibrowser_search_factory_query() {
    // Built at the first call and kept for the rest of the run, so a later change of the examples
    // folder has no effect.
    static const std::string query = [] {
        char pathname[PATH_NAME_SIZE] = "", folder[PATH_NAME_SIZE] = "";
        const t_pathid examples = path_examplesfolder();
        if (examples && !path_topathname(examples, "", pathname) && *pathname)
            zubdb_pathname_conform(pathname, folder);
        // In LIKE, %% matches the same as a single %.
        std::string text = " (_path NOT LIKE 'Vx9:/%%' AND _path NOT LIKE './%%'";
        if (*folder)
            text += " AND _path NOT LIKE " + like_folder(folder);
        return text + ") ";
    }();
    return query;
}

// Adds one entry to a list for IN, without its parentheses: two names give 'a.txt','b.txt'. The
// comma depends on the list being empty before the first entry.
static void add_quoted(std::string& list, const char* name) {
    list += (list.empty() ? "'" : ",'") + escape_singlequotes(name) + "'";
}

// Collects bare filenames, because _filename holds no folder; a file of the same name elsewhere
// matches too. Entries whose path no longer leads to a folder are skipped.
std::string unibrowser_search_recentfiles_to_string() {
    std::string list;
    for (const auto getlist : {recent_getlist, recent_project_getlist}) {
        long count = 0;
        atom* pathnames = nullptr;
        getlist(&count, &pathnames);
        for (long i = 0; i < count; ++i) {
            t_pathid folder = 0;
            char name[PATH_NAME_SIZE];
            if (!path_frompathname(atom_getsym(pathnames + i)->name, &folder, name) && folder)
                add_quoted(list, name);
        }
        // The list was made for this call, so it is freed here before the next one is fetched.
        if (pathnames)
            sysmem_freeptr(pathnames);
    }
    return list;
}

// --- Collections

// Those that are being compiled: a stored search may name others, and in the end itself.
static std::vector<std::pair<long, symbol*>> s_open;
// s_open stops circles, but not growth: stored searches that each name several others multiply
// with each level. This count bounds the work, and the 101st collection is taken as empty.
static long s_compiled; // since the outermost one
static constexpr long most_collections = 100;

// An atom that can't be turned into text gives an empty string, and the allocated text is freed
// here, so callers have nothing to clean up.
static std::string text_of(const atom& value, long options) {
    long size = 0;
    char* text = nullptr;
    if (atom_gettext(1, &value, &size, &text, options) || !text)
        return "";
    const std::string result = text;
    sysmem_freeptr(text);
    return result;
}

// The place is a folder, or one of the sources of collections.
static std::string unibrowser_search_do_contents_to_string(collection* found, long place,
                                                           symbol* name,
                                                           t_unibrowser_queryinfo& query) {
    // Place and name together identify a collection, so one of the user's may refer to a factory
    // one of the same name without being taken for a circle.
    const std::pair<long, symbol*> self(place, name);
    if (s_open.empty())
        s_compiled = 0;
    // If A names B and B names A, the second A is found in s_open and gives nothing, so B is
    // compiled without that term. The count comes last in the test, so only collections that exist
    // and aren't open yet add to it.
    if (!found || std::find(s_open.begin(), s_open.end(), self) != s_open.end() ||
        ++s_compiled > most_collections)
        return "";
    auto* const contents = (_atomarray*)object_method(found, "getcontents"_sym);
    const auto* const type = (const symbol*)object_method(found, "gettype"_sym);
    std::string text;
    // A "filelist" holds filenames, which become an IN list; a "query" holds the words of a
    // search, which are joined with blanks and compiled. A collection of another type gives an
    // empty text.
    if (type == "filelist"_sym) {
        for (long i = 0; i < contents->ac; ++i)
            add_quoted(text, text_of(contents->av[i], ATOM_GETTEXT_SYM_NO_QUOTE).c_str());
        if (!text.empty())
            text = " (_filename IN (" + text + ")) ";
    } else if (type == "query"_sym) {
        for (long i = 0; i < contents->ac; ++i)
            text += (i ? " " : "") + text_of(contents->av[i], ATOM_GETTEXT_SYM_NO_QUOTE);
        // Must be entered before the parse below, which can come back to this function through a
        // collection term, and removed right after it.
        s_open.push_back(self);
        // Begins scoped, so a stored search isn't held to the factory restriction unless it has a
        // factory term of its own.
        t_unibrowser_queryinfo inner(unibrowser_search_searchstring_to_tokenlist(text.c_str()),
                                     true);
        text.clear();
        if (!unibrowser_search_parse(&inner, nullptr)) {
            // Moves a stored order or limit to the outer query before the text is taken, as
            // neither may stand inside the parentheses.
            inner.passto(query);
            text = " (" + inner.querystring() + ") ";
        }
        s_open.pop_back();
        // The query doesn't free its tokens, and the text no longer needs them.
        object_free(inner.tokens);
    }
    object_free(contents);
    return text;
}

// Takes over the collection and frees it whether or not it gave a clause; a null one gives an
// empty text.
static std::string contents(collection* found, long place, symbol* name,
                            t_unibrowser_queryinfo& query) {
    const std::string clause = unibrowser_search_do_contents_to_string(found, place, name, query);
    if (found)
        object_free(found);
    return clause;
}

// Splits "drums@user" at 5 into the name "drums" and the origin "user". Without an @, at is the
// full length and the origin stays empty, which means looking everywhere. Places are tried in
// order, the user's, the factory's, then the packages', and the first that gives a clause wins; a
// collection that comes out empty doesn't end the search.
std::string unibrowser_search_collection_contents_to_string(const char* reference,
                                                            t_unibrowser_queryinfo& query) {
    const std::string whole = unquote(reference);
    const size_t at = std::min(whole.find('@'), whole.size());
    symbol* const name = gensym(whole.substr(0, at).c_str());
    const std::string origin = whole.substr(std::min(at + 1, whole.size()));
    std::string clause;
    const auto look_in = [&](const char* source, long flag) {
        if (clause.empty() && (origin.empty() || origin == source))
            clause = contents(collection_findnamed(name, flag), flag, name, query);
    };
    look_in("user", COLLECTIONS_USER);
    look_in("velloc", COLLECTIONS_FACTORY);
    const auto look_infolder = [&](t_pathid folder) {
        if (clause.empty() && folder)
            clause = contents(collection_getnamedinvol(nullptr, folder, name), folder, name, query);
    };
    if (origin.empty()) {
        _linklist* const folders = packages_createsubpathlist("collections", 0);
        // The list holds folder numbers stored in place of pointers, hence the cast; there is
        // nothing behind them to follow.
        for (const linklistelem* e = folders->head; e; e = e->next)
            look_infolder((t_pathid)(intptr_t)e->thing);
        object_free(folders);
    } else if (origin != "user" && origin != "velloc") {
        // An origin other than the two fixed names is taken as the name of a package, and only its
        // "collections" folder is searched. An unknown package, or one without that folder, leaves
        // the clause empty.
        t_pathid folder = 0;
        const t_pathid package = packages_getpackagepath(origin.c_str());
        if (package && !path_getpath(package, "collections", &folder))
            look_infolder(folder);
    }
    return clause;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
