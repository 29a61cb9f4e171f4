// Which folders have begun or ceased to show a drive. Watches of a folder hear nothing of that:
// what they watch lies below the drive then.
#pragma once

#include <set>
#include <string>
#include <utility>
#include <vector>

class MountedFolders {
public:
    explicit MountedFolders(const char* table = "/proc/self/mountinfo");
    ~MountedFolders();
    MountedFolders(const MountedFolders&) = delete;
    MountedFolders& operator=(const MountedFolders&) = delete;

    int getFile() const {
        return file;
    } // poll tells POLLPRI after a change; -1 where there is none
    std::vector<std::string> takeChanges(); // since the last time, or since this was made

private:
    using Mounts = std::set<std::pair<std::string, std::string>>; // folder, number of the mount

    Mounts read() const;

    const int file;
    Mounts known;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
