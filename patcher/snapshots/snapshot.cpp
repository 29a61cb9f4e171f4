/*
 * Reads the descriptive entries of a snapshot dictionary and resolves its "fileref" entry to a
 * real file that can be found, deleted or read for its state. Lookups begin at the folder and file
 * name in the reference; a collective is asked only after that fails, and deletion stays with the
 * disk. The rest chooses destinations: a folder, a free file name, or what the user picks in a
 * dialog. File ids are hashes of location, origin and position, so the same three lead to the same
 * id again.
 */
#include "patcher/snapshots/snapshot.h"

#include "browser/search/filedatabase.h"
#include "files/userfolders/productfolder.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "kernel/upcalls.h"
#include "packages/project.h"
#include "zub/dictionary.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/signedtext.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <string>

static constexpr char suffix[] = ".zubsnap";
static constexpr long longest = 2047; // of the texts that are put together here

// A missing dictionary, a missing key and a null value all come back as ps_, so callers can
// compare with it and use its name without a null check.
static symbol* text_under(_dictionary* d, symbol* key) {
    symbol* text = ps_;
    if (d)
        dictionary_getdefsym(d, key, &text, ps_);
    return text ? text : ps_;
}

// What a snapshot says of itself.

symbol* snapshot_getname(_dictionary* d) {
    main_thread_only();
    return text_under(d, "name"_sym);
}

void snapshot_setname(_dictionary* d, symbol* name) {
    main_thread_only();
    dictionary_appendsym(d, "name"_sym, name);
}

symbol* snapshot_getorigin(_dictionary* d) {
    main_thread_only();
    return text_under(d, "origin"_sym);
}

symbol* snapshot_gettype(_dictionary* d) {
    main_thread_only();
    return text_under(d, "type"_sym);
}

symbol* snapshot_getsubtype(_dictionary* d) {
    main_thread_only();
    return text_under(d, "subtype"_sym);
}

char snapshot_getembed(_dictionary* d) {
    main_thread_only();
    long embed = 0;
    if (d)
        dictionary_getdeflong(d, "embed"_sym, &embed, 0);
    return (char)embed;
}

// The file that it refers to.

static _dictionary* fileref_of(_dictionary* d) {
    return dictionary_in(d, "fileref"_sym);
}

symbol* snapshot_getfileid(_dictionary* d) {
    main_thread_only();
    return text_under(fileref_of(d), "snapshotfileid"_sym);
}

void snapshot_getfilepathandname(_dictionary* d, symbol** path, symbol** name) {
    main_thread_only();
    *path = text_under(fileref_of(d), "filepath"_sym);
    *name = text_under(fileref_of(d), "filename"_sym);
}

// A slash is added only where the folder lacks one, and an empty folder gives the bare file name:
// "Disk:/sets" and "a.zubsnap" make "Disk:/sets/a.zubsnap". The length is cut at a whole
// character, so that no broken one ends the text.
std::string snapshot_joined(symbol* folder, symbol* filename) {
    std::string joined = folder->name;
    if (!joined.empty() && joined.back() != '/')
        joined += '/';
    joined += filename->name;
    joined.resize(whole_characters(joined.c_str(), std::min((long)joined.size(), longest)));
    return joined;
}

// On the disk, where it says.
static long find_in_place(_dictionary* d, char* name, t_pathid* path) {
    *name = 0;
    symbol *folder, *filename;
    snapshot_getfilepathandname(d, &folder, &filename);
    // This return leaves the path unset, so callers have to look at the result before they use it.
    if (filename == ps_)
        return KERR_GENERIC;
    const long result = path_frompathname(snapshot_joined(folder, filename).c_str(), path, name);
    if (!result && *name) // else it names a folder
        return KERR_NONE;
    *path = 0;
    *name = 0;
    return result ? result : (long)KERR_GENERIC;
}

// When the collective doesn't have the file either, the error of the disk lookup is returned, as
// that one concerns the place in the reference.
long snapshot_getfilenameandvol(_dictionary* d, char* name, t_pathid* path) {
    main_thread_only();
    const long missing = find_in_place(d, name, path);
    symbol* const filename = text_under(fileref_of(d), "filename"_sym);
    if (!missing || filename == ps_)
        return missing;
    // A collective may have brought it along. What else has that name is another one.
    const uint32_t wanted = TYPE_SNAPSHOT;
    char found[PATH_NAME_SIZE];
    strncpy_zero(found, filename->name, sizeof found);
    if (!g_upcalls.event_locatefile_collectiveload(found, path, nullptr, &wanted, 1) ||
        !g_upcalls.xpcoll_filesearch(found, 0, path, nullptr, &wanted, 1, nullptr)) {
        strncpy_zero(name, found, FILE_NAME_SIZE);
        return KERR_NONE;
    }
    *path = 0;
    *name = 0;
    return missing;
}

