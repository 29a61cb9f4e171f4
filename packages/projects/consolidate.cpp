// Collecting all that a project uses in its folder, and letting go of it again.
//
// Files are only ever moved to free places: first out of the way, into a working folder, then each
// to its category, and what nobody uses into "_DeletedItems". So whenever it ends, every file is
// somewhere in the project's folder.
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "packages/archive.h"
#include "packages/files.h"
#include "packages/projects/records.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

#include <cstring>
#include <string>

const char* const CONSOLIDATING_FOLDER = "_ConsolidateTemp";

// --- Documents have to close first

static long project_itfn_preconsolidate(_project* x, dataspec* item, catref*, void*) {
    if (!item->document)
        return 0;
    if (item->patcher) {
        void* const view = jpatcher_get_firstview(item->patcher);
        const symbol* const file = jpatcher_get_filepath(item->patcher);
        const bool wanted = view && jpatcher_getdirty(item->patcher) && file && *file->name;
        if (void* const window = wanted ? object_method(view, "getwind"_sym) : nullptr)
            object_method(window, "save"_sym);
        return 0;
    }
    symbol* const name = item->name;
    void* const view =
        jpatcher_is_patcher(item->document) ? jpatcher_get_firstview(item->document) : nullptr;
    item->unlocked = view && !object_attr_getlong(view, "locked"_sym);
    const bool closed = project_close_dataspec(x, item);
    dataspec* now = nullptr; // the user may have been asked
    if (project_itemname_is_unique(x, name->name, &now) || now != item)
        return 0;
    if (!closed)
        return 2;
    item->consolidating = true;
    return 0;
}

static long project_itfn_disablewatchers(_project* x, dataspec* item, catref*, void*) {
    project_unwatch_dataspec(x, item);
    return 0;
}

static void open_again(_project* x, symbol* name) {
    dataspec* item = nullptr;
    if (project_itemname_is_unique(x, name->name, &item) || item->document)
        return;
    const bool unlocked = std::exchange(item->unlocked, false);
    project_open_dataspec(x, item);
    if (unlocked && !project_itemname_is_unique(x, name->name, &item) && item->document)
        if (void* const view = jpatcher_get_firstview(item->document))
            object_attr_setlong(view, "locked"_sym, 0);
}

static void reopen(_project* x, dataspec* item) {
    if (std::exchange(item->consolidating, false))
        defer_low(x, (method)open_again, item->name, 0, nullptr);
}

// --- Out of the way

// All that may move, each below a folder of its old name. What is left alone stays in its place.
static void gather(_project* x, t_pathid from, t_pathid to) {
    for (const folderentry& each : list_folder(from)) {
        const char* const name = each.name.c_str();
        if (each.link || !strcmp(name, CONSOLIDATING_FOLDER))
            continue;
        if (!each.inner) {
            if (project_may_move(name))
                move_keeping(from, name, to);
            continue;
        }
        t_pathid there = 0;
        if (project_folder_filtered_impl(x, from, name, 1) || path_createfolder(to, name, &there) ||
            !there)
            continue;
        gather(x, each.inner, there);
        remove_emptyfolder(each.inner);
        remove_emptyfolder(there);
    }
}

// Those that files have left.
static void remove_emptyfolders_in(t_pathid folder) {
    for (const folderentry& each : list_folder(folder, true))
        if (each.inner) {
            remove_emptyfolders_in(each.inner);
            remove_emptyfolder(each.inner);
        }
}

// --- And back

struct Consolidation {
    t_pathid temp; // the working folder
};

static bool in_filtered(_project* x, t_pathid folder) {
    char name[PATH_NAME_SIZE];
    t_pathid parent = 0;
    for (; folder && folder != x->path; folder = parent)
        if (path_getname(folder, name, &parent) || !parent || parent == folder ||
            project_folder_filtered_impl(x, parent, name, 1))
            return true;
    return false;
}

