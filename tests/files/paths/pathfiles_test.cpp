/*
 * Runs the path, fileref, pathobject and disk functions on real files below the fixture's folder
 * and compares return codes, contents and listings with what is expected. Failures are judged by
 * what they leave on the disk as well as by their code, so a stray temporary file shows up in
 * listing(). Some tests change state that the whole process shares, such as g_upcalls,
 * g_file_saved, g_zub_notypeinfo or the existing file, and put it back before they end. Those for
 * background writing hold up the writing thread with a locked mutex, queue work, unlock, and call
 * writing_finish() before they look at the result.
 */
#include "files/paths/disktree.h"
#include "files/paths/fileref.h"
#include "files/paths/pathobject.h"
#include "files/paths/replacetext.h"
#include "files/paths/writingthread.h"
#include "files/types/filetags.h"
#include "files/types/filetype.h"
#include "kernel/upcalls.h"
#include "system/sysfile.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "zub/atomarray.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <functional>
#include <map>
#include <mutex>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace fs = std::filesystem;

namespace {

using PathFiles = FolderTest;

// Asks with no list of types, so nothing is filtered out. A failure is reported by EXPECT, which
// doesn't stop the test; the caller still gets a record and may fail once more on what it holds.
fileinfo info_of(const char* name, t_pathid id) {
    pathobject record;
    fileinfo info;
    EXPECT_EQ(pathobject_frompath(&record, id), 0);
    EXPECT_EQ(pathobject_getfileinfo(&record, name, &info, nullptr, 0, 0), 0);
    return info;
}

} // namespace

// Each form in which plug-ins hold a file leads to every other.
TEST_F(PathFiles, AreKnownByManyNames) {
    write("sub/Zoë's take.txt", "four");
    const t_pathid sub = id("sub");
    const std::string onDisk = (folder / "sub/Zoë's take.txt").string();
    fsref ref;
    ASSERT_EQ(path_tofsref(sub, "Zoë's take.txt", &ref), 0);
    // The whole name has to match: the beginning of an existing one isn't enough.
    EXPECT_NE(path_tofsref(sub, "Zoë", &ref), 0);
    char text[PATH_NAME_SIZE], name[PATH_NAME_SIZE];
    EXPECT_EQ(FSRefMakePathFormC(&ref, text, sizeof text), 0);
    EXPECT_EQ(text, onDisk);
    // A buffer of exactly as many bytes as the path has leaves no room for the closing null, so
    // the call has to fail rather than cut the path short.
    EXPECT_NE(FSRefMakePathFormC(&ref, text, (long)onDisk.size()), 0);
    t_pathid found = 0;
    EXPECT_EQ(pathname_fromfsref(&found, name, &ref), 0);
    EXPECT_EQ(found, sub);
    EXPECT_STREQ(name, "Zoë's take.txt");

    uint16_t* wide = nullptr;
    long length = 0;
    ASSERT_EQ(path_topotentialunicodename(sub, name, &wide, &length), 0);
    found = 0;
    EXPECT_EQ(path_fromunicodepathname(wide, &found, name, 1), 0);
    // The wide text was allocated by path_topotentialunicodename and belongs to the caller, who
    // frees it once it has been read back.
    sysmem_freeptr(wide);
    EXPECT_EQ(found, sub);
    EXPECT_STREQ(name, "Zoë's take.txt");

    fileref file, same, link;
    ASSERT_EQ(fileref_fromfsref(&file, &ref), 0);
    EXPECT_EQ(fileref_getparentpath(&file), sub);
    // These count seconds from 1904, which is 2082844800 before the Unix epoch: 3800000000 is
    // 1717155200 in Unix time. They don't fit into a signed 32-bit number.
    const uint64_t modified = 3800000000, accessed = 3800000100, created = 3700000000;
    EXPECT_EQ(fileref_setdates(&file, &modified, &accessed, &created), 0);
    path_topathname(sub, name, text);
    // The dates are set through file and read through same, a reference made from the pathname, so
    // they must come from the disk and not from the first reference.
    ASSERT_EQ(fileref_fromstring(&same, text), 0);
    uint64_t dates[4];
    EXPECT_EQ(fileref_getdatesandsize(&same, dates, dates + 1, nullptr, dates + 3), 0);
    EXPECT_EQ(dates[0], modified);
    EXPECT_EQ(dates[1], accessed);
    EXPECT_EQ(dates[3], 4);
    // The variables only lend their values here: 3700000000, called created, goes in as the date
    // of access. The null in front leaves the date of modification at 3800000000.
    EXPECT_EQ(fileref_setdates(&file, nullptr, &created, nullptr), 0); // the other one stays
    EXPECT_EQ(fileref_getdates(&file, dates, dates + 1, nullptr), 0);
    EXPECT_EQ(dates[0], modified);
    EXPECT_EQ(dates[1], created);
    EXPECT_EQ(fileref_setdates(&file, nullptr, nullptr, &accessed), 0); // nor this one alone
    EXPECT_EQ(fileref_getdates(&file, dates, nullptr, dates + 2), 0);
    EXPECT_EQ(dates[0], modified);
    EXPECT_NE(dates[2], accessed);

    fs::create_symlink(onDisk, folder / "link");
    path_topathname(id(), "link", text);
    // Without resolution the reference stays on the link itself, in the outer folder.
    // fileref_resolvealias then changes it in place, which is why its parent is sub afterwards.
    ASSERT_EQ(fileref_fromstring_no_alias_resolution(&link, text), 0);
    long isfolder = 1, wasalias = 0;
    EXPECT_EQ(fileref_resolvealias(&link, 1, &isfolder, &wasalias), 0);
    EXPECT_EQ(isfolder, 0);
    EXPECT_EQ(wasalias, 1);
    EXPECT_EQ(fileref_getparentpath(&link), sub);

    pathobject here, again;
    path_topathname(sub, nullptr, text);
    ASSERT_EQ(pathobject_fromstring(&here, text), 0);
    pathobject_tofsref(&here, &ref);
    ASSERT_EQ(pathobject_fromfsref(&again, &ref), 0);
    EXPECT_TRUE(pathobject_equal(&here, &again));
    // Moves the object itself one folder up, from sub to the outer folder. ref was filled before
    // and isn't touched, so it still leads to sub.
    EXPECT_EQ(pathobject_getparent_inplace(&again), 0);
    EXPECT_FALSE(pathobject_equal(&here, &again));
    EXPECT_EQ(pathobject_genpath(&again), id());
    EXPECT_EQ(path_fromfsref(&ref), sub);
    ASSERT_EQ(path_tofsref(sub, "", &ref), 0);
    EXPECT_EQ(ref.name, nullptr); // the folder itself
    EXPECT_EQ(FSRefMakePathFormC(&ref, text, sizeof text), 0);
    EXPECT_EQ(text, (folder / "sub").string());
    // The sevens make sure that the zeros below were written by the call. A null reference counts
    // as a success with every date and the size at 0.
    std::fill_n(dates, 4, 7);
    EXPECT_EQ(fileref_getdatesandsize(nullptr, dates, dates + 1, dates + 2, dates + 3), 0);
    EXPECT_EQ(std::count(dates, dates + 4, 0), 4);
}

