// What plug-in authors include holds every header.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

// Parts of the interface that the headers include themselves, several times.
static bool is_list(const std::string& name) {
    return name.ends_with("_list.h");
}

TEST(Interface, HoldsEveryHeader) {
    std::ifstream file("include/zub.h");
    const std::string all{std::istreambuf_iterator<char>(file), {}};
    ASSERT_NE(all, "") << "tests run from the folder of the sources";
    for (const auto& header : std::filesystem::directory_iterator("include/zub")) {
        const std::string name = header.path().filename().string();
        EXPECT_TRUE(is_list(name) || name == "classic.h" ||
                    all.find("\"zub/" + name + "\"") != all.npos)
            << name;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
