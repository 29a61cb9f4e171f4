// Moving and copying the user's files so that nothing is ever replaced or deleted with them.
#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "packages/files.h"
#include "packages/pagefiles.h"
#include "packages/projects/records.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

// Turns folder and name pairs into disk paths and moves, copies and compares what lies there.
// Moves and copies go through put_free, which tries names until one is free, so the name returned
// can differ from the one asked for and is empty on failure. An empty path stands for an unusable
// folder or name and makes the calls fail early. merge_keeping builds on the moves to empty one
// folder into another, while copy_over is the one that writes to a given name without looking for
// a free one.
static std::string disk_path(const diskfolder& folder, const char* name) {
    const std::string written = disk_name(name);
    return !folder.path.empty() && disk_isfilename(written) ? disk_join(folder.path, written) : "";
}

// The file itself that a name leads to, also in other letters or through a link; or empty.
static std::string real_file(const diskfolder& folder, const char* name) {
    std::string written = disk_name(name);
    return !folder.path.empty() && disk_findname(folder.path, written)
               ? disk_realpath(disk_join(folder.path, written))
               : "";
}

// lstat doesn't follow links, so a link whose target is gone still counts as something that
// occupies the name.
bool exists_exactly(const diskfolder& folder, const char* name) {
    struct stat status;
    const std::string path = disk_path(folder, name);
    return !path.empty() && !lstat(path.c_str(), &status);
}

bool is_link(const diskfolder& folder, const char* name) {
    struct stat status;
    return !lstat(disk_path(folder, name).c_str(), &status) && S_ISLNK(status.st_mode);
}

// A file that can't be examined counts as changed. The change time also moves on a rename or new
// permissions, and equal times count: with since at 100 s and 500 ns, a change at 500 ns gives
// true and one at 499 ns false.
bool project_file_changed_since(t_pathid folder, const char* name, const timespec& since) {
    struct stat status;
    const std::string path = disk_path(folder, name);
    if (path.empty() || stat(path.c_str(), &status))
        return true;
    const timespec& changed = status.st_ctim;
    return changed.tv_sec > since.tv_sec ||
           (changed.tv_sec == since.tv_sec && changed.tv_nsec >= since.tv_nsec);
}

// Calls put(path) with free names until one works. The name, or empty.
template <class Put> static std::string put_free(const diskfolder& to, std::string name, Put put) {
    // Kept apart from name, so that every new attempt derives from the name first asked for and
    // not from an earlier substitute.
    const std::string wanted = name;
    for (int tries = 0; tries < 1000; ++tries) {
        // The exact name is tested first, but a substitute must also differ from existing names in
        // more than its letter case.
        if (exists_exactly(to, name.c_str()))
            name = free_name(wanted, [&](std::string each) {
                each = disk_name(each);
                return disk_findname(to.path, each);
            });
        const std::string path = disk_path(to, name.c_str());
        if (path.empty())
            return "";
        const int code = put(path);
        if (!code)
            return name;
        // Only a taken name is worth another try, as when another program creates it between the
        // test and the put. Any other error would come again with each name.
        if (code != EEXIST && code != ENOTEMPTY)
            return "";
    }
    return "";
}

// Gives 0 or an errno value, as put_free expects. The flag makes the kernel refuse an existing
// target in the same step as the rename.
static int move_new(const std::string& from, const std::string& to) {
    if (!renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE))
        return 0;
    if (errno != EXDEV && errno != EINVAL)
        return errno;
    // To another disk, or on one that can't rename like that.
    struct stat status;
    if (!lstat(to.c_str(), &status))
        return EEXIST;
    if (disk_copyitem(from, to))
        return EIO;
    // The source goes only after the copy has succeeded. If it can't be deleted, the copy remains
    // but the caller hears of a failure.
    return disk_delete(from) ? EIO : 0;
}

std::string move_keeping(const diskfolder& from, const char* name, const diskfolder& to,
                         const char* newname) {
    // Uses the path as named and not real_file, so a link is moved itself while its target stays
    // where it is.
    const std::string source = disk_path(from, name);
    if (source.empty() || !exists_exactly(from, name))
        return "";
    return put_free(to, newname ? newname : name,
                    [&](const std::string& target) { return move_new(source, target); });
}

std::string copy_keeping(const diskfolder& from, const char* name, const diskfolder& to,
                         const char* newname) {
    // Follows links, so the copy holds the content and not a link to it.
    const std::string source = real_file(from, name);
    if (source.empty())
        return "";
    return put_free(to, newname ? newname : name, [&](const std::string& target) {
        // The copy is made under another name beside the target and then renamed, so nobody sees a
        // half-written file under the final name. When the rename fails it is deleted, and
        // put_free starts again if the name was taken.
        const std::string made = disk_besidename(target);
        int code = disk_copyitem(source, made) ? EIO : 0;
        if (!code && renameat2(AT_FDCWD, made.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE))
            code = errno == EINVAL && rename(made.c_str(), target.c_str()) == 0 ? 0 : errno;
        if (code)
            disk_delete(made);
        else if (is_webpage(name))
            bring_pagefiles(source, target);
        return code;
    });
}

