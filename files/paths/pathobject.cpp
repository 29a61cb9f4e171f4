/*
 * Turns a folder record and an item name into a disk path, then runs the system calls on that
 * path. pathobject_itempath takes the name as written and pathobject_finditem looks for an
 * existing item; nearly every operation starts with one of the two, and an empty string from
 * either means failure. The way back is pathobject_fromdiskpath, which makes a record from a path.
 * Records hold a folder's place and perhaps its identifier, so paths are worked out afresh for
 * each call. Failures travel as error codes, and several functions are thin wrappers that pass
 * null for what they don't want.
 */
#include "files/paths/pathobject.h"

#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/fileref.h"
#include "files/paths/folderplace.h"
#include "files/paths/pathfiles.h"
#include "files/paths/pathname.h"
#include "files/types/filetags.h"
#include "files/types/filetype.h"
#include "system/diskfile.h"
#include "system/sysfile.h"
#include "zub/symbol.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

short g_zub_notypeinfo;

// ---- Paths of the operating system

std::string fsref_diskpath(const fsref& ref) {
    if (!ref.folder)
        return {};
    const std::string folder = place_getpath(ref.folder);
    // An empty folder path is passed on as it is, so that a name is never joined to a folder that
    // is gone.
    return folder.empty() || !ref.name ? folder : disk_join(folder, ref.name->name);
}

bool fsref_fromdiskpath(fsref* ref, const std::string& path) {
    struct stat status;
    // With lstat, a link to a folder counts as an item with a name and not as a folder.
    if (lstat(path.c_str(), &status))
        return false;
    const bool folder = S_ISDIR(status.st_mode);
    // A folder fills `folder` alone, with a null name. Anything else is split: "/a/b.txt" becomes
    // the place of "/a" and the symbol "b.txt".
    ref->folder = place_offolder(folder ? path : disk_foldername(path));
    ref->name = folder ? nullptr : gensym(disk_lastname(path).c_str());
    return ref->folder;
}

std::string pathobject_diskpath(const pathobject* record) {
    return fsref_diskpath(record->ref);
}

static bool is_empty(const char* name) {
    return !name || !*name;
}

std::string pathobject_itempath(const pathobject* record, const char* name) {
    const std::string folder = pathobject_diskpath(record);
    if (is_empty(name) || folder.empty())
        return folder;
    const std::string written = disk_name(name);
    // A name that can't be a file name gives an empty path, which callers take as an error.
    return disk_isfilename(written) ? disk_join(folder, written) : "";
}

std::string pathobject_finditem(const pathobject* record, const char* name) {
    const std::string folder = pathobject_diskpath(record);
    if (is_empty(name) || folder.empty())
        return folder;
    std::string written = disk_name(name);
    // The item may be spelled differently on the disk, so the result can differ from that of
    // pathobject_itempath for the same name.
    return disk_findname(folder, written) ? disk_join(folder, written) : "";
}

bool pathobject_fromdiskpath(pathobject* record, const std::string& path) {
    // The record is written only after the place is found. The in-place functions rely on this: on
    // failure, their record keeps its old folder. The identifier is copied from the place and may
    // still be 0.
    folderplace* place = path.empty() ? nullptr : place_offolder(path);
    if (!place)
        return false;
    *record = {place->id.load(), {place, nullptr}};
    return true;
}

t_pathid pathid_fromdiskpath(const std::string& path) {
    pathobject record;
    return pathobject_fromdiskpath(&record, path) ? pathobject_genpath(&record) : (t_pathid)0;
}

// ---- Records

long pathobject_frompath(pathobject* record, t_pathid id) {
    // Identifier 0 stands for the default folder here, because path_indexlookup replaces it.
    const pathobject* known = path_indexlookup(id);
    if (!known)
        return KERR_GENERIC;
    *record = *known;
    return KERR_NONE;
}

