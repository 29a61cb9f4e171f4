// Lists whose rows another object supplies.
#include "browser/windows/lists/PlayCircleComponent.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "tests/browser/support/draggedrows.h"
#include "tests/browser/support/liststory.h"
#include "tests/support/atoms.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/menukeys.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <functional>
#include <optional>

namespace {

// The controller that the lists ask for their rows. The header has to come first for a pointer to
// this to serve as an object, and obex is found through the offset given to the class.
struct supplier {
    object header;
    void* obex;
};

// The supplier's methods and the tests share this state. It outlives each test, so SetUp and
// TearDown have to put it back.
std::string s_told;
std::vector<std::string> s_rows;
std::function<void()> s_react; // to the next "itemselected"
bool s_circles;
// These pointers own nothing and turn null once a component is deleted, which lets a test see when
// the list lets go of one.
std::vector<juce::Component::SafePointer<PlayCircleComponent>> s_given;

void note(const std::string& text) {
    s_told += (s_told.empty() ? "" : ", ") + text;
}

// One body for three messages, told apart by the word: row 1 gives "selected 1" or "info 1". The
// reaction is taken out before it runs, so it happens once, and as it may free the supplier or the
// box, nothing is touched after it.
template <const char* const& word> void told(supplier*, long row) {
    note(word + (" " + std::to_string(row)));
    if (const auto react = std::exchange(s_react, nullptr))
        react();
}
// A string literal can't be a template argument, but a reference to a constant that points to one
// can.
constexpr const char *selected = "selected", *doubleclick = "doubleclick", *info = "info";

void count(supplier*, long* result) {
    *result = (long)s_rows.size();
}
void rowheight(supplier*, long* result) {
    *result = 20;
}
// Hands over a copy of its own for each call and sets tofree, so that the caller frees it. Names
// are cut to 99 characters. The list is expected to ask for the first text alone and pass null for
// the others.
void getitem(supplier*, long row, long, const char** text, const char** second, const char** third,
             char* tofree) {
    EXPECT_FALSE(second || third);
    auto* const copy = (char*)sysmem_newptr(100);
    snprintf(copy, 100, "%s", s_rows[row].c_str());
    *text = copy;
    *tofree = 1;
}
// Red says selected and green says odd row, so one pixel tells both: row 1 is green, and yellow
// once selected. The frame is set for "four" alone and otherwise left as the caller had it.
void colors(supplier*, long row, long isselected, _jrgba* background, _jrgba* frame, _jrgba* text) {
    *background = {isselected ? 1. : 0, row % 2 ? 1. : 0, 0, 1};
    *text = {1, 1, 1, 1};
    if (s_rows[row] == "four")
        *frame = {0, 0, 1, 1};
}
void submenus(supplier*, long row, long* result) {
    *result = s_rows[row] == "more";
}
// Notes row, top and height: with rows of 20, row 2 gives "popup 2 40 20".
void submenu(supplier*, long row, _rect place) {
    note("popup " + std::to_string(row) + " " + std::to_string((int)place.y) + " " +
         std::to_string((int)place.height));
}
// Leaves the result untouched when circles are off. Otherwise the new component goes to the
// caller, and a pointer that doesn't own it is kept here.
void preview(supplier* x, long, juce::Component** component) {
    if (!s_circles)
        return;
    auto* const made = new PlayCircleComponent(x);
    s_given.emplace_back(made);
    *component = made;
}
// Points into s_rows without a copy, so it holds until the rows are changed.
void filename(supplier*, long row, const char** text) {
    *text = s_rows[row].c_str();
}
void resume(supplier*, symbol* name, PlayCircleComponent*) {
    note(std::string("resume ") + name->name);
}

// A null result keeps a row out of the drag without stopping the others.
void getdrag(supplier*, long row, object** dragged) { // "more" stays where it is
    *dragged = s_rows[row] == "more" ? nullptr : dragged_file(s_rows[row]);
}
void contextmenu(supplier*, long row, long* count, symbol*** items) {
    *count = 2;
    *items = (symbol**)sysmem_newptr(2 * sizeof(symbol*));
    (*items)[0] = "Open"_sym;
    (*items)[1] = gensym(s_rows[row].c_str());
}
void menuresult(supplier*, long row, long chosen) {
    note("menu " + std::to_string(row) + " " + std::to_string(chosen));
}

class Results : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        // The class is made and registered once, by the first test that runs; later tests reuse
        // it.
        static zubclass* const c = [] {
            zubclass* const made =
                class_new("testsupplier", nullptr, nullptr, sizeof(supplier), nullptr, 0);
            class_obexoffset_set(made, offsetof(supplier, obex));
            // The "some" of these names is the prefix that open() gives the box. "resume" has
            // none, as it comes from a circle and not from the list.
            class_addmessages(made, {
                                        {"some_count", (method)count},
                                        {"some_getrowheight", (method)rowheight},
                                        {"some_getitem", (method)getitem},
                                        {"some_itemcolors", (method)colors},
                                        {"some_itemsubmenucount", (method)submenus},
                                        {"some_itemsubmenupopup", (method)submenu},
                                        {"some_previewcomponent", (method)preview},
                                        {"some_rowfilename", (method)filename},
                                        {"some_itemselected", (method)told<selected>},
                                        {"some_itemdblclick", (method)told<doubleclick>},
                                        {"some_displayinfo", (method)told<info>},
                                        {"resume", (method)resume},
                                        {"some_getdrag", (method)getdrag},
                                        {"some_getcontextmenu", (method)contextmenu},
                                        {"some_contextmenu", (method)menuresult},
                                    });
            class_register("nobox"_sym, made);
            return made;
        }();
        s_rows = {"one", "two", "more", "four"};
        s_circles = false;
        s_given.clear();
        // The box finds its controller by this name, so it has to be bound before open() makes
        // one.
        controller = object_alloc(c);
        "the supplier"_sym->thing = controller;
    }
    void TearDown() override {
        // The window goes before the view it was made for, and the controller after both, since a
        // list may still call it while it is taken down. What is told on the way is cleared last,
        // or the next test would find it.
        window.reset();
        ViewTest::TearDown();
        "the supplier"_sym->thing = nullptr;
        // Null if the test has freed it itself.
        if (controller)
            object_free(controller);
        s_told.clear();
    }

    // May be called again within a test: it makes a new patcher, box and view, and the window is
    // replaced.
    void open(bool several = true) {
        patcher = new_patcher();
        box = new_box(patcher, "results",
                      several ? R"({"patching_rect": [0, 0, 200, 100], "prefix": "some",
                            "controllername": "the supplier", "multiselect": 1})"
                              : R"({"patching_rect": [0, 0, 200, 100], "prefix": "some",
                            "controllername": "the supplier"})");
        view = show(patcher, 200, 100);
        window.emplace(view);
        refresh();
    }
    void refresh() { object_method_typed(box, "refresh"_sym, 0, nullptr, nullptr); }
    std::string chosen() { return describe(box, "selected"); }
    void choose(std::vector<atom> rows) {
        object_attr_setvalueof(box, "selected"_sym, (long)rows.size(), rows.data());
    }
    // Reads and empties in one go, so each check sees what was told since the last one.
    static std::string told_now() { return std::exchange(s_told, {}); }

    void* controller = nullptr;
    _jpatcher* patcher = nullptr;
    _jbox* box = nullptr;
    _patcherview* view = nullptr;
    std::optional<OffscreenWindow> window;
};

} // namespace

