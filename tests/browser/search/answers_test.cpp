// All that the search answers: for typed texts, for their beginnings and for snippets, each with
// the statements that it asks the index.
#include "browser/search.h"
#include "browser/search/filedatabase.h"
#include "browser/search/searchtokens.h"
#include "browser/snippets.h"
#include "files/types/filetype.h"
#include "files/userfolders/productfolder.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "tests/browser/support/fileindex.h"
#include "tests/packages/packagestest.h"
#include "tests/support/atoms.h"
#include "tests/support/fromjson.h"
#include "tests/support/kept.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/path.h"

#include <functional>
#include <optional>
#include <tuple>

namespace {

// Fills a small index and a folder with files, then writes down for each call its answer, the
// statements it sent to the index, the dictionary it filled and what it posted. All of it gathers
// in one text that is compared as a whole.
class SearchAnswers : public PackagesTest {
protected:
    void SetUp() override {
        PackagesTest::SetUp();
        unibrowser_search_initclass();
        collection_initclass();
        write("delay.zubsnip", R"({"patcher": {"snippetinfo": {"name": "Delay Line", "tags": "x",
            "type": "fexoaudio"}}})");
        write("none.zubsnip", R"({"patcher": {}})");
        // The index can be made only after the base has set up, hence the optional; TearDown takes
        // it away before the base clears up.
        index.emplace();
        char pathname[PATH_NAME_SIZE] = "", place[PATH_NAME_SIZE] = "";
        path_topathname(id(), "", pathname);
        // The index keeps places in a form of its own, so the folder's path goes through the same
        // conversion before it is written into rows.
        zubdb_pathname_conform(pathname, place);
        here = place;
        // The fixed date keeps the stored text the same from day to day. The columns come in by
        // value, so adding to them leaves the caller's list alone.
        const auto add = [&](const char* kind, const char* file, FileIndex::Columns others) {
            others.emplace_back("_path", here);
            others.emplace_back("_added", "2025-01-01");
            index->add(kind, file, others);
        };
        // The order counts: the two snippets are the fifth and sixth rows, and the tests ask for
        // them by the numbers 5 and 6. The names with an apostrophe try the quoting, as in a
        // statement it would end a quoted text.
        add("audiofile", "big kick.wav", {{"_tags", "drums, loud"}, {"_desc", "A big one"}});
        add("audiofile", "it's.wav", {{"_tags", "soft"}, {"_filtertext", "words in it"}});
        add("moviefile", "kick.mov", {{"_package", "Films"}, {"_modified", "2019-03-05"}});
        add("patcher", "my_kick.zubpat", {{"_name", "kick"}, {"_modified", "2021-03-05"}});
        add("snippetfile", "delay.zubsnip",
            {{"_name", "Delay Line"},
             {"_refs", ":tapin~:"},
             {"_meta", R"({"type": "fexoaudio"})"}});
        add("snippetfile", "none.zubsnip", {{"_name", "it's Example"}});
        // Its name contains kick, so a search that passed over the status would bring it up.
        add("textfile", "deleted kick.txt", {{"_status", "deleted"}});
        for (const char* const name : {"metro", "it's"}) {
            index->add("object", name, {{"_name", name}, {"_desc", "Says so"}});
            index->add("reffile", name,
                       {{"_name", name}, {"_package", "Zub"}, {"_path", "Vx9:/docs"}});
        }
    }
    void TearDown() override {
        index.reset();
        PackagesTest::TearDown();
    }

    // What a call asks and answers.
    void tell(const std::string& what, const std::function<long(_dictionary*)>& call) {
        _dictionary* const result = dictionary_new();
        // Cleared so that only the statements of this call are listed, without those of the call
        // before.
        index->asked.clear();
        const long code = call(result);
        all += what + "\n  answers " + std::to_string(code) + "\n";
        for (const std::string& sql : index->asked)
            all += "  asks " + sql + "\n";
        // Left out when empty, so a call that finds nothing shows only its number, its statements
        // and its messages.
        if (const std::string found = json(result); found != "{}")
            all += "  " + found + "\n";
        for (const std::string& line : lines_of(posted()))
            all += "  posts " + line + "\n";
        object_free(result);
    }

    // In the file browser's own window, which this system hasn't got.
    void show_snippets() {
        // Static, because the constructor below is a plain function pointer and can't capture
        // anything. It makes no object and only notes what it was called with.
        static symbol *s_address, *s_kind;
        static zubclass* const c = class_new(
            "fakebrowser",
            (method) + [](symbol* address, symbol* kind) -> void* {
                s_address = address;
                s_kind = kind;
                return nullptr;
            },
            nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
        // The real class, if there is one, is kept and put back at the end. While the other stands
        // in the table, opening a browser ends in the function above.
        zubclass* const before = class_findbyname("nobox"_sym, "unibrowser"_sym);
        _hashtab* const classes = class_namespace_fromsym("nobox"_sym);
        hashtab_chuckkey(classes, "unibrowser"_sym);
        hashtab_store(classes, "unibrowser"_sym, c);
        for (void* const there : {(void*)nullptr, (void*)c})
            for (const long id : {5L, 6L, 99L}) {
                "##zidozozev_file##"_sym->thing = there;
                // Reset for each number, or a call that opens nothing would report the arguments
                // of the one before.
                s_address = s_kind = nullptr;
                tell("show snippet " + std::to_string(id) + (there ? "" : " nowhere"),
                     [=](_dictionary* d) {
                         snippet_showbrowserforid(id);
                         if (s_address)
                             dictionary_appendsym(d, s_kind, s_address);
                         return 0L;
                     });
            }
        "##zidozozev_file##"_sym->thing = nullptr;
        hashtab_chuckkey(classes, "unibrowser"_sym);
        if (before)
            hashtab_store(classes, "unibrowser"_sym, before);
    }

    std::optional<FileIndex> index;
    std::string here, all;
};

} // namespace

