/*
 * Follows a typed search from its text to SQL and compares each stage with tables of expected
 * strings. Static helpers of the fixture read a text into a tree of tokens, have that tree
 * rewritten with its words sorted by key, or compile it to a condition; the compiling can follow
 * the rewriting on the same token list. Much of the SQL is also run against a small index, so that
 * it has to be accepted there and not just look right. The last tests need no fixture and check
 * how text is escaped, quoted, split and trimmed for SQL.
 */
#include "browser/search/searchlanguage.h"
#include "browser/search/searchtokens.h"
#include "browser/search/sqltext.h"
#include "files/userfolders/productfolder.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "tests/browser/support/fileindex.h"
#include "tests/support/folder.h"
#include "tests/support/fromjson.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "zub/atomarray.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <random>

// The helpers are static and keep nothing between calls: they free the token lists and
// dictionaries they make and return plain strings. They still need SetUp, which runs both
// initclass functions after the base class has set up its folder.
class SearchLanguage : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        unibrowser_search_initclass();
        collection_initclass();
    }

    // kind=audio, (a !b |c) for NOT and OR, & for AND.
    static std::string tree(const _linklist* tokens, const _searchterm_token* parent = nullptr) {
        // Goes down the children with the token itself as the parent to expect, so one call checks
        // the links of the whole tree while it writes it. Tokens of the top list must have a null
        // parent.
        std::string text;
        for (const linklistelem* e = tokens->head; e; e = e->next) {
            const auto* const token = (const _searchterm_token*)e->thing;
            EXPECT_EQ(token->parent, parent);
            text += e == tokens->head ? "" : " ";
            // Flags are compared as whole values, not as bits. Where two operators meet, the later
            // one is what shows: "a AND NOT b" comes out as "a !b" and "a OR AND b" as "a &b".
            text += token->flags == SEARCHTERM_NOT   ? "!"
                    : token->flags == SEARCHTERM_AND ? "&"
                    : token->flags == SEARCHTERM_OR  ? "|"
                                                     : "";
            text += token->key ? std::string(token->key) + "=" : "";
            // A group can have a key of its own, written before its bracket, and its first child
            // can carry the same key: "kind:(audio OR video)" gives "kind=(kind=audio |video)".
            text += token->type == SEARCHTERM_TERM ? token->value
                                                   : "(" + tree(token->children, token) + ")";
        }
        return text;
    }

    static std::string tokens(const char* text) {
        // The list belongs to the caller. A null text has to give an empty list and not null,
        // because tree() reads its head without a check.
        _linklist* const list = unibrowser_search_searchstring_to_tokenlist(text);
        const std::string result = tree(list);
        object_free(list);
        return result;
    }

    struct understood {
        std::string text, elements; // "kind: video audio, other: foo"
    };
    // Has the tokens rewritten, which yields two things: the search as text again and a dictionary
    // of its words by key. For "a kind:(b c) kind:d" these are "a kind:(b OR c OR d) " and "other:
    // a, kind: b c d", where "other" takes the words without a key.
    static understood normalized(const char* text) {
        _linklist* const list = unibrowser_search_searchstring_to_tokenlist(text);
        _string* const out = string_new("");
        _dictionary* const elements = dictionary_new();
        unibrowser_search_optimize(list, out, elements, nullptr);
        tree(list); // checks the parents
        understood result{string_getptr(out), ""};
        long count = 0;
        symbol** keys = nullptr;
        dictionary_getkeys_ordered(elements, &count, &keys);
        for (long i = 0; i < count; ++i) {
            result.elements += std::string(i ? ", " : "") + keys[i]->name + ":";
            long words = 0;
            atom* values = nullptr;
            dictionary_getatoms(elements, keys[i], &words, &values);
            for (long word = 0; word < words; ++word)
                result.elements += std::string(" ") + atom_getsym(values + word)->name;
        }
        // The keys are given back through the dictionary they came from, so this comes before the
        // dictionary is freed.
        dictionary_freekeys(elements, count, keys);
        object_free(elements);
        object_free(out);
        object_free(list);
        return result;
    }

    // Without the program's own files, unless the text says where; "(none)" when it asks nothing.
    static std::string compiled(const char* text, bool scoped = true, const char* head = "",
                                bool inorder = false) {
        // With scoped true the condition gets no restriction on the program's own files; with
        // false it gets one unless the text lifts it. The tables of plain SQL use true to stay
        // readable.
        t_unibrowser_queryinfo query(unibrowser_search_searchstring_to_tokenlist(text), scoped);
        if (inorder) {
            // Only the effect on query.tokens matters here. The text and the dictionary are thrown
            // away, and the parse below then works on the rewritten list.
            _string* const out = string_new("");
            _dictionary* const elements = dictionary_new();
            unibrowser_search_optimize(query.tokens, out, elements, nullptr);
            object_free(elements);
            object_free(out);
        }
        query.head = head;
        const long code = unibrowser_search_parse(&query, nullptr);
        // The tokens are freed before querystring() is asked, so the string has to come from what
        // the parse left in the query. A code other than 0 means that no condition came of the
        // text, as with "before:tomorrow".
        object_free(query.tokens);
        return code ? "(none)" : query.querystring();
    }

    static void keep(const char* json) { // a user's collection
        // A failed ASSERT returns from this function only, not from the test that called it, and
        // needs the function to be void.
        ASSERT_TRUE(product_subfolder("collections"));
        _dictionary* const d = parse_record(json);
        EXPECT_EQ(collection_updatefromdictionary(d), 0);
        object_free(d);
    }
};

