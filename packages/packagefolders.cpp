// What packages hold under fixed names: "externals", "help", "init" and others.
#include "files/paths/diskname.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/searchpath.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "packages/packagelist.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <unordered_map>
#include <utility>

namespace {

// While the list is read, each package is asked for many folders.
std::unordered_map<t_pathid, foldernames>* s_listings;
// Filled by packages_getlogicalname between packages_beginlogicalnames and the end of
// packages_joinsearchpath. While it is null, each answer is worked out from the infos. Only names
// that lead to another package are stored.
std::unordered_map<const symbol*, symbol*>* s_logicalnames;

// Asks the disk directly unless packages_joinsearchpath has set s_listings. With it, a folder's
// names are read on the first question and later questions about that folder are answered from
// memory.
bool holds(t_pathid folder, const char* name) {
    if (!s_listings)
        return path_exists(folder, name);
    auto known = s_listings->find(folder);
    if (known == s_listings->end()) {
        pathobject record;
        const std::string path =
            pathobject_frompath(&record, folder) ? "" : pathobject_diskpath(&record);
        known = s_listings->emplace(folder, foldernames(path)).first;
    }
    std::string found = disk_name(name);
    return known->second.find(found);
}

// The list carries ids in the pointers themselves, so the search compares plain values. Both here
// and in append the id must be cast in the same way.
bool lists(_linklist* folders, t_pathid folder) {
    return linklist_objptr2index(folders, (void*)(intptr_t)folder) >= 0;
}

// Leaves out 0, which means no folder, and repeats, so the first place of a folder counts: 5, 0,
// 5, 7 becomes 5, 7.
void append(_linklist* folders, t_pathid folder) {
    if (folder && !lists(folders, folder))
        linklist_append(folders, (void*)(intptr_t)folder);
}

std::vector<t_pathid> ids_of(_linklist* folders) {
    std::vector<t_pathid> ids;
    for (const linklistelem* e = folders->head; e; e = e->next)
        ids.push_back((t_pathid)(intptr_t)e->thing);
    return ids;
}

// A negative extra is itself a folder id and is returned whatever the name is. A positive one asks
// for the program's own folder of that name, and 0 asks for none.
t_pathid own_folder(const char* name, long extra) {
    t_pathid own = 0;
    if (extra < 0)
        return (t_pathid)extra;
    if (extra && !strcmp(name, "."))
        return path_getsupportpath();
    return extra && !path_sysnameinpath(name, &own) ? own : (t_pathid)0;
}

// A translation's copy of a package may lack what the package itself holds.
t_pathid subfolder_of(_dictionary* info, const char* name) {
    const auto package = (t_pathid)info_number(info, "vol"_sym);
    if (!package || !strcmp(name, "."))
        return package;
    const auto base = (t_pathid)info_number(info, "basevol"_sym);
    t_pathid folder = 0;
    // The package's own folder comes before the base one, and a base equal to it is not asked
    // twice. The first folder that holds the name decides: if its path then can't be resolved, the
    // result is 0 and the other is not tried.
    for (const t_pathid each : {package, base == package ? (t_pathid)0 : base})
        if (each && holds(each, name))
            return path_getpath(each, name, &folder) ? (t_pathid)0 : folder;
    return 0;
}

// --- The class

struct packages {
    object header;
};
zubclass* s_class;
[[gnu::used]] packages* s_instance; // as long as the program

packages* packages_new() {
    return (packages*)object_alloc(s_class);
}

// With no folders the result atom is left untouched although KERR_NONE is returned, so a caller
// has to set it beforehand.
long packages_getsubpaths(packages*, symbol*, long argc, atom* argv, atom* result) {
    if (argc < 1 || argv->type != ATYPE_SYM)
        return KERR_GENERIC;
    _linklist* const folders =
        packages_createsubpathlist(atom_getsym(argv)->name, argc > 1 ? atom_getlong(argv + 1) : 0);
    std::vector<atom> names;
    for (const t_pathid folder : ids_of(folders)) {
        char pathname[PATH_NAME_SIZE] = "";
        path_topathname(folder, "", pathname);
        atom_setsym(&names.emplace_back(), gensym(pathname));
    }
    object_free(folders);
    if (!names.empty() && result)
        atom_setobj(result, atomarray_new((long)names.size(), names.data()));
    return KERR_NONE;
}

// Compares just the first letters of the file names, without case. "beta" and "Bach" therefore
// count as in order either way round. The cast keeps bytes above 127 from reaching tolower as
// negative numbers.
long package_entry_alphabetical_cmpfn(_dictionary_entry* a, _dictionary_entry* b) {
    const auto first = [](const _dictionary_entry* entry) {
        const auto* const found = (const packageentry*)entry->value.value.as_obj;
        return tolower((unsigned char)*found->filename->name);
    };
    return first(a) <= first(b);
}

} // namespace

void packages_initclass() {
    if (s_class)
        return;
    s_class = class_new("packages", (method)packages_new, nullptr, sizeof(packages), nullptr, 0);
    class_addmethod(s_class, (method)packages_getsubpaths, "getsubpaths", ATYPE_GIMMEBACK, 0);
    class_register("nobox"_sym, s_class);
    // Comes after s_class is set, because packages_new allocates from it.
    s_instance = packages_new();
}

