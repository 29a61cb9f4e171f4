// A patcher with all that it needs, in one file that opens anywhere.
#include "files/types/filetype.h"
#include "kernel/containers/dictobj.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collectives/record.h"
#include "packages/dependencies.h"
#include "packages/packagelist.h"
#include "packages/packages.h"
#include "packages/projects/messages.h"
#include "patcher/patcher.h"
#include "patcher/saving/dependencies.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/windowcalls.h"
#include "platform/desktop.h"
#include "tests/packages/reportingpatchers.h"
#include "tests/support/atoms.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/stored.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/devicefile.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/fileformat.h"
#include "zub/fileusage.h"
#include "zub/format.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <chrono>
#include <fstream>
#include <functional>
#include <tuple>
#include <unistd.h>
#include <utility>

namespace fs = std::filesystem;

extern bool g_cancelled; // what the user sees the progress of

// Holds what take() was given, in the order of loading. The callback is a plain function and the
// tests share this vector, so it has to be cleared before each load, or index 0 would still be a
// patcher of an earlier one.
static std::vector<_jpatcher*> s_loaded;
// Ties the collective to the patcher that came out of it. From then on whoever frees the patcher
// ends the collective as well, so a test that loads with this callback frees the patchers and not
// x.
static void take(void*, xpcoll* x, void* document) {
    s_loaded.push_back((_jpatcher*)document);
    jpatcher_setcoll(document, x);
}

// The fixture has a patcher three levels deep (song holds adder, adder holds deep) and a report
// that adds loose files, a folder and a plugin. Tests change the files or the report, pack song
// with build(), put the originals out of reach and open the result. The console text and the bangs
// gather between calls, so a test reads them once to drop what came before the part that it
// checks.
class Building : public ReportingPatchers {
protected:
    void SetUp() override {
        ReportingPatchers::SetUp();
        start_packages();
        write("source/deep.zubpat", patcher(""));
        write("source/adder.zubpat", patcher(object("deep")));
        write("source/song.zubpat", patcher(object("adder")));
        write("source/parts/notes.txt", "la");
        write("source/parts/more/beat.txt", "boom");
        write("source/hit.txt", std::string(3000000, 'h'));
        write("source/synth.vst3/Contents/x86_64-linux/synth.so", "code");
        // Makes adder and deep findable by name when song loads. The entry is global, so TearDown
        // takes it out again, and tests that must not find the originals do so earlier themselves.
        path_build(&s_pathlist_search, id("source"), 1);
        song = (_jpatcher*)fileload("song.zubpat", id("source"));
        // One file is reported with 0 for its folder, one item with its folder, and one folder as
        // a whole, so a build with this report has to cope with the three forms at once.
        let_report(song, [this](void* collector) {
            fileusage_addfile(collector, 0, "hit.txt", 0);
            fileusage_addfile(collector, 0, "synth.vst3", id("source"));
            fileusage_addfolder(collector, id("source/parts"), 0);
        });
        // Reading drops what loading song has posted and banged, so that later checks see nothing
        // of the setup.
        posted();
        banged();
    }
    void TearDown() override {
        // The flag is global and would cancel the builds of the tests that follow.
        g_cancelled = false;
        // Null when a test has closed the patcher and not loaded another one in its place.
        if (song)
            object_free(song);
        path_remove(&s_pathlist_search, id("source"), 1);
        ReportingPatchers::TearDown();
    }
    // Packs song into the file in the test's own folder and returns 0 only if both collecting and
    // writing went well. The codes are joined with |=, so a failed build stays a failure even when
    // xpcoll_endwrite returns 0.
    long build(const char* file) const {
        void* const list = dependencylist_new(song);
        xpcoll* x = nullptr;
        // ASSERT_EQ can't stand here, as it returns without a value and this method has to return
        // one.
        EXPECT_EQ(xpcoll_beginwrite(file, id(), &x), 0);
        long code = dependencylist_buildcollective(list, x, 1);
        // Cancelling comes before xpcoll_endwrite, which is called in both cases. With this order
        // a failed build leaves an older file of the same name as it was, which several tests
        // check.
        if (code)
            xpcoll_cancelwrite(x);
        code |= xpcoll_endwrite(x);
        object_free(x);
        object_free(list);
        return code;
    }
    // What the collective "song.zbf" reads in "words.json", before it writes another number there;
    // 0: it only reads.
    long play(t_pathid place, long next, const char* file = "song.zbf") {
        // Opens the file from the given folder, lets take() receive the patcher, looks up the
        // dictionary "d" by its registered name and reads its "a". Where next isn't 0 it then sets
        // "a" to next and has the dict object write words.json, so the next call can tell which
        // copy was read.
        xpcoll* const x = xpcoll_open(file, place, 0x7a624063, 0, 0, nullptr);
        s_loaded.clear();
        xpcoll_setclientcallback(x, this, (method)take);
        xpcoll_load(x, 0, nullptr);
        // With at(0) a collective that loaded nothing ends the test with an exception instead of
        // reading past the end of the vector.
        void* const dict = jbox_getobject(jpatcher_getboxfromid(s_loaded.at(0), "o"_sym));
        long number = 0;
        // The lookup retains the dictionary, so it needs the release below. Without a dictionary
        // "d", or without a key "a" in it, the result stays 0, a number that no case packs or
        // writes.
        if (_dictionary* const d = dictobj_findregistered_retain("d"_sym)) {
            dictionary_getlong(d, "a"_sym, &number);
            dictobj_release(d);
        }
        if (next) {
            object_method_parse(dict, "set"_sym, ("a " + std::to_string(next)).c_str(), nullptr);
            object_method_parse(dict, "write"_sym, "words.json", nullptr);
        }
        // Ends the collective, too, since take() has given it to the patcher. The next call can
        // therefore start from what lies on disk.
        object_free(s_loaded[0]);
        return number;
    }
    // Tells whether the name leads to a file of whatever type along the current search path. The
    // lookup gets a copy in a buffer of full size because it may write into the name, and 0 is its
    // answer for a file that was found.
    static bool finds(const char* file) {
        char name[PATH_NAME_SIZE];
        strcpy(name, file);
        t_pathid path = 0;
        uint32_t type = 0;
        return !locatefile_extended(name, &path, &type, nullptr, 0);
    }
    // How much lies in the program's own folder until it ends.
    static long temporary_files() {
        char place[PATH_NAME_SIZE] = "";
        path_toabsolutesystempath(path_tempfolder(), "", place);
        // Counts files and folders at all depths, as the empty braces make the end iterator. Tests
        // compare the number before and after a build to see that nothing was left behind.
        return std::distance(fs::recursive_directory_iterator(place), {});
    }

    _jpatcher* song = nullptr;
};

