/*
 * These tests save patchers and check what comes out, as a file, as text, as a dictionary or as
 * window messages. Most build a patcher from JSON, save it into a temporary folder of the test's
 * own, and then read the bytes or load the file again and compare. Others look at what saving does
 * besides: which boxes are told, whether the patcher counts as changed, and what is left when the
 * disk is full, memory runs out or the patcher goes away halfway. The last test changes a user's
 * default and watches which boxes follow it and which write a value of their own.
 */
#include "kernel/attributes/attributes.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/defaults.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/savedsettings.h"
#include "platform/desktop.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/unsaved.h"
#include "tests/support/failing.h"
#include "tests/support/insisting.h"
#include "tests/support/kept.h"
#include "tests/support/usednames.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/json.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <set>

// Gives each test a fresh folder, known both as a filesystem path for reading and as a path id for
// jpatcher_saveto, so tests can use the same file name without meeting each other's files.
class Saving : public PatcherTest {
protected:
    // mkdtemp writes the final name into its argument, which is why name is an array and not a
    // pointer to a literal. canonical() resolves symbolic links, as /tmp may be one, so that
    // folder can be compared with the path a patcher reports for its file.
    void SetUp() override {
        PatcherTest::SetUp();
        char name[] = "/tmp/zub_test.XXXXXX";
        folder = std::filesystem::canonical(mkdtemp(name));
        char pathname[PATH_NAME_SIZE], rest[FILE_NAME_SIZE];
        path_fromabsolutesystempath(folder.c_str(), pathname);
        // Turns the folder into the id that saving takes. A failed assertion here keeps the test
        // body from running with id still 0.
        ASSERT_EQ(path_frompathname(pathname, &id, rest), 0);
    }
    // The base class finishes first, while the folder and its files still exist, and only then is
    // the folder deleted with all it holds.
    void TearDown() override {
        PatcherTest::TearDown();
        std::filesystem::remove_all(folder);
    }
    // Binary mode leaves the bytes as they are on disk, so two reads can be compared exactly. A
    // file that can't be opened gives an empty string, not an error.
    std::string read(const char* name) const {
        std::ifstream file(folder / name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // Loads a saved file as a second patcher. Files hold the patcher under the key "patcher",
    // while new_patcher() wants the inner dictionary alone, so that part is written out as JSON
    // again. Only d is freed, and not before inner has been used.
    _jpatcher* reopen(const char* name) {
        _dictionary* const d = parse(read(name).c_str());
        void* inner = nullptr;
        dictionary_getdictionary(d, "patcher"_sym, &inner);
        _jpatcher* const p = new_patcher(json((_dictionary*)inner).c_str());
        object_free(d);
        return p;
    }

    std::filesystem::path folder;
    // Stands for folder in calls to jpatcher_saveto, which get a bare file name beside it.
    t_pathid id = 0;
};

// A patcher full of things that are easy to lose: a key no version here knows, a box whose class
// is missing, attributes of odd types, a subpatcher, and text with quotes, "$1" and ";" in it. Two
// cords join the same outlet and inlet and differ only in "hidden", "glow" and "disabled", and
// they end at a box that claims to have no inlets.
static const char* const s_patcher = R"({"fileversion": 1, "openrect": [100, 100, 0, 0],
    "title": "Verse", "gridonopen": 2, "showrootpatcherontab": 0, "newkey": {"of": ["a", "later", "version"]},
    "parameters": {"obj-1": ["gain", "gain", 0]}, "boxgroups": [{"boxes": ["obj-1", "obj-2"]}],
    "dependencies": [{"name": "a.wav", "type": "WAVE"}],
    "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "p \"a b\" c", "patching_rect": [1, 2, 90, 22],
                 "patcher": {"boxes": [{"box": {"zubclass": "inlet", "id": "obj-5"}}], "lines": []}}},
        {"box": {"zubclass": "warpslider", "id": "obj-2", "patching_rect": [9, 9, 90, 22],
                 "numinlets": 0, "numoutlets": 0, "depth": 3, "items": ["one"], "shape": [0.5, 1], "hint": "h\"\\x",
                 "text": "keeps", "data": {"deep": [{"a": 1}]}, "style": "dark"}},
        {"box": {"zubclass": "testbox", "id": "obj-3", "patching_rect": [9, 9, 90, 22], "hidden": 1, "style": "light", "parameter_enable": 1, "glow": [2],
                 "saved_attribute_attributes": {"valueof": {"parameter_longname": "Gain"}}}},
        {"box": {"zubclass": "inlet", "id": "obj-4", "comment": "$1", "hint": ";", "glow": {"on": 1},
                 "patching_rect": [9, 9, 30, 30]}}],
    "lines": [{"patchline": {"source": ["obj-3", 1], "destination": ["obj-3", 0], "midpoints": [1, 2, 3, 4]}},
              {"patchline": {"source": ["obj-3", 0], "destination": ["obj-2", 0], "hidden": 1, "glow": 3}},
              {"patchline": {"source": ["obj-3", 0], "destination": ["obj-2", 0], "disabled": 1}}]})";

