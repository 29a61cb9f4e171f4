/*
 * Saves, copies, moves and deletes items so that what is being replaced stays whole until its
 * successor is finished. Saving, copying an item and replacing a folder all take a name from
 * disk_besidename, make the new item there, lock it with claim while it is filled, and rename it
 * at the end or delete it on failure. disk_besidename also clears away what dead processes left,
 * which it tells by the process number in the name and by the lock. For folders, copy_new hands
 * over to disk_copycontents, which goes down the tree and comes back to copy_new or disk_copyitem
 * for whatever isn't a folder.
 */
#include "files/paths/disktree.h"

#include "files/paths/diskname.h"
#include "files/types/filetags.h"
#include "system/diskfile.h"

#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>
#include <vector>

namespace fs = std::filesystem;

static long last_error() {
    // Must come right after the call that failed, before another one changes errno.
    return disk_error(errno);
}

// Items that are being made are called after the process and a serial number.
#define BESIDE_FORMAT ".zub-%ld-%ld"

// Processes of other machines may work in the same folder: what they still write is locked.
static void claim(int descriptor) {
    // The lock ends when the descriptor is closed, also by the death of the process, so an
    // abandoned item is never locked for long.
    flock(descriptor, LOCK_EX | LOCK_NB);
}

static bool is_claimed(const std::string& path) {
    // O_NONBLOCK keeps a pipe from holding up the open, and O_NOFOLLOW refuses links. What can't
    // be opened counts as not claimed.
    const int descriptor = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC);
    // flock returns 0 when it gets the lock, so anything else means that another holds it. Closing
    // gives up the lock taken for this test.
    const bool claimed = descriptor >= 0 && flock(descriptor, LOCK_EX | LOCK_NB);
    if (descriptor >= 0)
        close(descriptor);
    return claimed;
}

// Deletes what processes that were killed in the middle of a save left in a folder.
static void delete_abandoned(const std::string& folder) {
    // Gathered first and deleted after closedir, so that the folder doesn't change while it is
    // read.
    std::vector<std::string> abandoned;
    DIR* const listing = opendir(folder.c_str());
    while (const dirent* const entry = listing ? readdir(listing) : nullptr) {
        long process = 0, serial = 0;
        int length = 0;
        // %n tells where the match ended, and a name that goes on there, such as
        // ".zub-12-3-replaced", is left alone. Signal 0 only asks whether the process exists:
        // ESRCH means no, while a living process of another user gives a different error. Numbers
        // below 1 would address groups of processes.
        if (sscanf(entry->d_name, BESIDE_FORMAT "%n", &process, &serial, &length) == 2 &&
            !entry->d_name[length] && process > 0 && kill((pid_t)process, 0) && errno == ESRCH)
            abandoned.push_back(disk_join(folder, entry->d_name));
    }
    if (listing)
        closedir(listing);
    // A number unknown here may belong to a living process on another machine, so the lock has the
    // last word.
    for (const std::string& each : abandoned)
        if (!is_claimed(each))
            disk_delete(each);
}

std::string disk_besidename(const std::string& path) {
    static std::atomic<long> serial = 0;
    // In the same folder, so that the later rename stays within one file system. For "/a/b",
    // process 12 gets a name such as "/a/.zub-12-1". Nothing is made yet: callers must create it
    // in a way that fails if it exists.
    const std::string folder = disk_foldername(path);
    delete_abandoned(folder);
    struct stat taken;
    std::string name;
    do { // an earlier process of the same number may have left some
        char leaf[64];
        snprintf(leaf, sizeof leaf, BESIDE_FORMAT, (long)getpid(), ++serial);
        name = disk_join(folder, leaf);
    } while (!lstat(name.c_str(), &taken));
    return name;
}

bool disk_isinside(const std::string& path, const std::string& folder) {
    // The byte after the folder's name must be a slash, or "/a/bc" would lie in "/a/b". The root
    // needs its own case, as its slash is already part of it.
    return path == folder || folder == "/" ||
           (path.size() > folder.size() && path.starts_with(folder) && path[folder.size()] == '/');
}

long disk_delete(const std::string& path) {
    std::error_code code;
    // A path where nothing exists is no error and gives 0; disk_replacefolder relies on this when
    // nothing was replaced.
    fs::remove_all(path, code);
    return code ? disk_error(code.value()) : 0;
}

namespace {
// Owns an open file and closes it on every way out. A negative number, the result of a failed
// open, is kept for the caller to return and isn't closed.
struct descriptor {
    int number;
    explicit descriptor(int opened) : number(opened) {}
    ~descriptor() {
        if (number >= 0)
            ::close(number);
    }
    descriptor(const descriptor&) = delete;
    long close() { // some file systems report a full disk only here
        // The number is given up before closing, so the destructor can't close it a second time.
        // After EINTR Linux has closed the descriptor all the same, so that is no error.
        const int closed = std::exchange(number, -1);
        return ::close(closed) && errno != EINTR ? last_error() : 0;
    }
};
} // namespace

