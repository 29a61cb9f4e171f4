// The documents of a project: its patchers and other files that are open. Each is open once,
// belongs to the project however it was opened, and keeps it alive.
#include "files/paths/diskname.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "kernel/upcalls.h"
#include "packages/editedfiles.h"
#include "packages/projects/opened.h"
#include "packages/projects/records.h"
#include "patcher/patcher.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/parts.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/views/openwindows.h"
#include "patcher/windowcalls.h"
#include "zub/attr.h"
#include "zub/fileformat.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <string>
#include <utility>

// --- As long as they are open

// Untitled patchers, and those that were saved elsewhere or opened by one of the project's
// patchers: they are none of its files, but find these as long as they are open.
static bool has_otherpatchers(_project* x) {
    return patcher_inwindow([x](_jpatcher* each, void*) {
        return patcher_project(jpatcher_get_toppatcher(each)) == &x->header;
    });
}

// Something may have been opened since.
static void free_unused(_project* x) {
    const auto used = [x] { return x->projectwindow || x->openitemcount > 0 || x->devicepatcher; };
    x->lingers = 0;
    if (used())
        return;
    if (has_otherpatchers(x)) {
        x->lingers = 1;
        return;
    }
    const ObjectWatch there(x);
    const bool closes = project_may_close(x);
    if (!there || used()) // which took a while
        return;
    if (closes)
        object_free(x);
    else
        g_windows.project_vis(x);
}

void project_free_later(_project* x) {
    if (!x->devicepatcher)
        defer_low(x, (method)free_unused, nullptr, 0, nullptr);
}

void project_patcher_left(_project* x) {
    if (x->lingers && !x->freeing)
        project_free_later(x);
}

void project_document_closed(_project* x) {
    if (x->autoorganize)
        project_organize(x, 0);
    if (!x->projectwindow && x->openitemcount <= 0)
        project_free_later(x); // its window was closed meanwhile
}

void project_document_gone(_project* x, void* document) {
    dataspec* closed = nullptr;
    for (const auto& [lower, item] : x->parts->byname)
        if (item->document == document)
            closed = item;
    if (!closed)
        return;
    closed->document = nullptr;
    --x->openitemcount;
    if (closed->patcher == document)
        closed->patcher = nullptr;
    else if (!closed->isexplicit && !closed->dependents)
        project_delete_dataspec(x, closed, 1); // nobody has needed it since
    project_document_closed(x);
    project_view_update(x);
}

// --- Joining

// The document is the item's from now on, and closes with it. One that was saved as another file
// leaves its old item.
static void hold(_project* x, dataspec* item, void* document) {
    if (item->document == document)
        return;
    project_view_update(x); // which says what is open
    for (const auto& [lower, other] : x->parts->byname)
        if (other->document == document) {
            item->document = std::exchange(other->document, nullptr);
            return;
        }
    object_attach_byptr_register(x, document, "nobox"_sym);
    item->document = (object*)document;
    ++x->openitemcount;
}

static bool is_device(void* document) {
    void* marked = nullptr;
    return !object_obex_lookup(document, "##kdev##"_sym, &marked);
}

bool project_playsitem(const dataspec* item) {
    return item->document && !item->patcher && jpatcher_is_patcher(item->document) &&
           !is_device(item->document);
}

bool project_save_played(_project* x, const dataspec* only) {
    std::set<std::string> files;
    for (const auto& [lower, item] : x->parts->byname)
        if (project_playsitem(item) && (!only || item == only))
            files.insert(project_playedfile(item));
    return save_editedfiles([&](const std::string& path) { return files.contains(path); });
}

std::string project_playedfile(const dataspec* item) {
    const auto* const document = (const _jpatcher*)item->document;
    return disk_join(diskfolder((t_pathid)document->path).path,
                     disk_name(document->filename->name));
}

// The patcher of an open window. A second one of its file would play as well, and overwrite what is
// saved from the first.
static void* opened_before(const char* name, t_pathid path) {
    void* const opened = loader_findtoplevelwindow(name, path);
    return opened && jpatcher_is_patcher(opened) ? opened : nullptr;
}

// One of another project stays there.
static bool may_join(_project* x, void* document) {
    void* const project = object_attr_getobj(document, "project"_sym);
    return !project || project == x || is_device(document);
}

static void join(_project* x, dataspec* item, void* document) {
    if (!item->document)
        hold(x, item, document);
    if (jpatcher_is_patcher(document) && !is_device(document) &&
        object_attr_getobj(document, "project"_sym) != x)
        boxes_lookagainafter((_jpatcher*)document,
                             [=] { object_attr_setobj(document, "project"_sym, x); });
}

static void take_from(_project* x, dataspec* item, const char* name, t_pathid folder) {
    if (item->document || !project_spec_ispatcher(item))
        return;
    void* const opened = opened_before(name, folder);
    if (opened && may_join(x, opened))
        join(x, item, opened);
}

void project_take_opened(_project* x, dataspec* item) {
    if (!x->loading && item->folder && is_own(item))
        take_from(x, item, item->name->name, item->folder->path);
}

void project_take_original(_project* x, dataspec* item) {
    char name[PATH_NAME_SIZE];
    if (const t_pathid folder = project_dataspec_topath(x, item, name).path; folder < 0)
        take_from(x, item, name, folder);
}

void project_bring_opened(_project* x, const char* name, t_pathid from, const char* newname,
                          t_pathid to) {
    void* const opened = opened_before(name, from);
    if (opened && may_join(x, opened) && !is_device(opened) && !opened_before(newname, to))
        jpatcher_filemoved((_jpatcher*)opened, newname, to);
}

