// What is kept from one run to the next in files of messages, which the object "zub" gets when the
// program starts: folders that are searched, those of dialogs, and recent documents.
#include "files/searchpath/pathslots.h"
#include "files/searchpath/searchpath.h"
#include "files/userfolders/dialogfolders.h"
#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/zubcache.h"
#include "kernel/upcalls.h"
#include "tests/files/support/search.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/kept.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systime.h"

#include <algorithm>
#include <chrono>
#include <fstream>
#include <utility>

namespace fs = std::filesystem;

namespace {

// Puts an object that understands the messages of the settings files in the place of "zub", and
// starts and ends without those files. Three of the tests gather text in result with add() and
// compare it with a stored file at the end, so a change in behaviour shows as changed lines there.
class KeptMessages : public SearchTest {
protected:
    void SetUp() override {
        SearchTest::SetUp();
        // Made by the first test that gets here and shared by the later ones, so the class is
        // registered once.
        static zubclass* const c = [] {
            zubclass* const made =
                class_new("messagesofzub", nullptr, nullptr, sizeof(object), nullptr, 0);
            class_addmethod(made, (method)zub_setsearchpath, "setsearchpath", ATYPE_GIMME, 0);
            class_addmethod(made, (method)zub_setsearchpath_nonrecursive,
                            "setsearchpath_nonrecursive", ATYPE_GIMME, 0);
            class_addmethod(made, (method)fileutils_setdialogpath, "setdialogpath", ATYPE_SYM,
                            ATYPE_SYM, 0);
            class_addmethod(made, (method)recent_recentfile, "recentfile", ATYPE_SYM, ATYPE_SYM,
                            ATYPE_DEFLONG, 0);
            return made;
        }();
        // Whatever zub pointed to is kept, and TearDown puts it back.
        application = std::exchange(gensym("zub")->thing, object_alloc(c));
        char path[PATH_NAME_SIZE] = "";
        t_pathid preferences = 0;
        ASSERT_EQ(preferences_path(nullptr, 1, &preferences), 0);
        path_toabsolutesystempath(preferences, nullptr, path);
        settings = path;
        // Needs settings, so it can't come earlier. Files from another run would otherwise be read
        // as if this test had written them.
        forget();
        result.clear();
    }
    void TearDown() override {
        g_upcalls = upcalls;
        forget();
        // The earlier object is back in its place before this one is freed, so the symbol doesn't
        // point to a freed object in between.
        object_free(std::exchange(gensym("zub")->thing, application));
        SearchTest::TearDown();
    }

    // fs::remove does nothing for a file that isn't there, so this may be called at any time once
    // settings is known.
    void forget() const {
        for (const char* name : {"recentitems.txt", "zubdialogpaths.txt", "zubsearchpaths.txt"})
            fs::remove(settings / name);
    }
    // With the names of this run's folders replaced.
    void add(std::string text) {
        // The test's folder is replaced first. If it lies inside HOME, the other order would turn
        // its beginning into HOME, and FOLDER would no longer match.
        for (const auto& [place, name] :
             {std::pair(folder.string(), "FOLDER"), {std::string(getenv("HOME")), "HOME"}})
            text = replaced(text, place, name);
        result += text + "\n";
    }
    std::string kept(const char* name) {
        // read() wants a path relative to the test's folder, and the settings may lie outside it.
        // From /t/a to /t/s this gives "../s/" and the name.
        const std::string path = (settings / name).lexically_relative(folder);
        return read(path);
    }
    // Gives the full name of a file that needn't exist yet, from its folder's id and its last
    // part. Messages in the settings files hold names of this kind.
    std::string pathname(const std::string& below) {
        const fs::path path = below;
        char text[PATH_NAME_SIZE] = "";
        path_topotentialname(id(path.parent_path()), path.filename().c_str(), text, 0);
        return text;
    }

    // Copied while the fixture is constructed, before a test replaces some of the functions.
    const kernel_upcalls upcalls = g_upcalls;
    void* application = nullptr;
    fs::path settings;
    std::string result;
};

// What the menu last showed, followed by what was opened since. It lies outside the test because
// the functions that fill it capture nothing.
std::string s_menu;
long s_item;

} // namespace

