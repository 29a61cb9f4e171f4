/*
 * Checks the list of files that a patcher needs: what is found, from where, under which flags, and
 * what happens when it is refreshed. A chain of small patchers is written into a folder and the
 * outermost is loaded as `song`. The tests add to its needs in two ways, by naming files with
 * jpatcher_adddependency() or by setting s_report, a function that reports files to a collector.
 * Then they make a list from the patcher and mostly compare it as text, one line for each entry. A
 * list is a picture of its moment: changes to files or reports show after
 * dependencylist_refresh().
 */
#include "kernel/object/symbol_literal.h"
#include "packages/dependencies.h"
#include "patcher/saving/dependencies.h"
#include "patcher/saving/patcherfile.h"
#include "tests/packages/reportingpatchers.h"
#include "tests/support/atoms.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/fileusage.h"
#include "zub/format.h"
#include "zub/jbox.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <chrono>
#include <cstdlib>
#include <ctime>
#include <functional>
#include <set>

// Here song.zubpat needs adder.zubpat, which needs deep.zubpat. The files in "parts" and
// new.zubpat are needed by nobody until a test names or reports them.
class Dependencies : public ReportingPatchers {
protected:
    void SetUp() override {
        ReportingPatchers::SetUp();
        write("deep.zubpat", patcher(""));
        write("adder.zubpat", patcher(object("deep")));
        write("parts/other.zubpat", patcher(object("deep")));
        write("parts/notes.txt", "la");
        write("new.zubpat", patcher(""));
        write("song.zubpat", patcher(object("adder")));
        // Both folders are on the search path, so their files are found by name alone. Tests that
        // need a file which is found only by its place put it into "apart", which isn't on the
        // path.
        for (const char* each : {"", "parts"})
            path_build(&s_pathlist_search, id(each), 1);
        // Loaded after the files are written and the path is built, as its boxes are looked up by
        // name.
        song = (_jpatcher*)fileload("song.zubpat", id());
        let_report(song, nullptr);
        // Both are called to drop what loading caused, so that a test sees its own messages and
        // bangs alone.
        posted();
        banged();
    }
    void TearDown() override {
        // The patcher goes while the folders it was loaded from are still on the search path.
        object_free(song);
        for (const char* each : {"parts", ""})
            path_removepath(id(each));
        ReportingPatchers::TearDown();
    }

    // Sets the date of a file to so many hours ago. Tests that write a file twice within a moment
    // use it to say whether its date counts as changed.
    void age(const char* name, int hours) const {
        std::filesystem::last_write_time(folder / name,
                                         std::filesystem::file_time_type::clock::now() -
                                             std::chrono::hours(hours));
    }

    // "name type flags: sources", one a line.
    static std::string text_of(void* list) {
        std::string text;
        for (long i = 0; i < dependencylist_getsize(list); ++i) {
            void* const entry = dependencylist_getindex(list, i);
            // Stays the empty symbol when the type has no name, which leaves two spaces in the
            // line, as in "lost.wav  1: song.zubpat".
            symbol* type = ps_;
            fileformat_filetypetosym((uint32_t)object_attr_getlong(entry, "type"_sym), &type);
            char line[512];
            // Flags are told in hexadecimal: "10" is 16, and "10000" is 65536.
            snprintf(line, sizeof(line), "%s%s %s %lx:", i ? "\n" : "",
                     object_attr_getsym(entry, "name"_sym)->name, type->name,
                     object_attr_getlong(entry, "flags"_sym));
            text += line;
            long count = 0;
            atom* sources = nullptr;
            object_attr_getvalueof(entry, "sources"_sym, &count, &sources);
            for (long s = 0; s < count; ++s)
                text += std::string(" ") + atom_getsym(sources + s)->name;
            // The call allocated the atoms, as count and pointer were 0 when it was asked, so they
            // are freed here for each entry.
            sysmem_freeptr(sources);
        }
        return text;
    }

    _jpatcher* song = nullptr;
};

