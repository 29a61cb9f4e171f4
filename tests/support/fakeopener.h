// The program that opens files and addresses for the desktop: a script of the test, as long as this
// lives.
#pragma once

#include "tests/support/folder.h"

#include <cstdlib>

class FakeOpener {
public:
    FakeOpener(const TestFolder& files, const std::string& script) : path(getenv("PATH")) {
        using namespace std::filesystem;
        files.write("bin/xdg-open", script);
        permissions(files.folder / "bin/xdg-open", perms::owner_all);
        setenv("PATH", ((files.folder / "bin").string() + ":" + path).c_str(), 1);
    }
    ~FakeOpener() { setenv("PATH", path.c_str(), 1); }
    FakeOpener(const FakeOpener&) = delete;

private:
    const std::string path;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
