// The box with pages is asked all that it understands, before it shows one. How to ask:
// tests/objects/support/interview.h.
#include "tests/objects/support/interview.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "tests/view/support/view.h"
#include "zub/qelem.h"

namespace {
class PageBoxes : public ViewTest, public TestFolder {};
} // namespace

TEST_F(PageBoxes, AnswerAsStored) {
    const std::filesystem::path file = "tests/web/webkit/answers.txt";
    Interview interview({[this] {
                             _jpatcher* const p = new_patcher();
                             show(p);
                             return p;
                         },
                         [this](double milliseconds) {
                             pass_time(milliseconds);
                             for (int i = 0; i < 3; ++i)
                                 sched_dequeue();
                         },
                         [this] { return posted(); }, folder, [](const std::vector<uint8_t>&) {}});
    expect_stored(file, interview.repeat(read_file(file), stores_anew()));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