// The program would hang until somebody writes.
TEST_F(PathFiles, PipesAreNotOpened) {
    ASSERT_EQ(mkfifo((folder / "song.wav").c_str(), 0600), 0);
    sysfile* file = nullptr;
    // Opening a pipe for reading normally waits for a writer. Both permissions have to be refused
    // at once, and file has to stay null so that nobody closes something that was never opened.
    for (const long permission : {(long)SYSFILE_READ, 0L}) {
        EXPECT_NE(path_opensysfile("song.wav", id(), &file, permission), 0);
        EXPECT_EQ(file, nullptr);
    }
}

TEST_F(PathFiles, FilesRememberTheirType) {
    sysfile* file;
    ASSERT_EQ(path_createsysfile("verse", id(), filetype("TEXT"), &file), 0);
    sysfile_close(file);
    // Types are kept in an extended attribute of the file. Where the disk doesn't support these,
    // nothing below could hold, so the test is skipped instead of failing.
    if (getxattr((folder / "verse").c_str(), "user.zub.tags", nullptr, 0) < 0)
        GTEST_SKIP() << "this disk keeps no attributes";
    EXPECT_EQ(info_of("verse", id()).type, filetype("TEXT"));
    // Saving over it, and copies, keep it.
    write("new", "text");
    EXPECT_EQ(path_overwritefile("new", id(), "verse", filetype("JSON")), 0);
    EXPECT_EQ(path_copyfile(id(), "verse", id("sub"), "copy"), 0);
    // The name copy has no suffix that could give the type away, so JSON can only come from the
    // attribute, which travelled from verse to the copy.
    EXPECT_EQ(info_of("copy", id("sub")).type, filetype("JSON"));
    EXPECT_EQ(info_of("copy", id("sub")).creator, filetype("zub2"));
}

TEST_F(PathFiles, NewFileTakesTheDateOfTheOneItReplaces) {
    write("old", "");
    pathobject record;
    ASSERT_EQ(pathobject_frompath(&record, id()), 0);
    // Only the date of creation is set, as the third value; type and creator stay 0.
    filetags_write(folder / "old", {0, 0, 3000000000});
    path_setexistingfile("old", id());
    sysfile* file;
    ASSERT_EQ(path_createsysfile("new", id(), filetype("JSON"), &file), 0);
    sysfile_close(file);
    // The existing file is remembered between calls. Without this reset, files created later would
    // take over the date of old as well.
    path_setexistingfile(nullptr, 0);
    uint64_t created;
    EXPECT_EQ(path_getfilecreationdate("new", id(), &created), 0);
    EXPECT_EQ(created, 3000000000);
}

TEST_F(PathFiles, DefaultFolderTakesPathNames) {
    char pathname[PATH_NAME_SIZE];
    // The last argument is 0 because new.txt doesn't exist yet and only its pathname is wanted.
    // That pathname then goes in as the name, together with folder 0.
    ASSERT_EQ(path_topotentialname(id("sub"), "new.txt", pathname, 0), 0);
    sysfile* file;
    ASSERT_EQ(path_createsysfile(pathname, 0, 0, &file), 0);
    char name[FILE_NAME_SIZE];
    t_pathid found;
    EXPECT_EQ(path_infoforopensysfile(&file, name, &found), 0);
    EXPECT_EQ(found, id("sub"));
    EXPECT_STREQ(name, "new.txt");
    sysfile_close(file);
    // The path would lead to the file that was just made, yet a name that climbs out of its folder
    // is refused.
    EXPECT_EQ(path_opensysfile("../sub/new.txt", id("sub"), &file, SYSFILE_READ), -1);
    EXPECT_EQ(path_opensysfile("NEW.TXT", id("sub"), &file, SYSFILE_READ), 0);
    sysfile_close(file);
    // What changes files hits only exactly what was named.
    EXPECT_EQ(path_opensysfile("NEW.TXT", id("sub"), &file, SYSFILE_WRITE), -1);
    EXPECT_EQ(path_deletefile("NEW.TXT", id("sub")), -1);
    EXPECT_EQ(path_deletefile("new.txt", id("sub")), 0);
}

TEST_F(PathFiles, NeverWaitsForAPipe) {
    ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
    sysfile* file;
    EXPECT_EQ(path_opensysfile("pipe", id(), &file, SYSFILE_READ), -1);
}

TEST_F(PathFiles, OverwritingKeepsTheOldTextUntilTheNewOneIsWhole) {
    write("real/verse", "old");
    fs::create_symlink("real/verse", folder / "verse");
    fs::permissions(folder / "real/verse", fs::perms(0640));
    write("new", std::string(600000, 'n'));
    // The block runs again and again, with full.happened() telling whether the disk ran full in
    // this round. If so, verse must still read "old" and one message must be posted; if not, it
    // must hold all 600000 bytes and nothing may be posted.
    for_each_full_disk([&](const FullDisk& full) {
        const long code = path_overwritefile("new", id(), "verse", 0);
        EXPECT_EQ(code, full.happened() ? -34 : 0);
        EXPECT_EQ(read("verse"), full.happened() ? "old" : read("new"));
        EXPECT_EQ(posted(), full.happened() ? "new: error -34 renaming file" : "");
    });
    EXPECT_TRUE(fs::is_symlink(folder / "verse"));
    fileinfo info;
    for (const auto& [name, flags] :
         {std::pair<const char*, uint32_t>{"verse", FILEINFO_ALIAS}, {"new", 0}}) {
        EXPECT_EQ(path_fileinfo(name, id(), &info), 0);
        EXPECT_EQ(info.flags, flags);
    }
    EXPECT_EQ(fs::status(folder / "real/verse").permissions(), fs::perms(0640));
    // No temporary file is left from any round, new still exists, and the link was written through
    // instead of being replaced by a plain file.
    EXPECT_EQ(listing(), "new real real/verse verse");
    fs::remove(folder / "real/verse"); // a link leads there all the same
    EXPECT_EQ(path_overwritefile("new", id(), "verse", 0), 0);
    EXPECT_TRUE(fs::is_symlink(folder / "verse"));
    EXPECT_EQ(read("real/verse"), read("new"));
}