// Each load turns the order of the cords around.
static std::string without_lines(std::string text) {
    // Cuts from each "lines":[{ to the first }] after it. An empty list doesn't match and stays,
    // and each pass removes what it found, so the loop ends. The pattern has no blanks, so it fits
    // the text of saved() but not that of files, which have blanks around the colon.
    for (size_t at; (at = text.find("\"lines\":[{")) != std::string::npos;)
        text.erase(at, text.find("}]", at) + 2 - at);
    return text;
}

// The boxes are told while a file is written, and not when the same patcher is merely turned into
// text.
TEST_F(Saving, TellsEachBoxOfTheFileOnce) {
    _jpatcher* const p = new_patcher();
    new_box(p, R"({"id": "outer"})");
    _jpatcher* const inner = new_subpatcher(p, "{}", R"({"id": "around"})");
    new_box(inner, R"({"id": "inner"})");
    // Empties the record, so that what making the boxes left there isn't taken for part of the
    // save.
    banged();
    EXPECT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id, 0), 0);
    // What is inside a subpatcher comes before the box around it, and the box made last before the
    // one made first: "inner", "around", "outer".
    EXPECT_EQ(banged(), "savebang inner\nsavebang around\nsavebang outer");
    saved(p); // for a copy or a snapshot
    EXPECT_EQ(banged(), "");
}

// Takes the text of a patcher before saving and again after a trip through a file. Apart from the
// order of cords, both have to be the same.
TEST_F(Saving, ChangesNothingButTheOrderOfCords) {
    _jpatcher* const p = new_patcher(s_patcher);
    const std::string first = saved(p);
    EXPECT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id, 0), 0);
    _jpatcher* const again = reopen("verse.zubpat");
    const std::string second = saved(again);
    EXPECT_EQ(without_lines(second), without_lines(first));
    // without_lines() has taken the cords out of the comparison above. The same length shows that
    // none of them was lost or gained anything on the way.
    EXPECT_EQ(second.size(), first.size());
    _dictionary* const d = parse(second.c_str());
    const char* const kept[] = {R"("newkey":{"of":["a","later","version"]})",
                                R"("parameters":{"obj-1":["gain","gain",0]})",
                                R"("boxgroups":[{"boxes":["obj-1","obj-2"]}])",
                                R"("dependencies":[{"name":"a.wav","type":"WAVE"}])",
                                R"("zubclass":"warpslider")",
                                R"("depth":3)",
                                R"("shape":[0.5,1])",
                                R"("data":{"deep":[{"a":1}]})",
                                R"("text":"keeps")",
                                R"("style":"dark")",
                                R"("items":["one"])",
                                R"("showrootpatcherontab":0)",
                                R"("style":"light")",
                                R"("parameter_enable":1)",
                                R"("glow":[2])",
                                R"({"valueof":{"parameter_longname":"Gain"}})",
                                R"("comment":"$1")",
                                R"("hint":"\u003b")",
                                R"("glow":{"on":1})",
                                R"("glow":3)",
                                R"("disabled":1)",
                                R"("hint":"h\"\\x")",
                                R"("numinlets":0)",
                                R"("text":"p \"a b\" c")",
                                R"("dependency_cache":[])"};
    for (const char* part : kept)
        EXPECT_NE(second.find(part), std::string::npos) << part << "\n" << second;
    object_free(d);
    posted();
}

