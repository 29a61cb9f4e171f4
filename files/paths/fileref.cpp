/*
 * Makes references to files and folders and answers questions about their names, types, dates and
 * sizes. fill starts from a path and reads status and tags at once, while fileref_fromentry takes
 * just what a folder listing offers and leaves the disk alone. What is still missing is looked up
 * when first asked for and kept in the reference, with flags that say what is known. So many of
 * the getters write to the reference, and they do so without a lock. An item is held as a folder
 * place and a name on disk; without a name, the reference is that folder itself.
 */
#include "files/paths/fileref.h"

#include "files/paths/diskname.h"
#include "files/paths/folderplace.h"
#include "files/paths/pathname.h"
#include "files/paths/pathobject.h"
#include "files/types/filetags.h"
#include "files/types/filetype.h"
#include "kernel/upcalls.h"
#include "zub/symbol.h"

#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>

static bool is_link(const std::string& path) {
    struct stat status;
    return !lstat(path.c_str(), &status) && S_ISLNK(status.st_mode);
}

// Reads dates and size; false when the file is gone.
static bool read_status(fileref* ref, const std::string& path) {
    struct statx status;
    // statx, as plain stat has no creation date. Links are described themselves; fill has resolved
    // them before if that was wanted.
    if (path.empty() || statx(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW,
                              STATX_BASIC_STATS | STATX_BTIME, &status))
        return false;
    const bool isfolder = S_ISDIR(status.stx_mode);
    // Where the file system keeps no creation date, that of the last change stands in.
    const auto& born = status.stx_mask & STATX_BTIME ? status.stx_btime : status.stx_mtime;
    // A date that came from the tags must not be overwritten by a later reading.
    if (!(ref->flags & FILEREF_CREATION_KNOWN))
        ref->created = born.tv_sec + SECONDS_TO_1970;
    ref->modified = status.stx_mtime.tv_sec + SECONDS_TO_1970;
    ref->accessed = status.stx_atime.tv_sec + SECONDS_TO_1970;
    ref->size = isfolder ? 0 : status.stx_size;
    // Only the folder bit is set anew; others, such as FILEREF_PACKAGE, survive.
    ref->flags =
        (ref->flags & ~FILEREF_FOLDER) | (isfolder ? FILEREF_FOLDER : 0) | FILEREF_DATES_KNOWN;
    return true;
}

static void use_tags(fileref* ref, const filetags& tags) {
    if (tags.created)
        ref->created = tags.created;
    // Set even if the tags hold no date: the one from the disk then stays, and the tags needn't be
    // read again for it.
    ref->flags |= FILEREF_CREATION_KNOWN;
}

// An entry that was just read is where it was: its folder needn't be looked for.
static std::string last_path(const fileref* ref) {
    const std::string& folder = place_lastpath(ref->ref.folder);
    // Relies on the last known path of the folder, which may be outdated; fileref_getdatesandsize
    // has a second way for that.
    return ref->ref.name ? disk_join(folder, ref->ref.name->name) : folder;
}

static long fill(fileref* ref, std::string path, bool resolve) {
    *ref = {};
    // A link that leads nowhere gives an empty path, which read_status refuses.
    if (resolve && is_link(path))
        path = disk_realpath(path);
    if (!read_status(ref, path) || !fsref_fromdiskpath(&ref->ref, path))
        return KERR_GENERIC;
    const bool isfolder = ref->flags & FILEREF_FOLDER;
    ref->type = isfolder ? filetype("fold") : 0;
    // Whether a folder is a package is left open until fileref_ispackage is asked. Files are never
    // one, whatever their suffix.
    ref->package = isfolder ? PACKAGE_UNKNOWN : PACKAGE_NO;
    if (!isfolder) {
        const filetags tags = filetags_read(path);
        ref->type = tags.type;
        ref->creator = tags.creator;
        use_tags(ref, tags);
    }
    return KERR_NONE;
}

void fileref_fromentry(fileref* ref, folderplace* folder, t_pathid parent, const char* diskname,
                       bool isfolder) {
    *ref = {};
    ref->flags = isfolder ? FILEREF_FOLDER : 0;
    ref->parent = parent;
    ref->ref = {folder, gensym(diskname)};
    // Few names hold ":" or "\". The others use one symbol for both forms.
    ref->name = strpbrk(diskname, ":\\") ? gensym(system_name(diskname).c_str()) : ref->ref.name;
    ref->type = isfolder ? filetype("fold") : 0;
    ref->package = isfolder ? PACKAGE_UNKNOWN : PACKAGE_NO;
}

