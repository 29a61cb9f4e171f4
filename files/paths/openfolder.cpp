// Reading folders. A folder is read whole when it is opened, so changes meanwhile aren't seen.

#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/fileref.h"
#include "files/paths/pathobject.h"
#include "files/types/filetype.h"

#include <algorithm>
#include <cstring>
#include <dirent.h>
#include <new>
#include <string>
#include <sys/stat.h>
#include <unordered_set>
#include <vector>

namespace {
struct entry {
    // An offset and not a pointer, because the string may move in memory while it grows.
    uint32_t name; // where it starts in the names
    bool folder;
    bool link; // that is followed
};
} // namespace

struct folderstate {
    pathobject folder;
    long flags;
    std::string names; // each ends with a zero
    std::vector<entry> entries;
    size_t next = 0;
    // The one reference that path_foldernextfileref hands out, filled anew by each call: the
    // caller must be done with the last one before asking for the next.
    fileref current;
};

folderstate* path_openfolder(t_pathid id) {
    return path_openfolder_flags(id, 0);
}

// The caller owns the result and ends it with path_closefolder. Null for a positive id, an unknown
// folder or one that can't be opened.
folderstate* path_openfolder_flags(t_pathid id, long flags) {
    pathobject folder;
    if (id > 0 || pathobject_frompath(&folder, id))
        return nullptr;
    const std::string path = pathobject_diskpath(&folder);
    DIR* directory = path.empty() ? nullptr : opendir(path.c_str());
    if (!directory)
        return nullptr;

    auto* state = new folderstate{folder, flags, {}, {}, 0, {}};
    const bool follow = !(flags & OPENFOLDER_KEEP_ALIASES);
    while (const dirent* found = readdir(directory)) {
        const char* name = found->d_name;
        if (!strcmp(name, ".") || !strcmp(name, "..") || !strcmp(name, ".DS_Store"))
            continue;
        state->entries.push_back({(uint32_t)state->names.size(),
                                  entry_isfolder(dirfd(directory), found, follow),
                                  follow && found->d_type == DT_LNK});
        // The added one takes the closing zero along. After "ab", which starts at 0, the next name
        // starts at 3.
        state->names.append(name, strlen(name) + 1);
    }
    closedir(directory);
    // Taken only now that the string has stopped growing. Sorting moves the entries, while the
    // names stay where their offsets point.
    const char* names = state->names.data();
    std::sort(state->entries.begin(), state->entries.end(),
              [names](const entry& a, const entry& b) {
                  return entry_isbefore(names + a.name, names + b.name);
              });
    return state;
}

long path_foldernextfileref(folderstate* state, fileref** ref) {
    if (state->next == state->entries.size())
        return 0;
    const entry& found = state->entries[state->next++];
    fileref* current = &state->current;
    fileref_fromentry(current, state->folder.ref.folder, state->folder.id,
                      state->names.data() + found.name, found.folder);
    if (found.link)
        fileref_followlink(current);
    // Only folders are asked whether they are packages, and not at all when the caller wants
    // packages treated as folders.
    if (found.folder && !(state->flags & OPENFOLDER_PACKAGES_AS_FOLDERS) &&
        fileref_ispackage(current))
        fileref_forcepackage(current, 1);
    *ref = current;
    return 1;
}

long path_foldernextfile(folderstate* state, uint32_t* type, char* name, long flags) {
    // Without a type, only the name is copied and no reference is built. Both ways advance the
    // same position, so calls of either kind can be mixed.
    if (type) {
        fileref* found;
        if (!path_foldernextfileref(state, &found))
            return 0;
        // The second test is for packages: they keep FILEREF_FOLDER even when fileref_isfolder
        // denies them.
        const bool asfolder = fileref_isfolder(found) || (found->flags & FILEREF_FOLDER &&
                                                          flags & NEXTFILE_PACKAGES_AS_FOLDERS);
        *type =
            asfolder ? filetype("fold") : fileref_getfiletype(found, flags & NEXTFILE_LOOK_INSIDE);
        copy_filename(name, found->name->name);
        return 1;
    }
    if (state->next == state->entries.size())
        return 0;
    copy_filename(name, system_name(state->names.data() + state->entries[state->next++].name));
    return 1;
}

// The reference last handed out lives inside the state and ends with it.
void path_closefolder(folderstate* state) {
    delete state;
}

long path_namesfolder(t_pathid id, const char* name, long packages) {
    pathobject record, folder;
    return !pathobject_frompath(&record, id) && !pathobject_subfolder(&record, name, &folder) &&
           !(packages && package_suffix(name));
}

// True when there is nothing but names that begin with a dot and folders that are empty in the
// same sense, however deep. One that can't be opened counts as empty. The first other item ends
// the search at all levels.
static bool is_essentially_empty(const std::string& path,
                                 std::unordered_set<std::string>& entered) {
    DIR* directory = opendir(path.c_str());
    if (!directory)
        return true;
    // Links may lead to a folder that was looked into before.
    struct stat status;
    char identity[64] = "";
    if (!fstat(dirfd(directory), &status))
        snprintf(identity, sizeof identity, "%lx:%lx", (long)status.st_dev, (long)status.st_ino);
    bool empty = true;
    // A folder met again counts as empty here, because its first visit decides about its content.
    // Without this, a link to a folder further up would lead round in circles.
    if (entered.insert(identity).second)
        while (const dirent* found = empty ? readdir(directory) : nullptr)
            if (found->d_name[0] != '.')
                empty = entry_isfolder(dirfd(directory), found, true) &&
                        is_essentially_empty(disk_join(path, found->d_name), entered);
    closedir(directory);
    return empty;
}

// Also 1 when the id leads to no folder.
long path_folder_is_essentially_empty(t_pathid id) {
    pathobject record;
    std::unordered_set<std::string> entered;
    if (pathobject_frompath(&record, id))
        return 1;
    const std::string path = pathobject_diskpath(&record);
    return path.empty() || is_essentially_empty(path, entered);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
