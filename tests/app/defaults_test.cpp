// The defaults of object classes: whose values win, and when they are written.
#include "files/paths/writingthread.h"
#include "files/searchpath/searchpath.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/defaults/defaults.h"
#include "patcher/defaults/skins.h"
#include "tests/app/support/application.h"
#include "tests/support/insisting.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

using ObjectDefaults = ApplicationTest;

// Two attributes start with the factory value 3 and only the size is changed, so the file may name
// the size but not the color.
TEST_F(ObjectDefaults, AreKeptWhenTheUserChangedThem) {
    void* const defaults = defaults_getinstance();
    atom factory;
    for (const char* name : {"color", "size"}) {
        atom_setlong(&factory, 3);
        defaults_class_addattr(defaults, "lamp"_sym,
                               defaults_define("lamp"_sym, gensym(name), nullptr, nullptr, nullptr,
                                               0, nullptr, &factory));
    }
    object_attr_setlong(defaults, "lamp_size"_sym, 5);
    // Writes the file that is read next.
    defaults_shutdown();
    const std::string file = read_settings("defaults.zubdefaults");
    EXPECT_NE(file.find("lamp_size"), std::string::npos) << file;
    EXPECT_EQ(file.find("lamp_color"), std::string::npos) << file;

    // Back to 3 in memory, so a 5 after the startup can only come from the file.
    object_attr_setlong(defaults, "lamp_size"_sym, 3);
    defaults_startup();
    EXPECT_EQ(object_attr_getlong(defaults, "lamp_size"_sym), 5);
    defaults_shutdown();
    EXPECT_EQ(posted(), "");
}

// Patchers that are saved with them leave them out.
TEST_F(ObjectDefaults, AreKeptThoughTheProgramCrashes) {
    void* const defaults = defaults_getinstance();
    atom factory;
    atom_setlong(&factory, 3);
    defaults_class_addattr(
        defaults, "flare"_sym,
        defaults_define("flare"_sym, "size"_sym, nullptr, nullptr, nullptr, 0, nullptr, &factory));
    defaults_startup();
    object_attr_setlong(defaults, "flare_size"_sym, 5);
    // The file has to be there without a shutdown, as after a crash. So the queued work is run
    // first, and then the writing is brought to its end, before the file is read.
    sched_dequeue();
    writing_finish();
    const std::string file = read_settings("defaults.zubdefaults");
    EXPECT_NE(file.find("flare_size"), std::string::npos) << file;
    defaults_shutdown();
}

// Only the size gets a "defaultname", here with the two numbers 7 and 8. The color has none, and
// so the test finds no default for it later.
static void make_lantern() {
    zubclass* const c = class_new("lantern", nullptr, nullptr, sizeof(object), nullptr, 0);
    for (const char* name : {"size", "color"})
        class_addattr(c, attribute_new(name, "long"_sym, 0, nullptr, nullptr));
    class_attr_addattr_parse(c, "size", "defaultname", "long"_sym, 0, "7 8");
    class_attr_addattr_parse(c, "size", "label", "symbol"_sym, 0, "Size");
    class_register("nobox"_sym, c);
}

TEST_F(ObjectDefaults, OfAClassComeWithAPackage) {
    // Static, because the function that is put into the upcalls captures nothing and still has to
    // read it.
    static t_pathid folder;
    void* const defaults = defaults_getinstance();
    const auto dump = [defaults](const char* name) {
        object_method(defaults, "dumpclass"_sym, gensym(name), "nobox"_sym);
    };
    // The same request is made three times, and each time one more condition is met: first there
    // is no class, then no folder to write to, and at last the file is written.
    dump("lantern");
    EXPECT_EQ(posted(), "defaults dump: unknown class lantern");
    make_lantern();
    dump("lantern");
    EXPECT_EQ(posted(), "defaults dump: no default-definitions folder");

    folder = id("package");
    // The table of upcalls is shared by the whole program, so the old entry is kept and put back.
    const auto before = g_upcalls.packages_createsubpathlist;
    g_upcalls.packages_createsubpathlist = [](const char*, long) {
        _linklist* const folders = linklist_new();
        // The items are folder numbers cast to pointers. The flag marks them as plain data, so
        // that freeing the list doesn't try to free them as objects.
        linklist_flags(folders, KFLAG_DATA);
        linklist_append(folders, (void*)(intptr_t)folder);
        return folders;
    };
    dump("lantern");
    EXPECT_EQ(listing("package"), "lantern.zubdefines");
    // Done while the upcall still names the package folder, so that the definitions just written
    // there can be found.
    defaults_startup();
    defaults_shutdown();
    // Put back before the checks, because a failed ASSERT leaves the test at once.
    g_upcalls.packages_createsubpathlist = before;
    void* const size = defaults_class_attr_get(defaults, "lantern"_sym, "size"_sym);
    ASSERT_TRUE(size);
    EXPECT_STREQ(object_attr_getsym(size, "label"_sym)->name, "Size")
        << read("package/lantern.zubdefines");
    long count = 0;
    atom* atoms = nullptr;
    object_attr_getvalueof(defaults, "lantern_size"_sym, &count, &atoms);
    ASSERT_EQ(count, 2);
    // The second of the two numbers in "7 8".
    EXPECT_EQ(atom_getlong(atoms + 1), 8);
    sysmem_freeptr(atoms);
    EXPECT_FALSE(defaults_class_attr_get(defaults, "lantern"_sym, "color"_sym));
    EXPECT_EQ(posted(), "");
}

