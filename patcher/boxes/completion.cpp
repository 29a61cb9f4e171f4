/*
 * Answers what the editor of an object box asks while somebody types: which names fit, which part
 * of the text is being written, and what is known about a class. jnewobj_autocompletion_query is
 * the way in for names. In the "box" name space it collects them from the database, the name
 * table, the classes and the files in one Candidates, where the first source to bring a name
 * decides its kind. Other name spaces are served from their list of classes alone. Names and kinds
 * go back as two arrays of equal length.
 */
#include "patcher/boxes/completion.h"

#include "browser/reference/refpages.h"
#include "browser/search/filedatabase.h"
#include "files/searchpath/pathcache.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxes/objectcategories.h"
#include "patcher/editing/userhistory.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/filekind.h"
#include "zub/hashtab.h"
#include "zub/linklist.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

// --- Names

static std::string lowered(std::string text) {
    // Only A to Z change. Other bytes, such as those of UTF-8, stay, and so does the length.
    for (char& c : text)
        if (c >= 'A' && c <= 'Z')
            c += 'a' - 'A';
    return text;
}

// A word of what is written about the object begins with the text.
static bool is_described_by(const char* name, const std::string& typed) {
    const char* const digest = objdata_getdigest(gensym(name));
    // An empty text would be found in front of every word.
    if (!digest || typed.empty())
        return false;
    const std::string text = lowered(digest);
    // A match counts at the very start or after something that is neither letter nor digit: "low"
    // fits "a low pass" but not "slow". The typed text must be in lower case already, like the
    // digest here. The cast is needed because isalnum isn't defined for negative values.
    for (size_t at = text.find(typed); at != std::string::npos; at = text.find(typed, at + 1))
        if (!at || !isalnum((unsigned char)text[at - 1]))
            return true;
    return false;
}

namespace {
// Each name once, whatever its case.
class Candidates {
public:
    Candidates(const char* text, long querykind) : typed(lowered(text)), kind(querykind) {}

    // Only what the kind of query asks for.
    bool wants(const char* name) const {
        // Position 0 means that the name begins with the text, which only COMPLETE_PREFIX asks
        // for. For "ad", "adc" is a prefix match, and "load", with it at 2, is a contained one.
        // The other kinds leave out names that begin with the text, and COMPLETE_DESCRIPTION also
        // takes those whose digest fits.
        const size_t place = lowered(name).find(typed);
        const bool contained = place != 0 && place != std::string::npos;
        return kind == COMPLETE_PREFIX ? place == 0
                                       : contained || (kind == COMPLETE_DESCRIPTION && place != 0 &&
                                                       is_described_by(name, typed));
    }
    void consider(const char* name, symbol* what) {
        if (wants(name))
            add(gensym(name), what);
    }
    // Doesn't ask wants(), so callers decide beforehand. A name that is already there, in whatever
    // case, keeps its first spelling, kind and place in the list.
    void add(symbol* name, symbol* what) {
        if (taken.insert(lowered(name->name)).second)
            found.emplace_back(name, what);
    }
    bool begins(const symbol* name) const { return lowered(name->name).starts_with(typed); }

    // Hands over the names in the order in which they were found. The caller gets both arrays from
    // sysmem_newptr and has to free them, or gets null for both and a count of 0.
    void give(long* count, symbol*** names, symbol*** kinds) const {
        *count = 0;
        *names = *kinds = nullptr;
        if (found.empty())
            return;
        *names = (symbol**)sysmem_newptr((long)(found.size() * sizeof(symbol*)));
        *kinds = (symbol**)sysmem_newptr((long)(found.size() * sizeof(symbol*)));
        if (!*names || !*kinds) {
            // If only one array could be made, it goes again, so that the caller never sees one
            // without the other.
            sysmem_freeptr(std::exchange(*names, nullptr));
            sysmem_freeptr(std::exchange(*kinds, nullptr));
            return;
        }
        for (const auto& [name, what] : found) {
            (*names)[*count] = name;
            (*kinds)[(*count)++] = what;
        }
    }

private:
    const std::string typed;
    const long kind;
    std::vector<std::pair<symbol*, symbol*>> found;
    std::unordered_set<std::string> taken;
};
} // namespace

