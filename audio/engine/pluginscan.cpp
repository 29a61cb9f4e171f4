/*
 * Runs a helper program, once to list plug-ins and then once for each file, so that a crash ends
 * only the helper. One worker thread goes through the list, and further threads look into single
 * files. They leave results in atomics or under the lock and set the qelem, whose function tell
 * posts failures, joins finished threads and starts the next scan if one was wished for, all on
 * the main thread. pluginscan_init must come first, as it makes the state they share.
 */
#include "pluginscan.h"

#include "zub/audioplugin.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/symbol.h"

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <list>
#include <mutex>
#include <poll.h>
#include <spawn.h>
#include <string>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

constexpr int patience = 30000; // ms for each plug-in

// Into one plug-in that somebody wants.
struct Look {
    std::string file;
    std::atomic<bool> finished{false};
    std::thread worker;
};

// Stays until the program ends.
struct Scan {
    void* teller = nullptr; // tells the object "zub"
    qelem* news = nullptr;
    std::thread worker; // main thread's, as the next one
    // A list, because each worker holds a reference to its Look, which must not move when others
    // are added or removed.
    std::list<Look> looks;
    std::atomic<bool> running{false};  // until the main thread has heard of the end
    std::atomic<bool> finished{false}; // the worker is through
    std::atomic<bool> cancelled{false};
    std::atomic<bool> full{false}; // all plug-ins are wanted: the next run takes the wish
    std::atomic<long> percent{0};

    std::mutex lock; // guards the members below
    std::string file;
    std::vector<std::string> failures;
};

Scan* s_scan;
void (*s_told)();

// Beside the program's other helpers: this bundle lies in the program's.
std::string scanner() {
    Dl_info own;
    if (!dladdr((void*)scanner, &own))
        return {};
    auto folder = std::filesystem::path(own.dli_fname).parent_path(); // Contents/Linux
    // From A/Contents/Frameworks/B/Contents/Linux the steps lead to B/Contents, B, Frameworks and
    // A/Contents.
    for (int i = 0; i < 4; ++i) // of the framework, in Frameworks, in Contents
        folder = folder.parent_path();
    return folder / "Resources/pluginscanner";
}

