#include "files/paths/folderplace.h"

#include "files/paths/diskname.h"
#include "kernel/checks.h"

#include <deque>
#include <dirent.h>
#include <fcntl.h>
#include <mutex>
#include <optional>
#include <string_view>
#include <sys/stat.h>
#include <unordered_map>
#include <vector>

namespace {

struct identity {
    uint64_t device = 0, inode = 0;
    uint64_t born = 0; // tells a folder from a later one with its inode; 0 when the disk can't say
    bool operator==(const identity&) const = default;
};

struct identity_hash {
    size_t operator()(const identity& x) const {
        return (x.inode ^ x.device << 40 ^ x.born) * 0x9E3779B97F4A7C15;
    }
};

} // namespace

struct folderstanding {
    std::string path;
    identity who;
    const folderstanding* before; // another thread may still read it; folders seldom move
};

static std::mutex s_lock; // guards the tables, and changes of a place's standing
// Never destroyed: other threads may still ask while the program ends.
static auto& s_places = *new std::deque<folderplace>;
static auto& s_by_identity = *new std::unordered_map<identity, folderplace*, identity_hash>;
static auto& s_by_path = *new std::unordered_map<std::string_view, folderplace*>;
static auto& s_by_formerpath = *new std::unordered_map<std::string_view, folderplace*>;

static std::optional<identity> folder_at(const std::string& path) {
    struct statx status;
    if (statx(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW, STATX_TYPE | STATX_INO | STATX_BTIME,
              &status) ||
        !S_ISDIR(status.stx_mode))
        return {};
    identity who{(uint64_t)status.stx_dev_major << 32 | status.stx_dev_minor, status.stx_ino, 0};
    if (status.stx_mask & STATX_BTIME)
        who.born = status.stx_btime.tv_sec * 1000000000ull + status.stx_btime.tv_nsec;
    return who;
}

static void set_standing(folderplace* place, std::string path, const identity& who) {
    needs_lock(s_lock);
    if (const folderstanding* old = place->standing.load()) {
        if (const auto found = s_by_path.find(old->path);
            found != s_by_path.end() && found->second == place)
            s_by_path.erase(found);
        if (const auto found = s_by_identity.find(old->who);
            found != s_by_identity.end() && found->second == place)
            s_by_identity.erase(found);
        if (old->path != path)
            s_by_formerpath[old->path] = place;
    }
    const auto* standing = new folderstanding{std::move(path), who, place->standing.load()};
    place->standing.store(standing, std::memory_order_release);
    s_by_path[standing->path] = place;
    s_by_identity.try_emplace(who, place);
}

// What lies in a folder goes with it.
static void move_place(folderplace* place, const std::string& path) {
    needs_lock(s_lock);
    const folderstanding& was = *place->standing.load();
    const std::string inside = was.path + "/";
    const bool replaced = folder_at(was.path).has_value(); // and others may lie there
    std::vector<folderplace*> below;
    for (const auto& [known, each] : s_by_path)
        if (known.starts_with(inside))
            below.push_back(each);
    set_standing(place, path, was.who);
    for (folderplace* each : below) {
        const folderstanding& old = *each->standing.load();
        std::string moved = disk_join(path, old.path.substr(inside.size()));
        if (!replaced || folder_at(moved) == old.who)
            set_standing(each, std::move(moved), old.who);
    }
}

// The new path of a folder that was renamed; empty when it isn't where it was.
static std::string find_renamed(const folderstanding& was) {
    const std::string parent = disk_foldername(was.path);
    std::string found;
    if (DIR* directory = opendir(parent.c_str())) {
        while (const dirent* entry = readdir(directory))
            if (entry->d_ino == was.who.inode) {
                const std::string path = disk_join(parent, entry->d_name);
                if (folder_at(path) == was.who)
                    found = path;
            }
        closedir(directory);
    }
    return found;
}

static bool is_there(const folderplace* place) {
    const folderstanding& standing = *place->standing.load();
    return folder_at(standing.path) == standing.who;
}

// Brings a place up to date whose path leads somewhere else now. False when the folder is gone.
static bool follow(folderplace* place) {
    needs_lock(s_lock);
    const auto around = s_by_path.find(disk_foldername(place->standing.load()->path));
    if (around != s_by_path.end() && around->second != place && !is_there(around->second)) {
        follow(around->second);
        if (is_there(place))
            return true;
    }
    const folderstanding& was = *place->standing.load();
    if (const std::string moved = find_renamed(was); !moved.empty()) {
        move_place(place, moved);
        return true;
    }
    // A folder that was replaced, as by a restored backup, is still the user's folder.
    const std::optional<identity> now = folder_at(was.path);
    if (now)
        set_standing(place, was.path, *now);
    return now.has_value();
}

static folderplace* make_place(const std::string& path, const identity& who) {
    needs_lock(s_lock);
    if (const auto found = s_by_identity.find(who); found != s_by_identity.end()) {
        folderplace* place = found->second;
        if (place->standing.load()->path != path && !is_there(place))
            move_place(place, path);
        return place;
    }
    if (const auto found = s_by_path.find(path); found != s_by_path.end()) {
        folderplace* place = found->second;
        if (follow(place) && place->standing.load()->who == who)
            return place;
    }
    folderplace* place = &s_places.emplace_back();
    set_standing(place, path, who);
    // The folders around it, too: when one of them is renamed, only that one can be found again.
    const std::string parent = disk_foldername(path);
    if (!s_by_path.contains(parent))
        if (const std::optional<identity> around = folder_at(parent))
            make_place(parent, *around);
    return place;
}

folderplace* place_offolder(const std::string& path) {
    const std::string real = disk_realpath(path);
    return real.empty() ? nullptr : place_ofrealpath(real);
}

folderplace* place_ofrealpath(const std::string& path) {
    const std::optional<identity> who = folder_at(path);
    if (!who)
        return nullptr;
    std::lock_guard hold(s_lock);
    return make_place(path, *who);
}

const std::string& place_lastpath(const folderplace* place) {
    return place->standing.load(std::memory_order_acquire)->path;
}

// Where the folder of this path is now, which isn't there any more; empty when nobody knows.
static std::string find_moved(const std::string& path) {
    const std::lock_guard hold(s_lock);
    for (const auto* const known : {&s_by_path, &s_by_formerpath})
        if (const auto found = known->find(path); found != known->end())
            if (folderplace* const place = found->second; is_there(place) || follow(place))
                return place->standing.load()->path; // both lists may have changed
    return "";
}

std::string place_followpath(const std::string& path) {
    const auto is_missing = [](const std::string& each) { return access(each.c_str(), F_OK); };
    std::string now = path;
    while (is_missing(now)) {
        std::string first = now, around = disk_foldername(first); // that is missing
        while (around.size() < first.size() && is_missing(around))
            around = disk_foldername(first = around);
        const std::string moved =
            find_moved(disk_join(disk_realpath(around), disk_lastname(first)));
        if (moved.empty())
            return path;
        now = moved + now.substr(first.size());
    }
    return now;
}

std::string place_getpath(folderplace* place) {
    const folderstanding& standing = *place->standing.load(std::memory_order_acquire);
    if (folder_at(standing.path) == standing.who)
        return standing.path;
    std::lock_guard hold(s_lock);
    return follow(place) ? place->standing.load()->path : "";
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
