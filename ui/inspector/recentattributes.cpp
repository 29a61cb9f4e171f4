/*
 * Remembers attribute names in one short list for all boxes and one per class, and tells whether a
 * name is among them. Adding a name that is not yet listed defers a save, while the preferences
 * ask for a load with event 1 and for a save with event 2. The tab chosen for a class sits in a
 * separate map that goes into no file. Nothing here is locked, so the public functions insist on
 * the main thread.
 */
#include "ui/inspector/recentattributes.h"

#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/settingsfile.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/inspecting/attributequeries.h"
#include "ui/inspector/fifo.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"

#include <map>
#include <string>
#include <unordered_map>

static constexpr char file_name[] = "inspector_recent.zubpref";
static constexpr long most_ofboxes = 4, most_ofclass = 10;

static fifo* s_ofboxes;
static std::map<std::string, fifo*> s_ofclasses; // in the same order in each file
static std::unordered_map<symbol*, symbol*> s_tabs;

static fifo* ofboxes() {
    if (!s_ofboxes)
        s_ofboxes = fifo_new(most_ofboxes);
    return s_ofboxes;
}

static fifo* ofclass(const symbol* name) {
    // A reference into the map, so that a list made here is stored at once. Asking for an unknown
    // class therefore adds an entry.
    fifo*& list = s_ofclasses[name->name];
    if (!list)
        list = fifo_new(most_ofclass);
    return list;
}

static void save_soon(void*, symbol*, long, atom*) {
    if (t_pathid folder = 0; !preferences_savefolder(file_name, &folder))
        jinspector_saverecent(folder);
}

void jinspector_addrecent(void* x, symbol* name, long isbox) {
    main_thread_only();
    if (!object_attr_inspectable(x, name))
        return;
    fifo* const list = isbox ? ofboxes() : ofclass(object_classname(x));
    // Asked before the name goes in, since afterwards it would be found each time and no save
    // would follow.
    if (!fifo_contains(list, name)) // their order can wait for the preferences
        defer_low(nullptr, (method)save_soon, nullptr, 0, nullptr);
    fifo_add_unique(list, name);
}

long jinspector_isrecent(void* x, symbol* name, long isbox) {
    main_thread_only();
    if (!x)
        return 0;
    if (isbox)
        return fifo_contains(ofboxes(), name);
    // Looked up without ofclass, so that a mere question makes no list for a class.
    const auto found = s_ofclasses.find(object_classname(x)->name);
    return found != s_ofclasses.end() && fifo_contains(found->second, name);
}

// --- The file: {"jboxattr": [...], class: [...]}, the newest first

static void append(_dictionary* d, symbol* key, fifo* list) {
    long count = 0;
    atom* atoms = nullptr;
    fifo_symbols_toatoms_newestfirst(list, &count, &atoms);
    if (count > 0)
        dictionary_appendatoms(d, key, count, atoms);
    sysmem_freeptr(atoms);
}

void jinspector_saverecent(t_pathid folder) {
    main_thread_only();
    _dictionary* const d = dictionary_new();
    if (!d)
        return;
    append(d, "jboxattr"_sym, ofboxes());
    for (const auto& [classname, list] : s_ofclasses)
        append(d, gensym(classname.c_str()), list);
    settings_save_later(file_name, folder, nullptr, d);
}

void jinspector_loadrecent(t_pathid folder) {
    main_thread_only();
    _dictionary* d = nullptr;
    // Reading is tried only when the file exists. A missing or unreadable one ends in an empty
    // dictionary: the loop finds no keys, and settings_begin still gets one.
    if (!path_exists(folder, file_name) || dictionary_read(file_name, folder, &d) || !d)
        d = dictionary_new();
    for (symbol* const key : keys_of(d)) {
        long count = 0;
        atom* atoms = nullptr;
        if (dictionary_getatoms(d, key, &count, &atoms) || count < 1)
            continue;
        if (key == "jboxattr"_sym) {
            fifo_symbols_fromatoms(ofboxes(), count, atoms, FIFO_UNIQUE);
        } else {
            // Emptied first, so that a second load replaces the names of the class. The list for
            // boxes is not emptied, but is filled with FIFO_UNIQUE.
            fifo* const list = ofclass(key);
            fifo_clear(list);
            fifo_symbols_fromatoms(list, count, atoms, 0);
        }
    }
    settings_begin(file_name, folder, d);
}

void jinspector_preferences(long event, t_pathid folder) {
    main_thread_only();
    if (event == 1)
        jinspector_loadrecent(folder);
    else if (event == 2)
        jinspector_saverecent(folder);
}

void recentattributes_init() {
    main_thread_only();
    // Before the client is added, because a load makes lists of this class.
    fifo_initclass();
    preferences_addclient(jinspector_preferences);
}

// --- Tabs

void recentattributes_settab(symbol* classname, symbol* tab) {
    main_thread_only();
    s_tabs[classname] = tab;
}

symbol* recentattributes_gettab(symbol* classname) {
    main_thread_only();
    const auto found = s_tabs.find(classname);
    return found == s_tabs.end() ? nullptr : found->second;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