// Classes with such names are for the program itself.
static bool can_be_typed(const char* name) {
    static const std::unordered_set<std::string_view> internal = {"newobj", "newex", "jbogus",
                                                                  "juibogus"};
    // The box's text is split at blanks and gives commas, semicolons, quotes, backslashes and
    // dollar signs a meaning, so a name with one of these can't stand as a plain first word.
    return *name && !strpbrk(name, " \t\r\n,;\"\\$") && name[0] != '#' && name[0] != '_' &&
           !internal.contains(name);
}

static void add_classes(Candidates& candidates) {
    long count = 0;
    symbol** names = nullptr;
    // The array is freed below, but the symbols in it live on.
    class_namespace_getclassnames("box"_sym, &count, &names);
    for (long i = 0; i < count; ++i)
        if (can_be_typed(names[i]->name) && objdata_islisted(names[i]) == 1)
            candidates.consider(names[i]->name, "object"_sym);
    sysmem_freeptr(names);
    // Offered even if the loop passed it over. If it is there already, Candidates drops the second
    // one.
    candidates.consider("patcher", "object"_sym);
}

// Lessons and tours of packages bring patchers that are no objects.
static bool is_forlearning(t_pathid folder) {
    char place[PATH_NAME_SIZE] = "";
    path_topathname(folder, "", place);
    const std::string path = lowered(place);
    const size_t packages = path.rfind("/packages/");
    // Adding 10 skips "/packages/" itself, and the next slash ends the package's name. In
    // "/x/packages/foo/lessons/one", `inside` is where "/lessons" begins. The folder of the
    // package itself has no further slash and isn't for learning.
    const size_t inside = packages == std::string::npos ? packages : path.find('/', packages + 10);
    return inside != std::string::npos &&
           (path.compare(inside, 8, "/lessons") == 0 || path.compare(inside, 6, "/tours") == 0);
}

// Plug-ins that aren't loaded yet, and patchers that work as objects.
static void add_files(Candidates& candidates) {
    // The function gets the candidates through its data pointer, since a lambda that captures
    // something couldn't be passed as a plain function.
    pathcache_eachfile(
        path_getcache(),
        [](void* data, const char* name, t_pathid folder) {
            const std::string_view file = name;
            for (const auto& [suffix, kind] :
                 {std::pair(".zbo", "object"_sym), {".zubpat", "patcher"_sym}})
                if (file.ends_with(suffix)) {
                    // "foo.zubpat" is offered as "foo", the way it is typed into a box.
                    const std::string base(file.substr(0, file.size() - strlen(suffix)));
                    auto* const found = (Candidates*)data;
                    // The folder comes last: few names get that far.
                    if (can_be_typed(base.c_str()) && found->wants(base.c_str()) &&
                        objdata_islisted(gensym(base.c_str())) && !is_forlearning(folder))
                        found->add(gensym(base.c_str()), kind);
                }
        },
        &candidates);
}

// --- The database of files

namespace {
// One question to the database. The typed text is put between `before` and `after`, where a
// percent sign stands for any characters: "%" on both sides finds it anywhere, "%" only behind it
// finds names that begin with it.
struct Query {
    const char *key, *before, *after; // around the typed text; the key's value
    const char* kind;
    const char* tags; // further ones that the file has
    bool brief;       // only names and kinds
};
} // namespace

// In queries_of, the first one is "A", the next one "B" and so on.
static constexpr Query s_queries[] = {
    {"_name", "", "%", "object", nullptr, true},
    {"_name", "", "%", "patcher", "%abstraction%", false},
    {"_name", "%.", "%", "object", nullptr, true},
    {"_name", "%", "%", "object", nullptr, true},
    {"_desc", "%", "%", "object", nullptr, false},
    {"_desc", "%", "%", "patcher", "%abstraction%", false},
    {"_tags", "%", "%", "object", nullptr, true},
    {"_tags", "%", "%", "patcher", "%abstraction%", false},
    {"_name", "%", "%", "patcher", "%abstraction%", false},
};

