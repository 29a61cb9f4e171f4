// Patchers that new ones begin with.
#include "app/zubobject.h"
#include "files/paths/writingthread.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/defaults/templates.h"
#include "patcher/functions.h"
#include "patcher/saving/patcherfile.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/menus/enumeration.h"
#include "ui/menus/interfacefile.h"
#include "ui/menus/jmenu.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jpatcher.h"
#include "zub/json.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <set>
#include <thread>
#include <utility>

namespace fs = std::filesystem;

using Templates = ViewTest;

// Of someone who never had a folder for the program's things.
TEST_F(Templates, AreSavedForTheUserAndOfferedAtOnce) {
    // HOME has to be set, since a path can't be made from a null pointer, and its Documents folder
    // is deleted with all it holds, here and again at the end.
    const fs::path documents = fs::path(getenv("HOME")) / "Documents";
    fs::remove_all(documents);
    fs::create_directories(documents);

    _jpatcher* const patcher = new_patcher();
    _rect place{300, 200, 500, 400};
    new_box(patcher, "viewbox", R"({"id": "obj-1", "patching_rect": [10, 10, 50, 20]})");
    jpatcher_set_defrect(patcher, &place);
    templates_savepatcher(patcher, gensym("sketch"), 0);
    // The lookups below read the folder on disk, so the writing has to be finished before they
    // start.
    writing_finish();

    long count = 0;
    symbol** names = nullptr;
    templates_getfilenames(&count, &names);
    // Equal names share one symbol, so comparing pointers is enough. A count of exactly 1 fails
    // for a missing name as well as for one listed twice. The array belongs to the caller, who
    // frees it.
    EXPECT_EQ(std::count(names, names + count, gensym("sketch")), 1);
    sysmem_freeptr(names);
    auto* const made = (_jpatcher*)templates_load(gensym("sketch"));
    ASSERT_TRUE(made);
    EXPECT_TRUE(jpatcher_get_firstobject(made));
    // Overwrites the rectangle that was saved. The template was stored at 300, 200 with a width of
    // 500 and has to come back at 0, 0 with the width unchanged.
    jpatcher_get_defrect(made, &place);
    EXPECT_EQ(place.x + place.y, 0) << "its window would cover that of the last one";
    EXPECT_EQ(place.width, 500);
    object_free(made);
    fs::remove_all(documents);
}

TEST_F(Templates, AreListedAgainWhenAFileIsAddedByHand) {
    const fs::path documents = fs::path(getenv("HOME")) / "Documents";
    fs::remove_all(documents);
    fs::create_directories(documents);
    // The command below has "zub" as its enumtarget, so that object is made before the menus are
    // read.
    m_obj_init();
    jmenu_init();
    // Static because the function below has to convert to a plain function pointer, which a lambda
    // with captures can't do.
    static int listed = 0;
    // The replacement builds no menu and only counts how often one is listed. The previous
    // function is kept for the end of the test, since the table of upcalls is global.
    const auto before = std::exchange(g_upcalls.jmenu_enumerate_path,
                                      [](void*, void*, short, long, long (*)(uint32_t, const char*),
                                         void*, _hashtab*, const char*) { ++listed; });
    jsonreader* const reader = jsonreader_new();
    atom menus;
    ASSERT_EQ(jsonreader_parse(reader, R"({
        "commands": [{"message": "template", "label": "New from Template", "enumtarget": "zub",
                      "enummsg": "listtemplates"}],
        "menus": [{"id": "templatetest", "label": "File", "commands": ["template"]}]})",
                               &menus),
              0);
    jmenu_interface_fromdictionary((_dictionary*)atom_getobj(&menus));
    object_free(atom_getobj(&menus));
    object_free(reader);

    // The folder appears after the menu, and is watched from then on.
    templates_savepatcher(new_patcher(), gensym("first"), 0);
    writing_finish();
    char folder[PATH_NAME_SIZE];
    ASSERT_EQ(path_toabsolutesystempath(templates_getlibrarypath(), nullptr, folder), 0);
    // Two clocks have to move here. The system needs real time to report a change in a folder,
    // while the program's own timers follow the time that the test passes to them. One call sleeps
    // for about 20 times 10 ms and empties the queue after each step.
    const auto settle = [&] {
        for (int i = 0; i < 20; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            pass_time(1000);
            sched_dequeue();
        }
    };
    // Ends with the first listing, or gives up after 50 rounds of about 0.2 seconds, which is some
    // 10 seconds.
    for (int i = 0; i < 50 && !listed; ++i)
        settle();
    // Late notices about the first file have to be counted before the number is taken. Otherwise
    // one of them could pass for the listing that the second file should cause.
    settle();
    const int shown = listed;
    EXPECT_GT(shown, 0);
    // Written past the program's own saving, so only the watching of the folder can bring about
    // another listing.
    std::ofstream(fs::path(folder) / "second.zubpat") << "{}";
    for (int i = 0; i < 50 && listed == shown; ++i)
        settle();
    EXPECT_GT(listed, shown);
    g_upcalls.jmenu_enumerate_path = before;
    // The command can still be looked up after this test, so its watchers are freed before their
    // folder goes, and the list is cleared because it would otherwise hold pointers to freed
    // objects.
    auto* const watchers = jcommand_lookup("template"_sym)->watchers;
    ASSERT_TRUE(watchers);
    for (object* const watcher : *watchers)
        object_free(watcher);
    watchers->clear();
    fs::remove_all(documents);
}

