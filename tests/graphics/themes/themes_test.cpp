/*
 * Tests named colours from the JSON of a theme to the attributes that use them. JSON goes in
 * through read_color, and color gives the result back as text, so that a whole colour can be
 * compared as one string. Style defaults are shared by the whole process: tests that change them
 * call keep_defaults first, and Themes::TearDown writes the old ones back. Other tests link
 * attributes, open patchers or attach a listener and check that a change reaches them.
 */
#include "files/paths/pathobject.h"
#include "graphics/themecolor.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "objects/builtin.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary_files.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/style.h"
#include "zub/sysmem.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <regex>
#include <set>
#include <tuple>

namespace {

void read_color(const char* json) {
    _dictionary* const d = PatcherTest::parse(json);
    jcolor_fromdictionary(d);
    object_free(d);
}

// Gives the on colour and the red of the off colour, or none if jcolor_getcolor returns nonzero.
// Four significant digits hide rounding: 128 of 255 is 0.50196 and reads 0.502.
std::string color(const char* name) {
    // A 9 is outside the range of the colours read here, so a 9 behind the slash means that the
    // getter left off alone: there is no off colour.
    _jrgba on = {9, 9, 9, 9}, off = on;
    if (jcolor_getcolor(gensym(name), &on, &off))
        return "none";
    char text[200];
    snprintf(text, sizeof text, "%.4g %.4g %.4g %.4g / %.4g", on.red, on.green, on.blue, on.alpha,
             off.red);
    return text;
}

struct Themes : PatcherTest {
    void SetUp() override {
        PatcherTest::SetUp();
        jcolor_initclass();
    }
    void TearDown() override {
        // What other tests see stays as it was.
        for (const auto& [name, before] : defaults)
            style_setdefaultvalue(name, 4, const_cast<atom*>(before.data()));
        PatcherTest::TearDown();
    }
    // Call it before the first change, as it takes what is current then. A second call would
    // append a later state, and TearDown, which goes from front to back, would end with that one.
    void keep_defaults() {
        _dictionary* const d = dictionary_new();
        style_defaultcolors_appendtodictionary(d);
        long count = 0;
        symbol** keys = nullptr;
        dictionary_getkeys_ordered(d, &count, &keys);
        for (long i = 0; i < count; ++i) {
            long size = 0;
            atom* atoms = nullptr;
            dictionary_getatoms(d, keys[i], &size, &atoms);
            defaults.emplace_back(keys[i], std::vector<atom>(atoms, atoms + size));
        }
        dictionary_freekeys(d, count, keys);
        object_free(d);
    }
    std::vector<std::pair<symbol*, std::vector<atom>>> defaults;
};

} // namespace

using FirstColor = KernelTest;

// Unlike Themes, nothing here calls jcolor_initclass first, so jcolor_new has to manage by itself.
// With flags 0 and no off colour the getter still gives one, with the red of the on colour, hence
// 1 and not 9 behind the slash.
TEST_F(FirstColor, NeedsNoPreparation) { // in a process of its own
    const _jrgba red = {1, 0, 0, 1};
    jcolor_new("first"_sym, &red, nullptr, 0, nullptr, nullptr);
    EXPECT_EQ(color("first"), "1 0 0 1 / 1");
}

