// Files and folders by name and path identifier.

#include "files/paths/pathfiles.h"

#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/fileref.h"
#include "files/paths/pathobject.h"
#include "files/types/filetags.h"
#include "files/types/filetype.h"
#include "files/userfolders/originals.h"
#include "files/userfolders/supportfolders.h"
#include "kernel/upcalls.h"
#include "system/diskfile.h"
#include "system/sysfile.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/fileformat.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>
#include <vector>

// Splits what a caller named into a folder and the last part of the name. A name with separators
// is taken apart only when the id is 0; if that fails or leaves no last part, the whole name stays
// as it is. A null name becomes an empty leaf. False when the folder isn't found, and then the
// record must not be used.
bool locate_item(const char* name, t_pathid id, pathobject* record, std::string& leaf) {
    leaf = name ? name : "";
    if (!id && path_namehasseparators(leaf.c_str(), nullptr)) {
        t_pathid folder;
        char last[FILE_NAME_SIZE];
        if (!path_frompotentialpathname(name, &folder, last) && *last) {
            leaf = last;
            id = folder;
        }
    }
    return !pathobject_frompath(record, id);
}

// Does work(folder, name) for a file named by the caller.
template <class Work> static long with_item(const char* name, t_pathid id, Work work) {
    pathobject record;
    std::string leaf;
    // When the folder isn't found, work isn't called, so inside it the record is filled. The leaf
    // pointer is good only until work returns.
    return locate_item(name, id, &record, leaf) ? work(&record, leaf.c_str()) : (long)KERR_GENERIC;
}

// Folds the various error codes into one. Functions whose callers must tell causes apart, such as
// a read-only original, hand on the code itself instead.
static long zero_or_minus_one(long code) {
    return code ? KERR_GENERIC : KERR_NONE;
}

// ---- Handles

long path_opensysfile(const char* name, t_pathid id, sysfile** file, long permission) {
    *file = nullptr;
    if (id > 0) {
        const long code = g_upcalls.xpcoll_openfile(name, id, file, permission);
        // A positive id is a collective's, and its files are opened by the upcall. If that reports
        // an error but left a file, the file is closed and the result emptied, so success and a
        // file in hand mean the same.
        if (code && *file)
            sysfile_close(std::exchange(*file, nullptr));
        return *file ? KERR_NONE : KERR_GENERIC;
    }
    return with_item(name, id, [&](pathobject* folder, const char* leaf) {
        return zero_or_minus_one(pathobject_openfile(folder, leaf, file, permission));
    });
}

long path_createsysfile(const char* name, t_pathid id, uint32_t type, sysfile** file) {
    *file = nullptr;
    if (id > 0)
        return KERR_GENERIC;
    // locate_item takes path names apart only for id 0. With the default folder's own id, a full
    // path name would be taken for the name of a file in it.
    if (id == path_getdefault())
        id = 0; // full path names, too
    return with_item(name, id, [&](pathobject* folder, const char* leaf) {
        // Asked before anything is created, so an original is left untouched.
        if (disk_isoriginal(pathobject_itempath(folder, leaf)))
            return (long)DISK_READ_ONLY;
        const long code = pathobject_createfile(folder, leaf, file, type);
        // Announced only after the file was made, and by its path on disk.
        if (!code)
            g_file_saved.load()(pathobject_itempath(folder, leaf).c_str());
        return code;
    });
}

// Only collectives have resources here.
long path_openressysfile(const char*, t_pathid id, sysfile** file, long) {
    *file = nullptr;
    if (id <= 0)
        return KERR_GENERIC;
    *file = sysfile_new(-1); // nothing to read or write
    if (!*file)
        return KERR_GENERIC;
    (*file)->flags |= SYSFILE_KEEP_OPEN;
    (*file)->start = id;
    return KERR_NONE;
}

// Fails for any id, but still empties the result, so that a caller who overlooks the code holds no
// stale handle.
long path_createressysfile(const char*, t_pathid, uint32_t, sysfile** file) {
    *file = nullptr;
    return KERR_GENERIC;
}

long path_openresfile(const char*, t_pathid, short* reference, long) {
    *reference = -1;
    return KERR_GENERIC;
}

