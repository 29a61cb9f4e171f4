/*
 * Shows small patchers in one or two views and checks what the views paint, select, scroll and
 * tell others, and that they survive when a box, patcher or view is freed in the middle of a
 * message. Boxes record what they are told, and heard() hands that over and empties it, so it is
 * often called just to drop old lines. listen_to() does the like for attribute changes through
 * shared statics, where s_react can free things during a notice. Closing and freeing may finish in
 * the queue, hence sched_dequeue() before many checks.
 */
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "view/boxes/BoxComponent.h"
#include "view/boxes/BoxScalingComponent.h"
#include "view/cords/PatchlineComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/jpatchercontroller.h"
#include "zub/json.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <functional>
#include <set>
#include <utility>

using PatcherView = ViewTest;

// The order of the cords matters: PaintsBoxesTextPortsAndCords takes the tail of the patcher's
// line list for the cord from obj-1 to obj-2, which is written first here.
static const char* const some_patcher = R"({"patcher": {
    "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "pack 0 0 0 0",
                 "patching_rect": [40, 30, 90, 22]}},
        {"box": {"zubclass": "newobj", "id": "obj-2", "text": "random 100",
                 "patching_rect": [40, 90, 75, 22]}},
        {"box": {"zubclass": "newobj", "id": "obj-3", "text": "print verse one",
                 "patching_rect": [140, 150, 100, 22]}},
        {"box": {"zubclass": "newobj", "id": "obj-4", "text": "nosuchthing 3",
                 "patching_rect": [200, 60, 100, 22]}},
        {"box": {"zubclass": "inlet", "id": "obj-5", "patching_rect": [250, 100, 30, 30]}},
        {"box": {"zubclass": "missingui", "id": "obj-6", "patching_rect": [300, 150, 80, 50]}}
    ],
    "lines": [
        {"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 0]}},
        {"patchline": {"source": ["obj-2", 0], "destination": ["obj-3", 0]}},
        {"patchline": {"source": ["obj-5", 0], "destination": ["obj-3", 0]}}
    ]}})";

static _jbox* box_named(_jpatcher* p, const char* id) {
    return jpatcher_getboxfromid(p, gensym(id));
}

// Boxes are 50 by 20. What is given as more is pasted behind the rectangle, so it has to begin
// with a comma, as in ", \"hidden\": 1".
static _jbox* add(_jpatcher* p, const char* id, double x, double y, const char* more = "") {
    const std::string json = "{\"id\": \"" + std::string(id) + "\", \"patching_rect\": [" +
                             std::to_string(x) + ", " + std::to_string(y) + ", 50, 20]" + more +
                             "}";
    return ViewTest::new_box(p, "viewbox", json.c_str());
}

// The upper boxes last.
static std::string stack(_patcherview* view) {
    std::string ids;
    // The layer is reached through the component of the first box in the list, so the patcher
    // needs at least one box. JUCE paints children in their order, which puts the last one on top.
    juce::Component* const layer =
        view->canvas->boxComponentFromBox(view->patcher->boxes->head->thing)->getParentComponent();
    for (juce::Component* c : layer->getChildren())
        ids += std::string(((_jbox*)((BoxComponent*)c)->getObject())->id->name) + " ";
    return ids;
}

// Also while the window is closed: what "thispatcher" asked for is saved with it.
TEST_F(PatcherView, WindowsStayAsTheirPatcherAskedFor) {
    if (!runs_on_display())
        return;
    _jpatcher* top = new_patcher(R"({"patcher": {"boxes": [
        {"box": {"zubclass": "newobj", "id": "inner", "text": "p inner", "patcher": {"boxes": [
            {"box": {"zubclass": "newobj", "id": "this", "text": "thispatcher",
                     "save": ["#N", "thispatcher", ";", "#Q", "savewindow", 1, ";",
                              "#Q", "end", ";"]}}], "lines": []}}}], "lines": []}})");
    // Looks the patcher up through top each time, because read_again() puts another patcher there
    // and an old pointer would go on meaning the former one.
    const auto inner = [&] { return (_jpatcher*)jbox_get_object(box_named(top, "inner")); };
    const auto tell = [&](const char* text) {
        long count = 0;
        atom* atoms = nullptr;
        atom_setparse(&count, &atoms, text);
        typedmess(inner(), "window"_sym, (short)count, atoms);
        sysmem_freeptr(atoms);
    };
    const auto show_inner = [&] {
        object_method(inner(), "vis"_sym);
        return ((_patcherview*)jpatcher_getview(inner(), GETVIEW_FRAMED))->holder;
    };
    // True for a window without title bar that floats and can be closed, which is what "flags
    // notitle float" asks for; the close button has to stay.
    const auto is_plain = [&](object* window) {
        return !object_attr_getchar(window, "hastitlebar"_sym) &&
               object_attr_getchar(window, "floating"_sym) &&
               object_attr_getchar(window, "hasclose"_sym);
    };
    // Sends the patcher through its saved form: dictionary, JSON text, new patcher. The text is
    // read before the writer is freed, and top then means the copy.
    const auto read_again = [&] {
        _dictionary* const d = dictionary_new();
        jpatcher_appendtodictionary(top, d);
        jsonwriter* const writer = jsonwriter_new();
        char** text = nullptr;
        jsonwriter_writedictionary(writer, d);
        jsonwriter_getoutput(writer, &text);
        top = new_patcher(*text);
        object_free(writer);
        object_free(d);
    };
    EXPECT_FALSE(is_plain(show_inner()));
    tell("flags notitle float");
    tell("exec");
    // Without its view the next "vis" has to make a window anew, which is when the flags that were
    // told show.
    object_free(jpatcher_get_firstview(inner()));
    EXPECT_TRUE(is_plain(show_inner()));
    object_free(jpatcher_get_firstview(inner()));
    // Two rounds of saving and reading, in which the patcher is shown without a window of its own:
    // the wish has to be carried on even by a copy that did not use it.
    for (int i = 0; i < 2; ++i) {
        read_again();
        show(inner()); // in a box or a tab
    }
    read_again();
    show(inner());
    EXPECT_TRUE(is_plain(show_inner()));
    object_free(jpatcher_getview(inner(), GETVIEW_FRAMED));
    EXPECT_TRUE(is_plain(show_inner()));
}

TEST_F(PatcherView, PaintsBoxesTextPortsAndCords) {
    _jpatcher* p = new_patcher(some_patcher);
    _patcherview* view = show(p, 420, 240);
    for (const bool locked : {true, false}) {
        patcherview_set_locked(view, locked);
        save(paint(view, 2), locked ? "locked.png" : "unlocked.png");
        // The checks read this plain picture, in which pixels and canvas units agree; the one
        // painted with 2 is just saved.
        const juce::Image image = paint(view);
        const juce::Colour background = view->canvas->getCurrentBackgroundColour();
        EXPECT_EQ(image.getPixelAt(10, 10), background);
        // On the cord between the first two boxes, and beside it.
        double x, y;
        jpatchline_getstartpoint((_jpatchline*)p->lines->tail->thing, &x, &y);
        // The first box ends at 30 + 22 = 52 and the second begins at 90, so 15 below the cord's
        // start there is nothing but the cord. Six pixels to the right it has to be background
        // again.
        EXPECT_NE(image.getPixelAt((int)x, (int)y + 15), background);
        EXPECT_EQ(image.getPixelAt((int)x + 6, (int)y + 15), background);
        // Text is lighter than the box that it stands on.
        float lightest = 0;
        // Scans an area within the first box, which spans 40 to 130 and 30 to 52, for its
        // brightest pixel, since where the strokes of the letters fall depends on the font.
        for (int column = 42; column < 100; ++column)
            for (int row = 38; row < 50; ++row)
                lightest = std::max(lightest, image.getPixelAt(column, row).getBrightness());
        EXPECT_GT(lightest, 0.7f);
    }
}

