// Finds the drivers at the start, and asks them for ports.
#include "files/paths/writingthread.h"
#include "kernel/checks.h"
#include "objects/midi/portsettings.h"
#include "objects/midi/system.h"
#include "zub/attr.h"
#include "zub/fileformat.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <cstdio>

long answers_message(void* x, symbol* selector) {
    return zgetfn(x, selector) != nullptr;
}

void sysmidi_adddriver(sysmidi* x, _sysmididriver* driver) {
    getfn(driver, gensym("setup"))(driver, x); // posts an error without one
    // The driver joins the list only once it is set up, and its settings are read last, when x
    // already knows it.
    linklist_append(x->drivers, driver);
    object_attach_byptr_register(x, driver, gensym("nobox"));
    x->settings->read(driver);
}

static void try_driver(sysmidi* x, const char* filename, t_pathid folder, uint32_t type) {
    char name[FILE_NAME_SIZE];
    // fileformat_stripsuffix changes the name in place, so it works on a copy.
    snprintf(name, sizeof name, "%s", filename);
    fileformat_stripsuffix(name, &type, 1);
    symbol* const being_made = gensym("#SM_DI");
    loader_setpath(type, folder);
    // The symbol points to x just while newinstance runs, so that code run by the construction can
    // find x without an argument.
    being_made->thing = x;
    auto* const driver = (_sysmididriver*)newinstance(gensym(name), 0, nullptr);
    being_made->thing = nullptr;
    if (!driver)
        return;
    symbol* const describe = gensym("mididriverinfo");
    // The driver reports here whether it is valid; one that can't answer counts as invalid and is
    // freed below.
    if (answers_message(driver, describe))
        object_method(driver, describe);
    else
        driver->valid = 0;
    if (driver->valid)
        sysmidi_adddriver(x, driver);
    else
        object_free(driver);
}

static void try_folder(sysmidi* x, t_pathid id) {
    folderstate* const state = path_openfolder(id);
    if (!state)
        return;
    uint32_t plugins[TYPELIST_MOST], type = 0;
    short count = 0;
    typelist_make(plugins, TYPELIST_EXTERNALS, &count);
    char name[FILE_NAME_SIZE];
    while (path_foldernextfile(state, &type, name, 0))
        if (typelist_included(type, plugins, count))
            try_driver(x, name, id, type);
    path_closefolder(state);
}

void sysmidi_initdrivers() {
    main_thread_only();
    sysmidi* const x = g_sysmidi;
    if (!x)
        return;
    t_pathid folder = 0;
    if (!path_sysnameinpath("mididrivers", &folder))
        try_folder(x, folder);
    // Only without a driver from the first folder: here the file that is found serves to name its
    // folder, and the plug-ins in that folder are tried, not this file alone.
    if (!sysmidi_hasdriver()) {
        char name[PATH_NAME_SIZE] = "coremidi";
        uint32_t plugins[TYPELIST_MOST], type = 0;
        short count = 0;
        typelist_make(plugins, TYPELIST_EXTERNALS, &count);
        if (!locatefile_extended(name, &folder, &type, plugins, count))
            try_folder(x, folder);
    }
    if (!sysmidi_hasdriver())
        error("No midi driver folder or default driver");
}

void sysmidi_stop() {
    main_thread_only();
    sysmidi* const x = g_sysmidi;
    // Settings are written while the drivers still run; they stop last.
    x->settings->write();
    writing_finish();
    for_each_driver([](_sysmididriver* driver) { object_method(driver, gensym("stop")); });
}

void sysmidi_openports(void* context) {
    main_thread_only();
    constexpr long own_ports = 2;
    sysmidi* const x = g_sysmidi;
    // Opens the ports just once. A null context may do so; one whose plugcontext isn't 2 returns
    // with `opened` still 0, so a later call can open them.
    if (!x || x->opened ||
        (context && object_attr_getlong(context, gensym("plugcontext")) != own_ports))
        return;
    // Set before the loop, so that a driver which comes back here from "openports" finds the work
    // begun.
    x->opened = 1;
    for_each_driver([](_sysmididriver* driver) { object_method(driver, gensym("openports")); });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
