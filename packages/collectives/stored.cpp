// What a collective has to put on disk: folders, plug-ins, and files that are read by their path.
#include "files/loading/startupfiles.h"
#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/pathobject.h"
#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "packages/bundleproperties.h"
#include "packages/collectives/record.h"
#include "packages/files.h"
#include "packages/pagefiles.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cstring>
#include <filesystem>
#include <string>
#include <sys/stat.h>
#include <utility>

namespace {

// Turns entries of a collective into files and folders below the temporary folder, for readers
// that need a real path. xpcoll_createtempfolder has to run first: it makes the shared folder in
// which xpcoll_temppath_forinstance makes one for a single collective. xpcoll_copyassets fills the
// extraction folder and then builds the path cache that xpcoll_filesearch_tempfolder asks, while
// xpcoll_ondisk writes one file on demand. Plug-ins go another way: xpcoll_extload finds the
// entry, writes a bundle to the shared folder unless one is there, and loads it from that folder.
constexpr uint32_t EXTERNAL = filetype("iLaX"), FOLDER = filetype("fold");
constexpr char SHARED[] = "zbt", ARCHIVED_FOLDER[] = "/zipfolder";

// Stays 0 when xpcoll_createtempfolder fails. xpcoll_temppath_forinstance then returns 0, and
// xpcoll_writemachoextern refuses it as a destination.
t_pathid s_shared; // where plug-ins of all collectives go; 0: no such folder

std::string path_text(t_pathid folder, const char* name = "") {
    char pathname[PATH_NAME_SIZE] = "";
    path_topotentialname(folder, name, pathname, 0);
    return pathname;
}

xpcentry* entry_called(xpcoll* x, const std::string& name) {
    return xpcoll_getnamedentry(x, gensym(name.c_str()));
}

// Without the suffix of plug-ins.
std::string stem_of(const char* name) {
    char text[FILE_NAME_SIZE];
    strncpy_zero(text, name, sizeof text);
    fileformat_stripsuffix(text, &EXTERNAL, 1);
    return text;
}

// Copies an entry into a file. Nothing is left of it when that fails.
long write_file(xpcoll* x, xpcentry* entry, const char* name, t_pathid folder) {
    sysfile *from = nullptr, *to = nullptr;
    // The entry is opened last, so a refusal because of the folder or the name leaves nothing
    // open.
    if (!folder || !is_plainname(name) || xpcoll_openentry(x, entry, &from))
        return KERR_GENERIC;
    long code = path_createsysfile(name, folder, 0, &to);
    if (code || !to) {
        cpost("error creating file '%s' in temporary folder '%s'\n", name,
              path_text(folder).c_str());
        // The entry is open by now and has to be closed on this way out, too.
        sysfile_close(from);
        return KERR_GENERIC;
    }
    // An entry of size 0 has nothing to copy: the end of its file is set to 0 instead.
    code = entry->size ? sysfile_spoolcopy(from, to, 0) : sysfile_seteof(to, 0);
    // The file is closed whatever the copy gave. A failure to close counts as well, since data may
    // not have reached the disk, but it doesn't replace an earlier code.
    if (const long closed = sysfile_close(to); !code)
        code = closed;
    sysfile_close(from);
    // Otherwise a later path_exists would take the half-written file for a whole one.
    if (code)
        path_deletefile(name, folder);
    return code ? KERR_GENERIC : KERR_NONE;
}

// Unpacks an archive that an entry holds, and takes the one item that is expected in it.
bool unpack(xpcoll* x, xpcentry* entry, const std::string& item, t_pathid destination) {
    // For the item "media" the entry is written as "media.zip" to the temporary folder and
    // unpacked beside the target. Then "media" is moved from there to its place, so the target
    // doesn't appear before it is complete.
    const t_pathid temporary = path_tempfolder();
    const std::string archive = item + ".zip";
    // write_file comes last, so a refused name or a missing entry writes nothing. A null entry is
    // normal here: callers ask for a name without knowing whether it is stored.
    if (!entry || !destination || !temporary || !is_plainname(item.c_str()) ||
        write_file(x, entry, archive.c_str(), temporary))
        return false;
    pathobject record;
    // Without a disk path the folder is empty, which stops the unpacking below.
    const std::string folder =
        pathobject_frompath(&record, destination) ? "" : pathobject_diskpath(&record);
    const std::string target = disk_join(folder, disk_name(item));
    const std::string beside = disk_besidename(target);
    // A step runs only when the one before it has succeeded. An archive without an item of the
    // expected name fails at the move.
    const bool unpacked = !folder.empty() &&
                          !archive_unzip(path_text(temporary, archive.c_str()).c_str(),
                                         absolute_name(beside).c_str()) &&
                          !disk_moveitem(disk_join(beside, disk_name(item)), target);
    // Both go, whether unpacking worked or not. After a success this also removes what the archive
    // held besides the item.
    disk_delete(beside);
    path_deletefile(archive.c_str(), temporary);
    return unpacked;
}

// --- The steps when a collective opens

template <class Wanted, class Do> void each_wanted(xpcoll* x, Wanted wanted, Do act) {
    // Entries are collected before the first is acted on, so that the walk doesn't depend on what
    // act does to the list. It mustn't free entries that are still to come.
    std::vector<xpcentry*> found;
    for (const linklistelem* e = x->entries->head; e; e = e->next)
        if (auto* const entry = (xpcentry*)e->thing; entry->name && wanted(entry))
            found.push_back(entry);
    for (xpcentry* const entry : found)
        act(entry);
}

// The name and the type decide together, and a failed lookup counts as no.
bool is_java(xpcentry* entry) {
    symbol* kind = nullptr;
    return !filekind_getname_fromfilename(entry->name->name, entry->type, &kind) &&
           kind == "java"_sym;
}

bool is_extracted(xpcentry* entry) {
    return entry->flags & XPCENTRY_FLAG_EXTRACT;
}

void xpcoll_extracttotempfolder(xpcoll* x, xpcentry* entry) {
    // A folder can't be written as one file. Plug-ins are left out while single_check() holds, and
    // xpcoll_extload doesn't load them then, either.
    if (entry->type == FOLDER || (entry->type == EXTERNAL && single_check()))
        return;
    if (x->extraction)
        write_file(x, entry, entry->name->name, x->extraction);
    else
        cpost("error getting temporary path for '%s'\n",
              *x->filename->name ? x->filename->name : "unknown");
}

// Adds a folder and, by calling itself, the folders in it that aren't filtered by name. The result
// tells whether this folder held anything. What the inner calls return isn't used, as an inner
// folder counts already.
bool xpcoll_buildpathcache_addfolder(pathcache_fast* cache, t_pathid folder) {
    bool any = false;
    // A folder that is in the cache isn't walked again, so the recursion can't go round in
    // circles.
    if (pathcache_fast_containsfolder(cache, folder) || pathcache_fast_addfolder(cache, folder))
        return false;
    walk_folder(folder, [&](const folderitem& item) {
        any = true;
        if (item.inner && !path_folder_filtered_by_name(item.name))
            xpcoll_buildpathcache_addfolder(cache, item.inner);
        return walk::past;
    });
    return any;
}

void xpcoll_buildpathcache(xpcoll* x) {
    // The field is emptied before the old cache is freed, so that x->cache doesn't point to a
    // freed object.
    object_free(std::exchange(x->cache, nullptr));
    x->cache = x->extraction ? pathcache_fast_new(0) : nullptr;
    if (x->cache && !xpcoll_buildpathcache_addfolder(x->cache, x->extraction))
        object_free(std::exchange(x->cache, nullptr)); // nothing to look through
}

// --- Plug-ins

// A plug-in that is stored in parts, in a new bundle folder.
bool write_bundle(xpcoll* x, const std::string& parts, const char* bundle, t_pathid folder) {
    // Parts named "foo" are looked up as "foo/executable", "foo/plist" and "foo/resource". The
    // program gets the name of the bundle without its suffix.
    const std::string stem = stem_of(bundle);
    xpcentry* const code = entry_called(x, parts + "/executable");
    xpcentry* const information = entry_called(x, parts + "/plist");
    xpcentry* const resource = entry_called(x, parts + "/resource");
    t_pathid contents = 0, program = 0, resources = 0;
    // The program is the one part that must be there. What goes wrong after this is posted or
    // skipped, and the bundle still counts as made.
    if (!code || path_createfolder(folder, "Contents", &contents) || !contents ||
        path_createfolder(contents, "MacOS", &program) ||
        write_file(x, code, stem.c_str(), program))
        return false;
    pathobject record;
    // The new file has to be executable: 0755 lets its owner write it, and everybody read and run
    // it.
    if (!pathobject_frompath(&record, program))
        chmod(pathobject_itempath(&record, stem.c_str()).c_str(), 0755);
    if (information) {
        if (write_file(x, information, "Info.plist", contents))
            error("%s: error opening Info.plist in collective", bundle);
        sysfile* mark = nullptr;
        // Eight characters, without the zero that ends the string.
        uint64_t size = 8;
        if (!path_createsysfile("PkgInfo", contents, 0, &mark) && mark) {
            sysfile_write(mark, &size, "iLaX????");
            sysfile_close(mark);
        }
    }
    std::string prefix = parts + "/resfile/";
    // The prefix is compared with lookupname below, not with the name as it is stored: "Foo" gives
    // "foo/resfile/".
    lower_string(prefix.data());
    xpcentry** files = nullptr;
    long count = 0;
    xpcoll_getmatchingentries(x, gensym(prefix.c_str()), &files, &count);
    // The folder is made only when something goes into it. If that fails, resources is 0 and the
    // writes below are skipped.
    if ((resource || count) && path_createfolder(contents, "Resources", &resources))
        resources = 0;
    if (resource && resources && write_file(x, resource, (stem + ".rsrc").c_str(), resources))
        error("%s: error opening Resource file in collective", bundle);
    for (long i = 0; i < count; ++i) {
        const std::string name = files[i]->lookupname->name;
        // "foo/resfile/icon.png" is written as "icon.png".
        if (resources && name.starts_with(prefix))
            write_file(x, files[i], name.substr(prefix.size()).c_str(), resources);
    }
    // Only the array is freed: the entries in it belong to the collective.
    sysmem_freeptr(files);
    return true;
}

// Unpacks a plug-in that is stored as an archive.
bool xpcoll_unzipmachoextern(xpcoll* x, const char* bundle, t_pathid destination) {
    // For a bundle with the stem "foo" this is "foo/zipfile". Without such an entry unpack returns
    // false, and xpcoll_writemachoextern turns to the separate parts.
    return unpack(x, entry_called(x, stem_of(bundle) + "/zipfile"), bundle, destination);
}

// A factory plug-in of another version gives way to the program's own.
long xpcoll_external_load(const char* name, t_pathid path, symbol* classname) {
    // A result of -1 starts a search for the plug-in outside of collectives. What is found there
    // is loaded if its own check gives something else; if not, the stored one is loaded after all.
    if (classfilename_verify_version(name, path, classname->name, 0) == -1) {
        char found[PATH_NAME_SIZE];
        t_pathid folder = 0;
        uint32_t type = 0;
        strncpy_zero(found, name, sizeof found);
        if (!locatefile_extended_flags(found, &folder, &type, &EXTERNAL, 1,
                                       LOCATE_NO_COLLECTIVES) &&
            classfilename_verify_version(found, folder, classname->name, 0) != -1)
            return external_bundleload(nullptr, found, classname->name, folder);
    }
    return external_bundleload(nullptr, name, classname->name, path);
}

} // namespace