TEST_F(PatcherView, ShowsEveryChangeInAllViewsAtOnce) {
    _jpatcher* p = new_patcher();
    _jbox* low = add(p, "low", 10, 10);
    _patcherview* views[] = {show(p), show(p)};
    // One view at 1 and one at 2, so that a place reckoned without the view's own zoom fails in
    // the second.
    patcherview_set_zoomfactor(views[1], 2);
    _jbox* lower = add(p, "lower", 20, 15);
    _jpatchline* line = connect(low, 0, lower, 0);
    for (_patcherview* view : views) {
        EXPECT_EQ(stack(view), "lower low "); // a new box enters at the bottom
        EXPECT_NE(view->canvas->lineComponentFromLine(line), nullptr);
    }
    jbox_bringtofront(lower);
    const _rect moved{100, 80, 60, 20};
    jbox_set_patching_rect(low, &moved);
    for (_patcherview* view : views) {
        EXPECT_EQ(stack(view), "low lower ");
        const int zoom = (int)view->zoomfactor, origin = ZoomController::origin;
        // The component reaches 7 units beyond the box on each side: 100 - 7 = 93, 80 - 7 = 73, 60
        // + 14 = 74 and 20 + 14 = 34. At a zoom of 2 that is 186 and 146 from the origin, 148 by
        // 68 in size.
        EXPECT_EQ(
            view->canvas->boxComponentFromBox(low)->getBounds(),
            juce::Rectangle<int>(origin + 93 * zoom, origin + 73 * zoom, 74 * zoom, 34 * zoom));
        double x, y;
        jpatchline_getstartpoint(line, &x, &y);
        EXPECT_TRUE(view->canvas->lineComponentFromLine(line)->getBounds().contains(
            origin + (int)x * zoom, origin + (int)y * zoom));
    }
    jbox_set_hidden(low, 1);
    EXPECT_FALSE(views[0]->canvas->boxComponentFromBox(low)->isVisible());
    patcherview_set_locked(views[0], 0); // hidden boxes are there to be edited
    EXPECT_TRUE(views[0]->canvas->boxComponentFromBox(low)->isVisible());
    EXPECT_FALSE(views[1]->canvas->boxComponentFromBox(low)->isVisible());
    // The cord goes with its box. Below, line serves merely as an address to look up and must not
    // be followed.
    object_free(low);
    for (_patcherview* view : views) {
        EXPECT_EQ(view->canvas->boxComponentFromBox(low), nullptr);
        EXPECT_EQ(view->canvas->lineComponentFromLine(line), nullptr);
    }
}

// Boxes glide to their places in the other layout, but not when somebody moves them afterwards.
TEST_F(PatcherView, GlidesOnlyIntoTheOtherLayout) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "viewbox", R"({"patching_rect": [50, 40, 60, 20],
        "presentation": 1, "presentation_rect": [150, 140, 60, 20]})");
    _patcherview* const view = show(p);
    const OffscreenWindow window(view);
    BoxComponent& component = *view->canvas->boxComponentFromBox(box);
    // Compares where the component is now with where it belongs; while it glides the two differ.
    const auto is_there = [&] { return component.getBounds() == component.getComponentBounds(); };
    patcherview_set_presentation(view, 1);
    EXPECT_FALSE(is_there());
    const double place[] = {100, 90, 60, 20};
    // Moves the box in the layout that is now shown, in the middle of the glide. The component has
    // to jump to the new place at once.
    object_attr_setdouble_array(box, "presentation_rect"_sym, 4, place);
    EXPECT_TRUE(is_there());
}

// A window on what a box shows is the second view of that patcher.
TEST_F(PatcherView, OutlinesGroupsInAllViewsAsTheirBoxesAreSelected) {
    _jpatcher* const p = new_patcher();
    atom boxes[2];
    atom_setobj(boxes, add(p, "a", 10, 10));
    atom_setobj(boxes + 1, add(p, "b", 10, 90));
    _patcherview* const views[] = {show(p), show(p)};
    for (_patcherview* const view : views)
        patcherview_set_locked(view, 0);
    // Gives one word for each view: "selected" if an outline lies in the layer that is hidden
    // while dragging, "there" if one lies in the layer of the patching tools, otherwise "none".
    const auto outlines = [&] {
        std::string all;
        for (const _patcherview* const view : views) {
            const auto count = [](const juce::Component& layer) {
                return std::count_if(layer.getChildren().begin(), layer.getChildren().end(),
                                     [](const juce::Component* each) {
                                         return dynamic_cast<const BoxScalingComponent*>(each);
                                     });
            };
            all += count(view->canvas->getHideWhenDraggingLayer()) ? "selected "
                   : count(view->canvas->getPatchingToolsLayer())  ? "there "
                                                                   : "none ";
        }
        return all;
    };
    void* const controller = jpatcher_get_controller(p);
    // The controller works through the second view, so the group is made from the selection there,
    // and just that view shows it as selected.
    jpatchercontroller_setpatcherview(controller, views[1]);
    views[1]->canvas->setSelectedBoxes(2, boxes);
    ASSERT_EQ(jpatchercontroller_jboxgroup_create(controller, 2, boxes), 0);
    EXPECT_EQ(outlines(), "there selected ");
    jpatchercontroller_undo(controller);
    EXPECT_EQ(outlines(), "none none ");
    jpatchercontroller_redo(controller);
    EXPECT_EQ(outlines(), "there there ") << "undo and redo select nothing";
    patcherview_set_locked(views[1], 1);
    EXPECT_EQ(outlines(), "there none ");
    views[0]->canvas->setSelectedBoxes(2, boxes);
    EXPECT_EQ(outlines(), "selected none ");
    patcherview_set_presentation(views[0], 1); // which shows neither box
    EXPECT_EQ(outlines(), "none none ");
    patcherview_set_presentation(views[0], 0);
    EXPECT_EQ(outlines(), "there none ");
}

// Hears which attributes of a view have changed.
struct viewclient {
    object ob;
};

// Names of changed attributes in the order of their notices, each followed by a space, from
// whichever view is listened to. Tests compare the whole string, so one notice too many shows as
// well.
static std::string s_changed;
// Keeps the view beside the name, for a test that has to know that both views told of a change and
// not one of them twice.
static std::set<std::pair<void*, std::string>> s_changedviews;
// Runs at the next attribute notice, then is gone unless it sets itself again.
static std::function<void()> s_react;

static void viewclient_notify(viewclient*, symbol*, symbol* message, void* view, void* attribute) {
    if (message != "attr_modified"_sym)
        return;
    const std::string name = ((_attr*)attribute)->name->name;
    s_changed += name + " ";
    s_changedviews.insert({view, name});
    // Emptied before it is called: a notice that the reaction itself causes then can't start it
    // again, and the reaction may put a new one in its place. The local copy keeps the function
    // alive while it runs.
    if (const auto react = std::exchange(s_react, nullptr))
        react();
}

