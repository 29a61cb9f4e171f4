/*
 * Installs, replaces and removes packages in a temporary folder and checks that no step loses a
 * working package or something the user changed. make() writes archives whose files carry the
 * version in their names, so the tests can tell which version is there. install() answers 0 when
 * the package is in place, 1 when it waits for the next start, and -1 when it was refused. What
 * waits lies in a preferences folder that waiting() lists, and restart() plays the next start.
 * Changed packages that had to go are kept in "Packages (removed)", which removed() lists.
 */
#include "files/loading/openers.h"
#include "files/searchpath/searchpath.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/archive.h"
#include "tests/packages/archives.h"
#include "tests/packages/packagestest.h"
#include "tests/support/ending.h"
#include "tests/support/failing.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/receiver.h"

#include <chrono>
#include <random>
#include <sys/wait.h>
#include <tuple>
#include <unistd.h>
#include <utility>

namespace fs = std::filesystem;

// Adds archives and the two places outside "Packages" to what the base class offers. The methods
// only act on the disk and on the program's own list of packages, so their order within a test
// matters.
class Installing : public PackagesTest {
protected:
    // Writes a package of two files, the description and patchers/thing<version>.txt, plus the
    // entries in `more`. `top` is the folder within the archive: "song/" by default, while "" puts
    // the files at its root.
    void make(const std::string& file, const std::string& version, const std::string& top = "song/",
              const std::vector<ZipEntry>& more = {}) const {
        std::vector<ZipEntry> entries = {
            {top + "package-info.json",
             R"({"name": "Song", "version": ")" + version + "\"" + extra + "}"},
            {top + "patchers/thing" + version + ".txt", "thing"},
        };
        entries.insert(entries.end(), more.begin(), more.end());
        make_zip(folder / file, entries);
    }
    long install(const char* file, long replace = 1) const {
        return packages_unpack(file, id(), replace, 1);
    }
    // A missing folder counts as an empty one, as it is there only once something was kept.
    std::string removed() const {
        return fs::exists(folder / "user/Packages (removed)") ? listing("user/Packages (removed)")
                                                              : "";
    }
    // Gives an empty text both when nothing waits and when the folder can't be found.
    std::string waiting() const {
        t_pathid preferences = 0, place = 0;
        char path[PATH_NAME_SIZE];
        if (preferences_path(nullptr, 1, &preferences) ||
            path_getpath(preferences, "packages_install", &place) ||
            path_toabsolutesystempath(place, "", path))
            return "";
        std::string names;
        for (const auto& each : fs::directory_iterator(path))
            names += each.path().filename().string() + " ";
        return names;
    }
    // The packages that are there have to be known before packages_startup() deals with those that
    // wait.
    void restart() const {
        packages_path_build(); // as the search path is read
        packages_startup();
    }

    // Put right behind the quoted version, so it has to begin with a comma to keep the description
    // valid.
    std::string extra; // in the description
};

TEST_F(Installing, MakesWhatIsInThereFoundAtOnce) {
    make("a.zubpack", "1.0.0");
    EXPECT_EQ(install("a.zubpack"), 0);
    EXPECT_EQ(listed("Song"), "user/Packages/Song 1.0.0 4 4");
    EXPECT_TRUE(finds("thing1.0.0.txt"));
    EXPECT_EQ(packages_ismodified(gensym("Song")), 0);

    make("b.zubpack", "2.0.0", ""); // without a folder of its own
    // Without leave to replace, a package of that name is refused. The next line brings the same
    // archive in with it.
    EXPECT_EQ(install("b.zubpack", 0), -1);
    EXPECT_EQ(install("b.zubpack"), 0);
    // The whole tree is compared, to show that the old version was replaced and not mixed with the
    // new one: thing1.0.0.txt is gone. The folder is called Song after the description, as this
    // archive has no folder to name it.
    EXPECT_EQ(listing("user"), "Packages Packages/Song Packages/Song/package-info.json "
                               "Packages/Song/patchers Packages/Song/patchers/thing2.0.0.txt");
    EXPECT_TRUE(finds("thing2.0.0.txt"));
    EXPECT_FALSE(finds("thing1.0.0.txt"));

    EXPECT_EQ(packages_removepackage(gensym("Song")), 0);
    EXPECT_EQ(listing("user"), "Packages");
    EXPECT_EQ(listed("Song"), "(none)");
    EXPECT_FALSE(finds("thing2.0.0.txt"));
    // No package has this name.
    EXPECT_EQ(packages_removepackage(gensym("Kwt")), -1);

    fs::remove(folder / "user/Packages"); // by hand, as nothing is left in there
    EXPECT_EQ(install("a.zubpack"), 0);
    EXPECT_EQ(listed("Song"), "user/Packages/Song 1.0.0 4 4");
    EXPECT_TRUE(finds("thing1.0.0.txt"));
    posted();
}

