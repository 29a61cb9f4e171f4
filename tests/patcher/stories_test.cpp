// What edits, scripts and settings leave behind, whole: see support/stories.h.
#include "tests/patcher/support/stories.h"

class Stories : public StoryTest, public testing::WithParamInterface<const char*> {};

TEST_P(Stories, EndAsTheyDid) {
    tell("tests/patcher/stories/" + std::string(GetParam()) + ".txt");
}

INSTANTIATE_TEST_SUITE_P(, Stories,
                         testing::Values("cords", "defaults", "drops", "edits", "files", "groups",
                                         "hosted", "kept", "looks", "lostcontrols", "lostparts",
                                         "losttexts", "messages", "methods", "names",
                                         "nestedcontrols", "nestedfaults", "nestedparts",
                                         "nestedslots", "nestedstyles", "nestedtabs", "nestedtexts",
                                         "parameters", "parts", "places", "presets", "prototypes",
                                         "questions", "scripts", "settings", "sizes", "slots",
                                         "snapshots", "styles", "views"),
                         [](const auto& each) { return std::string(each.param); });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