// Chooses the rows of s_queries. In the default case one character gives "AB", which looks only at
// the beginnings of names, two give "DI", which looks anywhere in them, and three or more give
// "DIGHEF", with tags and descriptions too.
static std::string queries_of(long kind, size_t length) {
    switch (kind) {
    case COMPLETE_PREFIX:
        return "AB";
    case COMPLETE_CONTAINED:
        return "C";
    case COMPLETE_DESCRIPTION:
        return "CDEFGH";
    default:
        return std::string(length == 1 ? "AB" : "DI") + (length >= 3 ? "GHEF" : "");
    }
}

// The text is a value of its own: what users type is never read as a part of the query.
static _dictionary* make_query(const Query& query, const char* text) {
    _dictionary* const d = dictionary_new();
    std::vector<atom> values(1);
    atom_setsym(&values[0], gensym((std::string(query.before) + text + query.after).c_str()));
    // When the text itself is looked up in the tags, the further tag must join it in one list of
    // values, because a dictionary holds one value for each key.
    if (query.tags && !strcmp(query.key, "_tags"))
        atom_setsym(&values.emplace_back(), gensym(query.tags));
    else if (query.tags)
        dictionary_appendsym(d, "_tags"_sym, gensym(query.tags));
    dictionary_appendatoms(d, gensym(query.key), (long)values.size(), values.data());
    dictionary_appendsym(d, "_kind"_sym, gensym(query.kind));
    dictionary_appendsym(d, "_status"_sym, ps_);
    // With only these two fields, rows that differ in others become equal, and "distinct" leaves
    // one of them.
    if (query.brief) {
        atom fields[2];
        atom_setsym(fields, "_name"_sym);
        atom_setsym(fields + 1, "_kind"_sym);
        dictionary_appendatoms(d, "select"_sym, 2, fields);
        dictionary_appendlong(d, "distinct"_sym, 1);
    }
    return d;
}

static void add_from_database(Candidates& candidates, const char* text, long kind) {
    char* const escaped = sqlstring_escape(text);
    // The query goes on without the database, and the other sources still give their names.
    if (!escaped)
        return;
    std::vector<_dictionary*> queries;
    // 'A' is index 0, so the letters must stay in step with the order of s_queries.
    for (const char letter : queries_of(kind, strlen(escaped)))
        queries.push_back(make_query(s_queries[letter - 'A'], escaped));
    _dictionary* const result = dictionary_new();
    if (queries.size() == 1)
        zubdb_search(result, queries[0]);
    else
        zubdb_search_or(result, queries.data(), (long)queries.size());
    long count = 0;
    atom* atoms = nullptr;
    dictionary_getatoms(result, "results"_sym, &count, &atoms);
    for (long i = 0; i < count; ++i) {
        const char *name = nullptr, *what = nullptr;
        auto* const each = (_dictionary*)atom_getobjclass(atoms + i, "dictionary"_sym);
        // The readers answer 0 when they succeed. Rows without a name or a kind are passed over.
        if (!each || dictionary_getstring(each, "_name"_sym, &name) ||
            dictionary_getstring(each, "_kind"_sym, &what) || !name || !what)
            continue;
        symbol* const found = gensym(name);
        // The database has matched the text already, perhaps in a description that wants() doesn't
        // see, so names are added without asking it. Those that begin with the text are still left
        // to COMPLETE_PREFIX.
        if (kind == COMPLETE_PREFIX || !candidates.begins(found))
            candidates.add(found, gensym(what));
    }
    // Only now, as the atoms and the strings read from them belong to the result. The candidates
    // hold symbols, which outlast it.
    object_free(result);
    for (_dictionary* const query : queries)
        object_free(query);
    sysmem_freeptr(escaped);
}

// --- Queries