// The exit code, or -1 for a process that crashed, or was ended as it took too long or was
// cancelled. What plug-ins write goes nowhere.
int run(std::vector<std::string> words, std::string* output) {
    // The pointers lead into words, which is the function's own copy and must stay unchanged until
    // the process is started. posix_spawn needs the null at the end.
    std::vector<char*> arguments;
    for (std::string& each : words)
        arguments.push_back(each.data());
    arguments.push_back(nullptr);

    int ends[2] = {-1, -1};
    // Close-on-exec keeps both ends out of helpers that other threads start at the same time; the
    // copy made as the child's output doesn't inherit the flag. Reading doesn't block, so take can
    // return when nothing is there yet.
    if (output && (pipe2(ends, O_CLOEXEC) || fcntl(ends[0], F_SETFL, O_NONBLOCK)))
        return -1;
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    if (output)
        posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
    else
        posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    posix_spawnattr_t attributes; // the program ignores and blocks signals that others live by
    posix_spawnattr_init(&attributes);
    sigset_t all, none;
    sigfillset(&all);
    sigemptyset(&none);
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setsigmask(&attributes, &none);
    // Without these flags the two signal sets above are ignored.
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
    pid_t child = 0;
    const int failed =
        posix_spawn(&child, arguments[0], &actions, &attributes, arguments.data(), environ);
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    if (output)
        close(ends[1]);

    // Called during the wait too: a child that fills the pipe would otherwise stand still until
    // its time is up.
    const auto take = [&] {
        char text[4096];
        for (ssize_t size; output && (size = read(ends[0], text, sizeof text)) > 0;)
            output->append(text, (size_t)size);
    };
    int status = -1;
    if (!failed) {
        // This descriptor becomes readable when the child ends, so poll can wait for that with a
        // limit.
        const int process = (int)syscall(SYS_pidfd_open, child, 0);
        pollfd ended{process, POLLIN, 0};
        constexpr int step = 50;
        int left = patience;
        // At most 30000 / 50 = 600 waits, and a cancel is noticed within about 50 ms.
        while (left > 0 && !s_scan->cancelled && poll(&ended, 1, step) <= 0) {
            take();
            left -= step;
        }
        if (!(ended.revents & POLLIN) && s_scan->cancelled) {
            kill(child, SIGTERM); // it takes back that the plug-in is bad
            poll(&ended, 1, 500);
        }
        if (!(ended.revents & POLLIN))
            kill(child, SIGKILL);
        // Until this call the pid can't be given to another process, so the kills above hit the
        // right one.
        waitpid(child, &status, 0);
        if (process >= 0)
            close(process);
        // Fetches what was written between the last look and the end.
        take();
    }
    if (output)
        close(ends[0]);
    return !failed && WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

void work(const std::string& home, int delay) {
    Scan& scan = *s_scan;
    // Waits in short steps, so a wish for all plug-ins or a cancel cuts the delay short.
    for (; delay > 0 && !scan.full && !scan.cancelled; delay -= 50)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    // Taking the wish clears it. One that comes later stays set, and tell starts another run for
    // it.
    const bool full = scan.full.exchange(false);
    const std::string program = scanner();
    std::vector<std::string> words{program, "list", home};
    if (full)
        words.push_back("full");
    std::string files;
    run(words, &files);
    // One file per line. It can't be 0 in the division below, since the loop only runs when there
    // is a newline.
    const long count = std::count(files.begin(), files.end(), '\n');
    long done = 0;
    for (size_t begin = 0, end; (end = files.find('\n', begin)) != std::string::npos;
         begin = end + 1) {
        const std::string file = files.substr(begin, end - begin);
        {
            const std::lock_guard hold(scan.lock);
            scan.file = file;
        }
        // With three files this gives 0, 33 and 66: it counts those already done.
        scan.percent = 100 * done++ / count;
        qelem_set(scan.news);
        const int result = run({program, "scan", home, file}, nullptr);
        if (scan.cancelled)
            break;
        if (result) {
            const std::lock_guard hold(scan.lock);
            scan.failures.push_back(
                file + (result < 0 ? ": the plug-in crashed or hung while it was looked into"
                                   : ": there is no plug-in in it"));
        }
    }
    // Set before the qelem, so that the call of tell that this causes finds the worker through and
    // joins it.
    scan.finished = true;
    qelem_set(scan.news);
}

// --- Main thread

void start_scan(int delay);

void tell(void*) {
    Scan& scan = *s_scan;
    std::vector<std::string> failures;
    {
        const std::lock_guard hold(scan.lock);
        // Swapped out under the lock and posted after it, so the worker doesn't wait for the
        // posting.
        failures.swap(scan.failures);
    }
    for (const std::string& each : failures)
        error("%s", each.c_str());
    if (scan.running && !scan.finished) {
        _dictionary* const status = dictionary_new();
        dictionary_appendlong(status, gensym("progress"), scan.percent);
        if (scan.teller)
            object_notify(scan.teller, gensym("scanstatus"), status);
        object_free(status);
    } else if (scan.running) {
        // Needed before start_scan puts a new thread here: assigning to a std::thread that wasn't
        // joined ends the program.
        scan.worker.join();
        scan.running = false;
        if (scan.teller)
            object_notify(scan.teller, gensym("scanstatus_complete"), nullptr);
        if (scan.full)
            start_scan(0); // asked for meanwhile
    }
    scan.looks.remove_if([](Look& each) {
        if (!each.finished)
            return false;
        each.worker.join();
        return true;
    });
    if (s_told)
        s_told();
}

// `delay` in ms, unless all plug-ins are wanted.
void start_scan(int delay) {
    Scan& scan = *s_scan;
    char home[PATH_NAME_SIZE];
    if (scan.running || audioplugin_folder(home))
        return;
    if (void* const zub = gensym("zub")->thing; zub && !scan.teller) {
        symbol* const name = symbol_unique();
        scan.teller = object_new(gensym("nobox"), gensym("pluginscan"));
        object_register(gensym("nobox"), name, scan.teller);
        object_attach(gensym("nobox"), name, zub);
    }
    scan.running = true;
    scan.finished = scan.cancelled = false;
    scan.percent = 0;
    scan.worker = std::thread(work, std::string(home), delay);
}

void full_scan(void*, symbol*, long, atom*) {
    // Set before starting: if a scan runs, start_scan returns at once and the wish waits for the
    // worker or for tell.
    s_scan->full = true;
    start_scan(0);
}

void* percent(long) {
    return (void*)(s_scan->running ? s_scan->percent.load() : -1L);
}

void* progress_message(long) {
    const std::lock_guard hold(s_scan->lock);
    const std::string text = s_scan->running ? "Scanning " + s_scan->file : "";
    return (void*)gensym(text.c_str())->name;
}

// Before an unknown plug-in is loaded: one that crashes counts as bad afterwards, and this program
// goes on. Somebody waits for it.
void look_into(const char* file) {
    char home[PATH_NAME_SIZE];
    if (!audioplugin_folder(home))
        run({scanner(), "scan", home, file}, nullptr);
}

bool is_scanning(const std::string& file) {
    const std::lock_guard hold(s_scan->lock);
    // The last name stays in file after a scan, so running must be asked as well.
    return s_scan->running && s_scan->file == file;
}

void* pluginscan_new() {
    return object_alloc(class_getifloaded(gensym("nobox"), gensym("pluginscan")));
}

} // namespace