// Operators count only in capitals and as whole words, so "and ANDROID ORDER" stays three terms. A
// key ends at the first colon: "name:a:b" is the key name with the value a:b. A group of one
// dissolves into its member, a missing closing bracket is supplied at the end and a stray one is
// ignored. NOT before a group marks the group and its first member, hence "!(!a b)".
TEST_F(SearchLanguage, ReadsATree) {
    const struct {
        const char *text, *tree;
    } cases[] = {
        {nullptr, ""},
        {"", ""},
        {"NOT", ""},
        {"AND OR", ""},
        {"kind:audio kind:video foo", "kind=audio kind=video foo"},
        {"and ANDROID ORDER", "and ANDROID ORDER"},
        {"(a)", "a"},
        {"((a))", "a"},
        {"(a b)", "(a b)"},
        {")a(", "a ()"},
        {"kind: audio", "kind=audio"},
        {"kind:", "kind:"},
        {"name:a:b", "name=a:b"},
        {"kind:(audio OR video)", "kind=(kind=audio |video)"},
        {"kind:(a)", "kind=a"},
        {"NOT (a b)", "!(!a b)"},
        {"NOT(a b", "!(!a b)"},
        {"\"two words\" \"to the end", "two words to the end"},
        {"kind:\"\" a", "a"},
        {"a AND NOT b", "a !b"},
        {"a OR AND b", "a &b"},
        {"a OR (b (c d)) e", "a |(|b (c d)) e"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(tokens(each.text), each.tree) << (each.text ? each.text : "null");
}

// Terms with the key kind or package are gathered where the first one stood and joined with OR. A
// second single term goes in front of the first, giving "video OR audio", while one that meets a
// group goes to its end. The keys tag and tags stay apart in the text but share one entry among
// the elements. Negated words are left out of the elements: "package:A b NOT package:C" lists only
// A.
TEST_F(SearchLanguage, PutsKindsAndPackagesTogether) {
    const struct {
        const char *text, *understood, *elements;
    } cases[] = {
        {"kind:audio kind:video foo", "kind:(video OR audio) foo ",
         "kind: video audio, other: foo"},
        {"kind:audio", "kind:audio ", "kind: audio"},
        {"kind:(a b) kind:(c d)", "kind:(a OR b OR c OR d) ", "kind: a b c d"},
        {"a kind:(b c) kind:d", "a kind:(b OR c OR d) ", "other: a, kind: b c d"},
        {"package:A b NOT package:C", "package:(NOT C OR A) b ", "package: A, other: b"},
        {"tag:a b tags:c", "tag:a b tags:c ", "other: b, tags: a c"},
        {"a OR NOT (b c)", "a NOT (NOT b c) ", "other: a"},
        {"() a (())", "a ", "other: a"},
        {"()", "", ""},
    };
    for (const auto& each : cases) {
        const understood result = normalized(each.text);
        EXPECT_EQ(result.text, each.understood) << each.text;
        EXPECT_EQ(result.elements, each.elements) << each.text;
    }
}

TEST_F(SearchLanguage, CompilesToSQL) {
    // The length of a word decides how widely it is sought. One letter is compared with the start
    // of the names only, two letters also with the starts of words inside them, and three, as
    // here, with any place in the names and with tags and descriptions too.
    const std::string foo =
        R"(((_filename LIKE 'foo%' ) OR (_name LIKE 'foo%'  OR (_filename LIKE '%foo%' ) OR (_name LIKE '%foo%' ) OR (_tags LIKE 'foo%' OR _tags LIKE '% foo%' ) OR (_desc LIKE 'foo%' OR _desc LIKE '% foo%' OR _desc LIKE '%.foo%' OR _desc LIKE '%-foo%' OR _desc LIKE '%\_foo%' ESCAPE '\'))) )";
    const std::string a = "((_filename LIKE 'a%' ) OR (_name LIKE 'a%' )) ";
    // What lastadded asks for has a condition and a tail. The condition joins the others with AND,
    // but ORDER BY and LIMIT go to the very end wherever the term stood: "lastadded:5 kind:text"
    // has the kind first and "LIMIT 5" last. A value of x or 0 gives no LIMIT.
    const std::string added =
        " (_added > (SELECT _value from _environment WHERE _key IS 'builddate')) ";
    // A term that yields no condition vanishes together with its operator, and a group left
    // without members leaves no brackets behind: "a (foo:x bar:y)" is just the condition for a.
    // Dates are padded, so 2019-3-5 becomes 2019-03-05 and can be compared as text. A kind such as
    // picture stands for several stored kinds, while an unknown one is compared as typed, with its
    // single quotes doubled.
    const struct {
        const char* text;
        std::string sql;
    } cases[] = {
        {"foo", foo},
        {"NOT foo a", foo + "AND" + a},
        {"a OR a NOT a", a + "OR" + a + "AND NOT" + a},
        {"ab",
         R"(((_filename LIKE 'ab%' ) OR (_name LIKE 'ab%'  OR _filename LIKE '% ab%' OR _filename LIKE '%.ab%' OR _filename LIKE '%-ab%' OR _filename LIKE '%\_ab%' ESCAPE '\' OR _name LIKE '% ab%' OR _name LIKE '%.ab%' OR _name LIKE '%-ab%' OR _name LIKE '%\_ab%' ESCAPE '\')) )"},
        {"text:b_c",
         R"( (_filtertext LIKE 'b\_c%' ESCAPE '\' OR _filtertext LIKE '% b\_c%' ESCAPE '\' ) )"},
        {R"(text:it's\)", R"( (_filtertext LIKE 'it''s\\%' OR _filtertext LIKE '% it''s\\%' ) )"},
        {"NOT name:b",
         R"(NOT ((_filename LIKE 'b%' OR _filename LIKE '% b%' OR _filename LIKE '%.b%' OR _filename LIKE '%-b%' OR _filename LIKE '%\_b%' ESCAPE '\') OR (_name LIKE 'b%' OR _name LIKE '% b%' OR _name LIKE '%.b%' OR _name LIKE '%-b%' OR _name LIKE '%\_b%' ESCAPE '\')) )"},
        {"tag:b", " (_tags LIKE 'b%' OR _tags LIKE '% b%' OR _tags LIKE '%,b%' ) "},
        {"path:b", " (_path LIKE '%b%' ) "},
        {"kind:picture", " ((_kind IN ('imagefile', 'vectorimagefile')) ) "},
        {"kind:it's", " ((_kind IS 'it''s') ) "},
        {"kind:audio a kind:video", a + "AND ((_kind IS 'audiofile') OR (_kind IS 'moviefile') ) "},
        {"before:2019-3-5 package:NULL",
         " (_modified < '2019-03-05') AND ((_package IS NULL OR _package IS '') ) "},
        {"package:it's NOT package:b", " ((_package IS 'it''s') OR (_package IS NOT 'b') ) "},
        {"after:2020/1/2", " (_modified > '2020-01-02') "},
        {"before:3/5/2019", " (_modified < '0003-05-2019') "},
        {"before:tomorrow", "(none)"},
        {"(foo:x bar:y)", "(none)"},
        {"(foo:x)", "(none)"},
        {"a (foo:x bar:y)", a},
        {"a OR (a a)", a + " OR ( " + a + "AND" + a + " ) "},
        {"recent:false", " (_filename NOT IN ()) "},
        {"lastadded:20", added + " ORDER BY _added DESC  LIMIT 20 "},
        {"a lastadded:x", a + "AND" + added + " ORDER BY _added DESC "},
        {"lastadded:5 kind:text", " ((_kind IN ('textfile', 'json', 'xmlfile', 'yaml')) ) AND" +
                                      added + " ORDER BY _added DESC  LIMIT 5 "},
        // What is joined to an OR stands apart from it.
        {"a OR a kind:b", "(" + a + "OR" + a + ") AND ((_kind IS 'b') ) "},
        {"a OR a lastadded:0", "(" + a + "OR" + a + ") AND" + added + " ORDER BY _added DESC "},
    };
    FileIndex index;
    for (const auto& each : cases) {
        EXPECT_EQ(compiled(each.text), each.sql) << each.text;
        // The expected string itself is run, so a case can't fix SQL that the index would refuse.
        // "(none)" stands for no condition and has nothing to run.
        EXPECT_TRUE(each.sql == "(none)" ||
                    index.accepts("SELECT * FROM _things WHERE " + each.sql));
    }
    // AND binds tighter than OR. Without the brackets, "x AND a OR a" would also let through rows
    // that match the second a but not x, so a head that narrows the search would lose its hold.
    EXPECT_EQ(compiled("a OR a", true, "WHERE x AND "), "WHERE x AND (" + a + "OR" + a + ") ");
}

// How each text is read, put in order and compiled.
TEST_F(SearchLanguage, IsAsStored) {
    std::vector<std::string> texts;
    // Fourteen kinds, each with and without NOT, make 28 texts.
    for (const char* const kind :
         {"audio", "sound", "video", "movie", "snippet", "picture", "code", "fexoobject", "opengl",
          "fexo", "image", "text", "other", "patcher"})
        for (const char* const before : {"kind:", "NOT kind:"})
            texts.push_back(before + std::string(kind));
    for (const char* const each : {"package:NULL",
                                   "NOT package:NULL",
                                   "filename:a",
                                   "tags:a",
                                   "location:a",
                                   "unknown:a",
                                   "a",
                                   "ab",
                                   "abc",
                                   "5%",
                                   "a_b",
                                   "factory:true",
                                   "factory:false a",
                                   "recent:no",
                                   "after:soon",
                                   "lastadded:99999999999",
                                   "lastadded:3 lastadded:4",
                                   "NOT lastadded:3",
                                   "a NOT lastadded:3",
                                   "a OR lastadded:3",
                                   "a OR b AND c",
                                   "a OR b kind:x OR kind:y",
                                   "a OR b package:x lastadded:2",
                                   "OR a",
                                   "AND a",
                                   "NOT a NOT b",
                                   "NOT (a OR b)",
                                   "tag:(a OR b) c",
                                   "tag:(a name:b)",
                                   "kind:a NOT kind:b OR kind:c",
                                   "NOT kind:(a b)",
                                   "kind:(NOT a b) NOT kind:(c d)",
                                   "kind:(a b) OR kind:(c d)",
                                   "kind:(a b) AND kind:(c d) kind:e",
                                   "package:(a OR b) package:c kind:d",
                                   "tag:a kind:b tags:c kind:d",
                                   "(kind:a kind:b) c",
                                   "x (package:a (package:b package:c))",
                                   "tags:(a b) NOT tags:c",
                                   "name:(kind:a kind:b)",
                                   "a (b OR (c OR d)) (e)",
                                   "a lastadded:1 (b lastadded:2)",
                                   "(path:x) a",
                                   "x (factory:true y)",
                                   "(a b",
                                   "a b)",
                                   "a:b:c",
                                   "a : b",
                                   "ANDY OR(a)NOT(b)",
                                   "\"a (b\" c"})
        texts.emplace_back(each);
    // Each round wraps the text in one more level: one round gives "a (a a)", two give "a (a (a a)
    // a)".
    for (const int depth : {10, 11, 12, 13}) {
        std::string deep = "a";
        for (int i = 0; i < depth; ++i)
            deep = "a (" + deep + " a)";
        texts.push_back(deep);
    }
    std::string all;
    for (const std::string& text : texts) {
        const understood known = normalized(text.c_str());
        // For one text the report holds the tokens, the rewritten search with its elements, the
        // SQL with the restriction on own files, and the SQL compiled from the rewritten tokens
        // without it. The order of the texts above is the order in the stored file.
        all += text + "\n  read as " + tokens(text.c_str()) + "\n  understood as " + known.text +
               "with " + known.elements + "\n  " + compiled(text.c_str(), false) + "\n  in order " +
               compiled(text.c_str(), true, "WHERE ", true) + "\n";
    }
    // What every answer says would hide the rest.
    const std::string& restriction = unibrowser_search_factory_query();
    // With the restriction replaced by a short name, a change of its wording leaves the stored
    // file as it is.
    expect_stored("tests/browser/search/language.txt", replaced(all, restriction, " (own files) "));

    // As long as it may be.
    EXPECT_EQ(tokens((std::string(300, 'k') + ":v").c_str()), std::string(255, 'k') + "=v");
    // A key is cut after 255 characters and a value after 2047. The rest is dropped and doesn't
    // turn into another token, and the colon behind an overlong key still separates it from its
    // value.
    EXPECT_EQ(tokens(std::string(3000, 'w').c_str()), std::string(2047, 'w'));
    std::string deep;
    for (int i = 0; i < 105; ++i)
        deep += "a (";
    // Of 105 nested groups 100 remain, and what lies deeper is read into the innermost of them.
    // The surplus closing brackets must do no harm either: c has to end up in the top list, behind
    // the last group.
    const std::string read = tokens((deep + "b" + std::string(105, ')') + " c").c_str());
    EXPECT_EQ(std::count(read.begin(), read.end(), '('), 100);
    EXPECT_TRUE(read.ends_with(") c")) << read;
}

TEST_F(SearchLanguage, NamesFoldersForSQL) {
    FileIndex index;
    const char* const folders[] = {"~/Examples", "~/my_examples", R"(~/100% "a\b")", "~/it's"};
    for (const char* const each : folders)
        index.add("patcher", each, {{"_path", std::string(each) + "/Sound"}});
    // A decoy: were the underscore of "~/my_examples" left unescaped, LIKE would take it for any
    // one character and find this row as well.
    index.add("patcher", "no", {{"_path", "~/myxexamples/Sound"}});
    for (const std::string each : folders)
        EXPECT_EQ(index.rows("SELECT _filename FROM _things WHERE _path LIKE " + like_folder(each)),
                  each);
    // The name comes back with its own double quotes and is put into the statement as it is. The
    // two percent signs match the same as one would.
    EXPECT_EQ(like_folder("~/Examples"), "\"~/Examples%%\"");
}

TEST_F(SearchLanguage, LeavesOutTheProgramsFilesUnlessTheTextSaysWhere) {
    const std::string restriction = "AND" + unibrowser_search_factory_query();
    // Searching backwards from position 0 can only match at the very start, so this checks how the
    // restriction begins and leaves its remainder open.
    EXPECT_EQ(unibrowser_search_factory_query().rfind(
                  " (_path NOT LIKE 'Vx9:/%%' AND _path NOT LIKE './%%'", 0),
              0u);
    // Naming a path, a package, lastadded or "factory:true" lifts the restriction. Between factory
    // and path the later term decides: "path:x factory:false" is restricted, "factory:false
    // path:x" is not.
    const struct {
        const char* text;
        bool restricted;
    } cases[] = {
        {"foo", true},
        {"a OR b", true},
        {"factory:true foo", false},
        {"path:x factory:false", true},
        {"factory:false path:x", false},
        {"package:A", false},
        {"lastadded:1 x", false},
    };
    for (const auto& each : cases)
        EXPECT_EQ(compiled(each.text, false).find(restriction) != std::string::npos,
                  each.restricted)
            << each.text;
}

TEST_F(SearchLanguage, SearchesInCollections) {
    // The file list has a comma and a quote inside names and a number among them; these must
    // become single quoted items, the 7 as '7'. The collections self and other name each other:
    // from self come x, nothing for its own name, then other, which adds y and stops at self
    // again, so the result is x AND (y).
    keep(R"({"collections": [
        {"name": "drums", "type": "filelist", "contents": ["big kick.wav", "a, b.wav", "it's.wav", 7]},
        {"name": "new", "type": "query", "contents": ["kind:audio", "OR", "lastadded:3"]},
        {"name": "self", "type": "query", "contents": ["x collection:self", "collection:other"]},
        {"name": "other", "type": "query", "contents": ["collection:self y"]},
        {"name": "empty", "type": "filelist", "contents": []}]})");
    const std::string x = "((_filename LIKE 'x%' ) OR (_name LIKE 'x%' )) ";
    const std::string y = "((_filename LIKE 'y%' ) OR (_name LIKE 'y%' )) ";
    const std::string list = " (_filename IN ('big kick.wav','a, b.wav','it''s.wav','7')) ";
    // An unknown owner behind the @, a name that looks like a path and an empty list all give no
    // condition, and a term beside them still counts. When a collection with lastadded is negated,
    // NOT goes before its brackets while ORDER BY and LIMIT stay outside them.
    const struct {
        const char* text;
        std::string sql;
    } cases[] = {
        {"collection:drums", list},
        {"collection:\"drums@user\" x", list + "AND" + x},
        {"collection:drums@velloc x", x},
        {"collection:drums@nobody", "(none)"},
        {"collection:../drums", "(none)"},
        {"collection:empty", "(none)"},
        {"NOT collection:new",
         "NOT ( ((_kind IS 'audiofile') ) AND (_added > (SELECT _value from _environment WHERE "
         "_key IS 'builddate')) )  ORDER BY _added DESC  LIMIT 3 "},
        // Names that lead back end there.
        {"collection:self", " (" + x + "AND (" + y + ") ) "},
    };
    for (const auto& each : cases)
        EXPECT_EQ(compiled(each.text), each.sql) << each.text;
}

