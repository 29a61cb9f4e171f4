// For tests of the console: lines are posted, and listed when the test says so.
#pragma once

#include "tests/view/support/view.h"
#include "ui/console/poststore.h"

#include <string>

class ConsoleTest : public ViewTest {
protected:
    void SetUp() override;
    void TearDown() override;

    static Poststore& store() { return *zubwindow_instance()->store; }
    // To the global store, with the flags of a whole line.
    static void post(void* x, const char* text, long kind = 0, long flags = 7);
    static void list();         // what waits
    static std::string lines(); // after that; one a line, with their posters' names
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
