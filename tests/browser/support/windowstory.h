// What becomes of windows that are made of patchers, step by step, to be compared with a stored
// text:
//
//     WindowStory story;
//     click(...);
//     story.tell("click the arrow"); // the boxes that came or changed, and with "-" those that
//     went expect_stored("tests/browser/lessons/film.txt", story.text);
#pragma once

#include <map>
#include <string>
#include <vector>

class WindowStory {
public:
    void tell(const std::string& step);

    std::string text;

private:
    std::map<std::string, std::vector<std::string>> before; // by the patchers' titles
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