// Whatever somebody types, it is one condition, and it changes nothing.
TEST_F(SearchLanguage, MakesStatementsOfAnyText) {
    FileIndex index;
    index.add("patcher", "a");
    // This row is deleted and the head below asks for an empty status, so it may not turn up in an
    // answer. If it does, a typed quote or an OR has broken out of its condition.
    index.add("folder", "a", {{"_status", "deleted"}});
    // The texts differ from run to run. The seed and the text are part of the trace, so a failure
    // can be repeated with the same numbers.
    const unsigned seed = std::random_device()();
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    const char* const pieces[] = {
        "(",
        ")",
        " ",
        "'",
        "\"",
        "\\",
        "%",
        "_",
        ":",
        "a",
        "bc",
        "def",
        "AND ",
        "OR ",
        "NOT ",
        "kind:",
        "tag:",
        "name:",
        "text:",
        "path:",
        "package:",
        "before:2020-1-2 ",
        "lastadded:2 ",
        "recent:true ",
        "factory:true ",
        "; DROP TABLE _things; --",
        "é",
        "collection:x ",
        "--",
        "/*",
        "kind:audio ",
        "kind:(",
        "other ",
        "code ",
        "((a ",
        "NOT (b c ",
        "\n",
    };
    const std::string head = "SELECT * FROM _things WHERE _status IS '' AND ";
    // A text has 0 to 59 pieces. Odd rounds compile the rewritten tokens, even ones the tokens as
    // read.
    for (int i = 0; i < 400; ++i) {
        std::string text;
        for (size_t count = random() % 60; count; --count)
            text += pieces[random() % std::size(pieces)];
        SCOPED_TRACE(text);
        const std::string sql = compiled(text.c_str(), false, head.c_str(), i % 2);
        if (sql == "(none)")
            continue;
        ASSERT_TRUE(index.accepts(sql)) << sql;
        ASSERT_EQ(index.rows(sql).find("folder"), std::string::npos) << sql;
    }
    // 5000 groups are opened and none is closed, far beyond the 100 levels that are kept.
    // Something must still come of it that the index accepts; "(none)" would not do here.
    std::string deep;
    for (int i = 0; i < 5000; ++i)
        deep += i % 2 ? "a OR (b " : "NOT kind:(c ";
    for (const bool inorder : {false, true})
        EXPECT_TRUE(index.accepts(compiled(deep.c_str(), false, head.c_str(), inorder)));
    // Both rows are still there, so none of the typed pieces, "DROP TABLE" among them, ran as a
    // statement of its own.
    EXPECT_EQ(index.rows("SELECT count(*) FROM _things"), "2");
}