TEST_F(Building, OpensWithoutTheOriginals) {
    ASSERT_EQ(build("song.zbf"), 0) << posted();
    // Packing must not start the patcher, so no loadbang may have come since the setup.
    const std::string quiet = banged();
    EXPECT_EQ(quiet.find("loadbang"), quiet.npos);
    // The originals have to go before the collective opens: the patcher, its search path entry and
    // the folder itself. Otherwise a file missing from the collective would be found on disk and
    // the test would pass all the same. The exchange leaves null, so TearDown doesn't free the
    // patcher twice.
    object_free(std::exchange(song, nullptr));
    path_remove(&s_pathlist_search, id("source"), 1);
    path_restoredefault(path_getapppath());
    fs::rename(folder / "source", folder / "away");
    EXPECT_FALSE(finds("adder.zubpat"));
    posted();

    xpcoll* const x = xpcoll_open("song.zbf", id(), 0x7a624063, 0, 0, nullptr);
    ASSERT_TRUE(x);
    // Kept as a number, because it is used again after the collective is gone.
    const t_pathid volume = xpcoll_getvol(x);
    s_loaded.clear();
    xpcoll_setclientcallback(x, this, (method)take);
    xpcoll_load(x, 0, nullptr);
    // The nested patchers are in the file as well, but just the outer one is handed to the
    // callback.
    ASSERT_EQ(s_loaded.size(), 1u);
    ASSERT_TRUE(s_loaded[0]);
    EXPECT_EQ(posted(), "");
    // The patcher in the patcher in it is there, too.
    long index = 0;
    void* const adder = jbox_getobject(jpatcher_getboxfromid(s_loaded[0], "o"_sym));
    ASSERT_TRUE(adder);
    auto* const inner = (_jpatcher*)object_subpatcher(adder, &index, nullptr);
    ASSERT_TRUE(inner);
    EXPECT_TRUE(jpatcher_getboxfromid(inner, "o"_sym));
    // A new one begins as the file says, whatever a script has made of the others.
    object_free(jpatcher_getboxfromid(inner, "o"_sym));
    // The box "o" was deleted from the loaded adder just before. A second adder that has it must
    // have been read from the collective again and can't be a copy of the changed one.
    newobject_sprintf(s_loaded[0], "@zubclass newobj @id new @text adder");
    auto* const other = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(
        jpatcher_getboxfromid(s_loaded[0], "new"_sym), 0);
    ASSERT_TRUE(other);
    EXPECT_TRUE(jpatcher_getboxfromid(other, "o"_sym));
    for (const char* file : {"hit.txt", "notes.txt", "beat.txt", "synth.vst3"})
        EXPECT_TRUE(finds(file)) << file;
    // Folders, too, by the names that they had.
    for (const char* place : {"parts", "/gone/parts"}) {
        char name[PATH_NAME_SIZE];
        strcpy(name, place);
        t_pathid around = 0, parts = 0;
        uint32_t type = 0;
        const uint32_t fold = 0x666f6c64;
        // The lookup is limited to one type, that of folders, and gives the folder around the one
        // wanted plus a name in it. path_getpath then makes the step into it. "/gone/parts" names
        // a place that doesn't exist, so the folder has to be found by its last part.
        EXPECT_EQ(locatefile_extended(name, &around, &type, &fold, 1), 0) << place;
        EXPECT_EQ(path_getpath(around, name, &parts), 0) << place;
        EXPECT_TRUE(path_exists(parts, "notes.txt")) << place;
    }
    // Some can only read files of their own.
    const t_pathid ondisk = xpcoll_ondisk("hit.txt", volume);
    // The answer is a folder in which the file lies under its name, not the file itself. Its
    // number is negative, like that of other folders on the search path here.
    EXPECT_TRUE(ondisk < 0 && path_exists(ondisk, "hit.txt"));
    object_free(s_loaded[0]);
    // Freeing the one patcher that held the collective was enough to end it: its number leads
    // nowhere, and its files can't be found any more.
    EXPECT_EQ(xpcoll_fromvolid(volume), nullptr); // nobody needs it any more
    EXPECT_FALSE(finds("notes.txt"));
    // TearDown asks for the folder "source" again.
    fs::rename(folder / "away", folder / "source");
}

TEST_F(Building, TakesPagesWithAllTheyShow) {
    write("source/show/page.html", "<link href=look/night.css><img src='my%20sky.png'>");
    write("source/show/look/night.css", "body { background: url(moon.png) }");
    write("source/show/look/moon.png", "moon");
    write("source/show/my sky.png", "sky");
    let_report(song, [this](void* collector) {
        fileusage_addfile(collector, 0, "page.html", id("source/show"));
    });
    void* const list = dependencylist_new(song);
    const long count = dependencylist_getsize(list);
    // Refreshing gathers everything anew, and what was there already must not be counted twice.
    dependencylist_refresh(list);
    EXPECT_EQ(dependencylist_getsize(list), count);
    object_free(list);
    ASSERT_EQ(build("song.zbf"), 0) << posted();
    fs::rename(folder / "source/show", folder / "away");
    xpcoll* const x = xpcoll_open("song.zbf", id(), 0x7a624063, 0, 0, nullptr);
    ASSERT_TRUE(x);
    char page[PATH_NAME_SIZE] = "";
    path_toabsolutesystempath(xpcoll_ondisk("page.html", xpcoll_getvol(x)), "", page);
    // The links in the page are relative, so the files must lie around it just as they did in the
    // original folder, subfolder included.
    for (const char* each : {"page.html", "look/night.css", "look/moon.png", "my sky.png"})
        EXPECT_TRUE(fs::exists(fs::path(page) / each)) << each;
    // No patcher was loaded that could own the collective, so it is freed directly.
    object_free(x);
}

// An object may need a whole package, or some of its folders.
TEST_F(Building, TakesPackagesAlong) {
    // Points the package folders at the test's own one, so that packages installed on the machine
    // have no part in the result.
    package_path_vx9 = package_path_app = package_path_user = id("packages");
    package_paths = {package_path_user};
    // Each file has its own path as its text. The folders "dat" and "media2" are there because one
    // is the beginning of "data" and the other begins with "media", so a comparison of mere
    // beginnings would take them along.
    for (const char* each :
         {"Song/media/kick.txt", "Song/docs/song.txt", "Song/data/notes.txt", "Song/dat/part.txt",
          "Song/media2/take.txt", "Verse/media/snare.txt", "Verse/docs/verse.txt"})
        write(std::string("packages/") + each, each);
    packages_path_build();
    let_report(song, [](void* collector) {
        atom names[2];
        atom_setsym(names, "media"_sym);
        atom_setsym(names + 1, "data"_sym);
        _atomarray* const some = atomarray_new(2, names);
        // Song comes with a list of folders and so gives just media and data, while Verse comes
        // with nullptr and goes in whole, docs included. The list still belongs to the caller and
        // is freed after the call.
        fileusage_addpackage(collector, "Song", some);
        object_free(some);
        fileusage_addpackage(collector, "Verse", nullptr);
    });
    const long before = temporary_files();
    EXPECT_EQ(build("song.zbf"), 0) << posted();
    EXPECT_EQ(temporary_files(), before);
    // Without the originals, and with the package paths built again, a hit below can only come
    // from the collective.
    fs::remove_all(folder / "packages");
    packages_path_build();
    EXPECT_FALSE(finds("kick.txt"));

    xpcoll* const x = xpcoll_open("song.zbf", id(), 0x7a624063, 0, 0, nullptr);
    ASSERT_TRUE(x);
    for (const auto& [file, there] : {std::pair("kick.txt", true),
                                      {"notes.txt", true},
                                      {"song.txt", false},
                                      {"part.txt", false}, // only the whole names of folders count
                                      {"take.txt", false},
                                      {"snare.txt", true},
                                      {"verse.txt", true}})
        EXPECT_EQ(finds(file), there) << file;
    object_free(x);
}