TEST_F(Dependencies, AreFoundInPatchersFoldersAndReports) {
    void* const list = dependencylist_new(song);
    // deep.zubpat isn't in the song itself. It is there because adder.zubpat was read in turn, and
    // so has that as its source.
    EXPECT_EQ(text_of(list), "adder.zubpat JSON 0: song.zubpat\n"
                             "deep.zubpat JSON 0: adder.zubpat");

    // What the author names is read for what it needs, and plays nothing.
    jpatcher_adddependency(song, "parts"_sym, "fold"_sym);
    // There is no such file. It stays in the list all the same, without a type, so that somebody
    // can be told of it.
    jpatcher_adddependency(song, "lost.wav"_sym, "WAVE"_sym);
    dependencylist_refresh(list);
    // What was named comes first, each entry followed by what it brings: the folder with flag 1,
    // its files with 2, then what other.zubpat needs. deep.zubpat is needed twice but listed once,
    // with both sources, and stands where it was met first.
    EXPECT_EQ(text_of(list), "parts fold 1: song.zubpat\n"
                             "notes.txt TEXT 2: parts\n"
                             "other.zubpat JSON 2: parts\n"
                             "deep.zubpat JSON 0: other.zubpat adder.zubpat\n"
                             "lost.wav  1: song.zubpat\n"
                             "adder.zubpat JSON 0: song.zubpat");
    const std::string banged_too = banged();
    // Patchers were opened to see what they need, and a bang here would mean that one of them had
    // started to play.
    EXPECT_EQ(banged_too.find("bang"), banged_too.npos) << banged_too;
    object_free(list);
}

TEST_F(Dependencies, AreReadAgainOnlyWhenTheyChanged) {
    jpatcher_adddependency(song, "other.zubpat"_sym, "JSON"_sym);
    age("parts/other.zubpat", 5);
    void* const list = dependencylist_new(song);
    const std::string before = text_of(list);
    EXPECT_NE(before.find("deep.zubpat JSON 0: other.zubpat"), std::string::npos) << before;
    // The new content needs new.zubpat in place of deep.zubpat, and the date alone decides when
    // the list learns of it.
    write("parts/other.zubpat", patcher(object("new")));
    age("parts/other.zubpat", 5); // nobody sees it
    dependencylist_refresh(list);
    EXPECT_EQ(text_of(list), before);
    // Three hours instead of five is a different date, so this refresh reads the file and
    // new.zubpat appears with other.zubpat as its source.
    age("parts/other.zubpat", 3);
    dependencylist_refresh(list);
    const std::string after = text_of(list);
    EXPECT_NE(after.find("new.zubpat JSON 0: other.zubpat"), std::string::npos) << after;
    object_free(list);
}

TEST_F(Dependencies, KeepWhatObjectsReportedInUnchangedFiles) {
    // Reports a file in the usual way, and a package by writing the message into the collector
    // itself, which is a binbuf.
    s_report = [this](void* collector) {
        fileusage_addfile(collector, 0, "notes.txt", id("parts"));
        binbuf_vinsert((binbuf*)collector, "ssss", "#CX"_sym, "addpackage"_sym, "Beats"_sym,
                       "Beats_media"_sym);
    };
    jpatcher_adddependency(song, "other.zubpat"_sym, "JSON"_sym);
    // Both dates are set before the list is made and stay as they are, so the refresh below finds
    // the files unchanged.
    for (const char* file : {"parts/other.zubpat", "deep.zubpat"})
        age(file, 5);
    void* const list = dependencylist_new(song);
    const std::string before = text_of(list);
    EXPECT_NE(before.find("notes.txt"), std::string::npos) << before;
    EXPECT_NE(before.find("Beats pkg@ 10: Beats_media"), std::string::npos) << before;
    s_report = nullptr; // unless it is read again, nobody tells
    dependencylist_refresh(list);
    // With nobody left to report, notes.txt and Beats can only come from what the list kept of the
    // first reading.
    EXPECT_EQ(text_of(list), before);
    object_free(list);
}