TEST_F(PathFiles, SavingClearsAwayWhatKilledSavesLeft) {
    // The child ends at once, which yields the number of a process that certainly existed and is
    // gone. waitpid has to collect it, because until then the number still belongs to a zombie and
    // would look alive.
    const pid_t dead = fork();
    if (!dead)
        _exit(0);
    waitpid(dead, nullptr, 0);
    const std::string killed = "to/.zub-" + std::to_string(dead) + "-";
    write(killed + "1", "half a te");
    write(killed + "2/a", "half a folder");
    write(killed + "3", "of another machine, which still writes it");
    write(killed + "x", "somebody's own");
    // The lock stands for a process on another machine, whose number means nothing here. It lasts
    // until the descriptor is closed, so the descriptor has to stay open during both saves.
    const int elsewhere = open((folder / (killed + "3")).c_str(), O_RDONLY);
    ASSERT_EQ(flock(elsewhere, LOCK_EX), 0);
    // And an earlier process that had our number.
    const std::string next = disk_besidename(folder / "to/verse"),
                      prefix = next.substr(0, next.rfind('-') + 1);
    const long serial = std::stol(next.substr(prefix.size()));
    for (long i = 1; i < 4; ++i)
        std::ofstream(prefix + std::to_string(serial + i)) << "old";

    write("to/new", "n");
    EXPECT_EQ(path_copyfile(id("to"), "new", id("to"), "copy"), 0);
    EXPECT_EQ(path_overwritefile("new", id("to"), "verse", 0), 0) << posted();
    close(elsewhere);
    // fs::remove returns true only for a file that existed, so this both clears the three files
    // and proves that the saves neither used nor deleted them.
    for (long i = 1; i < 4; ++i)
        EXPECT_TRUE(fs::remove(prefix + std::to_string(serial + i)));
    // substr(3) cuts off "to/". The numbers 1 and 2 are gone, the second with the folder's
    // contents. The locked 3 stays, and so does x, whose ending is not a number.
    EXPECT_EQ(listing("to"), killed.substr(3) + "3 " + killed.substr(3) + "x copy new verse");
}

TEST_F(PathFiles, OverwritingExplainsWhyNot) {
    write("new", "n");
    write("locked", "l");
    fs::permissions(folder / "locked", fs::perms(0444));
    // Saving a file over itself succeeds and leaves it as it was.
    EXPECT_EQ(path_overwritefile("new", id(), "new", 0), 0);
    EXPECT_EQ(path_overwritefile("new", id(), "locked", 0), -5000);
    EXPECT_EQ(posted(), "locked: file is read-only");
    EXPECT_EQ(path_overwritefile("none", id(), "new", 0), -1);
    EXPECT_EQ(posted(), "none: error -1 renaming file");
    EXPECT_EQ(read("locked") + read("new"), "ln");
}

TEST_F(PathFiles, CopiesAndMergesFolders) {
    for (const char* name : {"from/a", "from/sub/b", "from/x.app/c", "from/.hidden"})
        write(name, "new");
    // Copying replaces the folder, so extra disappears; merging keeps what was there and only
    // writes over files of the same name. Without subfolders just the files directly in from are
    // taken, and the package x.app is left out like any other folder.
    const struct {
        long (*copy)(t_pathid, t_pathid, const char*, long, t_pathid*);
        long subfolders;
        const char* result;
    } cases[] = {
        {path_copyfolder, 0, ".hidden a"},
        {path_copyfolder, 1, ".hidden a sub sub/b x.app x.app/c"},
        {path_mergefolder, 0, ".hidden a extra sub sub/extra"},
        {path_mergefolder, 1, ".hidden a extra sub sub/b sub/extra x.app x.app/c"},
    };
    for (const auto& c : cases) {
        fs::remove_all(folder / "to");
        for (const char* name : {"to/a", "to/extra", "to/sub/extra"})
            write(name, "old");
        t_pathid made;
        EXPECT_EQ(c.copy(id("from"), id(), "to", c.subfolders, &made), 0);
        EXPECT_EQ(made, id("to"));
        EXPECT_EQ(listing("to"), c.result);
        EXPECT_EQ(read("to/a"), "new");
    }
    write("song", "a file");
    // A file that bears the name of the new folder is not replaced, even though a folder would be.
    EXPECT_EQ(path_copyfolder(id("from"), id(), "song", 0, nullptr), -1);
    EXPECT_EQ(read("song"), "a file");
}

TEST_F(PathFiles, FailedCopyLeavesTheOldFolder) {
    write("from/a", "new");
    write("from/sub/b", "new");
    write("to/a", "old");
    for (const long subfolders : {1, 0})
        for_each_full_disk([&](const FullDisk& full) {
            const long code = path_copyfolder(id("from"), id(), "to", subfolders, nullptr);
            EXPECT_EQ(code != 0, full.happened());
            // "aold" is the listing "a" followed by the text "old": the folder is untouched and
            // nothing half copied lies beside its file.
            if (full.happened())
                EXPECT_EQ(listing("to") + read("to/a"), subfolders ? "aold" : "aold");
            else
                write("to/a", "old"), fs::remove_all(folder / "to/sub");
        });
    EXPECT_EQ(listing(), "from from/a from/sub from/sub/b to to/a");
}