long snapshot_fileexists(_dictionary* d) {
    main_thread_only();
    char name[FILE_NAME_SIZE];
    t_pathid path;
    return !snapshot_getfilenameandvol(d, name, &path);
}

long snapshot_fileisinplace(_dictionary* d) {
    main_thread_only();
    char name[FILE_NAME_SIZE];
    t_pathid path;
    return !find_in_place(d, name, &path);
}

// The folder of the user's snapshots, or of those of the project at work; 0 when there is none.
static t_pathid snapshot_folder(bool make) {
    symbol* kind = "zubsnapshot"_sym;
    if (void* const project = event_getproject(nullptr))
        if (const auto path =
                (t_pathid)(intptr_t)object_method(project, "getpathforfilekind"_sym, &kind))
            return path;
    constexpr const char* name = "Snapshots";
    // Without `make` nothing is created and 0 is an ordinary answer. With it, the desktop stands
    // in when the folder can't be made, after an error was posted.
    const t_pathid folder = make ? product_subfolder(name) : product_findsubfolder(name);
    if (folder || !make)
        return folder;
    error("could not create '%s' folder in the Zub folder (%i)", name, (int)KERR_GENERIC);
    return path_desktopfolder();
}

// Without `own` three things must hold: the file lies directly in the snapshots folder, has the
// suffix, and can be read as a snapshot. The reader is made just for that test. With `own` the
// caller vouches for the file, as snapshotlist_deletefile() does for ids that its list has in
// `written`.
void snapshot_deletefile(_dictionary* d, long own) {
    main_thread_only();
    char name[FILE_NAME_SIZE], pathname[PATH_NAME_SIZE];
    t_pathid path;
    if (find_in_place(d, name, &path))
        return;
    if (!own) {
        char found[FILE_NAME_SIZE];
        fileformat_suffix(name, found);
        _snapshotreader* const reader = path == snapshot_folder(false) && !strcmp(found, suffix)
                                            ? snapshotreader_from_filename(name, path)
                                            : nullptr;
        if (!reader)
            return;
        object_free(reader);
    }
    // The path name is worked out while the file is still there, and the database entry goes only
    // after the deletion has succeeded, so a file that stays remains listed.
    const bool named = !path_topathname(path, name, pathname);
    if (!path_deletefile(name, path) && named)
        zubdb_removefile(pathname);
}

// If the reader already has a payload, the state is in the dictionary and nothing happens.
// Otherwise it is fetched through the file reference, so this must run before the reference is
// removed. Once appended, the payload belongs to the dictionary; it is freed here only when
// appending fails.
void snapshot_holdpayload(_dictionary* d) {
    main_thread_only();
    _dictionary* payload = nullptr;
    _snapshotreader* const reader = snapshotreader_from_dictionary(d);
    if (reader && !reader->payload && !snapshotreader_getpayload(reader, &payload) &&
        dictionary_appenddictionary(d, "snapshot"_sym, payload))
        object_free(payload);
    object_free(reader);
}

// With a path of 0, or when no path name can be built, `filename` is taken as the whole location.
// snapshot_append_fileref() relies on that for folders that it can't resolve.
symbol* snapshot_createfileid(const char* filename, t_pathid path, symbol* origin, long filepos) {
    main_thread_only();
    char pathname[PATH_NAME_SIZE];
    if (!path || path_topotentialname(path, filename, pathname, 0))
        strncpy_zero(pathname, filename, sizeof(pathname));
    std::string text = pathname;
    for (const std::string& part : {std::string(origin->name), std::to_string((int)filepos)}) {
        text += part;
        text.resize(whole_characters(text.c_str(), std::min((long)text.size(), longest)));
    }
    // Ids are made from the bytes of the text as if each were a character.
    std::string bytes;
    // Each byte from 0x80 up becomes two: C3 A9, the UTF-8 form of é, turns into C3 83 C2 A9.
    // Doing it otherwise would give new ids to files with such characters in path or origin.
    for (const unsigned char c : text)
        if (c < 0x80)
            bytes += (char)c;
        else
            bytes += {(char)(0xC0 | c >> 6), (char)(0x80 | (c & 0x3F))};
    char* digest = nullptr;
    if (md5_hash(bytes.data(), (long)bytes.size(), &digest) || !digest)
        return ps_;
    symbol* const id = gensym(digest);
    sysmem_freeptr(digest);
    return id;
}

