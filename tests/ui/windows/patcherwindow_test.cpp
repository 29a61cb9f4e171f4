// The window of a patcher: what it answers the patcher, and which sizes the mouse can give it.
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/windows/ZubTopLevelWindow.h"
#include "ui/windows/jclue.h"
#include "ui/windows/jwind.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/patcherview.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

namespace {

// Checks by messages what the window of a patcher answers, which flags outlast it and how far it
// can be resized. A window is opened with "vis" and looked at once the waiting messages have been
// handled. Requests go out as "window" messages, flags and sizes first and "exec" last; closing
// the view and opening another on the same patcher shows what has been kept. Tests that open a
// window return early where there is no display.
class PatcherWindow : public ViewTest {
protected:
    _patcherview* open(const char* json) {
        patcher = new_patcher(json);
        return open();
    }
    // Uses the patcher that is already set, so a second call after "wclose" gives the same patcher
    // a new view.
    _patcherview* open() {
        object_method(patcher, "vis"_sym);
        handle_messages(30);
        return (_patcherview*)jpatcher_get_firstview(patcher);
    }
    _jpatcher* patcher = nullptr;
};

} // namespace

// By the object "thispatcher". What was asked for holds for the next window, too.
TEST_F(PatcherWindow, AnswersItsPatcher) {
    if (!runs_on_display())
        return;
    _patcherview* view = open(R"({"rect": [100, 120, 400, 300]})");
    auto* const asking =
        (object*)jbox_get_object(new_box(patcher, "newobj", R"({"text": "thispatcher"})"));
    ASSERT_NE(asking, nullptr);
    receiver* const listener = receiver_new("answers");
    outlet_add(asking->outlets, listener);
    std::string all;
    // The replies to a request are collected before the next one goes out: time passes and
    // messages run between sending and reading, so late answers still land under their own
    // question in the stored text.
    const auto tell = [&](const std::vector<const char*>& messages) {
        for (const char* const each : messages) {
            long count = 0;
            atom* atoms = nullptr;
            atom_setparse(&count, &atoms, each);
            object_method_typed(asking, "window"_sym, count, atoms, nullptr);
            sysmem_freeptr(atoms);
            pass_time(0);
            handle_messages(10);
            all += std::string(each) + "\n";
            for (const std::string& line : lines_of(::heard() + "\n" + posted()))
                if (!line.empty())
                    all += "  " + line + "\n";
        }
    };
    const std::vector<const char*> questions = {"getflags", "gettitle", "getsize", "getwindowrect",
                                                "getvisiblecanvasrect"};
    tell(questions);
    // The same five questions are put before and after these requests, so the stored text shows
    // what they changed. "exec" comes last, after the flags and limits it is to apply.
    tell({"size 150 160 500 400", "flags nogrow nominimize notitle", "constrain 60 70 500 400",
          "exec"});
    tell(questions);
    object_method(view, "wclose"_sym);
    handle_messages(30);
    ASSERT_EQ(jpatcher_get_firstview(patcher), nullptr);
    all += "in its next window\n";
    view = open();
    ASSERT_NE(view, nullptr);
    tell(questions);
    // None of the questions asks for the limits, so they are read from the constrainer of the new
    // window.
    const auto& limits = *jwind_component(view->holder)->getConstrainer();
    for (const int each : {limits.getMinimumWidth(), limits.getMinimumHeight(),
                           limits.getMaximumWidth(), limits.getMaximumHeight()})
        all += "limit " + std::to_string(each) + "\n";
    // The outlet must let go of the listener before it is freed, or it would keep a pointer to a
    // dead object.
    outlet_rm(asking->outlets, listener);
    freeobject(listener);
    expect_stored("tests/ui/windows/answers.txt", all);
}

// Without a title bar no edge can be pulled, but nobody has asked for a window of one size.
TEST_F(PatcherWindow, IsOnlyWithoutWhatItWasToldToLose) {
    if (!runs_on_display())
        return;
    _patcherview* view = open(R"({"rect": [100, 120, 400, 300]})");
    const auto tell = [&](const char* text) {
        long count = 0;
        atom* atoms = nullptr;
        atom_setparse(&count, &atoms, text);
        object_method_typed(patcher, "window"_sym, count, atoms, nullptr);
        sysmem_freeptr(atoms);
    };
    tell("flags notitle");
    tell("exec");
    object_method(view, "wclose"_sym);
    handle_messages(30);
    ASSERT_EQ(jpatcher_get_firstview(patcher), nullptr);
    view = open();
    ASSERT_NE(view, nullptr);
    // Losing the title bar must not count as "nogrow": the scroll bars stay, and after "flags
    // title" the window can be resized again.
    EXPECT_EQ(object_attr_getchar(view->holder, "hastitlebar"_sym), 0);
    EXPECT_NE(view->enablehscroll, 0);
    EXPECT_NE(view->enablevscroll, 0);
    tell("flags title");
    tell("exec");
    EXPECT_NE(object_attr_getchar(view->holder, "hasgrow"_sym), 0);
}