TEST_F(PathFiles, ReplacedFileIsOldOrNewWhateverFails) {
    write("from/a", std::string(600000, 'n'));
    const struct {
        const char* name;
        std::function<long()> replace;
    } cases[] = {
        {"copy", [&] { return path_copyfile(id("from"), "a", id("to"), "a"); }},
        {"merge", [&] { return path_mergefolder(id("from"), id(), "to", 1, nullptr); }},
    };
    for (const auto& c : cases)
        for_each_full_disk([&](const FullDisk& full) {
            SCOPED_TRACE(c.name);
            write("to/a", "old");
            const long code = c.replace();
            EXPECT_EQ(code != 0, full.happened());
            // The text must be "old" exactly when the disk ran full. Together with the listing
            // this rules out both a half written file and a temporary one left beside it.
            EXPECT_EQ(read("to/a") == "old", full.happened());
            EXPECT_EQ(listing("to"), "a");
        });
}

TEST_F(PathFiles, NeverCopiesAFolderOverItself) {
    write("a/b/file", "x");
    fs::create_directory_symlink("a", folder / "link");
    const struct {
        const char *from, *to, *name;
    } cases[] = {{"a", "", "a"}, {"a", "a", "copy"}, {"a/b", "", "a"}, {"a", "", "link"}};
    // In turn: onto itself, into itself, over its own parent, and onto itself through a link. Each
    // is tried with and without subfolders, both as a copy and as a merge, which makes 16 calls;
    // the listing at the end must be unchanged.
    for (const auto& c : cases)
        for (const long subfolders : {0, 1})
            for (auto* copy : {path_copyfolder, path_mergefolder})
                EXPECT_NE(copy(id(c.from), id(c.to), c.name, subfolders, nullptr), 0)
                    << c.from << " " << c.to << c.name;
    EXPECT_EQ(listing(), "a a/b a/b/file link");
}

TEST_F(PathFiles, CopyLeavesOutWhatIsExcluded) {
    for (const char* name : {"from/a", "from/sub/b", "from/mysub/c"})
        write(name, "");
    atom name = {ATYPE_SYM, {}};
    name.value.as_sym = gensym("sub");
    _atomarray* names = atomarray_new(1, &name);
    // With 0 before the names, "sub" is looked for anywhere in the path, so sub/b and mysub/c are
    // both left out. With 1 it has to be the whole name, and mysub comes along.
    EXPECT_EQ(path_do_copyfolder(id("from"), id(), "to", 1, nullptr, 0, names), 0);
    EXPECT_EQ(listing("to"), "a"); // anywhere in the path
    EXPECT_EQ(path_do_copyfolder(id("from"), id(), "to", 1, nullptr, 1, names), 0);
    EXPECT_EQ(listing("to"), "a mysub mysub/c"); // the whole name
    object_free(names);
}

TEST_F(PathFiles, DeletesOnlyWhatWasNamed) {
    write("kept/file", "x");
    write("gone/file", "x");
    // Deleting gone has to remove this link and not follow it, or kept/file would be lost too.
    fs::create_directory_symlink("../kept", folder / "gone/link");
    EXPECT_EQ(path_deletefolder(0, ""), 1);
    EXPECT_EQ(path_deletefolder(id(), "none"), 1);
    EXPECT_EQ(path_deletefolder(id(), ".."), 1);
    EXPECT_EQ(path_deletefolder(id(), "gone"), 0);
    // With a null name the folder behind the number is deleted itself.
    EXPECT_EQ(path_deletefolder(id("itself"), nullptr), 0);
    EXPECT_EQ(listing(), "kept kept/file");
}

TEST_F(PathFiles, MovesAndRenames) {
    write("a", "a");
    write("b", "b");
    EXPECT_EQ(path_renamefile("a", id(), "b"), -1); // b would be lost
    EXPECT_EQ(read("b"), "b");
    EXPECT_EQ(path_renamefile("a", id(), "c"), 0);
    EXPECT_EQ(path_movefile(id(), "c", id("sub"), "b"), 0);
    EXPECT_EQ(path_copyfile(id("sub"), "b", id(), "b"), 0);
    EXPECT_EQ(path_copyfile(id(), "b", id(), "b"), 0);
    // A file can't be moved over a folder, so b stays where it is. It holds "a" by now, which the
    // listing ends with: "b sub sub/b" and then "a".
    EXPECT_EQ(path_movefile(id(), "b", id(), "sub"), -1);
    EXPECT_EQ(listing() + read("b"), "b sub sub/ba");
}

TEST_F(PathFiles, TemporaryCopyKeepsSuffixAndType) {
    write("x.aif", "sound");
    const fileinfo info = {filetype("AIFF"), 0, 0};
    path_setfileinfo("x.aif", id(), &info);
    t_pathid temporary;
    char name[FILE_NAME_SIZE];
    ASSERT_EQ(path_copytotempfile("x.aif", id(), &temporary, name), 0);
    EXPECT_EQ(temporary, path_tempfolder());
    EXPECT_TRUE(std::string_view(name).ends_with(".aif"));
    EXPECT_EQ(info_of(name, temporary).type, info_of("x.aif", id()).type);
    uint64_t size;
    EXPECT_EQ(path_getfilesize(name, temporary, &size), 0);
    EXPECT_EQ(size, 5);
    path_deletetempfiles();
    EXPECT_FALSE(path_exists(temporary, name));
    sysfile* file = nullptr;
    // The name was forgotten when the temporary files were deleted. A file made later under the
    // same name isn't on the list any more, so the second cleaning must leave it alone.
    ASSERT_EQ(path_createsysfile(name, temporary, 0, &file), 0);
    sysfile_close(file);
    path_deletetempfiles(); // somebody else's by now
    EXPECT_EQ(path_deletefile(name, temporary), 0);

    write("bare", "b");
    ASSERT_EQ(path_copytotempfile("bare", id(), &temporary, name), 0);
    // The first dot is the last character: a file without a suffix gets a temporary name that ends
    // in a bare dot.
    EXPECT_EQ(strchr(name, '.'), name + strlen(name) - 1);
    EXPECT_EQ(path_copytotempfile("missing", id(), &temporary, name), -1);
    EXPECT_EQ(temporary, 0);
    EXPECT_STREQ(name, "");
    // However many dots come in front, none, one or two, the name gets exactly one.
    for (const char* const suffix : {"wav", ".wav", "..wav"}) {
        EXPECT_EQ(path_tempfilename(suffix, name, &temporary), 0);
        EXPECT_STREQ(strchr(name, '.'), ".wav");
    }
}