bool copy_over(const diskfolder& from, const char* name, const diskfolder& to,
               const char* newname) {
    const std::string source = real_file(from, name),
                      target = disk_path(to, newname ? newname : name);
    if (source.empty() || target.empty() || disk_copyitem(source, target))
        return false;
    if (is_webpage(name))
        bring_pagefiles(source, target);
    return true;
}

// Chooses the folder for a file. A web page goes to the category's folder unless files it uses
// would meet different ones there: if it needs "img/x.png" and another picture has that place, it
// gets a folder named after the one it came from.
t_pathid project_targetfor(_project* x, catref* category, const diskfolder& from, const char* name,
                           bool apart) {
    const t_pathid folder = project_getpathforcategory(x, category);
    const std::string page = is_webpage(name) && folder ? real_file(from, name) : "";
    std::vector<std::string> files = page.empty() ? std::vector<std::string>() : files_ofpage(page);
    if (files.empty())
        return folder;
    // With apart set, the page itself must not meet a different file of its name either.
    if (apart)
        files.push_back(disk_lastname(page));
    const std::string around = disk_foldername(page), there = diskfolder(folder).path;
    const auto meets = [&](const std::string& target) {
        return std::any_of(files.begin(), files.end(), [&](const std::string& each) {
            // Both folders are taken from the joined path because an entry may itself lie in a
            // subfolder.
            const diskfolder other(disk_foldername(disk_join(target, each))),
                own(disk_foldername(disk_join(around, each)));
            const std::string file = system_name(disk_lastname(each));
            // A file with equal content is no obstacle, since the page can share it.
            return exists_exactly(other, file.c_str()) &&
                   !same_content(own, file.c_str(), other, file.c_str());
        });
    };
    if (!meets(there))
        return folder;
    const std::string free =
        free_name(system_name(disk_lastname(around)), [&](const std::string& each) {
            // Asks for clashes and not for existence, so a folder that is already there can be
            // chosen if nothing in it differs.
            return meets(disk_join(there, disk_name(each)));
        });
    t_pathid own = 0;
    return path_createfolder(folder, free.c_str(), &own) ? folder : own;
}

bool same_content(const diskfolder& a, const char* name_a, const diskfolder& b,
                  const char* name_b) {
    FILE* files[] = {fopen(disk_path(a, name_a).c_str(), "rbe"),
                     fopen(disk_path(b, name_b).c_str(), "rbe")};
    bool same = files[0] && files[1];
    static char bytes[2][1 << 16]; // main thread
    // count begins at 1 only to enter the loop, which ends at a difference or when both files give
    // 0 bytes. For 70000 and 65536 bytes with an equal start, the second round reads 4464 against
    // 0 and they differ. ferror keeps a failed read from passing as the end.
    for (size_t count = 1; same && count;) {
        count = fread(bytes[0], 1, sizeof bytes[0], files[0]);
        same = fread(bytes[1], 1, sizeof bytes[1], files[1]) == count &&
               !memcmp(bytes[0], bytes[1], count) && !ferror(files[0]) && !ferror(files[1]);
    }
    for (FILE* file : files)
        if (file)
            fclose(file);
    return same;
}

// Both must be regular files with different inodes or disks, so neither a link nor a second name
// of the same file counts as a copy.
bool is_copy(const diskfolder& folder, const char* name, const diskfolder& other) {
    struct stat one, two;
    return !lstat(disk_path(folder, name).c_str(), &one) &&
           !lstat(disk_path(other, name).c_str(), &two) && S_ISREG(one.st_mode) &&
           S_ISREG(two.st_mode) && (one.st_dev != two.st_dev || one.st_ino != two.st_ino) &&
           same_content(folder, name, other, name);
}

bool remove_emptyfolder(const diskfolder& folder) {
    return !folder.path.empty() && !rmdir(folder.path.c_str()); // refuses one that holds anything
}

bool merge_keeping(const diskfolder& from, const diskfolder& to) {
    bool whole = true;
    for (const folderentry& each : listedfolder(from).entries) {
        const char* const name = each.name.c_str();
        const diskfolder inner(each.folder ? disk_path(from, name) : "");
        // An empty subfolder is removed and not carried over; rmdir fails on a full one, which
        // then goes on below.
        if (each.folder && remove_emptyfolder(inner))
            continue;
        // A folder that exists on both sides is merged entry by entry. Everything else is moved,
        // under a free name if its own is taken.
        if (const listedfolder there(each.folder ? disk_path(to, name) : ""); there.there)
            whole &= merge_keeping(inner, there);
        else
            whole &= !move_keeping(from, name, to).empty();
    }
    // The removal comes first in the expression so that it is tried even after a failed move. True
    // means that everything was moved and the source folder is gone.
    return remove_emptyfolder(from) && whole;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
