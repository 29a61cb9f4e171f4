/*
 * Keeps the list of files and folders that an author named for a patcher, and moves it between the
 * patcher's record, its file and its project. Reading a file fills the list through
 * jpatcher_adddependency, unless the patcher has a project: that one gets the entries then, and
 * saving writes none here. Types are four-letter codes in the list and symbols in files, and
 * type_code and type_name turn one into the other. Finding the file for an entry is a separate
 * step, which leaves the list as it is.
 */
#include "patcher/saving/dependencies.h"

#include "files/paths/relativepath.h"
#include "files/types/filetype.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <string>
#include <utility>
#include <vector>

// Plain memory that the list frees, so no member may need a destructor.
struct dependency {
    symbol* name;
    uint32_t type;
};

patcherdependencies::~patcherdependencies() {
    if (named)
        object_free(named);
    if (found)
        object_free(found);
}

void patcher_forgetdependencies(_jpatcher* x) {
    // The member is null before the free begins, so whatever runs meanwhile doesn't find a list
    // that is going.
    if (peek_record<patcherdependencies>(x).found)
        object_free(std::exchange(record_of<patcherdependencies>(x).found, nullptr));
}

// "JSON" and "fold"; shorter ones end with blanks.
static uint32_t type_code(symbol* type) {
    std::string text = type->name;
    // Longer names lose what follows the fourth letter. "fold" becomes 0x666F6C64, as each letter
    // moves the earlier ones up by eight bits.
    text.resize(4, ' ');
    uint32_t code = 0;
    for (const char c : text)
        code = code << 8 | (unsigned char)c;
    return code;
}

static symbol* type_name(uint32_t code) {
    std::string text;
    for (int shift = 24; shift >= 0; shift -= 8)
        text += (char)(code >> shift);
    // Takes off the blanks that type_code added. If there is nothing else, find_last_not_of gives
    // npos, one more is 0, and the whole text goes.
    text.erase(text.find_last_not_of(' ') + 1);
    return gensym(text.c_str());
}

// For linklist_findfirst. A key of type 0 matches any entry of that name. Names are symbols, so
// comparing pointers is enough.
long jpatcher_finddependency(void* entry, void* key, void*) {
    const auto *a = (dependency*)entry, *b = (dependency*)key;
    return a->name == b->name && (!b->type || a->type == b->type);
}

extern "C" void jpatcher_updatedependencies(_jpatcher* x) {
    void* editor = nullptr;
    object_obex_lookup(x, "dependencies_editor"_sym, &editor);
    if (editor)
        object_method(editor, "updatedependencies"_sym);
}

// A name that is already listed with that type gives KERR_GENERIC, just as a failure does. The
// editor is only told when the list grew.
long jpatcher_adddependency(_jpatcher* x, symbol* name, symbol* type) {
    if (!x)
        return KERR_GENERIC;
    const dependency wanted{name, type_code(type)};
    void* known = nullptr;
    _linklist* const before = peek_record<patcherdependencies>(x).named;
    if (before)
        linklist_findfirst(before, &known, (method)jpatcher_finddependency, (void*)&wanted);
    if (known)
        return KERR_GENERIC;
    _linklist*& named = record_of<patcherdependencies>(x).named;
    // The list is made for the first entry. The flag tells it that its entries are memory, not
    // objects.
    if (!named && (named = linklist_new()))
        linklist_flags(named, KFLAG_MEMORY);
    auto* const entry = (dependency*)sysmem_newptr(sizeof(dependency));
    // An entry that no list took over has to be given back here.
    if (!named || !entry) {
        sysmem_freeptr(entry);
        return KERR_GENERIC;
    }
    *entry = wanted;
    linklist_append(named, entry);
    jpatcher_updatedependencies(x);
    return KERR_NONE;
}

long jpatcher_getnumdependencies(_jpatcher* x) {
    _linklist* const named = x ? peek_record<patcherdependencies>(x).named : nullptr;
    return named ? linklist_getsize(named) : 0;
}

// Without an entry the results are null and 0, so callers may pass variables that they haven't
// set.
long jpatcher_getdependencyat(_jpatcher* x, long index, symbol** name, uint32_t* type) {
    _linklist* const named = x ? peek_record<patcherdependencies>(x).named : nullptr;
    const auto* const entry = named ? (dependency*)linklist_getindex(named, index) : nullptr;
    *name = entry ? entry->name : nullptr;
    *type = entry ? entry->type : 0;
    return entry ? KERR_NONE : KERR_GENERIC;
}