static void jnewobj_searchhistory(const char* text, _hashtab** table) {
    long count = 0;
    historyentry* entries = nullptr;
    userhistory_search("newobj"_sym, text, &count, &entries);
    *table = count > 0 ? hashtab_new(0) : nullptr;
    // The values are plain numbers, and the table mustn't free them as if they were objects.
    if (*table)
        hashtab_flags(*table, KFLAG_DATA);
    for (long i = 0; *table && i < count; ++i)
        hashtab_storelong(*table, entries[i].text, entries[i].date);
    if (count > 0)
        sysmem_freeptr(entries);
}

static void query_boxes(const char* text, long kind, long* count, symbol*** names, symbol*** kinds,
                        _hashtab** history) {
    Candidates candidates(text, kind);
    // The order matters: a name keeps the kind from the source that brings it first, so the
    // database goes before the others.
    add_from_database(candidates, text, kind);
    // The name table knows only names, so it has nothing for a search in descriptions. Its last
    // argument asks for names that begin with the text.
    if (kind == COMPLETE_PREFIX || kind == COMPLETE_CONTAINED) {
        long matches = 0;
        symbol** known = nullptr;
        nametab_getmatches(text, &matches, &known, kind == COMPLETE_PREFIX);
        for (long i = 0; i < matches; ++i)
            candidates.consider(known[i]->name, "object"_sym);
        sysmem_freeptr(known);
    }
    add_classes(candidates);
    add_files(candidates);
    candidates.give(count, names, kinds);
    jnewobj_searchhistory(text, history);
}

static _dictionary* class_info(symbol* name_space, symbol* name) {
    return (_dictionary*)object_refpage_get_class_info_fromclassname_ex(name_space, name);
}

// Takes a null dictionary, too, so the result of class_info can be passed on unchecked. Null also
// stands for a key that is missing.
static const char* text_in(_dictionary* d, symbol* key) {
    const char* text = nullptr;
    return d && !dictionary_getstring(d, key, &text) ? text : nullptr;
}

// Boxes of other kinds of patchers: their classes all stand in one place.
static void query_domain(symbol* name_space, const char* text, long kind, long* count,
                         symbol*** names, symbol*** kinds) {
    constexpr size_t most = 1024;
    const size_t length = strlen(text);
    long all = 0;
    symbol** classes = nullptr;
    class_namespace_getclassnames(name_space, &all, &classes);
    if (!classes)
        return;
    // Sorted before the search, so that the names come out in order and the limit cuts off the end
    // of the alphabet.
    symbolarray_sort(all, classes);
    std::vector<symbol*> found;
    for (long i = 0; i < all && found.size() < most; ++i) {
        symbol* const name = classes[i];
        // Unlike in Candidates, case matters here, for names and digests alike.
        const bool begins = !strncmp(name->name, text, length);
        // A single character is only compared with the beginnings of names.
        const bool contains = !begins && length > 1 && strstr(name->name, text);
        bool taken = kind == COMPLETE_PREFIX ? begins : kind == COMPLETE_CONTAINED && contains;
        // The reference page is only looked up when the name itself doesn't contain the text.
        // Names that do aren't given for this kind of query.
        if (kind == COMPLETE_DESCRIPTION && length > 1 && !begins && !contains)
            if (const char* const digest = text_in(class_info(name_space, name), "digest"_sym))
                taken = strstr(digest, text) != nullptr;
        if (taken)
            found.push_back(name);
    }
    sysmem_freeptr(classes);
    // Only used for dropping doubles and for making the arrays. The names were chosen above, and
    // add() doesn't compare them with the empty text.
    Candidates candidates("", COMPLETE_PREFIX);
    for (symbol* const name : found)
        candidates.add(name, "object"_sym);
    // When nothing was found, the count and both arrays stay as the caller set them.
    if (!found.empty())
        candidates.give(count, names, kinds);
}

static void jnewobj_autocompletion_query(_jnewobj* x, const char* text, long kind, long* count,
                                         symbol*** names, symbol*** kinds, _hashtab** history) {
    symbol* const name_space = jnewobj_classnamespace(x);
    *history = nullptr;
    if (name_space == "box"_sym)
        query_boxes(text, kind, count, names, kinds, history);
    else
        query_domain(name_space, text, kind, count, names, kinds);
}

