// The boxes that windows of the program are made of are asked everything that they understand, as
// those of patchers are in tests/objects. Their answers, with all that each one draws anew, are
// those that stand in answers/.
#include "patcher/functions.h"
#include "tests/objects/support/interview.h"
#include "tests/painted/components.h"
#include "tests/painted/recorder.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "tests/ui/support/shown.h"
#include "ui/dialogs/deviceviewer.h"
#include "ui/dialogs/fpviewer.h"

#include <algorithm>
#include <set>

namespace {

class BoxesOfWindows : public ShownTest,
                       public TestFolder,
                       public testing::WithParamInterface<const char*> {
protected:
    void SetUp() override {
        ShownTest::SetUp();
        start_objects();
        deviceviewer_initclass();
        fpviewer_initclass();
    }

    // The steps of a drawing that the last one hadn't, or their sum.
    std::string drawn() {
        std::set<std::string> steps;
        juce::StringArray fresh;
        if (patcher && jpatcher_frompatcherid(patcher))
            for (const ShownComponent& part : shown_in(*view->canvas))
                for (const juce::String& step : part.steps) {
                    steps.insert(step.toStdString());
                    if (!before.contains(step.toStdString()))
                        fresh.add("~" + step);
                }
        const bool less = fresh.isEmpty() && !steps.empty() && steps != before;
        before = std::move(steps);
        constexpr int most = 15; // that anybody reads
        if (fresh.size() > most)
            return "~" + std::to_string(fresh.size()) + " steps " +
                   sum_of(fresh.joinIntoString("\n")).toStdString();
        return less ? "~less" : fresh.joinIntoString("\n").toStdString();
    }

    symbol* patcher = nullptr; // its id
    _patcherview* view = nullptr;
    std::set<std::string> before;
};

} // namespace

TEST_P(BoxesOfWindows, Answer) {
    const std::filesystem::path file = std::string("tests/ui/answers/") + GetParam() + ".txt";
    Interview interview({[this] {
                             _jpatcher* const p = new_patcher();
                             view = ViewTest::show(p);
                             view->canvas->setVisible(true);
                             patcher = jpatcher_patcherid(p);
                             before.clear();
                             drawn();
                             return p;
                         },
                         [this](double milliseconds) { pass_time(milliseconds); },
                         [this] {
                             const std::string said = posted();
                             return said + (said.empty() ? "" : "\n") + drawn();
                         },
                         folder, nullptr});
    expect_stored(file, interview.repeat(read_file(file), stores_anew()));
}

INSTANTIATE_TEST_SUITE_P(, BoxesOfWindows,
                         testing::Values("buttons", "colours", "editors", "lists", "texts"),
                         [](const auto& each) { return std::string(each.param); });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