void snapshot_append_fileref(_dictionary* d, symbol* name, symbol* filename, symbol* filepath,
                             symbol* origin, long filepos) {
    main_thread_only();
    _dictionary* const fileref = dictionary_new();
    if (!fileref)
        return;
    char conformed[PATH_NAME_SIZE] = "", rest[FILE_NAME_SIZE];
    t_pathid path = 0;
    if (filepath && filepath != ps_) {
        if (path_nameconform(filepath->name, conformed, 0, PATH_TYPE_DATABASE))
            strncpy_zero(conformed, filepath->name, sizeof(conformed));
        // Text left in `rest` means that the path names a file and not a folder. It then counts as
        // unresolved, and the id is made from the joined text.
        if (path_frompathname(filepath->name, &path, rest) || *rest)
            path = 0;
    }
    dictionary_appendsym(fileref, "name"_sym, name);
    dictionary_appendsym(fileref, "filename"_sym, filename);
    dictionary_appendsym(fileref, "filepath"_sym, gensym(conformed));
    dictionary_appendlong(fileref, "filepos"_sym, filepos);
    symbol* const id =
        path ? snapshot_createfileid(filename->name, path, origin, filepos)
             : snapshot_createfileid(snapshot_joined(filepath ? filepath : ps_, filename).c_str(),
                                     0, origin, filepos);
    dictionary_appendsym(fileref, "snapshotfileid"_sym, id);
    if (dictionary_appenddictionary(d, "fileref"_sym, fileref))
        object_free(fileref);
}

// Where files go.

symbol* snapshot_snapshotfolder() {
    main_thread_only();
    char pathname[PATH_NAME_SIZE];
    const t_pathid folder = snapshot_folder(true);
    return folder && !path_topotentialname(folder, "", pathname, 0) ? gensym(pathname) : ps_;
}

// People name their snapshots as they like: "verse 3/4".
static std::string filename_from(symbol* name) {
    constexpr long room = 200; // file systems take 255 bytes; a date and a number follow
    std::string text = name->name;
    for (char& c : text)
        if (strchr("/\\:", c) || (unsigned char)c < ' ')
            c = '-';
    text.resize(whole_characters(text.c_str(), std::min((long)text.size(), room)));
    return text.empty() ? "snapshot" : text;
}

static std::string today() {
    const time_t now = time(nullptr);
    tm date;
    localtime_r(&now, &date);
    char text[32];
    snprintf(text, sizeof(text), "%d%02d%02d", date.tm_year + 1900, date.tm_mon + 1, date.tm_mday);
    return text;
}

// Tries the plain name, then the dated one, then numbers: lead.zubsnap, lead_DATE.zubsnap,
// lead_DATE_1.zubsnap. The name is free at the time of asking, but nothing reserves it. A folder
// that can't be resolved gives the empty symbol.
symbol* snapshot_newname(_snapshotwriter* x) {
    main_thread_only();
    symbol* const folder = x->filepath != ps_ ? x->filepath : snapshot_snapshotfolder();
    char rest[FILE_NAME_SIZE];
    t_pathid path;
    if (path_frompathname(folder->name, &path, rest) || *rest)
        return ps_;
    const std::string name = filename_from(x->name), dated = name + "_" + today();
    std::string free = name + suffix;
    for (long i = 0; path_exists(path, free.c_str()); ++i)
        free = (i ? dated + "_" + std::to_string(i) : dated) + suffix;
    return gensym(free.c_str());
}

// Text with a path style is split into folder and file, a bare name goes into the snapshots
// folder, and a null or empty one opens the dialog. `filename` needs room for at least
// FILE_NAME_SIZE bytes.
long snapshot_userpathtofilename(symbol* pathname, symbol* name, char* filename, t_pathid* path) {
    main_thread_only();
    if (pathname && pathname != ps_) {
        if (path_getstyle(pathname->name) != -1)
            return path_frompotentialpathname(pathname->name, path, filename);
        strncpy_zero(filename, pathname->name, FILE_NAME_SIZE); // among the user's snapshots
        *path = snapshot_folder(true);
        return *path ? KERR_NONE : KERR_GENERIC;
    }
    std::string proposed = filename_from(name);
    // The last dot and what follows it make way for the suffix: "lead.old" is proposed as
    // lead.zubsnap. A dot at the very front stays, or nothing would be left of the name.
    if (const size_t dot = proposed.rfind('.'); dot != std::string::npos && dot > 0)
        proposed.resize(dot);
    strncpy_zero(filename, (proposed + suffix).c_str(), FILE_NAME_SIZE);
    uint32_t types[TYPELIST_MOST], type = TYPE_SNAPSHOT;
    short count = 0;
    typelist_make(types, TYPELIST_SNAPSHOTS, &count);
    dialog_setkey(TYPE_SNAPSHOT);
    saveas_promptset(g_upcalls.str_tr("Save Snapshot..."));
    saveas_autoextension(1);
    saveas_setselectedtype(TYPE_SNAPSHOT);
    const long result = saveasdialog_extended(filename, path, &type, types, count);
    saveas_promptset(nullptr);
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