long path_infoforopensysfile(sysfile** file, char* name, t_pathid* id) {
    *name = 0;
    *id = 0;
    if (!*file || (*file)->descriptor < 0)
        return KERR_GENERIC;
    // The system keeps a link for each open descriptor, such as /proc/self/fd/7 for descriptor 7,
    // that leads to the file's present path. A file that was renamed while open is thus found
    // under its new name.
    const std::string link = "/proc/self/fd/" + std::to_string((*file)->descriptor);
    char path[PATH_NAME_SIZE];
    // readlink writes no closing zero: one byte is held back for it.
    const ssize_t length = readlink(link.c_str(), path, sizeof path - 1);
    if (length <= 0)
        return KERR_GENERIC;
    path[length] = 0;
    return path_frompathname(absolute_name(path).c_str(), id, name);
}

// ---- Files

long path_deletefile(const char* name, t_pathid id) {
    return with_item(name, id, [](pathobject* folder, const char* leaf) {
        return zero_or_minus_one(pathobject_deletefile(folder, leaf));
    });
}

long path_renamefile(const char* name, t_pathid id, const char* newname) {
    return with_item(name, id, [&](pathobject* folder, const char* leaf) {
        return zero_or_minus_one(pathobject_renamefile(folder, leaf, newname));
    });
}

long path_copyfile(t_pathid fromid, const char* name, t_pathid toid, const char* newname) {
    // Only the source may be given as a path name with id 0. The target's id is looked up
    // directly, and newname goes on as it is.
    pathobject target;
    if (pathobject_frompath(&target, toid))
        return KERR_GENERIC;
    return with_item(name, fromid, [&](pathobject* folder, const char* leaf) {
        return zero_or_minus_one(pathobject_copyfile(folder, leaf, &target, newname));
    });
}

long path_movefile(t_pathid fromid, const char* name, t_pathid toid, const char* newname) {
    // As in path_copyfile, the target folder must be found before the source is touched.
    pathobject target;
    if (pathobject_frompath(&target, toid))
        return KERR_GENERIC;
    return with_item(name, fromid, [&](pathobject* folder, const char* leaf) {
        return zero_or_minus_one(pathobject_movefile(folder, leaf, &target, newname));
    });
}

long path_getfilemoddate(const char* name, t_pathid id, uint64_t* seconds) {
    // The order is created, modified, accessed, size. All have the same type, so the compiler
    // won't notice two that are swapped.
    return path_getfiledatesandsize(name, id, nullptr, seconds, nullptr, nullptr);
}

long path_getfilecreationdate(const char* name, t_pathid id, uint64_t* seconds) {
    return path_getfiledatesandsize(name, id, seconds, nullptr, nullptr, nullptr);
}

long path_getfilesize(const char* name, t_pathid id, uint64_t* size) {
    return path_getfiledatesandsize(name, id, nullptr, nullptr, nullptr, size);
}

long path_getfiledatesandsize(const char* name, t_pathid id, uint64_t* created, uint64_t* modified,
                              uint64_t* accessed, uint64_t* size) {
    // Cleared first, so that the results are 0 and not leftovers when the folder isn't found. Null
    // ones are passed over.
    for (uint64_t* each : {created, modified, accessed, size})
        if (each)
            *each = 0;
    return with_item(name, id, [&](pathobject* folder, const char* leaf) {
        return zero_or_minus_one(
            pathobject_getfiledatesandsize(folder, leaf, created, modified, accessed, size));
    });
}

long path_setfilemoddate(const char* name, t_pathid id, uint64_t seconds) {
    return with_item(name, id, [&](pathobject* folder, const char* leaf) {
        return pathobject_setfilemoddate(folder, leaf, seconds);
    });
}

long path_setfileinfo(const char* name, t_pathid id, const fileinfo* info) {
    return with_item(name, id, [&](pathobject* folder, const char* leaf) {
        return pathobject_setfileinfo(folder, leaf, info);
    });
}

static std::mutex s_existing_lock; // guards the next two
static std::string s_existing_name;
static t_pathid s_existing_path;

// Only keeps the pair; nothing is looked up, so the file needn't exist yet. A null name clears it.
void path_setexistingfile(const char* name, t_pathid id) {
    std::lock_guard hold(s_existing_lock);
    s_existing_name = name ? name : "";
    s_existing_path = id;
}

std::string path_getexistingfile() {
    std::string name, leaf;
    t_pathid id;
    {
        // Name and id are copied together, so they come from the same call. The search on disk
        // runs without the lock and doesn't hold up path_setexistingfile.
        std::lock_guard hold(s_existing_lock);
        name = s_existing_name;
        id = s_existing_path;
    }
    pathobject record;
    return !name.empty() && locate_item(name.c_str(), id, &record, leaf)
               ? pathobject_finditem(&record, leaf.c_str())
               : "";
}

