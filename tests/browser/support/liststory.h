// What changes in a patcher's window with each step, in the program's own looks, to be compared
// with a stored text. A "-" stands before what was there.
//
//     ListStory story; // before the window opens
//     window->click({50, 30});
//     story.tell("click the second row", view);
//     expect_stored("tests/browser/windows/lists/results.txt", story.text);
#pragma once

#include "ui/lookandfeel/ZubLookAndFeel.h"

#include <optional>
#include <string>
#include <vector>

struct _patcherview;

class ListStory {
public:
    ListStory();
    ~ListStory();

    void tell(const std::string& step, _patcherview* view);

    std::string text;
    int patience = 50; // how long, in milliseconds, all must stay as it is

private:
    std::optional<ZubLookAndFeel> look;
    std::vector<std::string> before;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