static void* listen_to(_patcherview* view) {
    // The class is made and registered at the first call and shared by later ones.
    static zubclass* const c = [] {
        zubclass* made = class_new("viewclient", nullptr, nullptr, sizeof(viewclient), nullptr, 0);
        class_addmethod(made, (method)viewclient_notify, "notify", ATYPE_CANT, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    void* client = object_alloc(c);
    object_attach_byptr(client, view);
    // Drops what attaching may have told, so the record begins with the test's own changes. The
    // caller has to free the client.
    s_changed.clear();
    return client;
}

static std::string changed() {
    return std::exchange(s_changed, {});
}

namespace {
// Sees what a view would have to paint again.
class Repaints : public juce::CachedComponentImage {
public:
    // Holds a reference to the test's rectangle, so the image has to be taken off the canvas
    // before that rectangle goes.
    explicit Repaints(juce::Rectangle<int>& area) : all(area) {}
    void paint(juce::Graphics&) override {}
    // Stands for the whole component by a rectangle larger than the views used here, so that it
    // contains whatever area a case expects.
    bool invalidateAll() override { return invalidate({0, 0, 10000, 10000}); }
    bool invalidate(const juce::Rectangle<int>& area) override {
        all = all.getUnion(area);
        // False tells JUCE that the window beneath needs no repaint; the area has been noted,
        // which is enough here.
        return false;
    }
    void releaseResources() override {}

private:
    juce::Rectangle<int>& all;
};
} // namespace

TEST_F(PatcherView, ActsOnEveryNoticeInAllViews) {
    _jpatcher* p = new_patcher();
    _jbox* box = add(p, "a", 10, 10);
    _jpatchline* line = connect(box, 0, add(p, "b", 10, 90), 0);
    _patcherview* views[] = {show(p), show(p)};
    void* clients[2];
    juce::Rectangle<int> repainted[2];
    for (int i : {0, 1}) {
        clients[i] = listen_to(views[i]);
        // JUCE passes on no repaints of a component that is not visible, and the rectangles would
        // stay empty. The canvas owns the image that it is given next.
        views[i]->canvas->setVisible(true);
        views[i]->canvas->setCachedComponentImage(new Repaints(repainted[i]));
    }
    // The first box ends at 30 and the second begins at 90, so the strip from 40 to 80, two pixels
    // wide around x = 20, holds nothing but the cord. The other two are the whole view and the
    // first box.
    const juce::Rectangle<int> all(0, 0, 400, 300), a(10, 10, 50, 20), cord(19, 40, 2, 40), none;
    const _jrgba blue{0, 0, 1, 1};
    // Each change is made at the patcher, a box or the cord, not at a view, and has to reach both
    // views from there. A null attribute means that no notice is asked for. The order counts, as
    // the last case leaves the cord hidden for the checks after the loop.
    const struct {
        const char* name;
        std::function<void()> change;
        juce::Rectangle<int> repaints;
        const char* attribute;
    } cases[] = {
        {"redraw", [&] { jpatcher_redraw(p); }, all, "bgcolor"},
        {"bgcolor", [&] { object_attr_setjrgba(p, "locked_bgcolor"_sym, &blue); }, all, "bgcolor"},
        {"title", [&] { object_method(p, "settitle"_sym, "verse"_sym); }, none, "title"},
        {"dirty", [&] { jpatcher_updatedirty(p); }, none, "dirty"},
        {"box redraw", [&] { jpatcher_boxnotify(p, box, "redraw"_sym); }, a, nullptr},
        {"box color", [&] { object_attr_setjrgba(box, "color"_sym, &blue); }, a, nullptr},
        {"cord color", [&] { jpatchline_setcolor(line, &blue); }, cord, nullptr},
        {"cord hidden", [&] { object_attr_setchar(line, "hidden"_sym, 1); }, cord, nullptr},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        s_changedviews.clear();
        repainted[0] = repainted[1] = {};
        one.change();
        // Notices may wait in the queue, so it has to run before the areas are looked at.
        sched_dequeue();
        for (int i : {0, 1}) {
            // Asks whether the area was covered, so painting more than needed passes.
            EXPECT_TRUE(repainted[i].contains(one.repaints)) << repainted[i].toString();
            EXPECT_TRUE(!one.attribute || s_changedviews.count({views[i], one.attribute}));
        }
    }
    object_attr_setchar(p, "enablehscroll"_sym, 0);
    object_attr_setsym(p, "toolbarid"_sym, "projectpatcher"_sym);
    for (_patcherview* view : views) {
        EXPECT_FALSE(view->enablehscroll);
        EXPECT_EQ(view->toolbarid, "projectpatcher"_sym);
        // Hidden since the last case, and the views are locked.
        EXPECT_FALSE(view->canvas->lineComponentFromLine(line)->isVisible());
        // Takes the Repaints off while the rectangle it refers to still exists.
        view->canvas->setCachedComponentImage(nullptr);
    }
    for (void* client : clients)
        object_free(client);
}

TEST_F(PatcherView, BearsNumbersThatNoWindowHas) {
    _jpatcher* p = new_patcher(R"({"patcher": {"rect": [1e300, -1e300, 1e12, -5]}})");
    _patcherview* view = show(p);
    // One field for each kind of trouble: what is no number becomes 0, -1e300 stops at -32767 and
    // the width at 16384, while the ordinary height of 100 needs no limit.
    const _rect odd{NAN, -1e300, 1e300, 100};
    patcherview_set_rect(view, &odd);
    _rect rect;
    patcherview_get_rect(view, &rect);
    EXPECT_EQ(rect.x, 0);
    EXPECT_EQ(rect.y, -32767);
    EXPECT_EQ(view->canvas->getWidth(), 16384);
    const _rect large{0, 0, 1e300, 1e300}; // a picture of it has to fit into memory
    patcherview_set_rect(view, &large);
    // With both sides too large the picture stops at 16384 by 4096, about 67 million pixels.
    EXPECT_EQ(view->canvas->getHeight(), 4096);
}

// Everybody reaches the views through their patcher.
TEST_F(PatcherView, HearsMessagesThroughItsPatcher) {
    _jpatcher* p = new_patcher();
    _patcherview* views[] = {show(p), show(p)};
    // Turns words that begin with a digit into numbers and the others into symbols. The "view"
    // message takes a leading number as the index of one view, goes to all views without one, and
    // answers with the number of views when it has no words at all.
    const auto ask = [p](std::initializer_list<const char*> words) {
        std::vector<atom> atoms;
        for (const char* word : words) {
            atom& a = atoms.emplace_back();
            if (isdigit(*word))
                atom_setlong(&a, atoi(word));
            else
                atom_setsym(&a, gensym(word));
        }
        return (long)typedmess(p, "view"_sym, (short)atoms.size(), atoms.data());
    };
    EXPECT_EQ(ask({}), 2);
    EXPECT_EQ(ask({"2", "locked", "0"}), 0); // there is none
    // The second view is there, but a number is no message for it: the answer is 0, and both views
    // stay locked.
    EXPECT_EQ(ask({"1", "1"}), 0);
    EXPECT_TRUE(views[0]->locked && views[1]->locked);
    ask({"1", "locked", "0"});
    EXPECT_TRUE(views[0]->locked && !views[1]->locked);
    ask({"locked", "0"});
    EXPECT_FALSE(views[0]->locked || views[1]->locked);
    EXPECT_EQ(object_method(p, "getnthview"_sym, 1L), views[1]);
    // Indices count from 0, so with two views 1 is the last.
    EXPECT_EQ(object_method(p, "getnthview"_sym, 2L), nullptr);
}

TEST_F(PatcherView, TellsItsBoxesThatItsDesktopWindowIsMadeAnew) {
    _jpatcher* const p = new_patcher();
    new_box(p, "viewbox", R"({"id": "own"})");
    _patcherview* const view = show(p);
    heard();
    object_method(view, "recreate_invis"_sym);
    // What is expected hangs on whether show() left the view visible, since a view that isn't has
    // nothing to take back. The second half makes it visible first and so hears both messages.
    EXPECT_EQ(heard(), view->visible ? "own patcherview_invis" : "");
    object_attr_setchar(view, "visible"_sym, 1);
    heard();
    object_method(view, "recreate_invis"_sym);
    object_method(view, "recreate_vis"_sym);
    EXPECT_EQ(heard(), "own patcherview_invis\nown patcherview_vis");
}

TEST_F(PatcherView, ShowsHowFarALongTaskOfABoxIs) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "viewbox", R"({"patching_rect": [10, 10, 100, 30]})");
    _patcherview* const view = show(p);
    const auto bar = [&]() -> juce::ProgressBar* {
        for (juce::Component* const each : view->canvas->boxComponentFromBox(box)->getChildren())
            if (auto* const found = dynamic_cast<juce::ProgressBar*>(each))
                return found;
        return nullptr;
    };
    // Stopping comes before any start and has to do nothing.
    object_method(box, "stopprogress"_sym);
    // Starts again while a bar is already there, and ends with -1, which lies outside 0 to 100.
    // Each start has to leave a bar in the box, and the single stop below has to remove it.
    for (const long percent : {0L, 50L, -1L}) {
        object_method(box, "startprogress"_sym, percent);
        ASSERT_NE(bar(), nullptr);
    }
    EXPECT_TRUE(
        view->canvas->boxComponentFromBox(box)->getLocalBounds().contains(bar()->getBounds()));
    EXPECT_FALSE(bar()->getBounds().isEmpty());
    object_method(box, "stopprogress"_sym);
    EXPECT_EQ(bar(), nullptr);
}

