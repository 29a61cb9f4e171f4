/*
 * Turns file names from their form inside the system into the one on disk and back, and finds the
 * item that a name or path means when case or composition differs. A lookup tries the exact name
 * first and only then makes a foldernames, which takes the folder's listing from a table that
 * threads share or reads the folder anew. Listings map name_key to the spelling on disk. They
 * don't change once they are in the table, so s_lock guards just the table and its count, not the
 * reading or searching.
 */
#include "files/paths/diskname.h"

#include "kernel/text/wholechars.h"
#include "zub/path.h"

#include <unicode/normalizer2.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <dirent.h>
#include <fcntl.h>
#include <mutex>
#include <strings.h>
#include <sys/stat.h>
#include <unordered_map>

// Three bytes of UTF-8 each, both starting with EF; disk_name relies on that length.
constexpr std::string_view COLON = "\xEF\x80\xBA", BACKSLASH = "\xEF\x81\x9C";

std::string disk_name(std::string_view name) {
    std::string disk;
    disk.reserve(name.size());
    for (size_t i = 0; i < name.size(); ++i) {
        // Near the end substr gives fewer than three bytes, which match neither constant, so a
        // broken character is copied as it stands.
        const std::string_view three = name[i] == '\xEF' ? name.substr(i, 3) : "";
        if (three == COLON || three == BACKSLASH) {
            disk += three == COLON ? ':' : '\\';
            // Together with the loop's own step this passes the three bytes: "a", EF 80 BA, "b"
            // becomes "a:b".
            i += 2;
        } else {
            disk += name[i];
        }
    }
    return disk;
}

std::string system_name(std::string_view disk) {
    std::string name;
    name.reserve(disk.size());
    // Single bytes will do, as ":" and "\" are never part of a longer UTF-8 character.
    for (const char c : disk) {
        if (c == ':')
            name += COLON;
        else if (c == '\\')
            name += BACKSLASH;
        else
            name += c;
    }
    return name;
}

std::string disk_join(const std::string& folder, std::string_view name) {
    std::string path = folder;
    if (path.empty() || path.back() != '/')
        path += '/';
    return path += name;
}

std::string disk_foldername(const std::string& path) {
    const size_t slash = path.rfind('/');
    // "/a/b" gives "/a". "/a" has its slash at 0 and gives "/", as does a name without any slash.
    return slash == std::string::npos || !slash ? "/" : path.substr(0, slash);
}

std::string disk_lastname(const std::string& path) {
    // Without a slash, npos + 1 wraps to 0 and the whole text comes back.
    return path.substr(path.rfind('/') + 1);
}

std::string disk_realpath(const std::string& path) {
    const std::unique_ptr<char, decltype(&free)> real(realpath(path.c_str(), nullptr), free);
    return real ? real.get() : "";
}

bool disk_isfilename(std::string_view name) {
    // The length of 2 makes the null byte part of the search; a plain literal would end before it.
    return !name.empty() && name != "." && name != ".." &&
           name.find_first_of(std::string_view("/\0", 2)) == std::string_view::npos;
}

bool entry_isfolder(int directory, const dirent* entry, bool follow) {
    // The entry itself answers for plain files and folders. Links and entries of unknown type cost
    // a call to fstatat, and one that fails, as for a link that leads nowhere, counts as no
    // folder.
    if (entry->d_type == DT_DIR || entry->d_type == DT_REG)
        return entry->d_type == DT_DIR;
    struct stat status;
    return !fstatat(directory, entry->d_name, &status, follow ? 0 : AT_SYMLINK_NOFOLLOW) &&
           S_ISDIR(status.st_mode);
}

bool entry_isbefore(const char* name, const char* other) {
    const int order = strcasecmp(name, other);
    // Bytes decide between names that differ only in case, so "A" comes before "a" and the order
    // is the same each time.
    return order ? order < 0 : strcmp(name, other) < 0;
}

const char* package_suffix(std::string_view name) {
    for (const char* suffix :
         {".app", ".zbo", ".component", ".framework", ".bundle", ".vst", ".vst3"}) {
        const size_t length = strlen(suffix);
        // The name must be longer than the suffix: ".app" alone is no package. "X.APP" gives the
        // lower-case ".app" of the list, which callers can compare exactly.
        if (name.size() > length &&
            !strncasecmp(name.data() + name.size() - length, suffix, length))
            return suffix;
    }
    return nullptr;
}

static void copy_text(char* destination, std::string_view text, size_t size) {
    // `size` counts the closing null: with a size of 4, "abc" fits whole and "abcd" is cut to at
    // most 3 bytes.
    const size_t length =
        text.size() < size ? text.size() : whole_characters(text.data(), size - 1);
    memmove(destination, text.data(), length);
    destination[length] = 0;
}

void copy_pathname(char* destination, std::string_view text) {
    copy_text(destination, text, PATH_NAME_SIZE);
}

void copy_filename(char* destination, std::string_view text) {
    copy_text(destination, text, FILE_NAME_SIZE);
}

bool fit_pathname(char* destination, std::string_view text) {
    const bool fits = text.size() < PATH_NAME_SIZE;
    copy_pathname(destination, fits ? text : "");
    return fits;
}

// ---- Names in other letters