TEST_F(Themes, ReadColors) {
    // Whole numbers count up to 255 and fractions up to 1, a missing alpha is 1, and a fifth
    // number is ignored. Fewer than three numbers give opaque black. The rows share one id, so
    // each reading must also replace what the row before left: the off colour with 0.25 in the
    // second row is gone in the third.
    const struct {
        const char* json;
        const char* value;
    } cases[] = {
        {R"({"id": "t", "oncolor": [255, 128, 0]})", "1 0.502 0 1 / 9"},
        {R"({"id": "t", "oncolor": [1.0, 0.5, 0], "offcolor": [0.25, 0.0, 0.0, 1.0]})",
         "1 0.5 0 1 / 0.25"},
        {R"({"id": "t", "oncolor": [0.5, 0.5, 0.5, 0.1, 7]})", "0.5 0.5 0.5 0.1 / 9"},
        {R"({"id": "t", "oncolor": [0.5, 0.5]})", "0 0 0 1 / 9"},
        {R"({"id": "t"})", "0 0 0 1 / 9"},
    };
    for (const auto& c : cases) {
        read_color(c.json);
        EXPECT_EQ(color("t"), c.value) << c.json;
    }
    read_color(R"({"oncolor": [1, 1, 1]})");
    EXPECT_EQ(color(""), "none");

    const _jrgba red = {1, 0, 0, 1};
    // Setting a colour that doesn't exist returns 0 yet doesn't create it. theme_color then
    // answers opaque black where jcolor_getcolor reports a failure.
    EXPECT_EQ(jcolor_setcolor("nobody's"_sym, &red, nullptr), 0);
    EXPECT_EQ(color("nobody's"), "none");
    EXPECT_EQ(theme_color("nobody's"_sym).alpha, 1); // black
    EXPECT_EQ(theme_color("nobody's"_sym).red, 0);
    jcolor_setcolor("t"_sym, &red, nullptr);
    EXPECT_EQ(theme_color("t"_sym).red, 1);
}

TEST_F(Themes, ComeBackFromTheirFiles) {
    keep_defaults();
    TestFolder files;
    read_color(R"({"id": "one", "oncolor": [0.1, 0.2, 0.3, 1.0], "label": "One", "flags": 4})");
    read_color(R"({"id": "two", "oncolor": [1.0, 0.0, 1.0], "offcolor": [0.7, 0.0, 0.0]})");
    atom gray[] = {float_atom(0.5), float_atom(0.5), float_atom(0.5), float_atom(1)};
    style_setdefaultvalue("elementcolor"_sym, 4, gray);
    ASSERT_EQ(jcolor_savetheme("mine.zubtheme", files.id(), JCOLOR_STYLEDEFAULTS), 0);

    const _jrgba other = {0, 0, 0, 0};
    jcolor_setcolor("one"_sym, &other, nullptr);
    jcolor_setcolor("two"_sym, &other, &other);
    atom black[] = {float_atom(0), float_atom(0), float_atom(0), float_atom(1)};
    style_setdefaultvalue("elementcolor"_sym, 4, black);
    ASSERT_EQ(jcolor_loadtheme("mine.zubtheme", files.id(), JCOLOR_STYLEDEFAULTS), 0);
    EXPECT_EQ(color("one"), "0.1 0.2 0.3 1 / 9");
    EXPECT_EQ(color("two"), "1 0 1 1 / 0.7");
    _jrgba element = {};
    jpatcher_getdefaultcolor(new_patcher(), "elementcolor"_sym, &element);
    EXPECT_EQ(element.green, 0.5);

    // Without what was asked for, and unreadable: an error, and nothing changed.
    files.write("bare.zubtheme", R"({"colors": []})");
    files.write("torn.zubtheme", R"({"colors": [{"id": "one", "oncolor": [0, 0, 0]})");
    EXPECT_NE(jcolor_loadtheme("bare.zubtheme", files.id(), JCOLOR_STYLEDEFAULTS), 0);
    // The text of torn breaks off before its last two brackets. Its black for one would show in
    // the check below if colours were applied before the whole file is parsed.
    EXPECT_NE(jcolor_loadtheme("torn.zubtheme", files.id(), 0), 0);
    EXPECT_NE(jcolor_loadtheme("none.zubtheme", files.id(), 0), 0);
    EXPECT_EQ(color("one"), "0.1 0.2 0.3 1 / 9");
    posted();
}