// Goes through the life of the list of recent documents: adding, losing a file, reading the list
// at the next start, opening by number and by name, sharing the file with another program, and a
// long list. After most steps tell() notes the menus, the lists and the file.
TEST_F(KeptMessages, HoldRecentDocuments) {
    g_upcalls.jmenu_clearenums = [](void*, void*) { s_menu.clear(), s_item = 0; };
    g_upcalls.jmenu_addenum2 = [](void*, void*, const char* text, void**) {
        s_menu += " " + std::string(text) + ",";
        // Numbers the items from 1, starting again whenever the menu is cleared. These are the
        // numbers that recent_fromcmd gets below.
        return ++s_item;
    };
    g_upcalls.project_load = [](const char* name, short) -> void* {
        s_menu += " opened " + std::string(name);
        return nullptr;
    };
    g_upcalls.project_unpack = [](const char* name, short) -> void* {
        s_menu += " unpacked " + std::string(name);
        return nullptr;
    };
    g_upcalls.lesson_open = [](const char* name, short, long) -> void* {
        s_menu += " shown " + std::string(name);
        return nullptr;
    };
    const auto tell = [&](const std::string& what) {
        add(what);
        recent_enumerate(nullptr, nullptr);
        add("  documents" + s_menu);
        recent_project_enumerate(nullptr, nullptr);
        add("  projects" + s_menu);
        for (const bool projects : {false, true}) {
            long count = 0;
            atom* names = nullptr;
            (projects ? recent_project_getlist : recent_getlist)(&count, &names);
            add("  " + describe(count, names));
            sysmem_freeptr(names);
        }
        for (const std::string& line : lines_of(kept("recentitems.txt"))) {
            // This text has no time at its end. Without a space, rfind gives npos, the position
            // becomes 0, and std::stol would throw on "(none)".
            if (line == "(none)")
                continue;
            const size_t time = line.rfind(' ') + 1;
            // std::stol stops at the semicolon after the number. The cut to 32 bits lets a time
            // that was stored as a negative number still match: 3000000000 now and -1294967296 in
            // the file differ by 4294967296, which becomes 0. Times less than 1000 seconds ago are
            // noted as "now", so the stored result doesn't depend on the clock.
            const auto ago = (int32_t)((long)systime_seconds() - std::stol(line.substr(time)));
            add("    " + line.substr(0, time) + (ago >= 0 && ago < 1000 ? "now" : "never"));
        }
    };
    recent_init();
    tell("at first");
    // Nine entries but eight files, as the lesson comes twice. Two are named song.zubpat and three
    // deep.zubpat, to see how the menu tells files of the same name apart; b/x and c/x even end in
    // the same folder name.
    const struct {
        const char *name, *type;
    } files[] = {
        {"one.zublesson", "mLsn"}, {"a/song.zubpat", "JSON"},   {"b/song.zubpat", "JSON"},
        {"d/deep.zubpat", "JSON"}, {"b/x/deep.zubpat", "JSON"}, {"c/x/deep.zubpat", "JSON"},
        {"works.project", "mPrj"}, {"packed.zip", "mZip"},      {"one.zublesson", "mLsn"}};
    for (const auto& each : files) {
        const fs::path path = each.name;
        write(each.name, "");
        recent_add(path.filename().c_str(), id(path.parent_path()), type_code(each.type), 0);
    }
    // An empty name, no name and a file in a collective come after the others, and the label still
    // speaks of eight files.
    recent_add("", id(), type_code("JSON"), 0);
    recent_add(nullptr, id(), type_code("JSON"), 0);
    recent_add("in a collective", 5, type_code("JSON"), 0);
    tell("after eight files");
    fs::remove(folder / "b/song.zubpat");
    tell("without one of them");
    // Reads the file again as a new start of the program does, so what follows comes from the
    // disk.
    recent_init();
    tell("after the next start");
    s_menu.clear();
    // Takes one item by number and others by name. "no such" and 77 belong to nothing that was
    // added or shown, and posted() notes what is said about them.
    recent_fromcmd(1);
    recent_fromname(gensym(pathname("b/song.zubpat").c_str()));
    recent_fromname(gensym("no such"));
    recent_project_fromname(gensym(pathname("works.project").c_str()));
    recent_fromcmd(77);
    add("chosen:" + s_menu + "; " + posted());
    tell("after these");
    // Fills both menus, so that the numbers below have a meaning; s_menu is then emptied to hold
    // just what gets opened.
    recent_enumerate(nullptr, nullptr);
    recent_project_enumerate(nullptr, nullptr);
    s_menu.clear();
    recent_add("coming.zubpat", id(), type_code("JSON"), 0); // about to be written
    recent_project_fromcmd(2);                               // as the menu showed them
    recent_fromcmd(1);
    recent_project_fromcmd(3);
    add("chosen:" + s_menu + "; " + posted());
    write("coming.zubpat", "");
    // Adds a line behind the back of this program. The next change has to deal with a file that is
    // no longer as it was written.
    std::ofstream(settings / "recentitems.txt", std::ios::app)
        << "zub recentfile JSON \"" << pathname("a/theirs.zubpat") << "\" 5;\n"; // another program
    write("a/theirs.zubpat", "");
    recent_add("song.zubpat", id("a"), type_code("JSON"), 0);
    tell("with those of another program");
    // With the file gone, a needless write would bring it back and be noticed.
    fs::remove(settings / "recentitems.txt");
    recent_save(); // nothing has changed
    EXPECT_FALSE(fs::exists(settings / "recentitems.txt"));
    // From many0 to many20, each file written before it is added, so that the list grows well
    // beyond its earlier length.
    for (int i = 0; i < 21; ++i) {
        const std::string name = "many" + std::to_string(i) + ".zubpat";
        write(name, "");
        recent_add(name.c_str(), id(), type_code("JSON"), 0);
    }
    tell("after 21 more");
    recent_init();
    tell("and another start");
    expect_stored("tests/files/userfolders/recentitems.txt", result);
    // The list in memory outlives the test. Reading again without a file keeps these documents
    // from the tests that follow.
    fs::remove(settings / "recentitems.txt");
    recent_init();
}

