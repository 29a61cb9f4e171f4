#include "tests/support/folder.h"

#include "files/paths/writingthread.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <vector>

namespace fs = std::filesystem;

static fs::path temporary() {
    char name[] = "/tmp/zub_test.XXXXXX";
    return fs::canonical(mkdtemp(name));
}

static void remove_folder(const fs::path& folder) {
    std::error_code failed;
    for (int i = 0; i < 10; ++i) // threads may still write their last there, or remove it
        if (fs::remove_all(folder, failed); !failed)
            break;
}

// Removed when the program ends. A second program can be started with the first one's.
static const fs::path& home() {
    static const struct removed {
        const char* given = getenv("ZUB_TEST_HOME");
        fs::path path = given ? fs::path(given) : temporary();
        ~removed() {
            if (!given)
                remove_folder(path);
        }
    } made;
    return made.path;
}

static void use_home() {
    setenv("HOME", home().c_str(), 1);
    unsetenv("XDG_CONFIG_HOME");
}

// Also for tests without a folder of their own: they may write and delete what a user has.
namespace {
struct OwnHome : testing::Environment {
    void SetUp() override { use_home(); }
};
} // namespace

[[maybe_unused]] static testing::Environment* const s_home =
    testing::AddGlobalTestEnvironment(new OwnHome);

TestFolder::TestFolder() {
    use_home(); // the test before may have had another one
    folder = temporary();
}

TestFolder::~TestFolder() {
    writing_finish(); // or it would go on while the program ends
    remove_folder(folder);
}

void TestFolder::write(const std::string& name, const std::string& text) const {
    fs::create_directories((folder / name).parent_path());
    std::ofstream(folder / name, std::ios::binary) << text;
}

std::string TestFolder::read(const std::string& name) const {
    std::ifstream file(folder / name, std::ios::binary);
    return file ? std::string(std::istreambuf_iterator<char>(file), {}) : "(none)";
}

t_pathid TestFolder::id(const std::string& name) const {
    fs::create_directories(folder / name);
    char pathname[PATH_NAME_SIZE], rest[FILE_NAME_SIZE];
    t_pathid found = 0;
    EXPECT_EQ(path_fromabsolutesystempath((folder / name).c_str(), pathname), 0);
    EXPECT_EQ(path_frompathname(pathname, &found, rest), 0) << pathname;
    return found;
}

void TestFolder::link_crosswise(const std::string& name) const {
    for (char each = 'a'; each < 'm'; ++each)
        for (char other = 'a'; other < 'm'; ++other) {
            const fs::path inside = folder / name / std::string(1, each);
            fs::create_directories(inside);
            fs::create_directory_symlink("../" + std::string(1, other),
                                         inside / ("to " + std::string(1, other)));
        }
}

std::string TestFolder::listing(const std::string& name) const {
    std::vector<std::string> names;
    for (const auto& each : fs::recursive_directory_iterator(folder / name))
        names.push_back(each.path().lexically_relative(folder / name));
    std::sort(names.begin(), names.end());
    std::string text;
    for (const std::string& each : names)
        text += (text.empty() ? "" : " ") + each;
    return text;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