// What damaged files and later versions hold, where objects might be taken for pointers or lost.
TEST_F(Saving, KeepsOddValuesAsOftenAsItIsDone) {
    // Each line ends with the value that is looked for after the rounds below, so a new case has
    // to put its interesting value last.
    const char* const boxes[] = {
        R"({"zubclass":"warpslider","frozen_box_attributes":["depth"],"depth":3})",
        R"({"zubclass":"warpslider","frozen_box_attributes":[["a"],"depth",{"b":1}]})",
        R"({"zubclass":"warpslider","numoutlets":2,"outlettype":[["a","b"],"int"]})",
        R"({"zubclass":"warpslider","valueof":[1]})",
        R"({"zubclass":"newobj","text":"warp","outlettype":[["a"]],"numoutlets":1})",
        R"({"zubclass":"newobj","text":"p","patcher":{"boxes":[],"snippetinfo":{"tags":"a","description":"b"}}})",
        R"({"zubclass":"testbox","instance_attributes":{"depth":1},"depth":{"a":[2]}})",
    };
    for (const char* box : boxes) {
        SCOPED_TRACE(box);
        std::string text = std::string(R"({"patcher":{"boxes":[{"box":)") + box + "}]}}", first;
        // Each round loads what the round before has saved. The first save may add keys that the
        // short input lacks, so its text is the measure, and three more rounds must neither add to
        // it nor take from it.
        for (int i = 0; i < 4; ++i) {
            _dictionary* const d = parse(text.c_str());
            void* inner = nullptr;
            dictionary_getdictionary(d, "patcher"_sym, &inner);
            atom argument;
            atom_setobj(&argument, inner);
            void* const p = object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &argument);
            // The dictionary goes before the patcher is saved, so whatever the patcher keeps of it
            // must outlive it.
            object_free(d);
            text = saved(p);
            object_free(p);
            if (!i)
                first = text;
        }
        EXPECT_EQ(text, first);
        // Every value of the box is still there.
        const std::string last = strrchr(box, ':');
        // The piece runs from the last colon to the next brace. For "depth":3} it is :3, and for
        // "depth":{"a":[2]}} it is :[2].
        EXPECT_NE(text.find(last.substr(0, last.find('}'))), std::string::npos) << text;
    }
    posted();
}

// Files are written box by box, with the same bytes as from one dictionary.
TEST_F(Saving, WritesEachBoxAsItsDictionaryWouldBe) {
    // The steps build on one another in the same patcher: nothing inside, then a box with text to
    // escape, then a box two subpatchers deep, then two cords into one inlet. After each one the
    // two ways of writing must agree to the byte.
    _jpatcher* const p = new_patcher(R"({"rect": [10, 20, 300, 200], "title": "a \"b\" $1"})");
    for (int step = 0; step < 4; ++step) {
        SCOPED_TRACE(step);
        if (step == 1)
            new_box(p, R"({"zubclass": "newobj", "text": "warp 1.5 $2 \\, x", "varname": "osc"})");
        if (step == 2)
            new_box(new_subpatcher(new_subpatcher(p)), R"({"hint": "deep\n\tinside"})");
        if (step == 3) {
            _jbox *const from = new_box(p), *const to = new_box(p);
            jpatcher_doconnectobj(p, from, 0, to, 0);
            jpatcher_doconnectobj(p, from, 1, to, 0);
        }
        // The handle starts empty, so savetohandle has to make it as large as the text needs.
        const sysmem_handle text = sysmem_newhandle(0);
        object_method(p, "savetohandle"_sym, text);
        _dictionary* const whole = dictionary_new();
        // The other way: the whole patcher goes into one dictionary first, and a plain JSON writer
        // turns that into the expected text.
        ASSERT_EQ(jpatcher_appendtodictionary(p, whole), 0);
        jsonwriter* const writer = jsonwriter_new();
        char** expected = nullptr;
        jsonwriter_writedictionary(writer, whole);
        jsonwriter_getoutput(writer, &expected);
        EXPECT_STREQ(*text, *expected);
        object_free(writer);
        object_free(whole);
        sysmem_freehandle(text);
    }
}