// Follows folders of dialogs from memory to the file and back, and checks when the file is written
// at all.
TEST_F(KeptMessages, HoldTheFoldersOfDialogs) {
    const auto tell = [&](const std::string& what) {
        add(what);
        // No folder is set for "none", so it shows what an unknown key gives: the call fails and
        // the path stays empty.
        for (const char* key : {"ab", "cdef", "fold", "none"}) {
            t_pathid found = 0;
            char path[PATH_NAME_SIZE] = "";
            if (!fileutils_getdialogpath(type_code(key), &found))
                path_topathname(found, nullptr, path);
            add(std::string("  ") + key + " " + path);
        }
        for (const std::string& line : lines_of(kept("zubdialogpaths.txt")))
            add("    " + line);
    };
    fileutils_init();
    tell("at first");
    fileutils_savedialogpath(type_code("ab"), id("a"), 0);
    // The last argument is not 0 for a dialog that was cancelled, here for a key that has no
    // folder yet.
    fileutils_savedialogpath(type_code("cdef"), id("b"), 1);
    // Calls the handler as a line in the file would, first for the folder c and then for a volume
    // that doesn't exist. Below, the message for c is repeated after id("c"), and the two reports
    // show what that changes.
    fileutils_setdialogpath(nullptr, gensym("fold"), gensym(pathname("c").c_str()));
    fileutils_setdialogpath(nullptr, gensym("fold"), gensym("nowhere:/x"));
    tell("before they are saved");
    id("c");
    fileutils_setdialogpath(nullptr, gensym("fold"), gensym(pathname("c").c_str()));
    fileutils_saveprefs();
    tell("saved");
    fs::remove(settings / "zubdialogpaths.txt");
    fileutils_saveprefs(); // nothing has changed
    // The same folder under the same key is no change either. The file was removed above, so the
    // report shows whether something was written.
    fileutils_savedialogpath(type_code("ab"), id("a"), 0);
    fileutils_saveprefs();
    tell("nothing changed");
    fileutils_savedialogpath(type_code("ab"), id("b"), 0);
    fileutils_saveprefs();
    fileutils_init();
    tell("after the next start");
    fileutils_setdialogpath(nullptr, gensym("fold"), gensym("nowhere:/x"));
    fileutils_savedialogpath(type_code("ab"), id("b"), 1);
    {
        // Lasts to the end of the block. The change made just before can't be written while it
        // exists, and posted() takes what is said about that.
        const FullDisk full(1);
        fileutils_saveprefs();
        add("a full disk: " + posted());
    }
    tell("on a full disk");
    // Nothing was changed since the failed attempt, so this writes just if the earlier change
    // still counts as unsaved.
    fileutils_saveprefs();
    tell("one was cancelled");
    std::ofstream(settings / "zubdialogpaths.txt", std::ios::app)
        << "zub setdialogpath cdef \"" << pathname("a") << "\";\n"; // another program
    // A change is needed for the file to be written at all. It concerns another key than the added
    // line, so the report shows what becomes of both.
    fileutils_savedialogpath(type_code("fold"), id("b"), 0);
    fileutils_saveprefs();
    tell("with that of another program");
    fileutils_init();
    fs::remove(settings / "zubdialogpaths.txt");
    fileutils_saveprefs(); // what was read is no change
    tell("read again");
    fileutils_init();
    tell("without the file");
    expect_stored("tests/files/userfolders/dialogfolders.txt", result);
}