static void add_to_project(object* project, symbol* name, symbol* type) {
    char found[PATH_NAME_SIZE];
    strncpy_zero(found, name->name, sizeof(found));
    t_pathid folder = 0;
    uint32_t kind = 0;
    if (type == "fold"_sym) {
        // Both searches return 0 when they find something. What they don't find is left out of the
        // project.
        if (!nameinpath(found, &folder))
            object_method(project, "addfolder"_sym, (long)folder);
    } else if (!locatefile_extended(found, &folder, &kind, nullptr, 0)) {
        object_method(project, "add"_sym, gensym(found), (long)folder);
    }
}

void jpatcher_restoredependencies(_jpatcher* x, _dictionary* d) {
    // A file without this entry empties the list, so a patcher that is read again doesn't keep its
    // old names.
    if (!dictionary_hasentry(d, "dependencies"_sym)) {
        if (peek_record<patcherdependencies>(x).named)
            object_free(std::exchange(record_of<patcherdependencies>(x).named, nullptr));
        return;
    }
    object* const project = patcher_project(x);
    for (_dictionary* const entry : dictionaries_in(d, "dependencies"_sym)) {
        symbol *const name = text_at(entry, "name"_sym), *const type = text_at(entry, "type"_sym);
        if (name == ps_)
            continue;
        if (project)
            add_to_project(project, name, type);
        else
            jpatcher_adddependency(x, name, type);
    }
    if (project)
        object_method(project, "update"_sym);
}

long jpatcher_savedependencies(_jpatcher* x, _dictionary* d) {
    const long count = jpatcher_getnumdependencies(x);
    if (patcher_project(x) || !count)
        return 0;
    std::vector<atom> entries;
    for (long i = 0; i < count; ++i) {
        symbol* name;
        uint32_t type;
        _dictionary* const entry = dictionary_new();
        // The entries that were made so far are still written.
        if (!entry)
            break;
        jpatcher_getdependencyat(x, i, &name, &type);
        dictionary_appendsym(entry, "name"_sym, name);
        dictionary_appendsym(entry, "type"_sym, type_name(type));
        atom_setobj(&entries.emplace_back(), entry);
    }
    add_records(d, "dependencies"_sym, (long)entries.size(), entries.data());
    return 0;
}

// The form that means the same place on other machines, where there is one.
static std::string portable_path(const char* pathname) {
    char text[PATH_NAME_SIZE];
    // The first form that works and isn't empty wins, so the order counts.
    for (long type : {PATH_TYPE_DATABASE, PATH_TYPE_VX9, PATH_TYPE_TILDE})
        if (!path_nameconform(pathname, text, PATH_STYLE_SLASH, type) && *text)
            return text;
    return pathname;
}

long jpatcher_finddependencyat(_jpatcher* x, long index, _dictionary* d) {
    symbol* name;
    uint32_t type;
    // A null patcher ends here too, before its savepath is read.
    if (jpatcher_getdependencyat(x, index, &name, &type) || type == filetype("fold"))
        return KERR_GENERIC;
    char found[PATH_NAME_SIZE], pathname[PATH_NAME_SIZE];
    strncpy_zero(found, name->name, sizeof(found));
    const uint32_t wanted = type;
    t_pathid folder = 0;
    // A wanted type of 0 lets any file of that name do. The search overwrites type with that of
    // the file, which is the one told at the end; hence the copy.
    if (locatefile_extended(found, &folder, &type, &wanted, wanted ? 1 : 0) || !folder)
        return KERR_GENERIC;
    dictionary_appendsym(d, "name"_sym, gensym(found));
    // Only folders with negative ids give paths. With a positive one, the entry holds just name
    // and type.
    if (folder < 0 && !path_topathname(folder, found, pathname)) {
        const std::string path = portable_path(pathname);
        dictionary_appendstring(d, "bootpath"_sym, path.c_str());
        char relative[PATH_NAME_SIZE]; // which stays right when the device moves along
        if (x->savepath && strncasecmp(path.c_str(), "Vx9:/", 5) &&
            !path_torelativepath(x->savepath, pathname, relative))
            dictionary_appendstring(d, "patcherrelativepath"_sym, relative);
    }
    dictionary_appendsym(d, "type"_sym, type_name(type));
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