// The boxes at 100.9 and 101.1 are so close that rounding would put both at 101. The cord to the
// one further right has order 0, and that must hold although the positions go through a file.
TEST_F(Saving, KeepsTheOrderOfCordsToNeighbours) {
    const char* const text = R"({"boxes": [
        {"box": {"zubclass": "testbox", "id": "obj-1", "patching_rect": [0, 0, 50, 20]}},
        {"box": {"zubclass": "testbox", "id": "obj-2", "patching_rect": [100.9, 90, 50, 20]}},
        {"box": {"zubclass": "testbox", "id": "obj-3", "patching_rect": [101.1, 90, 50, 20]}}],
        "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 0], "order": 1}},
                  {"patchline": {"source": ["obj-1", 0], "destination": ["obj-3", 0], "order": 0}}]})";
    _jpatcher* p = new_patcher(text);
    for (int i = 0; i < 3; ++i) {
        // Asked of the first patcher and again after each of the next two loads, so a small shift
        // that adds up from save to save would show as well.
        outlet* const from = jbox_getoutlet(jpatcher_getboxfromid(p, "obj-1"_sym), 0);
        EXPECT_EQ(outlet_getorder(from, jbox_getinlet(jpatcher_getboxfromid(p, "obj-3"_sym), 0)),
                  0);
        EXPECT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id, 0), 0);
        p = reopen("verse.zubpat");
    }
}

TEST_F(Saving, NamesASnippetAfterItsFile) {
    const std::string text = R"({"patcher": {"boxes": []}})";
    // The content has no "snippetinfo", so the name can come only from the file name, less its
    // extension: "foo.zubsnip" gives "foo".
    auto* const p = (_jpatcher*)jpatcher_load_frombuffer("foo.zubsnip", id, text.c_str(),
                                                         (long)text.size(), 0, nullptr);
    ASSERT_TRUE(p);
    EXPECT_NE(saved(p).find(R"("snippetinfo":{"name":"foo"})"), std::string::npos) << saved(p);
    EXPECT_STREQ(p->name->name, "foo");
    object_free(p);
}