void fileref_followlink(fileref* ref) {
    fileref target;
    // When the link leads nowhere, the reference stays as it was and describes the link.
    if (fill(&target, last_path(ref), true))
        return;
    // Type, size and dates now come from the target, but the item keeps the name and parent under
    // which it was listed.
    target.name = ref->name;
    target.parent = ref->parent;
    *ref = target;
}

static long fill_from_name(fileref* ref, const char* pathname, bool resolve) {
    std::string path;
    // The order matters: the name becomes a path on disk, its spelling is corrected to what
    // exists, and only then is the item read.
    if (!pathname_todisk(pathname, path) || !disk_findpath(path) || fill(ref, path, resolve))
        return KERR_GENERIC;
    // fill resolved links in its own copy of the path, so a link "a" to "b" is still called "a",
    // in the spelling on disk.
    ref->name = gensym(system_name(disk_lastname(path)).c_str());
    return KERR_NONE;
}

long fileref_fromstring(fileref* ref, const char* pathname) {
    return fill_from_name(ref, pathname, true);
}

long fileref_fromstring_no_alias_resolution(fileref* ref, const char* pathname) {
    return fill_from_name(ref, pathname, false);
}

long fileref_fromdiskpath(fileref* ref, const std::string& path) {
    return fill(ref, path, true);
}

long fileref_fromfsref(fileref* ref, const fsref* from) {
    return fileref_fromdiskpath(ref, fsref_diskpath(*from));
}

long fileref_fromfsref_no_alias_resolution(fileref* ref, const fsref* from) {
    return fill(ref, fsref_diskpath(*from), false);
}

long fileref_frompath(fileref* ref, t_pathid id, const char* name) {
    // Without a folder, `name` is a whole path name; otherwise it is looked up from the folder
    // `id`.
    if (!id)
        return fileref_fromstring(ref, name);
    pathobject record;
    return pathobject_frompath(&record, id) || pathobject_getfileref_name(&record, ref, name)
               ? KERR_GENERIC
               : KERR_NONE;
}

long fileref_resolvealias(fileref* ref, long chains, long* isfolder, long* wasalias) {
    const std::string path = fsref_diskpath(ref->ref);
    struct stat status;
    if (path.empty() || lstat(path.c_str(), &status))
        return KERR_GENERIC;
    // Success without touching `isfolder` or `wasalias`, so callers must set both beforehand.
    // Unlike fileref_followlink, a resolved link takes on the name of its target.
    if (!S_ISLNK(status.st_mode))
        return KERR_NONE;
    fileref target;
    if (fill(&target, path, true))
        return KERR_GENERIC;
    *ref = target;
    *isfolder = fileref_isfolder(ref);
    *wasalias = 1;
    return KERR_NONE;
}

void fileref_tofsref(const fileref* ref, fsref* to) {
    *to = ref->ref;
}

long fileref_getname(fileref* ref, char* name) {
    // References made from a path on disk have no name yet; it is worked out here once and kept.
    if (!ref->name) {
        const std::string path = fsref_diskpath(ref->ref);
        if (path.empty()) {
            *name = 0;
            return KERR_GENERIC;
        }
        ref->name = gensym(system_name(disk_lastname(path)).c_str());
    }
    copy_filename(name, ref->name->name);
    return KERR_NONE;
}

long fileref_isfolder(const fileref* ref) {
    // Only the mark of fileref_forcepackage makes a folder count as a file here. A package suffix
    // alone doesn't.
    return ref->flags & FILEREF_FOLDER && !(ref->flags & FILEREF_PACKAGE);
}

void fileref_forcepackage(fileref* ref, long on) {
    if (on)
        ref->flags |= FILEREF_PACKAGE;
    else
        ref->flags &= ~FILEREF_PACKAGE;
}

static uint32_t package_type(const char* suffix) {
    // Exact comparison is enough, as package_suffix returns its own lower-case text. These two
    // types are fixed; for the other suffixes a registered type goes before the general ones
    // below.
    if (!strcmp(suffix, ".zbo"))
        return filetype("iLaX");
    if (!strcmp(suffix, ".component"))
        return filetype("AUpi");
    if (const uint32_t registered = fileformat_suffixtotype(suffix))
        return registered;
    return !strcmp(suffix, ".app")         ? filetype("APPL")
           : !strcmp(suffix, ".framework") ? filetype("FMWK")
                                           : filetype("BNDL");
}

long fileref_ispackage(fileref* ref) {
    // Decided once by the suffix, and the type is set along with it. Taking away the forced mark
    // later doesn't change this part of the answer.
    if (ref->package == PACKAGE_UNKNOWN) {
        char name[FILE_NAME_SIZE];
        const char* suffix = fileref_getname(ref, name) ? nullptr : package_suffix(name);
        ref->package = suffix ? PACKAGE_YES : PACKAGE_NO;
        if (suffix)
            ref->type = package_type(suffix);
    }
    return ref->flags & FILEREF_PACKAGE || ref->package == PACKAGE_YES;
}

