// Tells an object when a file or a folder changes on disk.
#include "zub/filewatcher.h"

#include "files/paths/diskname.h"
#include "files/paths/pathobject.h"
#include "files/watching/foldernotice.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <cerrno>

struct filewatcher {
    object ob;
    void* owner;
    t_pathid path;
    symbol* name; // empty: the folder itself
    int64_t moddate;
    struct clock* notice; // set by every change, so that several changes are told once
    foldernotice* folder;
    foldernotice* target; // of a link: where it leads
    char started;
};

constexpr long SETTLING = 1000; // milliseconds without a change before the owner hears of one

static zubclass* s_class;

static bool read_moddate(const filewatcher* x, int64_t* date) {
    uint64_t seconds = 0;
    if (path_getfilemoddate(x->name->name, x->path, &seconds))
        return false;
    *date = (int64_t)seconds;
    return true;
}

// Runs on the notification thread.
static void changed(void* notice) {
    clock_delay((struct clock*)notice, SETTLING);
}

static foldernotice* subscribe(filewatcher* x, const std::string& path) {
    const bool file = *x->name->name;
    int code = 0;
    foldernotice* made =
        foldernotice_start(file ? disk_foldername(path) : path, file ? disk_lastname(path) : "",
                           changed, x->notice, &code);
    static bool told; // of the system's limit: the next ones fail for the same reason
    const bool limit = code == ENOSPC || code == EMFILE || code == ENFILE;
    if (!made && !(limit && told)) {
        told |= limit;
        error("filewatcher: %s: can't subscribe to file, error %d", path.c_str(), code);
    }
    return made;
}

static void stop_listening(filewatcher* x) {
    foldernotice_stop(x->folder);
    foldernotice_stop(x->target);
    x->folder = x->target = nullptr;
}

// Where the item is now and, for a link, where it leads. False when its folder is gone.
static bool listen(filewatcher* x) {
    stop_listening(x);
    pathobject record;
    if (pathobject_frompath(&record, x->path))
        return false;
    std::string path = pathobject_finditem(&record, x->name->name);
    if (path.empty()) // a file that is being replaced
        path = pathobject_itempath(&record, x->name->name);
    if (path.empty())
        return false;
    x->folder = subscribe(x, path);
    const std::string target = *x->name->name ? disk_realpath(path) : "";
    if (!target.empty() && target != path)
        x->target = subscribe(x, target);
    return true;
}

static void filewatcher_update(filewatcher* x) {
    if (foldernotice_left(x->folder) || foldernotice_left(x->target))
        listen(x);
    int64_t date = 0; // of a file that was deleted, too
    if (*x->name->name) {
        read_moddate(x, &date);
        if (date == x->moddate)
            return;
    }
    x->moddate = date;
    // The owner may free the watcher.
    getfn(x->owner, gensym("filechanged"))(x->owner, x->name->name, (long)x->path);
}

static void filewatcher_freeinstance(filewatcher* x) {
    filewatcher_stop(x);
    if (x->notice)
        freeobject(x->notice);
}

static void filewatcher_initclass() {
    s_class = class_new("filewatcher", (method)filewatcher_new, (method)filewatcher_freeinstance,
                        sizeof(filewatcher), nullptr, ATYPE_CANT, 0);
    class_addmethod(s_class, (method)filewatcher_start, "start", ATYPE_CANT, 0);
    class_addmethod(s_class, (method)filewatcher_stop, "stop", ATYPE_CANT, 0);
    constexpr long fixed = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
    class_addattr(s_class, attr_offset_new("path", common_sym(filepath), fixed, nullptr, nullptr,
                                           offsetof(filewatcher, path)));
    class_addattr(s_class, attr_offset_new("moddate", gensym("atom_long"), 0, nullptr, nullptr,
                                           offsetof(filewatcher, moddate)));
    class_addattr(s_class, attr_offset_new("started", common_sym(char), fixed, nullptr, nullptr,
                                           offsetof(filewatcher, started)));
    class_register(common_sym(nobox), s_class);
}

filewatcher* filewatcher_new(void* owner, short path, const char* name) {
    if (!s_class)
        filewatcher_initclass();
    auto* x = (filewatcher*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->owner = owner;
    x->path = path;
    x->name = gensym(name ? name : "");
    if (*x->name->name && path <= 0 && path_namesfolder(path, name, 0)) {
        if (path_getpath(path, name, &x->path)) {
            cpost("filewatcher_new: error in path_getpath(), fatal.\n");
            object_free(x);
            return nullptr;
        }
        x->name = gensym("");
    }
    x->notice = clock_new(x, (method)filewatcher_update);
    if (!x->notice) {
        object_free(x);
        return nullptr;
    }
    clock_set_mainthread(x->notice, 1);
    return x;
}

long filewatcher_start(filewatcher* x) {
    if (x->path > 0 || (*x->name->name && !read_moddate(x, &x->moddate)))
        return KERR_GENERIC;
    filewatcher_stop(x);
    if (!listen(x)) {
        error("filewatcher: %s: can't reference file, error %d", x->name->name, KERR_GENERIC);
        return KERR_GENERIC;
    }
    x->started = 1;
    return KERR_NONE;
}

long filewatcher_start_result(filewatcher* x) {
    return filewatcher_start(x);
}

void filewatcher_stop(filewatcher* x) {
    stop_listening(x);
    x->started = 0;
    if (x->notice)
        clock_unset(x->notice);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
