// What the whole program shows, window by window, against tests/painted/cases. Colours, texts,
// places and shapes are compared, no pixels. After a change that is meant,
// ZUB_STORE_ANEW=1 build/zub_tests --gtest_filter=*Painted* stores all anew.
#include "tests/app/support/program.h"
#include "tests/support/stored.h"
#include "tests/support/storedcases.h"

#include <gtest/gtest.h>
#include <juce_core/juce_core.h>

#include <fstream>
#include <iterator>

namespace fs = std::filesystem;

namespace {

const fs::path s_folder = "tests/painted";
constexpr juce::int64 s_day = 1768478400000; // 15 January 2026, 12:00

std::string read(const fs::path& name) {
    std::ifstream file(name);
    return {std::istreambuf_iterator<char>(file), {}};
}

class Painted : public testing::TestWithParam<std::string> {};

} // namespace

TEST_P(Painted, AsStored) {
    if (!Program::isBuilt())
        GTEST_SKIP() << "the program is not built";
    char name[] = "/tmp/zub_painted.XXXXXX";
    const fs::path folder = fs::canonical(mkdtemp(name)), home = folder / "home";
    const fs::path plugins = home / "Documents/Zub 8/Packages/Painter/extensions";
    const fs::path stored = s_folder / "cases" / (GetParam() + ".txt");
    fs::create_directories(plugins);
    const fs::path built = fs::read_symlink("/proc/self/exe").parent_path() / "painted";
    fs::copy(built / "painter.zbo", plugins / "painter.zbo", fs::copy_options::recursive);
    const std::string steps = read(stored);
    for (const auto& each : fs::directory_iterator(s_folder))
        if (const fs::path file = each.path().filename();
            steps.find("open " + file.stem().string() + "\n") != steps.npos) {
            fs::copy(each.path(), folder);
            juce::File((folder / file).string())
                .setLastModificationTime(juce::Time(s_day)); // dialogs show it
        }
    std::ofstream(folder / "case") << steps;
    const fs::path settings = home / ".config/Velloc/Zub 8/Settings";
    fs::create_directories(settings);
    std::ofstream(settings / "zubpreferences.zubpref")
        << R"({"preferences": {"zubatstartup": 0, "newpatchershowsdrawer": 0, "startuptour": 0}})";
    Program zub({}, {"HOME=" + home.string(), "PAINTED=" + folder.string(), "TZ=UTC",
                     "LC_ALL=C.UTF-8", // weeks begin on Sundays
                     "LD_PRELOAD=" + (built / "day.so").string(),
                     "ASAN_OPTIONS=detect_leaks=0:verify_asan_link_order=0",
                     "FONTCONFIG_FILE=" + (fs::current_path() / s_folder / "fonts.conf").string()});
    bool done = false;
    for (int i = 0; i < 10 && !done; ++i) // it may say nothing for long on a busy machine
        done = zub.logs("painted: end\n");
    EXPECT_TRUE(done) << zub.log;
    const std::string differences = read(folder / "differences");
    if (getenv("ZUB_STORE_ANEW"))
        fs::copy(folder / "case", stored, fs::copy_options::overwrite_existing);
    else
        EXPECT_EQ(differences, "");
    if (const fs::path classes = folder / "classes"; fs::exists(classes))
        expect_stored(s_folder / "classes.txt", read(classes));
    std::error_code ignored; // the program may still write there
    fs::remove_all(folder, ignored);
}

INSTANTIATE_TEST_SUITE_P(Windows, Painted, testing::ValuesIn(stored_cases(s_folder / "cases")),
                         [](const auto& info) { return info.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