long pathobject_fromstring(pathobject* record, const char* pathname) {
    std::string path;
    // pathname_todisk also accepts what doesn't exist, so disk_findpath has to confirm the path
    // before a record is made.
    return pathname_todisk(pathname, path) && disk_findpath(path) &&
                   pathobject_fromdiskpath(record, path)
               ? KERR_NONE
               : KERR_GENERIC;
}

long pathobject_fromfsref(pathobject* record, const fsref* ref) {
    // Going by way of the path, and not copying the ref, also gets the record the identifier that
    // the place may have.
    return pathobject_fromdiskpath(record, fsref_diskpath(*ref)) ? KERR_NONE : KERR_GENERIC;
}

void pathobject_tofsref(const pathobject* record, fsref* ref) {
    *ref = record->ref;
}

long pathobject_tostring(pathobject* record, char* pathname) {
    return pathobject_topotentialname(record, nullptr, pathname, 0);
}

long pathobject_equal(const pathobject* a, const pathobject* b) {
    // Identifiers aren't compared, as one record may still have 0 where the other knows its
    // number.
    return a->ref.folder == b->ref.folder;
}

long pathobject_isroot(const pathobject* record) {
    const std::string path = pathobject_diskpath(record);
    // Read this as an error code and not as a yes or no: an ordinary folder gives KERR_NONE.
    return path.empty() || path == "/" ? KERR_GENERIC : KERR_NONE;
}

long pathobject_getname(pathobject* record, char* name) {
    const std::string path = pathobject_diskpath(record);
    copy_filename(name, system_name(disk_lastname(path)));
    return *name ? KERR_NONE : KERR_GENERIC;
}

long pathobject_getparent(const pathobject* record, pathobject* parent) {
    const std::string path = pathobject_diskpath(record);
    // The size test stops both the empty path of a missing folder and "/", which has no parent.
    return path.size() > 1 && pathobject_fromdiskpath(parent, disk_foldername(path)) ? KERR_NONE
                                                                                     : KERR_GENERIC;
}

long pathobject_getparent_inplace(pathobject* record) {
    // Source and target may be the same record, since the path is a separate string by the time
    // the record is overwritten.
    return pathobject_getparent(record, record);
}

long pathobject_subfolder(const pathobject* record, const char* name, pathobject* folder) {
    // An empty name must be refused first: pathobject_finditem would answer with the folder
    // itself, and the folder would become its own subfolder.
    return !is_empty(name) && pathobject_fromdiskpath(folder, pathobject_finditem(record, name))
               ? KERR_NONE
               : KERR_GENERIC;
}

long pathobject_subfolder_inplace(pathobject* record, const char* name) {
    return pathobject_subfolder(record, name, record);
}

// ---- What is known about files

long pathobject_getfileref_name(pathobject* record, fileref* ref, const char* name) {
    const std::string path = pathobject_finditem(record, name);
    if (fileref_fromdiskpath(ref, path))
        return KERR_GENERIC;
    // With an empty name the ref describes the folder itself and stays as fileref_fromdiskpath
    // filled it.
    if (!is_empty(name)) {
        // The name comes from the path that was found, not from the argument, whose spelling may
        // differ.
        ref->name = gensym(system_name(disk_lastname(path)).c_str());
        ref->parent = pathobject_genpath(record);
    }
    return KERR_NONE;
}

