// What each category of the file browser lists, and for which tabs.
#include "browser/browsermodel.h"
#include "browser/windows/filebrowser/categoryowner.h"
#include "browser/windows/filebrowser/clipview.h"
#include "browser/windows/filebrowser/owner.h"
#include "browser/windows/filebrowser/owners.h"
#include "files/userfolders/productfolder.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "patcher/startupclasses.h"
#include "tests/browser/support/fileindex.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/jgraphics.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <filesystem>
#include <functional>
#include <map>
#include <memory>

namespace {

// The tests put rows into a file index, ask a category's owner for its tabs and send queries
// through the browser's model. Answers come later, as a message to the listener, which keeps a
// copy in results; find() waits for it and writes the rows as text, and result() hands out single
// rows for details and menus. Owners outlive a test, so most tests take a new variant to get one
// without a past. Further down, a player, an engine and a grid made here stand in for the video
// library and note what they are told.
class Categories : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        static bool registered;
        // The fixture is built anew for each test but classes stay registered in the process. The
        // exchange gives false only the first time.
        if (!std::exchange(registered, true)) {
            collection_initclass();
            browsermodel_initclass();
            browsercategories_initclass();
        }
        // The index is there before the model and goes after it, in TearDown().
        index = std::make_unique<FileIndex>();
        model = browsermodel_new();
        listener.attach(model);
    }
    void TearDown() override {
        if (results)
            object_free(results);
        object_free(model);
        index = nullptr;
        ViewTest::TearDown();
    }

    // A kind of patcher that no test has used: its owner is new.
    static symbol* new_variant() { return symbol_unique(); }
    // The lookup fills in the owner. The model is then asked for the base query of the same
    // category and variant, before a caller reads tabs or rows.
    object* owner(const char* category, symbol* variant) {
        void* found = nullptr;
        categoryowner_lookup(gensym(category), variant, &found);
        object_method(model, "basequery"_sym, gensym(category), variant);
        return (object*)found;
    }
    // Written as "All, Audio Kit:All/Delay": commas between tabs, a colon before the first
    // subcategory and slashes between the others.
    static std::string tabs(object* owner) {
        _dictionary* d = nullptr;
        object_method(owner, "filtertab"_sym, &d);
        long count = 0;
        atom* atoms = nullptr;
        dictionary_getatoms(d, "tabs"_sym, &count, &atoms);
        std::string all;
        for (long i = 0; i < count; ++i) {
            all += (i ? ", " : "") +
                   std::string(get_text((_dictionary*)atom_getobj(atoms + i), "label"_sym));
            long parts = 0;
            atom* names = nullptr;
            dictionary_getatoms((_dictionary*)atom_getobj(atoms + i), "subcategories"_sym, &parts,
                                &names);
            for (long k = 0; k < parts; ++k)
                all += (k ? "/" : ":") + std::string(atom_getsym(names + k)->name);
        }
        // The labels and atoms read above lie inside this dictionary, so it's freed only when the
        // text is complete.
        object_free(d);
        return all;
    }
    // "name kind, ..." as the panel would list them.
    std::string find(const char* category, symbol* variant, const char* text = "", long tab = 0,
                     long subtab = 0) {
        object* const x = owner(category, variant);
        // The owner makes the extra part, which holds what the tab and subtab ask for. It goes
        // into the query and isn't freed by itself here, unlike where a test asks for it alone.
        _dictionary *const query = dictionary_new(), *extra = nullptr;
        object_method(x, "ouc_dictionary"_sym, tab, subtab, &extra);
        dictionary_appendsym(query, "text"_sym, gensym(text));
        dictionary_appendsym(query, "category"_sym, gensym(category));
        dictionary_appendsym(query, "classnamespace"_sym, variant);
        dictionary_appenddictionary(query, "extra"_sym, extra);
        object_method(model, "query"_sym, query);
        object_free(query);
        // The query returns before its results are there. Time and some turns of the queue let the
        // search run and the listener hear of it.
        pass_time(20);
        for (int i = 0; i < 4; ++i)
            sched_dequeue();
        std::string all;
        // result() gives null past the last row, which ends the loop.
        for (long i = 0; _dictionary* const each = result(i); ++i)
            all += (i ? ", " : "") + std::string(get_text(each, "displayname"_sym)) + " " +
                   get_text(each, "kind"_sym);
        return all;
    }
    // The row belongs to results and is gone when the model next tells of results. Before the
    // first answer there are no rows, and null comes back.
    _dictionary* result(long index) const {
        long count = 0;
        atom* atoms = nullptr;
        if (results)
            dictionary_getatoms(results, "results"_sym, &count, &atoms);
        return index < count ? (_dictionary*)atom_getobj(atoms + index) : nullptr;
    }
    static std::string details(object* owner, _dictionary* result) {
        const char* text = "";
        char isnew = 0;
        object_method(owner, "makedetails"_sym, result, &text, &isnew);
        // The text stays with the owner; returning it as a string makes a copy that later calls
        // can't change.
        return text;
    }

    std::unique_ptr<FileIndex> index;
    browsermodel* model = nullptr;
    _dictionary* results = nullptr; // that the model told of last
    Listener listener{[this](symbol* message, void*, void* data) {
        if (message != "results"_sym)
            return;
        if (results)
            object_free(results);
        // The dictionary in the message is the model's, so a copy is kept, and the one before it
        // was freed just above.
        results = dictionary_clone((_dictionary*)data);
    }};
};

} // namespace

TEST_F(Categories, HaveOneOwnerForEachKindOfPatcher) {
    // The last pointer starts out as something other than null, so the test shows that a lookup
    // that finds nothing clears it.
    void *a = nullptr, *b = nullptr, *c = nullptr, *none = model;
    categoryowner_lookup("browser_objects"_sym, "box"_sym, &a);
    categoryowner_lookup("browser_objects"_sym, "krev"_sym, &b);
    categoryowner_lookup("browser_objects"_sym, "box"_sym, &c);
    categoryowner_lookup("browser_nothing"_sym, "box"_sym, &none);
    EXPECT_NE(a, nullptr);
    EXPECT_NE(a, b);
    EXPECT_EQ(a, c);
    EXPECT_EQ(none, nullptr);
}

