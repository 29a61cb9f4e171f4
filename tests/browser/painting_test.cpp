// The boxes of which the browser's windows are made are painted all the time: that leaves nothing
// behind.
#include "tests/support/kept.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"

namespace {

class PaintedBrowserBoxes : public ViewTest, public testing::WithParamInterface<const char*> {};

} // namespace

TEST_P(PaintedBrowserBoxes, PaintWithoutATrace) {
    read_interface();
    load_theme("default.zubtheme");
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, GetParam(), R"({"patching_rect": [10, 10, 180, 160],
        "command": "lock", "identifier": "next", "items": ["one", ",", "two"]})");
    ASSERT_NE(box, nullptr);
    _patcherview* const view = show(p, 200, 200);
    EXPECT_FALSE(keeps_something([=] { paint(view); }, 20));
}

INSTANTIATE_TEST_SUITE_P(, PaintedBrowserBoxes,
                         testing::Values("calendargrid", "chooser", "lessondescui", "lessonlist",
                                         "obc", "photogrid", "playcircle", "querylist", "refbar",
                                         "scrubber", "searchfield", "tourbutton", "tourmask"),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