// Whoever opened it sees no console.
TEST_F(Installing, TellsWhoOpenedOneWhatBecameOfIt) {
    // Static, as the lambda below becomes a plain function pointer and may capture nothing. It
    // therefore outlives the test, and is emptied after each look.
    static std::string told;
    const KeptDesktop desktop;
    const auto upcalls = g_upcalls;
    packages_fillupcalls();
    g_desktop.advise = [](void*, const char* message, const char*, const char*, const char*,
                          const char*, long, long, long) {
        told += message;
        return 1L;
    };
    // Contains an external, because of which installing it a second time has to wait for a start.
    make("a.zubpack", "1.0.0", "song/", {{"song/externals/thing.zbo/Contents/Info.json", "{}"}});
    write("b.zubpack", "no archive");
    const std::tuple<const char*, long, const char*> cases[] = {
        {"a.zubpack", 0, "The package a.zubpack is installed."},
        {"a.zubpack", 1, "The package a.zubpack will be installed when Zub starts the next time."},
        {"b.zubpack", -1, "The package b.zubpack can't be installed. The console says why."},
    };
    // The order counts: the first turn installs a.zubpack, so the same file answers 1 in the
    // second.
    for (const auto& [file, answer, message] : cases) {
        EXPECT_EQ(g_open_package(file, id()), answer);
        EXPECT_EQ(std::exchange(told, {}), message);
    }
    restart();
    EXPECT_EQ(listed("Song"), "user/Packages/Song 1.0.0 4 4");
    // The package that waited replaced one without changes, so there is nothing to tell.
    EXPECT_EQ(told, "");

    // What the user has changed in an old one is elsewhere now, also when it has waited for that.
    const auto expect_kept = [&](const char* when) {
        const std::string kept = removed();
        EXPECT_TRUE(kept.starts_with("Song_")) << when;
        EXPECT_NE(told.find((folder / "user/Packages (removed)" / kept).string()), told.npos)
            << when << ": " << told;
        fs::remove_all(folder / "user/Packages (removed)");
        told.clear();
    };
    // The date lies a minute ahead, so it is later than the installation however fast the test
    // runs.
    const auto change = [&] {
        write("user/Packages/Song/patchers/mine.txt", "mine");
        fs::last_write_time(folder / "user/Packages/Song/patchers/mine.txt",
                            fs::file_time_type::clock::now() + std::chrono::minutes(1));
    };
    change();
    EXPECT_EQ(g_open_package("a.zubpack", id()), 1);
    // Drops the message that the package will wait, so the one looked for next comes from the
    // start.
    told.clear();
    restart();
    expect_kept("at the start");
    // This one has no externals. With the old package removed and a start in between, it is
    // installed at once, and so is its replacement below.
    make("c.zubpack", "2.0.0");
    packages_removepackage(gensym("Song"));
    restart();
    ASSERT_EQ(install("c.zubpack"), 0);
    change();
    EXPECT_EQ(g_open_package("c.zubpack", id()), 0);
    expect_kept("at once");
    g_upcalls = upcalls;
    posted();
}

