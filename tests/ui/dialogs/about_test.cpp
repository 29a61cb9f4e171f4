#include "patcher/functions.h"
#include "tests/externals/support/externals.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/dialogs/about.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"

class About : public ViewTest {};

TEST_F(About, ScrollsWhereTheScreenCutsItOff) {
    if (!runs_on_display())
        return;
    for (const char* const name : {"comment", "textbutton", "message"})
        load_external(name);
    sysabout_show(1);
    _patcherview* view = nullptr;
    jpatcher_each([&view](_jpatcher* each) { view = (_patcherview*)jpatcher_get_firstview(each); });
    ASSERT_NE(view, nullptr);
    EXPECT_FALSE(view->enablehscroll || view->enablevscroll);
    _rect rect{};
    patcherview_get_rect(view, &rect);
    rect.height -= 100;
    patcherview_set_rect(view, &rect);
    EXPECT_TRUE(view->enablehscroll && view->enablevscroll);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