TEST_F(PathFiles, EachProcessCleansOnlyWhatNobodyUses) {
    const t_pathid own = path_tempfolder();
    char name[FILE_NAME_SIZE], left[PATH_NAME_SIZE];
    t_pathid shared;
    // Fetches the parent of this process's own temporary folder. The folders of other instances
    // lie beside it, and leftover plays one whose process is gone.
    ASSERT_EQ(path_getname(own, name, &shared), 0);
    ASSERT_EQ(path_createfolder(shared, "leftover", nullptr), 0);
    ASSERT_EQ(path_toabsolutesystempath(shared, "", left), 0);
    // Another instance of the program: the same home folder, a first look for temporary files.
    char program[] = "/proc/self/exe", filter[] = "--gtest_filter=PathFiles.TemporaryCopy*";
    char* arguments[] = {program, filter, nullptr};
    pid_t child = fork();
    if (!child) {
        setenv("ZUB_TEST_HOME", getenv("HOME"), 1);
        freopen("/dev/null", "w", stdout);
        // /proc/self/exe is the test program itself, started anew with a filter that runs only the
        // temporary copy test. If it can't be started, _exit(1) makes the status differ from 0 and
        // the test fails.
        execv(program, arguments);
        _exit(1);
    }
    int status;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    // The second instance has cleared the abandoned folder but not the one that this process is
    // still using.
    EXPECT_FALSE(fs::exists(fs::path(left) / "leftover"));
    EXPECT_TRUE(path_exists(own, ""));
}

// Every kind of item in a folder, asked in every way, and what each change answers.
TEST_F(PathFiles, TellAllOfEveryItem) {
    write("text.txt", "four");
    write("Odd:name", "x");
    write("bare", std::string("\1\2", 2));
    write("verse.zubpat", "{}");
    write("part.zbo/Contents/x", "");
    write("sub/inner.txt", "");
    fs::create_symlink("text.txt", folder / "link.txt");
    fs::create_directory_symlink("sub", folder / "linked");
    fs::create_symlink("nowhere", folder / "broken");
    std::string result;
    pathobject record;
    ASSERT_EQ(pathobject_frompath(&record, id()), 0);
    const auto as_text = [](uint32_t type) {
        char text[5];
        fileformat_typetostring(type, text);
        return std::string(type ? text : "none");
    };
    const auto within = [this](std::string path) { // below the folder
        const size_t at = path.find(folder);
        return at == std::string::npos ? path : "." + path.substr(at + folder.string().size());
    };
    const uint32_t text = filetype("TEXT");
    constexpr uint64_t date = 3000000000; // in seconds since 1904
    for (const char* name : {"text.txt", "TEXT.TXT", "Odd/name", "bare", "verse.zubpat", "part.zbo",
                             "sub", "link.txt", "linked", "broken", "missing", "a/b", ".."}) {
        result += std::string(name) + "\n";
        fileinfo info;
        long code = pathobject_getfileinfo(&record, name, &info, nullptr, 0, 1);
        result += "  info " + std::to_string(code) + " " + as_text(info.type) + " " +
                  std::to_string(info.flags);
        // Asks again with TEXT as the only type allowed, so the two answers show which items the
        // filter turns away.
        code = pathobject_getfileinfo(&record, name, &info, &text, 1, 0);
        result += ", among texts " + std::to_string(code) + " " + as_text(info.type) + "\n";
        code = pathobject_setfilemoddate(&record, name, date);
        // Starting at 7 shows in the text whether a call that fails sets its result or leaves it
        // alone.
        uint64_t modified = 7, size = 7;
        result += "  date set " + std::to_string(code) + ", got " +
                  std::to_string(pathobject_getfilemoddate(&record, name, &modified));
        result += " " + std::to_string(modified) + ", size " +
                  std::to_string(pathobject_getfilesize(&record, name, &size));
        result += " " + std::to_string(size) + "\n";
        pathobject found;
        char rest[FILE_NAME_SIZE], pathname[PATH_NAME_SIZE];
        for (const long mustexist : {0, 1}) {
            code = pathobject_topotentialname(&record, name, pathname, mustexist);
            result += std::string(mustexist ? ", existing " : "  name ") + std::to_string(code) +
                      " " + within(pathname);
        }
        result += "\n";
        pathobject_topotentialname(&record, name, pathname, 0);
        // The same pathname is parsed twice, first following links and then taking the link
        // itself; the two answers differ only where a link is involved.
        for (const long noalias : {0, 1}) {
            code = pathobject_parse(pathname, &found, rest, noalias);
            result += std::string(noalias ? ", itself " : "  parsed ") + std::to_string(code);
            if (!code)
                result += " " + within(pathobject_diskpath(&found)) + " (" + rest + ")";
        }
        result += "\n";
        for (const bool resolve : {true, false}) {
            fileref ref{};
            code = resolve ? fileref_fromstring(&ref, pathname)
                           : fileref_fromstring_no_alias_resolution(&ref, pathname);
            result +=
                std::string(resolve ? "  reference " : "  unresolved ") + std::to_string(code);
            if (!code) {
                char own[FILE_NAME_SIZE];
                long isfolder = 7, wasalias = 7;
                fileref_getname(&ref, own);
                result += std::string(" ") + own + (fileref_isfolder(&ref) ? ", folder" : "") +
                          (fileref_ispackage(&ref) ? ", package" : "") + ", type " +
                          as_text(fileref_getfiletype(&ref, 1)) + ", in " +
                          within(pathobject_itempath(&record, "")) +
                          (fileref_getparentpath(&ref) == id() ? "" : " or elsewhere");
                fileref_getsize(&ref, &size);
                fileref_getdates(&ref, &modified, nullptr, nullptr);
                result += ", size " + std::to_string(size) + ", date " +
                          (modified == date ? "set" : "other");
                code = fileref_resolvealias(&ref, 1, &isfolder, &wasalias);
                result += ", resolved " + std::to_string(code) + " " + std::to_string(isfolder) +
                          " " + std::to_string(wasalias);
            }
            result += "\n";
        }
        sysfile* file;
        for (const long permission : {SYSFILE_READ, SYSFILE_WRITE, SYSFILE_READWRITE}) {
            code = pathobject_openfile(&record, name, &file, permission);
            result += (permission == SYSFILE_READ ? "  opened " : " ") + std::to_string(code);
            if (file)
                sysfile_close(file);
        }
        result += "\n";
    }
    // The code is an argument, so the operation has already run when listing() is taken. The steps
    // build on each other: bare is missing in the third rename because the first one turned it
    // into naked. Changing their order changes the stored text.
    const auto step = [&](const char* what, long code) {
        result += std::string(what) + ": " + std::to_string(code) + "\n  " + listing() + "\n";
    };
    pathobject sub, made;
    step("subfolder", pathobject_subfolder(&record, "sub", &sub));
    step("none", pathobject_subfolder(&record, "text.txt", &made));
    step("rename", pathobject_renamefile(&record, "bare", "naked"));
    step("rename over another", pathobject_renamefile(&record, "naked", "text.txt"));
    step("rename what is missing", pathobject_renamefile(&record, "bare", "new"));
    step("rename without a name", pathobject_renamefile(&record, "", "new"));
    step("copy", pathobject_copyfile(&record, "naked", &sub, nullptr));
    step("copy under a name", pathobject_copyfile(&record, "naked", &sub, "copy"));
    step("copy nothing", pathobject_copyfile(&record, "", &sub, "copy2"));
    step("move", pathobject_movefile(&record, "naked", &sub, "moved"));
    step("delete", pathobject_deletefile(&sub, "moved"));
    step("delete again", pathobject_deletefile(&sub, "moved"));
    step("delete a folder that isn't empty", pathobject_deletefile(&record, "sub"));
    step("delete without a name", pathobject_deletefile(&record, nullptr));
    step("make a folder", pathobject_createfolder(&record, "new", &made, 0));
    step("make it again", pathobject_createfolder(&record, "new", &made, 0));
    step("replace one", pathobject_createfolder(&record, "sub", &made, 1));
    step("replace a file", pathobject_createfolder(&record, "text.txt", &made, 1));
    step("delete an empty folder", pathobject_deletefile(&record, "new"));
    expect_stored("tests/files/paths/items.txt", result);
}

