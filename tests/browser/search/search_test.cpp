/*
 * Fills a FileIndex with made-up rows and checks what the search functions find there: files,
 * completions, collections, snippets and the object of the day. Each function writes its findings
 * into one dictionary, which the fixture creates for each test and frees afterwards. The helpers
 * search and complete clear it, run the call and turn the rows into a text that can be compared.
 * Tests that call a function directly clear it themselves where old entries would matter. Some
 * also put the SQL that the index was asked back to it, to see that it is accepted.
 */
#include "browser/search.h"
#include "browser/search/filedatabase.h"
#include "browser/search/searchtokens.h"
#include "browser/snippets.h"
#include "files/userfolders/productfolder.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "tests/browser/support/fileindex.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/fromjson.h"
#include "tests/ui/support/fixedday.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/linklist.h"

class Search : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        unibrowser_search_initclass();
        collection_initclass();
        result = dictionary_new();
    }
    void TearDown() override {
        object_free(result);
        FolderTest::TearDown();
    }

    // The column of all rows: "a, b". Tags are symbols instead of rows.
    std::string found(const char* column = "_filename") const {
        long count = 0;
        atom* rows = nullptr;
        // A call that failed to write rows leaves no such entry, which is different from a row
        // whose column is missing: that one shows as NULL.
        if (dictionary_getatoms(result, "sqlresult"_sym, &count, &rows))
            return "(none)";
        std::string all;
        for (long i = 0; i < count; ++i) {
            const char* value = nullptr;
            if (atomisdictionary(rows + i))
                dictionary_getstring((_dictionary*)atom_getobj(rows + i), gensym(column), &value);
            else
                value = atom_getsym(rows + i)->name;
            all += std::string(i ? ", " : "") + (value ? value : "NULL");
        }
        return all;
    }
    std::string search(const char* text) {
        dictionary_clear(result);
        return unibrowser_search_dosearch(text, result) ? "(failed)" : found();
    }
    // Only a negative answer counts as failure here, while search takes anything but 0 for one.
    // Completing collections, for example, answers 1 and still has results.
    std::string complete(long mode, const char* text) {
        dictionary_clear(result);
        return unibrowser_search_autocomplete_dosearch(mode, text, result) < 0 ? "(failed)"
                                                                               : found();
    }

    _dictionary* result;
};

TEST_F(Search, FindsNothingWithoutAnIndex) {
    EXPECT_EQ(unibrowser_search_dosearch("foo", result), -1);
    EXPECT_EQ(unibrowser_search_ootd(result), -1);
    EXPECT_EQ(unibrowser_search_autocomplete_dosearch(0, "foo", result), -1);
    EXPECT_EQ(unibrowser_search_snippets_dosearch(7, "", result, 0), -1);
    EXPECT_EQ(unibrowser_search_getsnippetdictionary("foo.zubsnip"), nullptr);
    // A failed call must not leave half an answer behind.
    EXPECT_EQ(dictionary_getentrycount(result), 0);
}

