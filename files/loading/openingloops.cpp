/*
 * Keeps the paths now being opened in one string, which each Opening extends or swaps and its
 * destructor puts back, so Openings must end in the reverse order of their making.
 */
#include "files/loading/openingloops.h"

#include "zub/path.h"
#include "zub/symbol.h"

#include <utility>

static std::string s_files; // each between line feeds

static std::string line_of(const char* name, short path) {
    char place[PATH_NAME_SIZE] = "";
    // A path that can't be resolved gives an empty line, which adds nothing and matches nothing.
    // The line feeds at both ends keep /a/b from being found in /a/bc.
    return !path || path_topathname(path, name, place) ? "" : "\n" + std::string(place) + "\n";
}

Opening::Opening(const char* name, short path) : before(s_files) {
    s_files += line_of(name, path);
}

Opening::Opening(symbol* files) : before(std::exchange(s_files, files->name)) {
}

Opening::~Opening() {
    s_files = before;
}

bool Opening::has(const char* name, short path) {
    const std::string line = line_of(name, path);
    return !line.empty() && s_files.find(line) != std::string::npos;
}

symbol* Opening::files() {
    return gensym(s_files.c_str());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
