// What patchers in windows do with the mouse, the keys, commands and messages, whole: see
// support/viewstories.h.
#include "tests/support/storedcases.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/viewstories.h"

#include <filesystem>

namespace fs = std::filesystem;

static const fs::path s_folder = "tests/view/stories";

class ViewStories : public ViewStoryTest, public testing::WithParamInterface<std::string> {};

TEST_P(ViewStories, EndAsTheyDid) {
    // For the process in which it runs: only the fonts that the project installs.
    setenv("FONTCONFIG_FILE", (fs::current_path() / "tests/painted/fonts.conf").c_str(), 1);
    if (runs_on_display())
        tell((s_folder / (GetParam() + ".txt")).string());
}

INSTANTIATE_TEST_SUITE_P(, ViewStories, testing::ValuesIn(stored_cases(s_folder)),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