// "savewindow" of the object "thispatcher" puts such lines into the file.
TEST_F(PatcherWindow, HasTheScrollBarsThatItsPatcherWants) {
    if (!runs_on_display())
        return;
    // Both cases start without a horizontal scroll bar and end able to grow. A lone "grow" leaves
    // the bar off as the patcher wants it, while "nogrow" followed by "grow" turns it on.
    const struct {
        std::vector<const char*> flags;
        bool wanted;
    } cases[] = {{{"grow close"}, false}, {{"nogrow", "grow"}, true}};
    for (const auto& each : cases) {
        patcher = new_patcher(R"({"rect": [100, 120, 400, 300], "enablehscroll": 0})");
        for (std::string line : each.flags) {
            long count = 0;
            atom* atoms = nullptr;
            atom_setparse(&count, &atoms, ("flags " + line).c_str());
            object_method_typed(patcher, "window"_sym, count, atoms, nullptr);
            sysmem_freeptr(atoms);
        }
        atom exec;
        atom_setsym(&exec, "exec"_sym);
        object_method_typed(patcher, "window"_sym, 1, &exec, nullptr);
        const _patcherview* const view = open();
        EXPECT_EQ(view->enablehscroll != 0, each.wanted);
        EXPECT_NE(object_attr_getchar(view->holder, "hasgrow"_sym), 0);
    }
}

TEST_F(PatcherWindow, KeepsItsLimitsAtEachEdge) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open(R"({"rect": [200, 200, 400, 300]})");
    ZubTopLevelWindow& window = *jwind_component(view->holder);
    juce::ComponentBoundsConstrainer& limits = *window.getConstrainer();
    limits.setSizeLimits(200, 150, 500, 350);
    const juce::Rectangle<int> before = window.getBounds();
    std::string all;
    // A positive change moves the edge outwards, hence the minus for top and left. From a width of
    // 400, 300 outwards asks for 700 and must stop at 500; 300 inwards asks for 100 and must stop
    // at 200.
    for (const int change : {-30, 30, -300, 300})
        for (int edge = 0; edge < 4; ++edge) {
            juce::Rectangle<int> r = before;
            if (edge == 0)
                r.setTop(r.getY() - change);
            else if (edge == 1)
                r.setLeft(r.getX() - change);
            else if (edge == 2)
                r.setBottom(r.getBottom() + change);
            else
                r.setRight(r.getRight() + change);
            // The four flags name the edge being pulled, so the constrainer corrects that one and
            // leaves the opposite one in place. The window itself isn't resized, so each case
            // starts from the same bounds.
            limits.checkBounds(r, before, {0, 0, 1280, 720}, edge == 0, edge == 1, edge == 2,
                               edge == 3);
            const char* const names[] = {"top", "left", "bottom", "right"};
            all += std::string(names[edge]) + " " + std::to_string(change) +
                   " further out: " + std::to_string(r.getX() - before.getX()) + " " +
                   std::to_string(r.getY() - before.getY()) + " " +
                   std::to_string(r.getRight() - before.getRight()) + " " +
                   std::to_string(r.getBottom() - before.getBottom()) + "\n";
        }
    expect_stored("tests/ui/windows/limits.txt", all);
}

TEST_F(PatcherWindow, OfCluesHasItsPlaceInThePreferences) {
    m_obj_init(); // which makes "zub"
    EXPECT_EQ(jclue_interface_fromfile("missing.json", 0), -1);
    jclue_initclass();
    const auto place = [] {
        long count = 0;
        atom* atoms = nullptr;
        preferences_getatoms("cluewindow_rect", &count, &atoms);
        const std::string text = describe(count, atoms);
        sysmem_freeptr(atoms);
        return text;
    };
    const std::string first = place();
    // Reads the value back after writing, so the comparisons below see what the preference made of
    // it.
    const auto set = [&](std::vector<atom> values) {
        preferences_setatoms("cluewindow_rect", (long)values.size(), values.data());
        return place();
    };
    EXPECT_EQ(first, "f200 f200 f140 f300");
    // Three values are too few for a place, and the old one stays.
    EXPECT_EQ(set({long_atom(10), long_atom(20), long_atom(30)}), first);
    // Whole numbers come back as floats. The third value 49 is raised to 50, while 51 is kept as
    // it is.
    EXPECT_EQ(set({long_atom(10), long_atom(20), long_atom(49), long_atom(51)}), "f10 f20 f50 f51");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