// Files that are made of text may still be projects or themes: their suffix tells more.
static uint32_t type_by_suffix(const char* name, uint32_t type) {
    const auto is_text = [](uint32_t t) { return t == filetype("TEXT") || t == filetype("JSON"); };
    uint32_t own = 0;
    // The name is looked at only for the two text types. With TEXT, a suffix that stands for
    // another known type wins, while one that stands for JSON changes nothing, and neither does an
    // unknown one.
    return is_text(type) && fileformat_filetype_foldertest(name, 0, &own, nullptr, 0, 0, 0) &&
                   own && !is_text(own)
               ? own
               : type;
}

// Puts new content into a file through disk_replacecontent, which supplies the descriptor that
// write fills. The caller doesn't own that descriptor. Type 0 means that no creator is recorded.
long path_replacecontent(const char* name, t_pathid id, uint32_t type,
                         const std::function<long(int)>& write) {
    return with_item(name, id, [&](pathobject* folder, const char* leaf) {
        // An empty leaf would mean the folder itself, so it is refused like a path that can't be
        // formed.
        const std::string path = *leaf ? pathobject_itempath(folder, leaf) : "";
        if (path.empty())
            return (long)KERR_GENERIC;
        if (disk_isoriginal(path))
            return (long)DISK_READ_ONLY;
        filetags tags;
        tags.type = g_zub_notypeinfo ? 0 : type_by_suffix(leaf, type);
        tags.creator = type ? filetype("zub2") : 0;
        // Must be read before the content is replaced: the new file carries on the old one's date
        // of creation through its tags.
        pathobject_getfilecreationdate(folder, leaf, &tags.created); // 0 for a new file
        return disk_replacecontent(path, [&](int made) {
            filetags_write(made, tags);
            return write(made);
        });
    });
}

long path_overwritefile(const char* source, t_pathid id, const char* target, uint32_t type) {
    // Both names are taken with the same id, so equal ones mean the same file, and there is
    // nothing to copy.
    if (!strcmp(source, target))
        return KERR_NONE;
    sysfile* from = nullptr;
    if (const long code = path_opensysfile(source, id, &from, SYSFILE_READ)) {
        error("%s: error %ld renaming file", source, code);
        return code;
    }
    // Kept apart from the code below, so that the message can tell a failed copy from a target
    // that couldn't be made.
    long copied = KERR_NONE;
    const long code = path_replacecontent(target, id, type, [&](int made) {
        return copied = disk_copycontent(from->descriptor, made);
    });
    sysfile_close(from);
    if (copied)
        error("%s: error %ld renaming file", source, copied);
    else if (code == DISK_READ_ONLY)
        error("%s: file is read-only", target);
    else if (code)
        error("%s: error %ld creating file", target, code);
    return code;
}

void path_setpermanent() {
}

// ---- Folders

static bool is_excluded(_atomarray* excludes, const std::string& name) {
    long count = 0;
    atom* atoms = nullptr;
    if (excludes)
        atomarray_getatoms(excludes, &count, &atoms);
    // Without a list, the range runs from null to null and nothing is excluded.
    return std::any_of(atoms, atoms + count,
                       [&](const atom& each) { return name == atom_getsym(&each)->name; });
}

// Copies the content of one folder into the folder `name` inside another. Full copies that replace
// go to cocoa_utils_path_copyfolder; what remains here is merging, and copying without subfolders.
// After a failure here, newid holds 0.
long path_do_copyfolder(t_pathid fromid, t_pathid toid, const char* name, long subfolders,
                        t_pathid* newid, long merge, _atomarray* excludes) {
    if (subfolders && !merge)
        return cocoa_utils_path_copyfolder(fromid, toid, name, newid, excludes);
    if (newid)
        *newid = 0;
    pathobject from, to, made;
    if (!name || !*name || pathobject_frompath(&from, fromid) || pathobject_frompath(&to, toid))
        return KERR_GENERIC;
    const std::string source = pathobject_diskpath(&from);
    std::string target = pathobject_itempath(&to, name);
    if (source.empty() || target.empty())
        return KERR_GENERIC;
    // Where the content of that name lies now: the path of the folder found there, or the plain
    // path when there is none. pathobject_subfolder gives 0 when it finds one.
    const std::string old =
        pathobject_subfolder(&to, name, &made) ? target : pathobject_diskpath(&made);
    // Both directions matter. Copying /a/b into /a/b/c would meet its own output, and replacing
    // /a/b with a copy of /a/b/c would remove the source.
    if (disk_isinside(old, source) || disk_isinside(source, old))
        return KERR_GENERIC;
    struct stat status;
    if (!stat(target.c_str(), &status) && !S_ISDIR(status.st_mode))
        return KERR_GENERIC; // only a folder is replaced
    // A merge goes into the folder that was found, while a replacement takes the place of the name
    // itself.
    if (merge)
        target = old;

    // Without subfolders, every folder is refused, whatever its name. Excludes are compared with
    // the last part of the path, turned into the system's form of names.
    const auto wanted = [&](const std::string& below, bool folder) {
        return !(folder && !subfolders) &&
               !is_excluded(excludes, system_name(disk_lastname(below)));
    };
    const auto fill = [&](const std::string& folder) {
        return disk_copycontents(source, folder, wanted);
    };
    long code;
    if (!merge)
        code = disk_replacefolder(target, fill);
    else if (!(code = pathobject_createfolder(&to, name, &made, 0)))
        code = fill(target);
    // Mind the opposite senses: pathobject_fromdiskpath gives 0 when it fails, pathobject_frompath
    // when it succeeds.
    if (code || !pathobject_fromdiskpath(&made, target))
        return KERR_GENERIC;
    // Path ids are few, so one is taken only when the caller asks.
    if (newid)
        *newid = pathobject_genpath(&made);
    return KERR_NONE;
}

