// Names of files: as the system writes them, and as they stand on disk.
//
// On disk a name may hold ":" and "\", which separate path names. Inside the system these two are
// U+F03A and U+F05C. And names are exact bytes on disk, while patchers that come from elsewhere may
// write them in other letters: an exact match wins, then one that differs in case or composition.
//
// Any thread.
#pragma once

#include <memory>
#include <string>
#include <string_view>

std::string disk_name(std::string_view name);   // works on whole paths, too
std::string system_name(std::string_view disk); // the way back

// Correct a name or an absolute path to what exists, links included. False when nothing does.
bool disk_findname(const std::string& folder, std::string& name);
bool disk_findpath(std::string& path);

// The same for many names in one folder, as it is now: the disk is asked once.
class foldernames {
public:
    explicit foldernames(const std::string& folder);
    bool find(std::string& name) const;

private:
    std::string folder;
    std::shared_ptr<const struct listing> known;
};

// Equal for names that differ only in case or composition.
std::string name_key(std::string_view name);

std::string disk_join(const std::string& folder, std::string_view name);
std::string disk_foldername(const std::string& path); // of the folder that holds it
std::string disk_lastname(const std::string& path);

// A path without links in it, of what is there; empty when nothing is.
std::string disk_realpath(const std::string& path);

// Whether a name can be one of a file in a folder: not empty, "." or "..", and without "/".
bool disk_isfilename(std::string_view name);

// While a folder is read: whether an entry is a folder, or a link to one when links are followed,
// and the order in which entries are gone through.
bool entry_isfolder(int directory, const struct dirent* entry, bool follow);
bool entry_isbefore(const char* name, const char* other);

// The suffix of a folder that counts as one file, such as ".app"; null for others.
const char* package_suffix(std::string_view name);

// Cut at whole characters.
void copy_pathname(char* destination, std::string_view text); // PATH_NAME_SIZE bytes
void copy_filename(char* destination, std::string_view text); // FILE_NAME_SIZE bytes
// Never cut, as a shorter path name leads to another file: false and empty when it doesn't fit.
bool fit_pathname(char* destination, std::string_view text);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
