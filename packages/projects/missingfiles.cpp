// What a project hears of its files on disk: which of them are missing, come back or have changed.
#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/pathfiles.h"
#include "files/paths/pathobject.h"
#include "kernel/object/symbol_literal.h"
#include "packages/projects/records.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherproject.h"
#include "zub/attr.h"
#include "zub/obex.h"
#include "zub/object.h"

#include <atomic>
#include <iterator>
#include <mutex>
#include <utility>

// Keeps the items of a project in step with the disk. Changes come in through project_filechanged
// and, for files that the program saves itself, through a locked list that project_take_savedfiles
// empties later. Both mark an item as missing when its file is gone or replaced, and this function
// then looks for it again: it passes over items that have a folder and aren't marked, so a loss
// has to be marked before the call. The folder watchers are started, stopped and freed at the end.
void project_check_missing(_project* x) {
    bool any = false;
    const auto all = x->parts->byname; // a name may gain its suffix on the way
    for (const auto& [lower, item] : all) {
        if (!item->missing && (item->folder || item->path == PROJECT_INPATCHER))
            continue;
        char name[PATH_NAME_SIZE];
        t_pathid folder = 0;
        long local = item->local;
        // A missing item is first tried at its saved place. Its path is set before
        // project_locate_dataspec runs, so that the search can start from there.
        if (const t_pathid back = item->missing ? project_saved_place(x, item->place) : 0;
            back && path_exists(back, item->name->name))
            item->path = back;
        // Counts as missing when the search fails, and also when it succeeds without giving a
        // folder.
        const bool missing = project_locate_dataspec(x, item, name, &folder, &local) || !folder;
        const bool came = item->missing && !missing;
        // Only a change of state sets this, so the view is updated once after the loop, and not at
        // all when everything stayed as it was.
        any |= missing != item->missing;
        item->missing = missing;
        if (came && folder < 0)
            project_take_kind(x, item, folder);
        if (!missing) {
            project_watch_dataspec_forfile(x, item, folder);
            if (project_spec_ispatcher(item))
                project_find_dependencies(x, item->name);
        }
    }
    if (any)
        project_view_update(x);
}

// With a name, one item is dealt with; without one, the project as a whole is organized or its
// path cache rebuilt. Nothing happens while the project is busy or being freed.
void project_filechanged(_project* x, const char* name, long path) {
    if (x->freeing || x->busy)
        return;
    if (name && *name) {
        dataspec* item = nullptr;
        // True means that no item bears the name, so the change concerns nothing in the project.
        if (project_itemname_is_unique(x, name, &item))
            return;
        symbol* const itemname = item->name;
        // The file has left its folder. The watch ends and the mark is set first, since
        // project_check_missing would otherwise skip the item; the record below is then made from
        // wherever it was found.
        if (item->folder && !path_exists(item->folder->path, itemname->name)) {
            project_unwatch_dataspec(x, item);
            item->missing = true;
            project_check_missing(x);
        }
        char found[PATH_NAME_SIZE];
        itemrecord record = project_dataspec_topath(x, item, found);
        if (project_spec_ispatcher(item)) {
            // What was known of the patcher's dependencies is dropped before it is read again, so
            // that those it no longer uses don't stay.
            project_forget_dependent(x, itemname);
            project_find_dependencies(x, itemname);
        }
        // The record lives on the stack, so a receiver can use its address only during this call.
        object_notify(x, "modified"_sym, &record);
        project_view_update(x);
    } else if (!x->autoorganize || !project_organize(x, 0)) {
        // The watchers rest while the cache is rebuilt. With autoorganize off,
        // project_filewatchers_start returns at once and they stay stopped.
        project_filewatchers_stop(x);
        project_pathcache_rebuild(x);
        project_filewatchers_start(x);
    }
    project_check_missing(x);
}

// --- Files that the program itself saves there

static std::atomic<long> s_open; // projects: without one nobody wants to know
static std::mutex s_lock;        // guards the next
// Allocated and never destroyed, so that a file saved while the program ends still finds a living
// list.
static auto& s_saved = *new std::vector<std::string>;
static qelem* s_savedqelem;

// Only notes the path and leaves the work to the qelem. The list is emptied as a whole there, so
// several saves can share one run.
static void file_saved(const char* path) {
    if (!s_open)
        return;
    {
        const std::lock_guard hold(s_lock);
        s_saved.emplace_back(path);
    }
    qelem_set(s_savedqelem);
}