// Patchers that are open change, too, but for what somebody chose in them.
TEST_F(Themes, ReachOpenPatchers) {
    keep_defaults();
    _jpatcher* const plain = new_patcher();
    _jpatcher* const own = new_patcher();
    const _jrgba red = {1, 0, 0, 1};
    object_attr_setjrgba(own, "editing_bgcolor"_sym, &red);
    atom gray[] = {float_atom(0.5), float_atom(0.5), float_atom(0.5), float_atom(1)};
    style_setdefaultvalue("editing_bgcolor"_sym, 4, gray);
    // Reads the field itself, with no getter in between: the new default has to be pushed into
    // open patchers, not just looked up later.
    EXPECT_EQ(plain->editingbgcolor.red, 0.5);
    EXPECT_EQ(own->editingbgcolor.red, 1);
    _dictionary* const saved = dictionary_new();
    jpatcher_stylecolors_appendtodictionary(plain, saved);
    EXPECT_EQ(dictionary_getentrycount(saved), 0); // the theme isn't the document's
    object_free(saved);
}

// A name that no theme has would quietly get the colour that its caller falls back to.
TEST_F(Themes, DefineWhatIsAskedFor) {
    keep_defaults();
    std::set<std::string> asked;
    // Finds the name in a call such as theme_color("object_bogus_color"_sym), whatever the
    // function's name begins with. Names held in variables escape it. The delimiter re is needed
    // because the pattern contains a bracket followed by a quote, which would end a plain raw
    // string.
    const std::regex question(R"re((?:color|colour|getcolor|Color)\(\s*"([a-z0-9_]+)"_sym)re");
    // The folders are relative, so the test has to run in the folder that holds them; one that
    // isn't there makes the iterator throw.
    for (const char* folder : {"app", "graphics", "objects", "patcher", "ui", "view"})
        for (const auto& file : std::filesystem::recursive_directory_iterator(folder)) {
            if (!file.is_regular_file())
                continue;
            std::ifstream in(file.path());
            const std::string text{std::istreambuf_iterator<char>(in), {}};
            for (std::sregex_iterator i(text.begin(), text.end(), question), end; i != end; ++i)
                asked.insert((*i)[1]);
        }
    // Guards against a search that finds nothing: with an empty set the loop over asked would pass
    // without a check.
    EXPECT_TRUE(asked.count("object_bogus_color"));

    const t_pathid folder =
        pathid_fromdiskpath(std::filesystem::absolute("resources/interfaces/themes").string());
    for (const char* theme : {"default.zubtheme", "light.zubtheme"}) {
        _dictionary* d = nullptr;
        ASSERT_EQ(dictionary_read(theme, folder, &d), 0) << theme;
        std::set<std::string> defined;
        long count = 0;
        atom* colors = nullptr;
        dictionary_getatoms(d, "colors"_sym, &count, &colors);
        for (long i = 0; i < count; ++i) {
            symbol* name = nullptr;
            dictionary_getsym((_dictionary*)atom_getobj(colors + i), "id"_sym, &name);
            defined.insert(name->name);
        }
        for (const std::string& name : asked)
            EXPECT_TRUE(defined.count(name)) << theme << " lacks " << name;
        EXPECT_TRUE(dictionary_entryisdictionary(d, "styledefaults"_sym));
        object_free(d);
    }
}