// The box itself answers the completion messages, so it is its own client.
static void* jnewobj_autocompletion(_jnewobj* x, void** client) {
    if (client)
        *client = x;
    return x;
}

// --- The text

static const char* skip_blanks(const char* text) {
    return text + strspn(text, " \t\r\n");
}

static const char* skip_word(const char* text) {
    return text + strcspn(text, " \t\r\n");
}

// Tells whether a name, arguments or attributes are being typed. `start` may be null, otherwise it
// gets the offset of the name behind leading blanks.
static long jnewobj_tokenmode(_jnewobj*, const char* text, long cursor, long* start) {
    const char* word = skip_blanks(text);
    if (start)
        *start = word - text;
    const char* end = skip_word(word);
    // Still the name while no blank follows it or the cursor stands before that blank. In "cycle~
    // 440" the name ends at 6, so a cursor at 3 gives TOKEN_NAME and one at 8 gives
    // TOKEN_ARGUMENTS.
    if (!*end || end - text > cursor)
        return TOKEN_NAME;
    // The first later word that begins with "@" settles it. The loop looks through the text to its
    // end, not only up to the cursor.
    while (*(word = skip_blanks(end))) {
        if (*word == '@')
            return TOKEN_ATTRIBUTES;
        end = skip_word(word);
    }
    return TOKEN_ARGUMENTS;
}

static long jnewobj_replacenametext(_jnewobj*, const symbol* name, const char* text, void*,
                                    char** newtext, long* start, long* end) {
    // Puts the new name in place of the first word and drops blanks in front of it. "  cyc 440"
    // with the name "cycle~" becomes "cycle~ 440", and `start` and `end` are both 6, right behind
    // the name.
    const std::string replaced = std::string(name->name) + skip_word(skip_blanks(text));
    *newtext = (char*)sysmem_newptr((long)replaced.size() + 1);
    // One byte more than the text, for the terminator. The caller owns the copy, which is null if
    // there was no memory.
    if (*newtext)
        memcpy(*newtext, replaced.c_str(), replaced.size() + 1);
    const long length = (long)strlen(name->name);
    for (long* const place : {start, end})
        if (place)
            *place = length;
    return length;
}

// --- What is written about a class

static long jnewobj_getdescription(_jnewobj* x, symbol* name, void*, const char** text) {
    // The result comes back through `text`, and the return value is 0 either way. For an unknown
    // class `text` isn't written.
    _dictionary* const info = class_info(jnewobj_classnamespace(x), name);
    if (!info)
        return 0;
    // The formatted description is preferred, and the plain one stands in for it.
    const char* const formatted = text_in(info, "description_xml"_sym);
    *text = formatted ? formatted : text_in(info, "description"_sym);
    return 0;
}

// Looks for the digest in three places and stops at the first that has one: the page of the class,
// the page under the name of the file that the name is mapped to, and the object data. It may
// still be null in the end. The icon depends on the kind alone, and callers that don't want it
// pass null.
static void jnewobj_getnametextandicon(_jnewobj* x, symbol* name, symbol* kind, const char** digest,
                                       t_jsurface** icon) {
    symbol* const name_space = jnewobj_classnamespace(x);
    *digest = text_in(class_info(name_space, name), "digest"_sym);
    char file[FILE_NAME_SIZE];
    if (!*digest && nametab_filename(file, name))
        *digest = text_in(class_info(name_space, gensym(file)), "digest"_sym);
    if (const char* const line = *digest ? nullptr : objdata_getdigest(name))
        *digest = line;
    if (icon)
        *icon = filekind_nametoicon(kind);
}

