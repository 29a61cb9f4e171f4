/*
 * Builds small tours from JSON files in a temporary folder, runs them in real windows and checks
 * what the guide lets the user do, what it changes and what it leaves behind. A test writes its
 * tour and stop files, opens the tour with zub_showtour(), lets queued work finish, then sends the
 * guide button identifiers and inspects the result. The fixture's helpers keep no pointers: they
 * find the stop among the open windows at each call, so they keep working as stops are replaced.
 * The tests need a display, except one that starts the built program, and two compare a whole text
 * with a stored one.
 */
#include "browser/lessons/tour.h"
#include "graphics/windowrect.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "tests/app/support/program.h"
#include "tests/browser/support/language.h"
#include "tests/browser/support/tourasnew.h"
#include "tests/browser/support/windowstory.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/sidebarcontroller.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <csignal>
#include <cstring>
#include <map>

namespace {

// Most helpers here go through stop() without a null check, so they may be called only while a
// stop is shown. Only stop() itself and settle() work without one.
class Tour : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        // Kept so that TearDown() can put the default path back, as it is shared by the whole
        // process and would otherwise point into this test's folder.
        before = path_getdefault();
        path_setdefault(id(), 0);
    }
    void TearDown() override {
        // guide() dereferences stop(), so the null check has to come first. A test that ended its
        // tour, or returned early without a display, yields null here.
        const auto shown = [] { return stop() ? guide() : nullptr; };
        // Runs after each test, while the folder is still the default path and before the base
        // class tears down what the windows need.
        expect_tour_asanew<std::string>(shown, state, follow, settle);
        path_setdefault(before, 0);
        ViewTest::TearDown();
    }
    // The stop that is shown.
    static _patcherview* stop() {
        // A stop is a patcher view active inside the frame of another view. In an ordinary window
        // the active view is the frame's own, so the inequality picks out the frame that holds a
        // stop. With several tours open, the first in JUCE's window order wins.
        for (int i = 0; i < juce::TopLevelWindow::getNumTopLevelWindows(); ++i)
            for (juce::Component* const child :
                 juce::TopLevelWindow::getTopLevelWindow(i)->getChildren())
                if (auto* const frame = dynamic_cast<PatcherFrameComponent*>(child))
                    if (frame->getActivePatcherview() != frame->getView())
                        return frame->getActivePatcherview();
        // Tests rely on this null to tell that a tour has ended.
        return nullptr;
    }
    static bool can(const char* command) {
        // The method wants somewhere to write this, but only its return value decides: non-null
        // means that the command is available.
        long handled = 0;
        return object_method(stop(), "updatecommand"_sym, gensym(command), &handled) != nullptr;
    }
    // In the same state, if there were no tour.
    static bool could(const char* command) {
        // With its owner taken away the view answers as one outside a tour. The owner must be back
        // before anything calls guide(), which reads the same field.
        object* const guide = std::exchange(stop()->owner, nullptr);
        const bool possible = can(command);
        stop()->owner = guide;
        return possible;
    }
    static _tourguide* guide() { return (_tourguide*)stop()->owner; }
    // What a stop has made of its window, its toolbars and itself.
    static std::string state() {
        // The text holds values and names but no addresses, so that states taken in different runs
        // of a tour can be compared as strings.
        const _tourguide* const x = guide();
        auto* const around = (_patcherview*)x->view;
        // Three numbers without separators: an unlocked window, a locked stop and two listeners
        // give "012".
        std::string text = std::to_string(around->locked) + std::to_string(stop()->locked) +
                           std::to_string(x->parts->listeners.size());
        for (const tourmask* const each : x->parts->masks)
            text += std::string(" ") + each->command->name;
        for (const symbol* const each : x->parts->commands)
            text += std::string(" ") + each->name;
        // The window's patcher and the stop's both go in, since a stop may change either and the
        // next one has to find neither altered.
        for (void* const patcher : {(void*)x->patcher, (void*)x->stoppatcher})
            for (const char* const name :
                 {"noedit", "locked", "locked_bgcolor", "editing_bgcolor", "title"})
                text += "\n" + describe(patcher, name);
        for (const char* const command : {"lock", "lessonbrowser", "grid", "undo", "zoomin"}) {
            // Null when no toolbar has the command, hence the check before isEnabled() below. Such
            // a command is simply never "lit".
            const auto* const item = around->frame->getToolbarItemForCommand(gensym(command));
            text += std::string("\n") + command + (can(command) ? " can" : "") +
                    (tour_withholds(stop(), gensym(command)) ? " withheld" : "") +
                    (item && item->isEnabled() ? " lit" : "");
        }
        return text;
    }
    static void settle() {
        // Each round runs the scheduler's queue first and then the message loop, so work that a
        // handler queues in one round is done in the next.
        for (int i = 0; i < 3; ++i) { // the button, then the window, then what it held
            sched_dequeue();
            handle_messages(50);
        }
    }
    // The identifier travels as the data of a notification without a sender. After "end" there is
    // no guide to find, so another tour has to be shown before the next call.
    static void follow(const char* identifier) { // as its button
        object_method(guide(), "notify"_sym, nullptr, "tour_mouseup"_sym, nullptr,
                      gensym(identifier));
        settle();
    }
    // Null when the stop has no box with that id, which is how tests see that a box was deleted.
    static _jbox* box(const char* id) { return jpatcher_getboxfromid(stop()->patcher, gensym(id)); }