namespace {

// All that a copy shares with what it was made of.
std::string looks(const fs::path& top) {
    // Directories are read in no fixed order. The map sorts the lines by path, so that two folders
    // with equal contents give equal texts.
    std::map<std::string, std::string> all;
    for (const auto& each : fs::recursive_directory_iterator(top)) {
        struct stat status;
        lstat(each.path().c_str(), &status);
        char text[128];
        // A link is told by its mode and target only; its dates are left out of the comparison.
        // snprintf ignores the two extra arguments in that case.
        snprintf(text, sizeof text, S_ISLNK(status.st_mode) ? " %o" : " %o %ld.%09ld",
                 status.st_mode, (long)status.st_mtim.tv_sec, status.st_mtim.tv_nsec);
        std::string& line = all[each.path().lexically_relative(top)];
        line = text;
        if (S_ISLNK(status.st_mode)) {
            line += " to " + fs::read_symlink(each.path()).string();
        } else if (S_ISREG(status.st_mode)) {
            const filetags tags = filetags_read(each.path());
            line += " read " + std::to_string(status.st_atim.tv_sec) + " type " +
                    std::to_string(tags.type) + " " + std::to_string(tags.created) + " of " +
                    std::to_string(status.st_size) + " bytes";
        }
    }
    std::string text;
    for (const auto& [name, line] : all)
        text += name + line + "\n";
    return text;
}

} // namespace

TEST_F(PathFiles, KeepTheirDatesModesAndTagsInACopy) {
    write("from/sub/a", "text");
    write("from/sub/locked", "");
    write("from/sub/deep/b", "b");
    fs::create_symlink("nowhere", folder / "from/sub/link");
    ASSERT_EQ(mkfifo((folder / "from/pipe").c_str(), 0600), 0);
    filetags_write(folder / "from/sub/a", {filetype("AIFF"), filetype("abcd"), 3000000000});
    const struct {
        const char* name;
        int mode;
    } items[] = {{"a", 04751},     {"locked", 0444}, {"link", 0},
                 {"deep/b", 0600}, {"deep", 01710},  {"", 0750}};
    const auto prepare = [&] {
        long seconds = 1000000000;
        for (const auto& [name, mode] : items) { // what holds others comes behind them
            const fs::path path = folder / "from/sub" / name;
            if (mode) {
                EXPECT_EQ(chmod(path.c_str(), mode), 0);
            }
            // utimensat takes the date of access first. Each item gets its own second: a has
            // 1000000000, locked 1000 more, and deep, the fifth, 1000004000.
            const timespec dates[] = {{seconds + 500, 0}, {seconds, 123456789}};
            EXPECT_EQ(utimensat(AT_FDCWD, path.c_str(), dates, AT_SYMLINK_NOFOLLOW), 0);
            seconds += 1000;
        }
    };
    prepare();
    const std::string before = looks(folder / "from");
    // Makes sure that the preparation worked before anything is compared with it. 41710 is octal:
    // 40000 for a directory plus the mode 1710.
    ASSERT_NE(before.find("sub/deep 41710 1000004000.123456789"), std::string::npos) << before;
    const auto every = [](const std::string&, bool) { return true; };
    fs::create_directory(folder / "to");
    EXPECT_EQ(disk_copycontents(folder / "from", folder / "to", every), 0);
    const size_t pipe = before.find("pipe"), sub = before.find("sub");
    ASSERT_LT(pipe, sub); // which holds nothing to copy
    // The pipe sorts before sub and isn't copied, so the copy must equal the text from the first
    // "sub" on.
    EXPECT_EQ(looks(folder / "to"), before.substr(sub));
    fs::create_directory(folder / "item");
    prepare(); // reading a file may change its date
    EXPECT_EQ(disk_copyitem(folder / "from/sub", folder / "item/sub"), 0);
    EXPECT_EQ(looks(folder / "item"), before.substr(sub));
    {
        // Makes the disk functions do less until the end of this block. The move must still bring
        // over every date, mode and tag, and leave nothing behind in item.
        const SimpleDisks apart;
        fs::create_directory(folder / "moved");
        EXPECT_EQ(disk_moveitem(folder / "item/sub", folder / "moved/sub"), 0);
    }
    EXPECT_EQ(looks(folder / "moved"), before.substr(sub));
    EXPECT_EQ(listing("item"), "");

    // Over what is there already.
    std::string asked;
    // The function is asked about each item by its path below from, and false leaves the item out.
    // After the refusal of sub/deep, nothing inside it may be asked about, so deep/b must not turn
    // up.
    EXPECT_EQ(disk_copycontents(folder / "from", folder / "to",
                                [&](const std::string& below, bool isfolder) {
                                    asked += below + (isfolder ? "/ " : " ");
                                    return below != "sub/deep" && below != "pipe";
                                }),
              0);
    for (const char* const name : {"pipe ", "sub/ ", "sub/a ", "sub/deep/ ", "sub/link "})
        EXPECT_NE((" " + asked).find(std::string(" ") + name), std::string::npos) << asked;
    EXPECT_EQ(asked.find("deep/b"), std::string::npos);
    write("to2/sub", "a file");
    write("single/a", "");
    EXPECT_EQ(disk_copycontents(folder / "single", folder / "to2/missing", every), -43);
    EXPECT_EQ(disk_copycontents(folder / "none", folder / "to2", every), -43);
    fs::remove(folder / "from/pipe");
    // to2/sub is a file where a folder would have to go. The copy gives up with -48 instead of
    // replacing it.
    EXPECT_EQ(disk_copycontents(folder / "from", folder / "to2", every), -48);
    EXPECT_EQ(read("to2/sub"), "a file");
}