// They list the extras, templates and snippets of packages that are there and enabled.
TEST_F(Installing, TellsTheMenusWhatComesAndGoes) {
    make("a.zubpack", "1.0.0");
    receiver* const menus = receiver_new("menus");
    // Messages for the object behind "zub" now reach the receiver. The old one has to come back
    // before the receiver is freed, as the symbol would point to nothing otherwise.
    void* const before = std::exchange("zub"_sym->thing, (void*)menus);
    const auto expect_told = [](const char* when) {
        const std::string told = heard();
        for (const char* const list :
             {"refreshmenu extrapackage", "refreshmenu template", "updateclippings"})
            EXPECT_NE(told.find(list), std::string::npos) << list << " when it is " << when;
    };
    // Drops what was heard so far, so that the first check sees the installation alone. Later
    // checks start empty since expect_told() has fetched the rest.
    heard();
    EXPECT_EQ(install("a.zubpack"), 0);
    expect_told("installed");
    packages_enablepackage_internal(gensym("Song"), 0, 0);
    expect_told("disabled");
    packages_enablepackage_internal(gensym("Song"), 1, 0);
    expect_told("enabled");
    EXPECT_EQ(packages_removepackage(gensym("Song")), 0);
    expect_told("removed");
    "zub"_sym->thing = before;
    object_free(menus);
    posted();
}

// A few bytes changed on the way, or the end is missing: such an archive is refused, or brings all
// that it should.
TEST_F(Installing, NeverTakesHalfAPackageForAWhole) {
    // The variable gives the number of seeds to try, 60 without it.
    const char* const asked = getenv("ZUB_TEST_SEEDS"); // a long run
    const unsigned seeds = asked ? (unsigned)atoi(asked) : 60;
    std::string text;
    // Long and varied enough for damage to hit it often: 900 square numbers, with a line break
    // after each seventh.
    for (int i = 0; i < 900; ++i)
        text += std::to_string(i * i) + (i % 7 ? " " : "\n");
    make("old.zubpack", "1.0.0");
    make(
        "new.zubpack", "2.0.0", "song/",
        {{"song/media/long.txt", text}, {"song/media/"}, {"song/code/play.js", "post()", 0100755}});
    // Sums up the installed package as its file names and a number made from its contents. Both
    // versions of thing are read, and the strokes between the parts keep a missing one apart from
    // a moved one.
    const auto contents = [this] {
        std::string all = read("user/Packages/Song/package-info.json");
        // The date of installation differs each time, so the description is cut off there. If it
        // isn't found, std::min() leaves the text whole.
        all.resize(std::min(all.size(), all.find("installdate")));
        for (const char* each : {"patchers/thing1.0.0.txt", "patchers/thing2.0.0.txt",
                                 "media/long.txt", "code/play.js"})
            all += read("user/Packages/Song/" + std::string(each)) + "|";
        return listing("user/Packages") + " " + std::to_string(std::hash<std::string>()(all));
    };
    // The new one goes in first and the old one last, as each turn of the loop starts with the old
    // one installed.
    ASSERT_EQ(install("new.zubpack"), 0);
    const std::string newer = contents(), whole = read("new.zubpack");
    ASSERT_EQ(install("old.zubpack"), 0);
    const std::string older = contents();
    unsigned refused = 0;
    for (unsigned seed = 1; seed <= seeds && !HasFailure(); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        // The standard fixes the numbers that follow from a seed, so a failing one can be
        // repeated.
        std::mt19937 random(seed);
        std::string damaged = whole;
        // One to four bytes are overwritten, and in about one of eight turns the end is cut off
        // too. A byte may get the value it had, so a damaged archive can still be whole.
        for (unsigned i = random() % 4 + 1; i; --i)
            damaged[random() % damaged.size()] = (char)random();
        if (random() % 8 == 0)
            damaged.resize(random() % damaged.size());
        write("damaged.zubpack", damaged);
        // When refused, the old package must be untouched. When accepted, the new one must be
        // complete, and the old one is put back for the next turn.
        if (install("damaged.zubpack")) {
            EXPECT_EQ(contents(), older);
            ++refused;
        } else {
            EXPECT_EQ(contents(), newer);
            ASSERT_EQ(install("old.zubpack"), 0);
        }
        posted();
    }
    // With 60 seeds more than 30 must have been refused, or the damage would hardly test anything.
    EXPECT_GT(refused, seeds / 2);
}

