/*
 * Collects the names and contents of collections from three places: the program's own, the user's,
 * and the "collections" folders of enabled packages. One entry point lists them all, the other
 * keeps the names that match what is typed. Both run on the main thread, find the packages through
 * the same helper and hand what they build to the caller's dictionary. What does not end up there
 * has to be freed here.
 */
#include "browser/search/collectionsearch.h"

#include "browser/search.h"
#include "browser/search/sqltext.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "packages/packages.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <utility>
#include <vector>

// For arrays of dictionaries: with this flag, freeing the array frees what is in it too.
static _atomarray* new_array() {
    _atomarray* const array = atomarray_new(0, nullptr);
    atomarray_flags(array, ATOMARRAY_FLAG_FREECHILDREN);
    return array;
}

static void append_object(_atomarray* array, void* x) {
    atom a;
    atom_setobj(&a, x);
    atomarray_appendatom(array, &a);
}

// The folders with collections in the enabled packages, and the names of the packages' folders.
static std::vector<std::pair<t_pathid, std::string>> package_folders() {
    std::vector<std::pair<t_pathid, std::string>> result;
    _linklist* const folders = packages_createsubpathlist("collections", 0);
    for (const linklistelem* e = folders->head; e; e = e->next) {
        // The list carries the folder's number in the pointer itself, so there is nothing to
        // dereference.
        const auto folder = (t_pathid)(intptr_t)e->thing;
        char name[FILE_NAME_SIZE];
        t_pathid package = 0, above = 0;
        // Zero means success. The first call is made for the parent's id, the second for the
        // parent's name, which overwrites the first: a folder "Foo/collections" gives "Foo". A
        // folder for which either call fails is left out.
        if (!path_getname(folder, name, &package) && !path_getname(package, name, &above))
            result.emplace_back(folder, name);
    }
    object_free(folders);
    return result;
}

void unibrowser_search_collection_append_to_atomarray(const char* file, short folder,
                                                      _atomarray* collections) {
    // The atoms are copied, so for a moment both arrays point to the same objects. The flags must
    // be cleared before the free, or the objects would go with the old array and leave the new one
    // with dead pointers.
    if (_atomarray* const found = collection_getatomarrayforvol(file, folder)) {
        atomarray_appendatoms(collections, found->ac, found->av);
        atomarray_flags(found, 0); // what it held has moved
        object_free(found);
    }
}

long unibrowser_search_collection_getall(_dictionary* result) {
    main_thread_only();
    _atomarray* found = nullptr;
    collection_getall(&found, COLLECTIONS_FACTORY);
    dictionary_appendatomarray(result, "factory"_sym, found);
    collection_getall(&found, COLLECTIONS_USER);
    dictionary_appendatomarray(result, "collections"_sym, found);
    _atomarray* const packages = new_array();
    for (const auto& [folder, package] : package_folders()) {
        _atomarray* const contents = new_array();
        unibrowser_search_collection_append_to_atomarray(nullptr, folder, contents);
        // A package whose folder yields nothing gets no container, and its empty array has no
        // other owner, so it is freed here.
        if (!contents->ac) {
            object_free(contents);
            continue;
        }
        _dictionary* const container = dictionary_new();
        dictionary_appendstring(container, "name"_sym, package.c_str());
        dictionary_appendstring(container, "type"_sym, "container");
        dictionary_appendatomarray(container, "contents"_sym, contents);
        append_object(packages, container);
    }
    // Added even when no package has a collection, so the key is there with an empty array.
    dictionary_appendatomarray(result, "packages"_sym, packages);
    return -1;
}

// --- Completing a name

// A new array of the names that match, or null without one.
static _atomarray* unibrowser_search_searchcollectionnames(long count, symbol* const* names,
                                                           const std::string& prefix) {
    // Made at the first match only. Null thus tells the callers to leave out the key. The array
    // holds symbols, which are not freed with it, so it goes without the flag that new_array sets.
    _atomarray* found = nullptr;
    for (long i = 0; i < count; ++i) {
        if (!has_word(names[i]->name, prefix))
            continue;
        atom a;
        atom_setsym(&a, names[i]);
        if (!found)
            found = atomarray_new(0, nullptr);
        atomarray_appendatom(found, &a);
    }
    return found;
}

static _atomarray* unibrowser_search_do_autocomplete_collections(long sources,
                                                                 const std::string& prefix) {
    std::vector<symbol*> names = collection_names(sources);
    return unibrowser_search_searchcollectionnames((long)names.size(), names.data(), prefix);
}

long unibrowser_search_autocomplete_collections(std::string prefix, _dictionary* result) {
    main_thread_only();
    // Cuts the text at the first '@': "ab@x" becomes "ab". Without one, find gives npos, the
    // minimum is the full length and nothing changes.
    prefix.resize(std::min(prefix.find('@'), prefix.size()));
    _dictionary* const all = dictionary_new();
    if (_atomarray* const found =
            unibrowser_search_do_autocomplete_collections(COLLECTIONS_USER, prefix))
        dictionary_appendatomarray(all, "collections"_sym, found);
    if (_atomarray* const found =
            unibrowser_search_do_autocomplete_collections(COLLECTIONS_FACTORY, prefix))
        dictionary_appendatomarray(all, "velloc"_sym, found);
    const auto folders = package_folders();
    _atomarray* const packages = new_array();
    for (const auto& [folder, package] : folders) {
        // Both are reset for each folder, so a call that sets nothing leaves an empty list and not
        // the last folder's freed pointer.
        long count = 0;
        symbol** names = nullptr;
        collection_getnamesinvol(nullptr, folder, &count, &names);
        if (_atomarray* const found =
                unibrowser_search_searchcollectionnames(count, names, prefix)) {
            // One dictionary for each package, with the package's name as its single key and the
            // matching names under it.
            _dictionary* const one = dictionary_new();
            dictionary_appendatomarray(one, gensym(package.c_str()), found);
            append_object(packages, one);
        }
        // The block of pointers is ours to free, match or not. The symbols it points to live on in
        // the found array.
        if (names)
            sysmem_freeptr(names);
    }
    // Without package folders the key "packages" is missing. With folders but no match it holds an
    // empty array.
    if (folders.empty())
        object_free(packages);
    else
        dictionary_appendatomarray(all, "packages"_sym, packages);
    dictionary_appenddictionary(result, "sqlresult"_sym, all);
    return 1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
