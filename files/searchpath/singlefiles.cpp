/*
 * Keeps an ordered list of full path names in memory and the same list in a JSON file in the
 * preferences folder. Adding and removing read the file anew, change the list and write it back
 * under one lock, so that what another program has added in between is kept. At start-up,
 * singlefiles_read loads the list and passes the names that still lead to a file on to
 * path_doaddfile. The test for a name looks at memory alone.
 */
#include "files/searchpath/singlefiles.h"

#include "files/userfolders/preferencefolder.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/symbol.h"

#include <algorithm>
#include <mutex>
#include <vector>

constexpr char file_name[] = "singlefiles.json";
constexpr size_t most = 4000; // the oldest go

static std::mutex s_lock;            // guards the list and its file
static std::vector<symbol*> s_files; // path names, the newest last

// Equal text gives the same symbol, so the list can be searched by comparing pointers. That works
// only if names are brought to one style first.
static symbol* conformed(const char* pathname) {
    char whole[PATH_NAME_SIZE];
    return path_nameconform(pathname, whole, PATH_STYLE_SLASH, PATH_TYPE_ABSOLUTE) ? nullptr
                                                                                   : gensym(whole);
}

// With the lock held.
static void write() {
    t_pathid folder = 0;
    _dictionary* const d = preferences_path(nullptr, 1, &folder) ? nullptr : dictionary_new();
    if (!d)
        return;
    std::vector<atom> names(s_files.size());
    for (size_t i = 0; i < names.size(); ++i)
        atom_setsym(&names[i], s_files[i]);
    dictionary_appendatoms(d, "files"_sym, (long)names.size(), names.data());
    dictionary_write(d, file_name, folder);
    object_free(d);
}

// With the lock held: another program may have changed the file since.
static void read() {
    t_pathid folder = 0;
    _dictionary* d = nullptr;
    if (preferences_path(nullptr, 0, &folder) || !path_exists(folder, file_name) ||
        dictionary_read(file_name, folder, &d) || !d)
        return;
    long count = 0;
    atom* atoms = nullptr;
    dictionary_getatoms(d, "files"_sym, &count, &atoms);
    // The list in memory is dropped only once the file has been read; a missing or unreadable file
    // leaves it as it was.
    s_files.clear();
    for (long i = 0; i < count; ++i)
        s_files.push_back(atom_getsym(atoms + i));
    object_free(d);
}

// A file that isn't there today may come back with its disk: it stays in the list.
void singlefiles_read() {
    main_thread_only();
    std::vector<symbol*> known;
    {
        const std::lock_guard hold(s_lock);
        read();
        known = s_files;
    }
    // This goes through the copy with the lock released: a thread can't take a std::mutex twice,
    // so a call from below back into this list would hang.
    for (const symbol* const name : known) {
        t_pathid id = 0;
        char file[PATH_NAME_SIZE] = "";
        if (!path_frompathname(name->name, &id, file) && *file)
            path_doaddfile(name->name, 0);
    }
}

void singlefiles_add(const char* pathname) {
    symbol* const name = conformed(pathname);
    const std::lock_guard hold(s_lock);
    if (!name)
        return;
    read();
    if (std::find(s_files.begin(), s_files.end(), name) != s_files.end())
        return;
    s_files.push_back(name);
    // One goes for one that came: with 4000 names in the list the next makes 4001, and the first
    // is dropped.
    if (s_files.size() > most)
        s_files.erase(s_files.begin());
    write();
}

void singlefiles_remove(const char* pathname) {
    symbol* const name = conformed(pathname);
    const std::lock_guard hold(s_lock);
    read();
    const auto place = std::find(s_files.begin(), s_files.end(), name);
    if (place == s_files.end())
        return;
    s_files.erase(place);
    write();
}

long singlefiles_exists(const char* pathname) {
    symbol* const name = conformed(pathname);
    const std::lock_guard hold(s_lock);
    return std::find(s_files.begin(), s_files.end(), name) != s_files.end();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
