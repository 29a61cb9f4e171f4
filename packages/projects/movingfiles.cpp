// Moving and copying the user's files so that nothing is ever replaced or deleted with them.
#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/pathobject.h"
#include "packages/files.h"
#include "packages/projects/records.h"
#include "zub/stringutil.h"
#include "zub/sysfile.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

static std::string disk_path(t_pathid folder, const char* name) {
    pathobject record;
    return folder < 0 && !pathobject_frompath(&record, folder) ? pathobject_itempath(&record, name)
                                                               : "";
}

static std::string disk_path(t_pathid folder) {
    pathobject record;
    return folder < 0 && !pathobject_frompath(&record, folder) ? pathobject_diskpath(&record) : "";
}

bool exists_exactly(t_pathid folder, const char* name) {
    struct stat status;
    const std::string path = disk_path(folder, name);
    return !path.empty() && !lstat(path.c_str(), &status);
}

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
template <class Put> static std::string put_free(t_pathid to, std::string name, Put put) {
    const std::string wanted = name;
    for (int tries = 0; tries < 1000; ++tries) {
        if (exists_exactly(to, name.c_str()))
            name = free_filename(to, wanted);
        const std::string path = disk_path(to, name.c_str());
        if (path.empty())
            return "";
        const int code = put(path);
        if (!code)
            return name;
        if (code != EEXIST && code != ENOTEMPTY)
            return "";
    }
    return "";
}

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
    return disk_delete(from) ? EIO : 0;
}

std::string move_keeping(t_pathid from, const char* name, t_pathid to, const char* newname) {
    const std::string source = disk_path(from, name);
    if (source.empty() || !exists_exactly(from, name))
        return "";
    return put_free(to, newname ? newname : name,
                    [&](const std::string& target) { return move_new(source, target); });
}

std::string copy_keeping(t_pathid from, const char* name, t_pathid to, const char* newname) {
    char found[PATH_NAME_SIZE];
    t_pathid folder = 0;
    strncpy_zero(found, name, sizeof found);
    if (path_resolvefile(found, from, &folder) || !folder) // what a link leads to
        return "";
    const std::string source = disk_path(folder, found);
    if (source.empty())
        return "";
    return put_free(to, newname ? newname : name, [&](const std::string& target) {
        const std::string made = disk_besidename(target);
        int code = disk_copyitem(source, made) ? EIO : 0;
        if (!code && renameat2(AT_FDCWD, made.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE))
            code = errno == EINVAL && rename(made.c_str(), target.c_str()) == 0 ? 0 : errno;
        if (code)
            disk_delete(made);
        return code;
    });
}

bool copy_over(t_pathid from, const char* name, t_pathid to) {
    char found[PATH_NAME_SIZE];
    t_pathid folder = 0;
    strncpy_zero(found, name, sizeof found);
    if (path_resolvefile(found, from, &folder) || !folder)
        return false;
    const std::string source = disk_path(folder, found), target = disk_path(to, name);
    return !source.empty() && !target.empty() && !disk_copyitem(source, target);
}

bool same_content(t_pathid a, const char* name_a, t_pathid b, const char* name_b) {
    FILE* files[] = {fopen(disk_path(a, name_a).c_str(), "rbe"),
                     fopen(disk_path(b, name_b).c_str(), "rbe")};
    bool same = files[0] && files[1];
    static char bytes[2][1 << 16]; // main thread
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

bool remove_emptyfolder(t_pathid folder) {
    const std::string path = disk_path(folder);
    return !path.empty() && !rmdir(path.c_str()); // which refuses one that holds anything
}

std::vector<folderentry> list_folder(t_pathid folder, bool onlyfolders) {
    std::vector<folderentry> entries;
    std::error_code failed, unknown;
    const std::string path = disk_path(folder);
    if (path.empty())
        return entries;
    for (fs::directory_iterator i(path, failed), end; !failed && i != end; i.increment(failed)) {
        const bool link = i->is_symlink(unknown), inner = !link && i->is_directory(unknown);
        if (!link && !inner && (onlyfolders || !i->is_regular_file(unknown)))
            continue;
        folderentry entry{system_name(i->path().filename().native()), 0, link};
        if (inner && !package_suffix(entry.name) &&
            (path_getpath(folder, entry.name.c_str(), &entry.inner) || !entry.inner))
            continue;
        entries.push_back(std::move(entry));
    }
    std::sort(entries.begin(), entries.end(), [](const folderentry& a, const folderentry& b) {
        return entry_isbefore(a.name.c_str(), b.name.c_str());
    });
    return entries;
}

bool is_emptyfolder(t_pathid folder) {
    std::error_code failed;
    return fs::is_empty(disk_path(folder), failed) && !failed;
}

bool merge_keeping(t_pathid from, t_pathid to) {
    bool whole = true;
    for (const folderentry& each : list_folder(from)) {
        t_pathid there = 0;
        const char* const name = each.name.c_str();
        if (each.inner && remove_emptyfolder(each.inner))
            continue;
        if (each.inner && exists_exactly(to, name) && !path_getpath(to, name, &there) && there)
            whole &= merge_keeping(each.inner, there);
        else
            whole &= !move_keeping(from, name, to).empty();
    }
    return remove_emptyfolder(from) && whole;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