// The caller owns the returned list, which is empty, not null, while packages are held back or
// before a list exists. The folder chosen by extra comes first, then those of the packages in list
// order.
_linklist* packages_createsubpathlist(const char* name, long extra) {
    main_thread_only();
    _linklist* const folders = linklist_new();
    linklist_flags(folders, KFLAG_DATA);
    if (!packages_held())
        packages_initpaths();
    // Asked a second time because packages_initpaths can itself cause packages to be held back.
    if (packages_held() || !packages_list())
        return folders;
    append(folders, own_folder(name, extra));
    for (const linklistelem* e = packages_list()->order->head; e; e = e->next) {
        const auto* const entry = (const _dictionary_entry*)e->thing;
        // Reads the user's current choice, not the "enable" stored in the info, so a change counts
        // without building the list again.
        if (entry && packages_getenable(entry->key))
            append(folders, subfolder_of(packages_info(entry->key), name));
    }
    return folders;
}

void packages_beginlogicalnames() {
    main_thread_only();
    delete s_logicalnames;
    s_logicalnames = new std::unordered_map<const symbol*, symbol*>;
}

// Follows "extends" one step only: if A extends B and B extends C, A gives B. The other package
// must be listed and have a nonzero "extensible", otherwise the name stands for itself.
symbol* packages_getlogicalname(symbol* name) {
    main_thread_only();
    if (s_logicalnames)
        if (const auto known = s_logicalnames->find(name); known != s_logicalnames->end())
            return known->second;
    const std::string extended = info_text(packages_info(name), "extends"_sym);
    symbol* const other = gensym(extended.c_str());
    if (extended.empty() || !info_number(packages_info(other), "extensible"_sym))
        return name;
    if (s_logicalnames)
        s_logicalnames->emplace(name, other);
    return other;
}

// A package that extends another needs both to be enabled.
bool packages_isused(symbol* name) {
    symbol* const logical = packages_getlogicalname(name);
    return packages_getenable(name) && (logical == name || packages_getenable(logical));
}

// Expects s_list to be filled. The infos in use are collected once, then the folders are added
// name by name, so all packages' folders for one name come before those for the next.
void packages_joinsearchpath() {
    std::unordered_map<t_pathid, foldernames> listings;
    s_listings = &listings;
    packages_beginlogicalnames();
    std::vector<_dictionary*> used;
    for (symbol* const name : keys_of(packages_list()))
        if (packages_isused(name))
            used.push_back(packages_info(name));
    for (const char* const* name = packages_getsearchpaths(); *name; ++name) {
        std::vector<t_pathid> joined; // links may lead to the same folder
        for (_dictionary* const info : used) {
            const t_pathid folder = subfolder_of(info, *name);
            if (folder && std::find(joined.begin(), joined.end(), folder) == joined.end()) {
                path_build(&s_pathlist_search, folder, 1);
                joined.push_back(folder);
            }
        }
    }
    // Both globals must be null again before returning: the listings live on this stack frame, and
    // later calls have to see the packages as they are then.
    delete std::exchange(s_logicalnames, nullptr);
    s_listings = nullptr;
}

// Each of the two results passes to the caller if its pointer is given and is freed here if not.
// When a base name occurs twice, the file met first is kept, so the order of the folders decides.
long packages_getsubpathcontents(const char* name, const char* extension, long extra,
                                 _linklist** folders, _dictionary** contents) {
    main_thread_only();
    _linklist* const list = packages_createsubpathlist(name, extra);
    _dictionary* const found = dictionary_new();
    for (const t_pathid folder : ids_of(list)) {
        folderstate* const state = path_openfolder(folder);
        char file[FILE_NAME_SIZE];
        while (state && path_foldernextfile(state, nullptr, file, 0)) {
            const char* const dot = strrchr(file, '.');
            // The extension is compared with its dot and with case, from the last dot on:
            // "a.b.txt" matches ".txt" and gets the base name "a.b".
            if (!dot || strcmp(dot, extension))
                continue;
            symbol* const base = gensym(std::string(file, dot - file).c_str());
            if (dictionary_hasentry(found, base)) {
                warn("multiple %s files named '%s', only the first one will be used", name,
                     base->name);
                continue;
            }
            auto* const entry = (packageentry*)sysmem_newptrclear(sizeof(packageentry));
            if (!entry)
                continue;
            *entry = {gensym(file), base, folder};
            // The entry is a plain block from sysmem, not an object, and the flag tells the
            // dictionary so.
            dictionary_appendobject_flags(found, base, entry, KFLAG_MEMORY);
        }
        if (state)
            path_closefolder(state);
    }
    // Sorting comes last and changes only the order; which duplicate wins is already settled by
    // the folders.
    linklist_sort(found->order, (method)package_entry_alphabetical_cmpfn);
    if (contents)
        *contents = found;
    else
        object_free(found);
    if (folders)
        *folders = list;
    else
        object_free(list);
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