// The file that a path leads to, which links may name before it is made.
static std::string behind_links(std::string path) {
    // realpath answers only for what exists. The loop below follows links whose last target is
    // still missing.
    if (const std::string real = disk_realpath(path); !real.empty())
        return real;
    std::error_code code;
    for (int links = 0; links < 40; ++links) { // as many as the system follows
        const fs::path next = fs::read_symlink(path, code);
        if (code)
            break;
        // A relative target counts from the folder of the link, while an absolute one replaces it:
        // "/a/l" leads to "/a/b" for "b" and to "/c" for "/c".
        path = fs::path(disk_foldername(path)) / next;
    }
    return path;
}

// Starts with a function that does nothing, so it can be called without a test for null. Whoever
// sets it must not store null.
std::atomic<void (*)(const char*)> g_file_saved{[](const char*) {}};

long disk_replacecontent(const std::string& path, const std::function<long(int)>& write) {
    const std::string target = behind_links(path);
    struct stat status;
    const bool replaces = !stat(target.c_str(), &status);
    // Renaming would replace a file that may not be written.
    if (replaces && (!(status.st_mode & 0222) || access(target.c_str(), W_OK)))
        return DISK_READ_ONLY;
    if (replaces && !S_ISREG(status.st_mode))
        return -1;

    // Beside the target and not beside `path`, as a link may lead to another file system, where
    // rename can't reach.
    const std::string beside = disk_besidename(target);
    descriptor made(disk_open(beside, O_RDWR | O_CREAT | O_EXCL));
    if (made.number < 0)
        return made.number;
    claim(made.number);
    if (replaces) {
        // Before fchmod, because changing the owner can clear the set-user-ID bits. Without the
        // right to do it, the file goes to whoever saves it.
        if (status.st_uid != geteuid() || status.st_gid != getegid()) [[maybe_unused]]
            const int kept = fchown(made.number, status.st_uid, status.st_gid);
        fchmod(made.number, status.st_mode & 07777);
        if (const descriptor old(disk_open(target, O_RDONLY)); old.number >= 0)
            filetags_copy(old.number, made.number);
    }
    long code = write(made.number);
    // The data must be on disk before the rename, or a crash could leave the name with an empty
    // file.
    if (!code && fsync(made.number))
        code = last_error();
    // Closes in any case, but an earlier error is the one reported.
    if (const long closed = made.close(); !code)
        code = closed;
    if (!code && rename(beside.c_str(), target.c_str()))
        code = last_error();
    if (code)
        unlink(beside.c_str());
    else
        g_file_saved.load()(path.c_str());
    return code;
}

static void copy_dates(const std::string& to, const struct stat& status) {
    const timespec dates[] = {status.st_atim, status.st_mtim};
    // Sets the dates of a link itself. For a folder this must come after filling it, as each new
    // entry changes its date.
    utimensat(AT_FDCWD, to.c_str(), dates, AT_SYMLINK_NOFOLLOW);
}

// `to` must not exist. Pipes, sockets and devices hold nothing to copy.
static long copy_new(const std::string& from, const struct stat& status, const std::string& to) {
    if (S_ISLNK(status.st_mode)) {
        char target[PATH_MAX];
        const ssize_t length = readlink(from.c_str(), target, sizeof target);
        // readlink writes no closing null, hence the length.
        return length < 0 || symlink(std::string(target, length).c_str(), to.c_str()) ? last_error()
                                                                                      : 0;
    }
    if (S_ISDIR(status.st_mode)) {
        // Open to the owner alone while it is filled. The real mode follows at the end, since a
        // read-only folder couldn't take its own content.
        if (mkdir(to.c_str(), 0700))
            return last_error();
        const descriptor folder(open(to.c_str(), O_RDONLY | O_CLOEXEC));
        claim(folder.number);
        const long code =
            disk_copycontents(from, to, [](const std::string&, bool) { return true; });
        chmod(to.c_str(), status.st_mode & 07777);
        copy_dates(to, status);
        return code;
    }
    if (!S_ISREG(status.st_mode))
        return 0;

    const descriptor source(disk_open(from, O_RDONLY));
    if (source.number < 0)
        return source.number;
    descriptor made(disk_open(to, O_RDWR | O_CREAT | O_EXCL, 0600));
    if (made.number < 0)
        return made.number;
    claim(made.number);
    long code = disk_copycontent(source.number, made.number);
    filetags_copy(source.number, made.number);
    fchmod(made.number, status.st_mode & 07777);
    if (const long closed = made.close(); !code)
        code = closed;
    if (code)
        unlink(to.c_str());
    copy_dates(to, status);
    return code;
}