// As a file that is opened: parameters take their initial values, and all the rest hears once that
// it begins.
TEST_F(Templates, BeginAsFilesDo) {
    // Without a display the test ends here and counts as passed.
    if (!runs_on_display())
        return;
    const fs::path documents = fs::path(getenv("HOME")) / "Documents";
    fs::remove_all(documents);
    fs::create_directories(documents);
    start_objects();
    load_externals();
    // An earlier test in the same process may have made this object already.
    if (!"zub"_sym->thing)
        m_obj_init();
    _jpatcher* const original = new_patcher();
    new_box(original, "slider", R"({"id": "a", "parameter_enable": 1, "saved_attribute_attributes":
        {"valueof": {"parameter_initial_enable": 1, "parameter_initial": [42]}}})");
    new_box(original, "number", R"({"id": "b"})"); // what the slider plays
    new_box(original, "newobj", R"({"id": "c", "text": "loadbang"})");
    // The loadbang makes this send 0, the next box turns that into 1, and the 1 goes both to "e"
    // and back into the second inlet, which stores it without sending. A second loadbang would
    // therefore leave 2 in "e", so a 1 there means exactly one.
    new_box(original, "newobj", R"({"id": "d", "text": "int 0"})"); // counts
    new_box(original, "newobj", R"({"id": "f", "text": "+ 1"})");
    new_box(original, "number", R"({"id": "e"})");
    const auto box = [](_jpatcher* p, const char* id) {
        return jpatcher_getboxfromid(p, gensym(id));
    };
    // A cord is written as source, destination and inlet: "fd1" joins the first outlet of "f" to
    // the second inlet of "d".
    for (const char* const cord : {"ab0", "cd0", "df0", "fd1", "fe0"})
        jpatcher_connectobj(original, box(original, std::string(cord, 1).c_str()), 0,
                            box(original, std::string(cord + 1, 1).c_str()), cord[2] - '0', nullptr,
                            0, 0);
    templates_savepatcher(original, gensym("sketch"), 0);
    writing_finish();
    // The ways of making a patcher tried here return nothing to the caller, so the new one is
    // found by comparing the open patchers before and after. Values of several new patchers would
    // be strung together, so the exact text expected below also shows that only one was made.
    const auto made = [&](const std::function<void()>& make) {
        std::set<_jpatcher*> before;
        std::string values;
        jpatcher_each([&](_jpatcher* each) { before.insert(each); });
        make();
        jpatcher_each([&](_jpatcher* each) {
            if (before.contains(each))
                return;
            for (const char* const id : {"a", "b", "e"}) {
                long count = 0;
                atom* atoms = nullptr;
                object_getvalueof(box(each, id), &count, &atoms);
                values += std::string(id) + " " + std::to_string(atom_getlong(atoms)) + " ";
                sysmem_freeptr(atoms);
            }
            // Freed once its values are read, so that the next call starts without it.
            object_free(each);
        });
        return values;
    };
    // The same template is made by message and then as the default for new patchers. Both have to
    // give 42 in the slider, 42 in the number it plays, and a single loadbang.
    EXPECT_EQ(made([] {
                  atom name = symbol_atom("sketch");
                  object_method_typed("zub"_sym->thing, "template"_sym, 1, &name, nullptr);
              }),
              "a 42 b 42 e 1 ");
    templates_setdefaultname("sketch"_sym, "box"_sym);
    EXPECT_EQ(made([] { jpatcher_newdefault(); }), "a 42 b 42 e 1 ");
    // The setting outlives the test, and the template it names is about to be deleted.
    templates_setdefaultname(ps_, "box"_sym);
    fs::remove_all(documents);
}

