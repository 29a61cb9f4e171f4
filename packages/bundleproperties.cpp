/*
 * Finds a plug-in's bundle through its file name and folder, copies the texts it declares into a
 * table, and answers later questions from that table. The getproperty calls lead from class to
 * file name to file and folder, and the last of them fills a missing table through the two read
 * functions. The version check asks there whether the plug-in ships with the program, then loads
 * the bundle for its version.
 */
#include "packages/bundleproperties.h"

#include "files/paths/pathobject.h"
#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "platform/bundle.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/post.h"
#include "zub/symbol.h"

#include <cstdio>
#include <string>

constexpr uint32_t EXTERNAL = filetype("iLaX");

symbol* class_getproperty(zubclass* c, symbol* property) {
    return c && c->filename ? classfilename_getproperty(c->filename, property) : nullptr;
}

symbol* classfilename_getproperty(symbol* file, symbol* property) {
    return classfilename_getproperty_forfile(file, 0, property);
}

// Tables are kept by file name alone, so `path` counts only on the first call for a name.
symbol* classfilename_getproperty_forfile(symbol* file, t_pathid path, symbol* property) {
    main_thread_only();
    static _hashtab* const bundles = hashtab_new(0); // tables by file name
    void* table = nullptr;
    if (hashtab_lookup(bundles, file, &table)) {
        // Stored before it is filled: a bundle that can't be read leaves an empty table and is not
        // looked for again.
        table = hashtab_new(0);
        hashtab_store(bundles, file, table);
        classfilename_readproperties(file, path, (_hashtab*)table);
    }
    symbol* value = nullptr;
    return hashtab_lookupsym((_hashtab*)table, property, &value) ? nullptr : value;
}

long classfilename_readproperties(symbol* file, t_pathid path, _hashtab* table) {
    main_thread_only();
    char name[PATH_NAME_SIZE];
    snprintf(name, sizeof name, "%s", file->name);
    uint32_t type = 0;
    // Without a path the file is searched for by name, as an external only; a given path is used
    // as it is.
    if (!path && locatefile_extended(name, &path, &type, &EXTERNAL, 1))
        return KERR_GENERIC;
    return classfilename_doreadproperties(name, path, table);
}

long classfilename_doreadproperties(const char* file, t_pathid path, _hashtab* table) {
    main_thread_only();
    bundle* const code = classfilename_loadbundle(file, path);
    if (!code)
        return KERR_GENERIC;
    // A bundle without this dictionary is no error, and adds nothing to the table.
    _dictionary* const properties = dictionary_in(bundle_info(code), "Vx9ObjectProperties"_sym);
    if (!properties)
        return KERR_NONE;
    for (const linklistelem* e = properties->order->head; e; e = e->next) {
        auto* const entry = (_dictionary_entry*)e->thing;
        hashtab_storesym(table, entry->key, atom_getsym(&entry->value));
    }
    return KERR_NONE;
}

bundle* classfilename_loadbundle(const char* file, t_pathid path) {
    pathobject folder;
    const std::string found =
        !path || pathobject_frompath(&folder, path) ? "" : pathobject_finditem(&folder, file);
    return found.empty() ? nullptr : bundle_get(found);
}

long classfilename_verify_version(const char* file, t_pathid path, const char* name, long report) {
    main_thread_only();
    if (!path || classfilename_getproperty_forfile(gensym(file), path, "vx9factoryexternal"_sym) !=
                     "yes"_sym)
        return 0;
    bundle* const code = classfilename_loadbundle(file, path);
    if (!code)
        return 0;
    // Numbers that can't be read stay 0: "9.1" counts as 9.1.0, a missing text as 0.0.0.
    int major = 0, minor = 0, patch = 0;
    sscanf(bundle_info_text(code, "CFBundleVersion").c_str(), "%d.%d.%d", &major, &minor, &patch);
    // Packed like the program's own version, so that the two compare as numbers: 9.1.2 gives
    // 0x912, more than the 0x905 of 9.0.5.
    const int version = major << 8 | minor << 4 | patch;
    const int own = zubversion() & 0x3fff; // without the mark of a standalone
    if (version == own)
        return 0;
    if (report) {
        bug("You are using %s version of '%s' (%d.%d.%d) than was shipped with Zub %d.%d.%d.",
            version > own ? "a newer" : "an older", name, major, minor, patch, own >> 8,
            own >> 4 & 0xf, own & 0xf);
        bug("Please verify your installation and your search paths.");
    }
    return version > own ? 1 : -1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