TEST_F(KeptMessages, HoldTheFoldersThatAreSearched) {
    // Static, so that functions without captures can count in them. They are set to 0 apart from
    // that, because a repeated run would find the old counts.
    static long built, updated;
    built = updated = 0;
    g_upcalls.packages_path_build = [] { ++built; };
    g_upcalls.filepreferences_update = [] { ++updated; };
    // Taking the counters also sets them to 0, so a report tells how often the packages and the
    // window were updated since the one before.
    const auto tell = [&](const std::string& what) {
        add(what);
        add("  size " + std::to_string(pathslot_getprefsize(nullptr)) + ", packages " +
            std::to_string(std::exchange(built, 0)) + ", window " +
            std::to_string(std::exchange(updated, 0)));
        // Slots are numbered from 1. One without path and name is left out but keeps its number,
        // so gaps can be seen in the report.
        for (long i = 1; i <= pathslot_getprefsize(nullptr); ++i) {
            const std::string path = pathslot_getpath(nullptr, i)->name,
                              name = pathslot_getname(nullptr, i)->name;
            if (path != "<none>" || name != "<none>")
                add("  " + std::to_string(i) + " " + path + " " + name + " " +
                    std::to_string(pathslot_getflags(nullptr, i)) +
                    (pathslot_isreadonly(nullptr, i) ? " fixed" : ""));
        }
        for (const pathlink* each = s_pathlist_search; each; each = each->next) {
            char text[PATH_NAME_SIZE] = "";
            path_topathname(each->id, nullptr, text);
            add("    searched " + std::string(text));
        }
        for (const std::string& line : lines_of(kept("zubsearchpaths.txt")))
            add("    " + line);
    };
    // Sends the message with or without subfolders. The atoms are a slot number, which may be
    // missing, then a path and perhaps a name.
    const auto set = [&](bool below, std::vector<atom> atoms) {
        (below ? zub_setsearchpath : zub_setsearchpath_nonrecursive)(
            nullptr, nullptr, (long)atoms.size(), atoms.data());
    };
    const auto symbol_of = [&](const char* name) { return symbol_atom(pathname(name).c_str()); };
    for (const char* each : {"a/sub", "b/sub", "c"})
        id(each);
    const auto clear = [] {
        // Goes from the last slot down, so the indices still to come stay valid even if the list
        // gets shorter at its end.
        for (long i = pathslot_getprefsize(nullptr); i > 0; --i) {
            pathslot_setpath(nullptr, i, gensym("<none>"));
            pathslot_setname(nullptr, i, gensym("<none>"));
            pathslot_setflags(nullptr, i, 0);
        }
    };
    for (long i = path_getprefsize(1); i > 0; --i) // what other tests left
        path_setprefstring(1, i, "<none>", 0, "<none>", 0);
    path_initprefs();
    // Emptying the slots and reading the settings may have counted as well, and the first report
    // should start from 0.
    built = updated = 0;
    tell("at first");
    set(true, {long_atom(7), symbol_of("a"), symbol_atom("first")});
    set(false, {symbol_of("b")});
    set(true, {long_atom(9), symbol_atom("<none>"), symbol_atom("only a name")});
    // Slot 7 got a path and a name, b came without a number, and slot 9 got a name but no path.
    // The report shows where b went.
    tell("three slots");
    pathslot_setflags(nullptr, 5, PATHSLOT_SUBFOLDERS);
    pathslot_setname(nullptr, 5, gensym("second"));
    pathslot_setpath(nullptr, 7, gensym(pathname("c").c_str()));
    // The same path again: the counters tell whether this is taken for a change.
    pathslot_setpath(nullptr, 7, gensym(pathname("c").c_str()));
    pathslot_addslot(nullptr, 12, gensym(pathname("a").c_str()), 0, nullptr, 0);
    pathslot_addslot(nullptr, 13, nullptr, 0, gensym("empty"), 1);
    // Removed after slots 12 and 13 were added, so that the report shows what happens to the slots
    // behind it.
    pathslot_removeslot(nullptr, 5);
    tell("changed");
    path_saveprefpaths();
    tell("saved");
    clear();
    tell("cleared");
    path_initprefs();
    tell("read again");
    // Leaves empty slots in memory and on the disk for the tests that follow.
    clear();
    path_saveprefpaths();
    tell("at the end");
    add(posted());
    expect_stored("tests/files/userfolders/searchedfolders.txt", result);
}