std::string xpcentry_storedfolder(const xpcentry* entry) {
    // "media/zipfolder" gives "media". "a/b/zipfolder" gives nothing, because everything from the
    // first slash on has to match, and "/zipfolder" gives nothing because no folder name is left.
    const std::string name = entry->name ? entry->name->name : "";
    const size_t slash = name.find('/');
    return slash != name.npos && slash && name.substr(slash) == ARCHIVED_FOLDER
               ? name.substr(0, slash)
               : "";
}

// A page looks for what it shows beside it. Here files have nothing but their names.
static void write_shown(xpcoll* x, const char* page) {
    pathobject record;
    if (pathobject_frompath(&record, x->extraction))
        return;
    const std::string folder = pathobject_diskpath(&record);
    // For a page that shows "img/a.png", the entry "a.png" is written to "img" in the extraction
    // folder.
    files_ofpage(disk_join(folder, disk_name(page)), [&](const std::string& below) {
        const std::string name = system_name(disk_lastname(below)),
                          place = disk_foldername(disk_join(folder, below));
        xpcentry* const entry = entry_called(x, name);
        std::error_code failed;
        // This form reports an error instead of throwing. The code isn't read, as the id below
        // decides.
        if (entry)
            std::filesystem::create_directories(place, failed);
        if (const t_pathid id = entry ? pathid_fromdiskpath(place) : (t_pathid)0;
            id && !path_exists(id, name.c_str()))
            write_file(x, entry, name.c_str(), id);
    });
}