long item_getinfo(const std::string& path, const char* name, t_pathid folder, fileinfo* info,
                  const uint32_t* types, short count, long sniff) {
    *info = {};
    struct stat status;
    // stat follows links, so a link whose target is missing fails here, and a link to a folder is
    // reported as a folder below, without the alias flag.
    if (path.empty() || stat(path.c_str(), &status))
        return KERR_GENERIC;
    if (S_ISDIR(status.st_mode)) {
        fileref ref;
        if (fileref_fromdiskpath(&ref, path))
            return KERR_GENERIC;
        info->flags = FILEINFO_FOLDER | (fileref_ispackage(&ref) ? FILEINFO_PACKAGE : 0);
        info->type = fileref_getfiletype(&ref, 0);
        return KERR_NONE;
    }
    // The second look is at the link itself. From here on `status` describes the link and no
    // longer its target.
    if (!lstat(path.c_str(), &status) && S_ISLNK(status.st_mode))
        info->flags = FILEINFO_ALIAS;
    const filetags tags = filetags_read(path);
    info->creator = tags.creator;
    // A stored type counts only if the caller's list admits it. Otherwise it becomes 0 and the
    // test by name and folder below chooses one, while the stored creator is kept.
    info->type = typelist_included(tags.type, types, count) ? tags.type : 0;
    if (!info->type)
        fileformat_filetype_foldertest(name, folder, &info->type, types, count, sniff, 0);
    return KERR_NONE;
}

long pathobject_getfileinfo(pathobject* record, const char* name, fileinfo* info,
                            const uint32_t* types, short count, long sniff) {
    // Asking for information can give the folder an identifier, which is why the record isn't
    // const.
    return item_getinfo(pathobject_finditem(record, name), name, pathobject_genpath(record), info,
                        types, count, sniff);
}

long pathobject_setfileinfo(const pathobject* record, const char* name, const fileinfo* info) {
    const std::string path = pathobject_itempath(record, name);
    struct stat status;
    if (path.empty() || stat(path.c_str(), &status))
        return KERR_GENERIC;
    // The tags are read first so that those not set here, such as the creation date, survive the
    // writing.
    filetags tags = filetags_read(path);
    tags.type = info->type;
    tags.creator = info->creator;
    return filetags_write(path, tags) ? KERR_NONE : KERR_GENERIC;
}

long pathobject_parse(const char* pathname, pathobject* record, char* name, long noalias) {
    *name = 0;
    std::string path;
    if (!pathname_todisk(pathname, path) || !disk_findpath(path))
        return KERR_GENERIC;
    struct stat status;
    // Bit 0 of `noalias` keeps a link as it is. It then isn't a directory for the lstat below, so
    // it comes out as a name in its folder.
    if (!(noalias & 1) && !lstat(path.c_str(), &status) && S_ISLNK(status.st_mode))
        path = disk_realpath(path);
    if (lstat(path.c_str(), &status))
        return KERR_GENERIC;
    // A package is a directory on the disk but is treated as a file: the record gets the folder
    // around it, and `name` gets the package. For a plain folder `name` stays empty.
    const bool isfolder = S_ISDIR(status.st_mode) && !package_suffix(path);
    if (!pathobject_fromdiskpath(record, isfolder ? path : disk_foldername(path)))
        return KERR_GENERIC;
    if (!isfolder)
        copy_filename(name, system_name(disk_lastname(path)));
    return KERR_NONE;
}

long pathobject_getfiledatesandsize(const pathobject* record, const char* name, uint64_t* created,
                                    uint64_t* modified, uint64_t* accessed, uint64_t* size) {
    // Each pointer may be null. Zeroing comes before anything can fail, so callers find 0 and no
    // stray value after an error.
    for (uint64_t* each : {created, modified, accessed, size})
        if (each)
            *each = 0;
    fileref ref;
    if (fileref_fromdiskpath(&ref, pathobject_finditem(record, name)))
        return KERR_GENERIC;
    // The order of the dates differs here: modified, accessed, created. All are uint64_t pointers,
    // so the compiler wouldn't notice a mix-up.
    return fileref_getdatesandsize(&ref, modified, accessed, created, size);
}

long pathobject_getmoddate(const pathobject* record, uint64_t* seconds) {
    return pathobject_getfilemoddate(record, nullptr, seconds);
}

long pathobject_getfilemoddate(const pathobject* record, const char* name, uint64_t* seconds) {
    return pathobject_getfiledatesandsize(record, name, nullptr, seconds, nullptr, nullptr);
}

long pathobject_getfilecreationdate(const pathobject* record, const char* name, uint64_t* seconds) {
    return pathobject_getfiledatesandsize(record, name, seconds, nullptr, nullptr, nullptr);
}

