/*
 * Puts a patcher's canvas on the desktop and looks for its view under two points, one on it and
 * one beside it; without a display nothing is checked.
 */
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"

using ViewFunctions = ViewTest;

TEST_F(ViewFunctions, FindTheViewUnderAPoint) {
    if (!runs_on_display())
        return;
    _patcherview* const view = show(new_patcher(), 100, 80);
    view->canvas->setTopLeftPosition(50, 40);
    view->canvas->addToDesktop(0);
    view->canvas->setVisible(true);
    EXPECT_EQ(patcherview_findpatcherview({60, 50}), view);
    EXPECT_EQ(patcherview_findpatcherview({200, 50}), nullptr);
    view->canvas->removeFromDesktop();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
