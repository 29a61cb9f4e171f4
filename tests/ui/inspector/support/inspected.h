// For tests of inspectors: a table in a patcher that nobody sees, with the values of its cells as
// text.
//
//     Inspected shown(view, {box});
//     shown.set("bgcolor", "1 0 0 1");
//     EXPECT_EQ(shown.text("bgcolor"), "1. 0. 0. 1.");
#pragma once

#include "tests/ui/tables/support/table.h"
#include "ui/inspector/jinspector.h"

#include <string>
#include <vector>

class InspectorTest : public TableTest {
protected:
    void SetUp() override;
    static void settle(); // runs what waits for the main thread
};

class Inspected {
public:
    Inspected(_patcherview* view, const std::vector<void*>& objects, bool boxtarget = true);
    ~Inspected();

    attreditor* row(const char* name) const; // null when there is none
    std::string text(const char* name, const char* column = "value") const;
    void set(const char* name, const char* value); // as one change by the user
    // What the present view shows: "[Color] bgcolor color [Name] varname".
    std::string rows() const;

    jinspector* x;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