private:
    t_pathid before = 0;
};

} // namespace

TEST_F(Tour, ExposesWhatItsStopsName) {
    if (!runs_on_display())
        return;
    read_interface(); // with the toolbars
    // Set again after read_interface(), so that the tour's files are looked up in this folder
    // whatever that call did to the default path.
    path_setdefault(id(), 0);
    write("two.zubtour", R"({"size": [700, 500, 1], "stops": [
        {"id": "one", "patcher": "one.zubpat", "locked": 0},
        {"id": "two", "patcher": "two.zubpat"}]})");
    // The first stop is unlocked, so "next" has unlockedclick to answer a click there. The "lit"
    // mask names no command; it is there to be deleted and restored.
    write("one.zubpat", R"({"patcher": {"fileversion": 1, "rect": [0, 0, 300, 200], "boxes": [
        {"box": {"id": "lit", "zubclass": "tourmask", "patching_rect": [200, 10, 20, 20]}},
        {"box": {"id": "undo", "zubclass": "tourbutton", "identifier": "pv_undo",
                 "patching_rect": [200, 40, 20, 20]}},
        {"box": {"id": "next", "zubclass": "tourbutton", "identifier": "next", "unlockedclick": 1,
                 "patching_rect": [100, 100, 50, 20]}}]}})");
    write("two.zubpat", R"({"patcher": {"fileversion": 1, "rect": [0, 0, 300, 200], "boxes": [
        {"box": {"zubclass": "tourmask", "command": "lessonbrowser",
                 "patching_rect": [200, 10, 20, 20]}},
        {"box": {"zubclass": "tourmask", "command": "duplicate",
                 "patching_rect": [200, 40, 20, 20]}},
        {"box": {"id": "end", "zubclass": "tourbutton", "identifier": "end",
                 "patching_rect": [100, 100, 50, 20]}}]}})");
    zub_showtour(nullptr, "two.zubtour"_sym);
    handle_messages(50);
    ASSERT_NE(stop(), nullptr);
    EXPECT_FALSE(stop()->locked);
    // Both halves matter: could() shows that the command would be available at this moment, so its
    // absence from can() is the tour's doing and not that of an empty selection or the like.
    for (const char* const each : {"grid", "zoomin", "selectall"})
        EXPECT_TRUE(could(each) && !can(each)) << each;
    // Nor what the program does itself.
    EXPECT_TRUE(tour_withholds(stop(), "newjpatcher"_sym));
    // "undo" is open because a button of this stop names it as pv_undo. No box names "close" or
    // "quit", yet they must stay available.
    for (symbol* const each : {"undo"_sym, "close"_sym, "quit"_sym})
        EXPECT_FALSE(tour_withholds(stop(), each)) << each->name;
    // A page of the sidebar may have the keys.
    auto* const root = (_patcherview*)stop()->topview;
    drawercontroller_clicked(root->drawer, sidebar_tabname(LESSONS_TAB));
    ASSERT_NE(root->frame->getSidebarPage(), nullptr);
    // Withholding has to hold for other views in the window too, or opening the sidebar would be a
    // way round it.
    EXPECT_TRUE(tour_withholds(root->frame->getSidebarPage(), "newjpatcher"_sym));
    atom lit;
    atom_setobj(&lit, box("lit"));
    stop()->canvas->setSelectedBoxes(1, &lit);
    // Deleting the mask takes it off the guide's list, 1 to 0, and undo has to register the
    // restored one, 0 to 1.
    for (const auto& [command, lights] : {std::pair("clr", 0u), {"undo", 1u}}) {
        atom done;
        object_method_typed(stop(), gensym(command), 0, nullptr, &done);
        sched_dequeue();
        handle_messages(50);
        EXPECT_EQ(guide()->parts->masks.size(), lights) << command;
    }
    object_free(box("lit")); // its light goes with it
    atom next;
    // Looked up just before use, as box pointers do not outlive a deletion; only the id does.
    atom_setobj(&next, box("next"));
    stop()->canvas->setSelectedBoxes(1, &next);
    for (symbol* const each : {"clr"_sym, "undo"_sym}) {
        atom done;
        object_method_typed(stop(), each, 0, nullptr, &done);
        sched_dequeue();
        handle_messages(50);
        // One check for both rounds: after "clr" the box must be gone, after "undo" it must be
        // there again under the same id.
        EXPECT_EQ(box("next") != nullptr, each == "undo"_sym);
    }
    // The point lies inside "next", which spans 100 to 150 across and 100 to 120 down. This is the
    // button that undo brought back, so the click also shows that it is still connected to the
    // guide.
    press(stop(), 120, 110);
    release(stop(), 120, 110);
    sched_dequeue(); // a button's stop goes when the button is done
    handle_messages(800);
    ASSERT_NE(stop(), nullptr);
    // The second stop's entry leaves out "locked", and a locked view is what tells it from the
    // first one here.
    EXPECT_TRUE(stop()->locked);
    for (const char* const each : {"lock", "zoomin"})
        EXPECT_TRUE(could(each) && !can(each)) << each;
    EXPECT_FALSE(tour_withholds(stop(), "lessonbrowser"_sym));
    EXPECT_TRUE(tour_withholds(stop(), "duplicate"_sym)); // no toolbar has it: nothing is lit
    EXPECT_TRUE(root->frame->getToolbarItemForCommand("lessonbrowser"_sym)->isEnabled());

    // The component around the stop's canvas takes the keys, so it is asked directly instead of
    // through the focus.
    auto* const keys = dynamic_cast<juce::KeyListener*>(stop()->canvas->getParentComponent());
    ASSERT_NE(keys, nullptr);
    // The id is kept instead of the pointer, because the patcher should be gone by the time it is
    // looked up again.
    symbol* const shown = jpatcher_patcherid(stop()->patcher);
    // False means that the key was not used up and may go on to others; Escape is used up and ends
    // the tour.
    EXPECT_FALSE(keys->keyPressed(juce::KeyPress('x'), nullptr));
    EXPECT_TRUE(keys->keyPressed(juce::KeyPress(juce::KeyPress::escapeKey), nullptr));
    settle();
    EXPECT_EQ(jpatcher_frompatcherid(shown), nullptr);
}

