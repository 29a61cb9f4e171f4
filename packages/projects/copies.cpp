// Files outside that a project has taken copies of. Its patchers go on naming the originals, and
// get the copies.
#include "packages/pagefiles.h"
#include "packages/projects/records.h"
#include "patcher/saving/patcherproject.h"
#include "zub/jpatcher.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"

#include <algorithm>
#include <string_view>

// As it holds on other machines, too.
static std::string portable(const std::string& pathname) {
    // The text begins empty, and the first form that succeeds with something in it wins: tilde
    // before boot. Both ways of failing, an error and an empty result, lead on to the next form.
    char text[PATH_NAME_SIZE] = "";
    for (const long type : {PATH_TYPE_TILDE, PATH_TYPE_BOOT})
        if (!path_nameconform(pathname.c_str(), text, PATH_STYLE_SLASH, type) && *text)
            break;
    return conformed(text);
}

// Keys are stored in the portable form because copy_of looks them up by exact match. Noting an
// original a second time replaces its earlier copy.
void project_note_copy(_project* x, const std::string& original, const std::string& name) {
    x->parts->copied[portable(original)] = name;
}

// Null for one that nobody has copied, or whose original the user wants again.
static const std::string* copy_of(_project* x, const std::string& original) {
    // Expects an original that is already portable. The pointer returned goes into the map itself,
    // so it must not be used after that entry is erased or the map is cleared.
    const auto known = x->parts->copied.find(original);
    dataspec* item = nullptr;
    if (known == x->parts->copied.end())
        return nullptr;
    const std::string& copy = known->second;
    // An item is looked up by the bare file name: "/media/kick.wav" asks for "kick.wav", and a
    // name without a slash is used whole, since npos + 1 is 0. If the project has such an item and
    // it is not local, the copy is not used. If it has none, the copy still counts.
    return !project_itemname_is_unique(x, copy.substr(copy.rfind('/') + 1).c_str(), &item) &&
                   !item->local
               ? nullptr
               : &copy;
}

static bool find_file(_project* x, const std::string& copy, char* name, short* path) {
    char found[PATH_NAME_SIZE];
    t_pathid folder = 0;
    // A copy that begins with a slash is tried below the project's own path first. If that fails,
    // or there is no slash, the project resolves the bare file name instead, which still finds a
    // copy that was moved within it.
    if (copy[0] != '/' ||
        path_frompathname((full_pathname(x->path) + copy).c_str(), &folder, found)) {
        strncpy_zero(found, copy.substr(copy.rfind('/') + 1).c_str(), sizeof found);
        if (project_resolvefile(x, found, &folder, 0))
            return false;
    }
    // Resolving by name can end up elsewhere, even at the original, so a file outside the project
    // folder is no answer. The caller's name and path are written only after this check.
    if (!path_inpath(folder, project_getprojectfolder(x)))
        return false;
    strncpy_zero(name, found, PATH_NAME_SIZE);
    *path = folder;
    return true;
}

bool project_find_copy(_project* x, const std::string& original, char* name, short* path) {
    // A project without copies is answered before any path is converted.
    const std::string* const copy =
        x->parts->copied.empty() ? nullptr : copy_of(x, portable(original));
    return copy && find_file(x, *copy, name, path);
}

// --- Named from the folder of a patcher, which may lie elsewhere now

static std::string without_scheme(const std::string& word) {
    constexpr std::string_view scheme = "file://";
    return word.starts_with(scheme) ? name_inaddress(word.substr(scheme.size())) : word;
}

// From the first folder that has a name on. Empty when there is none, or for a complete name.
static std::string named_part(const std::string& word) {
    // "../media/kick.wav" loses its leading dots and gives "/media/kick.wav". "kick.wav" has no
    // folder, "/media/kick.wav" is complete and "disk:/kick.wav" has a colon, so these give an
    // empty string. The slash put in front lets a match begin only at a whole folder name:
    // "/media/kick.wav" does not fit ".../multimedia/kick.wav".
    std::string name = without_scheme(word);
    while (name.starts_with("./") || name.starts_with("../"))
        name.erase(0, name.find('/') + 1);
    const size_t slash = name.find('/');
    return slash && slash != name.npos && name.find(':') == name.npos
               ? "/" + conformed(name.c_str())
               : "";
}