TEST_F(KeptMessages, TellWhetherCachedFilesAreStillTheSame) {
    symbol *const key = gensym("thing"), *const other = gensym("other");
    write("a.txt", "1");
    write("b.txt", "1");
    const t_pathid place = id();
    // Gives a digit for each of five questions: thing with a.txt, b.txt and gone.txt, then thing
    // and other without a file. "10010" means that thing was used with a.txt, which is unchanged,
    // and that other was not used.
    const auto tell = [&](const char* what) {
        std::string text;
        for (const char* name : {"a.txt", "b.txt", "gone.txt"})
            text += std::to_string(zubcache_checkfile(key, place, name));
        return text + std::to_string(zubcache_checkfile(key, 0, nullptr)) +
               std::to_string(zubcache_checkfile(other, 0, nullptr)) + " " + what;
    };
    EXPECT_EQ(tell("at first"), "00000 at first");
    zubcache_usefile(key, place, "a.txt");
    EXPECT_EQ(tell("used"), "10010 used");
    // The time goes nine hours back while the text stays the same. Looking just for newer files
    // would miss this; the first digit must become 0, though thing itself is still known.
    fs::last_write_time(folder / "a.txt", fs::file_time_type::clock::now() - std::chrono::hours(9));
    EXPECT_EQ(tell("changed"), "00010 changed");
    // Using the key without a file doesn't make the changed a.txt count as the same again.
    zubcache_usefile(key, 0, nullptr);
    EXPECT_EQ(tell("used without a file"), "00010 used without a file");
    // Takes the place of a.txt under this key, so the index must no longer name a.txt.
    zubcache_usefile(key, place, "b.txt");
    zubcache_usefile(other, 0, nullptr);
    EXPECT_EQ(tell("used with another"), "01011 used with another");
    std::string index = kept("Cache/cacheinfo.json");
    for (const char* each : {"\"thing\"", "\"other\"", "last_accessed", "modified", "b.txt"})
        EXPECT_NE(index.find(each), std::string::npos) << each << index;
    EXPECT_EQ(index.find("a.txt"), std::string::npos);
    // Removed to make the later write visible: once the time has passed and the queue has run, the
    // same text must be back.
    fs::remove(settings / "Cache/cacheinfo.json");
    pass_time(1); // it is written once more, soon
    sched_dequeue();
    EXPECT_EQ(kept("Cache/cacheinfo.json"), index);
    EXPECT_FALSE(keeps_something([] { object_free(zubcache_new()); }));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