TEST_F(PatcherView, PutsBoxesAndCordEndsOnTheSamePixelsAtEveryZoom) {
    _jpatcher* p = new_patcher();
    // Negative and odd places, since these are where rounding could differ between boxes and
    // cords.
    _jbox* from = add(p, "from", -33, -17);
    _jbox* to = add(p, "to", 41, 57);
    _jpatchline* line = connect(from, 1, to, 0);
    _patcherview* view = show(p);
    long count = 0;
    const long* percents = nullptr;
    patcherview_get_zoomtable(view, &count, &percents);
    ASSERT_EQ(count, 9);
    for (long i = 0; i < count; ++i) {
        SCOPED_TRACE(percents[i]);
        const double zoom = (double)percents[i] / 100;
        patcherview_set_zoomfactor(view, zoom);
        ZoomController& places = view->canvas->getZoomController();
        // The canvas's zero stays at world pixel 32768 at each zoom, which leaves room for places
        // to the left and above.
        EXPECT_EQ(places.canvasToWorld(0, 0), juce::Point<int>(32768, 32768));
        // The corner of the component: 7 units beyond the box on each side, so -33 - 7 = -40 and
        // -17 - 7 = -24.
        const juce::Point<int> corner = places.canvasToWorld(-40, -24);
        EXPECT_EQ(view->canvas->boxComponentFromBox(from)->getPosition(), corner);
        // The end of the cord is the middle of the port, as both are drawn.
        _rect port;
        jbox_ioplacement(from, view, 1, &port, nullptr, 1);
        double x, y;
        jpatchline_getstartpoint(line, &x, &y);
        const double boxleft = places.canvasToWorld(-33, -17).x - 32768;
        // The port's place counts from the box, whose left edge was already rounded to a pixel,
        // while the cord's start is reckoned from the canvas. Rounding alone moves them apart by
        // half a pixel at most; 0.51 leaves a little for floating point.
        EXPECT_NEAR(boxleft + (port.x + port.width / 2) * zoom, x * zoom, 0.51);
        double back, ignored;
        view->canvas->worldToCanvas(corner.x, corner.y, back, ignored);
        // Half a pixel is 0.5 / zoom on the canvas, so the way back is less exact the smaller the
        // zoom: at 0.25 it may be off by 2.04.
        EXPECT_NEAR(back, -40, 0.51 / zoom);
    }
}

TEST_F(PatcherView, RoundsHalvesOneWayOnBothSidesOfTheOrigin) {
    // The expected pixel is the floor of position * zoom + 0.5. At 1.25, -2 gives -2.5 and so -2,
    // while 2 gives 2.5 and so 3. The two stay 5 pixels apart; rounding away from zero would give
    // 6 and change distances across the origin.
    const struct {
        double zoom, position;
        int pixel;
    } places[] = {
        {0.25, 2, 1},     {0.25, -2, 0}, {0.25, 6, 2},   {0.25, -6, -1},  {0.5, 1, 1},
        {0.5, -1, 0},     {0.5, -3, -1}, {0.75, 2, 2},   {0.75, 6, 5},    {0.75, -6, -4},
        {0.75, -33, -25}, {1, -33, -33}, {1, 2.5, 3},    {1, -2.5, -2},   {1.25, 2, 3},
        {1.25, -2, -2},   {1.5, 1, 2},   {1.5, -1, -1},  {1.5, -33, -49}, {2, -33, -66},
        {3, 0.5, 2},      {3, -0.5, -1}, {4, -33, -132},
    };
    _patcherview* view = show(new_patcher());
    for (const auto& place : places) {
        SCOPED_TRACE(testing::Message() << place.position << " at " << place.zoom);
        patcherview_set_zoomfactor(view, place.zoom);
        const juce::Point<int> pixel =
            view->canvas->getZoomController().canvasToWorld(place.position, place.position);
        EXPECT_EQ(pixel, juce::Point<int>(32768 + place.pixel, 32768 + place.pixel));
    }
}

TEST_F(PatcherView, PaintsBoxesFarToTheLeftAndAbove) {
    _jpatcher* p = new_patcher();
    add(p, "near", 10, 10, ", \"color\": [1, 0, 0, 1]");
    _jbox* far = add(p, "far", -9000, -8500, ", \"color\": [1, 0, 0, 1]");
    // Far out of reach on the right; it must not disturb where the others are placed.
    add(p, "lost", 1e12, 10);
    _patcherview* view = show(p);
    for (const double zoom : {4.0, 16.0, 1.0}) {
        SCOPED_TRACE(zoom);
        patcherview_set_zoomfactor(view, zoom);
        view->canvas->scrollTo(-9000, -8500, false);
        // The box's corner is scrolled to the view's corner, so this is 5 units into the box:
        // pixel 20 at a zoom of 4, 80 at 16 and 5 at 1.
        const int inside = (int)(5 * zoom);
        EXPECT_EQ(paint(view).getPixelAt(inside, inside), juce::Colours::red);
        double x, y;
        view->canvas->componentPositionToCanvas(*view->canvas, 0, 0, x, y);
        EXPECT_EQ(x, -9000);
        EXPECT_EQ(y, -8500);
        // 10 units into the far box: the mouse has to find it at the same place where it is
        // painted.
        press(view, -8990, -8490);
        release(view, -8990, -8490);
        EXPECT_EQ(view->canvas->getFocusBox(), far);
    }
}

TEST_F(PatcherView, GivesTheMouseToTheBoxesOfALockedView) {
    _jpatcher* p = new_patcher();
    add(p, "a", 10, 10);
    add(p, "b", 100, 10, ", \"ignoreclick\": 1");
    _patcherview* view = show(p);
    patcherview_set_zoomfactor(view, 2);
    // The box that was added last is told first.
    EXPECT_EQ(heard(), "b newpatcherview\na newpatcherview\nb patcherview_vis\na patcherview_vis");
    move(view, 20, 15);
    press(view, 20, 15, juce::ModifierKeys::leftButtonModifier | juce::ModifierKeys::shiftModifier);
    // Places are given on the canvas and told from the box's corner, whatever the zoom: 200 - 10 =
    // 190 and 5 - 10 = -5, outside the box.
    drag(view, 200, 5); // the box keeps the mouse that was pressed on it
    release(view, 200, 5);
    EXPECT_EQ(heard(), "a mouseenter 10 5 0\na focusgained\na mousedown 10 5 18\n"
                       "a mousedrag 190 -5 18\na mouseup 190 -5 18");
    const juce::KeyPress keys[] = {{'x', {}, 'x'}, juce::KeyPress(juce::KeyPress::upKey)};
    for (const juce::KeyPress& key : keys)
        EXPECT_TRUE(view->canvas->keyPressedFromContentComponent(key));
    EXPECT_EQ(heard(), "a key 120 0 120\na key -9 0 30");
    // Also while mapping begins by what it does, and when the release was lost.
    press(view, 20, 15);
    object_method(view, "mappingenabled"_sym, 1L, "key"_sym, nullptr);
    heard();
    release(view, 20, 15);
    // The release reaches the box although mapping began in between. Its last number is 16 with
    // the button alone, against 18 with Shift above and 0 below, where no button is down any more.
    EXPECT_EQ(heard(), "a mouseup 10 5 16");
    object_method(view, "mappingenabled"_sym, 0L, nullptr, nullptr);
    press(view, 20, 15);
    heard();
    // A move without buttons while the box still holds the mouse: the view takes it for the
    // release that it missed.
    move(view, 20, 15);
    EXPECT_EQ(heard(), "a mouseup 10 5 0");
    press(view, 110, 15); // nobody there
    release(view, 110, 15);
    EXPECT_EQ(heard(), "a focuslost");
    press(view, 20, 15);
    release(view, 20, 15);
    patcherview_set_locked(view, 0);
    heard();
    // The loss of focus on unlocking is not told at once but by the message loop, so that has to
    // run first.
    juce::MessageManager::getInstance()->runDispatchLoopUntil(10);
    EXPECT_EQ(heard(), "a focuslost");
    press(view, 20, 15);
    release(view, 20, 15);
    EXPECT_EQ(heard(), "");
    EXPECT_TRUE(patcherview_isboxselected(view, box_named(p, "a")));
    // The box is selected at this point, so the first click with Shift takes it out and the second
    // puts it back.
    for (const bool selected : {false, true}) { // with Shift one less, or one more
        press(view, 20, 15,
              juce::ModifierKeys::leftButtonModifier | juce::ModifierKeys::shiftModifier);
        release(view, 20, 15);
        EXPECT_EQ(patcherview_isboxselected(view, box_named(p, "a")), selected);
    }
    // Whoever edits reaches every box.
    for (const char* attribute : {"ignoreclick", "hidden"}) {
        patcherview_deselectall(view);
        // Undoes the round before, so that in the second one "hidden" alone stands in the way.
        object_attr_setchar(box_named(p, "b"), "ignoreclick"_sym, 0);
        object_attr_setchar(box_named(p, "b"), gensym(attribute), 1);
        press(view, 110, 15);
        release(view, 110, 15);
        EXPECT_TRUE(patcherview_isboxselected(view, box_named(p, "b"))) << attribute;
    }
}

