/*
 * Starts, finds, watches and ends other processes, mostly through /proc and signals. Launching
 * resolves a path or bundle to its executable, splits the argument text into words and spawns the
 * program without waiting. Children must be collected by someone:
 * sysprocess_isrunning_with_returnvalue and sysprocess_kill both do so. A watcher polls the first
 * of these on a thread of its own and calls back once the process has ended. The watcher and its
 * thread share a reference-counted state, so either may go first.
 */
#include "zub/sysprocess.h"

#include "kernel/object/symbol_literal.h"
#include "platform/bundle.h"
#include "platform/desktop.h"
#include "platform/launch.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"

#include <cerrno>
#include <condition_variable>
#include <csignal>
#include <cstring>
#include <elf.h>
#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

// Starting.

long sysprocess_execpath(const char* path, char* program) {
    *program = 0;
    // The result stays empty, which makes the access check of a launch fail.
    if (!path || !*path)
        return 0;
    char native[PATH_NAME_SIZE];
    // If the conversion fails, the path is used as it was given.
    if (*path != '/' && !path_nameconform(path, native, PATH_STYLE_SLASH, PATH_TYPE_BOOT))
        path = native;
    std::error_code ignored;
    std::string found = path;
    const bool isbundle = std::filesystem::is_directory(path, ignored);
    if (isbundle) {
        bundle* const b = bundle_get(path);
        found = b ? bundle_executable(b) : "";
    }
    // A path that doesn't fit leaves the result empty instead of cutting it to the name of some
    // other file.
    if (found.size() < PATH_NAME_SIZE)
        strcpy(program, found.c_str());
    return isbundle;
}

constexpr size_t most_arguments = 14;

static std::vector<std::string> split_arguments(const std::string& text) {
    std::vector<std::string> arguments;
    std::string word;
    bool quoted = false;
    const auto finish = [&] {
        // Empty words are no arguments, so several spaces in a row add nothing.
        if (!word.empty())
            arguments.push_back(std::exchange(word, ""));
    };
    for (size_t i = 0; i < text.size() && arguments.size() <= most_arguments; ++i) {
        const bool escaped = i > 0 && text[i - 1] == '\\';
        if (text[i] == '"' && !escaped) {
            if (quoted)
                finish();
            word.clear();
            quoted = !quoted;
        } else if (text[i] == ' ' && !quoted) {
            if (escaped)
                word.back() = ' '; // in place of the backslash
            else
                finish();
        } else {
            word += text[i];
        }
    }
    finish();
    return arguments;
}

// Returns the child's process number, 0 when there is no executable program, or -1 when starting
// it failed. The flags have no effect.
long sysprocess_launch_withflags(const char* path, const char* arguments, long) {
    char program[PATH_NAME_SIZE];
    sysprocess_execpath(path, program);
    if (access(program, X_OK))
        return 0;
    std::vector<std::string> words = split_arguments(arguments ? arguments : "");
    if (words.size() > most_arguments) {
        error("sysprocess_launch: too many arguments, skipping %s\n", arguments);
        words.resize(most_arguments);
    }
    // By convention the first argument is the program itself; it doesn't count towards the limit.
    words.insert(words.begin(), program);
    pid_t child;
    return spawn_program(words, &child) ? -1 : child;
}

long sysprocess_launch(const char* path, const char* arguments) {
    return sysprocess_launch_withflags(path, arguments, 0);
}

// Asking.

static std::string proc_file(long pid, const char* name) {
    return "/proc/" + std::to_string(pid) + "/" + name;
}

// Empty when the process is gone or the system doesn't let this user read the link.
static std::string program_of(long pid) {
    std::error_code failed;
    const auto target = std::filesystem::read_symlink(proc_file(pid, "exe"), failed);
    return failed ? "" : target.string();
}

long sysprocess_isrunning_with_returnvalue(long pid, int* status) {
    // Signal 0 only tests whether the process exists; one that belongs to another user fails with
    // EPERM and still counts. Numbers below 1 would mean process groups.
    if (pid < 1 || (kill(pid_t(pid), 0) && errno == ESRCH))
        return 0;
    int ended;
    // An ended child still exists for kill until it is collected here. Only the call that collects
    // it fills in `status`, in the raw form of waitpid: exit code 3 arrives as 768.
    const pid_t reaped = waitpid(pid_t(pid), &ended, WNOHANG);
    if (reaped != pid)
        return 1; // still running, or not a child of ours
    if (status)
        *status = ended;
    return 0;
}

long sysprocess_isrunning(long pid) {
    return sysprocess_isrunning_with_returnvalue(pid, nullptr);
}

// Waits about a second for the child to end, in steps of 1 ms. For a process that isn't a child
// the signal is sent, but waitpid can't confirm its end and the result is -1.
long sysprocess_kill(long pid) {
    if (pid < 1 || kill(pid_t(pid), SIGKILL))
        return -1;
    for (int i = 0; i < 1000; ++i) {
        const pid_t reaped = waitpid(pid_t(pid), nullptr, WNOHANG);
        if (reaped)
            return reaped == pid ? 0 : -1;
        usleep(1000);
    }
    return -1;
}