// Each is as in a tour that began there.
TEST_F(Tour, LeavesNothingOfAStopBehind) {
    if (!runs_on_display())
        return;
    read_interface();
    path_setdefault(id(), 0);
    // The three stops differ in their lock, lockedit and opaque settings, and below in their
    // boxes, so that anything carried over from one to another would show in state().
    write("three.zubtour", R"({"size": [700, 500, 1], "bgcolor": [0.2, 0.4, 0.6, 1], "stops": [
        {"id": "one", "patcher": "one.zubpat", "locked": 0},
        {"id": "two", "patcher": "two.zubpat", "opaque": 1, "lockedit": 1},
        {"id": "three", "patcher": "three.zubpat", "opaque": 1}]})");
    const auto write_stop = [this](const std::string& name, const std::string& boxes) {
        write(name + ".zubpat", R"({"patcher": {"fileversion": 1, "rect": [0, 0, 300, 200],
            "locked_bgcolor": [0.9, 0.8, 0.7, 1], "boxes": [)" +
                                    boxes + "]}}");
    };
    // The listener gives this stop a listener count of 1. Its id lets the test free it later and
    // watch the count drop.
    write_stop("one", R"({"box": {"zubclass": "tourbutton", "identifier": "pv_undo"}},
                         {"box": {"id": "ear", "zubclass": "newobj", "text": "tourlistener"}})");
    write_stop("two", R"({"box": {"zubclass": "tourmask", "command": "lessonbrowser"}})");
    write_stop("three", R"({"box": {"zubclass": "tourbutton", "identifier": "pv_zoomin"}})");
    // What state() gives for each stop when a new tour is opened for it alone: the reference for
    // the walk below.
    std::map<std::string, std::string> fresh;
    for (const char* const name : {"one", "two", "three"}) {
        zub_showtour(nullptr, "three.zubtour"_sym);
        settle();
        ASSERT_NE(stop(), nullptr);
        // A tour opens at its first stop, so only the other two have to be followed to.
        if (strcmp(name, "one") != 0)
            follow(name);
        fresh[name] = state();
        follow("end");
        EXPECT_EQ(stop(), nullptr);
    }
    // If state() could not tell two stops apart, the comparisons below would prove nothing.
    EXPECT_NE(fresh["one"], fresh["three"]);
    zub_showtour(nullptr, "three.zubtour"_sym);
    settle();
    // Starting from "one", this order takes each of the six possible changes once: one to two, two
    // to one, one to three, three to two, two to three and three to one.
    for (const char* const name : {"two", "one", "three", "two", "three", "one"}) {
        follow(name);
        EXPECT_EQ(state(), fresh[name]) << name;
    }
    EXPECT_EQ(guide()->parts->listeners.size(), 1u);
    // Freed directly, without changing stops, so the listener itself has to leave the guide's list
    // or a dangling pointer would stay there.
    object_free(box("ear"));
    EXPECT_EQ(guide()->parts->listeners.size(), 0u);
    follow("one"); // where it is again
}

