// What the lower layers ask of packages and collectives.
#include "kernel/upcalls.h"

#include "files/loading/openers.h"
#include "files/loading/translated.h"
#include "files/paths/filestamp.h"
#include "kernel/object/symbol_literal.h"
#include "packages/bundleproperties.h"
#include "packages/collective.h"
#include "packages/collectives/record.h"
#include "packages/packages.h"
#include "packages/project.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/views/openwindows.h"
#include "zub/loader.h"
#include "zub/quit.h"
#include "zub/typedmess.h"

#include <vector>

// What the user opens or drops. The console may be closed.
static long install(const char* name, short path) {
    const long result = packages_unpack(name, path, 1, 1);
    // A negative result is a failure, zero is done, and anything above it means that the
    // installation waits for the next start.
    const char* const told = result < 0 ? "The package %s can't be installed. The console says why."
                             : result
                                 ? "The package %s will be installed when Zub starts the next time."
                                 : "The package %s is installed.";
    const std::string kept = packages_tellkept();
    ouchstring("%s", (translated(told, name) + (kept.empty() ? "" : " ") + kept).c_str());
    return result;
}

// Twice it would play twice. One that was built anew since is another one.
static long show_collective(const char* name, short path) {
    const FileStamp now = filestamp(name, path);
    // Ids instead of pointers, because the message sent below runs other code, after which a
    // patcher may be gone. Each id is looked up again right before its use.
    std::vector<symbol*> open;
    patcher_inwindow([&](_jpatcher* x, void*) {
        const auto* const from = (const xpcoll*)patcher_collective(x);
        // Counts patchers that stand in no box and come from a collective of this path and name.
        // Symbols are unique, so comparing pointers compares the names. A different stamp means a
        // file built anew, unless now is empty and there is nothing to compare with.
        if (from && !x->box && from->path == path && from->filename == gensym(name) &&
            (from->stamp == now || !now))
            open.push_back(x->patcherid);
        return false;
    });
    for (symbol* const id : open)
        if (_jpatcher* const x = jpatcher_frompatcherid(id))
            object_method(x, "front"_sym);
    return !open.empty();
}

// Fills the tables of function pointers through which lower layers reach this one without
// depending on it. Until it has run, the entries don't lead here, so it must come before the first
// call that is meant for packages.
void packages_fillupcalls() {
    g_upcalls.packages_createsubpathlist = packages_createsubpathlist;
    g_upcalls.packages_path_build = packages_path_build;
    g_upcalls.packages_getpackagepath_caseinsensitive = packages_getpackagepath_caseinsensitive;
    g_upcalls.packages_suspend_startup = packages_suspend_startup;
    g_upcalls.packages_resume_startup = packages_resume_startup;
    g_open_package = install;
    g_open_inproject = project_open_ownfile;
    g_show_collective = show_collective;
    g_open_device = loader_loadkdev;
    g_upcalls.classfilename_getproperty_forfile = classfilename_getproperty_forfile;
    g_upcalls.classfilename_verify_version = classfilename_verify_version;
    g_upcalls.event_locatefile_collectiveload = event_locatefile_collectiveload;
    g_upcalls.xpcoll_filesearch = xpcoll_filesearch;
    g_upcalls.xpcoll_gettype = xpcoll_gettype;
    g_upcalls.xpcoll_extload = xpcoll_extload;
    // The table uses void* where the functions here use xpcoll*, and function pointers of
    // different types don't convert by themselves, so small lambdas adapt them. They capture
    // nothing, which is what lets them become plain pointers.
    g_upcalls.xpcoll_open = [](const char* name, short path, uint32_t type, long load, long argc,
                               atom* argv) -> void* {
        return xpcoll_open(name, path, type, load, argc, argv);
    };
    g_upcalls.xpcoll_openfile = xpcoll_openfile;
    g_upcalls.xpcoll_fromvolid = [](short volume) -> void* { return xpcoll_fromvolid(volume); };
    g_upcalls.xpcoll_getpath = [](void* x) { return xpcoll_getpath((xpcoll*)x); };
    g_upcalls.xpcoll_gettemppath_forinstance = [](void* x) {
        return xpcoll_gettemppath_forinstance((xpcoll*)x);
    };
    g_upcalls.xpcoll_voltoname = xpcoll_voltoname;
    // The first argument is dropped, so only the volume counts.
    g_upcalls.xpcoll_sourcetype = [](void*, short volume) {
        return xpcoll_sourcetype(nullptr, volume);
    };
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
