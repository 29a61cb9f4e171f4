/*
 * Reads and edits numbered slots, each holding a folder, flags and a name, for two kinds of
 * keeper. With an owner, a call becomes a message of the function's own name and the owner holds
 * the data. Without one, it goes to the preference strings of the search path. A new path or new
 * flags there must also reach the list that is really searched, so the setters store the slot
 * first and then call pathslot_left, which rebuilds the slots' folders from what is stored by
 * then.
 */
#include "files/searchpath/pathslots.h"

#include "files/paths/pathname.h"
#include "files/searchpath/searchpath.h"
#include "kernel/checks.h"
#include "kernel/upcalls.h"
#include "zub/path.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <string>

constexpr long searched = 1; // the list of folders that are searched
constexpr long first_of_user = 5;

// Equal names give the same symbol, so an empty slot can be told by comparing pointers.
static symbol* none() {
    return gensym("<none>");
}

// Writes all parts of a slot at once, so whoever changes one part reads the others first. The last
// argument is where pathslot_addslot passes its save; here it is 0.
static void store(long slot, symbol* path, long flags, symbol* name) {
    path_setprefstring(searched, slot, path->name, flags, name->name, 0);
}

static void join(symbol* path, long flags) {
    // Only the subfolders bit concerns the search: flags of 0x101 arrive there as 1.
    if (path != none())
        path_addnamed(searched, path->name, flags & PATHSLOT_SUBFOLDERS, 0);
}

static void remove_folder(const symbol* path) {
    const t_pathid id = folder_ofpathname(path->name);
    if (path != none() && id != path_getapppath() && id != path_getsupportpath()) // always searched
        path_removenamed(searched, path->name);
}

// Others may have it, too, or one that lies inside it, and so may packages.
void pathslot_left(const symbol* path) {
    const long size = path_getprefsize(searched);
    const t_pathid left = folder_ofpathname(path->name);
    // The slot has been overwritten by now, so the loop below wouldn't come across this folder.
    remove_folder(path);
    // All of them, as folders inside one that is known already aren't looked for.
    for (long slot = 1; slot <= size; ++slot)
        remove_folder(pathslot_getpath(nullptr, slot));
    // Joins only after all have been removed, and in the order of the slots, which becomes the
    // order of the search.
    for (long slot = 1; slot <= size; ++slot)
        join(pathslot_getpath(nullptr, slot), pathslot_getflags(nullptr, slot));
    g_upcalls.packages_path_build();
    char name[FILE_NAME_SIZE];
    t_pathid around = 0;
    // If the folder around it is searched with its subfolders, this finds the removed folder there
    // and lists it again, now under that folder's root.
    if (left && !path_getname(left, name, &around) && path_insearchpath(around))
        path_pathcache_notifyfolderchanged(nullptr, around); // which may be searched with it
}

symbol* pathslot_getname(void* owner, long slot) {
    main_thread_only();
    symbol* name = gensym("");
    if (owner)
        object_method(owner, gensym("pathslot_getname"), slot, &name);
    else
        path_getpreflabel(searched, slot, &name);
    return name;
}

// A name plays no part in the search, so the list isn't rebuilt.
void pathslot_setname(void* owner, long slot, symbol* name) {
    main_thread_only();
    if (owner)
        object_method(owner, gensym("pathslot_setname"), slot, name);
    else
        store(slot, pathslot_getpath(nullptr, slot), pathslot_getflags(nullptr, slot), name);
}

symbol* pathslot_getpath(void* owner, long slot) {
    main_thread_only();
    symbol* path = none();
    if (owner)
        object_method(owner, gensym("pathslot_getpath"), slot, &path);
    else
        path_getprefstring(searched, slot, &path);
    return path;
}

void pathslot_setpath(void* owner, long slot, symbol* path) {
    main_thread_only();
    if (owner) {
        object_method(owner, gensym("pathslot_setpath"), slot, path);
        return;
    }
    symbol* const before = pathslot_getpath(nullptr, slot);
    const long flags = pathslot_getflags(nullptr, slot);
    store(slot, path, flags, pathslot_getname(nullptr, slot));
    symbol* const now = pathslot_getpath(nullptr, slot); // as paths are written here
    if (now == before)
        return;
    // The new folder needs no call of its own: it is in its slot already and joins with all the
    // others.
    pathslot_left(before);
}

long pathslot_getflags(void* owner, long slot) {
    main_thread_only();
    long flags = 0;
    if (owner)
        object_method(owner, gensym("pathslot_getflags"), slot, &flags);
    else
        path_getprefflags(searched, slot, &flags);
    return flags;
}

void pathslot_setflags(void* owner, long slot, long flags) {
    main_thread_only();
    if (owner) {
        object_method(owner, gensym("pathslot_setflags"), slot, flags);
        return;
    }
    if (flags == pathslot_getflags(nullptr, slot))
        return;
    symbol* const path = pathslot_getpath(nullptr, slot);
    store(slot, path, flags, pathslot_getname(nullptr, slot));
    // The folder stays in its slot but must leave the list once. If flags go from 1 to 0, it goes
    // with everything listed under it and then joins again alone.
    pathslot_left(path);
}

bool pathslot_isreadonly(void* owner, long slot) {
    main_thread_only();
    // Without an owner, slots 1 to 4 can't be edited and 5 is the first that can. An owner answers
    // with anything but null for yes.
    return owner ? object_method(owner, gensym("pathslot_isreadonly"), slot) != nullptr
                 : slot < first_of_user;
}

long pathslot_getprefsize(void* owner) {
    main_thread_only();
    return owner ? (long)object_method(owner, gensym("pathslot_getprefsize"))
                 : path_getprefsize(searched);
}

void pathslot_addslot(void* owner, long slot, symbol* path, long flags, symbol* name, long save) {
    main_thread_only();
    if (!path)
        path = none();
    // Without a name, slot 7 of the search path is called "userpath_7". That string is a
    // temporary, which lives until path_setprefstring has returned.
    if (owner)
        object_method(owner, gensym("pathslot_addslot"), slot, path, flags,
                      name ? name : gensym(""), save);
    else
        path_setprefstring(searched, slot, path->name, flags,
                           name ? name->name : ("userpath_" + std::to_string(slot)).c_str(), save);
}

void pathslot_removeslot(void* owner, long slot) {
    main_thread_only();
    if (owner)
        object_method(owner, gensym("pathslot_removeslot"), slot);
}

sysmem_handle pathslot_listpaths(void* owner) {
    main_thread_only();
    // Without an owner this lists the folders that are searched, including those found below
    // others, and not the slots.
    return owner ? (sysmem_handle)object_method(owner, gensym("pathslot_listpaths"))
                 : path_tobuffer(s_pathlist_search);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