TEST_F(Installing, KeepsWhatTheUserChanged) {
    make("a.zubpack", "1.0.0");
    ASSERT_EQ(install("a.zubpack"), 0);
    write("user/Packages/Song/patchers/mine.txt", "mine");
    fs::last_write_time(folder / "user/Packages/Song/patchers/mine.txt",
                        fs::file_time_type::clock::now() + std::chrono::minutes(1));
    EXPECT_EQ(packages_ismodified(gensym("Song")), 1);
    make("b.zubpack", "2.0.0");
    ASSERT_EQ(install("b.zubpack"), 0);
    const std::string kept = removed();
    ASSERT_TRUE(kept.starts_with("Song_") && kept.ends_with(".zubpack")) << kept;
    // What was kept is a complete package again: moved out and installed like any other, it brings
    // the user's file back.
    fs::rename(folder / "user/Packages (removed)" / kept, folder / "kept.zubpack");
    ASSERT_EQ(install("kept.zubpack"), 0);
    EXPECT_EQ(read("user/Packages/Song/patchers/mine.txt"), "mine");

    // One that nobody installed, too.
    write("user/Packages/Verse/a.txt", "mine");
    // Makes the program aware of a folder that was put there by hand, since packages are removed
    // by name.
    packages_path_build();
    EXPECT_EQ(packages_removepackage(gensym("Verse")), 0);
    EXPECT_NE(removed().find("Verse_"), std::string::npos);

    // Of a link, only the link goes.
    write("elsewhere/b.txt", "mine");
    fs::create_directory_symlink(folder / "elsewhere", folder / "user/Packages/Linked");
    packages_path_build();
    EXPECT_EQ(packages_removepackage(gensym("Linked")), 0);
    EXPECT_EQ(read("elsewhere/b.txt"), "mine");
    // fs::exists() follows links and the target is still there, as the line before shows, so false
    // means that the link itself is gone.
    EXPECT_FALSE(fs::exists(folder / "user/Packages/Linked"));
}

// A file that was moved there keeps its date, and clocks are set back.
TEST_F(Installing, KeepsWhatTheUserChangedWhateverItsDate) {
    make("a.zubpack", "1.0.0");
    // A new file at the top, a new one further down, and one of the package's own with other
    // content.
    for (const char* const changed : {"mine.txt", "patchers/mine.txt", "patchers/thing1.0.0.txt"}) {
        SCOPED_TRACE(changed);
        ASSERT_EQ(install("a.zubpack"), 0);
        // Installed over itself without a change: nothing may be kept, or the check below would
        // prove little.
        ASSERT_EQ(install("a.zubpack"), 0);
        EXPECT_EQ(removed(), "");
        const std::string file = std::string("user/Packages/Song/") + changed;
        write(file, "mine");
        // Two days old, so the file looks older than the installation and its date alone would
        // hide the change.
        fs::last_write_time(folder / file,
                            fs::file_time_type::clock::now() - std::chrono::hours(48));
        EXPECT_EQ(packages_removepackage(gensym("Song")), 0);
        EXPECT_TRUE(removed().starts_with("Song_")) << removed();
        fs::remove_all(folder / "user/Packages (removed)");
    }
}

TEST_F(Installing, KeepsFoldersFoundThatAreAlsoAnotherPackage) {
    write("elsewhere/media/shared.txt", "found");
    // Three packages are links to one folder, so its media folder belongs to each of them.
    for (const char* each : {"Aria", "Blues", "Chant"})
        fs::create_directory_symlink(folder / "elsewhere", folder / "user/Packages" / each);
    packages_path_build();
    packages_enablepackage_internal(gensym("Chant"), 0, 0);
    EXPECT_TRUE(finds("shared.txt"));
    // Blues still needs the folder. Chant is disabled and no longer counts.
    EXPECT_EQ(packages_removepackage(gensym("Aria")), 0);
    EXPECT_TRUE(finds("shared.txt"));
    // Taken away by hand, so the next line has to find it anew by way of Blues.
    path_remove(&s_pathlist_search, id("elsewhere/media"), 1);
    packages_path_build(); // as at the next start
    EXPECT_TRUE(finds("shared.txt"));
    packages_enablepackage_internal(gensym("Blues"), 0, 0);
    // With Aria removed and the others disabled, nobody is left who needs it.
    EXPECT_FALSE(finds("shared.txt"));
}

