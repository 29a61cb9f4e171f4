// Finds the prototypes of boxes that folders hold.
#include "patcher/defaults/prototypes.h"

#include "files/searchpath/searchpath.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/folders.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/fileformat.h"
#include "zub/object.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

namespace {
struct prototype {
    symbol* file;
    symbol* name; // without its suffix
    t_pathid folder;
};

// What is known about one class. The folders are remembered so that a later update can look
// through them again.
struct protoclassrec {
    symbol* classname;
    std::vector<prototype> prototypes;
    std::vector<t_pathid> folders;
};
} // namespace

// Allocated and never destroyed, so it is still there while other statics are torn down at exit.
// Adding a class may move the records, so pointers from find_class don't outlast that.
static auto& s_classes = *new std::vector<protoclassrec>; // in the order in which they were found

// Symbols are unique for their text, so comparing pointers is enough.
static protoclassrec* find_class(symbol* name) {
    const auto found = std::find_if(s_classes.begin(), s_classes.end(),
                                    [=](const protoclassrec& c) { return c.classname == name; });
    return found == s_classes.end() ? nullptr : &*found;
}

static const prototype* find_prototype(const protoclassrec& c, symbol* name) {
    const auto found = std::find_if(c.prototypes.begin(), c.prototypes.end(),
                                    [=](const prototype& p) { return p.name == name; });
    return found == c.prototypes.end() ? nullptr : &*found;
}

// With a class, only that class is searched. With null, the classes are tried in the order in
// which they were found and the first match counts.
static const prototype* prototype_getnamed(symbol* classname, symbol* name) {
    if (classname) {
        const protoclassrec* const c = find_class(classname);
        return c ? find_prototype(*c, name) : nullptr;
    }
    for (const protoclassrec& c : s_classes)
        if (const prototype* const found = find_prototype(c, name))
            return found;
    return nullptr;
}

// Reading the folders.

constexpr char own_suffix[] = ".zubproto";

// Goes through a folder and its subfolders. All files below count for the same class, however deep
// they lie.
static void scan(protoclassrec& c, t_pathid folder, const std::vector<uint32_t>& types, int depth) {
    each_entry(folder, [&](const char* file, uint32_t type, t_pathid inner) {
        // The limit ends the descent where folders are nested too deeply: the class's folder has
        // depth 0, and subfolders at depth 16 are still read, but not those below.
        if (inner)
            return depth < 16 ? scan(c, inner, types, depth + 1) : void();
        char name[PATH_NAME_SIZE];
        strcpy(name, file);
        // "big.zubproto" becomes "big" whatever its type is. Other files count only with the type
        // of a patcher and lose the suffix that belongs to it.
        if (char* const suffix = strstr(name, own_suffix))
            *suffix = 0;
        else if (std::find(types.begin(), types.end(), type) != types.end())
            fileformat_stripsuffix(name, types.data(), (short)types.size());
        else
            return;
        // A name that is known keeps its first file. This also lets the same folder be scanned
        // repeatedly without doubling entries; entries of deleted files stay.
        if (!find_prototype(c, gensym(name)))
            c.prototypes.push_back({gensym(file), gensym(name), folder});
    });
}

// Adds the folder to the class once, then scans all folders of the class, so new files turn up in
// the older ones too.
void prototype_update(symbol* classname, t_pathid folder) {
    main_thread_only();
    protoclassrec* c = find_class(classname);
    // The pointer into s_classes stays good below, because scanning adds prototypes but no
    // classes.
    if (!c)
        c = &s_classes.emplace_back(protoclassrec{classname, {}, {}});
    if (std::find(c->folders.begin(), c->folders.end(), folder) == c->folders.end())
        c->folders.push_back(folder);
    const std::vector<uint32_t> types = patcher_types();
    for (const t_pathid each : c->folders)
        scan(*c, each, types, 0);
}

static void prototype_gather(t_pathid folder) {
    each_entry(folder, [](const char* name, uint32_t, t_pathid inner) {
        if (!inner)
            return;
        // These two folders aren't classes but hold class folders, one level further down:
        // "zub/button/big.zubproto" belongs to the class "button".
        if (strcmp(name, "zub") != 0 && strcmp(name, "tnk") != 0)
            return prototype_update(gensym(name), inner);
        each_entry(inner, [](const char* name, uint32_t, t_pathid inner) {
            if (inner)
                prototype_update(gensym(name), inner);
        });
    });
}

// Old prototypes address "#XXX" when they are read as messages. Nobody needs these.
static void swallow_messages() {
    zubclass* const c = class_new("protoxxx", nullptr, nullptr, 32, nullptr, 0);
    class_addmethod(c, method_false, "anything", ATYPE_GIMME, 0);
    class_register("nobox"_sym, c);
    "#XXX"_sym->thing = object_alloc(c);
}

void prototype_init5() {
    main_thread_only();
    static bool built;
    const std::vector<t_pathid> folders = package_folders("object-prototypes", 1);
    // The order of the tests matters: without folders `built` stays false, so a later call can
    // still do the work.
    if (folders.empty() || std::exchange(built, true))
        return;
    swallow_messages();
    for (const t_pathid folder : folders) {
        prototype_gather(folder);
        if (folder == folders.front()) // its files are no patchers that somebody looks for
            path_remove(&s_pathlist_search, folder, 1);
    }
}

long prototype_exists(symbol* classname, symbol* name) {
    main_thread_only();
    return prototype_getnamed(classname, name) != nullptr;
}

// Their files.

long prototype_getdictionary(symbol* classname, symbol* name, _dictionary** d) {
    main_thread_only();
    *d = nullptr;
    const prototype* const found = prototype_getnamed(classname, name);
    // Old prototypes can't be read as a dictionary and are refused here. The file is looked for
    // again since it may be gone since the scan.
    if (!found || !strstr(found->file->name, own_suffix) ||
        !path_exists(found->folder, found->file->name))
        return KERR_GENERIC;
    return dictionary_read(found->file->name, found->folder, d);
}

long prototype_getbinbuf(symbol* classname, symbol* name, binbuf** messages) {
    main_thread_only();
    *messages = nullptr;
    const prototype* const found = prototype_getnamed(classname, name);
    if (!found || !(*messages = binbuf_new()))
        return KERR_GENERIC;
    // When reading fails, *messages still holds the new binbuf, which the caller has to free in
    // that case too.
    return binbuf_read(*messages, found->file->name, found->folder, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
