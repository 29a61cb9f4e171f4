// The folders in which the patchers of collectives write. Each collective has its own, also beside
// another one of the same name, and keeps it when it is moved or built anew.
#include "files/searchpath/collectivefolders.h"

#include "files/paths/diskname.h"
#include "files/paths/pathfiles.h"
#include "files/paths/pathobject.h"
#include "zub/objectfiles.h"

#include <array>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <sys/stat.h>
#include <system_error>
#include <unistd.h>

namespace fs = std::filesystem;

// In each folder: where the collective lies that it belongs to, a zero, and its identity.
constexpr char owner_file[] = ".collective";

namespace {
struct Owner {
    std::string path;
    uint64_t identity = 0; // 0: not known, as in folders of older versions

    bool operator==(const Owner&) const = default;
    // Another disk may have come to the same place.
    bool is(const Owner& other) const {
        return !path.empty() && path == other.path &&
               (identity == other.identity || !identity || !other.identity);
    }
    std::string text() const { return path + '\0' + std::to_string(identity); }
};
} // namespace

uint64_t collective_identity(const std::string& diskpath) {
    std::ifstream in(diskpath, std::ios::binary);
    const auto number = [&in] {
        std::array<char, 4> bytes{};
        in.read(bytes.data(), bytes.size());
        uint64_t value = 0;
        for (const char each : bytes)
            value = value << 8 | (uint8_t)each;
        return value;
    };
    if (number() != filetype("zb@c") || !in.seekg(-16, std::ios::end))
        return 0;
    const auto size = (uint64_t)in.tellg() + 16;
    if (number() != COLLECTIVE_IDENTITY || number() != 16)
        return size;
    const uint64_t high = number();
    return high << 32 | number();
}

static Owner owner_of(const fs::path& folder) {
    std::ifstream in(folder / owner_file);
    const std::string text{std::istreambuf_iterator<char>(in), {}};
    const size_t end = text.find('\0');
    return {text.substr(0, end),
            end == text.npos ? 0 : strtoull(text.c_str() + end + 1, nullptr, 10)};
}

static std::string diskpath(t_pathid folder, const char* name) {
    pathobject record;
    if (pathobject_frompath(&record, folder))
        return "";
    const std::string found = disk_realpath(pathobject_finditem(&record, name));
    return found.empty() ? pathobject_itempath(&record, name) : found;
}

// Its own by now, else that of the same collective before it was moved from there. Empty: none.
static std::string find_folder(const fs::path& all, const std::string& name, const Owner& owner) {
    if (owner_of(all / name).is(owner))
        return name;
    std::string moved;
    std::error_code code;
    for (fs::directory_iterator each(all, code), end; !code && each != end; each.increment(code)) {
        const Owner other = owner_of(each->path());
        if (other.is(owner))
            return each->path().filename();
        if (owner.identity && other.identity == owner.identity &&
            collective_identity(other.path) != other.identity)
            moved = each->path().filename();
    }
    return moved;
}

// The first that no other collective has, whether that is there at the moment or not.
static std::string free_folder(const fs::path& all, const std::string& name) {
    for (int i = 1;; ++i) {
        const std::string tried = i > 1 ? name + " " + std::to_string(i) : name;
        if (owner_of(all / tried).path.empty())
            return tried;
    }
}

// A collective that isn't there any more may lie on a disk that isn't connected. One of another
// name may be a later one of the same patcher, while the first was put away.
static bool may_comeback(const fs::path& path, const fs::path& next, const fs::path& here) {
    if (path.filename() != next.filename())
        return true;
    const fs::path around = path.parent_path();
    struct stat there, own;
    std::error_code code;
    return stat(around.c_str(), &there) || stat(here.c_str(), &own) || there.st_dev != own.st_dev ||
           fs::is_empty(around, code);
}

t_pathid collective_ownfolder(t_pathid volume, long make) {
    char name[PATH_NAME_SIZE];
    t_pathid place = 0, folder = path_userdocfolder();
    if (volume <= 0 || !folder || path_collpathnamefrompath(volume, &place, name))
        return 0;
    for (const char* const each : {path_userzubfoldername(), "Collectives"})
        if (make ? path_createfolder(folder, each, &folder) : path_getpath(folder, each, &folder))
            return 0;
    const std::string path = diskpath(place, name);
    const Owner owner{path, collective_identity(path)};
    const fs::path all = diskpath(folder, "");
    const std::string stem = fs::path(disk_name(name)).stem();
    std::string own = find_folder(all, stem, owner);
    const Owner before = own.empty() ? Owner() : owner_of(all / own);
    const bool known = before.is(owner);
    if (!make && !(known && !before.identity)) // which gets one
        return own.empty() ? (t_pathid)0 : pathid_fromdiskpath(all / own);
    if (own.empty()) {
        own = free_folder(all, stem);
    } else if (!known && may_comeback(before.path, path, all)) { // both go on with what it has
        const std::string copy = free_folder(all, stem);
        std::error_code code;
        fs::copy(all / own, all / copy, fs::copy_options::recursive, code);
        if (code) {
            fs::remove_all(all / copy, code);
            return 0;
        }
        own = copy;
    }
    if (path_createfolder(folder, system_name(own).c_str(), &folder))
        return 0;
    if (const Owner now = owner_of(all / own); owner.identity ? now != owner : !now.is(owner))
        path_replacecontent(owner_file, folder, filetype("TEXT"), [&](int file) {
            const std::string text = owner.text();
            return write(file, text.data(), text.size()) == (ssize_t)text.size() ? 0L : -1L;
        });
    return folder;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