// The argument 5 takes the place of #1 when the patcher is loaded. What is saved has to say #1
// again, or the next load with another argument would still get 5.
TEST_F(Saving, GivesMissingObjectsTheirPlaceholdersBack) {
    _jpatcher* const p = new_patcher(R"({"arguments": [5], "boxes": [
        {"box": {"zubclass": "warpslider", "id": "obj-1", "depth": "#1", "shape": ["#1", 2]}},
        {"box": {"zubclass": "newobj", "id": "obj-2", "text": "warp #1", "shape": ["#1"]}}]})");
    // This id is that of a box and hides the folder's id of the fixture. One box names a missing
    // class itself, the other names it in the text of a newobj.
    for (const char* id : {"obj-1", "obj-2"}) {
        _jbox* const box = jpatcher_getboxfromid(p, gensym(id));
        EXPECT_EQ(saved_box(box, "replaced_args"), "");
        // Five characters are just ["#1" and so fit both boxes, though the first has a 2 after it
        // and the second ends there.
        EXPECT_EQ(saved_box(box, "shape").substr(0, 5), R"(["#1")");
    }
    EXPECT_EQ(saved_box(jpatcher_getboxfromid(p, "obj-1"_sym), "depth"), R"("#1")");
    posted();
}

// Without boxes inside, each key found belongs to the patcher itself and not to something it
// contains.
TEST_F(Saving, WritesKeysInTheirOrder) {
    _jpatcher* const p = new_patcher(R"({"openrect": [0, 0, 0, 0]})");
    const std::string text = saved(p);
    size_t before = 0;
    for (const char* key : {"fileversion",
                            "appversion",
                            "classnamespace",
                            "rect",
                            "bglocked",
                            "openinpresentation",
                            "default_fontsize",
                            "default_fontface",
                            "default_fontname",
                            "gridonopen",
                            "gridsize",
                            "gridsnaponopen",
                            "objectsnaponopen",
                            "statusbarvisible",
                            "toolbarvisible",
                            "lefttoolbarpinned",
                            "bottomtoolbarpinned",
                            "toolbars_unpinned_last_save",
                            "tallnewobj",
                            "boxanimatetime",
                            "enablehscroll",
                            "enablevscroll",
                            "devicewidth",
                            "description",
                            "digest",
                            "tags",
                            "subpatcher_template",
                            "assistshowspatchername",
                            "boxes",
                            "lines",
                            "dependency_cache"}) {
        // The quote in front matters: it keeps "rect" from being found at the end of "openrect".
        const size_t at = text.find("\"" + std::string(key) + "\":");
        EXPECT_NE(at, std::string::npos) << key;
        EXPECT_GT(at, before) << key;
        // A missing key leaves npos here, and as nothing is greater than that, the keys after it
        // fail too. The first key reported is the one to look at.
        before = at;
    }
    // An openrect of zeros was given and is left out like the rest, which were not given at all.
    for (const char* absent : {"openrect", "visible", "title", "globalpatchername", "showontab"})
        EXPECT_EQ(text.find("\"" + std::string(absent) + "\":"), std::string::npos) << absent;
}

// What the inspector shows as saved is, and has a place of its own in files.
TEST_F(Saving, CoversEveryAttributeThatSaysSo) {
    int place = 0;
    // Places count 1, 2, 3 in the order of the list, so one put in the middle moves all those
    // after it.
    for (const savedsetting& each : saved_settings())
        EXPECT_EQ(each.entry.place, ++place) << each.key->name;
    // The place, the colours and the snapshots have writers of their own.
    const std::set<std::string> others{"filepath", "openrect", "autosave"};
    _jpatcher* const p = new_patcher();
    long count = 0;
    symbol** names = nullptr;
    ASSERT_EQ(object_attr_getnames(p, &count, &names), 0);
    for (long i = 0; i < count; ++i) {
        const bool saved = object_attr_attr_get(p, names[i], "selfsave"_sym) ||
                           object_attr_attr_get(p, names[i], "save"_sym);
        const auto& all = saved_settings();
        const bool listed = std::any_of(all.begin(), all.end(), [=](const savedsetting& each) {
            return each.attribute == names[i];
        });
        const bool color = object_attr_attr_getsym(p, names[i], "style"_sym) == "rgba"_sym;
        // One direction: an attribute that says it is saved must be in the list, be a colour, or
        // be one of the three named above.
        EXPECT_TRUE(!saved || listed || color || others.count(names[i]->name)) << names[i]->name;
        // The inspector shows in italics what no file holds.
        const bool hidden = object_attr_attr_getlong(p, names[i], "invisible"_sym) != 0;
        // The other direction: a listed attribute must say that it is saved, unless the inspector
        // doesn't show it.
        EXPECT_TRUE(saved || !listed || hidden) << names[i]->name;
    }
    // Frees the array of names. The symbols in it are not freed.
    sysmem_freeptr(names);
}

TEST_F(Saving, TellsWhichWindowsInsideAreOpen) {
    _jpatcher* const p = new_patcher(s_patcher);
    show(p);
    // The patcher's own window is open by now, yet nothing is written about it. Only a window
    // inside, as that of obj-1 below, gets the key.
    EXPECT_EQ(saved(p).find("\"visible\""), std::string::npos);
    show((_jpatcher*)jbox_get_object(jpatcher_getboxfromid(p, "obj-1"_sym)));
    EXPECT_NE(saved(p).find("\"visible\":1"), std::string::npos);
    posted();
}

// A clock may ask and tell a closed window the same for hours.
TEST_F(Saving, KeepsTheLastWordOfEachKindForAClosedWindow) {
    _jpatcher* const p = new_patcher();
    // Of these nine, four remain. A later message takes the place of an earlier one of its kind
    // and moves to the end: the first size, the first exec and the first "flags nogrow" go. The
    // two flags count as different kinds, and the get messages are questions with nothing to keep.
    for (const char* const each :
         {"size 1 2 3 4", "flags nogrow", "exec", "getflags", "flags float", "flags nogrow",
          "size 5 6 7 8", "exec", "getwindowrect"}) {
        long count = 0;
        atom* atoms = nullptr;
        atom_setparse(&count, &atoms, each);
        object_method_typed(p, "window"_sym, count, atoms, nullptr);
        sysmem_freeptr(atoms);
    }
    binbuf* const messages = binbuf_new();
    object_method(p, "savewindow"_sym, messages, "#Q"_sym);
    sysmem_handle text = sysmem_newhandle(0);
    long size = 0;
    binbuf_totext(messages, text, &size);
    // The length comes from binbuf_totext, so nothing here relies on a zero at the end of the
    // handle.
    std::string saved(*text, (size_t)size);
    sysmem_freehandle(text);
    object_free(messages);
    // The text of a binbuf ends its lines with carriage returns.
    std::replace(saved.begin(), saved.end(), '\r', '\n');
    EXPECT_EQ(saved, "#Q window flags float;\n#Q window flags nogrow;\n"
                     "#Q window size 5 6 7 8;\n#Q window exec;\n");
}

// The whole box is compared, so any attribute written at its default would break the test. Hiding
// the box then shows that a value other than the default does get written.
TEST_F(Saving, LeavesOutDefaults) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, R"({"patching_rect": [1, 2, 30, 40]})");
    EXPECT_EQ(saved_box(box), R"({"zubclass":"testbox","id":"obj-1","numinlets":1,"numoutlets":2,)"
                              R"("outlettype":["",""],"patching_rect":[1.0,2.0,30.0,40.0]})");
    jbox_set_hidden(box, 1);
    EXPECT_EQ(saved_box(box, "hidden"), "1");
}