uint32_t fileref_getfiletype(fileref* ref, long sniff) {
    // The first call decides: a later one with another `sniff` gets the same type.
    if (ref->flags & FILEREF_TYPE_KNOWN)
        return ref->type;
    if (ref->flags & FILEREF_FOLDER) {
        // For a package with a known suffix, fileref_ispackage has set the type already.
        if (!fileref_ispackage(ref))
            ref->type = filetype("fold");
    } else {
        char name[FILE_NAME_SIZE];
        uint32_t type = 0;
        // Type 0 means that the name or the format couldn't be found out, and this is remembered
        // as well.
        if (fileref_getname(ref, name) ||
            !fileformat_filetype_foldertest(name, fileref_getparentpath(ref), &type, nullptr, 0,
                                            sniff, 0))
            type = 0;
        ref->type = type;
    }
    ref->flags |= FILEREF_TYPE_KNOWN;
    return ref->type;
}

long fileref_getparent(fileref* ref, pathobject* record) {
    // From the cheapest way to the dearest: the known id, then the folder that holds the named
    // entry. The last is for a reference that is a folder itself, whose parent must be looked up.
    if (ref->parent)
        return pathobject_frompath(record, ref->parent);
    if (ref->ref.name) {
        *record = {ref->ref.folder->id.load(), {ref->ref.folder, nullptr}};
        return KERR_NONE;
    }
    const pathobject itself{0, ref->ref};
    return pathobject_getparent(&itself, record);
}

t_pathid fileref_getparentpath(fileref* ref) {
    pathobject parent;
    // Kept for the next call. The result is 0 when the parent can't be found.
    if (!ref->parent && !fileref_getparent(ref, &parent))
        ref->parent = pathobject_genpath(&parent);
    return ref->parent;
}

long fileref_getdatesandsize(fileref* ref, uint64_t* modified, uint64_t* accessed,
                             uint64_t* created, uint64_t* size) {
    // Cleared first, so that callers get zeros on failure and for a null reference. Each pointer
    // may be null.
    for (uint64_t* each : {modified, accessed, created, size})
        if (each)
            *each = 0;
    if (!ref)
        return KERR_NONE;
    // The last known path is tried first, as it needs no search. If nothing is there any more,
    // fsref_diskpath looks for the item.
    if (!(ref->flags & FILEREF_DATES_KNOWN) && !read_status(ref, last_path(ref)) &&
        !read_status(ref, fsref_diskpath(ref->ref)))
        return KERR_GENERIC;
    // Tags cost another reading of the file, so they wait until the creation date is wanted.
    if (created && !(ref->flags & (FILEREF_CREATION_KNOWN | FILEREF_FOLDER)))
        use_tags(ref, filetags_read(last_path(ref)));
    if (modified)
        *modified = ref->modified;
    if (accessed)
        *accessed = ref->accessed;
    if (created)
        *created = ref->created;
    if (size)
        *size = ref->size;
    return KERR_NONE;
}

long fileref_getdates(fileref* ref, uint64_t* modified, uint64_t* accessed, uint64_t* created) {
    return fileref_getdatesandsize(ref, modified, accessed, created, nullptr);
}

long fileref_getsize(fileref* ref, uint64_t* size) {
    return fileref_getdatesandsize(ref, nullptr, nullptr, nullptr, size);
}

static timespec to_timespec(const uint64_t* seconds) {
    // Turns the shift of read_status round. A null pointer becomes UTIME_OMIT, which leaves that
    // date on disk alone.
    return seconds ? timespec{(time_t)(*seconds - SECONDS_TO_1970), 0} : timespec{0, UTIME_OMIT};
}

long fileref_setdates(fileref* ref, const uint64_t* modified, const uint64_t* accessed,
                      const uint64_t* created) {
    const std::string path = fsref_diskpath(ref->ref);
    // utimensat expects the date of access first, then that of the last change.
    const timespec dates[] = {to_timespec(accessed), to_timespec(modified)};
    if (path.empty() || utimensat(AT_FDCWD, path.c_str(), dates, 0))
        return KERR_GENERIC;
    if (accessed && created) {
        // The system call can't set a creation date, so it goes into the tags. They are read first
        // to keep the type and creator.
        filetags tags = filetags_read(path);
        tags.created = *created;
        filetags_write(path, tags);
        use_tags(ref, tags);
    }
    // Reads back what the file system stored, which may be coarser than what was asked for.
    return read_status(ref, path) ? KERR_NONE : KERR_GENERIC;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
