/*
 * Tries filewatcher on real folders: an owner object appends each filechanged message to s_heard,
 * and the tests change files and compare the whole string. Notices arrive when the system sends
 * them and the owner is called some time later, so the tests go round settle until the expected
 * text is there. Each test gets an owner first, which empties s_heard, then starts a watcher,
 * makes its changes, and frees the watcher before the owner. Some tests also look at the kernel's
 * list of watches, at the watcher's attributes, or at foldernotice directly.
 */
#include "files/watching/foldernotice.h"
#include "tests/files/support/search.h"
#include "tests/support/atoms.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/filewatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/symbol.h"

#include <atomic>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <mutex>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <thread>

namespace fs = std::filesystem;

namespace {

// Each call adds its name in brackets, so calls can be counted even when the name is empty: two of
// them give "[][]".
std::string s_heard;

void* owner() {
    // The class is made and registered at the first call only; later calls just make another
    // object of it.
    static zubclass* const type = [] {
        zubclass* c = class_new("watcherowner", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addmethod(
            c,
            (method) + [](void*, const char* name, long) -> void* {
                s_heard += std::string("[") + name + "]";
                return nullptr;
            },
            "filechanged", ATYPE_CANT, 0);
        class_register(gensym("nobox"), c);
        return c;
    }();
    s_heard.clear();
    return object_alloc(type);
}

class FileWatcher : public SearchTest {
protected:
    // File dates are whole seconds: sets one that differs from all before.
    void change(const std::string& name, int number) {
        write(name, std::to_string(number));
        // A higher number gives an older date: 1 is two hours ago, 8 is nine. So the watcher has
        // to notice a date that differs, not just a later one.
        fs::last_write_time(folder / name,
                            fs::file_time_type::clock::now() - std::chrono::hours(number + 1));
    }
    // Notices come when the system gets to them, and each one starts the second anew.
    void expect_heard(const std::string& all) {
        // Waits up to 500 times 10 milliseconds and stops as soon as the text fits.
        for (int i = 0; i < 500 && s_heard != all; ++i) {
            settle();
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        // Once more after the text fits, so that a call too many has a chance to show.
        settle();
        EXPECT_EQ(s_heard, all);
    }
};

} // namespace

// The system tells which events wake us: of folders, not that something in them is written.
TEST_F(FileWatcher, SleepsWhileOthersWriteBesideItsFile) {
    change("a/x.txt", 1);
    void* x = owner();
    filewatcher* w = filewatcher_new(x, id("a"), "x.txt");
    ASSERT_EQ(filewatcher_start(w), 0);
    struct stat parent {};
    // The inode number is how the watch of this folder is found among all those in fdinfo.
    ASSERT_EQ(stat((folder / "a").c_str(), &parent), 0);
    int folders = 0;
    for (const auto& each : fs::directory_iterator("/proc/self/fdinfo")) {
        std::ifstream info(each.path());
        for (std::string line; std::getline(info, line);) {
            unsigned long watch, inode, device, mask;
            if (sscanf(line.c_str(), "inotify wd:%lx ino:%lx sdev:%lx mask:%lx", &watch, &inode,
                       &device, &mask) != 4 ||
                inode != parent.st_ino)
                continue;
            ++folders;
            // With this bit the kernel would wake us at every write to any file in the folder.
            EXPECT_FALSE(mask & IN_MODIFY);
        }
    }
    // Also makes sure that the loop found the watch at all; without one, the check of the mask
    // would never have run.
    EXPECT_EQ(folders, 1);
    // As the file isn't closed, the watcher must hear of the writing itself and can't wait for the
    // closing.
    std::ofstream open(folder / "a/x.txt"); // stays open
    open << "1" << std::flush;
    expect_heard("[x.txt]");
    object_free(w);
    object_free(x);
}

TEST_F(FileWatcher, TellsOfSeveralChangesOnce) {
    write("a/x.txt", "0");
    void* x = owner();
    filewatcher* w = filewatcher_new(x, id("a"), "x.txt");
    ASSERT_EQ(filewatcher_start(w), 0);
    // Each notice puts the call off again, and less than a second passes between them. So nothing
    // is due after the third, and a single call then stands for all three.
    for (int i = 1; i <= 3; ++i) {
        change("a/x.txt", i);
        wait_for_notice();
        pass_time(200);
    }
    sched_dequeue();
    EXPECT_EQ(s_heard, "");
    expect_heard("[x.txt]");

    // An editor that saves a new file over the old one.
    change("a/new", 5);
    // The name now belongs to another inode, so a watcher that held on to the old file would miss
    // this and all that follows.
    fs::rename(folder / "a/new", folder / "a/x.txt");
    // s_heard isn't emptied between the steps, so each expected text is the last one with one more
    // call.
    expect_heard("[x.txt][x.txt]");

    // That the file goes is a change, and that it comes back is another.
    fs::remove(folder / "a/x.txt");
    expect_heard("[x.txt][x.txt][x.txt]");
    change("a/x.txt", 6);
    expect_heard("[x.txt][x.txt][x.txt][x.txt]");

    change("a/x.txt", 7);
    wait_for_notice();
    // The notice has come but the owner hasn't been called yet. Stopping must drop that call, so
    // the count stays at four.
    filewatcher_stop(w);
    settle();
    EXPECT_EQ(s_heard, "[x.txt][x.txt][x.txt][x.txt]");
    object_free(w);
    object_free(x);

    // An owner without a filechanged method: the message fails with a posted error.
    void* const deaf = new_receiver();
    w = filewatcher_new(deaf, id("a"), "x.txt");
    filewatcher_start(w);
    change("a/x.txt", 8);
    wait_for_notice();
    settle();
    EXPECT_NE(posted().find("doesn't understand \"filechanged\""), std::string::npos);
    object_free(w);
    object_free(deaf);
}

TEST_F(FileWatcher, TellsOfEveryChangeInAFolder) {
    write("a/sub/x.txt", "");
    void* x = owner();
    filewatcher* w = filewatcher_new(x, id("a"), "sub");
    ASSERT_EQ(filewatcher_start(w), 0);
    // Starting again answers 0 as well and must not lead to a second call, as the single "[]"
    // below shows.
    ASSERT_EQ(filewatcher_start(w), 0);
    fs::remove(folder / "a/sub/x.txt");
    expect_heard("[]");
    object_free(w);
    object_free(x);
}

TEST_F(FileWatcher, HearsOfAFolderThatTakesTheOldOnesPlace) {
    // A removed folder is gone, while a moved one lives on elsewhere with the same inode; in both
    // cases the watcher must turn to the new folder of that name.
    for (const bool moved : {false, true}) {
        write("a/sub/x.txt", "");
        void* x = owner();
        filewatcher* w = filewatcher_new(x, id("a"), "sub");
        ASSERT_EQ(filewatcher_start(w), 0);
        if (moved)
            fs::rename(folder / "a/sub", folder / "away");
        else
            fs::remove_all(folder / "a/sub");
        // More notices than there were changes of the old folder.
        for (int i = 0; i < 1000 && s_heard.size() < 40; ++i) {
            write("a/sub/" + std::to_string(i), "");
            settle();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        EXPECT_GE(s_heard.size(), 40u) << moved;
        object_free(w);
        object_free(x);
    }
}

TEST_F(FileWatcher, RefusesWhatIsNotThere) {
    void* x = owner();
    for (const auto& [path, name] :
         {std::pair<t_pathid, const char*>{12, "x"}, {id(), "missing"}}) {
        filewatcher* w = filewatcher_new(x, path, name);
        // The refusal is the -1 from the start; the watcher itself was made and has to be freed
        // like any other.
        EXPECT_EQ(filewatcher_start(w), -1) << name;
        object_free(w);
    }
    object_free(x);
}

TEST_F(FileWatcher, TellsWhatItWatches) {
    write("a/x.txt", "");
    write("a/sub/y.txt", "");
    void* const x = owner();
    // A file is looked for in the folder that holds it, a named folder is watched itself, and
    // without a name it is the given folder. Only a file has a date.
    const struct {
        const char* name;
        std::string watched; // the folder in which it looks
        bool dated;
    } cases[] = {{"x.txt", "a", true}, {"sub", "a/sub", false}, {nullptr, "a", false}};
    for (const auto& c : cases) {
        filewatcher* const w = filewatcher_new(x, id("a"), c.name);
        const auto state = [&] {
            return std::to_string(object_attr_getlong(w, gensym("started"))) +
                   (object_attr_getlong(w, gensym("moddate")) ? " dated" : "");
        };
        EXPECT_EQ(state(), "0");
        EXPECT_EQ(filewatcher_start_result(w), 0);
        EXPECT_EQ(state(), c.dated ? "1 dated" : "1");
        EXPECT_EQ(describe(w, "path"), describe({long_atom(id(c.watched))}));
        EXPECT_FALSE(object_attr_usercanset(w, gensym("started")));
        EXPECT_TRUE(object_attr_usercanset(w, gensym("moddate")));
        filewatcher_stop(w);
        // Stopping keeps the date of the file.
        EXPECT_EQ(state(), c.dated ? "0 dated" : "0");
        object_free(w);
    }
    object_free(x);
}

// The system keeps so many events and no more: then any folder may have changed.
TEST_F(FileWatcher, SuspectsEveryFolderAfterLostEvents) {
    long most = 0;
    std::ifstream("/proc/sys/fs/inotify/max_queued_events") >> most;
    ASSERT_GT(most, 0);
    write("a/0", "");
    id("b");
    std::mutex busy;
    std::atomic<bool> suspected = false;
    int code = 0;
    // Its callback waits for the mutex that the test holds, which keeps the events from being read
    // while the kernel's queue fills up.
    foldernotice* const loud = foldernotice_start(
        folder / "a", "", [](void* lock) { std::lock_guard wait(*(std::mutex*)lock); }, &busy,
        &code);
    foldernotice* const quiet = foldernotice_start(
        folder / "b", "", [](void* flag) { *(std::atomic<bool>*)flag = true; }, &suspected, &code);
    busy.lock();
    // One file is renamed again and again. With a limit of 16384 that is 9192 renames and 18384
    // events, well over what the queue holds.
    for (long i = 0; i < most / 2 + 1000; ++i) // two events each
        fs::rename(folder / "a" / std::to_string(i), folder / "a" / std::to_string(i + 1));
    // Nothing happened in b, so only the lost events can set this flag later.
    EXPECT_FALSE(suspected);
    busy.unlock();
    for (int i = 0; i < 3000 && !suspected; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(suspected);
    // Both end before busy and suspected go out of scope, as the callbacks use them.
    foldernotice_stop(loud);
    foldernotice_stop(quiet);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