// Follows the mark for unsaved changes through edits and saves, both in the patcher and in a
// subpatcher that has no file.
TEST_F(Saving, MakesThePatcherClean) {
    _jpatcher* const p = new_patcher(s_patcher);
    auto* const inner = (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(p, "obj-1"_sym));
    edit(inner);
    edit(p);
    EXPECT_TRUE(jpatcher_getdirty(p));
    EXPECT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id, 0), 0);
    EXPECT_FALSE(jpatcher_getdirty(p));
    EXPECT_STREQ(p->filename->name, "verse.zubpat");
    EXPECT_EQ(jpatcher_getfilepath(p)->name, "Root:" + (folder / "verse.zubpat").string());

    // A subpatcher without a file saves the one around it, under whatever name.
    edit(inner);
    // A change inside makes the outer patcher dirty, since its file is the one that holds the
    // subpatcher.
    EXPECT_TRUE(jpatcher_getdirty(p));
    EXPECT_EQ(jpatcher_saveto(inner, nullptr, "verse.zubpat", id, SAVETO_OWNFILE), 0);
    EXPECT_FALSE(jpatcher_getdirty(p));
    // The missing slider is in the outer patcher and not in inner, so finding it proves that the
    // whole file was written.
    EXPECT_NE(read("verse.zubpat").find("warpslider"), std::string::npos);

    // An object says that what it keeps has changed.
    jpatcher_set_dirty(inner, 1);
    EXPECT_TRUE(jpatcher_getdirty(p));
    EXPECT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id, 0), 0);
    EXPECT_FALSE(jpatcher_getdirty(p));

    // In the middle of a step, as while a colour is dragged, which is undone then.
    jpatchercontroller_begintransaction(p->controller, "drag");
    atom title;
    atom_setsym(&title, "half"_sym);
    jpatchercontroller_setpatcherattr(p->controller, "title"_sym, 1, &title);
    EXPECT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id, 0), 0);
    EXPECT_FALSE(jpatcher_getdirty(p)); // or closing would ask again and again
    jpatchercontroller_endtransaction(p->controller);
    jpatchercontroller_undo(p->controller);
    EXPECT_NE(read("verse.zubpat").find("half"), std::string::npos);
    EXPECT_NE(p->title, "half"_sym);
    EXPECT_TRUE(jpatcher_getdirty(p));
    EXPECT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id, 0), 0);
    EXPECT_FALSE(jpatcher_getdirty(p));
    posted();
}