// A file keeps its date. Of low priority, there is always one when such are wanted.
TEST_F(Building, SaysWhatEachEntryIs) {
    // Static, as the dialog is a plain function pointer and a lambda that captures something can't
    // become one. The same holds for the static variables of the other tests here.
    static long asked;
    const KeptDesktop desktop;
    g_desktop.advise = [](void*, const char*, const char*, const char*, const char*, const char*,
                          long, long, long) {
        ++asked;
        return 1L; // Go On
    };
    write("source/extra.zbo/Contents/Linux/extra.so", "code");
    jpatcher_adddependency(song, "extra.zbo"_sym, "iLaX"_sym);
    // Adds a file that nobody can find to the report of the fixture. The old function is copied
    // into the capture before the assignment takes place, so the new one calls that and not
    // itself.
    s_report = [report = s_report](void* collector) {
        report(collector);
        fileusage_addfilename(collector, 0, "lost.txt");
    };
    // Copied into a string at once, because what getenv returns may change with the setenv below.
    const std::string zone = getenv("TZ") ? getenv("TZ") : "";
    // In this notation the sign is the other way round: -5 lies five hours east of UTC. Local time
    // is then UTC plus 5 * 3600 seconds, the difference that the check of the dates expects. tzset
    // makes the library take the new value over.
    setenv("TZ", "EAST-5", 1);
    tzset();
    std::string result;
    // Makes six collectives, from three sets of flags, each without and with an entry of low
    // priority that was there before the build. What comes out goes into one text, together with
    // whether the dialog appeared.
    for (const long flags : {1L, 3L, 5L})
        for (const bool spare : {false, true}) {
            asked = 0;
            xpcoll* x = nullptr;
            ASSERT_EQ(xpcoll_beginwrite("a.zbf", id(), &x), 0);
            if (spare) {
                const sysmem_handle data = sysmem_newhandle(4);
                xpcoll_addhandle(x, data, "spare.txt", filetype("TEXT"), 0, 0,
                                 XPCENTRY_FLAG_LOWPRIORITY, 0);
                sysmem_freehandle(data);
            }
            void* const list = dependencylist_new(song);
            EXPECT_EQ(dependencylist_buildcollective(list, x, flags), 0) << posted();
            object_free(list);
            result += "flags " + std::to_string(flags) + (spare ? ", with a spare one" : "") +
                      (asked ? ", asks" : "") + "\n";
            for (const linklistelem* e = xpcoll_getentries(x)->head; e; e = e->next) {
                const auto* const entry = (xpcentry*)e->thing;
                char line[256];
                snprintf(line, sizeof line, "  %s: %s, flags %x\n", entry->name->name,
                         OSTypeString(entry->type), (unsigned)entry->flags);
                result += line;
            }
            // Entries hold the date in local time, cut to 32 bits, while path_getfilemoddate gives
            // it without the five hours. A plain file and a plugin, which is a folder on disk, are
            // both checked.
            for (symbol* const file : {"hit.txt"_sym, "extra.zbo"_sym}) {
                uint64_t date = 0;
                EXPECT_EQ(path_getfilemoddate(file->name, id("source"), &date), 0);
                const xpcentry* const entry = xpcoll_getnamedentry(x, file);
                ASSERT_TRUE(entry) << file->name;
                EXPECT_EQ(entry->date, (uint32_t)(date + 5L * 3600)) << file->name;
            }
            // The entries were only needed in memory. Cancelling first and then ending discards
            // the file that was begun.
            xpcoll_cancelwrite(x);
            xpcoll_endwrite(x);
            object_free(x);
        }
    // The zone belongs to the whole process and has to be put back for later tests. An empty
    // string stands for one that wasn't set, so it is unset again.
    zone.empty() ? unsetenv("TZ") : setenv("TZ", zone.c_str(), 1);
    tzset();
    posted();
    expect_stored("tests/packages/collectives/entries.txt", result);
}

TEST_F(Building, TellsWhatWentAwayMeanwhile) {
    static fs::path goes;
    goes = folder / "source/hit.txt";
    write("song.zbf", "old");
    const long kept = temporary_files();
    const auto before =
        std::exchange(g_windows.progress_update, [](void*, double, const char* name) {
            if (goes.filename() == name)
                fs::remove(goes);
            return 1L;
        });
    EXPECT_NE(build("song.zbf"), 0);
    g_windows.progress_update = before;
    const std::string told = posted();
    EXPECT_NE(told.find("can't build the collective: \"hit.txt\" can't be read"), told.npos)
        << told;
    // A build that fails halfway must neither touch the older collective nor leave its temporary
    // files.
    EXPECT_EQ(read("song.zbf"), "old");
    EXPECT_EQ(temporary_files(), kept);
}

// Closes the patcher within the callback. As it has just been given the collective, that goes too,
// while xpcoll_load is still at work on it.
static void close_at_once(void*, xpcoll* x, void* document) {
    jpatcher_setcoll(document, x);
    object_free(document);
}

TEST_F(Building, TakesWholeProjects) {
    s_report = [this](void* collector) { // each of its patchers needs it
        fileusage_addfolder(collector, id("source/parts"), 0);
    };
    // voice.zubpat is not in the contents of the project and goes in because one.zubpat uses it.
    // aside.zubpat isn't marked as toplevel, and it names a file outside the project by its full
    // path.
    write("piece/patchers/one.zubpat", patcher(object("voice")));
    write("piece/patchers/two.zubpat", patcher(object("one")));
    write("piece/patchers/voice.zubpat", patcher(""));
    write("piece/data/words.txt", "la");
    write("piece/patchers/aside.zubpat",
          patcher(object("pack " + (folder / "apart/tune.mid").string())));
    write("apart/tune.mid", "MThd");
    write("more/inner/extra.txt", "extra");
    write("linked/brought.txt", "brought");
    // brought.txt can be reached from "more" only through this link, so its entry shows that links
    // to folders are followed.
    fs::create_directory_symlink(folder / "linked", folder / "more/link");
    write("piece/piece.zubproj", R"({"name": "piece", "readonly": 0, "contents": {
        "patchers": {"two.zubpat": {"kind": "patcher", "local": 1, "toplevel": 1},
                     "one.zubpat": {"kind": "patcher", "local": 1, "toplevel": 1},
                     "aside.zubpat": {"kind": "patcher", "local": 1}},
        "data": {"words.txt": {"kind": "textfile", "local": 1}},
        "other": {"page.html": {"kind": "webpage", "local": 1},
                  "sky.png": {"kind": "imagefile", "local": 1}}}})");
    fileformat_add(".png"_sym, "PNG"_sym, 0, ps_, "imagefile"_sym); // as in the program
    write("piece/other/page.html", "<img src='img/sky.png'>");
    write("piece/other/img/sky.png", "sky");
    _project* const project = project_new("piece"_sym, id("piece"), 3);
    ASSERT_TRUE(project) << posted();
    // Adds "more" as a search folder of the project, which holds extra.txt one level down and
    // brought.txt behind the link. The cache of paths is rebuilt afterwards so that the build
    // knows of them.
    project_pathslot_addslot(project, 2, gensym((folder / "more").c_str()), 257, ps_);
    project_pathcache_rebuild(project);
    banged();
    ASSERT_EQ(project_build_collective(project, "piece.zbf", id()), 0) << posted();
    const std::string played = banged();
    EXPECT_EQ(played.find("loadbang"), played.npos);
    object_free(project);
    // With the originals moved, extra.txt and the picture of the page can only be found in the
    // collective.
    fs::rename(folder / "piece", folder / "away");
    fs::rename(folder / "more", folder / "far");
    posted();

    xpcoll* const x = xpcoll_open("piece.zbf", id(), 0x7a624063, 0, 0, nullptr);
    ASSERT_TRUE(x);
    std::string names;
    for (const linklistelem* e = xpcoll_getentries(x)->head; e; e = e->next)
        names += std::string(((xpcentry*)e->thing)->name->name) + " ";
    // The order matters as well as the names: each toplevel patcher comes after what it needs
    // wasn't yet there, and nothing comes twice. two.zubpat holds one.zubpat and reports the
    // folder again, yet both have a single entry.
    EXPECT_EQ(names, "one.zubpat voice.zubpat parts/zipfolder two.zubpat aside.zubpat sky.png "
                     "words.txt page.html tune.mid extra.txt brought.txt ");
    s_loaded.clear();
    xpcoll_setclientcallback(x, this, (method)take);
    xpcoll_load(x, 0, nullptr);
    EXPECT_EQ(posted(), "");
    // Just the two toplevel patchers open by themselves, though aside.zubpat and voice.zubpat are
    // in the file, too.
    ASSERT_EQ(s_loaded.size(), 2u);
    EXPECT_TRUE(finds("extra.txt"));
    t_pathid pictures = 0; // the page still finds them
    // The page asks for img/sky.png, so its folder on disk needs an "img" with the picture,
    // although the entry is called plain sky.png.
    EXPECT_EQ(path_getpath(xpcoll_ondisk("page.html", xpcoll_getvol(x)), "img", &pictures), 0);
    EXPECT_TRUE(path_exists(pictures, "sky.png"));
    for (_jpatcher* each : s_loaded)
        object_free(each);
}