TEST_F(Installing, LeavesTheOldPackageWhenTheNewOneIsBroken) {
    make("a.zubpack", "1.0.0");
    ASSERT_EQ(install("a.zubpack"), 0);
    posted();
    // Seven archives that must be refused: one is missing, one is no archive, one has no
    // description, one has it too deep, one gives no name, one has a name that leads out of the
    // folder, and one has an entry that does.
    write("text.zubpack", "no archive");
    make_zip(folder / "empty.zubpack", {{"readme.txt", "nothing"}});
    make_zip(folder / "deep.zubpack", {{"a/b/package-info.json", R"({"name": "Song"})"}});
    make_zip(folder / "nameless.zubpack", {{"a/package-info.json", "{}"}});
    make_zip(folder / "evil.zubpack", {{"a/package-info.json", R"({"name": "../Song"})"}});
    make("out.zubpack", "2.0.0", "song/", {{"../Verse/package-info.json", "{}"}});
    for (const char* file : {"missing.zubpack", "text.zubpack", "empty.zubpack", "deep.zubpack",
                             "nameless.zubpack", "evil.zubpack", "out.zubpack"}) {
        EXPECT_EQ(install(file), -1) << file;
        EXPECT_NE(posted().find("can't install the package"), std::string::npos) << file;
        EXPECT_TRUE(finds("thing1.0.0.txt")) << file;
    }
    make("b.zubpack", "2.0.0");
    for_each_full_disk([&](const FullDisk& full) {
        const long result = install("b.zubpack");
        const std::string there = result ? "1" : "2";
        // A failed installation must leave version 1, and one that no full disk disturbed must
        // bring version 2. Success in spite of a full disk is not looked at.
        if (result || !full.happened()) {
            EXPECT_EQ(read("user/Packages/Song/patchers/thing" + there + ".0.0.txt"), "thing");
        }
    });
    EXPECT_EQ(fs::exists(folder / "user/Verse"), false);
    posted();
}

TEST_F(Installing, SurvivesAKillAtAnyMoment) {
    make("a.zubpack", "1.0.0");
    ASSERT_EQ(install("a.zubpack"), 0);
    // A change by the user makes it the hardest case, as the old package has to be kept before the
    // new one takes its place.
    write("user/Packages/Song/patchers/mine.txt", "mine");
    fs::last_write_time(folder / "user/Packages/Song/patchers/mine.txt",
                        fs::file_time_type::clock::now() + std::chrono::minutes(1));
    make("b.zubpack", "2.0.0");
    // A thread that tells of changes may hold locks just then, and the child would wait for them.
    path_remove(&s_pathlist_search, id("user/Packages/Song/patchers"), 1);
    const PackagesUnwatched quiet;
    long moments = 0;
    // Each turn lets a child install the package and end at a later change to the disk than the
    // one before. The loop stops when a child gets to the end, or after 200. The disk isn't reset,
    // so a child starts from what the last one left.
    for (bool killed = true; killed && moments < 200;) {
        const pid_t child = fork();
        if (!child) {
            // A child that hangs is ended by a signal, which WIFEXITED() below reports as a
            // failure.
            alarm(60);
            end_at_disk_change(++moments);
            // Leaves without the cleaning up that belongs to the parent, such as the fixture's. 0
            // stands for done and 1 for refused, while 9 tells of an end in the middle.
            _exit(packages_unpack("b.zubpack", id(), 1, 1) ? 1 : 0);
        }
        // The child counted in its own copy of the memory, so the parent has to count for itself.
        ++moments;
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        ASSERT_TRUE(WIFEXITED(status)) << moments;
        killed = WEXITSTATUS(status) == 9;
        ASSERT_TRUE(killed || !WEXITSTATUS(status)) << moments;
        // At any moment one of two states must hold: the old package with the user's file, or the
        // new one with the old kept as an archive.
        const bool old = read("user/Packages/Song/patchers/mine.txt") == "mine" &&
                         read("user/Packages/Song/patchers/thing1.0.0.txt") == "thing";
        const bool fresh = read("user/Packages/Song/patchers/thing2.0.0.txt") == "thing" &&
                           removed().find(".zubpack") != std::string::npos;
        ASSERT_TRUE(old || fresh) << moments << ": " << listing("user");
    }
    // Guards against a test that proves nothing because the children ended too early or never in
    // the middle.
    EXPECT_GE(moments, 20);
    EXPECT_EQ(listing("user/Packages").find(".zub-"), std::string::npos);
    packages_path_build(); // this process knows nothing of it yet
}