// The level is set on the outer patcher, which a file for inner alone doesn't contain. It is
// therefore written into that file as inner's own, while inner in memory keeps its 0.
TEST_F(Saving, KeepsHowLoudASubpatcherWasInAFileOfItsOwn) {
    _jpatcher* const p = new_patcher(s_patcher);
    auto* const inner = (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(p, "obj-1"_sym));
    object_attr_setfloat(p, "outputlevel"_sym, -20);
    EXPECT_EQ(jpatcher_saveto(inner, nullptr, "inner.zubpat", id, 0), 0);
    EXPECT_NE(read("inner.zubpat").find("\"outputlevel\" : -20.0"), std::string::npos);
    EXPECT_EQ(object_attr_getfloat(inner, "outputlevel"_sym), 0);
    posted();
}

// The dialog function below captures nothing, so the patcher it frees has to reach it through a
// static variable.
static void* s_disposed;

// A clock may dispose of it while the user thinks about a name.
TEST_F(Saving, EndsWithThePatcher) {
    _jpatcher* const p = new_patcher(s_patcher);
    s_disposed = p;
    posted();
    const KeptDesktop desktop;
    // Answers with a name but frees the patcher before returning, so writeas gets a good answer
    // for a patcher that is gone. It must end there without posting anything.
    g_desktop.savefile = [](char* name, short*, uint32_t*, const uint32_t*, long, short,
                            const char*, const char*, const char*, long) -> long {
        strcpy(name, "verse.zubpat");
        return object_free(s_disposed), 0;
    };
    object_method_typed(p, "writeas"_sym, 0, nullptr, nullptr);
    EXPECT_EQ(posted(), "");
}

// Repeats each way of saving and asks whether something stays behind, also when saving fails.
TEST_F(Saving, GivesBackWhatItTakes) {
    use_up_names();
    const char* const content = R"({"boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "nobody knows this", "varname": "first"}},
        {"box": {"zubclass": "newobj", "id": "p", "text": "p inner", "patcher": {"boxes": []}}}],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["p", 0]}}],
        "styles": [{"name": "loud", "default": {"fontsize": [20.0]}}]})";
    _jpatcher* const p = new_patcher(content);
    // Saves once before measuring, so that what is made only at the first save doesn't count as
    // kept.
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "often.zubpat", id, 0), 0);
    const std::pair<const char*, std::function<void()>> calls[] = {
        {"a file", [&] { jpatcher_saveto(p, nullptr, "often.zubpat", id, 0); }},
        {"a dictionary",
         [&] {
             _dictionary* const d = dictionary_new();
             jpatcher_appendtodictionary(p, d);
             object_free(d);
         }},
        {"a file that can't be written",
         [&] {
             // The folder "none" doesn't exist, so this save fails each time. Its message is taken
             // away inside the call, or the messages themselves would pile up and count as kept.
             jpatcher_saveto(p, nullptr, "none/often.zubpat", id, 0);
             posted();
         }},
    };
    for (const auto& [what, call] : calls)
        EXPECT_FALSE(keeps_something(call, 20)) << what;
}

// A failed save must leave three things as they were: the bytes of the old file, the mark for
// unsaved changes, and a savepath of 0.
TEST_F(Saving, LeavesTheOldFileWhenTheDiskIsFull) {
    _jpatcher* const p = new_patcher(s_patcher);
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id, 0), 0);
    const std::string old = read("verse.zubpat");
    edit(p);
    jbox_set_hidden(jpatcher_getnthobject(p, 0), 0);
    // Drops earlier messages, as the one about the full disk is compared word for word at the end.
    posted();
    {
        // The disk is full only within these braces. The checks after them run under normal
        // conditions.
        const FullDisk full(1);
        EXPECT_NE(jpatcher_saveto(p, nullptr, "verse.zubpat", id, 0), 0);
    }
    EXPECT_EQ(read("verse.zubpat"), old);
    EXPECT_TRUE(jpatcher_getdirty(p));
    EXPECT_EQ(p->savepath, 0);
    EXPECT_EQ(posted(), "jpatcher_saveto: error -34 writing verse.zubpat: the disk is full");
}

TEST_F(Saving, WritesNoFileWithoutABoxWhenMemoryRunsOut) {
    _jpatcher* const p = new_patcher(s_patcher);
    const std::string whole = saved(p);
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id, 0), 0);
    const std::string old = read("verse.zubpat");
    // The patcher doesn't change in between, so the file must read the same whether a save
    // succeeds or gives up. A save that went on without a box would differ. That is why its result
    // isn't looked at.
    for_each_failing_allocation([&] {
        jpatcher_saveto(p, nullptr, "verse.zubpat", id, 0);
        // Compared inside ASSERT_TRUE, so a failure doesn't print two whole files. It leaves only
        // this call of the lambda, not the test.
        ASSERT_TRUE(read("verse.zubpat") == old);
    });
    posted();
}