TEST_F(PatcherView, IsToldToBoxesThatAreMadeWhileItIsOpen) {
    _jpatcher* p = new_patcher();
    _patcherview* view = show(p);
    add(p, "a", 10, 10);
    EXPECT_EQ(heard(), "a newpatcherview\na patcherview_vis");
    patcherview_set_visible(view, 0);
    _jbox* const hidden = add(p, "b", 100, 10, ", \"text\": \"long\", \"fixwidth\": 1");
    EXPECT_EQ(heard(), "a patcherview_invis\nb newpatcherview");
    // While the view is invisible the text is left for later, and the flag goes when the view is
    // shown. The box hears of the view at once, but of its visibility just then.
    EXPECT_TRUE(hidden->state & jboxstate_textdeferred);
    patcherview_set_visible(view, 1);
    EXPECT_FALSE(hidden->state & jboxstate_textdeferred);
    EXPECT_EQ(heard(), "b patcherview_vis\na patcherview_vis");
    // One that closes it at once: whoever made the box still gets it.
    EXPECT_NE(add(p, "c", 10, 100, ", \"hint\": \"newpatcherview close\""), nullptr);
    sched_dequeue();
    EXPECT_EQ(linklist_getsize(p->views), 0);
    // The two lines are 17 and 18 characters long with their line ends, 35 together. What the box
    // hears after them is left open.
    EXPECT_EQ(heard().substr(0, 35), "c newpatcherview\nc patcherview_vis\n");
}

TEST_F(PatcherView, SurvivesWhatBoxesDoInTheirMessages) {
    _jpatcher* p = new_patcher();
    _jbox* box = add(p, "a", 10, 10, ", \"hint\": \"die\"");
    _patcherview* view = show(p);
    move(view, 20, 15);
    press(view, 20, 15);
    drag(view, 25, 15);
    release(view, 25, 15);
    // The box goes during the press, so the drag and the release find the view without it; no
    // "mousedrag" may be heard.
    EXPECT_EQ(view->canvas->boxComponentFromBox(box), nullptr);
    EXPECT_EQ(heard().find("mousedrag"), std::string::npos);
    object_free(p); // takes its views along
}

// Whoever called the view may still ask it something until the queue runs.
TEST_F(PatcherView, AnswersNothingOnceItsPatcherIsGone) {
    _jpatcher* p = new_patcher();
    // Taken now, because p can't be followed any more once the box has freed the patcher.
    symbol* const id = p->patcherid;
    add(p, "a", 10, 10, ", \"hint\": \"patcherview_notify_locked free\"");
    _patcherview* view = show(p);
    // The box hears of this change and frees the patcher while the setter is still at work. The
    // view itself lasts until the queue runs, so the calls from here to sched_dequeue() go to a
    // view without patcher.
    patcherview_set_locked(view, 0);
    ASSERT_EQ(jpatcher_frompatcherid(id), nullptr);
    atom values[4];
    for (atom& a : values)
        atom_setlong(&a, 1);
    long count = 0;
    symbol** names = nullptr;
    object_attr_getnames(view, &count, &names);
    EXPECT_GT(count, 30);
    for (long i = 0; i < count; ++i) {
        SCOPED_TRACE(names[i]->name);
        // Sets and gets whatever attributes the view names. There is nothing to expect of the
        // values; the calls have to return.
        object_attr_setvalueof(view, names[i], 4, values);
        long given = 0;
        atom* atoms = nullptr;
        object_attr_getvalueof(view, names[i], &given, &atoms);
        sysmem_freeptr(atoms);
    }
    sysmem_freeptr(names);
    // Values that the message would hardly give, to show that it leaves them alone.
    double x = -7, y = -7;
    object_method(view, "screentocanvas"_sym, 1L, 1L, &x, &y);
    EXPECT_EQ(x, -7);
    sched_dequeue();
}

TEST_F(PatcherView, MayEndItsPatcherWhileThatIsMade) {
    if (!runs_on_display())
        return;
    // The patcher is visible from the start, so its box hears "patcherview_vis" while the patcher
    // is still being made and frees it. The maker then has to return null and not a dead pointer.
    EXPECT_EQ(new_patcher(R"({"visible": 1, "boxes": [{"box": {"zubclass": "viewbox",
        "id": "a", "hint": "patcherview_vis free"}}]})"),
              nullptr);
    sched_dequeue();
}

TEST_F(PatcherView, ClosesThoughItsPatcherGoesWithTheLastMessage) {
    _jpatcher* p = new_patcher();
    symbol* const id = p->patcherid;
    _jbox* const box = new_box(p, "newobj", R"({"id": "obj-1", "text": "active"})");
    receiver* const last = receiver_new("last");
    outlet_add(jbox_getoutlet(box, 0), last);
    _patcherview* view = show(p);
    ::heard();
    object_method(view, "activate"_sym, 1L);
    // Set after the first message, so it is the 0 told by the closing view that frees the patcher,
    // while the view is itself being freed.
    receiver_react(last, [p] { object_free(p); });
    object_free(view); // tells of the inactive window
    EXPECT_EQ(jpatcher_frompatcherid(id), nullptr);
    // The global heard() with what receivers got, not the fixture's own with what boxes got.
    EXPECT_EQ(::heard(), "last: int 1\nlast: int 0");
    sched_dequeue();
    object_free(last);
}

TEST_F(PatcherView, SurvivesWhatListenersDo) {
    struct listener {
        object header;
        void* last;
    };
    zubclass* c = class_new("boxfreer", nullptr, nullptr, sizeof(listener), nullptr, ATYPE_NOTHING);
    // A listener with another in last takes that one off the list and frees it; one without frees
    // the box. Both happen while the view is telling its listeners of the press.
    const auto hear = +[](listener* x, _patcherview* view, _jbox* box, _pt, long) {
        if (!x->last)
            return object_free(box);
        jpatcher_removeboxlistener(view->patcher, x->last);
        object_free(x->last);
        x->last = nullptr;
        return 0L;
    };
    class_addmethod(c, (method)hear, "boxmousedown", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    _jpatcher* p = new_patcher();
    _jbox* box = add(p, "a", 10, 10);
    _patcherview* view = show(p);
    listener* listeners[3];
    for (listener*& x : listeners) {
        x = (listener*)object_alloc(c);
        jpatcher_addboxlistener(p, x);
    }
    // The third is to be freed by the first, hence the loop at the end cleans up two.
    listeners[0]->last = listeners[2];
    heard();
    press(view, 20, 15);
    release(view, 20, 15);
    EXPECT_EQ(view->canvas->boxComponentFromBox(box), nullptr);
    // The box got the focus but no "mousedown", as it was freed before the press could be passed
    // on to it.
    EXPECT_EQ(heard(), "a focusgained");
    for (int i = 0; i < 2; ++i) {
        jpatcher_removeboxlistener(p, listeners[i]);
        object_free(listeners[i]);
    }
}

TEST_F(PatcherView, FadesOutAPictureOfAFreedBox) {
    if (!runs_on_display())
        return;
    _jpatcher* p = new_patcher();
    _jbox* box = add(p, "a", 10, 10);
    add(p, "b", 100, 10);
    _patcherview* view = show(p);
    view->canvas->addToDesktop(0);
    view->canvas->setVisible(true);
    BoxComponent* const component = view->canvas->boxComponentFromBox(box);
    // The box has to be painted once, or there would be no picture of it to fade.
    ASSERT_TRUE(wait_until([&] { return component->hasPainted(); }));
    const juce::Component* const layer = component->getParentComponent();
    object_free(box);
    // The component of b and the picture that stands in for a; when that has faded, b's alone is
    // left.
    EXPECT_EQ(layer->getNumChildComponents(), 2);
    EXPECT_TRUE(wait_until([&] { return layer->getNumChildComponents() == 1; }));
}

// What is selected in one layout is pointed out in the other.
TEST_F(PatcherView, MarksWhatTheOtherLayoutSelects) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher();
    atom box;
    atom_setobj(&box, add(p, "a", 40, 40, ", \"presentation\": 1"));
    _patcherview *const hand = show(p), *const other = show(p);
    for (_patcherview* view : {hand, other})
        patcherview_set_locked(view, 0);
    patcherview_set_presentation(hand, 1);
    // Two pixels above the box's top at 40 and within its width from 40 to 90, so the ring around
    // it changes this pixel while the box itself doesn't reach it.
    const auto ring = [other] { return paint(other).getPixelAt(60, 38).getARGB(); };
    const juce::uint32 before = ring();
    object_attr_setvalueof(hand, "selectedboxes"_sym, 1, &box);
    EXPECT_NE(ring(), before);
    // While it is moved there, it stays marked.
    object_notify(hand, "startmoveboxes"_sym, nullptr);
    // Waits long enough to show that the mark does not go by itself during the move. It has to go
    // after "endmoveboxes", in its own time, which is why that is waited for.
    juce::MessageManager::getInstance()->runDispatchLoopUntil(700);
    EXPECT_NE(ring(), before);
    object_notify(hand, "endmoveboxes"_sym, nullptr);
    EXPECT_TRUE(wait_until([&] { return ring() == before; }));
}