std::string name_key(std::string_view name) {
    std::string key(name);
    // Plain ASCII has nothing to compose, so lowering A to Z gives the key that the long way below
    // would give.
    if (std::all_of(name.begin(), name.end(), [](char c) { return (unsigned char)c < 0x80; })) {
        for (char& c : key)
            if (c >= 'A' && c <= 'Z')
                c += 'a' - 'A';
        return key;
    }
    UErrorCode code = U_ZERO_ERROR;
    const icu::Normalizer2* decomposed = icu::Normalizer2::getNFDInstance(code);
    const icu::Normalizer2* composed = icu::Normalizer2::getNFCInstance(code);
    if (U_FAILURE(code))
        return key;
    // Decomposing, folding case and composing again brings "É" to the same key whether it was one
    // character or an E with an accent after it. If ICU fails, the key is the name unchanged.
    icu::UnicodeString text = decomposed->normalize(
        icu::UnicodeString::fromUTF8({name.data(), (int32_t)name.size()}), code);
    text = composed->normalize(text.foldCase(), code);
    if (U_FAILURE(code))
        return key;
    // toUTF8String appends, so the copy of the name must go first.
    key.clear();
    return text.toUTF8String(key);
}

// What a folder held when it was last changed, so that looking for a name that isn't there doesn't
// read the folder each time.
struct listing {
    timespec changed;
    // Tells apart another folder that was put at the same path with the same date.
    ino_t inode;
    bool settled;                                       // no further change can carry the same date
    std::unordered_map<std::string, std::string> names; // by name_key
};

static std::mutex s_lock; // guards the table
static auto& s_listings =
    *new std::unordered_map<std::string, std::shared_ptr<const listing>>; // never destroyed
// Names in all stored listings together; changed under s_lock.
static size_t s_listed_names;
constexpr size_t MOST_LISTED_NAMES = 200000;

static std::shared_ptr<const listing> read_listing(const std::string& folder,
                                                   const struct stat& status) {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    auto result = std::make_shared<listing>();
    // The date was taken before the folder is read. A change during the reading gives the folder a
    // later one, and the listing then counts as outdated.
    result->changed = status.st_mtim;
    result->inode = status.st_ino;
    // A folder changed in second 100 is settled when read from second 102 on. Before that, another
    // change might not show in the date, so the listing isn't used again.
    result->settled = now.tv_sec > status.st_mtim.tv_sec + 1;
    if (DIR* directory = opendir(folder.c_str())) {
        while (const dirent* entry = readdir(directory)) {
            // Of several, the first in the order of bytes: the same one on every machine.
            std::string& name = result->names[name_key(entry->d_name)];
            if (name.empty() || name > entry->d_name)
                name = entry->d_name;
        }
        closedir(directory);
    }
    return result;
}

static bool is_current(const listing& known, const struct stat& status) {
    return known.settled && known.inode == status.st_ino &&
           known.changed.tv_sec == status.st_mtim.tv_sec &&
           known.changed.tv_nsec == status.st_mtim.tv_nsec;
}

foldernames::foldernames(const std::string& path) : folder(path) {
    struct stat status;
    // `known` stays null here, and find then returns false.
    if (stat(folder.c_str(), &status) || !S_ISDIR(status.st_mode))
        return;
    {
        std::lock_guard hold(s_lock);
        if (const auto found = s_listings.find(folder); found != s_listings.end())
            known = found->second;
    }
    if (known && is_current(*known, status))
        return;
    // Read without the lock, so that a slow disk doesn't hold up other threads. Two may read the
    // same folder; the later one replaces the listing of the other.
    known = read_listing(folder, status);
    std::lock_guard hold(s_lock);
    if (s_listed_names > MOST_LISTED_NAMES) {
        // Objects that still use a listing keep it alive through their own pointer.
        s_listings.clear();
        s_listed_names = 0;
    }
    std::shared_ptr<const listing>& place = s_listings[folder];
    // Only the difference counts: 103 names in place of 100 add 3. With fewer names the unsigned
    // value wraps and the sum still comes out right.
    s_listed_names += known->names.size() - (place ? place->names.size() : 0);
    place = known;
}

static bool exists(const std::string& path) {
    struct stat status;
    // lstat, so a link that leads nowhere exists too.
    return !lstat(path.c_str(), &status);
}

bool foldernames::find(std::string& name) const {
    if (!known)
        return false;
    const auto found = known->names.find(name_key(name));
    if (found == known->names.end())
        return false;
    // With "A" and "a" in one folder the listing holds only "A"; the test on disk keeps a request
    // for "a" from being turned into it.
    if (found->second != name && !exists(disk_join(folder, name)))
        name = found->second;
    return true;
}

bool disk_findname(const std::string& folder, std::string& name) {
    return disk_isfilename(name) &&
           (exists(disk_join(folder, name)) || foldernames(folder).find(name));
}

bool disk_findpath(std::string& path) {
    while (path.size() > 1 && path.back() == '/')
        path.pop_back();
    if (path.empty() || path[0] != '/')
        return false;
    if (path == "/" || exists(path))
        return true;
    // Goes up until a part exists, then corrects names on the way back: for "/Foo/Bar", "/Foo"
    // becomes "/foo" first, and "Bar" is looked for in there.
    std::string folder = disk_foldername(path), name = disk_lastname(path);
    if (!disk_findpath(folder) || !disk_findname(folder, name))
        return false;
    path = disk_join(folder, name);
    return true;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