// Defaults that users change.

TEST_F(Saving, FollowsTheUsersDefaults) {
    // The class is registered once for the process and kept here, so running the test again in the
    // same process doesn't register it twice.
    static zubclass* c;
    if (!c) {
        struct tinted {
            // The box must be the first member, since the same pointer is used as a tinted, as a
            // box and as an object, and jbox_free gets it too.
            _jbox box;
            long tint;
        };
        // The plus turns the lambda into a plain function pointer, which can be cast to method. It
        // can use c without capturing it because c is static.
        static const auto make = +[](symbol*, long argc, atom* argv) -> void* {
            auto* const x = (tinted*)object_alloc(c);
            jbox_new(&x->box, 0, argc, argv);
            x->box.firstin = &x->box.header;
            // Reads the box's saved values, such as "tint": 5, after jbox_new has set up the box
            // and before jbox_ready ends its making.
            attr_dictionary_process(x, object_dictionaryarg(argc, argv));
            jbox_ready(&x->box);
            return x;
        };
        c = class_new("tinted", (method)make, (method)jbox_free, sizeof(tinted), nullptr,
                      ATYPE_GIMME, 0);
        c->flags |= CLASS_FLAG_NEWDICTIONARY;
        jbox_initclass(c, 0);
        class_addattr(
            c, attr_offset_new("tint", "long"_sym, 0, nullptr, nullptr, offsetof(tinted, tint)));
        class_attr_addattr_parse(c, "tint", "save", "long"_sym, 0, "1");
        // Lets users change the default, which starts at 3. It appears among the defaults as class
        // and attribute joined, "tinted_tint".
        class_attr_addattr_parse(c, "tint", "defaultname", "long"_sym, 0, "3");
        class_register("box"_sym, c);
    }
    _jpatcher* const p = new_patcher();
    // One box says nothing about its tint and follows the default; the other has a 5 of its own.
    // Only the 5 is saved.
    _jbox* const plain = new_box(p, "{}", "tinted");
    _jbox* const own = new_box(p, R"({"tint": 5})", "tinted");
    EXPECT_EQ(object_attr_getlong(plain, "tint"_sym), 3);
    EXPECT_EQ(saved_box(plain, "tint"), "");
    EXPECT_EQ(saved_box(own, "tint"), "5");

    void* const defaults = defaults_getinstance();
    object_attr_setlong(defaults, "tinted_tint"_sym, 4);
    // The box that follows goes from 3 to 4 at once and still writes nothing, while the other
    // keeps its 5.
    EXPECT_EQ(object_attr_getlong(plain, "tint"_sym), 4);
    EXPECT_EQ(object_attr_getlong(own, "tint"_sym), 5);
    EXPECT_EQ(saved_box(plain, "tint"), "");
    EXPECT_EQ(object_attr_getlong(new_box(p, "{}", "tinted"), "tint"_sym), 4); // as when it is read

    // Within a transaction the boxes wait: the tint stays 4 through 7, 8 and 9, and is 9 when the
    // transaction ends.
    defaults_update_transaction_begin(defaults);
    for (long value : {7, 8, 9})
        object_attr_setlong(defaults, "tinted_tint"_sym, value);
    EXPECT_EQ(object_attr_getlong(plain, "tint"_sym), 4);
    defaults_update_transaction_end(defaults);
    EXPECT_EQ(object_attr_getlong(plain, "tint"_sym), 9);

    const InsistingUser user;
    atom result;
    // Puts the default back to 3, for the box that is already there and for new ones. The test can
    // then start from 3 again if it is repeated.
    object_method_typed(defaults, "defaultdefaults"_sym, 0, nullptr, &result);
    EXPECT_EQ(object_attr_getlong(plain, "tint"_sym), 3);
    EXPECT_EQ(object_attr_getlong(new_box(p, "{}", "tinted"), "tint"_sym), 3);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