// Stops are as loud as their files say, until somebody moves the fader.
TEST_F(Tour, StaysAsLoudAsItsUserWants) {
    if (!runs_on_display())
        return;
    read_interface();
    path_setdefault(id(), 0);
    write("loud.zubtour", R"({"stops": [{"id": "one", "patcher": "one.zubpat"},
                                        {"id": "two", "patcher": "two.zubpat"}]})");
    for (const auto& [name, level] : {std::pair("one", "-6"), {"two", "-10"}})
        write(std::string(name) + ".zubpat",
              std::string(R"({"patcher": {"fileversion": 1, "outputlevel": )") + level + "}}");
    zub_showtour(nullptr, "loud.zubtour"_sym);
    settle();
    ASSERT_NE(stop(), nullptr);
    // Asks for the stop at each call, since each stop has a patcher of its own.
    const auto level = [] { return object_attr_getfloat(stop()->patcher, "outputlevel"_sym); };
    EXPECT_EQ(level(), -6);
    follow("two");
    EXPECT_EQ(level(), -10);
    // Stands for the user's hand on the fader. From here the files' -6 and -10 no longer count.
    object_attr_setfloat(stop()->patcher, "outputlevel"_sym, -30);
    // Goes to the other stop and back, so the level has to survive two changes and not just the
    // first.
    for (const char* const name : {"one", "two"}) {
        follow(name);
        EXPECT_EQ(level(), -30) << name;
    }
    follow("end");
}

