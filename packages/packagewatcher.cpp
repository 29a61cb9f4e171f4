// Reads the packages anew when a folder that holds them changes, or one of the user's own: what is
// copied there by hand arrives piece by piece.
#include "files/loading/extras.h"
#include "files/paths/diskname.h"
#include "files/paths/listedfolder.h"
#include "files/watching/awaitedfolders.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "packages/packagelist.h"
#include "zub/class.h"
#include "zub/filewatcher.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/quit.h"

#include <map>
#include <set>
#include <utility>

namespace {

struct packagewatcher {
    object header;
    std::map<t_pathid, filewatcher*>* watchers; // by folder
    qelem* changed;
};
zubclass* s_class;
packagewatcher* s_watcher;
bool s_quit;
int s_unwatched; // how many don't want to hear

void packagewatcher_qfn(packagewatcher*) {
    packages_rebuild(1);
}

void packagewatcher_filechanged(packagewatcher* x, const char*, long) {
    qelem_set(x->changed);
}

void packagewatcher_free(packagewatcher* x) {
    for (const auto& [folder, watcher] : *x->watchers)
        object_free(watcher);
    delete x->watchers;
    qelem_free(x->changed);
}

packagewatcher* packagewatcher_new() {
    auto* const x = (packagewatcher*)object_alloc(s_class);
    x->watchers = new std::map<t_pathid, filewatcher*>;
    x->changed = qelem_new(x, (method)packagewatcher_qfn);
    return x;
}

void packagewatcher_quit() {
    s_quit = true;
    object_free(std::exchange(s_watcher, nullptr));
}

void packagewatcher_initclass() {
    s_class = class_new("packagewatcher", (method)packagewatcher_new, (method)packagewatcher_free,
                        sizeof(packagewatcher), nullptr, 0);
    class_addmethod(s_class, (method)packagewatcher_filechanged, "filechanged", ATYPE_CANT, 0);
    class_register("nobox"_sym, s_class);
    quittask_install((method)packagewatcher_quit, nullptr);
}

std::set<t_pathid> watched_folders() {
    std::set<t_pathid> folders(package_paths.begin(), package_paths.end());
    const _dictionary* const list = packages_list();
    for (const linklistelem* e = list ? list->order->head : nullptr; e; e = e->next) {
        const auto* const entry = (const _dictionary_entry*)e->thing;
        _dictionary* const info = entry ? packages_info(entry->key) : nullptr;
        if (info_number(info, "removable"_sym))
            folders.insert(
                (t_pathid)info_number(info, "basevol"_sym, info_number(info, "vol"_sym)));
    }
    folders.erase(0);
    return folders;
}

// The user's first package may bring the folder for them along.
void await_userroot() {
    std::string around = diskfolder(path_userzubfolder()).path;
    if (around.empty())
        around = disk_join(diskfolder(path_userdocfolder()).path,
                           disk_name(path_userzubfoldername()));
    if (around.starts_with('/'))
        await_folder(disk_join(around, "Packages"), [](const std::string&) {
            if (!s_quit && package_path_user == NO_ROOT && packages_makeuserroot())
                packages_rebuild(1);
        });
}

} // namespace

void packagewatcher_update() {
    main_thread_only();
    if (s_quit || !packages_started) // what watches needs the scheduler
        return;
    if (!s_class)
        packagewatcher_initclass();
    if (!s_watcher)
        s_watcher = packagewatcher_new();
    if (package_path_user == NO_ROOT)
        await_userroot();
    const std::set<t_pathid> folders = watched_folders();
    std::erase_if(*s_watcher->watchers, [&folders](const auto& each) {
        const bool gone = !folders.count(each.first);
        if (gone && each.second)
            object_free(each.second);
        return gone;
    });
    for (const t_pathid folder : folders) {
        filewatcher*& watcher = (*s_watcher->watchers)[folder];
        if (watcher)
            continue;
        watcher = filewatcher_new(s_watcher, folder, nullptr);
        if (watcher && !s_unwatched)
            filewatcher_start(watcher);
    }
}

PackagesUnwatched::PackagesUnwatched() {
    if (!s_unwatched++ && s_watcher)
        for (const auto& [folder, watcher] : *s_watcher->watchers)
            filewatcher_stop(watcher);
}

PackagesUnwatched::~PackagesUnwatched() {
    if (!--s_unwatched && s_watcher)
        for (const auto& [folder, watcher] : *s_watcher->watchers)
            filewatcher_start(watcher);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
