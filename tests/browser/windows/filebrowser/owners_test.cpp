// All that the owners of the file browser's categories answer, for all tabs and some typed texts.
#include "browser/browsermodel.h"
#include "browser/windows/filebrowser/owner.h"
#include "files/userfolders/productfolder.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "patcher/startupclasses.h"
#include "tests/browser/support/fileindex.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <functional>
#include <tuple>

namespace {

// A global, because the panel's "getnthresult" method is a plain function pointer and can't carry
// state of its own. It is set only while tell_results goes through its rows.
std::function<_dictionary*(long)> s_row; // of the panel that asks

// Writes what each category owner answers into one long text, which the first test compares with a
// stored file. tell() looks up the owner, records its attributes, base queries and tabs, then
// hands each tab's extra dictionary and the typed texts to tell_results(). That one records the
// owner's SQL, sends the same question through the model and passes each row to tell_row(). Any
// change in wording or order here changes the stored text. The second test uses only fill() and
// the model.
class Owners : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        collection_initclass();
        browsermodel_initclass();
        browsercategories_initclass();
    }
    // The entries carry the real test folder as their path, which is why the first test replaces
    // that path in its text before comparing.
    void fill(FileIndex& index) const {
        const std::string here = folder.string();
        const auto object = [&](const char* name, const char* package, const char* tags) {
            index.add("object", "", {{"_name", name}, {"_package", package}, {"_tags", tags}});
        };
        object("metro", "Zub", "Time");
        object("abc", "Zub", "Zub Math, Time");
        object("vbl.abc", "it's", "look");
        // Thirteen kinds with two names each make 26 entries. The name "it's_" has a quote, which
        // would end an SQL string, and an underscore, which is a wildcard in LIKE. tell() types
        // both names as search texts too.
        for (const char* const kind : {"audiofile", "imagefile", "vectorimagefile", "moviefile",
                                       "snippetfile", "audioplugin", "fexodsp", "fexovbl",
                                       "patcher", "patcherfile", "lilypad", "vizzable", "module"})
            for (const char* const name : {"abc", "it's_"}) {
                // Only audio files get metadata with values; the other kinds carry an empty JSON
                // object, so owners are also asked about entries without any.
                const bool sound = strcmp(kind, "audiofile") == 0;
                const char* const suffix = strcmp(kind, "imagefile") == 0         ? ".png"
                                           : strcmp(kind, "vectorimagefile") == 0 ? ".svg"
                                                                                  : ".file";
                index.add(kind, std::string(name) + suffix,
                          {{"_name", name},
                           {"_path", here},
                           {"_desc", "About it"},
                           {"_typedesc", *name == 'a' ? "VST3" : "CLAP"},
                           {"_tags", "one, two"},
                           {"_text", "## Said in it ##"},
                           {"_meta", sound ? R"({"duration": 2500.0, "channels": 2,
                                                 "samplerate": 44100.0, "format": "WAVE"})"
                                           : "{}"}});
            }
        // These two images have no "_name" and no description. The second has angle brackets in
        // its path, and an ampersand besides in its file name, characters that mean something in
        // markup.
        index.add("imagefile", "within.png", {{"_path", "./pictures"}});
        index.add("imagefile", "a<b> & c.png", {{"_path", "~/<here>"}});
        // Naming std::tuple for the first element fixes the type of the list, so that the others
        // can be plain braces.
        for (const auto& [package, file, place] :
             {std::tuple("WIBN", "ozrd.osc.zubpat", "/m/Oscillators"),
              {"WIBN", "readme.zubpat", "/m/Oscillators"},
              {"WIBN", "ozrd.abc.zubpat", "/m/Control_1"},
              {"jorp", "abc.zubpat", "/m/Filters"}})
            index.add("clipping", file,
                      {{"_package", package}, {"_path", place}, {"_text", "x ## Hums ## y"}});
    }
    void add(const std::string& line) { all += line + "\n"; }
    // Takes over the dictionary and frees it, so the caller must not touch d afterwards. Null
    // becomes the word "nothing".
    static std::string take(_dictionary* d) {
        const std::string text = d ? json(d) : "nothing";
        object_free(d);
        return text;
    }

    // A category without an owner leaves a single line and ends here, as "browser_nothing" does in
    // the first test.
    void tell(const char* category, symbol* variant) {
        void* found = nullptr;
        categoryowner_lookup(gensym(category), variant, &found);
        auto* const x = (::object*)found;
        if (!x)
            return add(std::string(category) + " has no owner");
        add(std::string("# ") + category + " in " + variant->name);
        long count = 0;
        symbol** names = nullptr;
        object_attr_getnames(x, &count, &names);
        // Sorted by name, so that the stored text doesn't depend on the order in which the
        // attributes are handed out.
        std::sort(names, names + count,
                  [](auto* a, auto* b) { return strcmp(a->name, b->name) < 0; });
        for (long i = 0; i < count; ++i) {
            long values = 0;
            atom* atoms = nullptr;
            object_attr_getvalueof(x, names[i], &values, &atoms);
            add("  " + std::string(names[i]->name) + " " + describe(values, atoms));
            sysmem_freeptr(atoms);
        }
        sysmem_freeptr(names);
        // Asks for base queries 0 to 3 and stops at the first number that leaves sql null.
        for (long i = 0; i < 4; ++i) {
            const char* sql = nullptr;
            object_method(x, "basequery"_sym, i, &sql);
            if (!sql)
                break;
            add(std::string("  base ") + sql);
        }
        // Comes before any query is sent to the model for this category; the second test keeps the
        // same order.
        browsermodel_basequery(model, gensym(category), variant);
        _dictionary* tabs = nullptr;
        object_method(x, "filtertab"_sym, &tabs);
        // Read before take() frees the dictionary. Only the count is used later, and it stays 0
        // for an owner without tabs.
        long most = 0;
        atom* each = nullptr;
        if (tabs)
            dictionary_getatoms(tabs, "tabs"_sym, &most, &each);
        add("  tabs " + take(tabs));
        if (zgetfn(x, "viewcontrol"_sym)) {
            const char *grid = "", *list = "";
            object_method(x, "viewcontrol"_sym, &grid, &list);
            add(std::string("  views ") + grid + ", " + list);
        }
        // Goes one number past the last tab on purpose of coverage: with three tabs it asks for 0,
        // 1, 2 and 3, and without tabs for 0 alone.
        for (long tab = 0; tab <= most; ++tab)
            for (const long subtab : {0, 1, 2}) {
                _dictionary* extra = nullptr;
                object_method(x, "ouc_dictionary"_sym, tab, subtab, &extra);
                // All owners are asked for all three subtabs, but only those of browser_objects
                // are recorded beyond subtab 0. The dictionary has to be freed on this way out
                // too.
                if (subtab && strcmp(category, "browser_objects") != 0) {
                    object_free(extra);
                    continue;
                }
                add("  tab " + std::to_string(tab) + " " + std::to_string(subtab) + " " +
                    (extra ? json(extra) : "nothing"));
                // The empty text is tried in each tab, the others only in tabs 0 and 1. With three
                // tabs and one subtab that makes 4 + 4 + 1 + 1 = 10 searches.
                for (const char* const text : {"", "a", "abc", "it's_"})
                    if (!*text || tab < 2)
                        tell_results(x, category, variant, text, extra);
                object_free(extra);
            }
        object_method(x, "close"_sym);
    }
    void tell_results(::object* x, const char* category, symbol* variant, const char* text,
                      _dictionary* extra) {
        // Stays null when the owner gives no SQL, which is recorded as "by itself".
        const char* sql = nullptr;
        object_method(x, "query"_sym, gensym(text), extra, &sql);
        add(std::string("    '") + text + "' " + (sql ? sql : "by itself"));
        _dictionary* results = nullptr;
        // The results are cloned, since they are read long after the notification has returned.
        // The clone is freed at the end of this method.
        Listener listener([&](symbol* message, void*, void* data) {
            if (message == "results"_sym)
                results = dictionary_clone((_dictionary*)data);
        });
        listener.attach(model);
        _dictionary* const query = dictionary_new();
        dictionary_appendsym(query, "text"_sym, gensym(text));
        dictionary_appendsym(query, "category"_sym, gensym(category));
        dictionary_appendsym(query, "classnamespace"_sym, variant);
        // A clone goes in because query is freed below, while the caller uses extra again for the
        // next text and frees it itself.
        dictionary_appenddictionary(query, "extra"_sym, dictionary_clone(extra));
        browsermodel_query(model, query);
        object_free(query);
        // Lets time pass and works the queue while the listener is still attached, so that results
        // which arrive after the call are caught.
        pass_time(20);
        for (int i = 0; i < 4; ++i)
            sched_dequeue();
        listener.detach(model);
        // Gives null for a row out of range and when no results came, as count then stays 0. The
        // loop below relies on this to end: with two rows, it stops at s_row(2).
        s_row = [&](long row) -> _dictionary* {
            long count = 0;
            atom* atoms = nullptr;
            if (results)
                dictionary_getatoms(results, "results"_sym, &count, &atoms);
            return row >= 0 && row < count ? (_dictionary*)atom_getobj(atoms + row) : nullptr;
        };
        for (long i = 0; _dictionary* const row = s_row(i); ++i)
            tell_row(x, i, row);
        // The function refers to locals of this method, so it must be gone before they are, and
        // before the rows are freed with results.
        s_row = nullptr;
        object_free(results);
    }
    void tell_row(::object* x, long index, _dictionary* row) {
        add("      " + json(row));
        const char *details = "", *info = nullptr;
        // 7 marks an answer that was never given: if makedetails leaves it alone, the line says
        // so. 0 adds nothing and any other value counts as new.
        char isnew = 7;
        object_method(x, "makedetails"_sym, row, &details, &isnew);
        std::string line = "        " + std::string(details ? details : "no details") +
                           (isnew ? isnew == 7 ? " (says nothing)" : " (new)" : "");
        // This method and the two below are optional, so each is called only if the owner has it.
        if (zgetfn(x, "getresultinfo"_sym)) {
            object_method(x, "getresultinfo"_sym, index, row, &info);
            line += std::string(", info ") + (info ? info : "none");
        }
        if (zgetfn(x, "getname"_sym)) {
            symbol* name = ps_;
            // Gets the panel and a row number instead of the row itself. An owner that wants the
            // row can ask the panel through "getnthresult", which leads to s_row.
            object_method(x, "getname"_sym, panel, index, "usual"_sym, &name);
            line += std::string(", dragged as ") + (name ? name->name : "nothing");
        }
        if (zgetfn(x, "getcontextmenu"_sym)) {
            long count = 0;
            symbol** items = nullptr;
            object_method(x, "getcontextmenu"_sym, panel, index, &count, &items);
            for (long i = 0; i < count; ++i)
                line += std::string(", offers ") + items[i]->name;
            sysmem_freeptr(items);
        }
        add(line);
    }

    static ::object* new_panel() {
        // The class is made once, at the first call, and shared by later panels.
        static zubclass* const c = [] {
            zubclass* const made =
                class_new("askingpanel", nullptr, nullptr, sizeof(::object), nullptr, 0);
            // The plus sign turns the lambda into a function pointer, which the cast to method
            // needs.
            class_addmethod(
                made, (method) + [](::object*, long row) { return (::object*)s_row(row); },
                "getnthresult", ATYPE_CANT, 0);
            return made;
        }();
        return (::object*)object_alloc(c);
    }

    // Grows line by line through add() and is compared as a whole at the end of the first test.
    std::string all;
    // Each test makes and frees its own.
    browsermodel* model = nullptr;
    ::object* panel = nullptr;
};

} // namespace