void project_take_patcher(_project* x, void* patcher) {
    dataspec* item = nullptr;
    const auto* const document = (_jpatcher*)patcher;
    if (!project_itemname_is_unique(x, document->filename->name, &item) && item->folder &&
        item->folder->path == document->path)
        join(x, item, patcher);
}

// --- Opening

static bool opens_as_document(uint32_t type) {
    uint32_t types[TYPELIST_MOST];
    short count = 0;
    typelist_make(types, TYPELIST_PATCHERS | TYPELIST_DEVICES | TYPELIST_SNIPPETS, &count);
    return std::find(types, types + count, type) != types + count;
}

// Sounds, films and pictures: with the program that the user chose for them.
static bool opens_elsewhere(const dataspec* item) {
    for (const char* kind : {"audiofile", "moviefile", "imagefile"})
        if (!strcmp(item->kind, kind))
            return true;
    return false;
}

static long open_elsewhere(const char* name, t_pathid path) {
    void* const workspace = object_new("nobox"_sym, "workspace"_sym);
    if (!workspace)
        return 0;
    object_method(workspace, "open"_sym, (long)path, name, "");
    object_free(workspace);
    return 1;
}

long project_open_dataspec_vis(_project* x, dataspec* item, long show) {
    const InProject context(x);
    if (item->document) {
        if (show)
            object_method(item->document, "front"_sym);
        return 0;
    }
    char name[PATH_NAME_SIZE];
    t_pathid path = 0;
    long local = item->local;
    if (project_locate_dataspec(x, item, name, &path, &local) || !path)
        return 0;
    symbol* const itemname = item->name;
    void* document = nullptr;
    if (path == PROJECT_INPATCHER) {
        document = item->patcher;
    } else {
        fileinfo info{};
        path_extendedfileinfo(name, path, &info, nullptr, 0, 1);
        if (opens_elsewhere(item))
            return open_elsewhere(name, path);
        if (!opens_as_document(info.type) ||
            (info.type == filetype("TEXT") && !project_spec_ispatcher(item)))
            return g_upcalls.jed_openfile(name, path);
        document = opened_before(name, path);
        if (document && !may_join(x, document)) {
            if (show)
                object_method(document, "front"_sym);
            return 0;
        }
        if (!document)
            document = fileload_type(name, path, info.type);
        recent_add(name, path, info.type, 0);
    }
    dataspec* found = nullptr; // loading runs the patcher's objects
    project_itemname_is_unique(x, itemname->name, &found);
    if (!document || found != item)
        return 1;
    join(x, item, document);
    if (show)
        object_method(document, "vis"_sym);
    return 1;
}

long project_open_dataspec(_project* x, dataspec* item) {
    return project_open_dataspec_vis(x, item, 1);
}

void* project_open_patcher(_project* x, const char* name, long show) {
    catref* patchers = nullptr;
    project_resolve_catname(x, "patchers", &patchers);
    dataspec* const item = project_spec_from_cat_item_impl(x, patchers, name, 1);
    if (!item)
        return nullptr;
    if (!item->document)
        project_open_dataspec_vis(x, item, show);
    dataspec* const still = project_spec_from_cat_item_impl(x, patchers, name, 1);
    return still ? still->document : nullptr;
}

// --- Saving and closing

// The item of a file that a document was saved as, if there is a place for it.
static dataspec* item_for(_project* x, const void* document, const char* name, t_pathid folder) {
    dataspec* item = nullptr;
    char found[PATH_NAME_SIZE];
    if (!project_itemname_is_unique(x, name, &item) && !project_item_istwin(item, name))
        return project_dataspec_topath(x, item, found).path == folder &&
                       (!item->document || item->document == document)
                   ? item
                   : nullptr;
    return project_add_item(x, name, folder);
}

void project_release_document(_project* x, dataspec* item) {
    object_detach_byptr(x, std::exchange(item->document, nullptr));
    --x->openitemcount;
    project_document_closed(x);
}

long project_document_saved(_project* x, void* document, const char* name, long folder) {
    dataspec* old = nullptr;
    for (const auto& [lower, item] : x->parts->byname)
        if (item->document == document)
            old = item;
    if (!old)
        project_take_patcher(x, document);
    if (!old || old->path == PROJECT_INPATCHER)
        return KERR_NONE;
    dataspec* const item =
        x->devicepatcher && x->readonly ? nullptr : item_for(x, document, name, (t_pathid)folder);
    if (item) {
        hold(x, item, document);
        project_changed(x);
    } else {
        project_release_document(x, old);
    }
    project_view_update(x);
    return item ? KERR_NONE : KERR_GENERIC;
}

static bool is_open(void* document) {
    symbol *space, *name;
    if (object_findregisteredbyptr(&space, &name, document))
        return false;
    // A patcher goes a little later than its window.
    return !jpatcher_is_patcher(document) || jpatcher_get_firstview(document);
}

bool project_close_dataspec(_project* x, dataspec* item) {
    object* const document = item->document;
    if (!document)
        return true;
    symbol* const name = item->name;
    object_detach_byptr(x, document); // the project stays until then
    object_method(document, "wclose"_sym);
    dataspec* now = nullptr;
    if (project_itemname_is_unique(x, name->name, &now) || now != item)
        return false;
    if (is_open(document)) {
        object_attach_byptr_register(x, document, "nobox"_sym);
        return false;
    }
    item->document = nullptr;
    --x->openitemcount;
    return true;
}

// Closes its document, which may ask the user.
void project_close_document(_project* x, dataspec* item) {
    object* const document = item->document;
    if (!document)
        return;
    object_detach_byptr(x, document);
    item->document = nullptr;
    if (item->path != PROJECT_INPATCHER) // a device closes with its own window
        object_method(document, "wclose"_sym);
    --x->openitemcount; // the project stays until then
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