TEST_F(SearchAnswers, AreThoseStored) {
    _dictionary* const kept = parse_record(R"({"collections": [
        {"name": "Big Drums", "type": "filelist", "contents": ["big kick.wav"]},
        {"name": "drumsticks", "type": "query", "contents": ["kind:audio"]}]})");
    ASSERT_TRUE(product_subfolder("collections"));
    EXPECT_EQ(collection_updatefromdictionary(kept), 0);
    object_free(kept);
    write("program/Field Notes/collections/Wet Drums.zubcoll",
          R"({"name": "Wet Drums", "type": "filelist", "contents": ["it's.wav", "kick.mov"]})");
    write("program/Field Notes/collections/films.zubcoll",
          R"({"name": "films", "type": "query", "contents": ["kind:video"]})");
    // This package has a collections folder without a collection in it, so films@Without Any asks
    // for a name that only the other package has.
    write("program/Without Any/collections/read me.txt", "none");
    // The packages are looked for now, so their files have to be written before this line.
    packages_path_build();
    write("my songs/my_kick.zubpat", "{}");
    recent_add("my_kick.zubpat", id("my songs"), filetype("JSON"), 0);
    posted();
    for (const char* const text :
         {"recent:true", "recent:false kind:audio", "collection:\"Wet Drums\"",
          "collection:\"films@Field Notes\"", "collection:\"films@Without Any\"", "kick", "", "()",
          "kind:audio kind:video kick", "NOT kick kind:audio", "kind:object",
          "collection:\"Big Drums\"", "collection:drumsticks", "lastadded:2", "before:2020-1-1",
          "after:2020-1-1 factory:true", "package:Films", "text:words", "tag:loud OR tag:soft"})
        tell(std::string("search '") + text + "'",
             [&](_dictionary* d) { return unibrowser_search_dosearch(text, d); });
    const t_pathid support = path_getsupportpath(); // with what the program brings
    path_setsupportpath(id("support"));
    write("support/interfaces/factory_content.json", R"({"collections": [
        {"name": "Drum Kits", "type": "filelist", "contents": ["kick.mov"]}]})");
    // The same name is asked for under two origins, so the stored text shows which of them knows
    // the collection.
    for (const char* const origin : {"velloc", "user"})
        tell(std::string("search a collection of ") + origin, [&](_dictionary* d) {
            return unibrowser_search_dosearch(
                (std::string("collection:\"Drum Kits@") + origin + "\"").c_str(), d);
        });
    // Each beginning is tried in all three modes. Texts with a comma have other terms before the
    // part being typed, and 100%_ has characters that match anything in a LIKE pattern of SQL.
    for (const long mode : {(long)COMPLETE_FILES, (long)COMPLETE_TAGS, (long)COMPLETE_COLLECTIONS})
        for (const char* const text :
             {"k", "ki", "kic", "lo", "drum", "big d", "kind:audio, k", "tag:soft, it's", "", ",",
              "name:big kick, k", "name:(big kick), k", "\"big kick\", k", "big kick , K",
              "name:\"big kick\", k", "100%_, k"})
            tell("complete " + std::to_string(mode) + " '" + text + "'", [&](_dictionary* d) {
                return unibrowser_search_autocomplete_dosearch(mode, text, d);
            });
    tell("complete nothing", [&](_dictionary* d) {
        return unibrowser_search_autocomplete_dosearch(COMPLETE_FILES, nullptr, d);
    });
    tell("all collections", unibrowser_search_collection_getall);
    // With a number the text is empty; with 0 the text is searched. The last value asks for an
    // exact match, so Delay is tried both ways, and 99 is a number without a row.
    for (const auto& [id, text, exact] : {std::tuple(5L, "", 0L),
                                          {6L, "", 0L},
                                          {99L, "", 0L},
                                          {0L, "Delay", 0L},
                                          {0L, "Delay", 1L},
                                          {0L, "Delay Line", 1L},
                                          {0L, "tapin", 0L},
                                          {0L, "tapin~", 1L},
                                          {0L, "", 0L}})
        tell("snippets " + std::to_string(id) + " '" + text + (exact ? "' exactly" : "'"),
             [&](_dictionary* d) {
                 return unibrowser_search_snippets_dosearch(id, text, d, exact);
             });
    path_setdefault(id(), 0);
    for (const char* const file : {"delay.zubsnip", "none.zubsnip", "gone.zubsnip"})
        tell(std::string("snippet ") + file, [&](_dictionary* d) {
            _dictionary* const found = unibrowser_search_getsnippetdictionary(file);
            if (found)
                dictionary_appenddictionary(d, "found"_sym, found);
            return (long)(found != nullptr);
        });
    // A snippet is named by number, by title or by file. One query contradicts itself, with the
    // number of one snippet and the name of the other, and the last is empty.
    for (const char* const wanted :
         {R"({"id": 5})", R"({"id": 0, "name": "Delay Line"})", R"({"name": "delay.zubsnip"})",
          R"({"name": "Delay Line"})", R"({"id": 6, "name": "Delay Line"})", R"({"id": 99})",
          R"({"name": "gone"})", "{}"})
        tell(std::string("locate ") + wanted, [&](_dictionary* d) {
            _dictionary* const query = parse_record(wanted);
            // This filling shows in the answer whether the call has written a file name at all.
            char file[FILE_NAME_SIZE] = "unchanged";
            t_pathid folder = 0;
            const long code = snippet_locate(query, file, &folder);
            dictionary_appendstring(d, "file"_sym, file);
            // Told as yes or no, so the stored text doesn't depend on the number that the folder
            // has in this run.
            dictionary_appendlong(d, "here"_sym, folder == id());
            object_free(query);
            return code;
        });
    for (const char* const file : {"delay.zubsnip", "gone.zubsnip"})
        tell(std::string("id of ") + file,
             [&](_dictionary*) { return snippet_file_to_dbid(file, id()); });
    for (const char* const name : {"metro", "it's", "it", ""})
        tell(std::string("an example of ") + name,
             [&](_dictionary*) { return snippet_exists_forobjectname(name); });
    show_snippets();
    path_setsupportpath(support);
    path_restoredefault(0);
    path_deletefolder(product_folder(), "collections");
    // The folder appears both in the index's form and in the system's. Both become dots, so the
    // text can be compared wherever the test runs.
    for (const std::string& each : {here, folder.string()})
        all = replaced(all, each, "...");
    expect_stored("tests/browser/search/answers.txt", all);
}