TEST_F(Building, FreezesDevices) {
    // Marks song as a device before the project is made from it.
    object_obex_storelong(song, "##kdev##"_sym, 1);
    _project* const project = project_newfromdevicepatcher("swell.kdev", song);
    ASSERT_TRUE(project);
    write("loops/inner/beat.txt", "beat"); // what a folder holds goes in with it
    char loops[PATH_NAME_SIZE];
    ASSERT_EQ(path_topathname(id("loops"), "", loops), 0);
    object_method(project, "pathslot_addslot"_sym, 2L, gensym(loops), 256L, ps_);
    // Starts empty and is filled by the method, which returns nullptr when all went well. The
    // bytes are then written to a file, because xpcoll_open reads from disk: what was built in
    // memory has to be a complete collective.
    const sysmem_handle bytes = sysmem_newhandle(0);
    ASSERT_EQ(object_method(project, "buildtohandle"_sym, bytes), nullptr) << posted();
    write("swell.zbf", std::string(*bytes, (size_t)sysmem_handlesize(bytes)));
    sysmem_freehandle(bytes);
    xpcoll* const x = xpcoll_open("swell.zbf", id(), 0x7a624063, 0, 0, nullptr);
    ASSERT_TRUE(x);
    // Stands for the ways by which a file gets in: the device itself, the patchers nested in it,
    // what is reported and what lies in a subfolder of the added search folder.
    for (symbol* name :
         {"song.zubpat"_sym, "adder.zubpat"_sym, "deep.zubpat"_sym, "hit.txt"_sym, "beat.txt"_sym})
        EXPECT_TRUE(xpcoll_getnamedentry(x, name)) << name->name;
    object_free(x);
}

TEST_F(Building, MayBeClosedWhileItLoads) {
    ASSERT_EQ(build("song.zbf"), 0) << posted();
    xpcoll* const x = xpcoll_open("song.zbf", id(), 0x7a624063, 0, 0, nullptr);
    // The same file opened twice gives two collectives, each with its own place for unpacked
    // files. Ending the first one must not take the folder of the second away.
    xpcoll* const other = xpcoll_open("song.zbf", id(), 0x7a624063, 0, 0, nullptr);
    ASSERT_TRUE(x && other);
    const t_pathid volume = xpcoll_getvol(x);
    xpcoll_setclientcallback(x, this, (method)close_at_once);
    xpcoll_load(x, 0, nullptr);
    // The callback has closed the patcher, so the collective must be gone once xpcoll_load has
    // returned, and the load itself must get through that.
    EXPECT_EQ(xpcoll_fromvolid(volume), nullptr);
    // The other one's files are its own.
    EXPECT_TRUE(path_exists(xpcoll_gettemppath_forinstance(other), "parts"));
    object_free(other);
}

TEST_F(Building, AsksOnceAboutAllThatCantGoInBeforeItWrites) {
    static std::string asked, old;
    static long answer;
    static Building* test;
    const KeptDesktop desktop;
    test = this;
    g_desktop.advise = [](void*, const char*, const char* explanation, const char*, const char*,
                          const char*, long, long, long) {
        asked += std::string(explanation) + "\n";
        // Reads the file while the question is open. It still has the old text, so nothing was
        // written before the answer came.
        old = test->read("song.zbf");
        return answer;
    };
    for (const char* each : {"a", "b"}) {
        // Of the two files named x.txt the contents differ, "a" and "b", which makes a conflict.
        // The two named same.txt are equal, so it doesn't matter which one goes in.
        write("source/" + std::string(each) + "/x.txt", each);
        write("source/" + std::string(each) + "/same.txt", "the same");
    }
    write("source/song.zubpat", patcher(object("nosuchobject 1")));
    object_free(std::exchange(song, (_jpatcher*)fileload("song.zubpat", id("source"))));
    s_report = [this](void* collector) {
        // source/a is reported twice, and the same file from the same place must not count as
        // another conflict.
        for (const char* place : {"source/a", "source/b", "source/a"})
            for (const char* name : {"x.txt", "same.txt"})
                fileusage_addfile(collector, 0, name, id(place));
        fileusage_addfilename(collector, 0, "lost.txt");
    };
    write("song.zbf", "old");
    for (const long each : {3L, 1L}) { // Cancel, Go On
        asked = "";
        answer = each;
        EXPECT_EQ(build("song.zbf") == 0, each == 1);
        EXPECT_EQ(old, "old");
        // Three lines for three problems: the two different x.txt, the lost file and the object
        // that doesn't exist. same.txt adds none, and neither does the repeated folder. A second
        // question would add more lines.
        EXPECT_EQ(std::count(asked.begin(), asked.end(), '\n'), 3) << asked;
        for (const char* part : {"\"x.txt\": that of", "source/a", "\"lost.txt\" can't be found",
                                 "there is no object \"nosuchobject\""})
            EXPECT_NE(asked.find(part), asked.npos) << part << " in " << asked;
        // After Cancel the old file has to be there still, and after Go On it has been replaced.
        EXPECT_EQ(read("song.zbf") == "old", each == 3);
    }
    posted();
}

// Whether the project shows what its patchers need or not.
TEST_F(Building, AsksAboutWhatAnyPatcherOfAProjectMisses) {
    static std::string asked;
    const KeptDesktop desktop;
    g_desktop.advise = [](void*, const char*, const char* explanation, const char*, const char*,
                          const char*, long, long, long) {
        asked += explanation;
        return 3L; // Cancel
    };
    s_report = nullptr;
    write("piece/patchers/one.zubpat", patcher(""));
    // The missing file is needed by a patcher that is not toplevel, so looking through those that
    // open by themselves wouldn't find it.
    write("piece/patchers/aside.zubpat", patcher(object("seq gone.mid")));
    for (const char* const shows : {"0", "1"}) {
        write("piece/piece.zubproj", R"({"name": "piece", "readonly": 0, "showdependencies": )" +
                                         std::string(shows) + R"(, "contents": {"patchers": {
            "one.zubpat": {"kind": "patcher", "local": 1, "toplevel": 1},
            "aside.zubpat": {"kind": "patcher", "local": 1}}}})");
        _project* const project = project_new("piece"_sym, id("piece"), 3);
        ASSERT_TRUE(project) << posted();
        EXPECT_NE(project_build_collective(project, "piece.zbf", id()), 0);
        // The comparison is with the whole text, so the file must be named once in either case.
        // Emptying the text here lets the second round start anew.
        EXPECT_EQ(std::exchange(asked, ""), "\"gone.mid\" can't be found") << shows;
        object_free(project);
    }
    posted();
}

TEST_F(Building, TellsHowFarItIs) {
    static std::vector<double> told;
    told.clear();
    const auto before =
        std::exchange(g_windows.progress_update, [](void*, double done, const char*) {
            told.push_back(done);
            return 1L;
        });
    EXPECT_EQ(build("song.zbf"), 0) << posted();
    g_windows.progress_update = before;
    // front() and back() below may not be called on an empty vector, so the test has to stop here.
    ASSERT_FALSE(told.empty());
    EXPECT_EQ(told.front(), 0);
    // Equal numbers in a row are allowed, steps back are not. The last number has to lie above a
    // half but needn't be exactly 1.
    EXPECT_TRUE(std::is_sorted(told.begin(), told.end())) << testing::PrintToString(told);
    EXPECT_GT(told.back(), 0.5);
    EXPECT_LE(told.back(), 1);
}

TEST_F(Building, KeepsTheOldFileWhenItIsCancelled) {
    write("song.zbf", "old");
    s_report = nullptr;
    g_cancelled = true;
    EXPECT_NE(build("song.zbf"), 0);
    // A user who cancels knows why there is no collective, so nothing is posted, and neither the
    // old file nor the folder shows a trace of the attempt.
    EXPECT_EQ(posted(), "");
    EXPECT_EQ(read("song.zbf"), "old");
    EXPECT_EQ(listing().find(".zub-"), std::string::npos);
}