// --- Names and typed texts on their way into SQL

static std::string joined(const std::vector<std::string>& pieces) {
    // The brackets make empty pieces and spaces at the ends visible in a comparison.
    std::string all;
    for (const std::string& each : pieces)
        all += "[" + each + "]";
    return all;
}

// The columns differ in what surrounds the text. In single quotes a single quote is doubled, in
// double quotes a double one. A folder's backslash is doubled only when an ESCAPE clause follows,
// as in the row with a backslash and an underscore. unquote() takes one quote from each end even
// if the two differ, and a lone quote becomes empty.
TEST(SqlText, IsEscaped) {
    const struct {
        const char *text, *forlike, *escape, *folder, *single, *twofold, *unquoted;
    } cases[] = {
        {"plain", "plain", " ", R"("plain%%")", "plain", "plain", "plain"},
        {"a_b", R"(a\_b)", R"( ESCAPE '\' )", R"("a\_b%%" ESCAPE '\')", "a_b", "a_b", "a_b"},
        {"5%", R"(5\%)", R"( ESCAPE '\' )", R"("5\%%%" ESCAPE '\')", "5%", "5%", "5%"},
        {R"(c:\d)", R"(c:\\d)", " ", R"("c:\d%%")", R"(c:\d)", R"(c:\d)", R"(c:\d)"},
        {R"(\_)", R"(\\\_)", R"( ESCAPE '\' )", R"("\\\_%%" ESCAPE '\')", R"(\_)", R"(\_)",
         R"(\_)"},
        {"it's", "it''s", " ", R"("it's%%")", "it''s", "it's", "it's"},
        {R"("so")", R"("so")", " ", R"("""so""%%")", R"("so")", R"(""so"")", "so"},
        {"'so\"", "''so\"", " ", R"("'so""%%")", "''so\"", "'so\"\"", "so"},
        {"\"", "\"", " ", R"("""%%")", "\"", "\"\"", ""},
        {"", "", " ", R"("%%")", "", "", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        EXPECT_EQ(escape_forlike(c.text), c.forlike);
        EXPECT_STREQ(like_escape(c.text), c.escape);
        EXPECT_EQ(like_folder(c.text), c.folder);
        EXPECT_EQ(escape_singlequotes(c.text), c.single);
        EXPECT_EQ(escape_doublequotes(c.text), c.twofold);
        EXPECT_EQ(unquote(c.text), c.unquoted);
    }
    // append_like() expects a word that is already escaped: the one with a backslash goes in
    // unchanged and brings the ESCAPE clause along. append_likes() joins one comparison per prefix
    // with OR and adds one for a word behind an underscore, so two prefixes give three
    // comparisons.
    std::string sql = "x ";
    append_like(sql, "_a", "% ", "w");
    append_like(sql, "_b", "", R"(w\_)");
    append_likes(sql, "_c", {"", "%."}, "v");
    EXPECT_EQ(sql, R"(x _a LIKE '% w%' _b LIKE 'w\_%' ESCAPE '\' )"
                   R"(_c LIKE 'v%' OR _c LIKE '%.v%' OR _c LIKE '%\_v%' ESCAPE '\')");
}

// Empty pieces are dropped, so ",a,,b c," gives two. An empty separator returns the text whole,
// and a longer one only separates where it stands complete: "a--b-c" keeps its single hyphen.
TEST(SqlText, IsTakenApart) {
    const struct {
        const char *text, *separator, *pieces;
    } cases[] = {
        {"a,b", ",", "[a][b]"}, {",a,,b c,", ",", "[a][b c]"}, {"", ",", ""},
        {"abc", "", "[abc]"},   {"a--b-c", "--", "[a][b-c]"},  {",,", ",", ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(joined(split(c.text, c.separator)), c.pieces) << c.text;
    for (const auto& [text, trimmed] :
         {std::pair(" a b ", "a b"), {"\t\n\v\f\ra\r\f\v\n\t", "a"}, {"a", "a"}, {"  ", ""}}) {
        std::string changed = text;
        trim(changed);
        EXPECT_EQ(changed, trimmed) << text;
    }
    // Only the letters A to Z change; the accented capital stays as it is.
    EXPECT_EQ(lowercase("ABz É 5"), "abz É 5");
    std::string found;
    for (const char* const start : {"big", "kick", "ick", "kicks", "", " kick", "d"})
        found += has_word("Big Kick-Drum", start) ? "1" : "0";
    // One digit per word, in the order of the loop. Case is ignored and the empty word is found,
    // but "kicks" is longer than the word there, "ick" starts inside one, and "d" fails because a
    // hyphen doesn't begin a new word here.
    EXPECT_EQ(found, "1100100");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
