/*
 * Keeps an index, stored as JSON in a Cache folder under the preferences, of the path and
 * modification date that belong to each key. zubcache_init sets up the class, the single shared
 * object, the folder and the index on first use, and the lookups go through it. zubcache_checkfile
 * compares an entry with the file on disk; zubcache_usefile updates the entry and saves the index.
 * The shared object only serves a later write, which passes from its clock to its queue element
 * and on to zubcache_qfn.
 */
#include "files/userfolders/zubcache.h"

#include "files/userfolders/preferencefolder.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/systime.h"

#include <cstring>

// Holds nothing but the two parts of the delayed write. Index and folder are statics, so freeing
// an instance leaves them as they are.
struct zubcache {
    object ob;
    struct clock* clock;
    qelem* writing;
};

constexpr char INDEX[] = "cacheinfo.json";

static zubclass* s_class;
static zubcache* s_cache;
static t_pathid s_folder;
static _dictionary* s_index;

void zubcache_initclass() {
    main_thread_only();
    s_class = class_new("zubcache", (method)zubcache_new, (method)zubcache_free, sizeof(zubcache),
                        nullptr, 0);
    class_register("nobox"_sym, s_class);
}

zubcache* zubcache_new() {
    main_thread_only();
    auto* x = (zubcache*)object_alloc(s_class);
    if (x) {
        x->clock = clock_new(x, (method)zubcache_tick);
        x->writing = qelem_new(x, (method)zubcache_qfn);
    }
    return x;
}

void zubcache_free(zubcache* x) {
    main_thread_only();
    freeobject(x->clock);
    qelem_free(x->writing);
}

// Doesn't write by itself: that is left to zubcache_qfn, which insists on the main thread.
void zubcache_tick(zubcache* x) {
    qelem_set(x->writing);
}

void zubcache_qfn(zubcache*) {
    main_thread_only();
    dictionary_write(s_index, INDEX, s_folder);
}

long zubcache_init() {
    main_thread_only();
    // The index is set last, so once it is there the object and the folder are too. After a
    // failure the next call tries again and reuses the class and object that were already made.
    if (s_index)
        return 0;
    if (!s_class)
        zubcache_initclass();
    if (!s_cache)
        s_cache = zubcache_new();
    t_pathid preferences = 0;
    if (!s_cache || preferences_path(nullptr, 1, &preferences) ||
        preferences_subpath("Cache", preferences, 1, &s_folder))
        return -1;
    // An index that is missing or can't be read is replaced by an empty one, and the next write
    // then puts that on disk.
    if (!path_exists(s_folder, INDEX) || dictionary_read(INDEX, s_folder, &s_index) || !s_index)
        s_index = dictionary_new();
    return s_index ? 0 : -1;
}

t_pathid zubcache_getpath() {
    main_thread_only();
    zubcache_init();
    return s_folder;
}

static _dictionary* entry_of(symbol* key) {
    return zubcache_init() ? nullptr : dictionary_in(s_index, key);
}

long zubcache_checkfile(symbol* key, t_pathid id, const char* name) {
    main_thread_only();
    _dictionary* entry = entry_of(key);
    // With identifier 0 the entry alone decides, and the disk isn't looked at.
    if (!entry || !id)
        return entry != nullptr;
    // Starting values for an entry without these fields, which zubcache_usefile makes when it gets
    // no identifier or no name.
    long modified = 0;
    const char* path = "";
    uint64_t date = 0;
    char pathname[PATH_NAME_SIZE];
    dictionary_getlong(entry, "modified"_sym, &modified);
    dictionary_getstring(entry, "path"_sym, &path);
    // The dates must be equal, so an older file counts as changed too: with 500 stored, a file
    // dated 400 fails just as one dated 600 does. A file that moved fails by its path.
    return !path_getfilemoddate(name, id, &date) && (long)date == modified &&
           !path_topathname(id, name, pathname) && !strcmp(path, pathname);
}

void zubcache_usefile(symbol* key, t_pathid id, const char* name) {
    main_thread_only();
    const auto now = (long)systime_seconds();
    _dictionary* entry = entry_of(key);
    // A null entry can mean a new key or a failed zubcache_init; only the index tells them apart.
    if (!s_index)
        return;
    if (!entry) {
        entry = dictionary_new();
        if (!entry || dictionary_appenddictionary(s_index, key, entry))
            return;
    }
    dictionary_appendlong(entry, "last_accessed"_sym, now);
    if (id && name) {
        char pathname[PATH_NAME_SIZE];
        uint64_t date = 0;
        if (!path_topathname(id, name, pathname))
            dictionary_appendstring(entry, "path"_sym, pathname);
        if (!path_getfilemoddate(name, id, &date))
            dictionary_appendlong(entry, "modified"_sym, (long)date);
    }
    dictionary_write(s_index, INDEX, s_folder);
    clock_delay(s_cache->clock, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
