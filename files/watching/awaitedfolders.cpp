#include "files/watching/awaitedfolders.h"

#include "files/paths/diskname.h"
#include "files/paths/pathobject.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/filewatcher.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"

#include <map>
#include <sys/stat.h>
#include <utility>

// Watches the nearest folder around the one that is away.
struct awaitedfolder {
    object ob;
    const std::string* path;
    filewatcher* watcher;
    qelem* look; // again, soon
};

static zubclass* s_class;
static auto& s_awaited = *new std::map<std::string, std::function<void()>>;

static bool is_folder(const std::string& path) {
    struct stat status;
    return !stat(path.c_str(), &status) && S_ISDIR(status.st_mode);
}

static void watch(awaitedfolder* x) {
    std::string around = disk_foldername(*x->path);
    while (around != "/" && !is_folder(around))
        around = disk_foldername(around);
    object_free(std::exchange(x->watcher, nullptr));
    x->watcher = filewatcher_new(x, pathid_fromdiskpath(around), nullptr);
    if (x->watcher)
        filewatcher_start(x->watcher);
}

static void look(awaitedfolder* x) {
    if (!is_folder(*x->path))
        return watch(x); // one on the way to it may have come
    const auto back = s_awaited.extract(*x->path);
    object_free(x);
    back.mapped()();
}

static void filechanged(awaitedfolder* x, const char*, long) {
    look(x);
}

static void awaitedfolder_free(awaitedfolder* x) {
    object_free(x->watcher);
    qelem_free(x->look);
}

void await_folder(const std::string& path, std::function<void()> back) {
    const auto [place, fresh] = s_awaited.try_emplace(path, std::move(back));
    if (!fresh)
        return;
    if (!s_class) {
        s_class = class_new("awaitedfolder", nullptr, (method)awaitedfolder_free,
                            sizeof(awaitedfolder), nullptr, ATYPE_CANT, 0);
        class_addmethod(s_class, (method)filechanged, "filechanged", ATYPE_CANT, 0);
        class_register(common_sym(nobox), s_class);
    }
    auto* const x = (awaitedfolder*)object_alloc(s_class);
    if (!x)
        return (void)s_awaited.erase(place);
    x->path = &place->first;
    x->look = qelem_new(x, (method)look);
    watch(x);
    if (is_folder(path)) // it came just before; whoever awaits it isn't ready yet
        qelem_set(x->look);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