// Calls read(key, its dictionary or null) for each entry.
template <class Record, class Read>
static long read_entries(_dictionary* info, symbol* key, Record** records, Read read) {
    *records = nullptr;
    // A key that is missing gives null here, and then there are no records.
    _dictionary* const found = dictionary_in(info, key);
    std::vector<Record> all;
    // Follows the list and not the hash table, so the records keep the order in which the
    // dictionary has its entries.
    for (const linklistelem* e = found ? found->order->head : nullptr; e; e = e->next) {
        const auto* const entry = (_dictionary_entry*)e->thing;
        // Starts out empty, so fields that `read` doesn't set are null or 0.
        Record record{};
        record.name = entry->key;
        if (read(record, atomisdictionary(&entry->value) ? (_dictionary*)entry->value.value.as_obj
                                                         : nullptr))
            all.push_back(record);
    }
    // No array is made for nothing: `records` stays null and there is nothing to free.
    if (all.empty())
        return 0;
    *records = (Record*)sysmem_newptr((long)(all.size() * sizeof(Record)));
    if (!*records)
        return 0;
    // Only the records are copied. The texts in them are pointers that came from the dictionary,
    // so freeing the array is enough.
    std::copy(all.begin(), all.end(), *records);
    return (long)all.size();
}

long read_argumentinfo(_dictionary* info, argumentinfo** records) {
    return read_entries(info, "objargs"_sym, records, [](argumentinfo& record, _dictionary* d) {
        record.fullname = text_in(d, "fullname"_sym);
        record.type = text_in(d, "type"_sym);
        record.digest = text_in(d, "digest"_sym);
        record.description = text_in(d, "description"_sym);
        // An entry without a dictionary counts as optional. One with a dictionary counts as
        // required unless its "optional" says otherwise, and the value is brought to 0 or 1 at the
        // end.
        record.optional = !d;
        if (d)
            dictionary_getlong(d, "optional"_sym, &record.optional);
        record.optional = record.optional != 0;
        return true;
    });
}

long read_attributeinfo(_dictionary* info, attributeinfo** records) {
    return read_entries(info, "attributes"_sym, records, [](attributeinfo& record, _dictionary* d) {
        // An attribute counts as settable unless its "set" is 0. Those that can't be set are left
        // out, and the returned count doesn't include them.
        long settable = 1;
        if (d && !dictionary_getlong(d, "set"_sym, &settable) && !settable)
            return false;
        record.type = text_in(d, "type"_sym);
        record.description = text_in(d, "description"_sym);
        record.digest = text_in(d, "digest"_sym);
        record.defaultvalue = text_in(d, "default_value"_sym);
        if (d)
            dictionary_getlong(d, "size"_sym, &record.size);
        return true;
    });
}

static long jnewobj_getargumentinfo(_jnewobj* x, symbol* name, long* count,
                                    argumentinfo** records) {
    symbol* const name_space = jnewobj_classnamespace(x);
    *count = 0;
    *records = nullptr;
    // Found whatever the case of the typed name. A user interface class returns 1 with a count of
    // 0 and no records, while for other classes the return value is the count itself.
    zubclass* const c = class_findbyname_casefree(name_space, name);
    if (c && class_is_ui(c)) // its box has no arguments
        return 1;
    return *count = read_argumentinfo(class_info(name_space, name), records);
}

static long jnewobj_getattributeinfo(_jnewobj* x, symbol* name, long* count,
                                     attributeinfo** records) {
    return *count = read_attributeinfo(class_info(jnewobj_classnamespace(x), name), records);
}

// Binds the functions above to the names under which they are called. As they are called through
// untyped methods, their parameters must agree with what the senders pass.
void jnewobj_addcompletion(zubclass* c) {
    const messagerow messages[] = {
        {"autocompletion", (method)jnewobj_autocompletion},
        {"autocompletion_query", (method)jnewobj_autocompletion_query},
        {"tokenmode", (method)jnewobj_tokenmode},
        {"getdescription", (method)jnewobj_getdescription},
        {"getnametextandicon", (method)jnewobj_getnametextandicon},
        {"getargumentinfo", (method)jnewobj_getargumentinfo},
        {"getattributeinfo", (method)jnewobj_getattributeinfo},
        {"replacenametext", (method)jnewobj_replacenametext},
    };
    class_addmessages(c, messages);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