// Returns the folder in which the file lies now. It is 0 when the volume isn't that of a
// collective, when there is no extraction folder or no such entry, or when writing fails.
t_pathid xpcoll_ondisk(const char* name, t_pathid volume) {
    main_thread_only();
    xpcoll* const x = volume > 0 ? xpcoll_fromvolid(volume) : nullptr;
    xpcentry* const entry = x && x->extraction ? entry_called(x, name) : nullptr;
    if (!entry)
        return 0;
    // Only the first request writes; later ones get the folder at once. What a page shows comes
    // along with that first write.
    if (!path_exists(x->extraction, name)) {
        if (write_file(x, entry, name, x->extraction))
            return 0;
        if (is_webpage(name))
            write_shown(x, name);
    }
    return x->extraction;
}

// --- Folders

void xpcoll_createtempfolder() {
    const t_pathid temporary = path_tempfolder();
    // Cleared first, so that a failure below leaves 0 and not the folder of an earlier call.
    s_shared = 0;
    if (!temporary) {
        cpost("error locating temporary folder\n");
        return;
    }
    if (const long code = path_createnewfolder(temporary, SHARED, &s_shared)) {
        s_shared = 0;
        cpost("error %d creating folder '%s' in '%s'\n", (int)code, SHARED,
              path_text(temporary).c_str());
        return;
    }
    sysfile* file = nullptr;
    uint64_t size = 1;
    if (!path_createsysfile("oobo", s_shared, 0, &file) && file) {
        sysfile_write(file, &size, "");
        sysfile_close(file);
    } else {
        // This failure is only posted: the folder stays in use.
        cpost("could not write file in temporary folder '%s'\n", path_text(s_shared).c_str());
    }
}

