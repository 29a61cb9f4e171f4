/*
 * Starts other programs, remembers them with the status they end with, and offers opening and
 * revealing files through a workspace class. launch_default, open_item and select_item all lead to
 * launch_program, which collects ended children, spawns the new one and records it in s_launched.
 * That list has no lock, so the functions that start or look up a program stay on the main thread.
 * spawn_program keeps no record and leaves waiting for the child to its caller.
 */
#include "platform/launch.h"

#include "kernel/checks.h"
#include "platform/userlanguage.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/symbol.h"

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <spawn.h>
#include <sstream>
#include <string_view>
#include <sys/wait.h>
#include <unistd.h>

struct Launched {
    pid_t program;
    // As waitpid gives it, not the bare exit code: a program that ends with exit(1) has 256 here.
    std::optional<int> status; // once it has ended
};
static std::vector<Launched> s_launched; // the latest at the end

// Those that have ended have to be asked for, or they stay in the table of processes.
static void ask_for_ended() {
    // WNOHANG makes waitpid return 0 for a child that still runs, so its status stays empty. One
    // with a status isn't asked for again, because its number may belong to another process by
    // now.
    for (Launched& each : s_launched)
        if (int status = 0; !each.status && waitpid(each.program, &status, WNOHANG))
            each.status = status;
}

// As the system takes them; they stay in `texts`.
static std::vector<char*> pointers_to(const std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (const std::string& each : texts)
        pointers.push_back(const_cast<char*>(each.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

int spawn_program(const std::vector<std::string>& arguments, pid_t* child) {
    const std::vector<char*> words = pointers_to(arguments);
    const std::vector<std::string> variables = userlanguage_environment();
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    // Ignored signals stay ignored across exec, so without this set the child would start with
    // these two ignored as well.
    sigset_t usual; // we ignore these
    sigemptyset(&usual);
    sigaddset(&usual, SIGPIPE);
    sigaddset(&usual, SIGXFSZ);
    posix_spawnattr_setsigdefault(&attributes, &usual);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF);
    // An open connection or port would stay open as long as the other program runs.
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_addclosefrom_np(&files, 3);
    // Returns the error number itself instead of setting errno, and searches PATH for a name
    // without a slash. The temporary list of variables lives until the call is over.
    const int failed = posix_spawnp(child, words[0], &files, &attributes, words.data(),
                                    pointers_to(variables).data());
    posix_spawn_file_actions_destroy(&files);
    posix_spawnattr_destroy(&attributes);
    return failed;
}

int launch_program(const std::vector<std::string>& arguments, pid_t* started) {
    main_thread_only();
    ask_for_ended();
    pid_t child;
    const int failed = spawn_program(arguments, &child);
    // A new child can get the number of one already collected; launch_result would find the old
    // entry first if it stayed.
    if (!failed) {
        // The system gives numbers again.
        std::erase_if(s_launched, [child](const Launched& each) { return each.program == child; });
        s_launched.push_back({child, {}});
        if (started)
            *started = child;
    }
    return failed;
}

bool launch_finds(const std::string& program) {
    const char* const path = getenv("PATH");
    std::istringstream folders(path ? path : "/bin:/usr/bin");
    // An empty name would leave just the folder to be tested, which usually passes as executable,
    // so it is ruled out first.
    for (std::string folder; !program.empty() && std::getline(folders, folder, ':');)
        if (!access((folder + "/" + program).c_str(), X_OK))
            return true;
    return false;
}

int launch_default(const std::string& what) {
    main_thread_only();
    // xdg-open would take a leading dash for an option.
    return what.empty() || what[0] == '-' ? EINVAL : launch_program({"xdg-open", what});
}

pid_t launch_latest() {
    main_thread_only();
    return s_launched.empty() ? 0 : s_launched.back().program;
}

// Empty both while the program still runs and for one that isn't in the list.
std::optional<int> launch_result(pid_t program) {
    main_thread_only();
    ask_for_ended();
    for (const Launched& each : s_launched)
        if (each.program == program)
            return each.status;
    return {};
}

static void* workspace_new() {
    return object_alloc(class_findbyname(gensym("nobox"), gensym("workspace")));
}

static long open_item(long folder, const char* name, const char* program) {
    char path[PATH_NAME_SIZE];
    int failed = ENOENT;
    if (!path_toabsolutesystempath(t_pathid(folder), name, path))
        failed = *program ? launch_program({program, path}) : launch_default(path);
    if (failed)
        error("can't open \"%s\": %s", name, strerror(failed));
    return failed;
}

// --- Selecting a file in the file manager, which hears of it through the desktop's message bus

static std::string uri_of(const char* path) {
    static const char digits[] = "0123456789ABCDEF";
    const std::string_view plain =
        "/-._~0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    std::string uri = "file://";
    // A space, 0x20, becomes %20 and a comma %2C. dbus-send splits an array at commas, so a bare
    // one would cut the address in two.
    for (; *path; ++path) {
        const auto letter = (unsigned char)*path;
        if (plain.find(*path) != plain.npos)
            uri += *path;
        else
            uri += {'%', digits[letter >> 4], digits[letter & 15]};
    }
    return uri;
}

// Not every desktop has such a file manager: then the folder opens, as soon as that is known. The
// shell doesn't read the names, which are its arguments.
static const char* const s_reveal =
    "dbus-send --session --print-reply --dest=org.freedesktop.FileManager1 "
    "/org/freedesktop/FileManager1 org.freedesktop.FileManager1.ShowItems "
    "\"array:string:$1\" string: >/dev/null 2>&1 || exec xdg-open \"$2\"";

// The order matters: the path is tested only once it has been filled. True means that the shell
// was started, not that a file was shown. In the script $1 is the address and $2 the folder; the
// second sh only fills $0.
static bool select_item(long folder, const char* name) {
    char path[PATH_NAME_SIZE], around[PATH_NAME_SIZE];
    return name && *name && getenv("DBUS_SESSION_BUS_ADDRESS") &&
           !path_toabsolutesystempath(t_pathid(folder), name, path) && !access(path, F_OK) &&
           !path_toabsolutesystempath(t_pathid(folder), "", around) &&
           !launch_program({"sh", "-c", s_reveal, "sh", uri_of(path), around});
}

static long workspace_reveal(void*, long folder, const char* name) {
    // With an empty name open_item opens the folder itself.
    return select_item(folder, name) ? 0 : open_item(folder, "", "");
}

static long workspace_open(void*, long folder, const char* name, const char* program) {
    return open_item(folder, name ? name : "", program ? program : "");
}

void workspace_initclass() {
    main_thread_only();
    // Has to run before workspace_new, which looks the class up under the same two names.
    zubclass* c =
        class_new("workspace", (method)workspace_new, nullptr, sizeof(object), nullptr, 0);
    class_addmethod(c, (method)workspace_reveal, "revealinfinder", ATYPE_CANT, 0);
    class_addmethod(c, (method)workspace_open, "open", ATYPE_CANT, 0);
    class_register(gensym("nobox"), c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