TEST_F(Themes, LinkedAttributesFollow) {
    _jpatcher* const p = new_patcher();
    read_color(R"({"id": "one", "oncolor": [0.1, 0.2, 0.3]})");
    jcolor_linkcolor(p, "one"_sym, "editing_bgcolor"_sym);
    EXPECT_EQ(p->editingbgcolor.green, 0.2);
    const _jrgba red = {1, 0, 0, 1};
    jcolor_setcolor("one"_sym, &red, nullptr);
    EXPECT_EQ(p->editingbgcolor.red, 1);
    read_color(R"({"id": "two", "oncolor": [0.4, 0.5, 0.6]})");
    // First the link to one is replaced by a link to two, then null ends it and leaves the last
    // value. The red set on one has blue 0, so 0.6, the blue of two, shows in both rounds that one
    // no longer reaches the attribute.
    for (symbol* const next : {"two"_sym, (symbol*)nullptr}) { // one at a time
        jcolor_linkcolor(p, next, "editing_bgcolor"_sym);
        jcolor_setcolor("one"_sym, &red, nullptr);
        EXPECT_EQ(p->editingbgcolor.blue, 0.6);
    }
    jcolor_setcolor("two"_sym, &red, nullptr);
    EXPECT_EQ(p->editingbgcolor.blue, 0.6);
    object_free(p); // and nobody tells it any more
    jcolor_setcolor("one"_sym, &red, nullptr);
}

using ThemeColor = ObjectTest;

TEST_F(ThemeColor, ReadsChangesAndFollows) {
    themecolor_initclass();
    read_color(R"({"id": "one", "oncolor": [0.5, 0.25, 0.0]})");
    read_color(R"({"id": "toolbar_background_active", "oncolor": [1.0, 1.0, 1.0]})");
    EXPECT_EQ(answers("themecolor one", "bang; one; nobody"),
              "0: list 0.5 0.25 0 1, 0: list 0.5 0.25 0 1");
    // A change sends a bang from outlet 1 ahead of the new list from outlet 0. Three numbers
    // change nothing, and a name in front of four numbers changes the colour of that name.
    EXPECT_EQ(answers("themecolor one", "0. 1. 0. 1.; 1 2 3; one 1. 1. 1. 1."),
              "1: bang, 0: list 0 1 0 1, 1: bang, 0: list 1 1 1 1");
    // Without a name no list comes out. The third message still changes one, which the next case
    // reads back as 0 0 0 0, so the order of these cases matters.
    EXPECT_EQ(answers("themecolor", "bang; 0. 1. 0. 1.; one 0. 0. 0. 0.; "
                                    "toolbar_background_active 0. 0. 0. 1."),
              "1: bang");
    EXPECT_EQ(answers("themecolor @color one", "bang"), "0: list 0 0 0 0");
}

