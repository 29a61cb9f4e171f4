// For tests with files: each has a folder of its own. No test sees the home folder of the user.
#pragma once

#include "tests/support/kernel.h"
#include "zub/path.h"

#include <filesystem>
#include <string>

class TestFolder {
public:
    TestFolder();
    ~TestFolder();
    TestFolder(const TestFolder&) = delete;

    // Below the test's folder. Missing folders are made.
    void write(const std::string& name, const std::string& text) const;
    std::string read(const std::string& name) const;         // "(none)" when there is no file
    t_pathid id(const std::string& name = "") const;         // of a folder
    std::string listing(const std::string& name = "") const; // "a b/c", sorted, with subfolders

    // Makes twelve folders in it, each with links to all of them: nobody can walk every way.
    void link_crosswise(const std::string& name) const;

    std::filesystem::path folder;
};

class FolderTest : public KernelTest, public TestFolder {};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
