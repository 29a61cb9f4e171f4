/*
 * Checks how files are found by name and how the list of searched folders keeps up with the disk.
 * A typical test writes files below its own folder, adds some of the folders with search(), and
 * compares what found() answers: place and type, or "(none)". Changes on the disk are either told
 * by path_pathcache_notifyfolderchanged() or awaited with wait_for_notice() and settle(), and
 * several tests check what is answered in between. The search list, the slots and g_upcalls are
 * global, so tests that replace upcalls put the old ones back. Long results are compared with
 * stored texts.
 */
#include "files/searchpath/pathslots.h"
#include "files/searchpath/searchpath.h"
#include "files/searchpath/singlefiles.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/upcalls.h"
#include "tests/files/support/search.h"
#include "tests/support/atoms.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <chrono>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <sys/mount.h>
#include <utility>

namespace fs = std::filesystem;

namespace {

using LocateFile = SearchTest;
using SearchPath = SearchTest;

const std::initializer_list<const char*> loadable = {"iLaX", "JSON", "zubb", "TEXT"};

// Gives just the last part of the folder's path, which is enough to tell the test's folders apart.
// An id that has no name gives "?" instead of failing.
std::string folder_name(t_pathid id) {
    char name[PATH_NAME_SIZE];
    t_pathid parent = 0;
    return path_getname(id, name, &parent) ? "?" : name;
}

// Keeps the order of the list, which the tests compare as well. Each place is followed by a space,
// the last one too, so a list of a and a/1 reads "a a/1 ".
std::string folders(const pathlink* list, const fs::path& folder) {
    std::string names;
    for (; list; list = list->next) {
        char system[PATH_NAME_SIZE];
        EXPECT_EQ(path_toabsolutesystempath(list->id, nullptr, system), 0);
        names += fs::path(system).lexically_relative(folder).string() + " ";
    }
    return names;
}

} // namespace

