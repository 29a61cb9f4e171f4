/*
 * Calls functions back once a folder that was missing turns up. await_folder files them by path in
 * s_awaited and makes one object for each path, which watches the nearest folder that exists on
 * the way there. Each change leads to look, which either sets the watch anew or, when the folder
 * has come, removes the entry, frees the object and runs the functions. The object points at the
 * key of its entry, so the entry has to outlive it.
 */
#include "files/watching/awaitedfolders.h"

#include "files/paths/diskname.h"
#include "files/paths/pathobject.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/filewatcher.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <sys/stat.h>
#include <utility>
#include <vector>

// Watches the nearest folder around the one that is away.
struct awaitedfolder {
    object ob;
    const std::string* path;
    filewatcher* watcher;
    qelem* look; // again, soon
};

static zubclass* s_class;
// A std::map never moves its keys when others come or go, which awaitedfolder's path pointer
// relies on.
static auto& s_awaited = *new std::map<std::string, std::vector<void (*)(const std::string&)>>;

static bool is_folder(const std::string& path) {
    struct stat status;
    return !stat(path.c_str(), &status) && S_ISDIR(status.st_mode);
}

// A link on the way may lead to a drive, which comes somewhere else.
static std::string nearest_folder(std::string path) {
    std::string around;
    // The limit ends the search when links lead to each other in a circle.
    for (int links = 0; links < 20; ++links) {
        std::string away = path;
        // Climbs until a folder exists; away is then the item just below it that is missing. If
        // /home/u/disk is a broken link, /home/u/disk/a/b ends with around at /home/u and away at
        // /home/u/disk.
        for (around = disk_foldername(away); around != "/" && !is_folder(around);
             around = disk_foldername(away))
            away = around;
        std::error_code code;
        const std::filesystem::path target = std::filesystem::read_symlink(away, code);
        if (code)
            break;
        // Puts the link's target in place of the link and keeps the rest: with disk leading to
        // /media/d, the next round looks for /media/d/a/b. An absolute target replaces around, a
        // relative one is joined to it.
        path = (std::filesystem::path(around) / target).lexically_normal().string() +
               path.substr(away.size());
    }
    return around;
}

static void watch(awaitedfolder* x) {
    // This may be the very watcher whose message led here. That works because filewatcher_update
    // doesn't touch it after telling its owner.
    object_free(std::exchange(x->watcher, nullptr));
    x->watcher = filewatcher_new(x, pathid_fromdiskpath(nearest_folder(*x->path)), nullptr);
    if (x->watcher)
        filewatcher_start(x->watcher);
}

static void look(awaitedfolder* x) {
    if (!is_folder(*x->path))
        return watch(x); // one on the way to it may have come
    // Taken out before the functions run, so one that awaits the same path again gets a fresh
    // entry. The extracted node keeps the path alive while the object is freed and the functions
    // are called.
    const auto back = s_awaited.extract(*x->path);
    object_free(x);
    for (const auto tell : back.mapped())
        tell(back.key());
}

static void filechanged(awaitedfolder* x, const char*, long) {
    look(x);
}

static void awaitedfolder_free(awaitedfolder* x) {
    object_free(x->watcher);
    qelem_free(x->look);
}

void await_folder(const std::string& path, void (*back)(const std::string& path)) {
    const auto [place, fresh] = s_awaited.try_emplace(path);
    auto& all = place->second;
    if (std::find(all.begin(), all.end(), back) == all.end())
        all.push_back(back);
    if (!fresh)
        return;
    if (!s_class) {
        s_class = class_new("awaitedfolder", nullptr, (method)awaitedfolder_free,
                            sizeof(awaitedfolder), nullptr, ATYPE_CANT, 0);
        class_addmethod(s_class, (method)filechanged, "filechanged", ATYPE_CANT, 0);
        class_register(common_sym(nobox), s_class);
    }
    auto* const x = (awaitedfolder*)object_alloc(s_class);
    // An entry left behind would make later calls for this path believe that it is being watched.
    if (!x)
        return (void)s_awaited.erase(place);
    x->path = &place->first;
    x->look = qelem_new(x, (method)look);
    watch(x);
    // Checked after the watch has begun, so a folder that comes in between isn't missed.
    if (is_folder(path)) // it came just before; whoever awaits it isn't ready yet
        qelem_set(x->look);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
