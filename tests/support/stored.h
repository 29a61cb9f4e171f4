// Whole results, compared with those of an earlier day, which lie beside the test.
//
//     std::string result;                     one
//     for (const Case& each : s_cases)          answers 1
//         result += each.name + "\n  " ...    two
//     expect_stored("tests/ui/menus.txt", result);
//
// With ZUB_STORE_ANEW in the environment the file is written: read the difference before it is
// committed. Each line should say one thing; those it belongs to stand above it, less indented.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

bool stores_anew();
std::string read_file(const std::filesystem::path& name);
std::vector<std::string> lines_of(const std::string& text);

// What became different, for a result of many steps: "- " went and "+ " came, below the lines that
// it belongs to.
std::string changes(const std::string& before, const std::string& after);

void expect_stored(const std::filesystem::path& file, const std::string& now);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