TEST_F(ObjectDefaults, WaitForClassesThatLoadLater) {
    write_settings("defaults.zubdefaults",
                   R"({"defaults": {"beacon_size": 5, "beacon_color": [0.5, 0.25, 0, 1]}})");
    // There is no class "beacon" yet, so both values from the file have to be kept until one
    // appears.
    defaults_startup();
    zubclass* const c = class_new("beacon", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_addattr(c, attribute_new("size", "long"_sym, 0, nullptr, nullptr));
    class_addattr(c, attribute_new("color", "float64"_sym, 0, nullptr, nullptr));
    // The class brings defaults of its own, 3 and white. They must lose against the 5 and the
    // color that the user's file holds.
    class_attr_addattr_parse(c, "size", "defaultname", "long"_sym, 0, "3");
    class_attr_addattr_parse(c, "color", "defaultname", "float64"_sym, 0, "1 1 1 1");
    class_buildprototype(c); // as when it is registered
    void* const defaults = defaults_getinstance();
    EXPECT_EQ(object_attr_getlong(defaults, "beacon_size"_sym), 5);
    _jrgba color{};
    object_attr_getjrgba(defaults, "beacon_color"_sym, &color);
    // The second of the four numbers. 0.25 has an exact binary form, so it can be compared without
    // a tolerance.
    EXPECT_EQ(color.green, 0.25);
    defaults_shutdown();
    const std::string file = read_settings("defaults.zubdefaults");
    EXPECT_NE(file.find("beacon_size"), std::string::npos) << file;
}

TEST_F(ObjectDefaults, ComeFromSkins) {
    const InsistingUser user;
    void* const defaults = defaults_getinstance();
    atom three;
    atom_setlong(&three, 3);
    defaults_class_addattr(
        defaults, "torch"_sym,
        defaults_define("torch"_sym, "size"_sym, nullptr, nullptr, nullptr, 0, nullptr, &three));
    // Puts the folder on the search path, where the skins are looked for first.
    path_build(&s_pathlist_search, id("default-settings"), 1);
    const auto send = [defaults](const char* message, symbol* name) {
        atom argument, answer;
        atom_setsym(&argument, name);
        object_method_typed(defaults, gensym(message), 1, &argument, &answer);
    };
    object_attr_setlong(defaults, "torch_size"_sym, 5);
    // Saves the 5 as the skin "night". The steps after it go back to the factory value 3, so that
    // the skin has something to change.
    preferences_savefile(defaults, "defaults"_sym, "night.zubdefaults", id("default-settings"),
                         PREFERENCES_SAVE_ALL);
    send("defaultdefaults", ""_sym);
    EXPECT_EQ(object_attr_getlong(defaults, "torch_size"_sym), 3);
    // No file of that name was saved, so the value stays at 3.
    send("loadskin", "day"_sym);
    EXPECT_EQ(object_attr_getlong(defaults, "torch_size"_sym), 3);
    send("loadskin", "night"_sym);
    EXPECT_EQ(object_attr_getlong(defaults, "torch_size"_sym), 5);
    // From here on "night" can't be found any more, which is why the list of skins below has
    // "dusk" alone.
    path_removepath(id("default-settings"));

    // Without such a folder on the search path they are the user's own.
    t_pathid settings = 0, own = 0;
    ASSERT_EQ(preferences_path(nullptr, 1, &settings), 0);
    ASSERT_EQ(preferences_subpath("default-settings", settings, 1, &own), 0);
    preferences_savefile(defaults, "defaults"_sym, "dusk.zubdefaults", own, PREFERENCES_SAVE_ALL);
    EXPECT_EQ(defaults_skins(), std::vector<std::string>{"dusk"});
    send("defaultdefaults", ""_sym);
    send("loadskin", "dusk"_sym);
    EXPECT_EQ(object_attr_getlong(defaults, "torch_size"_sym), 5);
    // This folder lies among the preferences and not in the one that was made for the skins above,
    // so the file is removed by hand; left there, it would turn up in later lists of skins.
    path_deletefile("dusk.zubdefaults", own);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