// Where names can't be swapped, the old folder is set aside first.
TEST_F(PathFiles, ReachTheirPlaceOnDisksThatDoLess) {
    const auto fill = [](const std::string& made) {
        std::ofstream(made + "/a") << "new";
        return 0L;
    };
    // 0 lets everything succeed, while 1 and 2 choose the step that fails. After either failure
    // the old folder must be back in its place, with nothing lying beside it.
    for (const long failing : {0, 1, 2}) {
        SCOPED_TRACE(failing);
        write("to/a", "old");
        const SimpleDisks disks(failing);
        EXPECT_EQ(disk_replacefolder(folder / "to", fill), failing ? -34 : 0);
        EXPECT_EQ(read("to/a"), failing ? "old" : "new");
        EXPECT_EQ(listing(), "to to/a");
    }
    const SimpleDisks disks;
    EXPECT_EQ(disk_replacefolder(folder / "fresh", fill), 0);
    // An error from the function that fills the folder is passed on as it is, and the folder made
    // before stays.
    EXPECT_EQ(disk_replacefolder(folder / "fresh", [](const std::string&) { return -5L; }), -5);
    EXPECT_EQ(disk_replacefolder(folder / "none/fresh", fill), -43);
    EXPECT_EQ(listing(), "fresh fresh/a to to/a");
    const SimpleDisks failing(1);
    EXPECT_EQ(disk_moveitem(folder / "fresh/a", folder / "to/b"), -34);
    EXPECT_EQ(listing(), "fresh fresh/a to to/a");
}

// By the names that they were given.
TEST_F(PathFiles, AreToldOfOnceTheyAreSaved) {
    // Static, because a plain function pointer is wanted below and a lambda that captures
    // something can't become one.
    static std::string saved;
    saved.clear();
    const auto before = g_file_saved.exchange(
        [](const char* path) { saved += fs::path(path).filename().string() + " "; });
    write("new", "n");
    write("real", "old");
    fs::create_symlink("real", folder / "link");
    write("locked", "l");
    fs::permissions(folder / "locked", fs::perms(0444));
    EXPECT_EQ(path_overwritefile("new", id(), "link", 0), 0);
    EXPECT_NE(path_overwritefile("new", id(), "locked", 0), 0);
    EXPECT_NE(path_overwritefile("new", id(), "sub/none", 0), 0);
    sysfile* file = nullptr;
    EXPECT_EQ(path_createsysfile("made", id(), 0, &file), 0);
    sysfile_close(file);
    // Asking for the number creates the folder, so sub exists from here on and neither a new file
    // nor new content can take its place.
    id("sub");
    EXPECT_NE(path_createsysfile("sub", id(), 0, &file), 0);
    EXPECT_NE(disk_replacecontent(folder / "sub", [](int) { return 0L; }), 0);
    EXPECT_EQ(saved, "link made ");
    g_file_saved = before;
}

// Numbers above 0 are those of collectives.
TEST_F(PathFiles, InCollectivesAreTheirs) {
    const auto calls = g_upcalls;
    static int opened;
    opened = open("/dev/null", O_RDONLY);
    // The first letter decides. "one" opens in volume 1, "none" gives no file and an error, and
    // "broken" gives an error together with an open file, which path_opensysfile has to close. dup
    // lets each file be closed without closing opened.
    g_upcalls.xpcoll_openfile = [](const char* name, short volume, sysfile** file, long) {
        *file = *name == 'n' ? nullptr : sysfile_new(dup(opened));
        return *name == 'o' && volume == 1 ? 0L : -1L;
    };
    g_upcalls.xpcoll_fromvolid = [](short volume) {
        return volume == 1 ? (void*)&opened : nullptr;
    };
    g_upcalls.xpcoll_getpath = [](void* x) { return (short)(x == &opened ? -7 : 0); };
    g_upcalls.xpcoll_voltoname = [](short volume, char* name) {
        return (long)snprintf(name, 10, "volume %d", volume);
    };
    g_upcalls.xpcoll_sourcetype = [](void*, short volume) { return 40L + volume; };
    // Counts the open descriptors of this process. The one for reading the directory is included
    // both times, so it cancels out; a higher count afterwards means that the file of "broken" was
    // left open.
    const auto open_files = [] {
        return std::distance(fs::directory_iterator("/proc/self/fd"), fs::directory_iterator());
    };
    const auto files = open_files();
    sysfile* file = nullptr;
    EXPECT_EQ(path_opensysfile("one", 1, &file, SYSFILE_READ), 0);
    ASSERT_NE(file, nullptr);
    sysfile_close(file);
    for (const char* const name : {"none", "broken"}) {
        EXPECT_EQ(path_opensysfile(name, 1, &file, SYSFILE_READ), -1);
        EXPECT_EQ(file, nullptr);
    }
    EXPECT_EQ(open_files(), files);
    t_pathid found = 0;
    char name[FILE_NAME_SIZE];
    // The result is the length of the name: "volume 1" has 8 characters. Volume 2 has no
    // collective here, hence -1.
    EXPECT_EQ(path_collpathnamefrompath(1, &found, name), 8);
    EXPECT_EQ(found, -7);
    EXPECT_STREQ(name, "volume 1");
    EXPECT_EQ(path_collpathnamefrompath(2, &found, name), -1);
    EXPECT_EQ(path_fileisresource("one", 1), 41);
    EXPECT_EQ(path_fileisresource("one", 0), 0);
    ASSERT_EQ(path_openressysfile("one", 3, &file, SYSFILE_READ), 0);
    EXPECT_EQ(file->start, 3u);
    EXPECT_TRUE(file->flags & SYSFILE_KEEP_OPEN);
    EXPECT_EQ(path_infoforopensysfile(&file, name, &found), -1);
    sysfile_close(file);
    close(opened);
    g_upcalls = calls;
}