// Into the folder of its category. False when it stays where it is.
static bool place(_project* x, dataspec* item, catref* category, const char* name, t_pathid from,
                  bool move) {
    const t_pathid target = project_getpathforcategory(x, category);
    if (!target)
        return false;
    std::string now = name;
    if (target != from && !(exists_exactly(target, name) && same_content(from, name, target, name)))
        now = move ? move_keeping(from, name, target) : copy_keeping(from, name, target);
    if (now.empty()) {
        object_error(x, "could not bring %s into the project", name);
        return false;
    }
    if (now != item->name->name)
        project_rename_dataspec(x, item, now.c_str());
    item->path = 0;
    item->missing = false;
    project_watch_dataspec_forfile(x, item, target);
    reopen(x, item);
    return true;
}

static long project_itfn_postconsolidate(_project* x, dataspec* item, catref* category,
                                         void* data) {
    const t_pathid temp = ((Consolidation*)data)->temp;
    char name[PATH_NAME_SIZE];
    t_pathid found = 0;
    long local = item->local;
    if (item->path == PROJECT_INPATCHER)
        return 0;
    if (project_locate_dataspec(x, item, name, &found, &local) || found >= 0) {
        reopen(x, item);
        return 0;
    }
    const bool inproject = path_inpath(found, x->path);
    if (inproject && !path_inpath(found, temp) && in_filtered(x, found)) {
        project_watch_dataspec_forfile(x, item, found);
        reopen(x, item);
    } else if (!place(x, item, category, name, found, path_inpath(found, temp))) {
        return 0;
    }
    item->local = true;
    item->localchanged = false;
    item->path = 0;
    return 0;
}

static long project_itfn_deconsolidate(_project* x, dataspec* item, catref* category, void* data) {
    const t_pathid temp = ((Consolidation*)data)->temp, before = path_getdefault();
    char name[PATH_NAME_SIZE];
    t_pathid found = 0;
    uint32_t type = 0;
    long local = 0;
    if (item->path == PROJECT_INPATCHER)
        return 0;
    path_setdefault(path_getapppath(), 0);
    strncpy_zero(name, item->name->name, sizeof name);
    // By its place in the search path, not by what the project knows of it.
    const bool outside =
        !locatefile_extended_flags_internal(name, &found, &type, nullptr, 0, LOCATE_NO_DEFAULT);
    if (!outside)
        local = !project_doresolvefile(x, name, &found, 0);
    path_restoredefault(before);
    if ((outside || local) && found && !path_inpath(found, x->path)) {
        item->local = !outside;
        item->path = 0;
        item->missing = false;
        project_watch_dataspec_forfile(x, item, found);
        reopen(x, item);
    } else if (strncpy_zero(name, item->name->name, sizeof name);
               !project_path_resolvefile_recursive(name, temp, &found)) {
        place(x, item, category, name, found, true);
    } else {
        reopen(x, item);
        return 0;
    }
    item->localchanged = false;
    return 0;
}

static t_pathid inner_folder(t_pathid folder, const char* name) {
    t_pathid inner = 0;
    return folder && !path_getpath(folder, name, &inner) ? inner : (t_pathid)0;
}