long path_copyfolder(t_pathid fromid, t_pathid toid, const char* name, long subfolders,
                     t_pathid* newid) {
    return path_do_copyfolder(fromid, toid, name, subfolders, newid, 0, nullptr);
}

long path_mergefolder(t_pathid fromid, t_pathid toid, const char* name, long subfolders,
                      t_pathid* newid) {
    return path_do_copyfolder(fromid, toid, name, subfolders, newid, 1, nullptr);
}

long path_deletefolder(t_pathid id, const char* name) {
    return cocoa_utils_path_deletefolder(id, name);
}

// ---- Temporary files

static std::mutex s_temporary_lock; // guards the list
static std::vector<std::pair<std::string, t_pathid>> s_temporary;

// Only thinks up a name and makes no file. The suffix may come with its dot or without: ".wav" and
// "wav" both end the name in ".wav". Fails when there is no temporary folder.
long path_tempfilename(const char* suffix, char* name, t_pathid* id) {
    while (*suffix == '.')
        ++suffix;
    *id = path_tempfolder();
    copy_filename(name, std::string(symbol_unique()->name) + "." + suffix);
    return *id ? KERR_NONE : KERR_GENERIC;
}

long path_copytotempfile(const char* name, t_pathid id, t_pathid* tempid, char* tempname) {
    *tempid = 0;
    *tempname = 0;
    sysfile *from = nullptr, *to = nullptr;
    // The source comes first, so that one that can't be read leaves nothing behind in the
    // temporary folder.
    if (path_opensysfile(name, id, &from, SYSFILE_READ))
        return KERR_GENERIC;
    // The outcome of this isn't checked: without information the type stays 0, and the copy is
    // made all the same.
    fileinfo info = {};
    with_item(name, id, [&](pathobject* folder, const char* leaf) {
        return pathobject_getfileinfo(folder, leaf, &info, nullptr, 0, 0);
    });
    char leaf[FILE_NAME_SIZE];
    path_namefrompathname(name, leaf);
    // The last dot counts, so "take.one.wav" gives ".wav".
    const char* dot = strrchr(leaf, '.');
    long code = path_tempfilename(dot ? dot : "", tempname, tempid);
    if (!code)
        code = path_createsysfile(tempname, *tempid, info.type, &to);
    if (!code) {
        {
            // Listed before the content is copied, so that path_deletetempfiles also removes a
            // file whose copying failed halfway.
            std::lock_guard hold(s_temporary_lock);
            s_temporary.emplace_back(tempname, *tempid);
        }
        code = sysfile_spoolcopy(from, to, 0);
        // Closed in either case. An error may show up only on closing, so its code counts too, but
        // it doesn't hide an earlier one from the copying.
        if (const long closed = sysfile_close(to); !code)
            code = closed;
    }
    sysfile_close(from);
    return zero_or_minus_one(code);
}

void path_deletetempfiles() {
    std::vector<std::pair<std::string, t_pathid>> files;
    {
        std::lock_guard hold(s_temporary_lock);
        // Swapping empties the list at once, so the lock isn't held while files are deleted. Files
        // added meanwhile wait for the next call, and one that can't be deleted isn't tried again.
        files.swap(s_temporary);
    }
    for (const auto& [name, id] : files)
        path_deletefile(name.c_str(), id);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