TEST_F(PathFiles, AreWrittenWithTheLineEndsThatWereAskedFor) {
    const struct {
        long ends;
        const char *name, *text;
        bool created;
    } cases[] = {{0, "a", "one\r\ntwo\n", true},
                 {TEXT_LF, "a", "one\ntwo\n", true},
                 {TEXT_CR, "a", "one\rtwo\r", true},
                 {TEXT_CRLF, "b", "one\r\ntwo\r\n", true},
                 {TEXT_LF, "none/c", "(none)", false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.ends);
        // 9 bytes: a line ending in CR LF and one ending in LF. With 0 they are written as they
        // are; otherwise the CR LF counts as one line end and isn't turned into two.
        const sysmem_handle text = sysmem_newhandle(9);
        memcpy(*text, "one\r\ntwo\n", 9);
        // Starts out as the opposite of what is expected, so the call has to set it in both cases.
        bool created = !c.created;
        EXPECT_EQ(replace_textfile(c.name, id(), filetype("TEXT"), text, c.ends, &created) == 0,
                  c.created);
        EXPECT_EQ(created, c.created);
        EXPECT_EQ(read(c.name), c.text);
        replace_textfile_later(c.name, id(), filetype("TEXT"), text, c.ends);
        writing_finish();
        EXPECT_EQ(read(c.name), c.text);
    }
}

// The thread that writes also wakes others: once for all that ask before the time is over, and
// between two files when there are many.
TEST(WritingThread, WakesOthersInTime) {
    using clock = std::chrono::steady_clock;
    static std::mutex lock; // guards what was heard
    static std::condition_variable heard;
    static std::string order;
    static const auto note = [](const char* what) {
        const std::lock_guard hold(lock);
        order += what;
        heard.notify_all();
    };
    const auto wait_for = [](const std::string& all) {
        std::unique_lock hold(lock);
        // Waits for enough characters, not for the right ones, and for a minute at most. The
        // comparison below then reports a wrong order or a missing call, and exchange empties the
        // text for the next round.
        heard.wait_for(hold, std::chrono::seconds(60), [&] { return order.size() >= all.size(); });
        EXPECT_EQ(std::exchange(order, {}), all);
    };
    const auto start = clock::now();
    writing_wake(30, [] { note("first "); });
    // Asks for no delay, but a wake is already pending, so it joins that one: only "first" is
    // heard, and not before its 30 milliseconds are over.
    writing_wake(0, [] { note("second "); });
    wait_for("first ");
    EXPECT_GE(clock::now() - start, std::chrono::milliseconds(30));
    writing_wake(1, [] { note("again "); });
    wait_for("again ");

    std::mutex busy;
    busy.lock();
    // Holds the writing thread inside a job until busy is unlocked. The job refers to a local
    // mutex, so writing_finish() has to come before the test returns.
    writing_add([&] { const std::lock_guard wait(busy); });
    writing_wake(2, [] { note("woken "); });
    // Taken after the request, so once this moment has passed the wake is surely due as well. When
    // the thread is free again it must wake first and only then go on to the next job.
    const auto due = clock::now() + std::chrono::milliseconds(2);
    writing_add([] { note("job "); });
    while (clock::now() < due)
        std::this_thread::yield();
    busy.unlock();
    wait_for("woken job ");
    writing_finish();
}

// While the disk is busy, only the last text of each file waits.
TEST_F(PathFiles, AreWrittenLaterAsTheyWereLast) {
    std::mutex busy;
    busy.lock();
    writing_add([&] { std::lock_guard wait(busy); });
    const auto save = [this](const char* name, const std::string& text) {
        const sysmem_handle held = sysmem_newhandle(text.size());
        memcpy(*held, text.data(), text.size());
        replace_textfile_later(name, id(), filetype("TEXT"), held, 1);
    };
    save("a", "old");
    save("b", "b's");
    save("a", "new and longer");
    save("b", "b");
    const sysmem_handle other = sysmem_newhandle(5); // of the same name, elsewhere
    memcpy(*other, "other", 5);
    replace_textfile_later("a", id("sub"), filetype("TEXT"), other, 1);
    // Only the folder made by id("sub") is there: with the thread held up, none of the five texts
    // has reached the disk.
    EXPECT_EQ(listing(), "sub");
    busy.unlock();
    writing_finish();
    EXPECT_EQ(listing(), "a b sub sub/a");
    EXPECT_EQ(read("sub/a"), "other");
    // The later text took the place of "old" while it waited. The file of the same name in sub is
    // a separate one, so folder and name together decide what is replaced.
    EXPECT_EQ(read("a"), "new and longer");
    EXPECT_EQ(read("b"), "b");
    // The folder doesn't exist, but the caller gets no code for that; the failure is posted once
    // the thread has tried.
    save("missing/c", "c");
    writing_finish();
    EXPECT_NE(posted().find("writing missing/c"), std::string::npos);
}

TEST_F(PathFiles, HaveTheirTypesBesideThemUnlessSomebodyMinds) {
    const short before = g_zub_notypeinfo;
    for (const bool minds : {false, true}) {
        // When set, the file is still written but gets no type, which reads back as 0.
        g_zub_notypeinfo = minds;
        const sysmem_handle text = sysmem_newhandle(0);
        EXPECT_EQ(writefromhandle(minds ? "without" : "with", id(), text), 0);
        sysmem_freehandle(text);
    }
    g_zub_notypeinfo = before;
    EXPECT_EQ(filetags_read(folder / "with").type, filetype("TEXT"));
    EXPECT_EQ(filetags_read(folder / "without").type, 0u);
    EXPECT_NE(disk_delete("/proc/self/attr"), 0); // which only the system could do
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