TEST_F(Owners, AnswerAsStored) {
    FileIndex index;
    fill(index);
    // The file names match entries from fill(): "abc.file" belongs to several kinds, "abc.png" to
    // the image alone. The collections are written to disk and their objects freed before the
    // model is made.
    for (const auto& [name, file] : {std::pair("Days", "abc.file"), {"Nights", "abc.png"}}) {
        atom word;
        atom_setobj(&word, string_new(file));
        collection* const made = collection_new(gensym(name), COLLECTION_FILELIST, 1, &word);
        collection_write(made, product_subfolder("collections"));
        object_free(made);
    }
    atom search; // what it finds has a path
    atom_setsym(&search, "kind:image abc"_sym);
    collection* const found = collection_new("Search"_sym, COLLECTION_QUERY, 1, &search);
    collection_write(found, product_subfolder("collections"));
    object_free(found);
    model = browsermodel_new();
    panel = new_panel();
    // One operator has a dictionary with a digest, one a bare number in its place, and one group
    // is empty.
    _dictionary* const operators =
        parse(R"({"Math": {"abc": {"digest": "Adds"}, "it's_": 1}, "Empty": {}})");
    "dsp.fexo"_sym->thing = operators;
    for (const char* const category :
         {"browser_objects", "browser_audio", "browser_images", "browser_video", "browser_snippet",
          "browser_plugin", "browsecollections", "browsefexodsp", "browsefexovbl",
          "browsefexoop_dsp", "browsefexoop_vbl", "browsewibn", "browsejorp", "browser_nothing"})
        tell(category, "box"_sym);
    "dsp.fexo"_sym->thing = nullptr;
    // Freed only after the symbol has stopped pointing to it.
    object_free(operators);
    // The same category again for variants other than "box", by now without the operators.
    for (symbol* const variant : {"dsp.fexo"_sym, "vbl.fexo"_sym, "krev"_sym})
        tell("browser_snippet", variant);
    object_free(panel);
    object_free(model);
    // Removes the collections written above, so that they don't turn up in other tests.
    path_deletefolder(product_folder(), "collections");
    all = replaced(all, folder.string(), "...");
    expect_stored("tests/browser/windows/filebrowser/owners.txt", all);
}

// As one types in a panel.
TEST_F(Owners, LeaveNothingBehind) {
    FileIndex index;
    fill(index);
    model = browsermodel_new();
    _dictionary* const operators = parse(R"({"Math": {"abc": {"digest": "Adds"}}, "Empty": {}})");
    "dsp.fexo"_sym->thing = operators;
    for (const char* const category :
         {"browser_objects", "browser_audio", "browser_images", "browser_video", "browser_snippet",
          "browser_plugin", "browsecollections", "browsefexodsp", "browsefexoop_dsp", "browsewibn",
          "browsejorp"}) {
        // The lookup and the base query stay outside the measured function, so what they set up
        // once isn't counted as left behind.
        void* x = nullptr;
        categoryowner_lookup(gensym(category), "box"_sym, &x);
        browsermodel_basequery(model, gensym(category), "box"_sym);
        EXPECT_FALSE(keeps_something(
            [&] {
                // Both dictionaries belong to the caller and are freed at the end of each run;
                // otherwise the test itself would leave them behind.
                _dictionary *tabs = nullptr, *extra = nullptr;
                object_method(x, "filtertab"_sym, &tabs);
                object_method(x, "ouc_dictionary"_sym, 1L, 1L, &extra);
                for (const char* const text : {"a", "abc"})
                    browsermodel_createresults(model, gensym(category), "box"_sym, gensym(text),
                                               extra);
                object_free(tabs);
                object_free(extra);
                // Emptied in each run, so that what the index notes down isn't mistaken for
                // something the owner or the model keeps.
                index.asked = {};
            },
            20))
            << category;
    }
    "dsp.fexo"_sym->thing = nullptr;
    object_free(operators);
    object_free(model);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
