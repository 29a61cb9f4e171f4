// What edits, scripts and settings leave behind, whole: see support/stories.h.
#include "tests/patcher/support/stories.h"
#include "tests/support/storedcases.h"

static constexpr char s_folder[] = "tests/patcher/stories/";

class Stories : public StoryTest, public testing::WithParamInterface<std::string> {};

TEST_P(Stories, EndAsTheyDid) {
    tell(s_folder + GetParam() + ".txt");
}

INSTANTIATE_TEST_SUITE_P(, Stories, testing::ValuesIn(stored_cases(s_folder)),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
