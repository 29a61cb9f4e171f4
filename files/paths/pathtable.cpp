// The identifiers of folders.

#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/fileref.h"
#include "files/paths/folderplace.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/searchpath.h"
#include "kernel/checks.h"
#include "kernel/upcalls.h"
#include "platform/bundle.h"
#include "zub/post.h"
#include "zub/symbol.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>

// path_init tests these flags, so a change has to come before that call.
uint32_t g_zub_target_flags = EDITION_SEARCH_APPLICATION | EDITION_SUPPORT_FOLDER;

// In pieces that never move: looking an identifier up takes no lock.
constexpr long PIECE = 512;
// Slot 0 is never filled because identifier 0 stands for the default folder. That leaves 1 to
// 32768, used as -1 to -32768.
constexpr long MOST_SLOTS = 32768 + 1; // the last one is the lowest 16-bit number
using slot = std::atomic<pathobject*>;

static std::mutex s_path_table_mutex; // guards everything that adds
// This makes (32769 + 511) / 512 = 65 pieces. Index 32768 is the first slot of the last piece and
// the only one used there.
static std::atomic<slot*> s_pieces[(MOST_SLOTS + PIECE - 1) / PIECE];
// Counts the slots that have memory, not the folders in them. The highest index given out is
// s_path_maxindex.
static std::atomic<long> s_path_size;
static long s_path_maxindex; // slots are never emptied

static t_pathid s_path_app, s_path_vx9path;
static fileref s_app;
static pathobject s_resources;

static long grow(long size) {
    needs_lock(s_path_table_mutex);
    // A size of 513 needs pieces 0 and 1, just as 1024 does.
    for (long i = 0; i * PIECE < size; ++i) {
        if (s_pieces[i].load(std::memory_order_relaxed))
            continue;
        // The memory must be cleared, since an unused slot is recognised by its null pointer.
        auto* piece = (slot*)sysmem_newptrclear(PIECE * sizeof(slot));
        // Pieces made before a failure stay in place and the size doesn't change, so a later call
        // carries on from there.
        if (!piece)
            return KERR_GENERIC;
        s_pieces[i].store(piece, std::memory_order_release);
    }
    // The size is published after the pieces. Whoever reads the new size with acquire is thus sure
    // to see the pieces below it. It never shrinks.
    if (size > s_path_size)
        s_path_size.store(size, std::memory_order_release);
    return KERR_NONE;
}

long path_allocate_internal(long size, long lock) {
    if (size < 1 || size > MOST_SLOTS)
        return KERR_GENERIC;
    std::unique_lock hold(s_path_table_mutex, std::defer_lock);
    // Pass 0 for `lock` only when the mutex is already held: std::mutex can't be locked twice by
    // one thread.
    if (lock)
        hold.lock();
    return grow(size);
}

long path_tablesize() {
    return s_path_size;
}

bool path_tableisfull() {
    std::lock_guard hold(s_path_table_mutex);
    return s_path_maxindex + 1 >= MOST_SLOTS;
}

pathobject* path_indexlookup(t_pathid id) {
    if (!id)
        id = path_getdefault();
    // Identifiers are negated indexes: -513 is index 513, in piece 1 at slot 1. Positive numbers,
    // and 0 when there is no default either, fall out at the next test.
    const long index = -(long)id;
    if (index <= 0 || index >= s_path_size.load(std::memory_order_acquire))
        return nullptr;
    // A relaxed load is enough for the piece, as the acquire on the size already covers it. The
    // record needs its own acquire, because slots are filled later.
    pathobject* record =
        s_pieces[index / PIECE].load(std::memory_order_relaxed)[index % PIECE].load(
            std::memory_order_acquire);
    // The index has memory but was never given out.
    if (!record)
        post("path_indexlookup: NULL pointer at %ld", index);
    return record;
}

t_pathid pathobject_lookup(pathobject* record) {
    // The folder must not be null here. A folder without an identifier resets the record's to 0.
    return record->id = record->ref.folder->id.load(std::memory_order_acquire);
}