// Who types a letter asks anew.
TEST_F(SearchAnswers, LeaveNothingBehind) {
    _dictionary* const result = dictionary_new();
    // The brackets around nothing are included because a text without words must let go of its
    // parts as well.
    const std::function<void()> calls[] = {
        [&] { unibrowser_search_dosearch("kick kind:(audio OR video)", result); },
        [&] { unibrowser_search_dosearch("()", result); },
        [&] { unibrowser_search_autocomplete_dosearch(COMPLETE_FILES, "kind:audio, ki", result); },
        [&] { unibrowser_search_autocomplete_dosearch(COMPLETE_TAGS, "lo", result); },
        [&] { unibrowser_search_autocomplete_dosearch(COMPLETE_COLLECTIONS, "dr", result); },
        [&] { unibrowser_search_collection_getall(result); },
        [&] { unibrowser_search_snippets_dosearch(0, "Delay", result, 0); },
        [&] { unibrowser_search_ootd(result); },
        [&] { snippet_exists_forobjectname("it's"); },
    };
    // The result and the record of statements are emptied inside the measured part, so what counts
    // is what the call itself holds on to. The position of a failing call is printed.
    for (size_t i = 0; i < std::size(calls); ++i)
        EXPECT_FALSE(keeps_something([&] {
            calls[i]();
            dictionary_clear(result);
            index->asked = {};
        })) << i;
    object_free(result);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