// All that a theme file keeps of colours, and all that a chosen theme changes.
TEST_F(Themes, KeepEverythingOfAColor) {
    // Writes out the colours of the current theme whose ids begin with kept, so that others
    // registered in this process don't matter. This relies on id being the first key in the JSON.
    const auto kept = [] {
        std::string text;
        _dictionary* const theme = jcolor_create_current_theme_dictionary(0);
        long count = 0;
        atom* colors = nullptr;
        dictionary_getatoms(theme, "colors"_sym, &count, &colors);
        for (long i = 0; i < count; ++i)
            if (const std::string one = json((_dictionary*)atom_getobj(colors + i));
                one.starts_with(R"({"id":"kept)"))
                text += one + "\n";
        EXPECT_FALSE(dictionary_hasentry(theme, "styledefaults"_sym));
        object_free(theme);
        return text;
    };
    // The four colours are registered out of order and come out sorted by character code: digits,
    // capitals, small letters.
    read_color(R"({"id": "kept2", "oncolor": [255, 0, 51]})");
    for (const char* const name : {"kepta", "keptZ"}) // capitals come first
        read_color((R"({"id": ")" + std::string(name) + R"(", "oncolor": [0, 0, 0]})").c_str());
    read_color(R"({"id": "kept1", "oncolor": [0.5, 0.25, 0.0, 0.5], "offcolor": [0, 0, 255],)"
               R"( "label": "One", "category": "Bars", "flags": 8})");
    // Whole numbers become fractions, 51 of 255 being 0.2, and a missing alpha is written as 1.0.
    // The flags aren't written, so they are checked apart below.
    EXPECT_EQ(kept(), R"({"id":"kept1","oncolor":[0.5,0.25,0.0,0.5],"offcolor":[0.0,0.0,1.0,1.0],)"
                      R"("category":"Bars","label":"One"})"
                      "\n"
                      R"({"id":"kept2","oncolor":[1.0,0.0,0.2,1.0]})"
                      "\n"
                      R"({"id":"keptZ","oncolor":[0.0,0.0,0.0,1.0]})"
                      "\n"
                      R"({"id":"kepta","oncolor":[0.0,0.0,0.0,1.0]})"
                      "\n");
    EXPECT_EQ(jcolor_lookup("kept1"_sym)->flags, 8);
    EXPECT_EQ(jcolor_lookup("kept2"_sym)->flags, JCOLOR_SINGLE);
    std::string told;
    Listener listener([&](symbol* message, void*, void* data) {
        told += std::string(message->name) + " " + (data ? ((symbol*)data)->name : "") + "|";
    });
    listener.attach("jcolor_id2color"_sym->thing);
    const _jrgba red = {1, 0, 0, 1}, green = {0, 1, 0, 1};
    // A null on colour leaves the old one and just the off colour is replaced. kept2 is a single
    // colour, so the off colour given is dropped and its text still ends in 9. An unknown name
    // sends no message, while reading a new colour does.
    jcolor_setcolor("kept1"_sym, nullptr, &green);
    jcolor_setcolor("kept2"_sym, &red, &green);
    jcolor_setcolor("no such"_sym, &red, &green);
    read_color(R"({"id": "kept3", "oncolor": [0, 0, 0]})");
    EXPECT_EQ(told, "color_modified kept1|color_modified kept2|color_modified kept3|");
    EXPECT_EQ(color("kept1"), "0.5 0.25 0 0.5 / 0");
    EXPECT_EQ(color("kept2"), "1 0 0 1 / 9");
}

TEST_F(Themes, AreFoundBesideTheInterfaceAndInPackages) {
    keep_defaults();
    TestFolder files;
    // Puts the same digits in twice: as a fraction in the style defaults, where 51.0 stays 51, and
    // as a whole number in the colour, where 51 of 255 becomes 0.2. So both parts of a theme can
    // be told apart in the checks.
    const auto theme = [](const char* blue) {
        return std::string(R"({"styledefaults": {"elementcolor": [0.0, 0.0, )") + blue +
               R"(.0, 1.0]}, "colors": [{"id": "sky", "oncolor": [0, 0, )" + blue + "]}]}";
    };
    files.write("themes/default.zubtheme", theme("255"));
    files.write("themes/dusk.zubtheme", theme("51"));
    files.write("themes/readme.txt", "");
    files.write("package/themes/loud.zubtheme", theme("102"));
    static t_pathid package;
    package = files.id("package");
    // Replaces the lookup of package folders and keeps the former one, which is put back below.
    // The list holds the folder above themes, not themes itself.
    const auto packages = std::exchange(
        g_upcalls.packages_createsubpathlist, [](const char* name, long) -> _linklist* {
            _linklist* const list = strcmp(name, "interfaces") ? nullptr : linklist_new();
            if (list) {
                // The entries are path ids cast to pointers; the flag marks them as data, so that
                // freeing the list doesn't treat them as objects.
                linklist_flags(list, KFLAG_DATA);
                linklist_append(list, (void*)(intptr_t)package);
            }
            return list;
        });
    // A class of its own, because jcolor_initthemes gives the attribute colortheme to the class of
    // the object bound to zub. The object has to be bound before that call.
    static zubclass* const c =
        class_new("zubwiththemes", nullptr, nullptr, sizeof(object), nullptr, 0);
    void* const zub = object_alloc(c);
    void* const before = std::exchange("zub"_sym->thing, zub);
    const auto element = [p = new_patcher()] { // by default
        _jrgba color{};
        jpatcher_getdefaultcolor(p, "elementcolor"_sym, &color);
        return color.blue;
    };
    jcolor_initthemes(files.id());
    EXPECT_EQ(color("sky"), "0 0 1 1 / 9");
    EXPECT_EQ(element(), 255);
    void* const attribute = class_attr_get(c, "colortheme"_sym);
    ASSERT_TRUE(attribute);
    // Names come without their ending, the one from the package among the others, and readme.txt
    // is no theme.
    EXPECT_EQ(describe(attribute, "enumvals"), "sdefault sdusk sloud");
    EXPECT_EQ(describe(attribute, "label") + describe(attribute, "category") +
                  describe(attribute, "style") + describe(attribute, "basic"),
              "s\"Color Theme\"sInterfacesenuml1");
    // Played in order: a name without a file is kept by the attribute but changes no colour, so
    // the third row still expects the values of dusk, 51 and 0.2.
    const std::tuple<const char*, const char*, double> choices[] = {
        {"loud", "0 0 0.4 1 / 9", 102},
        {"dusk", "0 0 0.2 1 / 9", 51},
        {"no such", "0 0 0.2 1 / 9", 51},
        {"default", "0 0 1 1 / 9", 255}};
    for (const auto& [name, blue, part] : choices) {
        object_attr_setsym(zub, "colortheme"_sym, gensym(name));
        EXPECT_EQ(color("sky"), blue);
        EXPECT_EQ(element(), part);
        EXPECT_EQ(describe(zub, "colortheme"), std::string("s") + name);
    }
    object_attr_setsym(zub, "colortheme"_sym, ps_);
    EXPECT_EQ(describe(zub, "colortheme"), "sdefault");
    object_free(zub);
    g_upcalls.packages_createsubpathlist = packages;

    // Where there are none, nothing is left to choose.
    static zubclass* const other =
        class_new("zubwithoutthemes", nullptr, nullptr, sizeof(object), nullptr, 0);
    "zub"_sym->thing = object_alloc(other);
    files.write("empty/readme.txt", "");
    jcolor_initthemes(files.id("empty"));
    EXPECT_EQ(color("sky"), "0 0 1 1 / 9");
    void* const lonely = class_attr_get(other, "colortheme"_sym);
    ASSERT_TRUE(lonely);
    EXPECT_EQ(describe(lonely, "enumvals") + describe(lonely, "style") + describe(lonely, "basic"),
              "l1");
    object_free("zub"_sym->thing);
    "zub"_sym->thing = before;
}

// Themes are changed while one plays.
TEST_F(Themes, GiveBackWhatTheyTook) {
    keep_defaults();
    const TestFolder files;
    for (const char* const name : {"one", "two"})
        read_color((R"({"id": ")" + std::string(name) + R"(", "oncolor": [0, 0, 1]})").c_str());
    EXPECT_FALSE(keeps_something(
        [&] { jcolor_savetheme("mine.zubtheme", files.id(), JCOLOR_STYLEDEFAULTS); }));
    EXPECT_FALSE(keeps_something(
        [&] { jcolor_loadtheme("mine.zubtheme", files.id(), JCOLOR_STYLEDEFAULTS); }));
    _jpatcher* const p = new_patcher();
    EXPECT_FALSE(keeps_something([p] {
        _jrgba color;
        object_attr_getjrgba(p, "editing_bgcolor"_sym, &color);
    }));
    // Made once, outside the part that is watched. Its objects have room for one pointer behind
    // the object header, and class_obexoffset_set says where that is.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("colored", nullptr, nullptr, sizeof(object) + sizeof(void*), nullptr, 0);
        class_obexoffset_set(made, sizeof(object));
        return made;
    }();
    // The second link replaces the first on the same attribute, and the object is freed while
    // linked: both ways of ending a link have to give back what it took.
    EXPECT_FALSE(keeps_something([] {
        void* const x = object_alloc(c);
        for (symbol* const color : {"one"_sym, "two"_sym})
            jcolor_linkcolor(x, color, "color"_sym);
        object_free(x);
    }));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
