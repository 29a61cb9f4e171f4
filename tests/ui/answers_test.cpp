// The boxes that windows of the program are made of are asked everything that they understand, as
// those of patchers are in tests/objects. Their answers, with all that each one draws anew, are
// those that stand in answers/.
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "tests/objects/support/interview.h"
#include "tests/painted/components.h"
#include "tests/painted/recorder.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/shown.h"
#include "tests/view/support/offscreenwindow.h"
#include "ui/dialogs/deviceviewer.h"
#include "ui/dialogs/fpviewer.h"
#include "zub/class.h"
#include "zub/dictobj.h"
#include "zub/object.h"
#include "zub/qelem.h"

#include <algorithm>
#include <set>

namespace {

// Runs one interview for each stored file. What SetUp changes for the whole process, the fade time
// and the two functions of the caption class, is put back by TearDown, or tests that run later
// would be affected.
class BoxesOfWindows : public ShownTest,
                       public TestFolder,
                       public testing::WithParamInterface<const char*> {
protected:
    void SetUp() override {
        ShownTest::SetUp();
        start_objects();
        deviceviewer_initclass();
        fpviewer_initclass();
        fades = std::exchange(PatcherComponent::s_boxfadetime, 0); // no display shows it
        // Gives the boxes a dictionary that they can be pointed to by name, with numbers, lists,
        // nested dictionaries and an empty one in it.
        symbol* name = "sample"_sym;
        dictionary = dictobj_register(
            parse(R"({"name": "verse", "gain": 0.75, "steps": [1, 0, 2.5], "voice": {"kind": "saw",
                "more": {"deep": 1}}, "chords": [[60, 64], {"root": 65}, 7], "none": {}})"),
            &name);
        captions = class_findbyname("nobox"_sym, "caption"_sym);
        // The functions have to be looked up before they are replaced; afterwards the class would
        // give back the listening ones, and TearDown could not restore its own.
        shows = class_method(captions, "show"_sym);
        hides = class_method(captions, "hide"_sym);
        class_replacemethod(captions, (method)hear_show, "show", ATYPE_CANT, 0);
        class_replacemethod(captions, (method)hear_hide, "hide", ATYPE_CANT, 0);
    }
    void TearDown() override {
        class_replacemethod(captions, shows, "show", ATYPE_CANT, 0);
        class_replacemethod(captions, hides, "hide", ATYPE_CANT, 0);
        // The window goes before the dictionary that its boxes may be showing, and after the
        // caption functions are restored, so that closing it writes nothing into s_captions.
        window.reset();
        object_free(dictionary);
        PatcherComponent::s_boxfadetime = fades;
        ShownTest::TearDown();
    }

    // Captions beside the mouse are written down.
    static void hear_show(void*, void*, const _rect* area, const char* text, const _jrgba*,
                          const _jrgba*, long placement, long edges) {
        s_captions += "~caption '" + std::string(text) + "' at";
        // Coordinates are cut to whole numbers, 12.7 to 12.
        for (const double each : {area->x, area->y, area->width, area->height})
            s_captions += " " + std::to_string((int)each);
        s_captions += " " + std::to_string(placement) + " " + std::to_string(edges) + "\n";
    }
    static void hear_hide(void*) { s_captions += "~no caption\n"; }

    // The steps of a drawing that the last one hadn't, or their sum.
    std::string drawn() {
        for (int i = 0; i < 4; ++i) // what one puts off may put off more
            handle_messages(1);
        std::set<std::string> steps;
        juce::StringArray fresh;
        // The patcher is looked up by its id each time, so that the view isn't touched once its
        // patcher is gone. No steps are gathered then.
        if (patcher && jpatcher_frompatcherid(patcher))
            for (const ShownComponent& part : shown_in(*view->canvas))
                for (const juce::String& step : part.steps) {
                    // The set keeps a repeated step once, while a new step is listed as often as
                    // it is drawn.
                    steps.insert(step.toStdString());
                    if (!before.contains(step.toStdString()))
                        fresh.add("~" + step);
                }
        // Steps vanished and none came: {a, b, c} followed by {a, b} is "~less". If nothing at all
        // is left, the answer is empty instead.
        const bool less = fresh.isEmpty() && !steps.empty() && steps != before;
        // Without an earlier drawing there is nothing to compare with, so the first one never
        // counts as a change that wasn't painted.
        const bool same = steps == before || before.empty();
        before = std::move(steps);
        // The drawing differs although no repaint was asked for, so a user would still see the old
        // one.
        if (!window->take_repaints() && !same)
            return "~not painted anew";
        constexpr int most = 20; // that anybody reads
        // 20 new steps are listed in full; 21 become their number and a sum, which still changes
        // when one of them does.
        if (fresh.size() > most)
            return "~" + std::to_string(fresh.size()) + " steps " +
                   sum_of(fresh.joinIntoString("\n")).toStdString();
        return less ? "~less" : fresh.joinIntoString("\n").toStdString();
    }

    decltype(PatcherComponent::s_boxfadetime) fades = 0;
    _dictionary* dictionary = nullptr;
    // Static because the functions put into the caption class get no pointer to the test.
    static inline std::string s_captions;
    zubclass* captions = nullptr;
    method shows = nullptr, hides = nullptr; // its own functions
    symbol* patcher = nullptr;               // its id
    std::optional<OffscreenWindow> window;
    _patcherview* view = nullptr;
    std::set<std::string> before;
};

} // namespace

TEST_P(BoxesOfWindows, Answer) {
    const std::filesystem::path file = std::string("tests/ui/answers/") + GetParam() + ".txt";
    // The first function opens a patcher and draws it once with nothing before it, so that later
    // answers hold only what differs from that drawing. The second lets time pass. The third
    // gathers what was posted, the captions and the new steps.
    Interview interview({[this] {
                             _jpatcher* const p = new_patcher();
                             view = ViewTest::show(p);
                             window.emplace(view);
                             patcher = jpatcher_patcherid(p);
                             before.clear();
                             drawn();
                             return p;
                         },
                         [this](double milliseconds) {
                             pass_time(milliseconds);
                             for (int i = 0; i < 3; ++i) // what one puts off may put off more
                                 sched_dequeue();
                         },
                         [this] {
                             // Taken before drawn(), which handles messages and so may cause more
                             // to be posted.
                             const std::string said = posted();
                             return said + (said.empty() ? "" : "\n") +
                                    std::exchange(s_captions, {}) + drawn();
                         },
                         folder, nullptr});
    // The stored file is both script and expectation: its text is repeated as an interview, and
    // the outcome is compared with the same file.
    expect_stored(file, interview.repeat(read_file(file), stores_anew()));
}

// Each value names a test and its file, "lists" being answers/lists.txt. Names may hold only
// letters, digits and underscores, as they become part of the test's name.
INSTANTIATE_TEST_SUITE_P(, BoxesOfWindows,
                         testing::Values("buttons", "colours", "editors", "lists", "texts"),
                         [](const auto& each) { return std::string(each.param); });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
