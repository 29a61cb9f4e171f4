/*
 * Fills two parts of a menu from folders and later turns a chosen item, or a name, back into a
 * file to open. Enumerating replaces a lookup table and hands it to the menu code to fill; the
 * calls that open by number or name search the same tables, so they find nothing before the first
 * enumeration. extras_update renews only the list of package folders and asks the program object
 * to refresh its menu. The shared state has no locks, so each entry point checks for the main
 * thread.
 */
#include "files/loading/extras.h"

#include "files/loading/startupfiles.h"
#include "kernel/checks.h"
#include "kernel/upcalls.h"
#include "zub/attr.h"
#include "zub/format.h"
#include "zub/hashtab.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <cstring>

static t_pathid s_folder; // of the program
static _linklist* s_package_folders;
static _hashtab *s_items, *s_package_items; // files by menu item

void extras_setpath(t_pathid id) {
    main_thread_only();
    s_folder = id;
}

// The caller owns the list and gives it back with linklist_chuck. Its entries are path ids held as
// pointers, not objects, and the list can be null.
static _linklist* package_folders() {
    return g_upcalls.packages_createsubpathlist("extras", 0);
}

static bool is_ofpackage(t_pathid folder) {
    _linklist* const folders = package_folders();
    const bool is = folders && linklist_objptr2index(folders, (void*)(long)folder) >= 0;
    if (folders)
        linklist_chuck(folders);
    return is;
}

void extras_initdefault() {
    main_thread_only();
    void* zub = gensym("zub")->thing;
    symbol* translation = zub ? object_attr_getsym(zub, gensym("translation")) : nullptr;
    // Other languages, or a missing program object, leave s_folder as extras_setpath set it.
    if (!translation || !strstr(translation->name, "(en)"))
        return;
    if (path_sysnameinpath("extras", &s_folder))
        s_folder = 0;
}

long extras_filter(uint32_t, const char* name) {
    main_thread_only();
    return !strstr(name, ".zubpat");
}

static void replace_table(_hashtab*& table) {
    object_free(table);
    table = hashtab_new(0);
}

void extras_enumerate(void* menu, void* command) {
    main_thread_only();
    if (!s_folder)
        extras_initdefault();
    // Replaced even when no folder gets listed, so that item numbers of an earlier menu find
    // nothing.
    replace_table(s_items);
    // A package's folder may be the only one of that name. These are listed by themselves.
    if (s_folder && !is_ofpackage(s_folder))
        g_upcalls.jmenu_enumerate_path(menu, command, s_folder, 3, extras_filter, nullptr, s_items,
                                       nullptr);
}

void extras_packages_enumerate(void* menu, void* command) {
    main_thread_only();
    if (!s_package_folders)
        s_package_folders = package_folders();
    const long count = s_package_folders ? linklist_getsize(s_package_folders) : 0;
    if (!count)
        return;
    replace_table(s_package_items);
    for (long i = 0; i < count; ++i)
        g_upcalls.jmenu_enumerate_path(
            menu, command, (t_pathid)(long)linklist_getindex(s_package_folders, i), i ? 11 : 3,
            extras_filter, nullptr, s_package_items, nullptr);
}

void extras_openfile(const char* name, t_pathid id) {
    main_thread_only();
    void* patcher = onecopy_fileload(name, id);
    if (void* view = patcher ? g_upcalls.jpatcher_get_firstview(patcher) : nullptr)
        object_attr_setlong(view, gensym("listwindow"), 0);
}

// The key is a number or a name, and nonzero from find means no such item. The result tells only
// that the item was found: a file that then fails to open still gives KERR_NONE.
template <class Find, class Key> static long open_item(_hashtab* table, Find find, Key item) {
    uint32_t type = 0;
    char name[PATH_NAME_SIZE] = "";
    t_pathid folder = 0;
    long data = 0;
    if (!table || find(table, item, &type, name, &folder, &data) || !*name)
        return KERR_GENERIC;
    extras_openfile(name, folder);
    return KERR_NONE;
}

long extras_fromcmd(long item) {
    main_thread_only();
    return open_item(s_items, g_upcalls.jmenu_enumerate_getfile, item);
}

long extras_packages_fromcmd(long item) {
    main_thread_only();
    return open_item(s_package_items, g_upcalls.jmenu_enumerate_getfile, item);
}

long extras_fromname(const char* name) {
    main_thread_only();
    // An item of the program's own folder wins over one of the same name in a package.
    if (!open_item(s_items, g_upcalls.jmenu_enumerate_getfilebyname, name))
        return KERR_NONE;
    return open_item(s_package_items, g_upcalls.jmenu_enumerate_getfilebyname, name);
}

void extras_update() {
    main_thread_only();
    _linklist* old = s_package_folders;
    // The new list is in place before refreshmenu is sent, because filling the package part of the
    // menu reads s_package_folders.
    s_package_folders = package_folders();
    if (void* zub = gensym("zub")->thing)
        object_method_sym(zub, gensym("refreshmenu"), gensym("extrapackage"), nullptr);
    if (old)
        linklist_chuck(old);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