// What the message "dependency" says.
TEST_F(Dependencies, ArePrintedByMessage) {
    jpatcher_adddependency(song, "notes.txt"_sym, "TEXT"_sym);
    jpatcher_adddependency(song, "parts"_sym, "fold"_sym);
    // Sends the message to the patcher and gives back what was posted, without the lines that hold
    // a file's date, as these change with each run.
    const auto said = [this](const char* message) {
        object_method_parse(song, "dependency"_sym, message, nullptr);
        std::string all = posted();
        // Cuts from the found word up to and including the end of its line. The search goes on
        // from the same place, as the next line has moved there.
        for (size_t at = 0; (at = all.find("    diskfilemodtime", at)) != all.npos;) // of today
            all.erase(at, all.find('\n', at) + 1 - at);
        return all;
    };
    // "dump" names the two that were added by hand, "dumpall" also tells the three that followed
    // from them.
    EXPECT_EQ(said("dump"), "patcher dependencies:\n"
                            "  notes.txt (TEXT)\n"
                            "  parts (fold)");
    // Types appear as decimal numbers: 1413830740 is 0x54455854, the characters TEXT. notes.txt
    // was named and also lies in the folder, so it has both sources but the flag of a named one.
    // The sizes are those of the files SetUp() wrote, 2 for "la", so another content there or in
    // patcher() changes them here.
    EXPECT_EQ(said("dumpall"), R"(dependencies: 5 total
  name=notes.txt
    type=1413830740
    flags=DEPENDENCY_FLAG_EXPLICIT
    diskfilesize=2
    sources=[song.zubpat, parts]
  name=parts
    type=1718578276
    flags=DEPENDENCY_FLAG_EXPLICIT
    diskfilesize=0
    sources=[song.zubpat]
  name=other.zubpat
    type=1246973774
    flags=DEPENDENCY_FLAG_FROMONLYFOLDER
    diskfilesize=160
    sources=[parts]
  name=deep.zubpat
    type=1246973774
    flags=
    diskfilesize=100
    sources=[other.zubpat, adder.zubpat]
  name=adder.zubpat
    type=1246973774
    flags=
    diskfilesize=160
    sources=[song.zubpat])");
    EXPECT_EQ(said("add"), "");
    EXPECT_EQ(said("nonsense 1"), "");
}

TEST_F(Dependencies, AreDatedByTheUsersClock) {
    jpatcher_adddependency(song, "notes.txt"_sym, "TEXT"_sym);
    // The first number is the seconds from the start of 1904 to that of 1970, the second counts
    // from 1970.
    constexpr uint64_t date = 2082844800u + 1615151100u; // 2021-03-07 21:05 in Greenwich
    ASSERT_EQ(path_setfilemoddate("notes.txt", id("parts"), date), 0);
    const char* const before = getenv("TZ");
    // Copied, because the pointer from getenv() may no longer hold once setenv() has run.
    // Afterwards `before` only says whether the variable was set at all.
    const std::string zone = before ? before : "";
    // A zone five hours behind Greenwich without summer time, so 21:05 has to come out as 16:05 on
    // any machine.
    setenv("TZ", "EST5", 1);
    tzset();
    object_method_parse(song, "dependency"_sym, "dumpall", nullptr);
    // Put back before anything is checked, so a failure can't leave the zone changed for later
    // tests. The C library takes note of either change in tzset().
    before ? setenv("TZ", zone.c_str(), 1) : unsetenv("TZ");
    tzset();
    const std::string all = posted();
    EXPECT_NE(all.find("diskfilemodtime=2021-03-07 16:05:00"), all.npos) << all;
}

// Two files that need each other come to an end.
TEST_F(Dependencies, MayGoInCircles) {
    // Writes two patchers of which each names the other among its dependencies, without any boxes.
    for (const char* name : {"one", "two"}) {
        const std::string other = *name == 'o' ? "two" : "one";
        write(std::string(name) + ".zubpat",
              R"({"patcher": {"fileversion": 1, "boxes": [], "dependencies": [{"name": ")" + other +
                  R"(.zubpat", "type": "JSON"}]}})");
    }
    jpatcher_adddependency(song, "one.zubpat"_sym, "JSON"_sym);
    void* const list = dependencylist_new(song);
    // The first turn looks at the new list, the second at the refreshed one: reading again mustn't
    // add entries or sources.
    for (int i = 0; i < 2; ++i) {
        // one.zubpat is needed by the song and by two.zubpat, and the circle closes by adding a
        // source to its entry instead of a second entry.
        EXPECT_EQ(text_of(list), "one.zubpat JSON 1: two.zubpat song.zubpat\n"
                                 "two.zubpat JSON 0: one.zubpat\n"
                                 "adder.zubpat JSON 0: song.zubpat\n"
                                 "deep.zubpat JSON 0: adder.zubpat");
        dependencylist_refresh(list);
    }
    object_free(list);
}