TEST_F(PatcherView, OpensSubpatchersBesideTheirParent) {
    if (!runs_on_display())
        return;
    _jpatcher* const outer = new_patcher(R"({"rect": [100, 100, 300, 200], "boxes": [
        {"box": {"zubclass": "newobj", "text": "p inner", "patcher": {"rect": [0, 0, 250, 150]}}}]})");
    auto* const inner = (_jpatcher*)jbox_getobject((_jbox*)outer->boxes->head->thing);
    const auto open = [](_jpatcher* p) {
        object_method(p, "vis"_sym);
        _rect r{};
        patcherview_get_rect(jpatcher_get_firstview(p), &r);
        return juce::Rectangle<double>(r.x, r.y, r.width, r.height);
    };
    // The outer one has to be opened first, since the inner one is placed by it. As written the
    // two rectangles overlap from (100, 100) to (250, 150), so the inner one can't just stay where
    // its file has it.
    const auto around = open(outer), inside = open(inner);
    EXPECT_FALSE(inside.isEmpty());
    EXPECT_FALSE(around.intersects(inside)) << inside.toString();
}

// Joins the ids in the order in which the view gives them, so tests check the order of selection
// too; nothing selected gives an empty string.
static std::string selected(_patcherview* view, const char* attribute = "selectedboxes") {
    long count = 0;
    atom* atoms = nullptr;
    object_attr_getvalueof(view, gensym(attribute), &count, &atoms);
    std::string ids;
    for (long i = 0; i < count; ++i)
        ids += std::string(((_jbox*)atom_getobj(atoms + i))->id->name) + " ";
    if (atoms)
        sysmem_freeptr(atoms);
    return ids;
}

TEST_F(PatcherView, SelectsWhatItsLayoutShows) {
    _jpatcher* p = new_patcher();
    atom boxes[] = {{}, {}, {}};
    atom_setobj(boxes, add(p, "a", 10, 10));
    atom_setobj(boxes + 1, add(p, "b", 10, 50, ", \"presentation\": 1"));
    atom_setobj(boxes + 2, add(p, "c", 10, 90));
    _jpatchline* line = connect((_jbox*)atom_getobj(boxes), 0, (_jbox*)atom_getobj(boxes + 1), 0);
    _patcherview* view = show(p);
    patcherview_set_locked(view, 0);
    object_attr_setvalueof(view, "selectedboxes"_sym, 3, boxes);
    EXPECT_EQ(selected(view), "a b c ");
    // Setting the attribute replaces the selection, while the call after it adds to it: b and c
    // keep their places, are not taken twice, and a goes to the end.
    object_attr_setvalueof(view, "selectedboxes"_sym, 2, boxes + 1);
    EXPECT_EQ(selected(view), "b c ");
    patcherview_addboxestoselection(view, 3, boxes);
    EXPECT_EQ(selected(view), "b c a ");
    atom cord;
    atom_setobj(&cord, line);
    patcherview_addlinestoselection(view, 1, &cord);
    EXPECT_EQ(view->canvas->lineselectcount(), 1);

    atom few[2];
    atom* array = few;
    long count = 2;
    // An array given by the caller is not enlarged: with room for 2 and 3 boxes selected the
    // answer is -1.
    EXPECT_EQ(view->canvas->getSelectedBoxes(&count, &array, 0, 0), -1);

    patcherview_set_presentation(view, 1);
    // Of the three just b is in the presentation. The others leave the selection with the change
    // of layout, and so does the cord.
    EXPECT_EQ(selected(view), "b ");
    EXPECT_EQ(view->canvas->lineselectcount(), 0);
    patcherview_set_locked(view, 1);
    EXPECT_EQ(selected(view), "");
}

TEST_F(PatcherView, TellsOnceOfAllBoxesThatAreSelectedOrNoLonger) {
    _jpatcher* p = new_patcher();
    atom boxes[] = {{}, {}, {}};
    for (int i = 0; i < 3; ++i)
        atom_setobj(boxes + i, add(p, std::string(1, (char)('a' + i)).c_str(), 10, 40 * i));
    _patcherview* view = show(p);
    patcherview_set_locked(view, 0);
    void* client = listen_to(view);
    const auto select = [&](int from, int count) {
        object_attr_setvalueof(view, "selectedboxes"_sym, count, boxes + from);
        return changed(); // the last one is the setter's own
    };
    EXPECT_EQ(select(0, 2), "selectedboxes fonttarget selectedboxes ");
    // The same boxes again: nothing has changed, so the setter's own notice is all that comes.
    EXPECT_EQ(select(0, 2), "selectedboxes ");
    // One box leaves and another enters, yet both are told of together in a single notice.
    EXPECT_EQ(select(1, 2), "selectedboxes fonttarget selectedboxes ");
    EXPECT_EQ(selected(view), "b c ");

    // One that goes because of the news is not selected any more.
    select(0, 0);
    // Frees the third box at the first notice, while the setter is still selecting all three.
    // Afterwards the selection must not hold the dead one.
    s_react = [&] { object_free(atom_getobj(boxes + 2)); };
    select(0, 3);
    EXPECT_EQ(selected(view), "a b ");

    patcherview_set_zoomfactor(view, 2);
    EXPECT_EQ(changed(), "visiblecanvasrect zoomfactor ");
    object_free(client);
}

TEST_F(PatcherView, SurvivesAClientThatFreesItWhenTheSelectionChanges) {
    const struct {
        const char* name;
        // Plain function pointers, so the lambdas get what they work on as arguments.
        void (*change)(_patcherview* view, _jbox* box, _jpatchline* line);
        bool whole; // the patcher goes, too
    } cases[] = {
        {"select",
         [](_patcherview* view, _jbox*, _jpatchline*) {
             object_attr_setvalueof(view, "selectedboxes"_sym, 0, nullptr);
         },
         true},
        {"deselect all",
         [](_patcherview* view, _jbox*, _jpatchline*) { patcherview_deselectall(view); }, true},
        {"present",
         [](_patcherview* view, _jbox*, _jpatchline*) { patcherview_set_presentation(view, 1); },
         true},
        {"lock", [](_patcherview* view, _jbox*, _jpatchline*) { patcherview_set_locked(view, 1); },
         true},
        {"free a box", [](_patcherview*, _jbox* box, _jpatchline*) { object_free(box); }, true},
        {"free a cord", [](_patcherview*, _jbox*, _jpatchline* line) { object_free(line); }, true},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        _jpatcher* p = new_patcher();
        symbol* const id = p->patcherid;
        _jbox *a = add(p, "a", 10, 10), *b = add(p, "b", 10, 50);
        _jpatchline* line = connect(a, 0, b, 0);
        _patcherview* view = show(p);
        patcherview_set_locked(view, 0);
        atom boxes[2], cord;
        atom_setobj(boxes, a);
        atom_setobj(boxes + 1, b);
        atom_setobj(&cord, line);
        patcherview_addboxestoselection(view, 2, boxes);
        patcherview_addlinestoselection(view, 1, &cord);
        void* client = listen_to(view);
        bool freed = false;
        // Passes over notices of other attributes by setting itself again, and frees at the first
        // one whose name holds "selected". changed() empties the record each time, so old names
        // don't count.
        const std::function<void()> react = [&] {
            if (changed().find("selected") == std::string::npos) {
                s_react = react;
                return;
            }
            freed = true;
            object_free(each.whole ? (void*)p : view);
        };
        changed();
        s_react = react;
        each.change(view, a, line);
        // The reaction refers to locals of this round, so it must not be left for a later notice.
        s_react = nullptr;
        EXPECT_TRUE(freed);
        // The client was attached to a view that is gone by now, and still has to be freed by the
        // test.
        object_free(client);
        sched_dequeue(); // a patcher whose box or cord went waits for that
        if (each.whole) {
            EXPECT_EQ(jpatcher_frompatcherid(id), nullptr);
        }
    }
}

