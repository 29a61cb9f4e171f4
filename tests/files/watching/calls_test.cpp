// Who hears of which change of a file or folder, as calls.txt tells.
#include "files/watching/awaitedfolders.h"
#include "files/watching/foldernotice.h"
#include "tests/files/support/calls.h"
#include "tests/support/stored.h"
#include "zub/class.h"
#include "zub/filewatcher.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

static std::atomic<int> s_refusal; // the error with which the system refuses to watch, or 0

// In place of the C library's.
extern "C" int inotify_add_watch(int file, const char* path, uint32_t mask) noexcept {
    // Failing with errno set and -1 returned is how the real function reports an error, so callers
    // take the same path as after a true refusal.
    if (s_refusal) {
        errno = s_refusal;
        return -1;
    }
    // Goes to the kernel by call number: calling inotify_add_watch by name here would only come
    // back to this function.
    return (int)syscall(SYS_inotify_add_watch, file, path, mask);
}

namespace {

// Gathers a line for each thing heard until story.told takes them all and leaves it empty.
std::string s_heard;

// Puts itself around three functions of the story: told adds what was heard, state adds which
// listeners were left and what the kernel watches, and begin lets go of all listeners and
// watchers. Each new function ends up calling the one it replaced.
class WatchingCalls : public CallStories {
protected:
    // The address of heard is handed to the notice, so a Listener must not move while its notice
    // runs; the nodes of a std::map stay where they are. The flag is atomic because the callback
    // may set it from another thread.
    struct Listener {
        foldernotice* notice = nullptr;
        std::atomic<bool> heard = false;
    };
    // The object comes first, so that a pointer to the owner is a pointer to its object too.
    struct owner {
        object ob;
        const char* name;
        // Points to the slot in watchers and not to the watcher itself, so that whoever frees it
        // can empty the slot as well.
        filewatcher** frees; // when it hears of a change
    };

    void SetUp() override {
        CallStories::SetUp();
        type = class_new("watchingowner", nullptr, nullptr, sizeof(owner), nullptr, 0);
        class_addmethod(
            type,
            (method) +
                [](owner* x, const char* name, long path) {
                    s_heard += std::string(x->name) + " hears of \"" + name + "\" in " +
                               present->named((t_pathid)path) + "\n";
                    // The watcher is freed from within its own call. Emptying the slot first keeps
                    // begin from freeing it again.
                    if (x->frees)
                        object_free(std::exchange(*x->frees, nullptr));
                },
            "filechanged", ATYPE_CANT, 0);
        class_register(gensym("nobox"), type);
        present = this;
        // Copied before story.told is assigned; otherwise the new function would call itself.
        const auto told = story.told;
        story.told = [this, told] {
            // Must come before the flags are read, or a late notice would be counted to the next
            // step.
            wait_for_notices();
            for (auto& [name, each] : listeners)
                if (each.heard.exchange(false))
                    s_heard += name + " hears\n";
            std::vector<std::string> lines = lines_of(std::exchange(s_heard, {}));
            // The order in which several listeners and owners hear isn't fixed; sorted lines can
            // be compared.
            std::sort(lines.begin(), lines.end());
            std::string all;
            for (const std::string& each : lines)
                all += each + "\n";
            return all + told();
        };
        const auto state = story.state;
        story.state = [this, state] {
            ToldStory::State all = state();
            for (const auto& [name, each] : listeners)
                if (foldernotice_left(each.notice))
                    all[name] = "left";
            all.merge(watches());
            return all;
        };
        const auto begin = story.begin;
        story.begin = [this, begin] {
            // Every notice is stopped before the map is cleared, because a running one could still
            // write to a heard flag in it.
            for (auto& [name, each] : listeners)
                foldernotice_stop(std::exchange(each.notice, nullptr));
            listeners.clear();
            for (auto& [name, each] : watchers)
                object_free(each);
            watchers.clear();
            begin();
            // Counts from the start again, so that a story writes the same texts whatever ran
            // before it.
            date = 0;
        };
    }
    // What the system tells us of, and which events (as in sys/inotify.h).
    ToldStory::State watches() const {
        // The kernel lists its watches by inode number and not by path, so the names are looked up
        // here by inode.
        std::map<unsigned long, std::string> names;
        const auto add = [&](const std::filesystem::path& place, const std::string& name) {
            struct stat status;
            // With lstat a link counts as itself and not as its target. What can't be examined
            // gets no name.
            if (!lstat(place.c_str(), &status))
                names[status.st_ino] = name;
        };
        add(folder, "~");
        for (const auto& each : std::filesystem::recursive_directory_iterator(folder))
            add(each.path(), each.path().lexically_relative(folder));
        ToldStory::State all;
        for (const auto& each : std::filesystem::directory_iterator("/proc/self/fdinfo"))
            for (const std::string& line : lines_of(read_file(each.path()))) {
                unsigned long watch, inode, device, mask;
                // The numbers are hexadecimal. Lines about other kinds of descriptor don't give
                // all four and are passed over.
                if (sscanf(line.c_str(), "inotify wd:%lx ino:%lx sdev:%lx mask:%lx", &watch, &inode,
                           &device, &mask) != 4)
                    continue;
                const auto name = names.find(inode);
                char events[20];
                // Only the event bits are kept, without flags: a watch for IN_CREATE (0x100) and
                // IN_MODIFY (0x2) gives "102 ".
                snprintf(events, sizeof events, "%lx ", mask & IN_ALL_EVENTS);
                // Appends, so two watches of one folder show as two masks in a row.
                all["watched " + (name == names.end() ? "elsewhere" : name->second)] += events;
            }
        return all;
    }