t_pathid path_newfrompathobject(pathobject* record) {
    std::lock_guard hold(s_path_table_mutex);
    // pathobject_genpath looked without the lock, so the question is asked again under it.
    // Otherwise one folder could get two identifiers.
    if (pathobject_lookup(record))
        return record->id; // by another thread, meanwhile
    const long index = s_path_maxindex + 1;
    // Grows by one piece at a time; the last step goes from 32768 to 32769 slots. s_path_maxindex
    // moves only after all memory is there, so a failure uses up no number.
    if (index >= MOST_SLOTS ||
        (index >= s_path_size && grow(std::min(s_path_size + PIECE, MOST_SLOTS))))
        return 0;
    auto* known = (pathobject*)sysmem_newptr(sizeof(pathobject));
    if (!known)
        return 0;
    *known = {(t_pathid)-index, record->ref};
    // The slot is filled before the folder's identifier is published below. In the other order, a
    // thread could read the identifier and find no record for it.
    s_pieces[index / PIECE].load()[index % PIECE].store(known, std::memory_order_release);
    s_path_maxindex = index;
    record->ref.folder->id.store(known->id, std::memory_order_release);
    return record->id = known->id;
}

t_pathid pathobject_genpath(pathobject* record) {
    // The usual case takes no lock: first the record's own number, then the one its folder has.
    if (record->id || pathobject_lookup(record))
        return record->id;
    return path_newfrompathobject(record);
}

t_pathid pathobject_genpath_pack(pathobject* record, long) {
    return pathobject_genpath(record);
}

t_pathid pathobject_genpath_dir(pathobject* record) {
    return pathobject_genpath(record);
}

// ---- Questions about one folder

t_pathid path_getapppath() {
    return s_path_app;
}

t_pathid path_getsupportpath() {
    return s_path_vx9path;
}

void path_setsupportpath(t_pathid id) {
    main_thread_only();
    s_path_vx9path = id;
}

// path_init leaves this unfilled when EDITION_HOST is set.
fileref* path_getappfileref() {
    return &s_app;
}

pathobject* path_getresourcespathobject() {
    return &s_resources;
}

static long register_to(pathobject* record, t_pathid* id) {
    // The folder gets its identifier even if the caller passes null. On failure 0 is written.
    const t_pathid given = pathobject_genpath(record);
    if (id)
        *id = given;
    return given ? KERR_NONE : KERR_GENERIC;
}

long path_getname(t_pathid id, char* name, t_pathid* parent) {
    pathobject record, above;
    // The name is already written when the parent is looked for, so an error can leave `name`
    // filled.
    if (pathobject_frompath(&record, id) || pathobject_getname(&record, name) ||
        pathobject_getparent(&record, &above))
        return KERR_GENERIC;
    return register_to(&above, parent);
}

long path_getpath(t_pathid id, const char* name, t_pathid* folder) {
    pathobject record;
    if (pathobject_frompath(&record, id) || pathobject_subfolder_inplace(&record, name))
        return KERR_GENERIC;
    return register_to(&record, folder);
}

long path_getpath_pack(t_pathid id, const char* name, t_pathid* folder, long) {
    return path_getpath(id, name, folder);
}

long path_docreatefolder(t_pathid id, const char* name, t_pathid* folder, long empty) {
    pathobject record, made;
    if (folder)
        *folder = 0;
    if (pathobject_frompath(&record, id))
        return KERR_GENERIC;
    if (const long code = pathobject_createfolder(&record, name, &made, empty))
        return code;
    // Without `folder` no identifier is used up; their number is limited and none is given back.
    return folder ? register_to(&made, folder) : (long)KERR_NONE;
}

long path_createfolder(t_pathid id, const char* name, t_pathid* folder) {
    return path_docreatefolder(id, name, folder, 0);
}

long path_createnewfolder(t_pathid id, const char* name, t_pathid* folder) {
    return path_docreatefolder(id, name, folder, 1);
}

long path_exists(t_pathid id, const char* name) {
    pathobject record;
    // Answers 1 or 0 and not an error code. An empty name asks about the folder itself.
    return !pathobject_frompath(&record, id) && !pathobject_finditem(&record, name).empty();
}