TEST_F(PatcherView, MayLoseAllPatchersAroundABoxThatGoes) {
    // Goes both ways in turn: the patcher deletes the box by message, or the box is freed
    // directly.
    for (const bool deleted : {false, true}) {
        _jpatcher* const outer = new_patcher(R"({"boxes": [{"box": {"zubclass": "newobj",
            "id": "holder", "text": "p inside", "patcher": {"fileversion": 1, "boxes": []}}}]})");
        symbol* const id = outer->patcherid;
        auto* const inner = (_jpatcher*)jbox_get_object(box_named(outer, "holder"));
        ASSERT_TRUE(jpatcher_is_patcher(inner));
        _jbox* const box = add(inner, "a", 10, 10);
        _patcherview* const view = show(inner);
        patcherview_set_locked(view, 0);
        atom selected;
        atom_setobj(&selected, box);
        patcherview_addboxestoselection(view, 1, &selected);
        void* const client = listen_to(view);
        // Frees the outermost patcher, and with it the inner one, its view and the box that is
        // just going.
        s_react = [=] { object_free(outer); };
        if (deleted)
            object_method(inner, "deleteobj"_sym, box);
        else
            object_free(box);
        // Empty again, which proves that the reaction ran.
        EXPECT_FALSE(s_react);
        sched_dequeue();
        EXPECT_EQ(jpatcher_frompatcherid(id), nullptr);
        object_free(client);
        s_react = nullptr;
    }
}

TEST_F(PatcherView, ScrollsOverAllBoxesAndKeepsThePlaceWhenTheyGrowToTheLeft) {
    _jpatcher* p = new_patcher();
    _jbox* box = add(p, "a", 10, 10);
    _patcherview* view = show(p, 200, 100);
    PatcherViewport& viewport = view->canvas->getViewport();
    viewport.setViewPosition(50, 50, 0);
    // The one box ends at 60 by 30 and fits into 200 by 100, so the view has to return to the
    // origin.
    viewport.constrainVisibleArea();
    EXPECT_EQ(viewport.getViewPosition(), juce::Point<int>()); // all is seen already

    _jbox* far = add(p, "far", 900, 700);
    jbox_set_hidden(far, 1);
    // The size of the content is brought up to date by the message loop, not by the change itself.
    juce::MessageManager::getInstance()->runDispatchLoopUntil(1);
    EXPECT_LT(view->canvas->getContentComponent().getWidth(), 900);
    patcherview_set_locked(view, 0); // now it is there
    EXPECT_GT(view->canvas->getContentComponent().getWidth(), 900);
    const _rect there{900, 700, 50, 20};
    object_method(view, "scrollviewtoshow"_sym, &there, 0L);
    _rect seen = view->canvas->getVisibleCanvasRect();
    EXPECT_LE(seen.x, 900);
    EXPECT_GE(seen.x + seen.width, 950);
    const _rect outside{-300, 10, 50, 20};
    jbox_set_patching_rect(box, &outside);
    // The content has grown by room on the left. The view's position in pixels has to move along,
    // so that the same part of the canvas stays in sight.
    EXPECT_EQ(view->canvas->getVisibleCanvasRect().x, seen.x);
    object_free(far);
    juce::MessageManager::getInstance()->runDispatchLoopUntil(1);
    EXPECT_EQ(view->canvas->getVisibleCanvasRect().x, seen.x); // its room stays while it is seen
    // Away from the empty room, which is then given up at the next turn of the loop.
    view->canvas->scrollTo(0, 0, false);
    juce::MessageManager::getInstance()->runDispatchLoopUntil(1);
    EXPECT_LT(view->canvas->getContentComponent().getWidth(), 900);
}

TEST_F(PatcherView, MakesRoomForBoxesThatMoveOnlyWhereTheyGo) {
    _jpatcher* p = new_patcher();
    _jbox* box = add(p, "a", 5, 10);
    _patcherview* view = show(p, 200, 100);
    patcherview_set_locked(view, 0);
    const juce::Component& content = view->canvas->getContentComponent();
    const int width = content.getWidth();
    // While boxes are being moved, room is made just on the side they go to. The box stands 5 from
    // the left edge, so any margin added there would show in the width.
    view->canvas->setMovingBoxes(true);
    const _rect below{5, 400, 50, 20};
    jbox_set_patching_rect(box, &below);
    EXPECT_GT(content.getHeight(), 400);
    EXPECT_EQ(content.getWidth(), width);
    view->canvas->setMovingBoxes(false);
}

TEST_F(PatcherView, ScrollsOverNoRoomThatNothingNeedsAnyMore) {
    _jpatcher* p = new_patcher();
    _jbox* box = add(p, "a", 10, 10);
    _patcherview* view = show(p, 200, 100);
    patcherview_set_locked(view, 0);
    const juce::Component& content = view->canvas->getContentComponent();
    const auto settle = [] { juce::MessageManager::getInstance()->runDispatchLoopUntil(1); };
    const _rect before = box->patching_rect, huge{10, 10, 50, 1e6};
    jbox_set_patching_rect(box, &huge);
    EXPECT_GT(content.getHeight(), 1e5);
    jbox_set_patching_rect(box, &before);
    settle();
    // Back to the size of the view: the room for the huge box is not kept once the box is small
    // again and the loop has run.
    EXPECT_LE(content.getHeight(), 100);

    const _rect there{900, 700, 50, 20};
    jbox_set_patching_rect(box, &there);
    // The view now looks at the place of the one box there is, which is then freed.
    object_method(view, "scrollviewtoshow"_sym, &there, 0L);
    object_free(box);
    settle();
    EXPECT_LE(content.getWidth(), 200); // an empty canvas has nothing to stay at
}

TEST_F(PatcherView, LosesItsScrollBarsWhenAllFitsAgain) {
    _jpatcher* p = new_patcher();
    add(p, "corner", 130, 65);
    // Ends at 210 by 115, beyond the view of 200 by 100, so there is something to scroll to.
    _jbox* const far = add(p, "far", 160, 95);
    _patcherview* view = show(p, 200, 100);
    patcherview_set_locked(view, 0);
    PatcherViewport& viewport = view->canvas->getViewport();
    view->canvas->scrollTo(10, 10, false);
    ASSERT_EQ(viewport.getViewPosition(), juce::Point<int>(10, 10));
    object_free(far);
    juce::MessageManager::getInstance()->runDispatchLoopUntil(1);
    patcherview_set_locked(view, 1);
    EXPECT_EQ(viewport.getViewPosition(), juce::Point<int>());
    // What is left ends at 180 by 85 and fits, though bars thicker than 20 or 15 pixels would
    // cover some of it. Bars must not stay merely because of the room they take themselves.
    EXPECT_EQ(viewport.getMaximumVisibleWidth(), 200);
    EXPECT_EQ(viewport.getMaximumVisibleHeight(), 100);
}

TEST_F(PatcherView, ScrollsToWhatScrollBarsCoverThatStay) {
    m_obj_init();
    constexpr char mode[] = "scrollbarmode";
    void* const settings = "zub"_sym->thing;
    // The settings object is shared beyond this test, so its value is kept and put back at the
    // end.
    const long before = object_attr_getlong(settings, gensym(mode));
    object_attr_setlong(settings, gensym(mode), 1);
    _jpatcher* p = new_patcher();
    add(p, "low", 20, 71);
    _patcherview* view = show(p, 200, 100);
    const PatcherViewport& viewport = view->canvas->getViewport();
    // The box ends at 91, so all of it would fit into the height of 100 if no bar lay over the
    // bottom.
    ASSERT_LE(viewport.getViewedComponent()->getHeight(), 100);
    view->canvas->scrollTo(0, 50, false);
    EXPECT_GT(viewport.getViewPositionY(), 0);
    // The view goes down just until the lower edge of the content is free of the bar, not the 50
    // that were asked for.
    EXPECT_EQ(viewport.getViewArea().getBottom(), viewport.getViewedComponent()->getHeight());
    object_attr_setlong(settings, gensym(mode), before);
}

