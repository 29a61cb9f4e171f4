// The program's own folders, which start-up puts on the search path: its resources, and the folder
// that it lies in.
#include "files/loading/startupfiles.h"
#include "files/paths/diskname.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/searchpath.h"
#include "kernel/checks.h"
#include "platform/bundle.h"

// Puts the program's own folders on the search path. path_getplugpaths settles which folder is the
// support path; path_buildresources reads it back, does nothing while it is 0, and links that
// folder and the listed subfolders that it finds there. path_getapppaths adds the application's
// folder, unless that is a root.
const char* const* packages_getsearchpaths() {
    main_thread_only();
    static constexpr const char* names[] = {
        "devices",    "examples",     "extensions",   "externals",  "patchers", "help",
        "interfaces", "java-classes", "jsextensions", "jsui",       "media",    "misc",
        "docs",       "lessons",      "clippings",    "javascript", "code",     "extras",
        "tours",      "object-icons", nullptr,
    };
    return names;
}

// The first place that yields an id wins: Vx9 and then resources in the bundle, then resources in
// the application's folder. The application's folder itself is the last resort.
void path_getplugpaths() {
    main_thread_only();
    t_pathid support = 0;
    const std::string resources = bundle_resources(bundle_main());
    for (const char* name : {"Vx9", "resources"})
        if (!support)
            support = pathid_fromdiskpath(disk_join(resources, name));
    if (!support)
        path_getpath(path_getapppath(), "resources", &support);
    // Asked only while no support folder is found. A nonzero result leaves the support path as it
    // was.
    t_pathid library = 0;
    if (!support && g_zub_target_flags & EDITION_HOST && path_getpluginlibpath(&library))
        return;
    path_setsupportpath(support ? support : path_getapppath());
}

void path_buildresources() {
    main_thread_only();
    const t_pathid support = path_getsupportpath();
    if (!support)
        return;
    pathlink node{support, support, 0, nullptr, 0, 1};
    // The folder itself goes in ahead of its subfolders, and a name without a folder is passed
    // over.
    pathlink_append(&s_pathlist_search, &node, nullptr);
    path_addtoskiplist("unibrowser");
    path_setskipping(1);
    for (const char* const* name = packages_getsearchpaths(); *name; ++name) {
        t_pathid folder = 0;
        if (path_getpath(support, *name, &folder))
            continue;
        pathlink found{folder, support, 0, nullptr, support, 1};
        pathlink_append(&s_pathlist_search, &found, nullptr);
        path_addsubfolders(&s_pathlist_search, folder, support);
    }
    path_setskipping(0);
}

void path_getapppaths() {
    main_thread_only();
    const t_pathid application = path_getapppath();
    const bool standalone = single_check();
    pathobject record;
    if (!pathobject_frompath(&record, application) && !pathobject_isroot(&record))
        path_build(&s_pathlist_search, application, !standalone);
    if (standalone) {
        path_build(&s_pathlist_search, path_resourcespath(), 1);
        path_build(&s_pathlist_support, path_resourcespath(), 1);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