TEST_F(Search, FindsWhatIsIndexed) {
    FileIndex index;
    // Each row differs in what keeps it out of a plain search for drum: the second is deleted, the
    // third belongs to a project that isn't open, the patcher lies under Vx9:/ and needs
    // factory:true, and the last two are of kinds that have to be asked for. That leaves drum.wav.
    index.add("audiofile", "drum.wav", {{"_path", "~/a"}, {"_tags", "loud"}, {"_package", "It's"}});
    index.add("audiofile", "gone drum.wav", {{"_status", "deleted"}});
    index.add("audiofile", "drum b.wav", {{"_status", "project:it's mine"}, {"_path", "~/a"}});
    index.add("patcher", "drums.zubpat", {{"_path", "Vx9:/patchers"}});
    index.add("reffile", "drum.xml", {{"_path", "~/a"}});
    index.add("folder", "drums", {{"_path", "~/a"}});
    const struct {
        const char *text, *files;
    } cases[] = {
        {"", "(failed)"},
        {"NOT", "(failed)"},
        {"drum", "drum.wav"},
        {"drum OR gone", "drum.wav"},
        {"drum factory:true", "drum.wav, drums.zubpat"},
        {"drum kind:reffile", "drum.xml"},
        {"package:It's", "drum.wav"},
        {"drum lastadded:1", "(failed)"},
        {"nothing", "(failed)"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(search(each.text), each.files) << each.text;

    // Those of open projects count, too.
    class_register("nobox"_sym, [] {
        // A class with nothing but a name: one symbol right behind the object header, which is
        // where the attribute's offset points.
        zubclass* const c = class_new("searchproject", nullptr, nullptr,
                                      sizeof(object) + sizeof(symbol*), nullptr, 0);
        class_addattr(c,
                      attr_offset_new("name", "symbol"_sym, 0, nullptr, nullptr, sizeof(object)));
        return c;
    }());
    void* const project = object_alloc(class_findbyname("nobox"_sym, "searchproject"_sym));
    // Has to equal what follows "project:" in the status of drum b.wav. The quote also has to get
    // through the SQL.
    object_attr_setsym(project, "name"_sym, gensym("it's mine"));
    symbol* const projects = "##currently_open_projects##"_sym;
    // The search finds open projects through this symbol, which the whole process shares, so the
    // old list is kept and put back.
    void* const before = std::exchange(projects->thing, linklist_new());
    linklist_append((_linklist*)projects->thing, project);
    EXPECT_EQ(search("kind:audio kind:video drum"), "drum.wav, drum b.wav");
    EXPECT_EQ(complete(COMPLETE_FILES, "kind:audio, drum"), "drum.wav, drum b.wav");
    // The exchange is evaluated before object_free runs, so the symbol doesn't point at a freed
    // list at any time.
    object_free(std::exchange(projects->thing, before));

    const char* understood = nullptr;
    void* elements = nullptr;
    // The same words as above, but with the project gone drum b.wav is out again. The checks below
    // read what this search left in the dictionary.
    EXPECT_EQ(search("kind:audio kind:video drum"), "drum.wav");
    // The icon is there but empty. Had it been missing, the text would be loudNULL.
    EXPECT_EQ(found("_tags") + found("_icon"), "loud");
    dictionary_getstring(result, "optimized"_sym, &understood);
    // Two kinds in a row can't both be true of one file, so they are joined with OR instead of
    // narrowing each other down.
    EXPECT_STREQ(understood, "kind:(video OR audio) drum");
    ASSERT_EQ(dictionary_getdictionary(result, "elements"_sym, &elements), 0);
    EXPECT_TRUE(dictionary_hasentry((_dictionary*)elements, "kind"_sym));
}

TEST_F(Search, CompletesTheLastWord) {
    FileIndex index;
    const auto add = [&](const char* name, const char* tags, const char* kind = "audiofile") {
        index.add(kind, name, {{"_tags", tags}, {"_path", "~/a"}});
    };
    add("sy drum.wav", "Synth, synthesis, pads");
    add("a sy_b.wav", "my tag, Synth");
    add("easy.mov", "o'clock", "moviefile");
    // Terms before the last comma narrow the search and the word after it is completed, from the
    // start of a word and in any case: sy finds "a sy_b.wav" but not easy.mov. In Sy_ the
    // underscore is an ordinary character. As the LIKE wildcard it would also match the blank in
    // "sy drum.wav". A tag may match in a later word, as "my tag" does for tag. Mode 3 is none
    // that the function knows.
    const struct {
        long mode;
        const char *text, *found;
    } cases[] = {
        {COMPLETE_FILES, "sy", "sy drum.wav, a sy_b.wav"},
        {COMPLETE_FILES, "easy", "easy.mov"},
        {COMPLETE_FILES, "kind:video, sy", "(failed)"},
        {COMPLETE_FILES, "kind:audio, Sy_", "a sy_b.wav"},
        {COMPLETE_FILES, "tag:my tag, sy", "a sy_b.wav"},
        {COMPLETE_FILES, "tag:o'clock, ea", "easy.mov"},
        {COMPLETE_FILES, "lastadded:1, sy", "(failed)"},
        {COMPLETE_FILES, ",,", "(failed)"},
        {COMPLETE_FILES, "\"'", "(failed)"},
        {COMPLETE_TAGS, "kind:audio, tag", "my tag"},
        {3, "sy", "(failed)"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(complete(each.mode, each.text), each.found) << each.text;
    const std::string tags = complete(COMPLETE_TAGS, "syn"); // in any order
    EXPECT_NE(tags.find("Synth"), tags.npos) << tags;
    EXPECT_NE(tags.find(" synthesis"), tags.npos);
    // The same file carries this tag, but the tags are matched one by one.
    EXPECT_EQ(tags.find("pads"), tags.npos);
    for (const std::string& sql : index.asked)
        EXPECT_TRUE(index.accepts(sql)) << sql;
}

TEST_F(Search, CompletesAndListsCollections) {
    ASSERT_TRUE(product_subfolder("collections"));
    _dictionary* const d = parse_record(R"({"collections": [
        {"name": "Big Drums", "type": "filelist", "contents": ["a"]},
        {"name": "drumsticks", "type": "filelist", "contents": ["a"]},
        {"name": "eardrum", "type": "filelist", "contents": ["a"]}]})");
    EXPECT_EQ(collection_updatefromdictionary(d), 0);
    // The collections have to outlive the dictionary they came from.
    object_free(d);
    void* all = nullptr;
    long count = 0;
    atom* names = nullptr;
    // Called directly because the entry is a dictionary this time, which found can't read. The
    // quote and the @us don't get in the way: "Big Drums" matches in its second word and
    // drumsticks in its first, but eardrum has drum only in its middle. The answer is 1, not the
    // number of names.
    EXPECT_EQ(unibrowser_search_autocomplete_dosearch(COMPLETE_COLLECTIONS, "x, \"Drum@us", result),
              1);
    ASSERT_EQ(dictionary_getdictionary(result, "sqlresult"_sym, &all), 0);
    ASSERT_EQ(dictionary_getatoms((_dictionary*)all, "collections"_sym, &count, &names), 0);
    EXPECT_EQ(count, 2);
    EXPECT_FALSE(dictionary_hasentry((_dictionary*)all, "velloc"_sym));

    // Answers -1 here, where there is no FileIndex, but lists all three collections nevertheless.
    EXPECT_EQ(unibrowser_search_collection_getall(result), -1);
    dictionary_getatoms(result, "collections"_sym, &count, &names);
    EXPECT_EQ(count, 3);
    EXPECT_TRUE(dictionary_hasentry(result, "factory"_sym));
    EXPECT_TRUE(dictionary_hasentry(result, "packages"_sym));
}

TEST_F(Search, FindsSnippets) {
    write("delay.zubsnip", R"({"patcher": {"snippetinfo": {"name": "Delay Line", "tags": "x"}}})");
    write("none.zubsnip", R"({"patcher": {}})");
    FileIndex index;
    // The rows need the real folder in the form the index uses, because the snippets are then read
    // from the files in it.
    const std::string path = [&] {
        char pathname[PATH_NAME_SIZE], conformed[PATH_NAME_SIZE];
        path_topathname(id(), "", pathname);
        zubdb_pathname_conform(pathname, conformed);
        return std::string(conformed);
    }();
    index.add("snippetfile", "delay.zubsnip",
              {{"_path", path},
               {"_name", "Delay Line"},
               {"_refs", ":tapin~:"},
               {"_meta", R"({"type" : "fexoaudio"})"}});
    index.add("snippetfile", "none.zubsnip", {{"_path", path}, {"_name", "it's Example"}});
    // An id goes before the text, so 7 fails although Delay would match. With id 0 the beginning
    // of a word in the name or the references is enough, and of "no delay" one word suffices, but
    // elay is no beginning. An exact search wants the whole name or reference, so Delay alone
    // fails. The last two match none.zubsnip, whose file has no snippetinfo, and so give nothing.
    const struct {
        long id;
        const char* text;
        long exact, result;
    } cases[] = {
        {1, nullptr, 0, 0},  {7, "Delay", 0, -1},   {0, "", 0, -1},     {0, "Line", 0, 0},
        {0, "tapin", 0, 0},  {0, "no delay", 0, 0}, {0, "elay", 0, -1}, {0, "Delay Line", 1, 0},
        {0, "tapin~", 1, 0}, {0, "Delay", 1, -1},   {0, "it's", 0, -1}, {0, "it's Example", 1, -1},
    };
    for (const auto& each : cases) {
        dictionary_clear(result);
        EXPECT_EQ(unibrowser_search_snippets_dosearch(each.id, each.text, result, each.exact),
                  each.result)
            << each.id << (each.text ? each.text : "");
        // Findings are filed under the name of their file.
        EXPECT_EQ(dictionary_hasentry(result, "delay.zubsnip"_sym), !each.result);
    }
    for (const std::string& sql : index.asked)
        EXPECT_TRUE(index.accepts(sql)) << sql;

    EXPECT_EQ(unibrowser_search_snippets_dosearch(1, nullptr, result, 0), 0);
    void* info = nullptr;
    dictionary_getdictionary(result, "delay.zubsnip"_sym, &info);
    for (const char* const key : {"id", "readonly", "gensnippet"}) {
        long value = 0;
        dictionary_getlong((_dictionary*)info, gensym(key), &value);
        EXPECT_EQ(value, 1) << key;
    }
    // The next call gets a bare file name, so the folder has to be the default one for a while.
    // The dictionary it returns is the caller's to free.
    path_setdefault(id(), 0);
    _dictionary* const one = unibrowser_search_getsnippetdictionary("delay.zubsnip");
    ASSERT_TRUE(one);
    EXPECT_TRUE(dictionary_hasentry(one, "gensnippet"_sym));
    object_free(one);
    EXPECT_EQ(unibrowser_search_getsnippetdictionary("none.zubsnip"), nullptr);
    path_restoredefault(0);

    // Rests on the row named "it's Example": the object's name has to be there in full, so its
    // beginning "it" is not enough.
    EXPECT_TRUE(snippet_exists_forobjectname("it's"));
    EXPECT_FALSE(snippet_exists_forobjectname("it"));

    // The object of the day is one with an example.
    for (const char* const name : {"a", "it's", "b"}) {
        index.add("object", name, {{"_name", name}, {"_desc", "Says so"}});
        index.add("reffile", name, {{"_name", name}, {"_package", "Zub"}, {"_path", "Vx9:/docs"}});
    }
    const char* name = nullptr;
    EXPECT_EQ(unibrowser_search_ootd(result), 0);
    dictionary_getstring(result, "name"_sym, &name);
    EXPECT_STREQ(name, "it's");
}

// Wherever it stands among those without one.
TEST_F(Search, FindsTheOneObjectWithAnExample) {
    for (int wanted = 0; wanted < 8; ++wanted) {
        // A new index for each round, or the wanted object would still be there from the round
        // before.
        FileIndex index;
        index.add("snippetfile", "it.zubsnip", {{"_path", "~/"}, {"_name", "wanted Example"}});
        for (int i = 0; i < 8; ++i) {
            // In round 3, for example, the names are other0 to other2, wanted, and other4 to
            // other7. A choice that looks at just some of the eight would miss it in one of the
            // rounds.
            const std::string name = i == wanted ? "wanted" : "other" + std::to_string(i);
            index.add("object", name, {{"_name", name}, {"_desc", "About " + name}});
            index.add("reffile", name,
                      {{"_name", name}, {"_package", "Zub"}, {"_path", "Vx9:/docs"}});
        }
        dictionary_clear(result);
        EXPECT_EQ(unibrowser_search_ootd(result), 0);
        EXPECT_EQ(json(result), R"({"name":"wanted","description":"About wanted"})") << wanted;
    }
}

// All day long.
TEST_F(Search, ShowsTheSameObjectTheWholeDay) {
    // The expected name holds for one date only, so on other days nothing is checked.
    if (!runs_on_fixedday())
        return;
    FileIndex index;
    // All fifty have an example, so the day alone decides. With two digits throughout, the names
    // sort the same as text and as numbers.
    for (int i = 10; i < 60; ++i) {
        const std::string name = "object" + std::to_string(i);
        index.add("snippetfile", name + ".zubsnip",
                  {{"_path", "~/"}, {"_name", name + " Example"}});
        index.add("object", name, {{"_name", name}});
        index.add("reffile", name, {{"_name", name}, {"_package", "Zub"}, {"_path", "Vx9:/docs"}});
    }
    unibrowser_search_ootd(result);
    EXPECT_EQ(json(result), R"({"name":"object25","description":""})"); // that of 15 January 2026
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