long sysprocess_getid(const char* path) {
    char program[PATH_NAME_SIZE];
    sysprocess_execpath(path, program);
    std::error_code failed;
    // The links in /proc have symbolic links resolved, so the path sought needs the same.
    const auto wanted = std::filesystem::canonical(program, failed); // as the system names it
    if (failed)
        return 0;
    for (const auto& each : std::filesystem::directory_iterator("/proc", failed)) {
        // Entries such as "self" aren't numbers and give 0.
        const long pid = strtol(each.path().filename().c_str(), nullptr, 10);
        if (pid > 0 && program_of(pid) == wanted)
            return pid;
    }
    return 0;
}

long sysprocess_getcurrentid() {
    return getpid();
}

long sysprocess_getpath(long pid, char** path) {
    *path = nullptr;
    const std::string program = pid > 0 ? program_of(pid) : "";
    // The copy belongs to the caller. It stays null when no program could be read or there is no
    // memory.
    if (!program.empty())
        *path = (char*)sysmem_newptr(program.size() + 1);
    if (*path)
        strcpy(*path, program.c_str());
    return -1;
}

long sysprocess_fitsarch(long pid) {
    // Zeros stay when the file can't be read, and they don't match the ELF mark.
    char start[EI_NIDENT] = {};
    if (pid > 0)
        std::ifstream(proc_file(pid, "exe"), std::ios::binary).read(start, sizeof(start));
    return !memcmp(start, ELFMAG, SELFMAG) && start[EI_CLASS] == ELFCLASS64;
}

long sysprocess_activate(long pid) {
    return pid > 0 ? g_desktop.activateprocess(pid) : -1;
}

long sysprocess_isfront() {
    return g_desktop.isfront();
}

// Watching.

namespace {
// Shared by the watcher and its thread. The process number, callback and argument are set before
// the thread starts and don't change afterwards, so they need no lock.
struct watch {
    std::mutex lock; // guards `stopped`
    std::condition_variable changed;
    bool stopped = false;
    long pid;
    method callback;
    void* argument;
};

struct sysprocesswatcher {
    object ob;
    int64_t pid;
    // A pointer to the shared pointer, because object_alloc runs no C++ constructors.
    std::shared_ptr<watch>* state; // the thread may outlive the object that it tells
    systhread* thread;
};
} // namespace

static zubclass* s_watcherclass;

// Takes over `given` and deletes it at the end. The process is checked every 100 ms, or sooner
// when watcher_free wakes the thread. If it is a child, this check collects it, and its exit
// status is gone for others.
static void* watch_process(std::shared_ptr<watch>* given) {
    const std::unique_ptr<std::shared_ptr<watch>> holder(given);
    watch& w = **holder;
    std::unique_lock hold(w.lock);
    while (!w.stopped && sysprocess_isrunning(w.pid))
        w.changed.wait_for(hold, std::chrono::milliseconds(100));
    const bool tell = !w.stopped;
    // The callback may free the watcher, and watcher_free takes this same lock.
    hold.unlock();
    if (tell)
        w.callback(w.argument);
    return nullptr;
}

static void watcher_free(sysprocesswatcher* x) {
    if (!x->state)
        return;
    {
        std::lock_guard hold((*x->state)->lock);
        (*x->state)->stopped = true;
    }
    (*x->state)->changed.notify_all();
    // A thread that joined itself would never return. From any other thread, the join makes sure
    // that no callback runs once the watcher is freed.
    if (x->thread && systhread_equal(x->thread, systhread_self())) // its callback frees it
        systhread_detach(x->thread);
    else if (x->thread)
        systhread_join(x->thread, nullptr);
    delete x->state;
}

void sysprocesswatcher_initclass() {
    static std::once_flag once;
    // Each new watcher comes through here, possibly from several threads; the class is registered
    // once.
    std::call_once(once, [] {
        zubclass* const c =
            class_new("sysprocesswatcher", (method)sysprocesswatcher_new, (method)watcher_free,
                      sizeof(sysprocesswatcher), nullptr, ATYPE_CANT, 0);
        class_addattr(c, attr_offset_new("pid", "long"_sym, 0, nullptr, nullptr,
                                         offsetof(sysprocesswatcher, pid)));
        class_register("nobox"_sym, c);
        s_watcherclass = c;
    });
}

void* sysprocesswatcher_new(long pid, method callback, void* argument) {
    sysprocesswatcher_initclass();
    auto* const x =
        callback && pid > 0 ? (sysprocesswatcher*)object_alloc(s_watcherclass) : nullptr;
    if (!x)
        return nullptr;
    x->pid = pid;
    const auto state = std::make_shared<watch>();
    state->pid = pid;
    state->callback = callback;
    state->argument = argument;
    x->state = new std::shared_ptr<watch>(state);
    // The thread's own share. It keeps the state alive after watcher_free has deleted the other
    // one.
    auto* const given = new std::shared_ptr<watch>(state);
    if (systhread_create((method)watch_process, given, 0, 0, 0, &x->thread)) {
        // No thread took it over. The null thread below tells watcher_free that there is nothing
        // to join.
        delete given;
        x->thread = nullptr;
        object_free(x);
        return nullptr;
    }
    return x;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
