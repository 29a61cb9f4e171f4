// For tests that find and load files: the search path holds only what a test puts there. Time
// passes when the test says so.
#pragma once

#include "tests/support/folder.h"
#include "tests/support/scheduler.h"

class SearchTest : public SchedulerTest, public TestFolder {
protected:
    void SetUp() override;
    void TearDown() override;

    // Puts a folder of the test, with its subfolders, at the end of the search path.
    t_pathid search(const std::string& name);
    // "folder/name TYPE" of the file that is found, "(none)" for no file.
    std::string found(const std::string& name, std::initializer_list<const char*> types = {});

    // Waits until the system told of a change, which sets a clock.
    static void wait_for_notice();
    void settle(); // lets that clock run out

private:
    std::vector<t_pathid> searched;
};

uint32_t type_code(const char* name);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