static bool wants_saved(_project* x, const std::string& path) {
    const std::string top =
        x->freeing || x->busy || x->devicepatcher || x->unreadable ? "" : diskfolder(x->path).path;
    if (top.empty() || !disk_isinside(path, top) || path == top)
        return false;
    const std::string name = disk_lastname(path);
    if (!project_may_move(name.c_str()))
        return false;
    const leftfolders left(x);
    // Tests each folder between the project and the file. For "/p" and "/p/media/old/a.wav", at
    // starts at 3 and end is 8, giving "media", then "old"; the file name has no slash after it
    // and isn't tested here.
    for (size_t at = top.size() + 1, end; (end = path.find('/', at)) != path.npos; at = end + 1)
        if (left.has(path.substr(at, end - at).c_str(), listedfolder(path.substr(0, end))))
            return false;
    return true;
}

// Whether patchers that read the item, which lies outside, have just written one of their own in
// its place: what they write by a plain name lies beside them. They want to read that from now on.
static bool is_replaced(_project* x, const dataspec* item, t_pathid folder) {
    if (project_spec_ispatcher((dataspec*)item) || !item->folder ||
        path_inpath(item->folder->path, x->path))
        return false;
    bool beside = false;
    // Looks for an open patcher of this project that sits in no box and lies in the folder of the
    // saved file.
    jpatcher_each([&](_jpatcher* each) {
        beside |= !each->box && each->path == folder && patcher_project(each) == &x->header;
    });
    return beside;
}

void project_take_savedfiles() {
    std::vector<std::string> saved;
    {
        const std::lock_guard hold(s_lock);
        // Swapping empties the shared list and lets go of the lock before any work. A save during
        // the loop calls file_saved, which would otherwise wait for a lock that its own thread
        // holds.
        saved.swap(s_saved);
    }
    for (const std::string& path : saved)
        project_each_open([&](_project* x) {
            const std::string name = system_name(disk_lastname(path));
            dataspec* item = nullptr;
            if (!wants_saved(x, path))
                return;
            const t_pathid folder = pathid_fromdiskpath(disk_foldername(path));
            if (!project_itemname_is_unique(x, name.c_str(), &item)) {
                if (project_item_istwin(item, name.c_str())) {
                    if (project_add_item(x, name.c_str(), folder))
                        project_changed(x);
                    return project_view_update(x);
                }
                if (is_replaced(x, item, folder))
                    item->missing = true; // so that the new one takes its place
            }
            // A known item that is present is only refreshed. A new name, or an item just marked
            // as missing, is added from the folder of the saved file; if that fails, a search may
            // still find it.
            if (item && !item->missing)
                project_take_opened(x, item);
            else if (!project_add_file(x, name.c_str(), folder, nullptr, nullptr))
                project_check_missing(x);
        });
}

void project_watch_savedfiles(long open) {
    // The order matters: file_saved uses the qelem as soon as s_open isn't zero, so the qelem is
    // made first and the count is set last.
    if (!s_savedqelem)
        s_savedqelem = qelem_new(nullptr, (method)project_take_savedfiles);
    g_file_saved = file_saved;
    s_open = open;
}

// Can be called again at any time: existing watchers are kept, and only those not yet started are
// started. Each name belongs to the slot of the same index, with the empty one for the project
// folder itself.
void project_filewatchers_start(_project* x) {
    static constexpr const char* names[] = {"", "patchers", "media", "data", "code", "other"};
    if (!x->autoorganize || x->busy || !project_has_path(x))
        return;
    for (size_t i = 0; i < std::size(names) && !x->freeing; ++i) {
        filewatcher*& watcher = x->folderwatchers[i];
        if (*names[i] && !path_exists(x->path, names[i])) {
            // The slot is cleared before the object is freed, so nobody finds a dying watcher in
            // it. If the folder appears later, the next call makes a new one.
            object_free(std::exchange(watcher, nullptr));
            continue;
        }
        if (!watcher)
            watcher = filewatcher_new(x, x->path, names[i]);
        if (watcher && !object_attr_getchar(watcher, "started"_sym))
            filewatcher_start(watcher);
    }
}

void project_filewatchers_stop(_project* x) {
    for (filewatcher* each : x->folderwatchers)
        if (each)
            filewatcher_stop(each);
}

void project_filewatchers_free(_project* x) {
    for (filewatcher*& each : x->folderwatchers)
        object_free(std::exchange(each, nullptr));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
