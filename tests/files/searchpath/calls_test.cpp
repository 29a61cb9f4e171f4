// What the functions of the search path answer and change, as calls.txt tells.
#include "files/loading/startupfiles.h"
#include "files/searchpath/pathcache.h"
#include "files/searchpath/pathslots.h"
#include "files/searchpath/searchpath.h"
#include "files/searchpath/singlefiles.h"
#include "kernel/upcalls.h"
#include "platform/bundle.h"
#include "tests/files/support/calls.h"
#include "tests/support/atoms.h"
#include "tests/support/texts.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/textpreferences.h"

#include <algorithm>
#include <fcntl.h>
#include <fstream>
#include <sys/file.h>
#include <unistd.h>

namespace {

// Lets text files drive the search path. SetUp() puts logging functions in place of the upcalls
// and extends how a story begins and how its state is described; tell_searching() then adds the
// verbs that the text may use and plays the file. What the code under test asks of the layers
// above thus shows in the log, and what it changes shows in the state.
class SearchCalls : public CallStories {
protected:
    void SetUp() override {
        CallStories::SetUp();
        settings = {"zubsearchpaths.txt", "singlefiles.json"};
        // The upcalls are plain function pointers, so their lambdas can't capture the fixture.
        // ask() reaches it through this pointer, which has to be set before an upcall comes with a
        // folder.
        present = this;
        g_upcalls.zubdb_addfolder = [](short id) { return ask("lists ", id); };
        g_upcalls.zubdb_removefolder = [](short id) { return ask("lists no more ", id); };
        g_upcalls.zubdb_enablenotifications = [](long on) {
            ask("notifications " + std::to_string(on), 0);
        };
        g_upcalls.packages_path_build = [] { ask("adds packages ", 0); };
        g_upcalls.filepreferences_update = [] { ask("shows slots ", 0); };
        zubclass* const c =
            class_new("searchcallszub", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addmethod(c, (method)zub_setsearchpath, "setsearchpath", ATYPE_GIMME, 0);
        class_addmethod(c, (method)zub_setsearchpath_nonrecursive, "setsearchpath_nonrecursive",
                        ATYPE_GIMME, 0);
        // Whoever looks up the receiver behind the symbol zub finds this object, and with it the
        // two methods added above.
        gensym("zub")->thing = object_alloc(c);
        // The former begin is copied, not referred to: the new function calls it long after
        // SetUp() has returned. The same goes for state below.
        const auto begin = story.begin;
        story.begin = [begin] {
            // Goes from the highest slot down and reads the size once. Going up against a size
            // that shrinks while slots are emptied could end the loop too early.
            for (long i = path_getprefsize(1); i > 0; --i)
                path_setprefstring(1, i, "<none>", 0, "<none>", 0);
            begin();
        };
        const auto state = story.state;
        // Adds to the inherited state what belongs to the search path: the slots from 1 on, the
        // indexed files, the lists for help and resources, and the two folders of the program.
        story.state = [this, state] {
            ToldStory::State all = state();
            for (long i = 1; i <= path_getprefsize(1); ++i)
                all["slot " + std::to_string(i)] = masked(pathslot_getpath(nullptr, i)->name) +
                                                   " \"" + pathslot_getname(nullptr, i)->name +
                                                   "\" " +
                                                   std::to_string(pathslot_getflags(nullptr, i));
            // The cache hands its files to a function with a bare pointer for the caller's data,
            // so the vector travels as void* and is cast back here. It has to be the very type of
            // names below.
            const auto add = [](void* names, const char* name, t_pathid id) {
                ((std::vector<std::pair<std::string, t_pathid>>*)names)->emplace_back(name, id);
            };
            std::vector<std::pair<std::string, t_pathid>> names;
            pathcache_eachfile(path_getcache(), add, &names);
            // Sorted by name and then by id, so that the text doesn't depend on the order in which
            // the cache hands out its files.
            std::sort(names.begin(), names.end());
            for (const auto& [name, id] : names)
                all["indexed"] += named(id) + "/" + name + " ";
            // An entry that was added with its subfolders is followed by "/..", another one by a
            // space alone.
            for (const pathlink* each = s_pathlist_help; each; each = each->next)
                all["help"] += named(each->id) + (each->subfolders ? "/.. " : " ");
            for (const pathlink* each = s_pathlist_support; each; each = each->next)
                all["resources"] += named(each->id) + (each->subfolders ? "/.. " : " ");
            all["application"] = named(path_getapppath());
            all["support"] = named(path_getsupportpath());
            return all;
        };
    }

    void tell_searching(const std::string& file);

private:
    // An id of 0 means that the question has no folder, and nothing is added to the text then. The
    // answer is 0 in each case.
    static long ask(const std::string& what, t_pathid id) { // of the layers above
        log(what + (id ? present->named(id) : ""));
        return 0;
    }

    static inline SearchCalls* present;
};

} // namespace

// The verbs keep a pointer to this fixture, and they all have to be in the story before tell()
// plays the file at the end.
void SearchCalls::tell_searching(const std::string& file) {
// #function makes the verb's text from the function's own name, so a line of the story calls a
// function by the name it has in the code. Renaming a function therefore means changing the
// stories, too.
#define ADD(function) add(#function, function)
    ADD(path_folder_filtered_by_name);
    ADD(path_folder_filtered);
    ADD(path_addtoskiplist);
    ADD(path_checkskiplist);
    ADD(path_setskipping);
    ADD(path_build);
    ADD(path_removefromlist);
    ADD(path_remove);
    ADD(path_addsearchpath);
    ADD(path_addnamed);
    ADD(path_removenamed);
    ADD(path_removepath);
    ADD(path_addpath);
    ADD(path_listcount);
    ADD(path_printlist);
    ADD(path_maysearchbelow);
    ADD(path_pathcache_notifyfolderchanged);
    ADD(path_setdefault);
    ADD(path_restoredefault);
    ADD(path_setprefstring);
    ADD(path_getprefstring);
    ADD(path_getpreflabel);
    ADD(path_getprefflags);
    ADD(path_getprefsize);
    ADD(path_saveprefpaths);
    ADD(path_initprefs);
    ADD(zub_sethelppath);
    ADD(zub_pathtest);
    ADD(path_printnamed);
    ADD(pathslot_setname);
    ADD(pathslot_setpath);
    ADD(pathslot_setflags);
    ADD(pathslot_isreadonly);
    ADD(pathslot_getprefsize);
    ADD(pathslot_addslot);
    ADD(path_extendedfileinfo);
    ADD(path_getzubfiletype);
    ADD(getfiletype);
    ADD(locateanyfile);
    ADD(nameinpath);
    ADD(path_nameinpath);
    ADD(path_sysnameinpath);
    ADD(path_absolutepath);
    ADD(path_insearchpath);
    ADD(path_addfile);
    ADD(path_doaddfile);
    ADD(path_removefile);
    ADD(path_doremovefile);
    ADD(path_addfiles);
    ADD(path_removefiles);
    ADD(path_addfolders);
    ADD(pathcache_rereadfolder);
    ADD(pathcache_movelast);
    ADD(pathcache_fast_addfolder);
    ADD(pathcache_fast_addfile);
    ADD(pathcache_fast_removefolder);
    ADD(pathcache_fast_removefileinfolder);
    ADD(pathcache_fast_removefile);
    ADD(pathcache_fast_containsfolder);
    ADD(singlefiles_add);
    ADD(singlefiles_remove);
    ADD(singlefiles_exists);
    ADD(singlefiles_read);
    ADD(path_defaultisfixed);
    ADD(single_check);
    ADD(single_filename);
#undef ADD
    add("path_locatefile_defaultsearchpath", path_locatefile_defaultsearchpath, true);
    // Answers with the id of a folder, or 0, and not with an error code as its neighbours do.
    add_folder("updatepath_pathhaschanged", updatepath_pathhaschanged);
    add("path_resolvefile", path_resolvefile, true);
    add("path_resolvefile_pack", path_resolvefile_pack, true);
    add("path_findfile", path_findfile, true);
    add("path_searchfilelist", path_searchfilelist, true);
    add("path_searchpathname", path_searchpathname, true);
    add("locatefile_extended", locatefile_extended, true);
    add("locatefile_extended_flags", locatefile_extended_flags, true);
    add("locatefile_conformname", locatefile_conformname, true);
    add("locatefile", locatefile, true);
    add("locatefiletype", locatefiletype, true);
    add("locatefile_pathlist", locatefile_pathlist, true);
    add("locatefilelist", locatefilelist, true);
    add("pathcache_fast_locatefile", pathcache_fast_locatefile, true);
    // Makes both verbs from one body; below is captured by value, since it differs for each. Empty
    // words are dropped, a word that begins with a digit becomes a number, and ~ stands for the
    // test's folder: "20 ~/a label" gives the number 20, the full path of a, and the symbol label.
    // A word like 2nd would become the number 2.
    for (const bool below : {false, true})
        story.verbs[below ? "setsearchpath" : "setsearchpath_nonrecursive"] =
            [this, below](const ToldStory::Words& w) {
                std::vector<atom> atoms;
                for (const std::string& each : w)
                    if (!each.empty())
                        atoms.push_back(
                            isdigit(each[0])
                                ? long_atom(std::stol(each))
                                : symbol_atom(each[0] == '~'
                                                  ? (folder.string() + each.substr(1)).c_str()
                                                  : each.c_str()));
                (below ? zub_setsearchpath : zub_setsearchpath_nonrecursive)(
                    nullptr, nullptr, (long)atoms.size(), atoms.data());
            };
    // Writes the settings file behind the program's back, without any of its functions for saving.
    // The stream replaces the old content and is closed at the end of the statement, so the next
    // line of the story meets the whole text.
    story.verbs["another_program_writes"] = [this](const ToldStory::Words& w) { // FILE TEXT
        t_pathid place = 0;
        char path[PATH_NAME_SIZE];
        std::string text = replaced(w[1], "~", folder);
        ASSERT_EQ(preferences_path(nullptr, 1, &place), 0);
        ASSERT_EQ(path_toabsolutesystempath(place, w[0].c_str(), path), 0);
        std::ofstream(path) << text;
    };
    // "~/a 3" puts the folder a into the slots 3, 2 and 1, in this order, each labelled with its
    // own number. substr(1) cuts off the ~, so the place has to begin with one.
    story.verbs["fill_slots"] = [this](const ToldStory::Words& w) { // FOLDER COUNT
        for (long i = std::stol(w[1]); i > 0; --i)
            path_setprefstring(1, i, (folder.string() + w[0].substr(1)).c_str(), 0,
                               std::to_string(i).c_str(), 0);
    };
    // Any word but 1 switches this off. The value is global and holds for the lines that follow,
    // until one of them sets it again.
    story.verbs["alone"] = [](const ToldStory::Words& w) { g_collective_exclusive = w[0] == "1"; };
    story.verbs["slowly"] = [](const ToldStory::Words& w) {
        g_zub_use_slow_but_complete_searching = w[0] == "1";
    };
    story.verbs["path_tobuffer"] = [this](const ToldStory::Words&) {
        const sysmem_handle text = path_tobuffer(s_pathlist_search);
        // The number is what the handle holds beyond the text: 1 means just the closing null byte.
        // The handle belongs to the caller, who frees it below.
        story.say(in_line(*text) + " " + std::to_string(sysmem_handlesize(text) - strlen(*text)));
        sysmem_freehandle(text);
    };
    story.verbs["path_getnext"] = [this](const ToldStory::Words&) {
        std::string all;
        // The walk begins with 0, and each call replaces the id with the one that follows. Any
        // answer but 0 ends it.
        for (t_pathid id = 0; !path_getnext(s_pathlist_search, &id);)
            all += named(id) + " ";
        t_pathid other = folder_of(".");
        story.say(all + std::to_string(path_getnext(s_pathlist_search, &other)));
    };
    story.verbs["path_settemp"] = [this](const ToldStory::Words& w) {
        path_settemp(&s_pathlist_search, folder_of(w[0]), std::stoi(w[1]), 5);
        std::string all;
        // Each mark is read and set back to 0 in one step, so that nothing of it is left for the
        // lines that follow. The marks come out in the order of the list.
        for (pathlink* each = s_pathlist_search; each; each = each->next)
            all += std::to_string(std::exchange(each->temp, 0));
        story.say(all);
    };
    // The index is switched on again whatever the word was, so "rebuild 0" drops it for this one
    // build without keeping later builds from making one.
    story.verbs["rebuild"] = [](const ToldStory::Words& w) { // 0: there is to be no index
        g_zub_enablepathcache = w[0] == "1";
        path_buildcache();
        g_zub_enablepathcache = 1;
    };
    // The first word names another verb, and the rest are its words. It runs as if a patcher were
    // opened during start-up, inside two contexts, both of which have to be ended again.
    story.verbs["at_start"] = [this](const ToldStory::Words& w) { // a line
        eventcontext_begin(EVENTCONTEXT_STARTUP, EVENTVARIANT_NONE, nullptr, nullptr);
        eventcontext_begin(EVENTCONTEXT_PATCHER, EVENTVARIANT_NONE, nullptr, nullptr);
        story.verbs[w[0]]({w.begin() + 1, w.end()});
        eventcontext_end();
        eventcontext_end();
    };
    // The edition and the bundle have to be in place before path_init(), which is to start with
    // them.
    story.verbs["begin_program"] = [this](const ToldStory::Words& w) { // EDITION PLACE
        g_zub_target_flags = (uint32_t)std::stoi(w[0]);
        g_mainbundle = bundle_get(folder / w[1]);
        path_init();
    };
    story.verbs["edition"] = [](const ToldStory::Words& w) {
        g_zub_target_flags = (uint32_t)std::stoi(w[0]);
    };
    story.verbs["home"] = [this](const ToldStory::Words& w) { // a file in there
        // write() takes places relative to the test's folder, so the one in the home folder is
        // expressed that way, by its text alone and without a look at the disk.
        write((std::filesystem::path(getenv("HOME")) / w[0]).lexically_relative(folder), w[1]);
    };
    story.verbs["links"] = [this](const ToldStory::Words&) { // and what each came with
        for (const pathlink* each = s_pathlist_search; each; each = each->next)
            story.say(named(each->id) + " of " + named(each->root) + " in " + named(each->parent));
    };
    tell(file);
}

TEST_F(SearchCalls, AreAsStored) {
    tell_searching("tests/files/searchpath/calls.txt");
}

TEST_F(SearchCalls, OfAStandalone) {
    tell_searching("tests/files/searchpath/standalone.txt");
}

// Start-up makes a folder for all users of the machine.
TEST_F(SearchCalls, OfAProgramWithLibraries) {
    if (geteuid())
        GTEST_SKIP() << "only root may make it";
    // The folder is opened just to have something to lock: test processes that run at once would
    // otherwise make and remove the same folders under each other.
    const int turn = open("/usr/local/share", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    // The variable is handed down to child processes. A child that opened the folder anew and
    // asked for the lock would wait for its parent, which in turn waits for the child.
    if (!getenv("ZUB_TEST_TURN")) { // the story's process comes along here, too
        ASSERT_EQ(flock(turn, LOCK_EX), 0);
        setenv("ZUB_TEST_TURN", "1", 1);
    }
    const std::filesystem::path common = "/usr/local/share/Zub 8";
    // Remembers what was there before the story, so that at the end no folder goes that the
    // machine had already. Library has to go first, since remove() takes a folder only when it is
    // empty.
    const bool before = exists(common), library = exists(common / "Library");
    tell_searching("tests/files/searchpath/libraries.txt");
    if (!library)
        remove(common / "Library");
    if (!before)
        remove(common);
    unsetenv("ZUB_TEST_TURN");
    // Closing gives up the lock. It comes after the folders are gone, so the next process doesn't
    // meet them half removed.
    close(turn);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