bool project_find_namedcopy(_project* x, const std::string& word, char* name, short* path) {
    // An empty part matches no original below, so the search then finds nothing.
    const std::string part = x->parts->copied.empty() ? "" : named_part(word);
    const std::string* found = nullptr;
    for (const auto& [original, unused] : x->parts->copied)
        if (const std::string* const copy =
                !part.empty() && original.ends_with(part) ? copy_of(x, original) : nullptr) {
            // Names are compared, not pointers: two originals that share one copy are no conflict.
            if (found && *found != *copy)
                return false; // it may be either
            found = copy;
        }
    return found && find_file(x, *found, name, path);
}

bool project_tells_apart(_project* x, const std::string& original) {
    const std::string own = portable(original);
    // A set, so that an original known from several places counts once in the test below.
    std::set<std::string> all{own};
    for (const auto& [each, copy] : x->parts->copied)
        all.insert(each);
    for (const auto& [each, dependent] : x->parts->apart)
        all.insert(portable(each));
    // A word singles out this original if it is its complete name, or if its part fits this one
    // alone. With ".../a/media/kick.wav" and ".../b/media/kick.wav" known, "media/kick.wav" fits
    // two and tells nothing, while "a/media/kick.wav" fits one.
    return std::ranges::any_of(x->parts->words, [&](const std::string& word) {
        const std::string part = named_part(word);
        return portable(without_scheme(word)) == own ||
               (!part.empty() && own.ends_with(part) &&
                std::ranges::count_if(
                    all, [&](const std::string& each) { return each.ends_with(part); }) == 1);
    });
}

// --- Originals again

void project_filechosen(const char* pathname, long towrite) {
    auto* const x = (_project*)event_getproject(nullptr);
    char copy[PATH_NAME_SIZE], name[PATH_NAME_SIZE];
    t_pathid inside = 0, folder = 0;
    // For reading, the copy stays in use while the original is missing or has the same content.
    // For writing, the two are not compared. The order matters, as each call fills the buffers
    // that the next one reads.
    if (!x || !project_find_copy(x, pathname, copy, &inside) ||
        (!towrite &&
         (path_frompathname(pathname, &folder, name) || same_content(inside, copy, folder, name))))
        return;
    // Erased before dependencies are searched again, so that project_find_copy no longer answers
    // for this path.
    x->parts->copied.erase(portable(pathname));
    project_changed(x);
    project_forget_dependent(x, nullptr);
    project_find_dependencies(x, nullptr);
}

std::vector<std::string> project_return_copies(_project* x) {
    std::vector<std::string> changed;
    // Forgets the copies that are missing or equal to their originals. Those that differ stay
    // noted, and their file names are returned.
    std::erase_if(x->parts->copied, [&](const auto& each) {
        char copy[PATH_NAME_SIZE], name[PATH_NAME_SIZE];
        t_pathid inside = 0, folder = 0;
        if (path_frompathname(each.first.c_str(), &folder, name)) // it is gone
            return false;
        const bool same =
            !find_file(x, each.second, copy, &inside) || same_content(inside, copy, folder, name);
        // Only reached with a filled name: had find_file failed, same would be true.
        if (!same)
            changed.emplace_back(copy);
        return same;
    });
    return changed;
}

std::map<std::string, std::string> project_copies(void* x) {
    // A patcher at any depth leads to the project of its top patcher; anything else is taken for a
    // project and checked before the cast.
    if (jpatcher_is_patcher(x))
        x = patcher_project((_jpatcher*)jpatcher_get_toppatcher(x));
    return project_isopen(x) ? ((_project*)x)->parts->copied : std::map<std::string, std::string>();
}

_dictionary* project_serialize_copies(_project* x) {
    // Null when there is nothing to store, in which case the loop has no rounds either.
    _dictionary* const d = x->parts->copied.empty() ? nullptr : dictionary_new();
    for (const auto& [original, name] : x->parts->copied)
        if (d)
            dictionary_appendstring(d, gensym(original.c_str()), name.c_str());
    return d;
}

void project_deserialize_copies(_project* x, _dictionary* d) {
    // What is read replaces what was noted before. Originals are taken as stored, and entries
    // without a name are dropped.
    x->parts->copied.clear();
    for (symbol* original : keys_of(d))
        if (const std::string name = conformed_at(d, original); !name.empty())
            x->parts->copied[original->name] = name;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