long disk_copyitem(const std::string& from, const std::string& to) {
    struct stat source, target;
    if (lstat(from.c_str(), &source))
        return last_error();
    const bool replaces = !lstat(to.c_str(), &target);
    // The same item under two paths, such as two hard links: there is nothing to copy.
    if (replaces && source.st_dev == target.st_dev && source.st_ino == target.st_ino)
        return 0;
    // Folders neither replace nor get replaced here; disk_replacefolder and disk_copycontents do
    // that and merging.
    if (replaces && (S_ISDIR(source.st_mode) || S_ISDIR(target.st_mode)))
        return DISK_EXISTS;
    // "/a" can't go to "/a/b", as the copy would become part of its own source.
    if (S_ISDIR(source.st_mode) && disk_isinside(to, from))
        return -1;
    const std::string beside = disk_besidename(to);
    long code = copy_new(from, source, beside);
    if (!code && rename(beside.c_str(), to.c_str()))
        code = last_error();
    if (code)
        disk_delete(beside);
    return code;
}

long disk_moveitem(const std::string& from, const std::string& to) {
    struct stat target;
    if (!lstat(to.c_str(), &target) && S_ISDIR(target.st_mode))
        return DISK_EXISTS; // rename would replace an empty folder
    if (!rename(from.c_str(), to.c_str()))
        return 0;
    // EXDEV means another file system, where only a copy can go. The source is deleted once that
    // copy is complete.
    if (errno != EXDEV)
        return last_error();
    const long code = disk_copyitem(from, to);
    return code ? code : disk_delete(from);
}

long disk_copycontents(const std::string& from, const std::string& to, const disk_filter& wanted,
                       const std::string& below) {
    // Read whole before anything is written, as the copy may show up in the listing.
    std::vector<std::string> names;
    std::error_code failed;
    for (fs::directory_iterator i(from, failed), end; !failed && i != end; i.increment(failed))
        names.push_back(i->path().filename());
    if (failed)
        return disk_error(failed.value());

    for (const std::string& name : names) {
        const std::string source = disk_join(from, name), target = disk_join(to, name);
        // Names the item from the top folder down: "b" within "a" is "a/b", which is what `wanted`
        // sees.
        const std::string here = below.empty() ? name : below + "/" + name;
        struct stat status, old;
        if (lstat(source.c_str(), &status))
            continue; // deleted meanwhile
        const bool folder = S_ISDIR(status.st_mode);
        // A folder that isn't wanted is left out with all it holds, as nothing goes down into it.
        if (!wanted(here, folder))
            continue;
        long code = 0;
        if (!folder) {
            // Where nothing stands yet the copy is made in place. An existing item goes through
            // disk_copyitem, which keeps it until the new one is finished.
            code = lstat(target.c_str(), &old) ? copy_new(source, status, target)
                                               : disk_copyitem(source, target);
        } else {
            const bool made = !mkdir(target.c_str(), 0700);
            // An existing folder, or a link to one, is merged into and keeps its own mode and
            // dates.
            if (!made && (stat(target.c_str(), &old) || !S_ISDIR(old.st_mode)))
                return DISK_EXISTS;
            code = disk_copycontents(source, target, wanted, here);
            if (made) {
                chmod(target.c_str(), status.st_mode & 07777);
                copy_dates(target, status);
            }
        }
        // The first error ends the copy; what was copied before stays.
        if (code)
            return code;
    }
    return 0;
}

// Puts a finished folder where another item may be, which takes its name.
static long swap_in(const std::string& made, const std::string& path) {
    // Works only if the name is free. Otherwise the exchange swaps both in one step, so the name
    // is never missing, and the old item ends up at `made`, where disk_replacefolder deletes it.
    if (!renameat2(AT_FDCWD, made.c_str(), AT_FDCWD, path.c_str(), RENAME_NOREPLACE))
        return 0;
    if (!renameat2(AT_FDCWD, made.c_str(), AT_FDCWD, path.c_str(), RENAME_EXCHANGE))
        return 0;
    // Not every file system can do these.
    // A name that nobody clears away: after a kill in between, only this folder is left.
    const std::string aside = disk_besidename(path) + "-replaced";
    const bool replaces = !rename(path.c_str(), aside.c_str());
    if (!replaces && errno != ENOENT)
        return last_error();
    if (rename(made.c_str(), path.c_str())) {
        const long code = last_error();
        // Puts the old item back when the new one couldn't take its name.
        if (replaces)
            rename(aside.c_str(), path.c_str());
        return code;
    }
    if (replaces)
        rename(aside.c_str(), made.c_str());
    return 0;
}

long disk_replacefolder(const std::string& path,
                        const std::function<long(const std::string&)>& fill) {
    const std::string beside = disk_besidename(path);
    if (mkdir(beside.c_str(), 0777))
        return last_error();
    const descriptor made(open(beside.c_str(), O_RDONLY | O_CLOEXEC));
    // Held until the function returns, so other machines leave the folder alone however long
    // `fill` takes.
    claim(made.number);
    long code = fill(beside);
    if (!code)
        code = swap_in(beside, path);
    disk_delete(beside); // the new folder when it failed, else the old one
    return code;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