// The menu shows folders inside that of the templates, where names aren't looked for.
TEST_F(Templates, OpenWhereTheyWereChosen) {
    const fs::path documents = fs::path(getenv("HOME")) / "Documents";
    fs::remove_all(documents);
    fs::create_directories(documents);
    jmenu_init();
    // The whole table is copied because two of its entries are replaced. It is put back in one
    // assignment at the end.
    const kernel_upcalls before = g_upcalls;
    // Passes the call on to the real function. Only the pointer types differ, apart from the sixth
    // argument, which is replaced by 0.
    g_upcalls.jmenu_enumerate_path = [](void* menu, void* command, short folder, long options,
                                        long (*skip)(uint32_t, const char*), void*, _hashtab* files,
                                        const char* suffix) {
        jmenu_enumerate_path((t_jmenu*)menu, (_jcommand*)command, folder, options,
                             (jmenu_filter)skip, 0, files, suffix);
    };
    g_upcalls.jmenu_enumerate_getfile = jmenu_enumerate_getfile;
    _dictionary* const menus = parse(R"({
        "commands": [{"message": "chosentemplate", "label": "New from Template"}],
        "menus": [{"id": "chosentemplates", "label": "File", "commands": []}]})");
    jmenu_interface_fromdictionary(menus);
    object_free(menus);

    char folder[PATH_NAME_SIZE];
    ASSERT_EQ(path_toabsolutesystempath(templates_getlibrarypath(), nullptr, folder), 0);
    fs::create_directories(fs::path(folder) / "synths");
    // "bass" exists on both levels, so its name alone can't tell which file was chosen. Each
    // description holds the path of its own file, which shows later what was really opened.
    for (const char* const name : {"bass", "synths/bass", "synths/lead"})
        std::ofstream(fs::path(folder) / (std::string(name) + ".zubpat"))
            << R"({"patcher": {"description": ")" << name << R"(", "boxes": []}})";
    std::ofstream(fs::path(folder) / "picture.png") << "no patcher";

    t_jmenu* const menu = jmenu_lookup("chosentemplates"_sym);
    templates_enumerate(menu, jcommand_lookup("chosentemplate"_sym));
    std::string listed, opened;
    const auto open = [&](const t_jmenu* each) {
        for (const t_jmenuitem* const item : *each->items) {
            listed += std::string(jmenuitem_text(item)) + " ";
            // An item with a submenu stands for a folder and has nothing to load. The others are
            // loaded by the id of the item, since their text may occur twice.
            void* const made = item->submenu ? nullptr : templates_loaditem(item->id);
            if (!made)
                continue;
            symbol* kept = nullptr; // by which it is made again after a crash
            object_obex_lookupsym(made, "##template_file_pathname##"_sym, &kept);
            // Loading by the kept path has to reach the same file, also inside a folder. This is
            // why each description appears twice in the result.
            void* const again = templates_load(kept);
            for (void* const patcher : {made, again}) {
                opened += object_attr_getsym(patcher, "description"_sym)->name + std::string(" ");
                object_free(patcher);
            }
        }
    };
    open(menu);
    // Submenus are opened after the whole top level, so "synths" is listed before the two names
    // inside it. One level is enough for the folders made here.
    for (const t_jmenuitem* const item : *menu->items)
        if (item->submenu)
            open(item->submenu);
    EXPECT_EQ(listed, "bass synths bass lead ");
    EXPECT_EQ(opened, "bass bass synths/bass synths/bass synths/lead synths/lead ");
    g_upcalls = before;
    fs::remove_all(documents);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