// Older plug-ins ask in these ways. Names have to be complete.
TEST_F(LocateFile, AnswersOlderQuestions) {
    write("a/verse.zubpat", "{}");
    write("b/plain.txt", "text");
    write("default/near.txt", "text");
    search("a");
    search("b");
    const uint32_t text[] = {type_code("TEXT")};
    char name[PATH_NAME_SIZE];
    t_pathid path = 0;
    uint32_t type = 0;
    // Reads name and path by reference. The question stands in the argument, so it is asked and
    // has filled both in before this runs.
    const auto place = [&](short failed) { return failed ? "-" : folder_name(path) + "/" + name; };
    const struct {
        const char *name, *textfile, *any;
    } cases[] = {{"plain.txt", "b/plain.txt", "b/plain.txt"},
                 {"near.txt", "default/near.txt", "default/near.txt"},
                 {"verse.zubpat", "-", "a/verse.zubpat"},
                 {"gone.txt", "-", "-"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // The functions write into both variables. Each question therefore starts from the plain
        // name and from 0, or the answer of the one before could pass for its own.
        const auto named = [&] {
            path = 0;
            strcpy(name, c.name);
            return name;
        };
        // Starts at 1, so that a change shows: a text file that is found sets it to 0, and a miss
        // leaves 1. That is why it can be compared with missing.
        short binary = 1;
        const bool missing = locatefile(named(), &path, &binary);
        EXPECT_EQ(place(missing), c.textfile);
        EXPECT_EQ(binary, missing);
        EXPECT_EQ(place(locatefiletype(named(), &path, text[0], 0)), c.textfile);
        EXPECT_EQ(place(locatefilelist(named(), &path, &type, text, 1)), c.textfile);
        EXPECT_EQ(place(locateanyfile(c.name, named(), &path)), c.any);
        symbol* pathname = ps_;
        // This one answers with a whole path in a symbol, so just its end is compared with the
        // expected place.
        const bool found = !path_absolutepath(&pathname, gensym(c.name), nullptr, 0);
        EXPECT_EQ(found, strcmp(c.any, "-") != 0);
        if (found) {
            EXPECT_TRUE(std::string(pathname->name).ends_with(c.any)) << pathname->name;
        }
    }
    // near.txt lies in the default folder, which isn't part of this list, while the questions
    // above found it there.
    strcpy(name, "near.txt"); // in one list only
    EXPECT_NE(locatefile_pathlist(s_pathlist_search, name, &path, &type, text, 1), 0);
    strcpy(name, "plain.txt");
    EXPECT_EQ(locatefile_pathlist(s_pathlist_search, name, &path, &type, text, 1), 0);
    EXPECT_EQ(path, id("b"));
}

TEST_F(LocateFile, CompletesNamesAndLeavesThemWhenNothingIsThere) {
    write("a/verse.zubpat", "{}");
    write("a/plain", "text");
    // Two pairs that differ just in case, which needs a disk that tells them apart.
    for (const char* const name : {"a/Drum.zubpat", "a/drum.zubpat", "a/Notes", "a/notes"})
        write(name, "text");
    write("default/near.zubpat", "{}");
    write("default/sub/deep.zubpat", "{}");
    write("default/take 1:2.zubpat", "{}");
    write("default/sub/take 3:4.zubpat", "{}");
    search("a");
    // With types given, a suffix that belongs to one of them may be missing: verse is found as
    // JSON, but not as TEXT. Without types the name has to be complete. Case doesn't matter as
    // long as no file is written exactly as asked: drum gets drum.zubpat, but DRUM gets
    // Drum.zubpat.
    const struct {
        const char* name;
        std::initializer_list<const char*> types;
        const char* found;
    } cases[] = {
        {"verse", {"JSON"}, "a/verse.zubpat JSON"},
        {"VERSE", loadable, "a/verse.zubpat JSON"},
        {"verse.zubpat", {"JSON"}, "a/verse.zubpat JSON"},
        {"verse.zubpat", {}, "a/verse.zubpat JSON"},
        {"verse", {"TEXT"}, "(none)"},
        {"verse", {}, "(none)"},
        {"verse.pat", {"JSON"}, "(none)"},
        {"plain", {"TEXT"}, "a/plain TEXT"},
        {"Drum", {"JSON"}, "a/Drum.zubpat JSON"}, // of two, the one that is written so
        {"drum", {"JSON"}, "a/drum.zubpat JSON"},
        {"drum.zubpat", {"JSON"}, "a/drum.zubpat JSON"},
        {"DRUM", {"JSON"}, "a/Drum.zubpat JSON"},
        {"Notes", {"TEXT"}, "a/Notes TEXT"},
        {"notes", {"TEXT"}, "a/notes TEXT"},
        {"near", {"JSON"}, "default/near.zubpat JSON"},
        {"sub/deep.zubpat", {"JSON"}, "default/sub/deep.zubpat JSON"},
        {"./near.zubpat", {}, "default/near.zubpat JSON"},
        {"take 1:2", {"JSON"}, "default/take 1:2.zubpat JSON"}, // which could be a place, too
        {"sub/take 3:4.zubpat", {}, "default/sub/take 3:4.zubpat JSON"},
        {"./take 1:2.zubpat", {}, "default/take 1:2.zubpat JSON"},
        {"take 1:3", {"JSON"}, "(none)"},
        {"other/verse.zubpat", {"JSON"}, "(none)"}, // its last part alone isn't looked for
        {"", {}, "(none)"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(found(c.name, c.types), c.found) << c.name;

    char pathname[PATH_NAME_SIZE];
    // A whole path is accepted in place of a name, too.
    path_topathname(id("a"), "verse.zubpat", pathname);
    EXPECT_EQ(found(pathname, {"JSON"}), "a/verse.zubpat JSON");
    char name[PATH_NAME_SIZE] = "near.zubpat";
    t_pathid path;
    uint32_t type;
    // The name is complete and the file exists, but just in the default folder, which the flag
    // leaves out.
    EXPECT_NE(locatefile_extended_flags(name, &path, &type, nullptr, 0, LOCATE_NO_DEFAULT), 0);
}

TEST_F(LocateFile, FindsWhatIsNamedFromTheHomeFolder) {
    write((fs::path(getenv("HOME")) / "zub near.txt").lexically_relative(folder), "text");
    // A folder that is really called ~ lies in the default folder. "./~/" leads there, while "~/"
    // at the very start means the home folder.
    write("default/~/zub near.txt", "text");
    write("default/~/zub far.txt", "text");
    // The last case has a place of 0, which stands for a miss: zub far.txt exists in the folder
    // called ~ but not in the home folder, so the answer is -1 and path keeps its 0.
    for (const auto& [given, place] : {std::pair("~/zub near.txt", path_userfolder()),
                                       {"./~/zub near.txt", id("default/~")},
                                       {"~/zub far.txt", (t_pathid)0}}) {
        char name[PATH_NAME_SIZE];
        strcpy(name, given);
        t_pathid path = 0;
        uint32_t type = 0;
        EXPECT_EQ(path_searchpathname(name, &path, &type, nullptr, 0, 0), place ? 0 : -1) << given;
        EXPECT_EQ(path, place) << given;
    }
    fs::remove(fs::path(getenv("HOME")) / "zub near.txt");
}

TEST_F(LocateFile, TakesTheFirstFolderAndSaysSoOnce) {
    write("a/twice.zubpat", "1");
    write("b/twice.zubpat", "2");
    write("c/twice.zubpat", "3");
    for (const char* name : {"a", "b", "c"})
        search(name);
    // Empties what has been posted so far, so that the next call gives just the lines that the
    // question below causes.
    posted();
    EXPECT_EQ(found("twice.zubpat"), "a/twice.zubpat JSON");
    const std::string lines = posted();
    EXPECT_EQ(std::count(lines.begin(), lines.end(), '\n'), 4) << lines;
    EXPECT_NE(lines.find("you have multiple files in your search path with the name twice.zubpat"),
              std::string::npos);
    EXPECT_NE(lines.find("b/twice.zubpat"), std::string::npos);
    EXPECT_EQ(found("twice", {"JSON"}), "a/twice.zubpat JSON");
    // The next one takes its place, whatever changed before it.
    path_pathcache_notifyfolderchanged(nullptr, id("a"));
    EXPECT_EQ(found("twice.zubpat"), "a/twice.zubpat JSON");
    // Nobody tells of this. The lookup itself has to see that the file is gone and go on to the
    // next folder, b.
    fs::remove(folder / "a/twice.zubpat");
    EXPECT_EQ(found("twice.zubpat"), "b/twice.zubpat JSON");
    path_removepath(id("b"));
    EXPECT_EQ(found("twice", {"JSON"}), "c/twice.zubpat JSON");
    // Nothing was posted since the first question: neither asking again nor a new first file
    // repeats the complaint.
    EXPECT_EQ(posted(), "");
}

TEST_F(LocateFile, PrefersTheTypeThatIsNamedFirst) {
    write("a/x.txt", "text");
    write("b/x.zubpat", "{}");
    search("a");
    search("b");
    EXPECT_EQ(found("x", {"TEXT", "JSON"}), "a/x.txt TEXT");
    // The order of types counts before that of folders: b/x.zubpat wins although a comes first in
    // the search path.
    EXPECT_EQ(found("x", {"JSON", "TEXT"}), "b/x.zubpat JSON");
    // A file called just x needs no suffix, and so it beats both others, though its folder is the
    // last and its type is named second.
    write("c/x", "text");
    search("c");
    EXPECT_EQ(found("x", {"JSON", "TEXT"}), "c/x TEXT");
}

TEST_F(LocateFile, LooksIntoFilesWhoseSuffixHasSeveralTypes) {
    // Both types get the same suffix, so the name alone can't tell which of them a file has.
    for (const char* type : {"Fst1", "Snd2"})
        fileformat_add(gensym(".twofold"), gensym(type), 0, nullptr, nullptr);
    // A file that begins with the character 2 is Snd2. x.twofold does, so it must not be found as
    // Fst1.
    atom pattern[] = {symbol_atom("Snd2"), symbol_atom("2")}; // its first byte
    fileformat_definesniffer(nullptr, nullptr, 2, pattern);
    write("a/x.twofold", "2 and more");
    search("a");
    // Asks everything twice, so that an answer kept from the first round has to be right as well.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(found("x", {"Snd2"}), "a/x.twofold Snd2");
        EXPECT_EQ(found("x", {"Fst1"}), "(none)");
    }
    // Written again, it may be of the other type, though the folder holds the same names as before.
    fs::last_write_time(folder / "a", fs::file_time_type::clock::now() - std::chrono::hours(1));
    for (const char* const text : {"1 now", "2 again"}) {
        path_pathcache_notifyfolderchanged(nullptr, id("a"));
        std::ofstream(folder / "a/x.twofold") << text;
        path_pathcache_notifyfolderchanged(nullptr, id("a"));
        // "1 now" makes the file Fst1. "2 again" turns it back into Snd2, so asking for Fst1 finds
        // nothing, though the name was the same throughout.
        EXPECT_EQ(found("x", {"Fst1"}), *text == '1' ? "a/x.twofold Fst1" : "(none)");
    }
}

TEST_F(LocateFile, SeesNewFilesAfterASecondAndNeverDeletedOnes) {
    write("a/old.zubpat", "{}");
    write("a/old2.zubpat", "{}");
    search("a");
    fs::remove(folder / "a/old.zubpat");
    fs::remove(folder / "a/old2.zubpat");
    // No notice was given: a deleted file is missed at once, with its whole name as well as
    // without suffix.
    EXPECT_EQ(found("old.zubpat"), "(none)");
    EXPECT_EQ(found("old2", {"JSON"}), "(none)");
    write("a/new.zubpat", "{}");
    write("a/sub/inner.zubpat", "{}");
    // A new file, by contrast, stays unknown until its folder's change has been noticed.
    EXPECT_EQ(found("new.zubpat"), "(none)");
    // Waits for inner, which takes longer than new: its folder is new as well and has to join the
    // search path first. The loop ends as soon as it is found, and after 100 rounds at the latest.
    for (int i = 0; i < 100 && found("inner", {"JSON"}) == "(none)"; ++i) {
        wait_for_notice();
        settle();
    }
    EXPECT_EQ(found("new.zubpat"), "a/new.zubpat JSON");
    EXPECT_EQ(found("inner", {"JSON"}), "a/sub/inner.zubpat JSON");
}

TEST_F(LocateFile, FollowsLinksToTheirTarget) {
    write("elsewhere/real.zubpat", "{}");
    fs::create_directories(folder / "a");
    fs::create_symlink(folder / "elsewhere/real.zubpat", folder / "a/link.zubpat");
    search("a");
    // The answer names the target's folder and the target's name, not the link's, even though
    // elsewhere isn't searched.
    EXPECT_EQ(found("link", {"JSON"}), "elsewhere/real.zubpat JSON");
    // The same holds for a link in the default folder.
    fs::create_symlink(folder / "elsewhere/real.zubpat", folder / "default/near.zubpat");
    EXPECT_EQ(found("near", {"JSON"}), "elsewhere/real.zubpat JSON");
}

TEST_F(LocateFile, FindsFoldersByTheirName) {
    write("a/shelf/x.zubpat", "{}");
    write("a/Gesa\u0308nge/y.zubpat", "{}"); // as other systems write it
    search("a");
    t_pathid path = 0;
    EXPECT_EQ(nameinpath("shelf", &path), 0);
    EXPECT_EQ(path, id("a/shelf"));
    // Asks with the one character for a-umlaut, while the folder on the disk has an a followed by
    // a combining mark. Both spellings have to count as the same name.
    EXPECT_EQ(nameinpath("Ges\u00e4nge", &path), 0);
    EXPECT_EQ(path, id("a/Gesa\u0308nge"));
    EXPECT_EQ(nameinpath("", &path), -1);
    EXPECT_EQ(path_sysnameinpath("shelf", &path), 0);
    // This one looks just below the folder that it is given: shelf lies below a, not below
    // default.
    EXPECT_EQ(path_nameinpath("shelf", id("default"), &path), -1);
    EXPECT_EQ(path_nameinpath("shelf", id("a"), &path), 0);
    // Tells where a file is that is no longer in the folder where it was expected. 0 means that it
    // is still there, as in the second call.
    EXPECT_EQ(updatepath_pathhaschanged("x.zubpat", id("a")), id("a/shelf"));
    EXPECT_EQ(updatepath_pathhaschanged("x.zubpat", id("a/shelf")), 0);
}

TEST_F(SearchPath, HoldsEachFolderOnceWithWhatIsBelowIt) {
    // Hidden folders, node_modules and folders with the suffix .zbo aren't taken into the list,
    // and neither is what they hold.
    for (const char* name : {"a/2/x", "a/1/y", "a/.hidden/x", "a/node_modules/x", "a/p.zbo/x"})
        write(name, "");
    // The link leads back to a. Without the rule that each folder is held once, going down through
    // it would never end.
    fs::create_directory_symlink(folder / "a", folder / "a/1/up");
    search("a");
    EXPECT_EQ(folders(s_pathlist_search, folder), "a a/1 a/2 ");
    write("a/3/x", "");
    // Building again from the same folder adds just what is missing, here a/3.
    path_build(&s_pathlist_search, id("a"), 1);
    EXPECT_EQ(folders(s_pathlist_search, folder), "a a/1 a/2 a/3 ");
    search("b");
    fs::remove_all(folder / "a/1");
    write("a/2/new/x", "");
    path_pathcache_notifyfolderchanged(nullptr, id("a"));
    EXPECT_EQ(folders(s_pathlist_search, folder), "a a/2 a/3 b "); // others tell for themselves
    path_pathcache_notifyfolderchanged(nullptr, id("a/2"));
    // What is found later goes to the end, behind b, and not beside its parent. The notice for a
    // didn't bring it, since that covers just the entries right inside a.
    EXPECT_EQ(folders(s_pathlist_search, folder), "a a/2 a/3 b a/2/new ");
    // Takes out all that came with a, including a/2/new, which stands behind b.
    path_removepath(id("a"));
    EXPECT_EQ(folders(s_pathlist_search, folder), "b ");
    t_pathid next = 0;
    EXPECT_EQ(path_getnext(s_pathlist_search, &next), 0);
    EXPECT_EQ(next, id("b"));
    EXPECT_EQ(path_getnext(s_pathlist_search, &next), -1);
    // The two calls together post just the one line below. Taking in the root would mean going
    // through the whole disk.
    path_build(&s_pathlist_search, 0, 1);
    path_addnamed(1, "/", 1, 0);
    EXPECT_EQ(posted(), "cannot build search path from root directory /: these are all folders");
}

TEST_F(SearchPath, FollowsFoldersWhereverTheyMove) {
    // Moves a folder, tells of the change in both parents in the given order, and asks for a file
    // deep inside, whose own folder nobody mentions.
    const auto moved = [this](const char* from, const char* to, const char* first,
                              const char* second) {
        fs::rename(folder / from, folder / to);
        for (const char* const each : {first, second})
            path_pathcache_notifyfolderchanged(nullptr, id(each));
        return found("one", {"JSON"});
    };
    write("a/x/deep/deeper/one.zubpat", "{}");
    write("b/two.zubpat", "{}");
    write("outside/three.zubpat", "{}");
    search("a");
    search("b");
    // Whichever of the two folders tells first.
    EXPECT_EQ(moved("a/x", "b/x", "a", "b"), "b/x/deep/deeper/one.zubpat JSON");
    // Now a is the folder that gains x, and it tells first: x is seen in its new place before b
    // has noticed the loss. In the move before, the folder that lost x told first.
    EXPECT_EQ(moved("b/x", "a/x", "a", "b"), "a/x/deep/deeper/one.zubpat JSON");
    path_removepath(id("b")); // it went along with nothing of the other
    EXPECT_EQ(folders(s_pathlist_search, folder), "a a/x a/x/deep a/x/deep/deeper ");
    // Another folder may have its old name at once.
    fs::rename(folder / "a/x", folder / "a/y");
    // The name a/x now belongs to another folder. What is known of the old one has to go along to
    // a/y, and both files have to be found in their right places.
    write("a/x/deep/four.zubpat", "{}");
    path_pathcache_notifyfolderchanged(nullptr, id("a"));
    EXPECT_EQ(found("one", {"JSON"}), "a/y/deep/deeper/one.zubpat JSON");
    EXPECT_EQ(found("four", {"JSON"}), "a/x/deep/four.zubpat JSON");
    // outside isn't searched, so the folder and all below it leave the list. Just a can tell of it
    // and is named twice, since moved() wants two folders.
    EXPECT_EQ(moved("a/y", "outside/y", "a", "a"), "(none)");
    EXPECT_EQ(folders(s_pathlist_search, folder), "a a/x a/x/deep ");
}

// As a drive does.
TEST_F(SearchPath, TakesFoldersAgainThatComeBack) {
    write("drive/one.zubpat", "{}");
    write("drive/deep/two.zubpat", "{}");
    fs::last_write_time(folder / "drive", fs::file_time_type::clock::now() - std::chrono::hours(1));
    // The id is kept, since it is needed for a notice while there is no folder at this place.
    const t_pathid drive = search("drive");
    // Called for the folder that it makes: the renames below need away to exist.
    id("away");
    // Waits for the program's own notice, for 100 rounds at most, and then asks once more, so that
    // a failure shows what was answered instead.
    const auto soon_finds = [this](const char* name) {
        for (int i = 0; i < 100 && found(name) == "(none)"; ++i) {
            wait_for_notice();
            settle();
        }
        return found(name);
    };
    // It is back before anybody has heard that it went, but somebody has looked.
    fs::rename(folder / "drive", folder / "away/drive");
    // This miss must not be remembered as final: the same question has to succeed after the folder
    // is back and its notice has come.
    EXPECT_EQ(found("one.zubpat"), "(none)");
    fs::rename(folder / "away/drive", folder / "drive");
    path_pathcache_notifyfolderchanged(nullptr, drive);
    EXPECT_EQ(found("one.zubpat"), "drive/one.zubpat JSON");
    // Much later.
    fs::rename(folder / "drive", folder / "away/drive");
    // This time the notice comes while the folder is away. Nobody tells of the return by hand, so
    // the program has to see it by itself, including deep, which lies one folder further down.
    path_pathcache_notifyfolderchanged(nullptr, drive);
    EXPECT_EQ(found("two.zubpat"), "(none)");
    fs::rename(folder / "away/drive", folder / "drive");
    EXPECT_EQ(soon_finds("two.zubpat"), "drive/deep/two.zubpat JSON");
    EXPECT_EQ(found("one.zubpat"), "drive/one.zubpat JSON");
}

// Somebody looked for a file while its folder was away, and only others tell of a change then.
TEST_F(SearchPath, FindsWhatWasMissedOnceItIsBack) {
    write("drive/deep/one.zubpat", "{}");
    write("drive/deep/two.zubpat", "{}");
    write("other/three.zubpat", "{}");
    search("drive");
    const t_pathid other = search("other");
    id("away");
    fs::rename(folder / "drive/deep", folder / "away/deep");
    EXPECT_EQ(found("one.zubpat"), "(none)");
    EXPECT_EQ(found("two", {"JSON"}), "(none)");
    // A notice makes the search look again and fail again. It takes two rounds to show that a
    // second failure doesn't make it give up on the file.
    for (int i = 0; i < 2; ++i) { // still away
        path_pathcache_notifyfolderchanged(nullptr, other);
        EXPECT_EQ(found("one.zubpat"), "(none)");
    }
    fs::rename(folder / "away/deep", folder / "drive/deep");
    EXPECT_EQ(found("one.zubpat"), "(none)"); // nobody has told yet
    // The notice is for other, which has nothing to do with the missing files. Any notice has to
    // be a reason to look for them again.
    path_pathcache_notifyfolderchanged(nullptr, other);
    EXPECT_EQ(found("one.zubpat"), "drive/deep/one.zubpat JSON");
    EXPECT_EQ(found("two", {"JSON"}), "drive/deep/two.zubpat JSON");
    EXPECT_EQ(found("three.zubpat"), "other/three.zubpat JSON");
}

// Nothing happens in the empty folder, which lies below the drive from then on.
TEST_F(SearchPath, FindsWhatADriveBringsThatIsMountedOverAnEmptyFolder) {
    const std::string drive = folder / "my drive";
    search("my drive");
    // The new drive hides the empty folder that was added above. Mounting needs special rights, so
    // without them the test is skipped.
    if (mount("none", drive.c_str(), "tmpfs", 0, nullptr))
        GTEST_SKIP() << "only root may mount";
    write("my drive/deep/one.zubpat", "{}");
    const auto soon = [this](const std::string& place) {
        for (int i = 0; i < 10 && found("one.zubpat") != place; ++i) {
            wait_for_notice();
            settle();
        }
        return found("one.zubpat") == place;
    };
    EXPECT_TRUE(soon("my drive/deep/one.zubpat JSON"));
    // Unmounts even while something still uses the drive, as an open watch would. The empty folder
    // below shows again, and the file written next goes there.
    EXPECT_EQ(umount2(drive.c_str(), MNT_DETACH), 0);
    write("my drive/one.zubpat", "{}");
    EXPECT_TRUE(soon("my drive/one.zubpat JSON"));
}

// The first of two files with one name counts, wherever its drive was meanwhile.
TEST_F(SearchPath, KeepsTheOrderOfFoldersThatWereAway) {
    const auto soon_finds = [this](const std::string& place) {
        for (int i = 0; i < 10 && found("one.zubpat") != place; ++i) {
            wait_for_notice();
            settle();
        }
        return found("one.zubpat") == place;
    };
    write("away/first/one.zubpat", "{}");
    write("second/deep/one.zubpat", "{}");
    write("third/one.zubpat", "{}");
    // first doesn't exist yet. It is added by name, so that its place in front of second is kept
    // for when it appears.
    for (const char* each : {"first", "second", "third"})
        path_addnamed(1, (folder / each).c_str(), 1, 0);
    EXPECT_EQ(found("one.zubpat"), "second/deep/one.zubpat JSON");
    fs::rename(folder / "away/first", folder / "first"); // it was missing at the start
    EXPECT_TRUE(soon_finds("first/one.zubpat JSON"));
    // With both folders away, third is the one left that has the file.
    for (const char* each : {"first", "second"})
        fs::rename(folder / each, folder / "away" / each);
    EXPECT_TRUE(soon_finds("third/one.zubpat JSON"));
    // second comes back and has to stand before third again, rather than at the end as a new
    // folder would.
    fs::rename(folder / "away/second", folder / "second");
    EXPECT_TRUE(soon_finds("second/deep/one.zubpat JSON"));
    path_removenamed(0, (folder / "first").c_str()); // taken out while it is away
    fs::rename(folder / "away/first", folder / "first");
    // Waits one time instead of in a loop: the answer expected is the one that holds already, so
    // there is nothing to wait for. What counts is that first, which was taken out, doesn't return
    // with its folder.
    wait_for_notice();
    settle();
    EXPECT_EQ(found("one.zubpat"), "second/deep/one.zubpat JSON");
    for (const char* each : {"second", "third"})
        path_removepath(id(each));
}

TEST_F(SearchPath, ReadsAFolderThatItCouldNotReadBefore) {
    const t_pathid shut = id("a/shut");
    search("a");
    // The folder is on the disk but no longer in the cache, which is the state that a refused
    // reading leaves.
    pathcache_fast_removefolder(path_getcache(), shut); // as one that was refused
    write("a/shut/x/one.zubpat", "{}");
    // The notice names the parent. It has to bring in shut, which was there all along, and x below
    // it.
    path_pathcache_notifyfolderchanged(nullptr, id("a")); // as its permissions did
    EXPECT_EQ(found("one", {"JSON"}), "a/shut/x/one.zubpat JSON");
}

// A folder that leaves its slot is still searched for whoever else has it.
TEST_F(SearchPath, KeepsWhatPackagesHaveWhenASlotIsCleared) {
    write("package/patchers/inside/one.zubpat", "{}");
    // Static, because the upcall is a plain function pointer and its lambda can't capture.
    static t_pathid patchers;
    patchers = id("package/patchers");
    const auto build = std::exchange(g_upcalls.packages_path_build,
                                     [] { path_build(&s_pathlist_search, patchers, 1); });
    // The slot gets the folder above that of the packages, then the very same, then one below it.
    // In each case the two overlap in another way.
    for (const char* const chosen : {"package", "package/patchers", "package/patchers/inside"}) {
        SCOPED_TRACE(chosen);
        char pathname[PATH_NAME_SIZE];
        path_topathname(id(chosen), nullptr, pathname);
        constexpr long slot = 30;
        pathslot_addslot(nullptr, slot, gensym("<none>"), PATHSLOT_SUBFOLDERS, gensym("own"), 0);
        // Takes out what the round before has left, so that the slot comes first each time and the
        // packages add theirs to it.
        path_removepath(patchers);
        pathslot_setpath(nullptr, slot, gensym(pathname)); // as at start-up, before the packages
        g_upcalls.packages_path_build();
        EXPECT_EQ(found("one", {"JSON"}), "package/patchers/inside/one.zubpat JSON");
        pathslot_setpath(nullptr, slot, gensym("<none>"));
        // Emptying the slot may take away just what nobody else has. The folder of the packages
        // stays in the search path, while package itself, which the slot alone could have brought,
        // is out.
        EXPECT_EQ(found("one", {"JSON"}), "package/patchers/inside/one.zubpat JSON");
        EXPECT_EQ(path_insearchpath(id("package")), 0);
    }
    pathslot_setname(nullptr, 30, gensym("<none>"));
    path_removepath(patchers);
    g_upcalls.packages_path_build = build;
}

TEST_F(SearchPath, GivesEachSettingASlot) {
    const auto set = [&](std::initializer_list<atom> atoms) {
        std::vector<atom> list = atoms;
        zub_setsearchpath(nullptr, nullptr, (long)list.size(), list.data());
    };
    const auto sym = [](const char* text) {
        atom a;
        atom_setsym(&a, gensym(text));
        return a;
    };
    atom number;
    atom_setlong(&number, 20);
    char pathname[PATH_NAME_SIZE];
    path_topathname(id("a"), nullptr, pathname);
    write("a/within.txt", "text");
    EXPECT_EQ(found("within.txt"), "(none)");
    set({number, sym(pathname), sym("label")});
    EXPECT_EQ(found("within.txt"), "a/within.txt TEXT");
    search("a"); // so that it leaves the search path again
    // The size is the highest slot in use, not the number of folders: one folder in slot 20 makes
    // it 20.
    EXPECT_EQ(path_getprefsize(1), 20);
    symbol* text;
    EXPECT_EQ(path_getprefstring(1, 20, &text), 0);
    EXPECT_STREQ(text->name, pathname);
    path_getpreflabel(1, 20, &text);
    EXPECT_STREQ(text->name, "label");
    set({sym(pathname)}); // the first empty one that is the user's
    EXPECT_EQ(path_getprefstring(1, 5, &text), 0);
    EXPECT_STREQ(text->name, pathname);
    path_getprefstring(1, 6, &text);
    EXPECT_STREQ(text->name, "<none>");
    // A number far too big for a slot is no error. The folder goes to the next empty slot, which
    // is 6 after 5 was taken above.
    atom_setlong(&number, 1l << 60);
    set({number, sym(pathname)});
    path_getprefstring(1, 6, &text);
    EXPECT_STREQ(text->name, pathname);
}

// A patcher may choose the folder of each song.
TEST_F(SearchPath, LosesTheFolderThatAMessageReplaces) {
    write("one/take.txt", "1");
    write("two/take.txt", "2");
    const auto set = [this](const char* name) {
        char pathname[PATH_NAME_SIZE] = "<none>";
        if (*name)
            path_topathname(id(name), nullptr, pathname);
        atom atoms[2];
        atom_setlong(atoms, 25);
        atom_setsym(atoms + 1, gensym(pathname));
        zub_setsearchpath(nullptr, nullptr, 2, atoms);
    };
    // Both folders have a take.txt, so one that stayed behind would show as a wrong answer.
    // Returning to one at the end checks that a folder can be taken again after it was replaced.
    for (const char* const name : {"one", "two", "one"}) {
        set(name);
        EXPECT_EQ(found("take.txt"), std::string(name) + "/take.txt TEXT");
    }
    set("");
    EXPECT_EQ(found("take.txt"), "(none)");
}

TEST_F(SearchPath, TakesSingleFilesFromFoldersThatAreNotSearched) {
    write("loose/one.zubpat", "{}");
    write("a/two.zubpat", "{}");
    search("a");
    char loose[PATH_NAME_SIZE], inside[PATH_NAME_SIZE];
    path_topathname(id("loose"), "one.zubpat", loose);
    path_topathname(id("a"), "two.zubpat", inside);
    EXPECT_EQ(path_addfile(loose), 0);
    // Refused, because the file's folder is searched anyway. For the same reason there is nothing
    // to remove further down.
    EXPECT_EQ(path_addfile(inside), -1);
    EXPECT_EQ(found("one", {"JSON"}), "loose/one.zubpat JSON");
    EXPECT_EQ(path_removefile(loose), 0);
    // The second removal finds nothing any more and says so with -1.
    EXPECT_EQ(path_removefile(loose), -1);
    EXPECT_EQ(found("one", {"JSON"}), "(none)");
    EXPECT_EQ(path_removefile(inside), -1);
}

// Two programs run, and each saves a file of its own.
TEST_F(SearchPath, KeepsTheSingleFilesOfAnotherProgram) {
    t_pathid settings = 0;
    char list[PATH_NAME_SIZE];
    ASSERT_EQ(preferences_path(nullptr, 1, &settings), 0);
    singlefiles_add("/works/mine.zubpat");
    ASSERT_EQ(path_topathname(settings, "singlefiles.json", list), 0);
    // The path may begin with a volume, as in "Root:/works". The stream needs what the system
    // knows, which starts at the first slash.
    const std::filesystem::path file = list[0] == '/' ? list : strchr(list, '/');
    // Writes over the list as another program would, with an entry that this one has never seen.
    // Adding the next file has to keep it, instead of saving just what is in memory.
    std::ofstream(file) << R"({"files": ["/works/mine.zubpat", "/works/theirs.zubpat"]})";
    singlefiles_add("/works/next.zubpat");
    std::ifstream in(file);
    const std::string now{std::istreambuf_iterator<char>(in), {}};
    for (const char* each : {"mine", "theirs", "next"})
        EXPECT_NE(now.find(each), std::string::npos) << now;
    std::string many; // of which the oldest go
    // The 4000 entries from 0 to 3999 and the one added below make 4001, one too many: 0 has to
    // go, while 1 and 3999 stay. The entries are written with "Root:" and asked for without it,
    // and both count as the same file.
    for (int i = 0; i < 4000; ++i)
        many += (i ? ", \"Root:/works/" : "\"Root:/works/") + std::to_string(i) + ".zubpat\"";
    std::ofstream(file) << "{\"files\": [" << many << "]}";
    singlefiles_add("/works/last.zubpat");
    for (const auto& [name, there] :
         {std::pair("0", false), {"1", true}, {"3999", true}, {"last", true}})
        EXPECT_EQ(singlefiles_exists(("/works/" + std::string(name) + ".zubpat").c_str()), there);
    std::filesystem::remove(file);
}

static long s_priority; // of the collective's files: 0, or 1 when those of the disk come first
static t_pathid s_collective;

// Who has a file, whether a collective's come first or last or alone, decides for every question.
TEST_F(LocateFile, AsksCollectivesAndTheDiskInTurn) {
    write("a/both.txt", "text");
    write("a/disk.txt", "text");
    write("default/near.txt", "text");
    write("inside/both.txt", "text");
    search("a");
    s_collective = id("inside");
    // Keeps a copy of all upcalls, which is put back at the end.
    const auto upcalls = g_upcalls;
    g_upcalls.xpcoll_filesearch = [](const char* name, short, short* path, uint32_t* type,
                                     const uint32_t*, short, long* lowpriority) -> long {
        // Stands in for a collective. A negative priority means that there is none, and otherwise
        // it knows two names, which have to match completely. only.txt isn't on the disk at all,
        // while both.txt is also in a, so the folder in an answer tells who gave it.
        if (s_priority < 0 || (strcmp(name, "both.txt") && strcmp(name, "only.txt")))
            return -1;
        *path = s_collective;
        *type = type_code("TEXT");
        *lowpriority = s_priority;
        return 0;
    };
    const uint32_t text = type_code("TEXT");
    std::string result;
    for (const long priority : {-1, 0, 1})
        for (const char exclusive : {0, 1}) {
            s_priority = priority;
            result += std::string(priority < 0 ? "no collective"
                                  : priority   ? "a collective whose files come last"
                                               : "a collective whose files come first") +
                      (exclusive ? ", alone\n" : "\n");
            // The names come with and without suffix, since the collective above knows complete
            // ones alone, while the disk may add a suffix.
            for (const char* file : {"both", "both.txt", "disk", "near.txt", "only", "only.txt",
                                     "none.txt", "x/disk.txt"}) {
                result += std::string("  ") + file + ":";
                // Puts one question with fresh variables and writes down folder and name, or "-"
                // for a miss.
                const auto add = [&](const char* what, const auto& ask) {
                    char name[PATH_NAME_SIZE];
                    strcpy(name, file);
                    t_pathid path = 0;
                    uint32_t type = 0;
                    // Set for the time of the question alone, so that what comes before and after
                    // isn't affected.
                    g_collective_exclusive = exclusive;
                    const long missing = ask(name, &path, &type);
                    g_collective_exclusive = 0;
                    result += std::string(" ") + what + " " +
                              (missing ? std::string("-") : folder_name(path) + "/" + name);
                };
                add("any", [&](char* name, t_pathid* path, uint32_t* type) {
                    return locatefile_extended(name, path, type, &text, 1);
                });
                add("disk", [&](char* name, t_pathid* path, uint32_t* type) {
                    // The three questions with flags each leave out one source, so that the stored
                    // text shows which source answered in the others.
                    return locatefile_extended_flags(name, path, type, &text, 1,
                                                     LOCATE_NO_COLLECTIVES);
                });
                add("searched", [&](char* name, t_pathid* path, uint32_t* type) {
                    return locatefile_extended_flags(name, path, type, &text, 1, LOCATE_NO_DEFAULT);
                });
                add("closed", [&](char* name, t_pathid* path, uint32_t* type) {
                    return locatefile_extended_flags(name, path, type, &text, 1, LOCATE_NO_PROJECT);
                });
                add("old", [&](char* name, t_pathid* path, uint32_t*) {
                    short binary;
                    return locatefile(name, path, &binary);
                });
                add("type", [&](char* name, t_pathid* path, uint32_t*) {
                    return locatefiletype(name, path, text, 0);
                });
                add("list", [&](char* name, t_pathid* path, uint32_t* type) {
                    return locatefile_pathlist(s_pathlist_search, name, path, type, &text, 1);
                });
                // Fetched after each name, so that the number counts just the complaints that the
                // questions about this name have caused.
                const std::string complaints = posted();
                result += ", complaints " + std::to_string(lines_of(complaints).size()) + "\n";
            }
        }
    g_upcalls = upcalls;
    expect_stored("tests/files/searchpath/collectives.txt", result);
}

// What is written to the console for whoever looks why a file isn't found.
TEST_F(SearchPath, IsTold) {
    write("a/one.txt", "four");
    write("a/two.zubpat", "{}");
    // A fixed time for both files, together with the time zone set below, keeps the printed times
    // the same on every machine and in every run.
    for (const char* name : {"a/one.txt", "a/two.zubpat"})
        fs::last_write_time(folder / name,
                            fs::file_time_type(std::chrono::file_clock::from_sys(
                                std::chrono::sys_seconds(std::chrono::seconds(1000000000)))));
    const char* const before = getenv("TZ");
    // Copied, because setenv() may make the text that getenv() gave invalid. Later before is just
    // checked for null, to tell whether the variable was set at all.
    const std::string zone = before ? before : "";
    setenv("TZ", "UTC0", 1);
    tzset();
    search("a");
    posted();
    path_dumppathcache();
    path_printnamed("a");
    path_printnamed("no such");
    zub_pathtest(nullptr, gensym((folder / "a/one.txt").c_str()), 0);
    zub_pathtest(nullptr, gensym("none.txt"), 0);
    receiver* const ear = receiver_new("ear");
    gensym("application's ear")->thing = ear;
    // Empties what the receiver has heard so far.
    heard();
    zub_sendapppath(nullptr, gensym("application's ear"));
    // There is no receiver behind this symbol, so ear must not hear a second message.
    zub_sendapppath(nullptr, gensym("nobody's ear"));
    char application[PATH_NAME_SIZE] = "";
    path_topathname(path_getapppath(), nullptr, application);
    EXPECT_EQ(heard(), "ear: " + std::string(application) + "/");
    // The symbol has to let go of the object before it is freed, or a later message to this name
    // would reach freed memory.
    gensym("application's ear")->thing = nullptr;
    object_free(ear);
    std::string told = posted();
    before ? setenv("TZ", zone.c_str(), 1) : unsetenv("TZ");
    tzset();
    // The test's folder may be another one in each run, so a fixed word takes its place before the
    // text is compared.
    told = replaced(told, folder, "FOLDER");
    expect_stored("tests/files/searchpath/told.txt", told + "\n");
}

// Slots of a project, say: it gets each question with all that belongs to it.
TEST_F(SearchPath, LeavesSlotsOfAnOwnerToThat) {
    static std::string s_asked;
    // The string is static, so that the methods, which can't capture, can reach it. It therefore
    // outlives a run and has to be emptied when the test is repeated.
    s_asked.clear();
    zubclass* const c = class_new("slotowner", nullptr, nullptr, sizeof(object), nullptr, 0);
    // The + before each lambda below turns it into a function pointer, since just that can be cast
    // to a method.
    const auto add = [c](const char* name, auto answer) {
        class_addmethod(c, (method)answer, name, ATYPE_CANT, 0);
    };
    // Writes down the question, the slot and the rest, so that setting the name of slot 5 reads
    // "to name 5 new; ".
    static const auto ask = [](const char* what, long slot, const char* more = "") {
        s_asked += std::string(what) + " " + std::to_string(slot) + " " + more + "; ";
    };
    add(
        "pathslot_getname", +[](void*, long slot, symbol** name) {
            ask("name", slot);
            *name = gensym("a name");
        });
    add(
        "pathslot_getpath", +[](void*, long slot, symbol** path) {
            ask("path", slot);
            *path = gensym("a path");
        });
    add(
        "pathslot_getflags", +[](void*, long slot, long* flags) {
            ask("flags", slot);
            *flags = 5;
        });
    add(
        "pathslot_setname",
        +[](void*, long slot, symbol* name) { ask("to name", slot, name->name); });
    add(
        "pathslot_setpath",
        +[](void*, long slot, symbol* path) { ask("to path", slot, path->name); });
    add(
        "pathslot_setflags", +[](void*, long slot, long flags) {
            ask("to flags", slot, std::to_string(flags).c_str());
        });
    // The answer comes back in place of a pointer: null for no, anything else for yes. Here just
    // slot 3 can't be changed.
    add(
        "pathslot_isreadonly", +[](void*, long slot) { return (void*)(slot == 3); });
    add(
        "pathslot_getprefsize", +[](void*) { return (void*)7; });
    add(
        "pathslot_addslot",
        +[](void*, long slot, symbol* path, long flags, symbol* name, long save) {
            ask("add", slot,
                (path->name + (" " + std::to_string(flags)) + " '" + name->name + "' " +
                 std::to_string(save))
                    .c_str());
        });
    add(
        "pathslot_removeslot", +[](void*, long slot) { ask("remove", slot); });
    // The address serves as a mark that is easy to compare. It isn't a real handle, so the test
    // neither reads nor frees it as one.
    add(
        "pathslot_listpaths", +[](void*) { return (void*)&s_asked; });
    void* const x = object_alloc(c);
    EXPECT_STREQ(pathslot_getname(x, 2)->name, "a name");
    EXPECT_STREQ(pathslot_getpath(x, 3)->name, "a path");
    EXPECT_EQ(pathslot_getflags(x, 4), 5);
    pathslot_setname(x, 5, gensym("new"));
    pathslot_setpath(x, 6, gensym("/new"));
    pathslot_setflags(x, 7, 8);
    EXPECT_TRUE(pathslot_isreadonly(x, 3));
    EXPECT_FALSE(pathslot_isreadonly(x, 4));
    EXPECT_EQ(pathslot_getprefsize(x), 7);
    pathslot_addslot(x, 9, gensym("/more"), 1, gensym("more"), 1);
    pathslot_addslot(x, 10, nullptr, 0, nullptr, 0);
    pathslot_removeslot(x, 11);
    EXPECT_EQ(pathslot_listpaths(x), (sysmem_handle)&s_asked);
    // The questions for isreadonly, prefsize and listpaths leave no trace here, since their
    // methods don't call ask().
    EXPECT_EQ(s_asked, "name 2 ; path 3 ; flags 4 ; to name 5 new; to path 6 /new; to flags 7 8; "
                       "add 9 /more 1 'more' 1; add 10 <none> 0 '' 0; remove 11 ; ");
    object_free(x);
    class_free(c);
    search("a");
    // Without an owner the program's own folders are listed, one to a line. This handle is real
    // and has to be freed.
    const sysmem_handle paths = pathslot_listpaths(nullptr);
    EXPECT_TRUE(std::string(*paths).ends_with("/a\n")) << *paths;
    sysmem_freehandle(paths);
}

// While a patcher is made, its collective's folder counts, or else those of the project.
TEST_F(SearchPath, IsThatOfTheWorkAround) {
    // The object has to be the first member, since the memory is used both as an object and as an
    // owner.
    struct owner {
        object ob;
        int64_t vol;
    };
    static t_pathid s_folder;
    static void* s_project;
    zubclass* const c = class_new("contextowner", nullptr, nullptr, sizeof(owner), nullptr, 0);
    class_addattr(
        c, attr_offset_new("vol", gensym("long"), 0, nullptr, nullptr, offsetof(owner, vol)));
    // The project answers with two ids in memory that the caller has to free. Both are the same
    // folder: the number 2 is what tells its answer from the single folder of a collective.
    class_addmethod(
        c,
        (method) +
            [](void*, long* count, t_pathid** ids) {
                *ids = (t_pathid*)sysmem_newptr(2 * sizeof(t_pathid));
                (*ids)[0] = (*ids)[1] = s_folder;
                *count = 2;
            },
        "getsearchpath", ATYPE_CANT, 0);
    auto* const x = (owner*)object_alloc(c);
    const kernel_upcalls upcalls = g_upcalls;
    // Just the volume 5 belongs to a collective, so any other value of vol leads on to the
    // project.
    g_upcalls.xpcoll_fromvolid = [](short id) { return id == 5 ? (void*)&s_folder : nullptr; };
    g_upcalls.xpcoll_gettemppath_forinstance = [](void*) { return (short)s_folder; };
    g_upcalls.event_getproject = [](void**) { return s_project; };
    s_folder = id("a");
    const auto ask = [] {
        // Starts with a number that no case expects, so a count that is never set would show. The
        // comparison takes count by reference and therefore sees the value after the call.
        long count = 7;
        t_pathid* ids = nullptr;
        EXPECT_EQ(path_getsearchpath_forcontext(&count, &ids), count);
        // The last id has to be the expected folder, or -1 tells that the count was right but its
        // content wrong.
        const long answer = count && ids[count - 1] != s_folder ? -1 : count;
        sysmem_freeptr(ids);
        return answer;
    };
    s_project = x;
    EXPECT_EQ(ask(), 0); // nobody works
    // The answer tells the source: 1 is the collective's folder, 2 are those of the project, 0 is
    // nothing. In a patcher volume 5 goes before the project, but in the context of the interface
    // the volume isn't looked at, so the same values give 2.
    const struct {
        uint64_t context;
        int64_t volume;
        void* project;
        long answer;
    } cases[] = {
        {EVENTCONTEXT_PATCHER, 5, x, 1},       {EVENTCONTEXT_PATCHER, 6, x, 2},
        {EVENTCONTEXT_PATCHER, 0, nullptr, 0}, {EVENTCONTEXT_UI, 5, x, 2},
        {EVENTCONTEXT_UI, 5, nullptr, 0},
    };
    for (const auto& each : cases) {
        // The volume and the project have to be set before the context begins, in which x stands
        // for the work around.
        x->vol = each.volume;
        s_project = each.project;
        eventcontext_begin(each.context, EVENTVARIANT_NONE, nullptr, x);
        EXPECT_EQ(ask(), each.answer) << each.context << " " << each.volume;
        eventcontext_end();
    }
    g_upcalls = upcalls;
    object_free(x);
    class_free(c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