t_pathid xpcoll_temppath_forinstance(xpcoll* x) {
    // "show.x" becomes "show_coll_" and a unique ending, so that two instances of one collective
    // don't share a folder. A dot at the very start isn't taken for the beginning of a suffix.
    std::string name = x->filename->name;
    if (const size_t dot = name.rfind('.'); dot != name.npos && dot)
        name.resize(dot);
    name += std::string("_coll_") + symbol_unique()->name;
    t_pathid folder = 0;
    // The folder is created after all other checks, so a refusal leaves none behind.
    return s_shared && x->volume && is_plainname(name.c_str()) &&
                   !path_createfolder(s_shared, name.c_str(), &folder)
               ? folder
               : (t_pathid)0;
}

void xpcoll_copyassets(xpcoll* x) {
    main_thread_only();
    const auto extract = [x](xpcentry* entry) { xpcoll_extracttotempfolder(x, entry); };
    // There are no resources here that could be installed.
    each_wanted(x, is_java, extract);
    each_wanted(
        x, [](xpcentry* entry) { return !xpcentry_storedfolder(entry).empty(); },
        [x](xpcentry* entry) {
            if (x->extraction)
                xpcoll_unzipfolder(x, xpcentry_storedfolder(entry).c_str(), x->extraction);
        });
    each_wanted(x, is_extracted, extract);
    // This has to come last, because the cache takes in what the steps above have put on disk.
    xpcoll_buildpathcache(x);
}