TEST_F(Dependencies, AreReportedByObjects) {
    s_report = [this](void* collector) {
        // Reported with folders in its name, which don't reach the list: the entry is called
        // notes.txt. The 1 given here appears there as flag 4.
        fileusage_addfile(collector, 1, "some/where/notes.txt", id("parts"));
        fileusage_addfile(collector, 0, "lost.zubpat", 0);
    };
    void* const list = dependencylist_new(song);
    const std::string text = text_of(list);
    // Both lines are searched for as one text, so they must follow each other in the order of the
    // reports. lost.zubpat has no place and isn't found, so its type is empty.
    EXPECT_NE(text.find("notes.txt TEXT 4: testbox\nlost.zubpat  0: testbox"), text.npos) << text;

    // A file in a reported folder comes with it, when the report says that it may.
    s_report = [this](void* collector) {
        fileusage_addfile(collector, 4, "notes.txt", id("parts"));
        fileusage_addfile(collector, 0, "other.zubpat", id("parts"));
        fileusage_addfolder(collector, id("parts"), 0);
    };
    dependencylist_refresh(list);
    // notes.txt was reported with 4 and leaves its entry to the folder. other.zubpat lies in the
    // same folder but was reported with 0, and keeps its own.
    EXPECT_EQ(text_of(list).find("notes.txt"), std::string::npos) << text_of(list);
    EXPECT_NE(text_of(list).find("other.zubpat JSON 0: testbox"), text.npos) << text_of(list);
    object_free(list);
}

// Also by patchers that report themselves.
TEST_F(Dependencies, AreReportedInManyWays) {
    write("apart/two words.txt", "la");
    // The same kinds of file by four routes: with place and type, by name along the search path,
    // and by a full path. "apart" isn't searched, so "two words.txt" is found by the place given
    // with it. The last two calls speak of folders and must leave no entry.
    s_report = [this](void* collector) {
        fileusage_addfiletype(collector, 0, "two words.txt", id("apart"), 0x54455854);
        fileusage_addfilename(collector, 0, "notes.txt");
        fileusage_addpathname(collector, 1, (folder / "parts/other.zubpat").c_str());
        fileusage_copyfolder(collector, "samples", 0);
        fileusage_makefolder(collector, "recorded");
    };
    void* const list = dependencylist_new(song);
    const std::string text = text_of(list);
    for (const char* const each : {"two words.txt TEXT 0: testbox", "notes.txt TEXT 0: testbox",
                                   "other.zubpat JSON 4: testbox"})
        EXPECT_NE(text.find(each), text.npos) << each << " in\n" << text;
    EXPECT_EQ(text.find("samples"), text.npos); // for programs that stand alone
    EXPECT_EQ(text.find("recorded"), text.npos);
    // A set, so an entry that is visited twice counts once, and the sizes agree only if each was
    // reached.
    std::set<void*> entries;
    // The plus turns the lambda into a plain function pointer, which the cast to `method` needs.
    object_method(
        list, "funall"_sym,
        (method) + [](void* entry, std::set<void*>* all) { all->insert(entry); }, &entries);
    EXPECT_EQ((long)entries.size(), dependencylist_getsize(list));
    // A folder with a place is there by its files.
    s_report = [this](void* collector) { fileusage_addfolder(collector, id("parts"), 0); };
    dependencylist_refresh(list);
    // One less than the whole list: the entry of the folder "parts" is left out of this count.
    EXPECT_EQ((long)object_method(list, "getfilteredsize"_sym, 0L),
              dependencylist_getsize(list) - 1);
    object_free(list);
}