// As when all boxes come back that were packed.
TEST_F(PatcherView, ScrollsToWhatIsLargerThanItselfOnlyFromElsewhere) {
    _jpatcher* p = new_patcher();
    add(p, "a", 20, 20);
    add(p, "far", 900, 900);
    _patcherview* view = show(p, 200, 100);
    const _rect all{20, 20, 850, 850};
    // The rectangle reaches from 20 to 870. From 0 and 300 the view already shows a good part of
    // it and stays. From 850 just the last 20 units are in sight, so it goes to the beginning at
    // 20.
    const struct { double from, to; } cases[] = {{0, 0}, {300, 300}, {850, 20}};
    for (const auto& [from, to] : cases) {
        SCOPED_TRACE(from);
        view->canvas->scrollTo(from, from, false);
        object_method(view, "scrollviewtoshow"_sym, &all, 0L);
        EXPECT_EQ(view->canvas->getVisibleCanvasRect().y, to);
    }
}

TEST_F(PatcherView, StaysWhereItIsWhenItsPlaceIsWrittenBack) {
    _jpatcher* p = new_patcher();
    add(p, "far", 900, 900);
    _patcherview* view = show(p);
    patcherview_set_zoomfactor(view, 1.5);
    view->canvas->scrollTo(100, 200, false);
    ASSERT_TRUE(object_attr_getchar(view, "hashorizscroll"_sym));
    // Writes back three times what was just read. A small error in place or zoom would add up here
    // and carry the zoom away from 1.5.
    for (int i = 0; i < 3; ++i) {
        long count = 0;
        atom* atoms = nullptr;
        object_attr_getvalueof(view, "visiblecanvasrect"_sym, &count, &atoms);
        object_attr_setvalueof(view, "visiblecanvasrect"_sym, count, atoms);
        sysmem_freeptr(atoms);
        EXPECT_NEAR(patcherview_get_zoomfactor(view), 1.5, 1e-6);
    }
    for (const char* bar : {"hashorizscroll", "hasvertscroll"}) {
        object_attr_setchar(view, gensym(bar), 0);
        EXPECT_FALSE(object_attr_getchar(view, gensym(bar))) << bar;
        object_attr_setchar(view, gensym(bar), 1);
        EXPECT_TRUE(object_attr_getchar(view, gensym(bar))) << bar;
    }
}

TEST_F(PatcherView, ScrollsBySteps) {
    _jpatcher* p = new_patcher();
    _jbox* box = add(p, "a", 10, 10);
    add(p, "far", 2900, 700);
    _patcherview* view = show(p, 200, 100);
    PatcherViewport& viewport = view->canvas->getViewport();
    // Glides there in 200 milliseconds. Until then getViewPositionX() gives the aim and
    // getViewPosition() where the view is now.
    viewport.setViewPosition(1000, 100, 200);
    EXPECT_EQ(viewport.getViewPositionX(), 1000); // where it is going
    EXPECT_EQ(viewport.getViewPosition().x, 0);
    const _rect outside{-300, 10, 50, 20};
    // Makes room on the left in the middle of the glide. Both the present place and the aim have
    // to shift with it, or the view would end 300 or more too far to the left.
    jbox_set_patching_rect(box, &outside);
    double x, y;
    view->canvas->componentPositionToCanvas(*view->canvas, 0, 0, x, y);
    EXPECT_EQ(x, 0);
    juce::Thread::sleep(200);
    // Called by hand, since no message loop runs here; the time of the glide has passed, so one
    // call has to bring it to its end.
    viewport.timerCallback();
    view->canvas->componentPositionToCanvas(*view->canvas, 0, 0, x, y);
    EXPECT_EQ(x, 1000);
    EXPECT_EQ(y, 100);

    // Two pixels over 200 milliseconds make steps that round to nothing, so the glide must not
    // wait for them.
    const juce::Point<int> near = viewport.getViewPosition() + juce::Point<int>(2, -1);
    viewport.setViewPosition(near.x, near.y, 200); // less than a pixel at a time
    viewport.timerCallback();
    EXPECT_EQ(viewport.getViewPosition(), near);
}

TEST_F(PatcherView, ScrollsByArrowKeysOnlyWhenTheUserWantsIt) {
    struct application {
        object ob;
        long arrowkeys;
    };
    zubclass* const c =
        class_new("testsettings", nullptr, nullptr, sizeof(application), nullptr, 0);
    class_addattr(c, attr_offset_new("arrowkeysscrollpatcher", "long"_sym, 0, nullptr, nullptr,
                                     offsetof(application, arrowkeys)));
    class_register("nobox"_sym, c);
    auto* const settings = (application*)object_alloc(c);
    // Puts a settings object of its own in place of the program's, with the one attribute that is
    // looked up. The old one is put back before this one is freed.
    void* const before = std::exchange("zub"_sym->thing, settings);
    _jpatcher* p = new_patcher();
    add(p, "far", 900, 700);
    PatcherViewport& viewport = show(p, 200, 100)->canvas->getViewport();
    // Unwanted comes first: once the view has scrolled, its position stays above 0 and could no
    // longer show that a key did nothing.
    for (const bool wanted : {false, true}) {
        settings->arrowkeys = wanted;
        EXPECT_EQ(viewport.keyPressed(juce::KeyPress(juce::KeyPress::downKey)), wanted);
        juce::MessageManager::getInstance()->runDispatchLoopUntil(1);
        EXPECT_EQ(viewport.getViewPositionY() > 0, wanted);
    }
    "zub"_sym->thing = before;
    object_free(settings);
}

TEST_F(PatcherView, ClosesItsPatcherWithTheLastView) {
    _jpatcher* p = new_patcher();
    symbol* const id = p->patcherid;
    _patcherview* first = show(p);
    _patcherview* second = show(p);
    object_method(first, "close"_sym);
    sched_dequeue();
    // Looked up by id, as p itself may not be followed if the patcher should be gone. With one
    // view left it has to be there still.
    ASSERT_EQ(jpatcher_frompatcherid(id), p);
    object_method(second, "close"_sym);
    sched_dequeue();
    EXPECT_EQ(jpatcher_frompatcherid(id), nullptr);
}

TEST_F(PatcherView, ClosesWithAllOthersOfItsPatcher) {
    _jpatcher* p = new_patcher();
    symbol* const id = p->patcherid;
    show(p);
    show(p);
    typedmess(p, "wclose"_sym, 0, nullptr);
    // The views are gone as soon as the message returns, while the patcher waits for the queue.
    EXPECT_EQ(linklist_getsize(p->views), 0);
    sched_dequeue();
    EXPECT_EQ(jpatcher_frompatcherid(id), nullptr);
}

TEST_F(PatcherView, ScrollsNoFartherThanWholeNumbersGo) {
    _jpatcher* p = new_patcher();
    _jbox* const box = add(p, "obj-1", 0, 0);
    _patcherview* view = show(p);
    const juce::Component& content = view->canvas->getContentComponent();
    const _rect rect{-1e10, -1e300, 2e10, 2e300};
    jbox_set_patching_rect(box, &rect);
    // The content may be cut to what whole numbers hold, but has to stay above 4194304 pixels each
    // way and still be painted.
    EXPECT_GT(content.getWidth(), 1 << 22);
    EXPECT_GT(content.getHeight(), 1 << 22);
    paint(view);
    patcherview_set_rect(view, &rect);
    EXPECT_EQ(view->canvas->getWidth(), 16384);
}

// "view boxnotify redraw" reaches it from a message box.
TEST_F(PatcherView, IsToldOfChangesByCodeAlone) {
    _jpatcher* const p = new_patcher();
    _patcherview* const view = show(p);
    for (const char* const notice : {"patchernotify", "boxnotify", "linenotify"}) {
        atom atoms[3];
        // A notice from code carries pointers; here it comes with words alone, and with one, two
        // or three of them. The view has to take none of it as real: even "free" must leave it
        // with its patcher.
        atom_setsym(atoms, gensym(notice));
        atom_setsym(atoms + 1, "free"_sym);
        atom_setsym(atoms + 2, "verse"_sym);
        for (const long count : {1, 2, 3})
            object_method_typed(p, "view"_sym, count, atoms, nullptr);
        EXPECT_EQ(view->patcher, p);
    }
}

// Another view goes on showing it.
TEST_F(PatcherView, TellsTheBoxUnderThePointerThatItGoes) {
    _jpatcher* const p = new_patcher();
    new_box(p, "viewbox", R"({"id": "obj-1", "patching_rect": [10, 10, 50, 20]})");
    // A first view that stays, so that the box outlives the second and has to be told that the
    // pointer left it.
    show(p);
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 1);
    move(view, 20, 15);
    heard();
    object_free(view);
    EXPECT_NE(heard().find("obj-1 mouseleave"), std::string::npos);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