TEST_F(Results, ShowAndSelectWhatTheirControllerHas) {
    open();
    juce::Image picture = paint(view);
    // Row 0 is even and not selected, hence black; y 30 is in row 1, hence green.
    EXPECT_EQ(picture.getPixelAt(180, 10), juce::Colour(0xff000000));
    EXPECT_EQ(picture.getPixelAt(180, 30), juce::Colour(0xff00ff00));

    window->click({100, 30});
    EXPECT_EQ(told_now(), "info 1, selected 1");
    EXPECT_EQ(paint(view).getPixelAt(180, 30), juce::Colour(0xffffff00));
    // There are no rows 9 and -1, so they are dropped. The controller hears of the change once,
    // with the first selected row.
    choose({long_atom(0), long_atom(3), long_atom(9), long_atom(-1)});
    EXPECT_EQ(chosen(), "l0 l3");
    EXPECT_EQ(told_now(), "selected 0");
    window->double_click({100, 30});
    EXPECT_EQ(told_now(), "selected 1, doubleclick 1");

    // Its left end opens the submenu, and selects in silence.
    window->click({14, 50});
    EXPECT_EQ(told_now(), "info 2, popup 2 40 20");
    EXPECT_EQ(chosen(), "l2");
    // x 14 still opened the submenu and x 15 doesn't: there the row is selected like any other,
    // and tells so.
    window->click({100, 10});
    window->click({15, 50});
    EXPECT_EQ(told_now(), "info 0, selected 0, info 2, selected 2");

    // Row 2 is gone, so its selection goes as well, without a message.
    s_rows.resize(1);
    refresh();
    EXPECT_EQ(chosen(), "");
    EXPECT_EQ(told_now(), "");
}

TEST_F(Results, SelectOneRowUnlessTheyMaySelectMore) {
    // Two rows are asked for, but a click must leave just the one it hit: y 70 is in row 3.
    open(false);
    choose({long_atom(1), long_atom(2)});
    window->click({100, 70});
    EXPECT_EQ(chosen(), "l3");
}