TEST_F(Categories, SearchNamesByTheirBeginningsAndParts) {
    // Two letters match the beginning of a name or, with FILTER_PARTS, also what follows a dot.
    // Longer texts match anywhere: "abc" becomes '%abc%', and "it's" does so even without the
    // flag. An underscore is escaped because LIKE would take it for any character, and a quote is
    // doubled to stay inside the SQL string.
    const struct {
        const char* text;
        long flags;
        const char* sql;
    } cases[] = {
        {"", 0, ""},
        {"ab", 0, "AND _name LIKE 'ab%'"},
        {"ab", FILTER_PARTS, "AND ( _name LIKE 'ab%' OR _name LIKE '%.ab%' )"},
        {"abc", FILTER_PARTS, "AND ( _name LIKE 'abc%' OR _name LIKE '%abc%' )"},
        {"_", 0, "AND _name LIKE '\\_%' ESCAPE '\\'"},
        {"it's", 0, "AND ( _name LIKE 'it''s%' OR _name LIKE '%it''s%' )"},
    };
    for (const auto& c : cases) {
        // Starting with a word shows that the condition replaces what was there, even when the
        // text is empty.
        std::string sql = "before";
        categoryowner_setfiltercondition(sql, "_name", gensym(c.text), c.flags);
        EXPECT_EQ(sql, c.sql);
    }
}

TEST_F(Categories, FindTheDescriptionInAText) {
    // The text between the marks is 600 letters long, of which 511 are kept.
    const std::string all(600, 'x'), long_text = "##" + all + "##", most = all.substr(0, 511);
    // The description stands between two pairs of ##, without the spaces around it. When the
    // second pair is missing there is none, but the key is still written as an empty text.
    for (const auto& [text, description] : {std::pair("## Great sound ##", "Great sound"),
                                            {"a ##abc##", "abc"},
                                            {"## open", ""},
                                            {long_text.c_str(), most.c_str()}}) {
        _dictionary* const d = dictionary_new();
        categoryowner_append_description(text, d);
        EXPECT_STREQ(get_text(d, "description"_sym), description);
        object_free(d);
    }
}