// In a dialog, as the console may be closed.
TEST_F(Building, TellsWhoWantedItWhyThereIsNone) {
    static std::string told;
    static t_pathid place;
    static std::function<void(void*)> meanwhile; // an edit while the dialog is open
    const KeptDesktop desktop;
    place = id();
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                            const char*, const char*, const char*, long) {
        // Changes what the patcher needs between the request and the end of the dialog, as an edit
        // by the user would.
        if (meanwhile)
            s_report = meanwhile;
        strcpy(name, "song.zbf");
        *path = place;
        return 0L;
    };
    g_desktop.advise = [](void*, const char*, const char* explanation, const char*, const char*,
                          const char*, long, long, long) {
        told += explanation;
        return 1L;
    };
    // Hides the method of the same name. It sends song the message "dependency build", so the
    // build passes through the save dialog above, and returns what the user was told, emptied for
    // the next call.
    const auto build = [this](const char* file) {
        s_report = [file](void* collector) { fileusage_addfilename(collector, 0, file); };
        atom what = symbol_atom("build");
        object_method_typed(song, "dependency"_sym, 1, &what, nullptr);
        return std::exchange(told, "");
    };
    EXPECT_EQ(build("hit.txt"), "");
    meanwhile = [](void* collector) { fileusage_addfilename(collector, 0, "lost.txt"); };
    // hit.txt was fine when the dialog opened, but the new report counts: the needs are gathered
    // again after the place was chosen.
    EXPECT_EQ(build("hit.txt"), "\"lost.txt\" can't be found");
    meanwhile = nullptr;
    fs::permissions(folder / "source/hit.txt", fs::perms::none);
    // Taking the permissions away has no effect for root, so the message is only expected where
    // the file really can't be read.
    if (access((folder / "source/hit.txt").c_str(), R_OK)) { // root reads all
        EXPECT_EQ(build("hit.txt"), "\"hit.txt\" can't be read");
    }
    fs::permissions(folder / "source/hit.txt", fs::perms::owner_all);
    g_cancelled = true;
    // Cancelling is the wish of the user, so no dialog comes after it.
    EXPECT_EQ(build("hit.txt"), "");
}

// A clock may close it while the user is asked.
TEST_F(Building, EndsWithItsPatcher) {
    static std::string told;
    static t_pathid place;
    static _jpatcher** open;
    const KeptDesktop desktop;
    place = id();
    // The hook gets the address of the member rather than the patcher, so it can set song to null
    // as it frees it, and TearDown won't free it again.
    open = &song;
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                            const char*, const char*, const char*, long) {
        strcpy(name, "song.zbf");
        *path = place;
        return 0L;
    };
    g_desktop.advise = [](void*, const char*, const char* explanation, const char*, const char*,
                          const char*, long, long, long) {
        told += std::string(explanation) + "\n";
        // Closes the patcher in the middle of its own build. The dialog appears a second time, to
        // tell of it, and then there is nothing left to free.
        if (*open)
            object_free(std::exchange(*open, nullptr));
        return 1L; // Go On
    };
    s_report = [](void* collector) { fileusage_addfilename(collector, 0, "lost.txt"); };
    for (const char* const file : {"song.zbf", "swell.kdev"})
        write(file, "old");
    atom what = symbol_atom("build");
    object_method_typed(song, "dependency"_sym, 1, &what, nullptr);
    // First the question about the lost file, then the notice that the patcher is gone. Although
    // the answer was Go On, the build ends and the old file remains.
    EXPECT_EQ(std::exchange(told, ""),
              "\"lost.txt\" can't be found\nThe patcher was closed meanwhile.\n");
    EXPECT_EQ(read("song.zbf"), "old");

    // Whoever saves a frozen device is asked the same.
    song = (_jpatcher*)fileload("song.zubpat", id("source"));
    ASSERT_TRUE(song);
    // Both marks are set before saving, since this part is about a device that is frozen and
    // therefore saved with its files.
    for (symbol* const mark : {"##kdev##"_sym, "frozen"_sym})
        object_obex_storelong(song, mark, 1);
    ASSERT_TRUE(project_newfromdevicepatcher("swell.kdev", song));
    posted();
    EXPECT_NE(jpatcher_saveto(song, nullptr, "swell.kdev", id(), 0), 0);
    // Here the closed patcher brings no second dialog. The failure shows in the result of saving
    // and in the console.
    EXPECT_EQ(told, "\"lost.txt\" can't be found\n");
    EXPECT_EQ(song, nullptr);
    const std::string why = posted();
    EXPECT_NE(why.find("error -1 writing swell.kdev"), why.npos) << why;
    EXPECT_EQ(read("swell.kdev"), "old");
}

// Its names mean the same as without any collective, unless it comes out of one.
TEST_F(Building, LeavesOtherDocumentsAsTheyAre) {
    // Three files share a name and differ in place, so the folder that a lookup returns tells
    // whose file was meant.
    write("first/tone.txt", "first");
    write("second/tone.txt", "second");
    write("disk/tone.txt", "disk");
    write("disk/adder.zubpat", patcher(""));
    write("disk/mine.zubpat", patcher(object("adder")));
    // Packs song with the tone.txt of one folder into a collective of that name and opens it. Both
    // collectives stay open together, so each can be mistaken for the other.
    const auto pack = [&](const char* name) {
        s_report = [this, name](void* collector) {
            fileusage_addfile(collector, 0, "tone.txt", id(name));
        };
        EXPECT_EQ(build((std::string(name) + ".zbf").c_str()), 0) << posted();
        return xpcoll_open((std::string(name) + ".zbf").c_str(), id(), 0x7a624063, 0, 0, nullptr);
    };
    xpcoll *const first = pack("first"), *const second = pack("second");
    ASSERT_TRUE(first && second);
    s_loaded.clear();
    for (xpcoll* each : {first, second}) {
        xpcoll_setclientcallback(each, this, (method)take);
        xpcoll_load(each, 0, nullptr);
    }
    ASSERT_EQ(s_loaded.size(), 2u);
    // Looks a name up on behalf of a document, by making it the one of the current event for the
    // time of the lookup. The result stays 0 where nothing is found.
    const auto folder_for = [](void* document, const char* file) {
        char name[PATH_NAME_SIZE];
        strcpy(name, file);
        t_pathid path = 0;
        uint32_t type = 0;
        eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, nullptr, document);
        locatefile_extended(name, &path, &type, nullptr, 0);
        eventcontext_end();
        return path;
    };
    EXPECT_EQ(folder_for(s_loaded[0], "tone.txt"), xpcoll_getvol(first));
    EXPECT_EQ(folder_for(s_loaded[1], "tone.txt"), xpcoll_getvol(second));
    auto* const mine = (_jpatcher*)fileload("mine.zubpat", id("disk"));
    ASSERT_TRUE(mine);
    // While two collectives with a tone.txt are open, a patcher from disk still gets the file
    // beside it.
    EXPECT_EQ(folder_for(mine, "tone.txt"), id("disk"));
    // deep.zubpat doesn't lie beside mine.zubpat, so the search path has to supply it, and folders
    // found there have negative numbers.
    EXPECT_LT(folder_for(mine, "deep.zubpat"), 0); // on the search path
    long index = 0;
    auto* const adder = (_jpatcher*)object_subpatcher(
        jbox_getobject(jpatcher_getboxfromid(mine, "o"_sym)), &index, nullptr);
    ASSERT_TRUE(adder);
    // The nested patcher, too, is the one on disk and not the adder.zubpat in either collective.
    EXPECT_EQ(adder->path, id("disk"));
    object_free(mine);
    // A collective of a patcher out of a collective has its parts, too.
    path_remove(&s_pathlist_search, id("source"), 1);
    fs::rename(folder / "source", folder / "away");
    s_report = nullptr;
    // song is now the patcher that came out of the second collective, and the original folder is
    // away. What it is made of can only be taken from the collective it belongs to. TearDown frees
    // it, so just s_loaded[0] is freed here.
    object_free(std::exchange(song, s_loaded[1]));
    EXPECT_EQ(build("again.zbf"), 0) << posted();
    xpcoll* const again = xpcoll_open("again.zbf", id(), 0x7a624063, 0, 0, nullptr);
    ASSERT_TRUE(again);
    for (symbol* name : {"adder.zubpat"_sym, "deep.zubpat"_sym})
        EXPECT_TRUE(xpcoll_getnamedentry(again, name)) << name->name;
    object_free(again);
    object_free(s_loaded[0]);
    fs::rename(folder / "away", folder / "source");
    posted();
}