long pathobject_getfilesize(const pathobject* record, const char* name, uint64_t* size) {
    return pathobject_getfiledatesandsize(record, name, nullptr, nullptr, nullptr, size);
}

long pathobject_setfilemoddate(const pathobject* record, const char* name, uint64_t seconds) {
    const std::string path = pathobject_itempath(record, name);
    // The first entry is the access time, left alone by UTIME_OMIT; the second is the modification
    // time. The system counts from 1970, so `seconds` equal to SECONDS_TO_1970 is stored as 0.
    const timespec dates[] = {{0, UTIME_OMIT}, {(time_t)(seconds - SECONDS_TO_1970), 0}};
    return path.empty() || utimensat(AT_FDCWD, path.c_str(), dates, 0) ? KERR_GENERIC : KERR_NONE;
}

// ---- Opening and creating

static long open_at(const std::string& path, int flags, sysfile** file) {
    *file = nullptr;
    if (path.empty())
        return KERR_GENERIC;
    struct stat info;
    if (flags == O_RDONLY && !stat(path.c_str(), &info) && S_ISFIFO(info.st_mode))
        return KERR_GENERIC; // it would wait until somebody writes, perhaps for ever
    const int descriptor = disk_open(path, flags);
    // A negative descriptor is already the error code for the caller.
    if (descriptor < 0)
        return descriptor;
    *file = sysfile_new(descriptor);
    // O_EXCL proves that this call made the file, so removing it can't cost anybody an older one.
    if (!*file && flags & O_EXCL)
        unlink(path.c_str()); // nobody gets the new file
    return *file ? KERR_NONE : KERR_OUT_OF_MEMORY;
}

long pathobject_openfile(const pathobject* record, const char* name, sysfile** file,
                         long permission) {
    // Going through open_at with an empty path also sets `*file` to null.
    if (is_empty(name))
        return open_at("", O_RDONLY, file);
    if (permission == SYSFILE_READ)
        return open_at(pathobject_finditem(record, name), O_RDONLY, file);
    // Whoever writes "verse" must not hit "Verse".
    const long code = open_at(pathobject_itempath(record, name), O_RDWR, file);
    // Permission 0 tries writing first and settles for reading after any error. If only "Verse"
    // exists on a disk where case counts, asking for "verse" opens "Verse" for reading only.
    return code && !permission // whatever is allowed
               ? open_at(pathobject_finditem(record, name), O_RDONLY, file)
               : code;
}

static void tag_new_file(int descriptor, uint32_t type) {
    filetags tags;
    // The switch suppresses only the type passed in: the creator is still set, and an existing
    // file's tags still replace both.
    if (!g_zub_notypeinfo)
        tags.type = type;
    tags.creator = type ? filetype("zub2") : 0;
    // When the file is written in place of an existing one, it takes over that file's tags and
    // creation date, provided the dates can be read. For "zubb" the creator is set anew, but the
    // type remains the older file's.
    if (const std::string model = path_getexistingfile(); !model.empty()) {
        uint64_t created;
        fileref ref;
        if (!fileref_fromdiskpath(&ref, model) &&
            !fileref_getdates(&ref, nullptr, nullptr, &created)) {
            tags = filetags_read(model);
            tags.created = created;
            if (type == filetype("zubb"))
                tags.creator = filetype("zub2");
        }
    }
    filetags_write(descriptor, tags);
}

long pathobject_createfile(const pathobject* record, const char* name, sysfile** file,
                           uint32_t type) {
    const std::string path = is_empty(name) ? "" : pathobject_itempath(record, name);
    // O_EXCL tells a new file from an old one, and only a new one gets tags.
    const long code = open_at(path, O_RDWR | O_CREAT | O_EXCL, file);
    // Without O_TRUNC the old contents stay. O_CREAT is still needed for a link whose target
    // doesn't exist: O_EXCL refuses the link, and this second call creates the target.
    if (code == DISK_EXISTS)
        return open_at(path, O_RDWR | O_CREAT, file); // through a link, too
    if (!code)
        tag_new_file((*file)->descriptor, type);
    return code;
}

