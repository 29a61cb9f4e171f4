// What a folder holds, without path ids. These are few, and each asks the disk several questions:
// whoever goes through folders takes none.
//
// Any thread.
#pragma once

#include "zub/path.h"

#include <string>
#include <vector>

// A folder by its path on disk.
struct diskfolder {
    diskfolder(t_pathid id);
    explicit diskfolder(std::string path) : path(std::move(path)) {}
    std::string path; // empty when there is none
};

struct folderentry {
    std::string name; // as inside the system
    bool folder;      // not a package, which counts as a file
    bool link;        // whatever it leads to
};

struct listedfolder : diskfolder {
    explicit listedfolder(const diskfolder& folder);
    explicit listedfolder(std::string path) : listedfolder(diskfolder(std::move(path))) {}
    bool holds(const std::string& name) const;
    bool holdsfiles() const;
    std::string pathof(const folderentry& entry) const;
    t_pathid id() const; // takes one

    bool there = false;
    std::vector<folderentry> entries; // in the order in which people read them
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