TEST_F(Building, TakesTheFileOfDictsAlongAgain) {
    write("source/words.json", R"({"a": 1})");
    const std::string one = object("dict d words.json"); // of each name, one reads it for all
    // Two dict objects share the name "d" and one file, and a third has a name of its own. The
    // file must go in whichever of them has read it.
    write("source/song.zubpat", patcher(one + one + object("dict e words.json")));
    s_report = nullptr;
    object_free(std::exchange(song, (_jpatcher*)fileload("song.zubpat", id("source"))));
    for (const char* name : {"first.zbf", "second.zbf"}) {
        EXPECT_EQ(build(name), 0) << posted();
        xpcoll* const x = xpcoll_open(name, id(), 0x7a624063, 0, 0, nullptr);
        ASSERT_TRUE(x);
        EXPECT_TRUE(xpcoll_getnamedentry(x, "words.json"_sym)) << name;
        s_loaded.clear();
        xpcoll_setclientcallback(x, this, (method)take);
        xpcoll_load(x, 0, nullptr);
        ASSERT_EQ(s_loaded.size(), 1u);
        // The patcher just loaded takes the place of song, so second.zbf is built from what
        // first.zbf contained and must still have the file of its dicts.
        object_free(std::exchange(song, s_loaded[0]));
    }
    posted();
}

// Also beside others of its name, and when it was moved.
TEST_F(Building, ReadsWhatItHasWrittenItself) {
    write("source/words.json", R"({"a": 1})");
    write("source/song.zubpat", patcher(object("dict d words.json")));
    object_free(std::exchange(song, (_jpatcher*)fileload("song.zubpat", id("source"))));
    ASSERT_EQ(build("song.zbf"), 0) << posted();
    object_free(std::exchange(song, nullptr));
    // Each written number appears once, so a read number tells where it came from. "two" reads the
    // packed 1 and writes 3, reads 3 and writes 5, then moves to "three", which goes on with 5. A
    // copy that stays beside its source starts with the packed 1 instead. Where from is null, the
    // collective is played where it lies.
    const struct {
        const char *place, *from; // moved or copied from there
        bool moved;
        long read, written;
    } cases[] = {
        {"one", "", false, 1, 2},      {"two", "", false, 1, 3},
        {"one", nullptr, false, 2, 4}, {"two", nullptr, false, 3, 5},
        {"three", "two", true, 5, 6},  {"one", nullptr, false, 4, 7},
        {"four", "one", true, 7, 8},   {"three", nullptr, false, 6, 9},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.place + std::string(" ") + std::to_string(c.written));
        // The folder is asked for before the copy, as copy_file needs it to be there.
        const t_pathid place = id(c.place);
        if (c.from)
            fs::copy_file(folder / c.from / "song.zbf", folder / c.place / "song.zbf");
        if (c.moved)
            fs::remove(folder / c.from / "song.zbf");
        EXPECT_EQ(play(place, c.written), c.read);
    }
    char written[PATH_NAME_SIZE];
    ASSERT_EQ(path_toabsolutesystempath(path_userdocfolder(), "", written), 0);
    for (const auto& each : fs::recursive_directory_iterator(written))
        if (each.path().filename() == ".collective") { // older versions only wrote the place
            std::string place;
            std::ifstream in(each.path());
            std::getline(in, place, '\0');
            // Keeps the text up to the first zero byte and cuts the rest. The collective in
            // "three" must still recognise its files by the place alone and read its last number,
            // 9.
            fs::resize_file(each.path(), place.size());
        }
    EXPECT_EQ(play(id("three"), 0), 9);
    // What was written lies outside the test's folder and would be read by other tests with a
    // collective of the same name.
    path_deletefolder(path_userdocfolder(), path_userzubfoldername());
    posted();
}

TEST_F(Building, ReadsWhatHasChangedSinceWhenItIsBuiltAnew) {
    const auto now = fs::file_time_type::clock::now();
    char documents[PATH_NAME_SIZE];
    ASSERT_EQ(path_toabsolutesystempath(path_userdocfolder(), "", documents), 0);
    // Files that a collective writes go to a folder with its name, here "song", under the
    // documents of the user.
    const fs::path written = fs::path(documents) / path_userzubfoldername() / "Collectives/song";
    write("source/song.zubpat", patcher(object("dict d words.json")));
    // The newer file wins. The packed one is 9 hours old and reads 1, then 7 is written and dated
    // 6 hours back, so the same build reads 7. A packed one 3 hours old beats those 6 and reads 2.
    // The last 7 is dated 1 hour back and beats the 3.
    const struct {
        long packed;
        std::chrono::hours age;
        long read;
    } cases[] = {{1, std::chrono::hours(9), 1},
                 {1, std::chrono::hours(9), 7},
                 {2, std::chrono::hours(3), 2},
                 {2, std::chrono::hours(3), 7}};
    for (const auto& c : cases) {
        write("source/words.json", "{\"a\": " + std::to_string(c.packed) + "}");
        fs::last_write_time(folder / "source/words.json", now - c.age);
        object_free(std::exchange(song, (_jpatcher*)fileload("song.zubpat", id("source"))));
        ASSERT_EQ(build("song.zbf"), 0) << posted();
        object_free(std::exchange(song, nullptr));
        EXPECT_EQ(play(id(), 7), c.read);
        // Sets the age by hand, as a file written just now would be newer than each packed one.
        fs::last_write_time(written / "words.json",
                            now - std::chrono::hours(c.packed == 1 ? 6 : 1));
    }
    // When the newer packed file took its place in the third round, the user's own was renamed and
    // not lost: it still holds the 7.
    std::ifstream kept(written / "words (replaced).json");
    EXPECT_NE((std::string{std::istreambuf_iterator<char>(kept), {}}).find('7'), std::string::npos);
    path_deletefolder(path_userdocfolder(), path_userzubfoldername());
    posted();
}

// A later one is built of the same patcher, under another name, and the first is put away.
TEST_F(Building, LeavesTheFilesOfAnEarlierOneThatWasMoved) {
    write("source/words.json", R"({"a": 1})");
    write("source/song.zubpat", patcher(object("dict d words.json")));
    object_free(std::exchange(song, (_jpatcher*)fileload("song.zubpat", id("source"))));
    ASSERT_EQ(build("monday.zbf"), 0) << posted();
    EXPECT_EQ(play(id(), 2, "monday.zbf"), 1);
    fs::create_directories(folder / "old");
    fs::rename(folder / "monday.zbf", folder / "old/monday.zbf");
    ASSERT_EQ(build("tuesday.zbf"), 0) << posted();
    object_free(std::exchange(song, nullptr));
    // What it reads first isn't checked. It writes 3, which must not end up in the files of
    // monday.zbf, built of the same patcher and now in another folder.
    play(id(), 3, "tuesday.zbf");
    EXPECT_EQ(play(id("old"), 0, "monday.zbf"), 2);
    EXPECT_EQ(play(id(), 0, "tuesday.zbf"), 3);
    path_deletefolder(path_userdocfolder(), path_userzubfoldername());
    posted();
}

