/*
 * Checks names that come from outside, finds names that are still free, shifts dates between UTC
 * and local time, and walks folder trees. free_filename is free_name with a test against the disk;
 * nothing is reserved, so a caller has to create the file before it asks again. walk_folder calls
 * itself for each folder that it enters, and closes its own listing before it returns.
 */
#include "packages/files.h"

#include "files/types/filetype.h"
#include "zub/systime.h"

#include <cstring>
#include <string>
#include <vector>

bool is_plainname(const char* name) {
    return name && *name && strcmp(name, ".") && strcmp(name, "..") && !strpbrk(name, "/\\:") &&
           strlen(name) < FILE_NAME_SIZE;
}

bool names_file(std::string_view word) {
    const std::string_view name = word.substr(word.rfind('/') + 1);
    const size_t dot = name.rfind('.');
    // A number is no suffix: "1.25" ends in a digit and has another after the dot, while
    // "take.mp3" has a letter there.
    return dot != name.npos && dot + 1 < name.size() &&
           (!isdigit((unsigned char)name.back()) || isalpha((unsigned char)name[dot + 1]));
}

std::string free_name(const std::string& name,
                      const std::function<bool(const std::string&)>& taken) {
    const size_t dot = name.rfind('.');
    // A leading dot starts no suffix: ".rc" becomes ".rc 2", but "a.b.wav" becomes "a.b 2.wav".
    const std::string stem = dot && dot != name.npos ? name.substr(0, dot) : name;
    const std::string suffix = name.substr(stem.size());
    std::string found = name;
    for (int number = 2; taken(found); ++number)
        found = stem + " " + std::to_string(number) + suffix;
    return found;
}

std::string free_filename(t_pathid folder, const std::string& name) {
    return free_name(name,
                     [=](const std::string& each) { return path_exists(folder, each.c_str()); });
}

uint64_t date_tolocal(uint64_t utc) {
    return utc ? utc - systime_seconds_behind_utc() : 0;
}

uint64_t date_toutc(uint64_t local) {
    return local ? local + systime_seconds_behind_utc() : 0;
}

bool walk_folder(t_pathid folder, const std::function<walk(const folderitem&)>& visit) {
    folderstate* const state =
        folder ? path_openfolder_flags(folder, OPENFOLDER_KEEP_ALIASES) : nullptr;
    if (!state)
        return false;
    char name[FILE_NAME_SIZE];
    uint32_t type = 0;
    bool going = true;
    while (going && path_foldernextfile(state, &type, name, 0)) {
        folderitem item{folder, name, type, 0};
        if (type == filetype("fold") && path_getpath(folder, name, &item.inner))
            item.inner = 0;
        const walk next = visit(item);
        // An end from deep inside comes back as false through each level, so no outer folder goes
        // on.
        going = next != walk::end &&
                (next == walk::past || !item.inner || walk_folder(item.inner, visit));
    }
    path_closefolder(state);
    return going;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