void pluginscan_init() {
    zubclass* const c =
        class_new("pluginscan", (method)pluginscan_new, nullptr, sizeof(object), nullptr, 0);
    class_register(gensym("nobox"), c);
    s_scan = new Scan;
    s_scan->news = qelem_new(s_scan, (method)tell);
    gensym("##setplugpath_fullscan##")->thing = (void*)full_scan;
    gensym("##setplugpath_lookinto##")->thing = (void*)look_into;
    gensym("##setplugpath_vstscan_percent##")->thing = (void*)percent;
    gensym("##setplugpath_vstscan_progressmsg##")->thing = (void*)progress_message;
    if (gensym("zub")->thing) { // in the program, which is up soon
        // With full set, work skips the three seconds.
        s_scan->full = preferences_getlong("vstscanmode") != 0;
        start_scan(3000);
    }
}

void pluginscan_settold(void (*told)()) {
    s_told = told;
}

bool pluginscan_isat(const std::string& file) {
    return is_scanning(file) || std::any_of(s_scan->looks.begin(), s_scan->looks.end(),
                                            [&](const Look& each) { return each.file == file; });
}

bool pluginscan_runs() {
    return s_scan->running;
}

void pluginscan_begin(const std::string& file) {
    char home[PATH_NAME_SIZE];
    if (pluginscan_isat(file) || audioplugin_folder(home))
        return;
    Look& look = s_scan->looks.emplace_back();
    look.file = file;
    // Started after file is set, as the thread reads it. home ends with this function, so the
    // thread gets a copy.
    look.worker = std::thread([&look, folder = std::string(home)] {
        run({scanner(), "scan", folder, look.file}, nullptr);
        look.finished = true;
        qelem_set(s_scan->news);
    });
}

void pluginscan_stop() {
    // Makes run end its child early, so the joins below don't last as long as a whole scan.
    s_scan->cancelled = true;
    for (Look& each : s_scan->looks)
        each.worker.join();
    s_scan->looks.clear();
    if (s_scan->worker.joinable())
        s_scan->worker.join();
    s_scan->running = false;
    // After the joins, since the workers set it as their last act.
    qelem_unset(s_scan->news); // nobody gets a plug-in now that wasn't looked into
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
