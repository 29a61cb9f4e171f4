// Tests whose cases are files in a folder: testing::ValuesIn(stored_cases("tests/view/stories")).
#pragma once

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

// Their names, without the suffix. None in another folder, where others may list the tests.
inline std::vector<std::string> stored_cases(const std::filesystem::path& folder) {
    std::vector<std::string> names;
    std::error_code elsewhere;
    for (const auto& each : std::filesystem::directory_iterator(folder, elsewhere))
        names.push_back(each.path().stem());
    std::sort(names.begin(), names.end());
    return names;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
