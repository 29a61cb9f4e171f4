// Makes patchers of devices. A frozen one is a collective, in which its patcher finds its files.
#include "files/types/filetype.h"
#include "files/userfolders/dialogfolders.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collective.h"
#include "zub/atom.h"
#include "zub/devicefile.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/fileformat.h"
#include "zub/hashtab.h"
#include "zub/json.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <string>

constexpr uint32_t COLLECTIVE = filetype("zb@c");

// Only one type is asked for. Data of another kind is taken as the patcher's text by the caller.
static bool is_collective(const void* data, long size) {
    uint32_t type = 0;
    return fileformat_sniffdata(data, (uint64_t)size, &type, &COLLECTIVE, 1) && type == COLLECTIVE;
}

// Held for the caller. Null after a line in the console.
static xpcoll* open_collective(const char* name, const void* data, long size) {
    sysfile* file = nullptr;
    const sysmem_handle copy = sysmem_newhandle(0);
    // The collective reads from a copy, so the caller can free its data at once. The file takes
    // the copy over, and it is freed here only when no file came of it.
    if (!copy || sysmem_ptrandhand(data, copy, (uint64_t)size) ||
        sysfile_openhandle(copy, SYSFILE_MEMORY_FREE, &file) || !file) {
        if (copy)
            sysmem_freehandle(copy);
        return nullptr;
    }
    // On success the file stays open for the collective; when none is made, it is closed here.
    xpcoll* const x = xpcoll_opensysfile(name, COLLECTIVE, file, 0, 0, nullptr);
    if (x)
        xpcoll_reference(x);
    else
        sysfile_close(file);
    return x;
}

// What the device itself is; empty when the collective has no such entry.
static std::string toplevel_text(xpcoll* x) {
    sysfile* file = nullptr;
    uint64_t size = 0;
    if (xpcoll_openfile(nullptr, xpcoll_getvol(x), &file, SYSFILE_READ) || !file)
        return "";
    sysfile_geteof(file, &size);
    std::string text(size, 0);
    uint64_t done = size;
    sysfile_read(file, &done, text.data());
    sysfile_close(file);
    // A short read counts as no text, so a cut-off patcher is not passed on.
    return done == size ? text : "";
}

// False for a device that needs a newer program, which was told then.
static bool fits_version(const std::string& text) {
    // Without the application object or a reader nothing can be checked, and the device passes.
    void* const application = "zub"_sym->thing;
    jsonreader* const reader = application ? jsonreader_new() : nullptr;
    if (!reader)
        return true;
    atom parsed{};
    // Each missing key keeps its default: text without "appversion", or that can't be parsed, is
    // checked as 5.1.8, and one with 8, 5 and 2 as 8.5.2.
    long version[] = {5, 1, 8};
    if (!jsonreader_parse_len(reader, text.data(), (long)text.size(), &parsed) &&
        parsed.type == ATYPE_OBJ) {
        _dictionary* const d =
            dictionary_in(dictionary_in(&parsed, "patcher"_sym), "appversion"_sym);
        symbol* const keys[] = {"major"_sym, "minor"_sym, "revision"_sym};
        for (int i = 0; d && i < 3; ++i)
            dictionary_getdeflong(d, keys[i], version + i, version[i]);
        // `d` points into the parsed tree, so the tree is freed only after the numbers have been
        // read.
        object_free(parsed.value.as_obj);
    }
    object_free(reader);
    // A nonzero answer means that the application refuses this version.
    return !object_method(application, "checkpatcherversion"_sym, version[0], version[1],
                          version[2]);
}

void* lowload_jpatcher_fromkdev_data(const char* name, const void* data, long size,
                                     _hashtab* prototype) {
    main_thread_only();
    if (!data || size <= 0)
        return nullptr;
    xpcoll* collective = nullptr;
    // Two cases give no collective: data of another kind goes on as text, while a collective that
    // can't be opened ends the load.
    if (is_collective(data, size) && !(collective = open_collective(name, data, size)))
        return nullptr;
    std::string text = collective ? toplevel_text(collective) : "";
    if (text.empty())
        text.assign((const char*)data, (size_t)size);
    // The table carries "vol" and "collective" to the patcher, so one is made when the caller has
    // none. A caller's own table is filled in place.
    _hashtab* const table = prototype ? prototype : hashtab_new(0);
    void* patcher = nullptr;
    if (table && fits_version(text)) {
        if (collective) {
            hashtab_storelong(table, "vol"_sym, xpcoll_getvol(collective));
            hashtab_storeflags(table, "collective"_sym, collective, KFLAG_REF);
            if (_dictionary* const info = fileutils_get_kdev_info()) {
                dictionary_appendobject_flags(info, "collective"_sym, collective, KFLAG_REF);
                dictionary_appendlong(info, "frozen"_sym, 1);
            }
        }
        jpatcher_bulk_load_begin(); // devices often hold one patcher many times
        patcher =
            lowload_jpatcher_frombuffer_withobexprototype(text.data(), (long)text.size(), table);
        jpatcher_bulk_load_end();
        // A caller's prototype outlives this call, so the pointer is taken out before the
        // collective is let go below.
        hashtab_chuckkey(table, "collective"_sym);
    }
    if (table && table != prototype)
        object_free(table);
    // Ends the hold from open_collective. From here on the collective lasts only if something else
    // holds it.
    if (collective)
        xpcoll_dereference(collective);
    return patcher;
}

void* loader_loadkdev(const char* name, short path) {
    main_thread_only();
    _dictionary* const info = dictionary_new();
    if (!info)
        return nullptr;
    // The context is open around the whole load and has to end before `info`, which it was given,
    // is freed.
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_KDEV, info, nullptr);
    void* patcher = nullptr;
    sysmem_handle data = nullptr;
    _hashtab* const prototype = hashtab_new(0);
    if (prototype && !loader_loadkdev_tohandle(name, path, &data)) {
        dictionary_appendsym(info, "name"_sym, gensym(name));
        hashtab_storelong(prototype, "###pluginvol###"_sym, path);
        hashtab_storesym(prototype, "###pluginfilename###"_sym, gensym(name));
        hashtab_storeflags(prototype, "##attributedefiner##"_sym, nullptr, KFLAG_REF);
        // The bytes are read straight from the handle, so it must last until this returns. A
        // collective has its own copy by then, and the handle can be freed.
        patcher =
            lowload_jpatcher_fromkdev_data(name, *data, (long)sysmem_handlesize(data), prototype);
        sysmem_freehandle(data);
    }
    object_free(prototype);
    eventcontext_end();
    object_free(info);
    return patcher;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
