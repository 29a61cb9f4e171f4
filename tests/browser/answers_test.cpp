// The boxes of lists, lessons, calendars and pages are asked all that they understand, and their
// answers are those that stand in answers.txt. How to ask: tests/objects/support/interview.h.
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "tests/browser/support/fileindex.h"
#include "tests/objects/support/interview.h"
#include "tests/support/folder.h"
#include "tests/support/searched.h"
#include "tests/support/stored.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "zub/path.h"
#include "zub/qelem.h"

#include <memory>
#include <optional>

namespace {

// Sets up what the boxes look things up in: a theme, an index of files and a default path. The
// index and the path reach beyond the fixture, so TearDown has to take them back.
class BrowserBoxes : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        read_interface();
        load_theme("default.zubtheme");
        index = std::make_unique<FileIndex>();
        // The lists find these four objects, so their answers are known beforehand.
        for (const char* name : {"countdown", "delay", "metro", "timer"})
            index->add("object", "", {{"_name", name}, {"_package", "Zub"}, {"_tags", "Time"}});
        index->describe("box", "metro", R"({"digest": "Sends bangs"})");
        // The default path is global. The old one is remembered before it is changed, so that
        // later tests find it again.
        before = path_getdefault();
        path_setdefault(id(), 1);
        searched.emplace(id());
        posted();
    }
    void TearDown() override {
        // Undone in reverse order: what was built on the path goes before the path does, and the
        // index goes before the view's own teardown.
        searched.reset();
        path_setdefault(before, 1);
        index = nullptr;
        ViewTest::TearDown();
    }

    std::unique_ptr<FileIndex> index;
    std::optional<Searched> searched;
    t_pathid before = 0;
};

} // namespace

TEST_F(BrowserBoxes, AnswerAsStored) {
    const std::filesystem::path file = "tests/browser/answers.txt";
    Interview interview({[this] {
                             _jpatcher* const p = new_patcher();
                             // The path is set before the patcher is shown, so that it holds from
                             // the start.
                             p->path = id();
                             show(p);
                             return p;
                         },
                         [this](double milliseconds) {
                             pass_time(milliseconds);
                             // Clocks run before the queue, so what a clock queues runs in the
                             // same round; a clock that is set from the queue and due at once
                             // waits for the next.
                             for (int i = 0; i < 3; ++i) { // what one puts off may put off more
                                 sched_dequeue();
                                 sysqelem_dequeue();
                             }
                         },
                         [this] { return posted(); }, folder, [](const std::vector<uint8_t>&) {}});
    // One file holds both the questions and the answers: its text is played again, and the outcome
    // has to equal it.
    expect_stored(file, interview.repeat(read_file(file), stores_anew()));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