TEST_F(Tour, HasOneWindowBesideThoseOfOthers) {
    if (!runs_on_display())
        return;
    read_interface();
    path_setdefault(id(), 0);
    write("stop.zubpat", R"({"patcher": {"fileversion": 1, "rect": [0, 0, 300, 200]}})");
    for (const char* const name : {"Sound", "Video"})
        write(std::string(name) + ".zubtour",
              std::string(R"({"title": ")") + name +
                  R"(", "stops": [{"id": "one", "patcher": "stop.zubpat"}]})");
    // The third request names a tour that is already open and must not give it a second window.
    for (const char* const name : {"Sound.zubtour", "Video.zubtour", "Sound.zubtour"}) {
        zub_showtour(nullptr, gensym(name));
        settle();
    }
    // Counts by part of the name, so that anything added around the title does not hide a window.
    // Each match adds 1.
    int windows = 0;
    for (int i = 0; i < juce::TopLevelWindow::getNumTopLevelWindows(); ++i)
        windows += juce::TopLevelWindow::getTopLevelWindow(i)->getName().contains("Sound");
    EXPECT_EQ(windows, 1);
    // Ends the tour that stop() finds first; the other is still open when TearDown() runs.
    follow("end"); // of one of them
}

TEST_F(Tour, CommandsTheWindowAroundItsStops) {
    if (!runs_on_display())
        return;
    read_interface();
    path_setdefault(id(), 0);
    write("one.zubtour", R"({"stops": [{"id": "one", "patcher": "one.zubpat"}]})");
    write("one.zubpat", R"({"patcher": {"fileversion": 1, "rect": [0, 0, 300, 200], "boxes": [
        {"box": {"zubclass": "tourmask", "command": "presentation", "clickenabled": 1,
                 "patching_rect": [10, 10, 20, 20]}},
        {"box": {"zubclass": "tourbutton", "identifier": "pv_presentation",
                 "patching_rect": [10, 50, 20, 20]}}]}})");
    zub_showtour(nullptr, "one.zubtour"_sym);
    settle();
    ASSERT_NE(stop(), nullptr);
    const auto* const around = (const _patcherview*)guide()->view;
    // With x at 20, a y of 20 falls in the mask, which covers 10 to 30, and 60 in the button,
    // which covers 50 to 70. Both are expected to toggle the window's presentation mode, so each
    // pass compares with the value just before its click.
    for (const double y : {20, 60}) {
        const bool before = around->presentation != 0;
        press(stop(), 20, y);
        release(stop(), 20, y);
        settle();
        EXPECT_NE(around->presentation != 0, before) << y;
        EXPECT_FALSE(stop()->presentation) << y; // whose boxes would be gone
    }
}

TEST_F(Tour, ComesWithTheFirstStartAlone) {
    if (!Program::isBuilt())
        GTEST_SKIP() << "the program is not built";
    // A fresh folder as home means that the program finds no preferences from earlier runs, which
    // makes this a first start.
    const std::string home = "HOME=" + folder.string();
    {
        // The scope destroys the first program before the second one starts with the same home and
        // reads what the first has saved.
        Program zub({}, {home});
        ASSERT_TRUE(zub.close("Welcome to Zub")) << zub.log;
        ASSERT_TRUE(zub.shows("Untitled1")); // or the program would end on its first day
        zub.end(SIGTERM);
    }
    Program next({}, {home});
    EXPECT_TRUE(next.shows("Untitled1")) << next.log;
    // Nobody has opened the console.
    std::string preferences;
    // Searches the whole home, so the test does not depend on where in it the file is kept. If
    // there is none, the text stays empty and the check below fails.
    for (const auto& each : std::filesystem::recursive_directory_iterator(folder))
        if (each.path().filename() == "zubpreferences.zubpref")
            preferences = read(std::filesystem::relative(each, folder));
    EXPECT_NE(preferences.find("\"zubatstartup\" : 0"), std::string::npos) << preferences;
}