// ---- Changing folders

long pathobject_renamefile(const pathobject* record, const char* name, const char* newname) {
    // Without this test an empty name would stand for the folder itself, and that would be
    // renamed.
    const std::string from = is_empty(name) ? "" : pathobject_itempath(record, name);
    const std::string to = is_empty(newname) ? "" : pathobject_itempath(record, newname);
    if (from.empty() || to.empty())
        return KERR_GENERIC;
    struct stat file, other;
    if (lstat(from.c_str(), &file))
        return disk_error(errno);
    // Another file would be lost. Where case doesn't count, it may be the same one.
    if (!lstat(to.c_str(), &other) && (other.st_ino != file.st_ino || other.st_dev != file.st_dev))
        return DISK_EXISTS;
    return disk_moveitem(from, to);
}

long pathobject_deletefile(const pathobject* record, const char* name) {
    const std::string path = is_empty(name) ? "" : pathobject_itempath(record, name);
    if (path.empty())
        return KERR_GENERIC;
    // Where unlink refuses a folder with EISDIR, rmdir gets its turn, and it removes only an empty
    // one. The code returned below then belongs to rmdir.
    if (!unlink(path.c_str()) || (errno == EISDIR && !rmdir(path.c_str())))
        return KERR_NONE;
    return disk_error(errno);
}

static long between_folders(long (*work)(const std::string&, const std::string&),
                            const pathobject* record, const char* name,
                            const pathobject* destination, const char* newname) {
    if (is_empty(name))
        return KERR_GENERIC;
    const std::string from = pathobject_itempath(record, name);
    // An empty new name keeps the old one, so copying or moving to another folder needs only
    // `name`.
    const std::string to = pathobject_itempath(destination, is_empty(newname) ? name : newname);
    return from.empty() || to.empty() ? (long)KERR_GENERIC : work(from, to);
}

long pathobject_copyfile(const pathobject* record, const char* name, const pathobject* destination,
                         const char* newname) {
    return between_folders(disk_copyitem, record, name, destination, newname);
}

long pathobject_movefile(const pathobject* record, const char* name, const pathobject* destination,
                         const char* newname) {
    return between_folders(disk_moveitem, record, name, destination, newname);
}

long pathobject_createfolder(const pathobject* record, const char* name, pathobject* folder,
                             long replace) {
    if (is_empty(name))
        return KERR_GENERIC;
    // Without `replace`, an existing subfolder in any spelling counts as success: its contents
    // stay and `folder` receives it.
    if (!replace && !pathobject_subfolder(record, name, folder))
        return KERR_NONE;
    const std::string path = pathobject_itempath(record, name);
    if (path.empty())
        return KERR_GENERIC;
    struct stat status;
    // lstat limits the deletion to a real folder. A file or a link of this name is left alone, and
    // mkdir then fails because the name is taken.
    if (replace && !lstat(path.c_str(), &status) && S_ISDIR(status.st_mode))
        if (const long code = disk_delete(path))
            return code;
    if (mkdir(path.c_str(), 0777))
        return disk_error(errno);
    return pathobject_fromdiskpath(folder, path) ? KERR_NONE : KERR_GENERIC;
}

long pathobject_topotentialname(const pathobject* record, const char* name, char* pathname,
                                long mustexist) {
    // `mustexist` chooses between an existing item in its spelling on the disk and a name that may
    // be yet to be created.
    const std::string path =
        mustexist ? pathobject_finditem(record, name) : pathobject_itempath(record, name);
    const bool fits = fit_pathname(pathname, path.empty() ? "" : absolute_name(path));
    // The path is tested again because an empty string may well fit the buffer and would then pass
    // for success.
    return fits && !path.empty() ? KERR_NONE : KERR_GENERIC;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