// Files of one name in two folders, of which a collective could hold one.
TEST_F(Dependencies, MayShareTheirNames) {
    // The content must differ from the "la" in the other folder, as copies of one file are no
    // problem, see the next test.
    write("apart/notes.txt", "other");
    s_report = [this](void* collector) {
        fileusage_addfile(collector, 0, "notes.txt", id("parts"));
        fileusage_addfile(collector, 0, "notes.txt", id("apart"));
    };
    void* const list = dependencylist_new(song);
    const std::string text = text_of(list);
    // Both files share a single line, marked with 0x10000.
    EXPECT_NE(text.find("notes.txt TEXT 10000: testbox"), text.npos) << text;
    const std::vector<std::string> problems = dependencylist_problems(list, 0);
    ASSERT_EQ(problems.size(), 1u);
    EXPECT_NE(problems[0].find("notes.txt"), std::string::npos) << problems[0];
    // With a type to go by, a name may lack its ending: "notes" finds notes.txt. Parts of a name,
    // such as "note" or "notes.tx", find nothing, and neither does "notes" when no types are
    // given.
    const uint32_t types[] = {0x54455854};
    EXPECT_TRUE(dependencylist_getnamed(list, "notes"_sym, types, 1));
    EXPECT_FALSE(dependencylist_getnamed(list, "note"_sym, types, 1));
    EXPECT_FALSE(dependencylist_getnamed(list, "notes.tx"_sym, types, 1));
    EXPECT_FALSE(dependencylist_getnamed(list, "notes"_sym, nullptr, 0));
    object_free(list);
}

// Collectives tell no capital letters from small ones, the disk does.
TEST_F(Dependencies, MayDifferInTheCaseOfTheirNamesAlone) {
    // `lost` says whether a collective would lose a file. "Notes.txt" clashes with notes.txt,
    // which holds "la": with "other" in it one problem is expected, with "la" none.
    const struct {
        const char *name, *content;
        bool lost;
    } others[] = {
        {"Notes.txt", "other", true},
        {"Notes.txt", "la", false},  // a copy
        {"Song.zubpat", "{}", true}, // beside the patcher itself
    };
    for (const auto& other : others) {
        write(std::string("apart/") + other.name, other.content);
        // Refers to the loop's own variable, so the list has to be made within the same turn.
        s_report = [&](void* collector) {
            fileusage_addfile(collector, 0, "notes.txt", id("parts"));
            fileusage_addfile(collector, 0, other.name, id("apart"));
        };
        void* const list = dependencylist_new(song);
        EXPECT_EQ(dependencylist_problems(list, 0).size(), other.lost ? 1u : 0u)
            << other.name << other.content;
        object_free(list);
    }
}

// By their places or along the search path, as "read notes.txt" does in a message.
TEST_F(Dependencies, AreNamedInTexts) {
    write("apart/tune.mid", "MThd");
    // Of the words in this box, the full path leads to tune.mid, which isn't on the search path,
    // and notes.txt is found along it. "0.5" has a dot but is a number, and lost.mid doesn't
    // exist. Neither may appear.
    write("talks.zubpat", patcher(object("pack " + (folder / "apart/tune.mid").string() +
                                         " notes.txt 0.5 lost.mid")));
    auto* const talks = (_jpatcher*)fileload("talks.zubpat", id());
    void* const list = dependencylist_new(talks);
    EXPECT_EQ(text_of(list), "tune.mid Midi 0: talks.zubpat\n"
                             "notes.txt TEXT 0: talks.zubpat");
    object_free(list);
    object_free(talks);
}

// One box knows where the file lies, another has its name alone.
TEST_F(Dependencies, AreFoundForAllWhenOneKnowsThePlace) {
    write("apart/beat.txt", "boom");
    const auto byname = [](void* x) { fileusage_addfile(x, 0, "beat.txt", 0); };
    const auto placed = [this](void* x) { fileusage_addfile(x, 0, "beat.txt", id("apart")); };
    // Tried in both orders, since an entry made without a place has to take it from a later
    // report, and one that has it mustn't lose it.
    for (const bool first : {true, false}) {
        s_report = [&](void* collector) {
            first ? byname(collector) : placed(collector);
            first ? placed(collector) : byname(collector);
        };
        void* const list = dependencylist_new(song);
        void* const entry = dependencylist_getnamed(list, "beat.txt"_sym, nullptr, 0);
        ASSERT_TRUE(entry);
        EXPECT_EQ(object_attr_getlong(entry, "path"_sym), id("apart"));
        // Two reports of one name would be a problem if they were taken for two files.
        EXPECT_TRUE(dependencylist_problems(list, 0).empty());
        object_free(list);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