TEST_F(Tour, KeepsAStopInTheMiddleOfItsWindow) {
    if (!runs_on_display())
        return;
    read_interface();
    path_setdefault(id(), 0);
    write("one.zubtour",
          R"({"size": [700, 500, 1], "stops": [{"id": "one", "patcher": "one.zubpat"}]})");
    write("one.zubpat",
          R"({"patcher": {"fileversion": 1, "rect": [0, 0, 300, 200], "boxes": []}})");
    zub_showtour(nullptr, "one.zubtour"_sym);
    settle();
    ASSERT_NE(stop(), nullptr);
    auto* const root = (_patcherview*)stop()->topview;
    PatcherFrameComponent& frame = *root->frame;
    const juce::Component& shade = *stop()->canvas->getParentComponent();
    // Both centres are converted to the frame's coordinates, as the two canvases have different
    // parents and could not be compared otherwise.
    const auto middle = [&](const juce::Component* c) {
        return frame.getLocalArea(c, c->getLocalBounds()).getCentre();
    };
    // The shade covers the whole frame, but the stop is centred on the window's canvas, whose
    // middle moves when the sidebar takes some of the width.
    const auto in_the_middle = [&] {
        return shade.getBounds() == frame.getLocalBounds() &&
               middle(stop()->canvas) == middle(root->canvas);
    };
    EXPECT_TRUE(wait_until(in_the_middle));
    const juce::Point<int> before = middle(stop()->canvas);
    drawercontroller_clicked(root->drawer, sidebar_tabname(LESSONS_TAB));
    // Waiting for the move as well keeps this from passing on the old layout, before the sidebar
    // has opened.
    EXPECT_TRUE(wait_until([&] { return middle(stop()->canvas) != before && in_the_middle(); }));
    const juce::Component* const page = root->frame->getSidebarPage()->canvas;
    // The shade's bounds include the sidebar page, yet a hit in the middle of the page must not
    // land on the shade.
    EXPECT_FALSE(frame.getComponentAt(middle(page)) == &shade); // which can be used
    // The view's "rect" has to be in screen coordinates and agree with where the canvas really is.
    _rect told{};
    object_attr_get_rect(stop(), "rect"_sym, &told);
    EXPECT_EQ(bounds_of(told), stop()->canvas->getScreenBounds());
}

// The window and each stop in it.
TEST_F(Tour, LooksAsStored) {
    if (!runs_on_display())
        return;
    read_interface();
    path_setdefault(id(), 0);
    // "three" names a file that is not written, to record what a tour does when a stop cannot be
    // loaded. "four" and "five" load the same file as "one" with other lock settings.
    write("four.zubtour", R"({"title": "Four", "size": [600, 400], "stops": [
        {"id": "one", "patcher": "one.zubpat"},
        {"id": "two", "patcher": "two.zubpat", "subpatcher": "inner", "opaque": 1},
        {"id": "three", "patcher": "gone.zubpat"},
        {"id": "four", "patcher": "one.zubpat", "locked": 0, "lockedit": 1},
        {"id": "five", "patcher": "one.zubpat", "locked": 0}]})");
    write("one.zubpat", R"({"patcher": {"fileversion": 1, "rect": [0, 0, 300, 200], "boxes": [
        {"box": {"zubclass": "tourbutton", "identifier": "next", "patching_rect": [10, 10, 40, 20]}},
        {"box": {"zubclass": "tourmask", "command": "lock", "patching_rect": [10, 40, 40, 20]}}]}})");
    write("two.zubpat", R"({"patcher": {"fileversion": 1, "rect": [0, 0, 300, 200], "boxes": [
        {"box": {"zubclass": "newobj", "text": "p inner", "patching_rect": [10, 10, 40, 20],
                 "patcher": {"fileversion": 1, "rect": [0, 0, 200, 100], "boxes": [
                     {"box": {"zubclass": "tourbutton", "identifier": "prev"}}]}}}]}})");
    zub_showtour(nullptr, "four.zubtour"_sym);
    settle();
    ASSERT_NE(stop(), nullptr);
    // Kept for the whole walk, because guide() needs a stop and there may be none after a step
    // such as the one to the missing file.
    _tourguide* const x = guide();
    WindowStory story;
    const auto tell = [&](const std::string& step) {
        story.tell(step);
        const auto* const around = (const _patcherview*)x->view;
        story.text += "    stop " + std::to_string(x->stop) + " after " +
                      std::to_string(x->direction) + (around->locked ? " locked" : "") +
                      (around->presentation ? " presentation" : "") +
                      (stop() && stop()->locked ? " stop locked" : "") + "\n";
        for (const std::string& line : lines_of(posted()))
            story.text += "    ! " + line + "\n";
    };
    tell("begins");
    // With five stops, a "prev" at the first and five times "next" go past both ends. Later come a
    // stop's id, commands for the window, and "nowhere", which names no stop.
    for (const char* const each : {"prev", "next", "next", "next", "next", "next", "prev", "one",
                                   "unlock", "lock", "presentation", "patching", "nowhere", ""}) {
        // Sent to x directly, since follow() would look for the guide through a stop that may not
        // be there.
        object_method(x, "notify"_sym, nullptr, "tour_mouseup"_sym, nullptr, gensym(each));
        settle();
        tell(std::string("follow ") + each);
    }
    object_method(x, "notify"_sym, nullptr, "tour_mouseup"_sym, nullptr, "end"_sym);
    settle();
    // Uses the story alone: the local tell() reads x, which is not touched again once the tour has
    // ended.
    story.tell("follow end");
    expect_stored("tests/browser/lessons/tour.txt", story.text);
}