TEST_F(Results, OfferAMenuForARow) {
    if (!runs_on_display())
        return;
    open();
    told_now();
    // The keys are sent before the press, because the menu has opened and closed by the time
    // press() returns.
    type({juce::KeyPress::downKey, juce::KeyPress::returnKey});
    window->press({100, 30}, juce::ModifierKeys::rightButtonModifier);
    EXPECT_NE(told_now().find("menu 1 1"), std::string::npos);
    window->release({100, 30});
    type({juce::KeyPress::escapeKey});
    window->press({100, 30}, juce::ModifierKeys::rightButtonModifier);
    EXPECT_EQ(told_now().find("menu"), std::string::npos);
    window->release({100, 30});
}

TEST_F(Results, AreDraggedWithTheOthersThatAreSelected) {
    if (!runs_on_display())
        return;
    open();
    window.reset();
    choose({long_atom(1), long_atom(2), long_atom(3)});
    // Row 1 is among the selected, so all of them go along except "more", which gives no drag. Row
    // 0 is not, so it goes alone.
    EXPECT_EQ(dragged_from(view, 100, 30), "two soundfile, four soundfile");
    EXPECT_EQ(dragged_from(view, 100, 10), "one soundfile");
    // "more" is by now outside the selection, so nothing is dragged, but the press has still
    // selected it.
    EXPECT_EQ(dragged_from(view, 100, 50), "");
    EXPECT_EQ(chosen(), "l2");
}

// What plays in a row keeps its circle while that shows the same file.
TEST_F(Results, TellPreviewsWhenTheyStandForAnotherRow) {
    // Has to be set before open(), whose refresh already asks for the components.
    s_circles = true;
    open();
    ASSERT_GE(s_given.size(), 4u);
    // Hits the circle in row 1. It takes the click for itself: neither "info" nor "selected" is
    // told.
    window->click({10, 30});
    EXPECT_EQ(told_now(), "resume two");
    PlayCircleComponent* const playing = s_given[1];
    ASSERT_NE(playing, nullptr);
    playing->setProgress(0.5);
    choose({long_atom(1)});
    EXPECT_EQ(playing->getProgress(), 0.5);

    // Row 1 now stands for "one" instead of "two". Its component is kept and given the new name,
    // and must start from rest, or it would show the progress of another file.
    s_rows = {"zero", "one"};
    refresh();
    ASSERT_NE(s_given[1], nullptr);
    EXPECT_EQ(s_given[1]->getComponentID(), "one");
    EXPECT_EQ(s_given[1]->getState(), 0);
    EXPECT_EQ(s_given[1]->getProgress(), 0);
    s_rows.clear();
    refresh();
    for (const auto& circle : s_given)
        EXPECT_EQ(circle, nullptr);
}

TEST_F(Results, MayGoInTheMiddleOfTheirOwnMessages) {
    open();
    // Runs inside the first message of the click, "info 1", so the list comes back from that call
    // to find its box freed.
    s_react = [this] { object_free(box); };
    window->click({100, 30});
    open();
    // The exchange leaves null behind, which keeps TearDown from freeing the controller twice. The
    // list then has to paint, take a click and refresh without it.
    s_react = [this] { object_free(std::exchange(controller, nullptr)); };
    window->click({100, 30});
    paint(view);
    window->click({100, 50});
    refresh();
    EXPECT_EQ(chosen(), "");
}

TEST_F(Results, AreEmptyWithoutAController) {
    patcher = new_patcher();
    // No controller is named here. Each call below must do nothing, and post nothing either.
    box = new_box(patcher, "results", "{}");
    refresh(); // without a view
    view = show(patcher);
    refresh();
    choose({long_atom(0)});
    EXPECT_EQ(chosen(), "");
    paint(view);
    EXPECT_EQ(posted(), "");
}

TEST_F(Results, LookAsStored) {
    ListStory story;
    open();
    story.tell("four rows", view);
    window->click({100, 30});
    story.tell("click the second one", view);
    choose({long_atom(0), long_atom(2)});
    story.tell("select two others", view);
    s_circles = true;
    // Makes 19 rows, 380 pixels high in a box of 100, so most are out of sight.
    for (int i = 5; i < 20; ++i)
        s_rows.push_back(std::to_string(i));
    // Leaves null in place of the freed box until open() makes a new one, whose rows are given
    // circles from the start.
    object_free(std::exchange(box, nullptr));
    window.reset();
    open();
    story.tell("more rows, with circles", view);
    window->click({10, 30});
    story.tell("play the second one", view);
    s_rows.clear();
    refresh();
    story.tell("none", view);
    expect_stored("tests/browser/windows/lists/results.txt", story.text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
