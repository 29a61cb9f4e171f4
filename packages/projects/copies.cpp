// Files outside that a project has taken copies of. Its patchers go on naming the originals in
// full, and get the copies.
#include "packages/projects/records.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"

// As it holds on other machines, too.
static std::string portable(const std::string& pathname) {
    char text[PATH_NAME_SIZE] = "";
    for (const long type : {PATH_TYPE_TILDE, PATH_TYPE_BOOT})
        if (!path_nameconform(pathname.c_str(), text, PATH_STYLE_SLASH, type) && *text)
            break;
    return conformed(text);
}

void project_note_copy(_project* x, const std::string& original, const std::string& name) {
    x->parts->copied[portable(original)] = name;
}

bool project_find_copy(_project* x, const std::string& original, char* name, short* path) {
    const auto& copied = x->parts->copied;
    if (copied.empty())
        return false;
    const auto known = copied.find(portable(original));
    dataspec* item = nullptr;
    char found[PATH_NAME_SIZE];
    t_pathid folder = 0;
    if (known == copied.end() ||
        (!project_itemname_is_unique(x, known->second.c_str(), &item) && !item->local))
        return false; // the user wants the original again
    strncpy_zero(found, known->second.c_str(), sizeof found);
    if (project_resolvefile(x, found, &folder, 0) ||
        !path_inpath(folder, project_getprojectfolder(x)))
        return false;
    strncpy_zero(name, found, PATH_NAME_SIZE);
    *path = folder;
    return true;
}

void project_filechosen(const char* name, short path, long towrite) {
    auto* const x = (_project*)event_getproject(nullptr);
    if (!x || x->parts->copied.empty())
        return;
    const std::string original = full_pathname(path) + "/" + name;
    char copy[PATH_NAME_SIZE];
    t_pathid folder = 0;
    if (project_find_copy(x, original, copy, &folder) &&
        (towrite || !same_content(folder, copy, path, name))) {
        x->parts->copied.erase(portable(original));
        project_changed(x);
        project_forget_dependent(x, nullptr);
        project_find_dependencies(x, nullptr);
    }
}

_dictionary* project_serialize_copies(_project* x) {
    _dictionary* const d = x->parts->copied.empty() ? nullptr : dictionary_new();
    for (const auto& [original, name] : x->parts->copied)
        if (d)
            dictionary_appendstring(d, gensym(original.c_str()), name.c_str());
    return d;
}

void project_deserialize_copies(_project* x, _dictionary* d) {
    x->parts->copied.clear();
    for (symbol* original : keys_of(d))
        if (const std::string name = conformed_at(d, original); !name.empty())
            x->parts->copied[original->name] = name;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