long xpcoll_filesearch_tempfolder(xpcoll* x, const char* name, t_pathid* path, uint32_t* type) {
    // There is no cache when there is no extraction folder or nothing in it; the file then counts
    // as not found.
    if (!x->cache)
        return KERR_GENERIC;
    char found[PATH_NAME_SIZE];
    strncpy_zero(found, name, sizeof found);
    return pathcache_fast_locatefile(x->cache, found, path, type, nullptr, 0) ? KERR_GENERIC
                                                                              : KERR_NONE;
}

long xpcoll_unzipfolder(xpcoll* x, const char* folder, t_pathid destination) {
    main_thread_only();
    // "media" asks for the entry "media/zipfolder" and expects an item "media" in its archive.
    return unpack(x, entry_called(x, std::string(folder) + ARCHIVED_FOLDER), folder, destination);
}

// --- Plug-ins

long xpcoll_writemachoextern(xpcoll* x, xpcentry* entry, const char* name, const char* bundle,
                             t_pathid destination, long setdate) {
    main_thread_only();
    if (!destination || !is_plainname(bundle))
        return KERR_GENERIC;
    // One that is there may be loaded: nothing is written over it.
    if (path_exists(destination, bundle))
        return KERR_NONE;
    bool made = xpcoll_unzipmachoextern(x, bundle, destination);
    pathobject record;
    if (!made && !pathobject_frompath(&record, destination)) {
        const std::string target = pathobject_itempath(&record, bundle);
        // The bundle is filled in the folder that disk_replacefolder hands over, and the returned
        // code tells it whether that is complete. The parts are found by name, while bundle is
        // what the result is called.
        made = !disk_replacefolder(target, [&](const std::string& folder) {
            return write_bundle(x, stem_of(name), bundle, pathid_fromdiskpath(folder))
                       ? (long)KERR_NONE
                       : (long)KERR_GENERIC;
        });
    }
    // A bundle that was there before has returned above and keeps its date.
    if (made && setdate && entry->date)
        path_setfilemoddate(bundle, destination, date_toutc(entry->date));
    return made ? KERR_NONE : KERR_GENERIC;
}

long xpcoll_copymachoextern(xpcoll*, xpcentry* entry, t_pathid destination) {
    main_thread_only();
    t_pathid folder = 0;
    // Copies the plug-in's folder from where it lies on disk, not out of the collective.
    return !destination || !entry->name || !is_plainname(entry->name->name) ||
                   path_getpath(entry->diskpath, entry->name->name, &folder) || !folder
               ? (long)KERR_GENERIC
               : path_copyfolder(folder, destination, entry->name->name, 1, nullptr);
}

long xpcentry_ismachosubfile(xpcentry* entry) {
    // The part may stand anywhere in the name, so "foo/resfile/icon.png" gives 1.
    // "media/zipfolder" gives 0, as it doesn't contain "/zipfile".
    for (const char* part : {"/zipfile", "/plist", "/resfile", "/resource", "/executable"})
        if (entry->name && strstr(entry->name->name, part))
            return 1;
    return 0;
}

// From the folder that all collectives share.
static long xpcoll_machoload(xpcoll* x, xpcentry* entry, const char* lowername, const char* name,
                             symbol* classname) {
    // Without a shared folder s_shared is 0, the writing fails, and nothing is loaded.
    return xpcoll_writemachoextern(x, entry, lowername, name, s_shared, 0)
               ? (long)KERR_GENERIC
               : xpcoll_external_load(name, s_shared, classname);
}

long xpcoll_extload(const char* name, symbol* classname, t_pathid volume) {
    if (volume < 0)
        return KERR_GENERIC;
    main_thread_only();
    xpcoll* const x = volume ? xpcoll_fromvolid(volume) : nullptr;
    // Volume 0 has no collective and so no entry, which ends in KERR_GENERIC like a name that
    // isn't stored.
    xpcentry* const entry =
        x && !single_check() ? xpcoll_gettypenamedentry(x, gensym(name), EXTERNAL) : nullptr;
    if (!entry)
        return KERR_GENERIC;
    std::string lower = name;
    lower_string(lower.data());
    // By the name it is stored with: patchers may write that in another case.
    return xpcoll_machoload(x, entry, lower.c_str(), entry->name->name, classname);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