// Each button, with what it leads to: in the window, in others, and in the program.
TEST_F(Tour, DoesWhatItsButtonsSay) {
    if (!runs_on_display())
        return;
    read_interface();
    path_setdefault(id(), 0);
    const MarkedLanguage language({"Welcome"});
    // Turned on first, so that the 0 expected below must come from showing the tour.
    preferences_setlong("startuptour", 1);
    // One file serves three stops: the subpatcher is found by its title, by the name in its box's
    // text, or not at all. The sizes 210 x 110 and 220 x 120 tell the first two apart in the
    // stored text.
    write("buttons.zubtour", R"({"stops": [
        {"id": "one", "patcher": "stop.zubpat", "subpatcher": "by title", "locked": 0},
        {"id": "two", "patcher": "stop.zubpat", "subpatcher": "by name", "locked": 0},
        {"id": "three", "patcher": "stop.zubpat", "subpatcher": "nowhere"}]})");
    write("stop.zubpat", R"({"patcher": {"fileversion": 1, "rect": [0, 0, 300, 200], "boxes": [
        {"box": {"zubclass": "newobj", "text": "p first", "patcher": {"fileversion": 1,
                 "rect": [0, 0, 210, 110], "title": "by title", "boxes": []}}},
        {"box": {"zubclass": "newobj", "text": "p \"by name\"", "patcher": {"fileversion": 1,
                 "rect": [0, 0, 220, 120], "boxes": []}}},
        {"box": {"zubclass": "newobj", "text": "pack"}}]}})");
    const auto windows = [] {
        std::vector<std::string> names;
        jpatcher_each([&](_jpatcher* each) {
            // Takes only patchers that have a view and are not inside a box, so subpatchers do not
            // count as windows.
            if (jpatcher_get_firstview(each) && !each->box)
                names.push_back(object_attr_getsym(each, "title"_sym)->name);
        });
        // Sorted so that the stored text does not depend on the order in which patchers are
        // visited.
        std::sort(names.begin(), names.end());
        std::string text;
        for (const std::string& each : names)
            text += " '" + each + "'";
        return text;
    };
    std::string all;
    const auto tell = [&](const std::string& step) {
        all += step + "\n  windows" + windows() + "\n";
        for (const std::string& line : lines_of(posted()))
            all += "  posts " + line + "\n";
        // Everything below needs guide(), and so a stop. The windows and the posted lines above
        // are told even after the tour has ended.
        if (!stop())
            return;
        const _tourguide* const x = guide();
        auto* const around = (_patcherview*)x->view;
        const auto values = [&](const std::string& what, void* of,
                                std::initializer_list<const char*> names) {
            all += "  " + what;
            for (const char* const name : names)
                all += std::string(" ") + name + " " + describe(of, name);
            all += "\n";
        };
        values("patcher", x->patcher,
               {"title", "defrect", "toolbarid", "workspacedisabled", "enablehscroll",
                "enablevscroll", "noedit"});
        values("view", around, {"locked", "presentation", "drawer_cantresize", "gridvisible"});
        values("file", x->loaded, {"filename", "workspacedisabled"});
        values("stop " + std::to_string(stop()->canvas->getWidth()) + " x " +
                   std::to_string(stop()->canvas->getHeight()),
               stop()->patcher, {"noedit"});
        values("its view", stop(), {"locked", "overridelockedcommandenable"});
        // Null when the top-level component is not a resizable window; the text then says "stays".
        const auto* const window =
            dynamic_cast<juce::ResizableWindow*>(around->canvas->getTopLevelComponent());
        all += std::string("  window ") + (window && window->isResizable() ? "grows" : "stays") +
               (stop()->topview == (object*)around ? "" : ", the stop is in another") + "\n";
    };
    zub_showtour(nullptr, "buttons.zubtour"_sym);
    settle();
    ASSERT_NE(stop(), nullptr);
    tell("begins");
    EXPECT_EQ(preferences_getlong("startuptour"), 0);
    // pv_grid comes twice to show the grid setting change and change back, and pv_nothing names no
    // command. Two "next" lead to the third stop, and "one" returns by id.
    for (const char* const each : {"lock", "unlock", "pv_grid", "pv_grid", "pv_nothing", "next",
                                   "next", "one", "meta_lessons"}) {
        follow(each);
        tell(std::string("follow ") + each);
    }
    receiver* const program = receiver_new("program");
    // The receiver takes the place of the program's own object, so that the message is recorded
    // and not carried out. The old object goes back before the receiver is freed, or the symbol
    // would point to freed memory.
    void* const own = std::exchange("zub"_sym->thing, &program->ob);
    ::heard();
    object_method(guide(), "notify"_sym, nullptr, "tour_mouseup"_sym, nullptr, "meta_docs"_sym);
    // The message is sent from the scheduler's queue, so it has to run before the old object is
    // put back.
    sched_dequeue();
    "zub"_sym->thing = own;
    EXPECT_EQ(::heard(), "program: showunibrowser");
    object_free(program);
    follow("end");
    tell("ends");

    // Without another window but one that floats, there would be no menu.
    for (const char* const kind : {"float", "nofloat"}) {
        // Gathered first and freed afterwards, because freeing a patcher changes the list that
        // jpatcher_each() is walking. Patchers in boxes are left out, as they go with the patcher
        // around them.
        std::vector<_jpatcher*> open;
        jpatcher_each([&](_jpatcher* each) {
            if (!each->box)
                open.push_back(each);
        });
        for (_jpatcher* const each : open)
            object_free(each);
        settle();
        _jpatcher* const other = new_patcher(R"({"title": "Other", "rect": [100, 100, 200, 100]})");
        // The flag is set first and "exec" then applies it, so the order counts. Only the flag
        // differs between the two rounds.
        for (const std::vector<atom>& words :
             {std::vector{symbol_atom("flags"), symbol_atom(kind)}, {symbol_atom("exec")}})
            object_method_typed(other, "window"_sym, (long)words.size(), (atom*)words.data(),
                                nullptr);
        object_method(other, "vis"_sym);
        zub_showtour(nullptr, "buttons.zubtour"_sym);
        settle();
        follow("end");
        tell(std::string("ended beside a window with ") + kind);
    }

    // A guide that stands in a patcher stays there.
    _jbox* const box = new_box(new_patcher(R"({"title": "Around"})"), "newobj",
                               R"({"text": "tourguide buttons.zubtour"})");
    // Here the guide is the object of a box, so the box and not the tour decides how long it
    // lives.
    auto* const typed = (_tourguide*)jbox_get_object(box);
    ASSERT_EQ(object_classname(typed), "tourguide"_sym);
    // The second round shows that a guide whose tour has ended can begin it again.
    for (int i = 0; i < 2; ++i) {
        object_method_typed(typed, "bang"_sym, 0, nullptr, nullptr);
        settle();
        tell("a bang to one in a box");
        follow("end");
        // Ending the tour has to let go of its window, while the guide itself stays in its box.
        EXPECT_EQ(typed->patcher, nullptr);
        EXPECT_EQ(jbox_get_object(box), (void*)typed);
    }
    expect_stored("tests/browser/lessons/tourbuttons.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
