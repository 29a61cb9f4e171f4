/*
 * Loads what start-up needs and works out whether the program runs as a standalone. load_folder
 * walks a folder entry by entry, hands files to startup_load_one, which picks a loader by type,
 * and goes down into subfolders itself. startup_load has to run before startup_load_from_packages
 * for the same name, as it leaves the folder it found in s_foundinpath for the other to skip. The
 * answer of single_check is worked out once and serves both the opening of the collective and the
 * version number.
 */
#include "files/loading/startupfiles.h"

#include "files/paths/diskname.h"
#include "files/paths/fileref.h"
#include "files/paths/pathobject.h"
#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "kernel/messaging/olderplugins.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "platform/bundle.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <cstdio>
#include <cstring>
#include <string>
#include <strings.h>
#include <unordered_set>
#include <utility>

constexpr int BUILT_IN_VERSION = 8 << 8;
constexpr int STANDALONE_VERSION = 0x4000;

// ---- Start-up folders

// Ignores what it is told.
static void* comment_reader() {
    static void* const reader = [] {
        zubclass* const c =
            class_new("commentreader", nullptr, nullptr, sizeof(object), nullptr, 0);
        for (const char* message : {"bang", "int", "float", "list", "anything"})
            class_addmethod(
                c, (method) + [] {}, message, ATYPE_GIMME, 0);
        return object_alloc(c);
    }();
    return reader;
}

long startupfile(const char* name, t_pathid id, uint32_t type) {
    main_thread_only();
    void*& comments = "//"_sym->thing; // messages of text files that begin so
    // The reader is bound only while this file loads. What was bound before comes back afterwards,
    // so a startupfile call inside another one leaves the outer binding in place.
    void* before = std::exchange(comments, comment_reader());
    void* x = primload_type(name, id, type);
    comments = before;
    if (x)
        object_method(x, "front"_sym);
    return x != nullptr;
}

void startup_load_one(uint32_t type, const char* name, t_pathid id) {
    main_thread_only();
    // Files of other types are passed over without a message, so a folder may hold anything.
    switch (type) {
    case filetype("JSON"):
    case filetype("TEXT"):
    case filetype("zubb"):
        startupfile(name, id, type);
        break;
    case filetype("iLaX"): {
        symbol* classname;
        nametab_objectname(name, &classname);
        external_load(name, id, classname);
        break;
    }
    }
}

// Goes down into subfolders, but into none twice: links may lead back up, or crosswise.
static void load_folder(t_pathid id, bool subfolders, std::unordered_set<t_pathid>& entered) {
    folderstate* state = path_openfolder(id);
    if (!state)
        return;
    // Noted before the entries are read, so that a link in this folder that leads back to it is
    // already refused.
    entered.insert(id);
    char name[FILE_NAME_SIZE];
    uint32_t type;
    while (path_foldernextfile(state, &type, name, NEXTFILE_LOOK_INSIDE)) {
        t_pathid folder = 0;
        // Here 0 from path_getpath means that the subfolder was found. It is asked before the set
        // is searched, since it fills in the id to search for.
        if (type != filetype("fold"))
            startup_load_one(type, name, id);
        else if (subfolders && strcmp(name, "disabled") && !path_getpath(id, name, &folder) &&
                 !entered.count(folder))
            load_folder(folder, true, entered);
    }
    path_closefolder(state);
}

void startup_doload(t_pathid id) {
    main_thread_only();
    std::unordered_set<t_pathid> entered;
    load_folder(id, true, entered);
}

// Found last by its name alone. It may be a package's, which is loaded only once.
static t_pathid s_foundinpath;

void startup_load(const char* name) {
    main_thread_only();
    // Cleared first, so that a failed search doesn't leave the folder of an earlier name to be
    // skipped among the packages.
    s_foundinpath = 0;
    if (!path_sysnameinpath(name, &s_foundinpath))
        startup_doload(s_foundinpath);
}

void startup_load_from_packages(const char* name) {
    main_thread_only();
    _linklist* folders = g_upcalls.packages_createsubpathlist(name, 0);
    std::unordered_set<t_pathid> entered;
    // The list may be null, which ends the loop at once. Its items are folder ids stored as
    // pointers, hence the two casts.
    for (long i = 0; folders && i < linklist_getsize(folders); ++i)
        if (const auto folder = (t_pathid)(intptr_t)linklist_getindex(folders, i);
            folder != s_foundinpath)
            load_folder(folder, false, entered);
    object_free(folders);
}

// ---- Standalones

static bool s_openstandalone;
static void* s_standalone;

void single_filename(char* name) {
    main_thread_only();
    static constexpr uint32_t application = filetype("APPL");
    char text[FILE_NAME_SIZE];
    // The name of the bundle's folder loses its application suffix and gets the first suffix of
    // the collective type instead.
    copy_filename(text, system_name(disk_lastname(bundle_folder(bundle_main()))));
    fileformat_stripsuffix(text, &application, 1);
    symbol* suffix;
    fileformat_typetofirstsuffix(filetype("zb@c"), &suffix);
    copy_filename(name, std::string(text) + suffix->name);
}

long single_check() {
    main_thread_only();
    // Looked up at the first call and then kept: a collective that is added or removed while the
    // program runs changes nothing.
    static const bool standalone = [] {
        char name[FILE_NAME_SIZE];
        single_filename(name);
        const t_pathid resources = path_resourcespath();
        return resources && path_exists(resources, name);
    }();
    return standalone;
}

void single_open() {
    main_thread_only();
    s_openstandalone = true;
}

void single_checkappforfiles() {
    main_thread_only();
    // Does nothing unless single_open was called earlier, even in a standalone.
    if (!s_openstandalone || !single_check())
        return;
    char name[FILE_NAME_SIZE];
    single_filename(name);
    s_standalone =
        g_upcalls.xpcoll_open(name, path_resourcespath(), filetype("zb@c"), 1, 0, nullptr);
}

// ---- The version

void get_zubversion() {
    main_thread_only();
    zubversion_set(0);
    int major = 0, minor = 0, revision = 0;
    const std::string text = bundle_info_text(bundle_main(), "CFBundleVersion");
    sscanf(text.c_str(), "%d.%d.%d", &major, &minor, &revision);
    // "8.1.2" gives 8 * 256 + 1 * 16 + 2 = 2066, or 0x812. Parts that are absent stay 0. The
    // digits stay apart as long as minor and revision are below 16.
    const int version = major * 256 + minor * 16 + revision;
    // A text without a number gives 0, and the built-in 0x800 stands in for it. A standalone adds
    // 0x4000, so 0x812 becomes 0x4812.
    zubversion_set((version ? version : BUILT_IN_VERSION) +
                   (single_check() ? STANDALONE_VERSION : 0));
}

// ---- Documents that open once

void* onecopy_fileload(const char* name, t_pathid id) {
    main_thread_only();
    void* x = fileload_unique(name, id, 0, 1);
    if (x)
        object_method(x, "vis"_sym);
    return x;
}

static zubclass* s_onecopy;

static void* onecopy_new() {
    return object_alloc(s_onecopy);
}

static void onecopy_free(void*) {
}

void onecopy_init() {
    main_thread_only();
    // Later calls keep the class that the first one registered.
    if (s_onecopy)
        return;
    s_onecopy =
        class_new("onecopy", (method)onecopy_new, (method)onecopy_free, sizeof(object), nullptr, 0);
    class_register("box"_sym, s_onecopy);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