// Two disks come to one place, one after the other, and a copy is played while its disk is away.
TEST_F(Building, LeavesTheFilesOfOthersThatAreAway) {
    for (const char* const each : {"verse", "chorus"}) {
        // Both collectives are called song.zbf and hold a song.zubpat, but one starts with 1 and
        // the other with 2. From the first read on, the numbers tell them apart.
        write(each + std::string("/words.json"), *each == 'v' ? R"({"a": 1})" : R"({"a": 2})");
        write(each + std::string("/song.zubpat"), patcher(object("dict d words.json")));
        object_free(std::exchange(song, (_jpatcher*)fileload("song.zubpat", id(each))));
        ASSERT_EQ(build("song.zbf"), 0) << posted();
        fs::create_directories(folder / each / "disk");
        fs::rename(folder / "song.zbf", folder / each / "disk/song.zbf");
    }
    object_free(std::exchange(song, nullptr));
    // A disk finds its own numbers again at the same place: verse writes 3, chorus comes there,
    // reads 2 and writes 4, then verse reads 3. A copy at "home" starts from the last number at
    // "disk" and then goes its own way: chorus writes 6 there, yet reads 4 back at "disk", and
    // verse reads 5 and 7 likewise.
    const struct {
        const char *disk, *place;
        long read, written;
    } cases[] = {{"verse", "disk", 1, 3},  {"chorus", "disk", 2, 4}, {"verse", "disk", 3, 5},
                 {"chorus", "home", 4, 6}, {"verse", "home", 5, 7},  {"verse", "disk", 5, 8},
                 {"chorus", "disk", 4, 0}, {"verse", "home", 7, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.disk + std::string(" ") + c.place + " " + std::to_string(c.written));
        // Clears both places, so in each round there is one collective at one place and the others
        // are out of reach.
        for (const char* const each : {"disk", "home"})
            fs::remove_all(folder / each);
        fs::copy(folder / c.disk / "disk", folder / c.place);
        EXPECT_EQ(play(id(c.place), c.written), c.read);
    }
    path_deletefolder(path_userdocfolder(), path_userzubfoldername());
    posted();
}

TEST_F(Building, StoresPluginsForAllCollectives) {
    write("source/extra.zbo/Contents/Info.json", R"({"CFBundleName": "extra"})");
    write("source/extra.zbo/Contents/Linux/extra.so", "code");
    xpcoll* x = nullptr;
    ASSERT_EQ(xpcoll_beginwrite("a.zbf", id(), &x), 0);
    jpatcher_adddependency(song, "extra.zbo"_sym, "iLaX"_sym);
    s_report = nullptr;
    void* const list = dependencylist_new(song);
    ASSERT_EQ(dependencylist_buildcollective(list, x, 1), 0) << posted();
    object_free(list);
    ASSERT_EQ(xpcoll_endwrite(x), 0);
    object_free(x);
    t_pathid place = id("place");
    // Opens the collective twice and unpacks into the same place. The first time the file has the
    // packed text. It is then overwritten, and the second time that text must still be there: a
    // plugin already in place is not replaced, as it may be in use.
    for (int i = 0; i < 2; ++i) {
        x = xpcoll_open("a.zbf", id(), 0x7a624063, 0, 0, nullptr);
        ASSERT_TRUE(x);
        xpcentry* const entry = xpcoll_getnamedentry(x, "extra.zbo"_sym);
        ASSERT_TRUE(entry);
        EXPECT_EQ(xpcoll_writemachoextern(x, entry, "extra.zbo", "extra.zbo", place, 1), 0);
        EXPECT_EQ(read("place/extra.zbo/Contents/Linux/extra.so"), i ? "loaded" : "code");
        write("place/extra.zbo/Contents/Linux/extra.so", "loaded"); // stays
        object_free(x);
    }
}

// As everywhere on disk.
TEST_F(Building, FindsPluginsByNamesInAnotherCase) {
    write("source/Extra.zbo/Contents/Linux/Extra.so", "no code");
    s_report = nullptr;
    jpatcher_adddependency(song, "extra.zbo"_sym, "iLaX"_sym);
    ASSERT_EQ(build("song.zbf"), 0) << posted();
    xpcoll* const x = xpcoll_open("song.zbf", id(), 0x7a624063, 0, 0, nullptr);
    ASSERT_TRUE(x);
    posted();
    // The file is no library, so loading it has to fail. The message names Extra.so with its
    // capital letter, which shows that the plugin was found by the other spelling and unpacked.
    xpcoll_extload("extra.zbo", "extra"_sym, x->volume);
    const std::string problem = posted(); // with what was unpacked
    EXPECT_NE(problem.find("Extra.so"), problem.npos) << problem;
    object_free(x);
}

// Collects the names of what the callback receives, in order, with "(none)" where it gets no
// document.
static std::string s_order;

// Texts for the start, then patchers of any kind, each told of even when nobody can read it.
TEST_F(Building, OpensWhatItBeginsWith) {
    // The order in the file differs from the order of opening. aside.zubpat and initial.zubpat can
    // be read but lack the load flag, so neither may appear, although one has a name that begins
    // like those of the texts.
    const struct {
        const char* name;
        uint32_t type;
        long flags;
    } entries[] = {
        {"main.zubpat", filetype("JSON"), XPCENTRY_FLAG_LOAD},
        {"aside.zubpat", filetype("JSON"), 0},
        {"inix.txt", filetype("TEXT"), 0},
        {"old.zub", filetype("zubb"), XPCENTRY_FLAG_LOAD},
        {"song.wav", filetype("WAVE"), XPCENTRY_FLAG_LOAD},
        {"Init first.txt", filetype("TEXT"), 0},
        {"words.txt", filetype("TEXT"), XPCENTRY_FLAG_LOAD},
        {"initial.zubpat", filetype("JSON"), 0},
    };
    xpcoll* x = nullptr;
    ASSERT_EQ(xpcoll_beginwrite("a.zbf", id(), &x), 0);
    for (const auto& each : entries) {
        // Each entry has the text of a patcher, whatever its type says, so what opens depends on
        // name, type and flags and not on the contents.
        const std::string text = patcher("");
        const sysmem_handle data = sysmem_newhandle(0);
        sysmem_ptrandhand(text.data(), data, text.size());
        xpcoll_addhandle(x, data, each.name, each.type, 0, 0, each.flags, 0);
        sysmem_freehandle(data);
    }
    ASSERT_EQ(xpcoll_endwrite(x), 0);
    object_free(x);
    x = xpcoll_open("a.zbf", id(), filetype("zb@c"), 0, 0, nullptr);
    ASSERT_TRUE(x);
    s_order.clear();
    const auto take = [](void*, xpcoll*, void* document) {
        s_order += document ? object_attr_getsym(document, "filename"_sym)->name : "(none)";
        s_order += ", ";
        if (document)
            object_free(document);
    };
    // The plus sign turns the lambda into a function pointer, which can then be cast to the type
    // that the call takes.
    xpcoll_setclientcallback(x, this, (method) + take);
    atom arguments[] = {long_atom(4), symbol_atom("five")};
    xpcoll_load(x, 2, arguments);
    EXPECT_EQ(describe(x->argc, x->argv), "l4 sfive");
    // There are four calls. main.zubpat comes second though it is first in the table, and three
    // calls come without a document, so the callback has to expect null.
    EXPECT_EQ(s_order, "(none), main.zubpat, (none), (none), ");
    EXPECT_FALSE(x->loading);
    // This callback frees the patchers without giving them the collective, so it still has to be
    // freed here.
    object_free(x);
    posted();
}