TEST_F(Installing, WaitsForTheNextStartWhenCodeIsLoaded) {
    make("a.zubpack", "1.0.0", "song/", {{"song/externals/thing.zbo/Contents/Info.json", "{}"}});
    ASSERT_EQ(install("a.zubpack"), 0); // nothing of it can be loaded yet
    EXPECT_EQ(packages_needsrestart(id("user/Packages/Song")), 1);
    // It has no externals itself. It waits because the installed one has them.
    make("b.zubpack", "2.0.0");
    EXPECT_EQ(install("b.zubpack"), 1);
    // Until then the old version stays in its place, but disabled.
    EXPECT_EQ(listed("Song"), "user/Packages/Song 1.0.0 4 4");
    EXPECT_EQ(packages_getenable(gensym("Song")), 0);
    EXPECT_EQ(waiting().find("b.zubpack") != std::string::npos, true);
    restart();
    EXPECT_EQ(listed("Song"), "user/Packages/Song 2.0.0 4 4");
    EXPECT_TRUE(finds("thing2.0.0.txt"));
    EXPECT_EQ(waiting(), "");

    // Asks for a restart in the description, so this one waits without any externals.
    extra = R"(, "package_extra": {"forcerestart": 1})";
    make("c.zubpack", "3.0.0");
    EXPECT_EQ(install("c.zubpack"), 1);
    // Version 3.0.0 still arrives, so what waited was a copy and not the file itself.
    write("c.zubpack", "another one of that name");
    restart();
    EXPECT_EQ(listed("Song"), "user/Packages/Song 3.0.0 4 4");
}

TEST_F(Installing, LosesNothingThatWaits) {
    make("old.zubpack", "0.9.0");
    EXPECT_EQ(install("old.zubpack"), 0);
    extra = R"(, "package_extra": {"forcerestart": 1})";
    make("a.zubpack", "1.0.0");
    EXPECT_EQ(install("a.zubpack"), 1);
    // Finds the folder in the same way as waiting(), since the files in there are damaged by hand
    // below.
    t_pathid preferences = 0, place = 0;
    char path[PATH_NAME_SIZE];
    ASSERT_EQ(preferences_path(nullptr, 1, &preferences), 0);
    ASSERT_EQ(path_getpath(preferences, "packages_install", &place), 0);
    ASSERT_EQ(path_toabsolutesystempath(place, "", path), 0);
    // An archive cut to 100 bytes can't be installed at the next start.
    fs::resize_file(fs::path(path) / "a.zubpack", 100);
    posted();
    restart();
    EXPECT_NE(posted().find("its archive is now"), std::string::npos);
    // The broken archive is moved there, not deleted.
    EXPECT_EQ(removed(), "a.zubpack");
    EXPECT_TRUE(finds("thing0.9.0.txt")); // the old one is used again
    EXPECT_EQ(waiting(), "");

    // The list of what waits is damaged.
    EXPECT_EQ(install("a.zubpack"), 1);
    std::filesystem::resize_file(fs::path(path) / "packages_install.json", 3);
    restart();
    // The name a.zubpack was taken by the first one, so the second gets a number and both are
    // kept.
    EXPECT_EQ(removed(), "a 2.zubpack a.zubpack");
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