long path_getmoddate(t_pathid id, uint64_t* seconds) {
    *seconds = 0;
    pathobject record;
    return pathobject_frompath(&record, id) || pathobject_getmoddate(&record, seconds)
               ? KERR_GENERIC
               : KERR_NONE;
}

t_pathid path_fromfsref(const fsref* ref) {
    pathobject record;
    return pathobject_fromfsref(&record, ref) ? 0 : pathobject_genpath(&record);
}

long path_tofsref(t_pathid id, const char* name, fsref* ref) {
    pathobject record;
    if (pathobject_frompath(&record, id))
        return KERR_GENERIC;
    const std::string path = pathobject_finditem(&record, name);
    return !path.empty() && fsref_fromdiskpath(ref, path) ? KERR_NONE : KERR_GENERIC;
}

long path_inpath(t_pathid id, t_pathid ancestor) {
    // 0 must be stopped here, or the lookup would take it for the default folder.
    if (!id || !ancestor)
        return 0;
    if (id == ancestor)
        return 1;
    pathobject record, above;
    if (pathobject_frompath(&record, id) || pathobject_frompath(&above, ancestor))
        return 0;
    // Identifiers say nothing about nesting, so the paths are compared.
    const std::string path = pathobject_diskpath(&record), folder = pathobject_diskpath(&above);
    return !path.empty() && !folder.empty() && disk_isinside(path, folder);
}

long path_collpathnamefrompath(t_pathid volume, t_pathid* id, char* name) {
    void* collective = g_upcalls.xpcoll_fromvolid(volume);
    if (!collective)
        return KERR_GENERIC;
    *id = g_upcalls.xpcoll_getpath(collective);
    return g_upcalls.xpcoll_voltoname(volume, name);
}

long path_fileisresource(const char*, t_pathid id) {
    // Folders have negative identifiers; positive ones are left to the collectives.
    return id > 0 ? g_upcalls.xpcoll_sourcetype(nullptr, id) : 0;
}

// ---- Start-up

static void publish(const char* name, void* thing) {
    gensym(name)->thing = thing;
}

void path_init() {
    publish("##temppath##", (void*)path_tempfolder);
    path_setexistingfile(nullptr, 0);
    s_path_vx9path = 0;
    // Two pieces to begin with, enough for identifiers -1 to -1023.
    path_allocate_internal(1024, 1);

    pathobject application;
    if (g_zub_target_flags & EDITION_HOST) {
        path_qdv_apppath(&application);
    } else {
        fsref program;
        const std::string folder = bundle_folder(bundle_main());
        if (fsref_fromdiskpath(&program, folder))
            fileref_fromfsref_no_alias_resolution(&s_app, &program);
        // The application's folder is the one around the bundle, while s_app is the bundle itself.
        // On failure the record is cleared, so that the test below finds a null folder and
        // pathobject_genpath isn't called with it.
        if (!pathobject_fromdiskpath(&application, disk_foldername(folder)))
            application = {};
    }
    s_path_app = application.ref.folder ? pathobject_genpath(&application) : (t_pathid)0;
    if (!(g_zub_target_flags & EDITION_PLUGIN_HOST))
        pathobject_fromdiskpath(&s_resources, bundle_resources(bundle_main()));

    // From here on identifier 0 means the application's folder in lookups.
    path_setdefault(s_path_app, 0);
    path_getplugpaths();
    path_buildresources();
    if (g_zub_target_flags & EDITION_SEARCH_APPLICATION)
        path_getapppaths();

    publish("__pathlist_search__", &s_pathlist_search);
    publish("__pathlist_startup__", &s_pathlist_startup);
    publish("__pathlist_help__", &s_pathlist_help);
    publish("__pathlist_default__", &s_pathlist_default);
    // Static, because its address is published and must outlast this function.
    static int16_t preference_file = -1;
    publish("__pref_resfile__", &preference_file);
    publish("__locatefile_extended_flags__", (void*)locatefile_extended_flags);
    publish("__path_getsearchpath_forcontext__", (void*)path_getsearchpath_forcontext);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