    // Dates are whole seconds: each change has another one.
    void change(const std::string& name) {
        // The first change is dated 999 seconds ago, the second 998, and so on: each is later than
        // the last and still in the past while date stays below 1000.
        write(name, "text " + std::to_string(++date));
        std::filesystem::last_write_time(folder / name,
                                         std::filesystem::file_time_type::clock::now() -
                                             std::chrono::seconds(1000 - date));
    }

    static void come(const std::string& path) { s_heard += present->masked(path) + " has come\n"; }

    // Lets functions without captures, such as come and the filechanged method, reach the running
    // test.
    static inline WatchingCalls* present;
    zubclass* type = nullptr;
    std::map<std::string, Listener> listeners;
    std::map<std::string, filewatcher*> watchers;
    long date = 0;
};

} // namespace

TEST_F(WatchingCalls, AreAsStored) {
    auto& verbs = story.verbs;
    verbs["listen"] = [this](const ToldStory::Words& w) { // NAME FOLDER FILE
        int code = 0;
        Listener& each = listeners[w[0]];
        // The old notice of this name goes first, since the new one will set the same flag.
        foldernotice_stop(std::exchange(each.notice, nullptr));
        each.notice = foldernotice_start(
            folder / w[1], w[2], [](void* heard) { *(std::atomic<bool>*)heard = true; },
            &each.heard, &code);
        if (!each.notice)
            story.say("error " + std::to_string(code));
    };
    verbs["stop"] = [this](const ToldStory::Words& w) {
        foldernotice_stop(std::exchange(listeners[w[0]].notice, nullptr));
    };
    verbs["watch"] = [this](const ToldStory::Words& w) { // NAME FOLDER FILE [once]
        auto* const x = (owner*)object_alloc(type);
        const auto [place, fresh] = watchers.try_emplace(w[0]);
        // The name of a symbol outlasts the words of this line, which w only lends.
        x->name = gensym(w[0].c_str())->name;
        x->frees = w[3] == "once" ? &place->second : nullptr;
        place->second =
            filewatcher_new(x, folder_of(w[1]), w[2] == "null" ? nullptr : w[2].c_str());
        story.say("answers " + std::to_string(filewatcher_start(place->second)));
    };
    verbs["start"] = [this](const ToldStory::Words& w) {
        story.say("answers " + std::to_string(filewatcher_start(watchers[w[0]])));
    };
    verbs["end"] = [this](const ToldStory::Words& w) {
        object_method(watchers[w[0]], gensym("stop"));
    };
    verbs["threads"] = [this](const ToldStory::Words&) {
        for (const auto& each : std::filesystem::directory_iterator("/proc/self/task"))
            if (const std::string name = read_file(each.path() / "comm");
                name != read_file("/proc/self/comm"))
                story.say(name.substr(0, name.size() - 1));
    };
    verbs["refused"] = [this](const ToldStory::Words& w) { // ERROR and a line
        // Takes effect for one verb only: "refused 28 start x" runs "start x" while each new watch
        // fails with error 28, then lets watches through again.
        s_refusal = std::stoi(w[0]);
        story.verbs[w[1]]({w.begin() + 2, w.end()});
        s_refusal = 0;
    };
    verbs["free"] = [this](const ToldStory::Words& w) {
        object_free(std::exchange(watchers[w[0]], nullptr));
    };
    verbs["await"] = [this](const ToldStory::Words& w) { await_folder(folder / w[0], come); };
    verbs["change"] = [this](const ToldStory::Words& w) { change(w[0]); };
    tell("tests/files/watching/calls.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