TEST_F(Categories, ListObjectsByPackageAndTag) {
    const auto add = [&](const char* name, const char* package, const char* tags) {
        index->add("object", "", {{"_name", name}, {"_package", package}, {"_tags", tags}});
    };
    // The package's own name at the front of the tags is dropped, and the rest become "Delay" and
    // "Filters", in the order of the alphabet. "Delay" and "delay" of the next row fall into one
    // subcategory.
    add("mover", "Audio Kit", "Audio Kit  filters, delay");
    add("vbl.mover", "Audio Kit", "Delay");
    add("remover", "it's", "delay");
    add("times", "it's", "Math");
    // This package gets no tab, but its object is still listed under All.
    add("hidden", "testpackage", "delay");
    symbol* const variant = new_variant();
    object* const x = owner("browser_objects", variant);
    EXPECT_EQ(tabs(x), "All, Audio Kit:All/Delay/Filters, it's:All/Delay/Math");
    // The count for the first package leaves out its All: Delay and Filters make 2.
    long parts = 0;
    object_method(x, "submenucount"_sym, 1L, &parts);
    EXPECT_EQ(parts, 2);
    // Tab 0 and subtab 0 are All. Tab 1, subtab 2 is Audio Kit and Filters, which only "mover"
    // has; tab 2, subtab 1 is it's and Delay. With "m" a name has to begin so, itself or after its
    // dot, while the three letters of "mov" are also found inside "remover". The last text is
    // looked for as it is written, quote and all, and no name has it.
    const struct {
        const char* text;
        long tab, subtab;
        const char* found;
    } cases[] = {
        {"", 0, 0, "hidden object, mover object, remover object, vbl.mover object"},
        {"m", 0, 0, "mover object, vbl.mover object"},
        {"mov", 0, 0, "mover object, remover object, vbl.mover object"},
        {"", 1, 0, "mover object, vbl.mover object"},
        {"", 1, 2, "mover object"},
        {"", 2, 1, "remover object"},
        {"'; DROP TABLE _things; --", 0, 0, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        EXPECT_EQ(find("browser_objects", variant, c.text, c.tab, c.subtab), c.found);
    }
    // "times" is missing from the lists above, although it's in the index: operators are shown
    // only when this is set.
    object_attr_setlong(x, "operators"_sym, 1);
    EXPECT_EQ(find("browser_objects", variant, "tim"), "times object");
    index->describe("box", "times", R"({"digest": "Multiplies"})");
    EXPECT_EQ(details(x, result(0)), "<b>times</b> - Multiplies");
    posted();
    // The message names no object. The owner uses the one whose details it made last, which is
    // "times".
    object_method_typed(x, "help"_sym, 0, nullptr, nullptr); // a link in the details
    EXPECT_EQ(posted(), "no help file found for times");
}

TEST_F(Categories, ListSoundsByLength) {
    const auto add = [&](const char* file, const char* meta) {
        index->add("audiofile", file, {{"_name", file}, {"_path", "~/s"}, {"_meta", meta}});
    };
    // Lengths are in milliseconds. With the slider untouched, sounds from 600 up to but not
    // including 8500 are listed, so 599 and 8500 lie just outside. One whose data can't be read
    // and one without any have no length and are left out too.
    add("short.wav", R"({"duration": 599.0, "channels": 1})");
    add("first.wav", R"({"duration": 600.0, "channels": 6, "format": "WAVE"})");
    add("last.wav", R"({"duration": 8499.0, "channels": 2})");
    add("long.wav", R"({"duration": 8500.0})");
    add("broken.wav", "{");
    index->add("audiofile", "unknown.wav", {{"_name", "unknown"}});
    symbol* const variant = new_variant();
    EXPECT_EQ(find("browser_audio", variant), "first.wav audiofile, last.wav audiofile");
    // The 600 milliseconds of the index are shown as 0.6 seconds.
    EXPECT_EQ(details(owner("browser_audio", variant), result(0)),
              "Name: first.wav<br/><br/>Format: WAVE<br/>Length: 0.6 seconds<br/>6 Channels");
    EXPECT_EQ(find("browser_audio", variant, "la"), "last.wav audiofile");
}

// Short ones are counted in samples, from the top of the slider on.
TEST_F(Categories, NarrowSoundsToTheLengthsOfTheirSlider) {
    // The layout makes boxes of these two classes, so they have to be loaded before it runs.
    load_external("comment");
    load_external("rslider");
    object* const x = owner("browser_audio", new_variant());
    _jpatcher* const panel = new_patcher();
    const _rect area{0, 0, 100, 254};
    object_method(x, "filtertab_layout"_sym, model, panel, nullptr, &area);
    _jbox* slider = nullptr;
    // Sorted by height, so the labels read from top to bottom in whatever order the boxes were
    // made.
    std::map<double, std::string> labels; // by their height
    for (void* each = jpatcher_get_firstobject(panel); each; each = jbox_get_nextobject(each)) {
        auto* const box = (_jbox*)each;
        if (object_classname(box) == "rslider"_sym)
            slider = box;
        else
            labels[box->patching_rect.y] = (const char*)object_method(box->textfield, "getptr"_sym);
    }
    std::string texts;
    for (const auto& [y, text] : labels)
        texts += text + ", ";
    EXPECT_EQ(texts, "600 samples, 275 ms, 1.1 seconds, 3.5 seconds, 16 seconds, ");
    ASSERT_NE(slider, nullptr);
    // The slider is set as if by hand; the owner is then asked what it made of it.
    const auto move = [&](long low, long high) {
        atom ends[2];
        atom_setlong(ends, low);
        atom_setlong(ends + 1, high);
        object_method_typed(slider, "set"_sym, 2, ends, nullptr);
    };
    // The scale is upside down: the high end gives the least length and the low end the most. Near
    // the top it counts samples: 2.268 milliseconds are 100 samples at 44100 a second, and 181.406
    // are 8000. Further down the steps grow: from 75 to 57 the length goes from 600 to 1500, 50
    // for each step; from 42 to 30 it's 250, from 22 to 12 it's 1000, and from 8 to 3 it's 10000.
    const struct {
        long low, high;
        double least, most; // milliseconds
    } cases[] = {
        {0, 127, 0, 1200000},   {108, 117, 2.268, 22.676}, {93, 103, 45.351, 158.73},
        {91, 92, 181.406, 200}, {57, 75, 600, 1500},       {30, 42, 3000, 6000},
        {12, 22, 10000, 20000}, {3, 8, 40000, 90000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.low);
        move(c.low, c.high);
        _dictionary* extra = nullptr;
        object_method(x, "ouc_dictionary"_sym, 0L, 0L, &extra);
        // A key that is missing leaves -1, which no case expects.
        double least = -1, most = -1;
        dictionary_getfloat(extra, "minduration"_sym, &least);
        dictionary_getfloat(extra, "maxduration"_sym, &most);
        EXPECT_NEAR(least, c.least, 0.001);
        EXPECT_NEAR(most, c.most, 0.001);
        // Here the extra part went into no query, so the test has to free it.
        object_free(extra);
    }
    move(25, 75); // as it was
}

TEST_F(Categories, ListSnippetsForTheirKindOfPatcher) {
    const std::string folder = std::filesystem::temp_directory_path();
    // A snippet that names no kind is listed for ordinary patchers.
    index->add("snippetfile", "pads.zubsnip", {{"_path", folder}, {"_desc", "Soft"}});
    // The kind in its data ties this one to "dsp.fexo" patchers, and the search for ordinary ones
    // doesn't show it.
    index->add("snippetfile", "code.zubsnip",
               {{"_path", folder}, {"_meta", R"({"kind": "fexoaudio"})"}});
    // This one appears in neither list, because of where it lies.
    index->add("snippetfile", "ours.zubsnip", {{"_path", "Vx9:/snippets/basic"}});
    EXPECT_EQ(find("browser_snippet", new_variant()), "pads snippetfile");
    EXPECT_STREQ(get_text(get_metadata(result(0)), "description"_sym), "Soft");
    EXPECT_EQ(find("browser_snippet", "dsp.fexo"_sym), "code snippetfile");
}

// Asked by a panel, which knows what its rows show.
TEST_F(Categories, RemoveTheSnippetThatTheMenuNames) {
    // The class below needs a plain function, and a lambda that captures can't become one. It
    // reaches the fixture through this static, which is set on each run while the class is made
    // once.
    static std::function<_dictionary*(long)> row_of;
    row_of = [this](long row) { return result(row); };
    static zubclass* const c = [] {
        zubclass* const made = class_new("testpanel", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addmethod(
            made, (method) + [](object*, long row) { return (object*)row_of(row); }, "getnthresult",
            ATYPE_CANT, 0);
        return made;
    }();
    const TestFolder files;
    for (const char* const name : {"drone.zubsnip", "pads.zubsnip"}) {
        // The file has to be there, as the menu really deletes it and the index alone would not
        // show that.
        files.write(name, "{}");
        index->add("snippetfile", name, {{"_path", files.folder.string()}, {"_desc", "Soft"}});
    }
    object* const x = owner("browser_snippet", new_variant());
    EXPECT_EQ(tabs(x), "All");
    ASSERT_EQ(find("browser_snippet", new_variant()), "drone snippetfile, pads snippetfile");
    EXPECT_NE(details(x, result(1)).find("pads.zubsnip"), std::string::npos);

    auto* const panel = (object*)object_alloc(c);
    const std::string pathname = (files.folder / "pads.zubsnip").string();
    symbol* name = nullptr;
    // Row 1 has a result and gives its full path. Row 7 has none, so the name passed in comes
    // back.
    object_method(x, "getname"_sym, panel, 1L, "usual"_sym, &name);
    EXPECT_EQ(name->name, pathname);
    object_method(x, "getname"_sym, panel, 7L, "usual"_sym, &name);
    EXPECT_STREQ(name->name, "usual");
    long count = 0;
    symbol** items = nullptr;
    object_method(x, "getcontextmenu"_sym, panel, 1L, &count, &items);
    ASSERT_EQ(count, 1);
    EXPECT_STREQ(items[0]->name, "Remove pads");
    // The list of items is the caller's to free; the symbols in it are not.
    sysmem_freeptr(items);
    // The same menu item for a row without a result must leave both files alone.
    object_method(x, "contextmenu"_sym, panel, 7L, 1L);
    EXPECT_EQ(files.listing(), "drone.zubsnip pads.zubsnip");
    // Items are counted from 1, so this is "Remove pads", and only that file goes.
    object_method(x, "contextmenu"_sym, panel, 1L, 1L);
    EXPECT_EQ(files.listing(), "drone.zubsnip");
    object_free(panel);
}

TEST_F(Categories, ListPatchersThatBecomeCode) {
    // Each of the two categories lists one type of file, so "wob" finds nothing among the others
    // although the index has it.
    index->add("fexodsp", "wobble.fexodsp", {{"_path", "/tmp"}});
    index->add("fexovbl", "glow.fexovbl", {{"_path", "/tmp"}});
    symbol* const variant = new_variant();
    EXPECT_EQ(tabs(owner("browsefexodsp", variant)), "All");
    EXPECT_EQ(find("browsefexodsp", variant), "wobble fexodsp");
    EXPECT_EQ(details(owner("browsefexodsp", variant), result(0)), "<b>wobble.fexodsp</b><br />");
    EXPECT_EQ(find("browsefexovbl", variant), "glow fexovbl");
    EXPECT_EQ(find("browsefexovbl", variant, "wob"), "");
}

TEST_F(Categories, ListPluginsByType) {
    const auto add = [&](const char* name, const char* file, const char* path, const char* type) {
        index->add("audioplugin", file, {{"_name", name}, {"_path", path}, {"_typedesc", type}});
    };
    // For a path like this the file name shown is the path and the plugin's name, here
    // "Vx9_VST3:/Verb", and the file "x" isn't used. An ordinary path gets a slash and the file.
    add("Verb", "x", "Vx9_VST3:/", "VST3");
    // The type holds both kinds of quotes. It has to come through as a tab's label and again as
    // the condition when that tab is chosen.
    add("Wide", "Wide.vst3", "/Plugins", "it's \"new\"");
    symbol* const variant = new_variant();
    EXPECT_EQ(tabs(owner("browser_plugin", variant)), "All, VST3, it's \"new\"");
    EXPECT_EQ(find("browser_plugin", variant), "Verb audioplugin, Wide audioplugin");
    EXPECT_STREQ(get_text(result(0), "filename"_sym), "Vx9_VST3:/Verb");
    EXPECT_STREQ(get_text(result(1), "filename"_sym), "/Plugins/Wide.vst3");
    EXPECT_EQ(details(owner("browser_plugin", variant), result(0)), "<b>Verb</b><br />VST3");
    EXPECT_EQ(find("browser_plugin", variant, "", 2), "Wide audioplugin");
}

TEST_F(Categories, ListModulesByFolder) {
    const auto add = [&](const char* package, const char* file, const char* path) {
        index->add("clipping", file,
                   {{"_package", package}, {"_path", path}, {"_text", "x ## Hums ## y"}});
    };
    // The package decides the category, and the last folder of the path decides the tab.
    // "ozrd.osc.zubpat" is shown as "osc"; "readme.zubpat" lacks the prefix and isn't listed.
    add("WIBN", "ozrd.osc.zubpat", "/m/Oscillators");
    add("WIBN", "readme.zubpat", "/m/Oscillators");
    add("WIBN", "ozrd.lfo.zubpat", "/m/Control_1");
    add("jorp", "blur.zubpat", "/m/Filters");
    symbol* const variant = new_variant();
    EXPECT_EQ(tabs(owner("browsewibn", variant)), "All, Control_1, Oscillators");
    EXPECT_EQ(find("browsewibn", variant), "lfo clipping, osc clipping");
    EXPECT_EQ(find("browsewibn", variant, "", 1), "lfo clipping");
    // The description is what stands between the marks in the text. This category shows it alone,
    // the other one puts the module's name before it.
    EXPECT_EQ(details(owner("browsewibn", variant), result(0)), "Hums");
    EXPECT_EQ(find("browsejorp", variant), "blur clipping");
    EXPECT_EQ(details(owner("browsejorp", variant), result(0)), "<b>blur</b> - Hums");
}

TEST_F(Categories, ListOperatorsByGroup) {
    symbol* const variant = new_variant();
    // No groups are known yet, so there is just All. Once they hang on the symbol, the same owner
    // shows them without being made anew.
    EXPECT_EQ(tabs(owner("browsefexoop_dsp", variant)), "All");
    _dictionary* const groups =
        parse(R"({"Trigonometry": {"cos": 1, "acos": 1, "cosh": 1}, "Logic": {"and": 1}})");
    "dsp.fexo"_sym->thing = groups;
    // Groups keep the order of the dictionary: Trigonometry stays before Logic.
    EXPECT_EQ(tabs(owner("browsefexoop_dsp", variant)), "All, Trigonometry, Logic");
    // Two letters match only the beginning, so "acos" is left out. The third letter, in the next
    // search, finds it too.
    EXPECT_EQ(find("browsefexoop_dsp", variant, "co", 1), "cos object, cosh object");
    EXPECT_EQ(find("browsefexoop_dsp", variant, "cos", 1), "cos object, acos object, cosh object");
    EXPECT_EQ(find("browsefexoop_dsp", variant, "", 2), "and object");
    EXPECT_EQ(details(owner("browsefexoop_dsp", variant), result(0)), "<b>and</b><br />");
    "dsp.fexo"_sym->thing = nullptr;
    // The symbol lets go of the groups first, so no owner can come upon a dictionary that is
    // already freed.
    object_free(groups);
}

TEST_F(Categories, ListPicturesAndFilmsThatCanBeShown) {
    const TestFolder files;
    const std::string folder = files.folder;
    files.write("sea.mov", "film"); // only those that there are
    juce::PNGImageFormat().writeImageToStream(
        juce::Image(juce::Image::RGB, 300, 20, true),
        *juce::File(folder + "/moon.png").createOutputStream());
    juce::JPEGImageFormat().writeImageToStream(
        juce::Image(juce::Image::RGB, 20, 300, true),
        *juce::File(folder + "/rain.jpg").createOutputStream());
    std::string gif = "GIF89a";
    // A GIF gives its size low byte first: 4 + 1 * 256 is 260 wide, and 7 + 0 * 256 is 7 high.
    gif += {4, 1, 7, 0}; // 260 x 7
    files.write("snow.gif", gif + std::string(30, '\0'));
    // Values above 127 don't fit into a signed char within braces, so the list is of int and the
    // string converts them.
    const auto bytes = [](std::initializer_list<int> all) {
        return std::string(all.begin(), all.end());
    };
    // A JPEG is a chain of segments, each with a mark, a length that counts its own two bytes, and
    // data. The marks c4, c8 and cc lie in the range of those that carry a size but carry none, so
    // a reader has to step over them. After c2 come the length 11, the depth 8, then the height 1
    // * 256 + 2 = 258 and the width 3 * 256 + 4 = 772, high byte first.
    files.write(
        "wind.jpg", // with tables before the size, whose marks are much like its own
        bytes({0xff, 0xd8, 0xff, 0xc4, 0,    4,    1, 1,  0xff, 0xc8, 0, 4, 1, 1, 0xff, 0xcc,
               0,    4,    1,    1,    0xff, 0xc2, 0, 11, 8,    1,    2, 3, 4, 1, 1}));
    // The segment says it is 64 bytes long but the file ends before that, so no size can be found.
    // The length 6 is given because the text has a zero in it.
    files.write("torn.jpg", std::string("\xff\xd8\xff\xe0\0\x40", 6) + std::string(30, '\0'));
    for (const char* const each : {"rain.jpg", "snow.gif", "torn.jpg", "wind.jpg"})
        index->add("imagefile", each, {{"_path", folder}});
    index->add("imagefile", "moon.png", {{"_path", folder}});
    index->add("vectorimagefile", "leaf.svg", {{"_path", folder}});
    // A picture of this type is in the index but doesn't appear in the list.
    index->add("imagefile", "mist.tif", {{"_path", folder}});
    index->add("imagefile", "built-in.png", {{"_path", "Vx9:/media"}});
    index->add("moviefile", "sea.mov", {{"_path", folder}});
    index->add("moviefile", "one.mov", {{"_path", folder + "/lessons"}});
    symbol* const variant = new_variant();
    EXPECT_EQ(find("browser_images", variant),
              "built-in imagefile, leaf imagefile, moon imagefile, rain imagefile, snow "
              "imagefile, torn imagefile, wind imagefile");
    // Rows are those of the list above, counted from 0, so "moon" is row 2. The torn picture is
    // described without a size.
    for (const auto& [row, text] : {std::pair(2, "moon.png</b> (300 x 20)"),
                                    {3, "rain.jpg</b> (20 x 300)"},
                                    {4, "snow.gif</b> (260 x 7)"},
                                    {5, "torn.jpg</b> "},
                                    {6, "wind.jpg</b> (772 x 258)"}})
        EXPECT_EQ(details(owner("browser_images", variant), result(row)),
                  std::string("<b>") + text + "<br />" + folder);
    // Only "sea.mov" was written to disk; the film in "lessons" is just in the index.
    EXPECT_EQ(find("browser_video", variant), "sea moviefile");
}

TEST_F(Categories, FollowCollections) {
    // The object is freed once it's written. What the owners see from then on is the file in the
    // product's folder, which stays until something deletes it.
    const auto make = [](const char* name, const char* file) {
        atom a;
        atom_setobj(&a, string_new(file));
        collection* const made = collection_new(gensym(name), COLLECTION_FILELIST, 1, &a);
        collection_write(made, product_subfolder("collections"));
        object_free(made);
    };
    index->add("imagefile", "moon.png", {{"_path", "/tmp"}});
    index->add("imagefile", "sun.png", {{"_path", "/tmp"}});
    make("Nights", "moon.png");
    symbol* const variant = new_variant();
    object* const images = owner("browser_images", variant);
    EXPECT_EQ(tabs(images), "All, Nights");
    EXPECT_EQ(find("browser_images", variant, "", 1), "moon imagefile");
    // This category shows names with their endings, where the pictures' own category leaves them
    // out.
    EXPECT_EQ(find("browsecollections", variant), "moon.png imagefile");
    EXPECT_TRUE(details(owner("browsecollections", variant), result(0))
                    .starts_with("<b>moon.png</b><br />"));
    EXPECT_EQ(tabs(owner("browsecollections", variant)), "Nights");
    // Again two letters match only the beginning of "moon.png", and three match inside it.
    EXPECT_EQ(find("browsecollections", variant, "on"), "");
    EXPECT_EQ(find("browsecollections", variant, "oon"), "moon.png imagefile");

    // While no panel is open they are made anew at once.
    const TestFolder files;
    // The snippets are named like pictures, so that "moon.png" of the collection is found among
    // snippets too.
    for (const char* const name : {"moon.png", "cloud.png"}) {
        files.write(name, "{}");
        index->add("snippetfile", name, {{"_path", files.folder.string()}, {"_name", name}});
    }
    symbol* const other = new_variant();
    for (const char* const category : {"browser_images", "browsecollections", "browser_snippet"}) {
        SCOPED_TRACE(category);
        // The collections have no All before them, as each tab is a collection.
        const std::string all = strcmp(category, "browsecollections") ? "All, " : "";
        object* const x = owner(category, other);
        EXPECT_EQ(tabs(x), all + "Nights");
        // Closing says that no panel shows the tabs any more, so the collection made next appears
        // at once, in its place in the alphabet.
        object_method(x, "close"_sym);
        make("Dusk", "moon.png");
        EXPECT_EQ(tabs(owner(category, other)), all + "Dusk, Nights");
        object_method(x, "close"_sym);
        collection_deletenamed("Dusk"_sym);
        EXPECT_EQ(tabs(owner(category, other)), all + "Nights");
    }
    EXPECT_EQ(find("browser_snippet", other), "cloud snippetfile, moon snippetfile");
    // Tab 1 is Nights, which holds "moon.png" and not "cloud.png".
    EXPECT_EQ(find("browser_snippet", other, "", 1), "moon snippetfile");

    make("Days", "sun.png"); // a panel shows the tabs: they stay until it closes
    EXPECT_EQ(tabs(images), "All, Nights");
    object_method(images, "close"_sym);
    EXPECT_EQ(tabs(owner("browser_images", variant)), "All, Days, Nights");
    // These lie in the product's folder, not in the test's own, and would turn up as tabs
    // elsewhere.
    collection_deletenamed("Days"_sym);
    collection_deletenamed("Nights"_sym);

    // A search that was stored finds what it finds now.
    atom words;
    // The collection holds words to search for instead of files. It has one row because one
    // picture matches them now.
    atom_setsym(&words, "kind:image moon"_sym);
    collection* const search = collection_new("Search"_sym, COLLECTION_QUERY, 1, &words);
    collection_write(search, product_subfolder("collections"));
    object_free(search);
    // A new variant, so that no tabs from before are in the way.
    EXPECT_EQ(find("browsecollections", new_variant()), "moon.png imagefile");
    path_deletefolder(product_folder(), "collections");
}

// The library that plays them doesn't come with the program.
TEST_F(Categories, BearThatNothingPlaysFilms) {
    _clipview* const clip = clipview_new();
    ASSERT_NE(clip, nullptr);
    t_jsurface* surface = nullptr;
    // Both ways of reading report failure with -1, and the surface stays null, so callers can go
    // on without a picture.
    EXPECT_EQ(clipview_readfile(clip, "sea.mov", false), -1);
    EXPECT_EQ(clipview_readframe(clip, "sea.mov", &surface), -1);
    clipview_previewimage(clip, &surface);
    EXPECT_EQ(surface, nullptr);
    EXPECT_FALSE(clipview_isplaying(clip));
    clipview_free(clip);
}

// --- A player that notes what it was told

namespace {

// Its fields are the attributes that a film player is asked for. They are found by their offsets,
// and those declared "long" have to be 64 bits wide.
struct player {
    object header;
    void* obex;
    symbol* out_name;
    symbol* engine;
    int64_t duration, movie_isplaying, adapt;
    int64_t movie_dim[2], dim[2];
};
struct matrix {
    object header;
};
player* s_player;
matrix* s_matrix;
std::string s_told;

// Takes whatever isn't an attribute and writes it down with its arguments: "start , " has none,
// and "read ssea.mov, " has a symbol. Of these, only start and stop change the state, so a test
// has to clear movie_isplaying itself to act out the end of a film.
void player_anything(player* x, symbol* message, long count, atom* atoms) {
    s_told += std::string(message->name) + " " + describe(count, atoms) + ", ";
    if (message == "start"_sym || message == "stop"_sym)
        x->movie_isplaying = message == "start"_sym;
}
// The name under which the player puts out its pictures. The matrix is registered under it, so
// whoever knows the name can find the matrix and ask it for a surface.
long player_setname(player* x, void*, long, atom* atoms) {
    x->out_name = atom_getsym(atoms);
    s_matrix = (matrix*)object_register("vurble"_sym, x->out_name, s_matrix);
    return 0;
}
void matrix_picture(matrix*, t_jsurface** surface) {
    *surface = jgraphics_image_surface_create(SURFACE_ARGB, 4, 4);
}
// Hands out the one player made beforehand, so the test can read and set the fields of the player
// that the code under test uses.
void* player_new(symbol*, long, atom*) {
    return s_player;
}

// There for as long as it lives.
struct Player {
    Player() {
        static zubclass* const c = [] {
            zubclass* const made = class_new("vbl.movie", (method)player_new, nullptr,
                                             sizeof(player), nullptr, ATYPE_GIMME, 0);
            class_obexoffset_set(made, offsetof(player, obex));
// Takes name and offset from the same word, so that an attribute can't point at another field.
#define FIELD(field) .name = #field, .type = "long", .offset = offsetof(player, field)
            const attributerow rows[] = {
                {FIELD(duration)},
                {FIELD(movie_isplaying)},
                {FIELD(adapt)},
                {FIELD(movie_dim), .size = 2},
                {FIELD(dim), .size = 2},
                {.name = "engine", .type = "symbol", .offset = offsetof(player, engine)},
                {.name = "out_name",
                 .type = "symbol",
                 .offset = offsetof(player, out_name),
                 .set = player_setname}};
#undef FIELD
            class_addrows(made, rows);
            class_addmethod(made, (method)player_anything, "anything", ATYPE_GIMME, 0);
            return made;
        }();
        static zubclass* const pictures = [] {
            zubclass* const made =
                class_new("filmmatrix", nullptr, nullptr, sizeof(matrix), nullptr, 0);
            class_addmethod(made, (method)matrix_picture, "get_image_surface", ATYPE_CANT, 0);
            return made;
        }();
        // Has to be read before the next line puts another class in its place. The destructor
        // takes that one out and puts this one back, if there was any.
        before = class_findbyname("box"_sym, "vbl.movie"_sym);
        class_register("box"_sym, c);
        s_player = (player*)object_alloc(c);
        s_player->duration = 1000;
        s_player->movie_dim[0] = 640;
        s_player->movie_dim[1] = 360;
        s_matrix = (matrix*)object_alloc(pictures);
    }
    ~Player() {
        hashtab_chuckkey(class_namespace_fromsym("box"_sym), "vbl.movie"_sym);
        if (before)
            class_register("box"_sym, before);
        object_free(s_matrix);
    }
    zubclass* before;
};

} // namespace

TEST_F(Categories, PlayOneFilmInItsTile) {
    const Player player;
    photogrid2_initclass();
    object* const x = owner("browser_video", new_variant());
    _jbox* const grid = new_box(new_patcher(), "photogrid", "{}");
    // The owner prepares the grid before any tile is asked to play.
    object_method(x, "results_customize"_sym, grid);
    // The notes are cleared first, so what comes back is what this one call caused.
    const auto play = [&](const char* file, long on) {
        s_told.clear();
        object_method(x, "playpreview"_sym, grid, 2L, file, 0L, on);
        return s_told;
    };
    // The surface is the caller's, and is destroyed once it's known to be there.
    const auto shows = [&](long tile, const char* file) {
        t_jsurface* surface = nullptr;
        object_method(x, "supplyimage"_sym, tile, file, 0L, &surface);
        if (surface)
            jgraphics_surface_destroy(surface);
        return surface != nullptr;
    };
    // What was open before is dropped first, then the file is read and started.
    EXPECT_EQ(play("sea.mov", 1), "dispose , read ssea.mov, start , ");
    // The film is 640 x 360 and is played 120 high: 640 * 120 / 360 is 213 and a bit, cut to 213.
    EXPECT_EQ(s_player->dim[0], 213);
    EXPECT_EQ(s_player->dim[1], 120);
    EXPECT_TRUE(shows(2, "sea.mov"));
    EXPECT_FALSE(shows(2, "sky.mov")); // the search has changed: another film lies there
    EXPECT_EQ(play("sky.mov", 0), ""); // which doesn't play
    EXPECT_EQ(play("sea.mov", 0), "stop , ");
    // The same film in the same tile isn't read again.
    EXPECT_EQ(play("sea.mov", 1), "start , "); // goes on
    s_player->movie_isplaying = 0;             // at its end
    // The film stopped by itself rather than by a pause, so it goes back to 0 before it starts.
    EXPECT_EQ(play("sea.mov", 1), "time l0, start , ");
    s_told.clear();
    object_method(x, "close"_sym);
    // Closing gives the film up altogether, so its tile has no picture afterwards.
    EXPECT_EQ(s_told, "stop , dispose , ");
    EXPECT_FALSE(shows(2, "sea.mov"));
    object_free(x); // nobody else knows this one
}

// --- With the video library, whose engine may read a file while nobody waits

namespace {

object* s_engine;

// Gives the same engine for whatever object is asked about, so that the test can speak for it.
void* engine_of(object*) {
    return s_engine;
}
void do_nothing() {
}

// Its picture is 16 x 12 and the matrix gives 4 x 4, so the size in the stored text tells which of
// them a tile shows.
void give_frame(object*, symbol*, long count, atom* atoms, atom* answer) {
    s_told += "frame " + describe(count, atoms) + ", ";
    atom_setobj(answer, jgraphics_image_surface_create(SURFACE_ARGB, 16, 12));
}

// In which films play.
struct filmgrid {
    object header;
    void* obex;
    int8_t readpending;
    int64_t itemsize, playpreview;
    object* imagesupplier;
};
long s_refreshed;

zubclass* filmgrid_class() {
    zubclass* const c =
        class_new("filmgrid", nullptr, nullptr, sizeof(filmgrid), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(filmgrid, obex));
    const attributerow rows[] = {
        {.name = "readpending", .type = "char", .offset = offsetof(filmgrid, readpending)},
        {.name = "itemsize", .type = "long", .offset = offsetof(filmgrid, itemsize)},
        {.name = "playpreview", .type = "long", .offset = offsetof(filmgrid, playpreview)},
        {.name = "imagesupplier", .type = "object", .offset = offsetof(filmgrid, imagesupplier)},
    };
    class_addrows(c, rows);
    class_addmethod(
        c, (method) + [](filmgrid*) { ++s_refreshed; }, "refreshpreview", ATYPE_CANT, 0);
    return c;
}

} // namespace

TEST_F(Categories, WaitForTheEngineThatReadsFilms) {
    zubclass* const library =
        class_new("filmlibrary", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
    // The library has to offer all these names, but the test needs an answer from just one, which
    // is added after the loop.
    for (const char* const name :
         {"exp_vbl_object_method", "exp_vbl_object_getmethod", "exp_vbl_object_findregistered",
          "exp_zub_vbl_method_is_attr", "exp_zub_vbl_method_is_undocumented",
          "exp_zub_vbl_method_is_groupreference", "exp_zub_vbl_obex_attrlist_get",
          "exp_vbl_mop_ioproc_tosym", "exp_zub_vbl_classex_get", "exp_zub_defer_method",
          "exp_zub_vbl_usurp_method"})
        class_addmethod(library, (method)do_nothing, name, ATYPE_CANT, 0);
    class_addmethod(library, (method)engine_of, "exp_zub_vbl_obex_vblob_get", ATYPE_CANT, 0);
    "vurble"_sym->thing = object_alloc(library);
    zubclass* const engineclass =
        class_new("filmengine", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
    class_addmethod(engineclass, (method)give_frame, "frameasjsurface", ATYPE_GIMMEBACK, 0);
    s_engine = (object*)object_alloc(engineclass);

    s_told.clear();
    // Held by a pointer because a second one takes its place further down.
    auto player = std::make_unique<Player>();
    s_player->engine = "avf"_sym;
    const TestFolder files;
    for (const char* const name : {"sea.mov", "sky.mov"})
        files.write(name, "film");
    object* const x = owner("browser_video", new_variant());
    auto* const grid = (filmgrid*)object_alloc(filmgrid_class());
    std::string all;
    // Lets half a second pass in ten steps, with a turn of the queue after each, so that what was
    // put off happens before it's noted. The count of refreshes starts here, while the player's
    // notes also hold what the call just before caused.
    const auto tell = [&](const std::string& step) {
        s_refreshed = 0;
        for (int i = 0; i < 10; ++i) {
            pass_time(50);
            sched_dequeue();
        }
        all += step + ": " + std::exchange(s_told, {}) +
               (grid->readpending ? "the grid waits, " : "") + std::to_string(s_refreshed) +
               " times anew\n";
    };
    const auto play = [&](const char* file, long on) {
        object_method(x, "playpreview"_sym, grid, 2L, file, 0L, on);
        tell(std::string(on ? "play " : "pause ") + file);
    };
    // The size is written down before the surface is destroyed. Waiting comes last, so the text
    // shows what the tile had at the moment it was asked.
    const auto look = [&](long tile, const char* file) {
        t_jsurface* surface = nullptr;
        object_method(x, "supplyimage"_sym, tile, file, (long)files.id(), &surface);
        const std::string size =
            surface ? std::to_string(jgraphics_image_surface_get_width(surface)) + " x " +
                          std::to_string(jgraphics_image_surface_get_height(surface))
                    : "no picture";
        if (surface)
            jgraphics_surface_destroy(surface);
        tell("tile " + std::to_string(tile) + " of " + file + " shows " + size);
    };
    // Acts as the engine that reports on its file: what it did, which file, and a number for how
    // it went. The array is freed here after the notice is sent.
    const auto engine_says = [&](const char* what, long well) {
        atom words[3];
        atom_setsym(words, gensym(what));
        atom_setsym(words + 1, "sea.mov"_sym);
        atom_setlong(words + 2, well);
        _atomarray* const message = atomarray_new(3, words);
        object_notify(s_engine, "typedmess"_sym, message);
        object_free(message);
        tell(std::string("the engine says ") + what + " " + std::to_string(well));
    };
    object_method(x, "results_customize"_sym, grid);
    EXPECT_EQ(grid->imagesupplier, x);
    tell("a grid of " + std::to_string(grid->itemsize) + ", plays " +
         std::to_string(grid->playpreview));
    // Pictures for still films are asked for at this size, so it's set before the first look.
    object_method(x, "imagedimensions"_sym, 50L, 50L);
    look(1, "sky.mov"); // which is kept
    look(1, "sky.mov");
    // This file was never written, unlike the other two.
    look(1, "gone.mov");
    play("sea.mov", 1);
    all += "  in " + std::to_string(s_player->dim[0]) + " x " + std::to_string(s_player->dim[1]) +
           "\n";
    look(2, "sea.mov");
    // A look follows each of the three notices: a read with 0, another word with 1, and a read
    // with 1. The stored text so shows what each of them changes for the tile and for the waiting
    // grid.
    engine_says("read", 0);
    look(2, "sea.mov");
    engine_says("write", 1);
    look(2, "sea.mov");
    engine_says("read", 1);
    look(2, "sea.mov");
    // A pause for a film that isn't the one in the player.
    play("sky.mov", 0);
    play("sea.mov", 0);
    play("sea.mov", 1);
    s_player->movie_isplaying = 0; // at its end
    look(2, "sea.mov");
    object_method(x, "close"_sym);
    tell("close");
    object_free(x);

    // Alone, with films of any size.
    player = nullptr;
    // The old player has to be gone before this one is made. Otherwise this one would remember the
    // old one's class as the one to put back, and the old one's destructor would then free the new
    // matrix.
    player = std::make_unique<Player>();
    _clipview* const clip = clipview_new();
    // Lying, standing and square films, with sides of 120 and 121 to catch the edge, and two with
    // sides of 0.
    for (const auto& [width, height] : {std::pair(640, 360),
                                        {360, 640},
                                        {640, 120},
                                        {120, 640},
                                        {121, 121},
                                        {640, 121},
                                        {121, 640},
                                        {0, 0},
                                        {640, 0}}) {
        s_player->movie_dim[0] = width;
        s_player->movie_dim[1] = height;
        // Cleared so that the size noted is from this read and not left by the film before.
        s_player->dim[0] = s_player->dim[1] = 0;
        const long code = clipview_readfile(clip, "sea.mov", false);
        all += std::to_string(width) + " x " + std::to_string(height) + " becomes " +
               std::to_string(s_player->dim[0]) + " x " + std::to_string(s_player->dim[1]) +
               (code ? ", fails" : "") + (s_player->adapt ? ", as it is\n" : "\n");
    }
    // A film without length; the line below adds to the text only if reading it fails.
    s_player->duration = 0;
    all += clipview_readfile(clip, "none.mov", false) ? "an empty one fails\n" : "";
    s_told.clear();
    // The order matters: each act finds the state that the one before left, from a pause to a
    // restart after a stop and a pause after that.
    const std::pair<const char*, void (*)(_clipview*)> acts[] = {{"pause", clipview_pause},
                                                                 {"resume", clipview_resume},
                                                                 {"stop", clipview_stop},
                                                                 {"restart", clipview_restart},
                                                                 {"pause again", clipview_pause}};
    for (const auto& [what, act] : acts) {
        act(clip);
        all += std::string(what) + ": " + std::exchange(s_told, {}) +
               (clipview_isplaying(clip) ? "plays" : "stands") + (clip->paused ? ", paused" : "") +
               "\n";
    }
    clipview_free(clip);
    object_free(grid);
    // The pointer is cleared before the engine is freed, and likewise the library's symbol below,
    // so that later tests don't find either of them.
    object_free(std::exchange(s_engine, nullptr));
    object_free(std::exchange("vurble"_sym->thing, nullptr));
    // Everything noted since the start is compared in one piece, so a step that moves or repeats
    // shows up as well as one that is missing.
    expect_stored("tests/browser/windows/filebrowser/films.txt", all);
}

// The panel's patcher owns the tick, and may go before the owner hears that it is closed.
TEST_F(Categories, MakeTheirTickAnewForAnotherPanel) {
    for (const char* const name : {"radiogroup", "comment", "rslider"})
        load_external(name);
    const _rect area{0, 20, 240, 28};
    for (const char* const category : {"browser_images", "browser_audio", "browser_objects"}) {
        object* const x = owner(category, new_variant());
        // The first panel goes without a word to the owner, the second is closed before it goes,
        // and the third follows a proper close. The owner has to make new boxes each time and not
        // use those that went with a patcher.
        for (int i = 0; i < 3; ++i) {
            _jpatcher* const panel = new_patcher();
            // Laying out the same panel twice must not add the boxes twice: one comment and one
            // radiogroup are expected.
            for (int again = 0; again < 2; ++again)
                object_method(x, "option_layout"_sym, model, panel, nullptr, &area);
            std::string boxes;
            for (void* each = jpatcher_get_firstobject(panel); each;
                 each = jbox_get_nextobject(each))
                boxes += std::string(object_classname(each)->name) + " ";
            EXPECT_EQ(boxes, "comment radiogroup ") << category << " " << i;
            if (i == 1)
                object_method(x, "close"_sym);
            object_free(panel);
        }
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
