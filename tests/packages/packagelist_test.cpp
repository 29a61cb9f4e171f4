/*
 * Checks which packages are listed and which of their folders are searched when copies, versions,
 * platforms, switches and translations compete. Each test writes small packages into the fixture's
 * folders, has packages_path_build() read them, and compares the list, the file search or the
 * posted messages with what it expects. The list, the search path and the flags are global, so the
 * fixture resets them between tests. posted() hands over the messages gathered so far and starts
 * anew, which is why some tests call it just to drop earlier ones.
 */
#include "app/settings/preferences.h"
#include "kernel/object/symbol_literal.h"
#include "tests/packages/packagestest.h"
#include "tests/support/atoms.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/fileformat.h"
#include "zub/fileusage.h"
#include "zub/linklist.h"
#include "zub/typedmess.h"

using PackageList = PackagesTest;

TEST_F(PackageList, ChoosesOneOfSeveralCopies) {
    add("program/Song", R"({"name": "Song", "version": "1.0.0"})");
    add("beside/Song", R"({"name": "Song", "version": "0.9.0"})");
    add("program/Verse", R"({"name": "Verse", "version": "2.0.0"})");
    add("user/Packages/Verse", R"({"name": "verse", "version": "1.0.0"})");
    add("program/Old", R"({"name": "Old", "version": "1.0.0"})");
    add("user/Packages/old", R"({"name": "OLD", "version": "1.1.0"})");
    write("user/Packages/Plain/media/a.txt", "no description");
    write("user/Packages/.hidden/package-info.json", "{}");
    packages_path_build();
    // The expected text is the one listed() builds: folder, version, domain of the chosen copy,
    // and the domains that have a copy, added up. Both program folders count as 32 and the user's
    // as 4, so a package found in both gives 36.
    const struct {
        const char *name, *listed;
    } cases[] = {
        {"Song", "beside/Song 0.9.0 32 32"},     // of one domain, the later one
        {"Verse", "program/Verse 2.0.0 32 36"},  // newer than the user's
        {"Old", "user/Packages/old 1.1.0 4 36"}, // older than the user's
        {"Plain", "user/Packages/Plain 0 4 4"},
        {"Kwt", "- 0 1 1"}, // always there
        {".hidden", "(none)"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(listed(each.name), each.listed) << each.name;
    // The listed name is "Old", as the program's copy spells it, although the user's copy was
    // chosen and calls itself "OLD". An exact lookup of another spelling therefore gives 0, while
    // the lookup that ignores case finds the chosen folder. A path below that folder also leads
    // back to "Old".
    EXPECT_EQ(packages_getpackagepath("OLD"), 0);
    EXPECT_EQ(packages_getpackagepath_caseinsensitive("oLd"), id("user/Packages/old"));
    EXPECT_EQ(packages_verifypackagename(gensym("nothing")), gensym(""));
    EXPECT_EQ(packages_getpackagename_frompath(id("user/Packages/old/help")), gensym("Old"));

    // The user wants the program's copy.
    add("user/Packages/Song", R"({"name": "Song", "version": "3.0.0"})");
    // The copy just added is expected in the list without another packages_path_build() here.
    packages_setactivedomain(gensym("Song"), PACKAGE_DOMAIN_APPLICATION);
    EXPECT_EQ(listed("Song"), "user/Packages/Song 3.0.0 4 36"); // as a lower domain wins
    posted();
}

// Versions are compared number by number: 1.10.0 is newer than 1.9.0 since 10 > 9, while a
// comparison as text would put "1.9.0" last.
TEST_F(PackageList, KnowsWhichCopyIsNewer) {
    add("program/Song", R"({"name": "Song", "version": "1.9.0"})");
    add("user/Packages/Song", R"({"name": "Song", "version": "1.10.0"})");
    add("user/Packages/Plain", R"({"name": "Plain"})");
    packages_path_build();
    symbol* const song = gensym("Song");
    // Gives the version of the copy in one domain if it is newer than the copy in the other, else
    // "-". The dictionary of the newer copy comes back through the last argument, and both
    // dictionaries are released here, so the version has to be copied into a string first.
    const auto newer = [=](long domain, long than) {
        _dictionary *const info = packages_getinfo_fordomain(song, than), *found = nullptr;
        std::string version = "-";
        if (packages_is_domain_newer_than_info(song, domain, info, &found))
            version = info_text(found, gensym("version"));
        object_free(found);
        object_free(info);
        return version;
    };
    EXPECT_EQ(newer(PACKAGE_DOMAIN_USER, PACKAGE_DOMAIN_APPLICATION), "1.10.0");
    EXPECT_EQ(newer(PACKAGE_DOMAIN_APPLICATION, PACKAGE_DOMAIN_USER), "-");
    // Equal versions don't count as newer, so a copy is not newer than itself.
    EXPECT_EQ(newer(PACKAGE_DOMAIN_USER, PACKAGE_DOMAIN_USER), "-");
    EXPECT_EQ(packages_getinfo_fordomain(gensym("Verse"), PACKAGE_DOMAIN_USER), nullptr);
    // With 1 the clone maps names to versions, as the search for "Song":"1.10.0" shows. It belongs
    // to the caller.
    _dictionary* const versions = packages_cloneinfo(1);
    const std::string all = json(versions);
    EXPECT_NE(all.find(R"("Song":"1.10.0")"), std::string::npos) << all;
    object_free(versions);
}

// Each package fails at a different step: A has no entry for this platform, B asks for a system of
// at least 99.0, and C passes the version check with "none" but names only another processor. D
// meets all three conditions. The expected messages suit a 64-bit Intel build for the Macintosh.
TEST_F(PackageList, LeavesOutWhatDoesntRunHere) {
    add("program/A", R"({"os": {"windows": {}}})");
    add("program/B", R"({"os": {"macintosh": {"min_version": "99.0"}}})");
    add("program/C", R"({"os": {"macintosh": {"min_version": "none", "platform": ["arm"]}}})");
    add("program/D", R"({"os": {"macintosh": {"min_version": "10.1", "platform": ["x64"]}}})");
    packages_path_build();
    EXPECT_EQ(posted(), "Could not load package 'A', unsupported platform 'macintosh'.\n"
                        "Could not load package 'B', OS version unsupported.\n"
                        "Could not load package 'C', 64-bit architecture unsupported.");
    for (const char* name : {"A", "B", "C"})
        EXPECT_EQ(listed(name), "(none)") << name;
    EXPECT_EQ(listed("D"), "program/D 0 32 32");
}

// A package that extends another shares its logical name and depends on its switch. More is found
// only while both it and Base are enabled; its file lies one folder deeper to show that folders
// below "media" are searched too.
TEST_F(PackageList, PutsEnabledPackagesOnTheSearchPath) {
    write("program/Base/media/base.txt", "b");
    add("program/Base", R"({"extensible": 1})");
    write("program/More/media/deep/more.txt", "m");
    add("program/More", R"({"extends": "Base"})");
    packages_path_build();
    EXPECT_TRUE(finds("base.txt"));
    EXPECT_TRUE(finds("more.txt"));
    EXPECT_EQ(packages_getlogicalname(gensym("More")), gensym("Base"));

    packages_enablepackage_internal(gensym("Base"), 0, 0);
    EXPECT_FALSE(finds("base.txt"));
    packages_enablepackage_internal(gensym("More"), 0, 0);
    EXPECT_FALSE(finds("more.txt"));
    packages_enablepackage_internal(gensym("More"), 1, 0);
    EXPECT_FALSE(finds("more.txt")); // the package that it extends is off
    // More was switched on while Base was off. That choice was kept, so enabling Base alone brings
    // back the files of More.
    packages_enablepackage_internal(gensym("Base"), 1, 0);
    EXPECT_TRUE(finds("more.txt"));

    // The list holds path ids stored in place of object pointers, hence the cast when one is read.
    // The size is asserted first because the next line reads an element.
    _linklist* const folders = packages_createsubpathlist("media", 0);
    ASSERT_EQ(linklist_getsize(folders), 2);
    EXPECT_EQ((t_pathid)(intptr_t)linklist_getindex(folders, 0), id("program/Base/media"));
    object_free(folders);
}

// Entries are named by the file without the given suffix, so "b.two.json" becomes "b.two" and
// keeps its inner dot. The suffix must match in case, which leaves out "c.JSON". Of two files with
// one name, that of package A is kept and a message is posted.
TEST_F(PackageList, GathersTheFilesOfAllPackages) {
    write("program/A/interfaces/b.two.json", "1");
    write("program/A/interfaces/Zoo.json", "1");
    write("program/A/interfaces/c.JSON", "1");
    write("program/B/interfaces/b.two.json", "2");
    write("program/B/interfaces/a.json", "2");
    packages_path_build();
    // Drops what reading the packages posted, so that the next check sees only the message about
    // the duplicate.
    posted();
    _dictionary* contents = nullptr;
    packages_getsubpathcontents("interfaces", ".json", 0, nullptr, &contents);
    EXPECT_EQ(posted(), "multiple interfaces files named 'b.two', only the first one will be used");
    std::string found;
    // Follows the linked order of the dictionary rather than looking up keys, because the order is
    // tested as well. It ignores case: "Zoo" comes last, though plain character codes would put
    // "Z" before "a".
    for (const linklistelem* e = contents->order->head; e; e = e->next) {
        const auto* const entry =
            (const packageentry*)((_dictionary_entry*)e->thing)->value.value.as_obj;
        found += std::string(entry->name->name) + " " + entry->filename->name +
                 (entry->path == id("program/A/interfaces") ? " A, " : " B, ");
    }
    EXPECT_EQ(found, "a a.json B, b.two b.two.json A, Zoo Zoo.json A, ");
    object_free(contents);
}

// The file stays on disk throughout and only the flag changes. Each change needs a new
// packages_path_build() to take effect, and the flag is global, so it must be back at 0 for the
// tests that follow.
TEST_F(PackageList, IsEmptyInSafeMode) {
    write("program/Song/media/a.txt", "la");
    g_zub_safemode = 1;
    packages_path_build();
    EXPECT_FALSE(finds("a.txt"));
    // Even without packages there is a list to release, merely an empty one.
    _linklist* const folders = packages_createsubpathlist("media", 1);
    EXPECT_EQ(linklist_getsize(folders), 0);
    object_free(folders);
    g_zub_safemode = 0;
    packages_path_build();
    EXPECT_TRUE(finds("a.txt"));
}

// While the user's older packages are copied.
TEST_F(PackageList, WaitsUntilItMayStart) {
    // A start can be held back only before it has happened: the first suspend gives 0, the last
    // one -1. While it is held, neither building the paths nor packages_startup() makes the file
    // findable. Resuming catches up by itself, without another call to packages_startup().
    packages_started = false;
    EXPECT_EQ(packages_suspend_startup(), 0);
    write("program/Song/media/late.txt", "la");
    packages_path_build();
    packages_startup();
    EXPECT_FALSE(packages_started);
    EXPECT_FALSE(finds("late.txt"));
    packages_resume_startup();
    EXPECT_TRUE(finds("late.txt"));
    EXPECT_EQ(packages_suspend_startup(), -1);
}

TEST_F(PackageList, PrefersTranslations) {
    add("user/Packages/Lied", R"({"name": "Lied", "version": "1.0.0"})");
    write("user/Packages/Lied/help/a.txt", "song");
    write("user/Packages/Lied/media/b.txt", "song");
    add("es/packages/Lied", R"({"name": "Lied", "version": "1.0.1"})");
    write("es/packages/Lied/help/c.txt", "canto");
    packages_settranslation(gensym("es"), id("es"));
    packages_path_build();
    EXPECT_EQ(listed("Lied"), "es/packages/Lied 1.0.1 4 4");
    EXPECT_TRUE(finds("b.txt")); // isn't translated
    EXPECT_TRUE(finds("c.txt"));
    EXPECT_FALSE(finds("a.txt"));
    EXPECT_EQ(packages_getpackagename_frompath(id("es/packages/Lied/help")), gensym("Lied"));

    EXPECT_EQ(packages_removepackage(gensym("Lied")), 0); // the user's, and no translation
    EXPECT_EQ(listing("user/Packages").find("Lied"), std::string::npos);
    EXPECT_EQ(read("es/packages/Lied/help/c.txt"), "canto");
    // The translated file is still on disk, but it is no longer searched once the package it
    // translates is gone.
    EXPECT_FALSE(finds("c.txt"));
    posted();
}

// Both are told by their suffixes, code also in folders below.
TEST_F(PackageList, KnowsWhoBringsCodeAndLessons) {
    fileformat_add(".zublesson"_sym, "mLsn"_sym, 0, ps_, "lesson"_sym);
    fileformat_add(".jar"_sym, "jar "_sym, 0, ps_, "java"_sym);
    const struct {
        const char* file;
        long code, lessons;
    } cases[] = {
        {"lessons/first.zublesson", 0, 1}, {"lessons/deep/first.zublesson", 0, 0},
        {"lessons/first.txt", 0, 0},       {"media/first.zublesson", 0, 0},
        {"code/deep/thing.jar", 1, 0},     {"other/thing.jar", 0, 0},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.file);
        // Removes the file of the previous case, which would otherwise still count in this one.
        std::filesystem::remove_all(folder / "program/Song");
        write(std::string("program/Song/") + each.file, "x");
        packages_path_build();
        const t_pathid place = packages_getpackagepath("Song");
        // Must stop the test here: both questions answer 0 for a path of 0, so the cases that
        // expect 0 would pass without any package.
        ASSERT_TRUE(place);
        EXPECT_EQ(packages_needsrestart(place), each.code);
        EXPECT_EQ(packages_containslesson(place), each.lessons);
    }
    for (const long none : {packages_needsrestart(0), packages_containslesson(0),
                            packages_hasupdates(), (long)packages_getserverpackages()})
        EXPECT_EQ(none, 0);
}

// Without folders the package is reported with an empty last symbol. With folders, their names are
// joined to its own, so "Song" with "media" and "help" gives "Song_media_help". A package that
// can't be found adds nothing to the buffer and posts a message instead.
TEST_F(PackageList, HasThePackagesThatObjectsMayReport) {
    write("program/Song/media/a.txt", "la");
    packages_path_build();
    posted();
    binbuf* const reports = binbuf_new();
    atom names[2];
    atom_setsym(names, gensym("media"));
    atom_setsym(names + 1, gensym("help"));
    _atomarray* const folders = atomarray_new(2, names);
    fileusage_addpackage(reports, "Song", nullptr);
    fileusage_addpackage(reports, "Song", folders);
    fileusage_addpackage(reports, "Lost", folders);
    EXPECT_EQ(posted(), "unable to locate package 'Lost', could not add to standalone");
    EXPECT_EQ(describe(atoms_of(reports)),
              "s#CX saddpackage sSong s ; s#CX saddpackage sSong sSong_media_help ;");
    object_free(folders);
    object_free(reports);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