static long consolidate(_project* x, bool collect) {
    if (!project_has_path(x) || x->busy || x->unreadable)
        return 0;
    project_save_now(x);
    if (project_iterate_specs(x, project_itfn_preconsolidate, nullptr))
        return 0;
    // What patchers need goes with them.
    const char shown = std::exchange(x->showdependencies, 1);
    project_find_dependencies(x, nullptr);
    project_read_needs(x, 0);

    x->busy = 1;
    project_filewatchers_free(x);
    project_iterate_specs(x, project_itfn_disablewatchers, nullptr);
    // A run that didn't come to its end has left files there.
    if (const t_pathid old = inner_folder(x->path, CONSOLIDATING_FOLDER))
        merge_keeping(old, x->path);
    Consolidation run{0};
    if (!path_createfolder(x->path, CONSOLIDATING_FOLDER, &run.temp) && run.temp) {
        gather(x, x->path, run.temp);
        auto* const self = (searchpathentry*)linklist_getindex(x->searchpaths, 0);
        const bool hide = !collect && self && self->self;
        if (hide)
            self->enabled = false;
        project_pathcache_rebuild(x);
        project_iterate_specs(
            x, collect ? project_itfn_postconsolidate : project_itfn_deconsolidate, &run);
        if (hide)
            self->enabled = true;
        project_pathcache_free(x);
        remove_emptyfolders_in(run.temp);
        t_pathid left = 0;
        if (!is_emptyfolder(run.temp) && !path_createfolder(x->path, "_DeletedItems", &left) &&
            left)
            merge_keeping(run.temp, left);
        remove_emptyfolder(run.temp);
    } else {
        object_error(x, "could not make a folder for the files of the project");
    }
    x->busy = 0;
    project_pathcache_rebuild(x);
    project_follow_files(x);
    project_itfn_updatepathids(x);
    if (!shown)
        project_set_showdependencies(x, 0);
    project_organize_setup(x, 0);
    x->unsaved = 1;
    project_save_now(x);
    project_view_update(x);
    return 0;
}

// --- Archives

static void pack_snapshot(_project* x) {
    const bool device = project_is_device(x);
    const std::string suffix = device ? ".zip" : ".zubzip", inner = device ? ".kdev" : "";
    std::string stem = x->name->name;
    if (device && stem.find(".kdev") != std::string::npos)
        stem.resize(stem.find(".kdev"));
    stem += date_suffix("_%4u%02u%02u_%02u%02u%02u");
    char name[PATH_NAME_SIZE];
    strncpy_zero(name, (stem + inner + suffix).c_str(), sizeof name);
    const uint32_t types[] = {device ? filetype("zip ") : filetype("mZip")};
    t_pathid folder = 0;
    uint32_t type = types[0];
    dialog_setkey(filetype("pZIP"));
    eventcontext_watch(x);
    const short cancelled = saveasdialog_extended(name, &folder, &type, types, 1);
    if (!eventcontext_unwatch() || cancelled || !folder)
        return;
    std::string archive = name;
    if (archive.find(suffix) == std::string::npos)
        archive += suffix;
    if (device) {
        if (project_freezedevice_and_ziptofile(x, (stem + inner).c_str(), folder, archive.c_str()))
            object_error(x, "%s: could not create device project snapshot", x->name->name);
        return;
    }
    project_pack(x, archive.substr(0, archive.find(suffix)).c_str(), folder, archive.c_str());
}

long project_pack(_project* x, const char* clonename, short folder, const char* archive) {
    // In a folder of its own: an earlier one may be left there.
    t_pathid temp = 0;
    char source[PATH_NAME_SIZE], target[PATH_NAME_SIZE];
    if (path_createfolder(path_tempfolder(), symbol_unique()->name, &temp) || !temp)
        return KERR_GENERIC;
    long result = KERR_GENERIC;
    if (_project* const clone = project_clone(x, clonename, temp)) {
        consolidate(clone, true);
        const t_pathid made = clone->path;
        object_free(clone);
        if (!path_topathname(made, "", source) && !path_topotentialname(folder, archive, target, 0))
            result = archive_zip(source, target);
    }
    if (result)
        object_error(x, "could not pack project %s into %s", x->name->name, archive);
    char own[PATH_NAME_SIZE];
    t_pathid parent = 0;
    if (!path_getname(temp, own, &parent) && parent)
        path_deletefolder(parent, own); // copies only
    return result;
}

long project_consolidate(_project* x, long collect, long snapshot) {
    if (snapshot)
        pack_snapshot(x);
    else
        consolidate(x, collect != 0);
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