// A device that a newer program has made says so.
TEST_F(Building, AsksWhetherDevicesFit) {
    static std::string asked;
    static long refuses;
    // Static, so that the class is made once for the whole run. Its objects stand in for the
    // program and answer the question about versions.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("versionedzub", nullptr, nullptr, sizeof(::object), nullptr, 0);
        class_addmethod(
            made,
            (method) +
                [](void*, long major, long minor, long revision) {
                    asked += std::to_string(major) + "." + std::to_string(minor) + "." +
                             std::to_string(revision);
                    return refuses;
                },
            "checkpatcherversion", ATYPE_CANT, 0);
        return made;
    }();
    void* const application = object_alloc(c);
    // The symbol "zub" leads to the program's object, so the question reaches the one made here.
    // The old one is put back at the end.
    void* const before = std::exchange("zub"_sym->thing, application);
    // Parts of the version that a device leaves out are filled in one by one: with just a minor of
    // 7 the others become 5 and 8, and without any version the question is about 5.1.8.
    const std::pair<std::string, const char*> devices[] = {
        {R"({"patcher": {"appversion": {"major": 9, "minor": 2, "revision": 3}, "boxes": []}})",
         "9.2.3"},
        {R"({"patcher": {"appversion": {"minor": 7}, "boxes": []}})", "5.7.8"},
        {R"({"patcher": {"boxes": []}})", "5.1.8"},
    };
    for (const auto& [text, version] : devices)
        for (const long answer : {1, 0}) {
            refuses = answer;
            void* const made =
                lowload_jpatcher_fromkdev_data("a.kdev", text.data(), (long)text.size(), nullptr);
            // An answer other than 0 means refused, and then there must be no patcher. Either way
            // the question has come exactly once.
            EXPECT_EQ(made != nullptr, !answer) << text;
            EXPECT_EQ(std::exchange(asked, {}), version);
            if (made)
                object_free(made);
        }
    // Text of length 0 and no text at all are turned down before the program is asked.
    EXPECT_FALSE(lowload_jpatcher_fromkdev_data("a.kdev", "{}", 0, nullptr));
    EXPECT_FALSE(lowload_jpatcher_fromkdev_data("a.kdev", nullptr, 5, nullptr));
    EXPECT_EQ(asked, "");
    "zub"_sym->thing = before;
    object_free(application);
    posted();
}

// While its patchers load, their names mean its own files, but for spare ones.
TEST_F(Building, FindsFilesForWhatLoads) {
    fileformat_add(".txt"_sym, "TEXT"_sym, 0, ps_, "textfile"_sym);
    fileformat_add(".log"_sym, "TEXT"_sym, 0, ps_, "textfile"_sym);
    xpcoll* x = nullptr;
    ASSERT_EQ(xpcoll_beginwrite("a.zbf", id(), &x), 0);
    // The first element alone decides the type of the tuples, as the others are bare braces. Its
    // flag is therefore cast to long, like that of the others.
    for (const auto& [name, type, flags] :
         {std::tuple("main.zubpat", filetype("JSON"), (long)XPCENTRY_FLAG_LOAD),
          {"tone.txt", filetype("TEXT"), 0L},
          {"second.log", filetype("TEXT"), 0L},
          {"spare.txt", filetype("TEXT"), (long)XPCENTRY_FLAG_LOWPRIORITY},
          {"plain", filetype("WAVE"), 0L}}) {
        const std::string text = patcher("");
        const sysmem_handle data = sysmem_newhandle(0);
        sysmem_ptrandhand(text.data(), data, text.size());
        xpcoll_addhandle(x, data, name, type, 0, 0, flags, 0);
        sysmem_freehandle(data);
    }
    ASSERT_EQ(xpcoll_endwrite(x), 0);
    object_free(x);
    x = xpcoll_open("a.zbf", id(), filetype("zb@c"), 0, 0, nullptr);
    s_loaded.clear();
    xpcoll_setclientcallback(x, this, (method)take);
    xpcoll_load(x, 0, nullptr);
    ASSERT_EQ(s_loaded.size(), 1u);
    std::string result;
    const uint32_t text = filetype("TEXT"), sound = filetype("WAVE");
    const std::pair<const char*, const uint32_t*> kinds[] = {
        {"any", nullptr}, {"text", &text}, {"sound", &sound}};
    // Tries ten names with three wishes for a type each and notes those found, with the name as
    // the lookup leaves it, the type and whether the file lies in the collective. The name is
    // copied anew each time because the call may change it.
    const auto look = [&](const char* when) {
        result += std::string(when) + "\n";
        for (const char* const each : {"tone.txt", "TONE.TXT", "tone", "second", "spare.txt",
                                       "spare", "plain", "plain.txt", "lost.txt", ""})
            for (const auto& [kind, type] : kinds) {
                char name[PATH_NAME_SIZE];
                strcpy(name, each);
                t_pathid path = 0;
                uint32_t found = 0;
                if (!event_locatefile_collectiveload(name, &path, &found, type, type ? 1 : 0))
                    result += "  \"" + std::string(each) + "\" of " + kind + ": " + name + " " +
                              std::to_string(found) +
                              (path == xpcoll_getvol(x) ? " in there" : " elsewhere") + "\n";
            }
    };
    // The same names are tried three times: outside any load, while a patcher of the collective
    // loads, and while song loads, which has nothing to do with it. The stored text holds the
    // results for the three.
    look("nothing loads");
    eventcontext_begin(EVENTCONTEXT_PATCHER, EVENTVARIANT_NONE, nullptr, s_loaded[0]);
    look("it loads");
    eventcontext_end();
    eventcontext_begin(EVENTCONTEXT_PATCHER, EVENTVARIANT_NONE, nullptr, song);
    look("another one loads");
    eventcontext_end();
    object_free(s_loaded[0]);
    expect_stored("tests/packages/collectives/located.txt", result);
}

// In parts, as older collectives have them.
TEST_F(Building, ReadsPluginsInParts) {
    xpcoll* x = nullptr;
    ASSERT_EQ(xpcoll_beginwrite("a.zbf", id(), &x), 0);
    // The parts bear the name of the plugin without its ending, and each has its own entry name as
    // its text. The last one climbs out of the folder with its dots and must not turn up in the
    // listing below.
    for (const char* name : {"Old.zbo", "Old/executable", "Old/plist", "Old/resfile/a.txt",
                             "Old/resource", "Old/resfile/../../../b.txt"}) {
        const sysmem_handle data = sysmem_newhandle(0);
        sysmem_ptrandhand(name, data, strlen(name));
        // Just the plugin itself gets a type, its parts have 0.
        xpcoll_addhandle(x, data, name, strcmp(name, "Old.zbo") ? 0 : 0x694c6158, 0, 0, 0, 0);
        sysmem_freehandle(data);
    }
    ASSERT_EQ(xpcoll_endwrite(x), 0);
    object_free(x);
    x = xpcoll_open("a.zbf", id(), 0x7a624063, 0, 0, nullptr);
    ASSERT_TRUE(x);
    // Asks in small letters for an entry that was added as "Old.zbo".
    xpcentry* const entry = xpcoll_getnamedentry(x, "old.zbo"_sym);
    EXPECT_EQ(xpcoll_writemachoextern(x, entry, "Old.zbo", "Old.zbo", id("place"), 0), 0);
    // The parts move to where a bundle has them: the executable to MacOS/Old, the plist to
    // Info.plist, the resource to Old.rsrc and the files under resfile to Resources. PkgInfo comes
    // from none of the entries and is made while unpacking.
    EXPECT_EQ(listing("place"),
              "Old.zbo Old.zbo/Contents Old.zbo/Contents/Info.plist Old.zbo/Contents/MacOS "
              "Old.zbo/Contents/MacOS/Old Old.zbo/Contents/PkgInfo Old.zbo/Contents/Resources "
              "Old.zbo/Contents/Resources/Old.rsrc Old.zbo/Contents/Resources/a.txt");
    EXPECT_EQ(read("place/Old.zbo/Contents/PkgInfo"), "iLaX????");
    EXPECT_EQ(read("place/Old.zbo/Contents/Resources/Old.rsrc"), "Old/resource");
    // An entry has no permissions of its own here, so the right to execute must be set while
    // unpacking.
    EXPECT_EQ(fs::status(folder / "place/Old.zbo/Contents/MacOS/Old").permissions(),
              fs::perms(0755));
    object_free(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
