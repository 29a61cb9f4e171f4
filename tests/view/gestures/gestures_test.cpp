// What the hands do on an unlocked canvas: each gesture is tried with its undo step.
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/cords/probes.h"
#include "patcher/patcher.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/menus/jmenu.h"
#include "view/boxes/BoxComponent.h"
#include "view/boxes/BoxScalingComponent.h"
#include "view/cords/PatchlineComponent.h"
#include "view/gestures/SizeBoxes.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/boxlists.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/jpatchline.h"
#include "zub/keys.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/typedmess.h"

#include <cmath>
#include <cstdlib>
#include <functional>
#include <random>
#include <set>
#include <tuple>
#include <utility>

namespace {

// Both masks contain the left button, because they take the place of the default flags in click
// and the drag helpers and are not added to them.
constexpr int shift = juce::ModifierKeys::leftButtonModifier | juce::ModifierKeys::shiftModifier;
constexpr int ctrl = juce::ModifierKeys::leftButtonModifier | juce::ModifierKeys::ctrlModifier;

// The fixture shows a patcher with the boxes a, b and c and plays the mouse and keys on its view.
// Places are given in canvas units at each zoom, so one set of numbers serves the whole file. A
// test calls start first, or sets p and view itself, because the helpers work on these members.
class Gestures : public ViewTest {
protected:
    // A lookup now answers with the key's own name and 0 for success, so texts don't change with
    // the language of the machine. The pointer that was there is kept for TearDown.
    void SetUp() override {
        ViewTest::SetUp();
        // The keys of the names, in place of a language.
        before = std::exchange(g_upcalls.localize_lookupstring,
                               [](symbol*, symbol* key, const char** text) -> long {
                                   *text = key->name;
                                   return 0;
                               });
    }
    void TearDown() override {
        // The table is global, so without this line the lookup above would go on answering in
        // tests of other fixtures.
        g_upcalls.localize_lookupstring = before;
        ViewTest::TearDown();
    }

    // ZUB_TEST_ZOOM: nothing depends on it.
    static double usual_zoom() {
        // Without the variable the zoom is 1. With it the value has to be a number above 0: atof
        // gives 0 for other text, and several tests divide by the zoom to turn pixels into canvas
        // units.
        const char* const asked = getenv("ZUB_TEST_ZOOM");
        return asked ? atof(asked) : 1;
    }
    // Builds a new patcher and view at each call and points p, view, a, b and c to them, so a loop
    // can begin each pass afresh. Pointers to boxes or cords that a test took before the call
    // belong to the earlier patcher.
    void start(double zoom = usual_zoom(), bool presentation = false, bool subpatcher = false) {
        p = new_patcher();
        if (subpatcher) {
            // The outer patcher gets a box that holds another patcher, and p becomes the inner
            // one. All that follows, here and in the helpers, then happens inside.
            _jbox* const box =
                new_box(p, "newobj", R"({"text": "p inner", "patcher": {"boxes": []}})");
            p = (_jpatcher*)jbox_get_object(box);
        }
        // Tests count on these places. Each box is 50 by 20, so a covers 100 to 150 across and 100
        // to 120 down, b begins at 200, 200, and a frame from 60, 60 to 205, 205 meets both but
        // not c.
        a = add("a", 100, 100);
        b = add("b", 200, 200);
        c = add("c", 331, 93);
        view = show(p, 800, 600);
        patcherview_set_zoomfactor(view, zoom);
        patcherview_set_presentation(view, presentation);
        patcherview_set_locked(view, 0);
        // With either kind of snapping a dragged box could end beside the place that the mouse
        // asks for, and the exact numbers in the tests would not hold.
        view->gridsnap = view->objectsnap = 0;
        heard();
    }

    // The rectangle is the same in both layouts, so a test can expect the same numbers with and
    // without presentation. What is passed as more goes in behind the last rectangle and has to
    // begin with a comma to keep the JSON valid.
    _jbox* add(const std::string& id, int x, int y, const char* more = "") {
        const std::string place = std::to_string(x) + ", " + std::to_string(y) + ", 50, 20]";
        return new_box(p, "viewbox",
                       (R"({"id": ")" + id + R"(", "patching_rect": [)" + place +
                        R"(, "presentation": 1, "presentation_rect": [)" + place + more + "}")
                           .c_str());
    }

    // Leaves the button down, so that a test can look at the unfinished gesture, go on with drag
    // or press Escape. The caller has to release it.
    void drag_from(double x, double y, double tox, double toy,
                   int flags = juce::ModifierKeys::leftButtonModifier) {
        move(view, x, y);
        press(view, x, y, flags);
        // A stop halfway makes it two drag events, as a gesture that jumps to its end in one would
        // not show whether the steps add up. From 120, 110 to 160, 310 it lies at 140, 210.
        drag(view, (x + tox) / 2, (y + toy) / 2);
        drag(view, tox, toy);
    }
    // The whole gesture with its release, after which the tests look for its undo step.
    void drag_all_the_way(double x, double y, double tox, double toy,
                          int flags = juce::ModifierKeys::leftButtonModifier) {
        drag_from(x, y, tox, toy, flags);
        release(view, tox, toy);
    }
    // The move comes first, so the canvas has seen the mouse arrive before the button goes down.
    // Nothing is dragged between press and release.
    void click(double x, double y, int flags = juce::ModifierKeys::leftButtonModifier) {
        move(view, x, y);
        press(view, x, y, flags);
        release(view, x, y);
    }
    // Hands the key straight to the canvas, so no window needs the keyboard focus. The result
    // tells whether the canvas used the key.
    bool type(const juce::KeyPress& key) {
        return view->canvas->keyPressedFromContentComponent(key);
    }
    // Sends the command by its name and without arguments, as a message to the view. The answer is
    // dropped, so a test has to look at the effect.
    void run(const char* command) {
        atom answer;
        object_method_typed(view, gensym(command), 0, nullptr, &answer);
    }

    // Joins the ids in the order in which the canvas lists its selection, so "ab" and "ba" are
    // different results. The ids of these boxes are single letters, which lets tests take the
    // length as the number of boxes. No selection gives an empty string.
    std::string selected() const {
        std::string ids;
        for (const _jbox* box : view->canvas->getSelection())
            ids += box->id->name;
        return ids;
    }
    // Reads the rectangle of the layout that the view shows. The result is "gone" when no box has
    // the id, and also when the view has no rectangle for it. The format keeps six significant
    // digits, so tiny rounding errors don't show; tests that need the exact value read
    // patching_rect.
    std::string place_of(const char* id) const {
        _rect r{};
        _jbox* const box = jpatcher_getboxfromid(p, gensym(id));
        if (!box || jbox_get_rect_for_view(box, view, &r))
            return "gone";
        char text[100];
        snprintf(text, sizeof text, "%g %g %g %g", r.x, r.y, r.width, r.height);
        return text;
    }
    void* controller() const { return jpatcher_get_controller(p); }
    // Empty when there is nothing to undo. Tests use that after an undo to show that the gesture
    // made a single step, and after a cancelled gesture to show that it made none.
    std::string undo_name() const { return jpatchercontroller_topundoname(controller()); }
    // A cord that was dropped on nothing can stay in the list for a while with one end missing, so
    // the length of the list would be too much. Each cord adds 1 if it has both boxes and 0
    // otherwise.
    long cords() const { // but not those that retreat
        long count = 0;
        for (const linklistelem* e = p->lines->head; e; e = e->next)
            count += ((const _jpatchline*)e->thing)->box1 && ((const _jpatchline*)e->thing)->box2;
        return count;
    }
    long boxes() const { return linklist_getsize(p->boxes); }
    // The middle of a port in canvas units: jbox_ioplacement gives its rectangle relative to the
    // box, and the corner of the box is added. That corner comes from patching_rect, so the point
    // is right in the patching layout and not in presentation.
    _pt port(_jbox* box, long index, bool outlet) const {
        _rect r{};
        jbox_ioplacement(box, nullptr, index, &r, nullptr, outlet);
        return {box->patching_rect.x + r.x + r.width / 2,
                box->patching_rect.y + r.y + r.height / 2};
    }
    // At a time when only a click on a port can be meant for it.
    void pull(_pt from, _pt to) { drag_all_the_way(from.x, from.y, to.x, to.y); }

    // What SetUp found in the table. Some tests have a local variable of the same name, which
    // hides this one there.
    decltype(g_upcalls.localize_lookupstring) before = nullptr;
    _jpatcher* p = nullptr;
    _patcherview* view = nullptr;
    _jbox *a = nullptr, *b = nullptr, *c = nullptr;
};

} // namespace

TEST_F(Gestures, SelectWithClicksAndAFrame) {
    start();
    click(110, 110);
    EXPECT_EQ(selected(), "a");
    click(210, 210, shift);
    EXPECT_EQ(selected(), "ab");
    click(110, 110); // a member: alone after the release
    EXPECT_EQ(selected(), "a");
    // Shift toggles: b joins a, then a leaves, and b remains.
    click(210, 210, shift);
    click(110, 110, shift);
    EXPECT_EQ(selected(), "b");
    // No box lies at 20, 20, and a click on nothing empties the selection.
    click(20, 20);
    EXPECT_EQ(selected(), "");

    // The frame reaches only 5 units into b, whose corner is at 200, 200. Touching a box is enough
    // to select it.
    drag_from(60, 60, 205, 205);
    EXPECT_EQ(selected(), "ab");
    // The frame shrinks to end before b, so b has to leave again: the selection follows the frame
    // and doesn't just grow.
    drag(view, 160, 140);
    EXPECT_EQ(selected(), "a"); // while it is drawn
    // Escape ends the frame while the button is still down, and the release that follows must not
    // select again.
    type(juce::KeyPress(juce::KeyPress::escapeKey));
    EXPECT_EQ(selected(), "");
    release(view, 160, 140);
    click(110, 110);
    // With Shift the frame toggles what it meets. The selected a leaves and b joins.
    drag_all_the_way(60, 60, 205, 205, shift); // the other way round
    EXPECT_EQ(selected(), "b");
    // Selecting changes nothing in the patcher, so none of the above may leave an undo step.
    EXPECT_EQ(undo_name(), "");
}

TEST_F(Gestures, PutANewBoxIntoTheSelectedCord) {
    start();
    m_obj_init(); // which makes the preferences
    // With this preference on, a new box is put into the selected cord. It is set back to 0 right
    // after the key, before the checks, because preferences outlast the test.
    preferences_setlong("patchingmechanics", 1);
    atom cord;
    atom_setobj(&cord, connect(a, 0, b, 0));
    // The canvas takes its cords as a count and an array of atoms, hence the single atom around
    // the cord.
    view->canvas->setSelectedLines(1, &cord);
    type(juce::KeyPress('N', juce::ModifierKeys::shiftModifier, 'N'));
    preferences_setlong("patchingmechanics", 0);
    std::string cords;
    // Gives each cord a word: "in" leads from a to a box other than b, and "out" ends at b. A cord
    // that was left uncut between a and b would come out as "out" too and spoil the result.
    for (const linklistelem* e = view->patcher->lines->head; e; e = e->next) {
        const auto* const line = (_jpatchline*)e->thing;
        cords += line->box1 == a && line->box2 != b ? "in" : line->box2 == b ? "out" : "other";
    }
    // Either order will do, since the order of the cords in the list is not what is tested.
    EXPECT_TRUE(cords == "inout" || cords == "outin") << cords;
}

TEST_F(Gestures, HideTheSelectedCord) {
    start();
    _jpatchline* const line = connect(a, 0, b, 0);
    atom cord;
    atom_setobj(&cord, line);
    view->canvas->setSelectedLines(1, &cord);
    // Of the two commands only the one that would change something is enabled: "show" is off for a
    // visible cord, and after "hide" it is "hide" that is off.
    EXPECT_FALSE(object_commandenabled(view, "show"_sym));
    run("hide");
    EXPECT_FALSE(object_commandenabled(view, "hide"_sym));
    // Whether the cord is really out of sight is asked in the locked view.
    patcherview_set_locked(view, 1);
    EXPECT_FALSE(view->canvas->lineComponentFromLine(line)->isVisible());
    patcherview_set_locked(view, 0);
    // The cord is selected explicitly again after the lock and unlock, so "show" has something to
    // work on whatever became of the selection.
    view->canvas->setSelectedLines(1, &cord);
    run("show");
    EXPECT_FALSE(line->hidden);
    // The step to take back is "show", so the cord is hidden once more.
    run("undo");
    EXPECT_TRUE(line->hidden);
}

TEST_F(Gestures, ReadInTheMenuWhatUndoTakesBack) {
    // Both of these come before the command and the menu are made below.
    m_obj_init();
    jmenu_init();
    start();
    _jcommand* const undo = jcommand_new("undo"_sym, "Undo"_sym, "view"_sym, nullptr, nullptr,
                                         nullptr, nullptr, nullptr, 0, 0, nullptr, nullptr, nullptr,
                                         nullptr, nullptr, nullptr, 0, nullptr);
    atom name;
    atom_setsym(&name, undo->name);
    // A menu with one item, which names its command by the symbol "undo".
    t_jmenu* const menu = jmenu_new("undotest"_sym, "Edit"_sym, nullptr, nullptr, nullptr, nullptr,
                                    nullptr, nullptr, 0, 0, 1, &name);
    atom box, hint;
    atom_setobj(&box, a);
    atom_setsym(&hint, "new"_sym);
    // Changing an attribute through the controller and not on the box itself is what records a
    // step to undo.
    jpatchercontroller_setattr(controller(), 1, &box, "hint"_sym, -1, 1, &hint);
    // The command is queried before the text is read. The item was made with the plain "Undo" and
    // has to carry the name of the step by then.
    EXPECT_TRUE(object_commandenabled(view, undo->name));
    EXPECT_STREQ(jmenuitem_text(menu->items->front()), "Undo Change Setting");
    // The menu goes before the command that its item refers to.
    jmenu_free(menu);
    object_free(undo);
}

TEST_F(Gestures, LeaveALockedBackgroundAlone) {
    start();
    jbox_set_background(b, 1);
    run("selectall");
    // Each pass sends "lockbackground" once and the command toggles, so the background is locked
    // in the first pass and free again in the second.
    for (const bool locked : {true, false}) {
        run("lockbackground");
        // In the first pass all three were selected, and locking drops b, which leaves a and c.
        // The second pass comes after a click on nothing, so there the count is 0.
        EXPECT_EQ(selected().size(), locked ? 2 : 0) << "keys would move it";
        run("selectall");
        EXPECT_EQ(selected().size(), locked ? 2 : 3);
        // This frame covers all three boxes, so a missing one is missing because of the lock.
        drag_all_the_way(60, 60, 400, 300);
        EXPECT_EQ(selected().size(), locked ? 2 : 3);
        // The point is in b. While the background is locked, this counts as a click on nothing and
        // clears the selection.
        click(210, 210);
        EXPECT_EQ(selected(), locked ? "" : "b");
        view->canvas->selectIds({"a"_sym, "b"_sym}); // as scripts and undo do
        EXPECT_EQ(selected(), locked ? "a" : "ba");
        click(20, 20);
        // The click at 20, 20 set the point from which space is opened, and all three boxes lie
        // beyond it. A drag by 10 would take b from 200 to 210, which may happen only with the
        // background unlocked.
        view->canvas->handle_scale_menu(BoxScalingComponent::OPEN_SPACE);
        drag_all_the_way(25, 25, 35, 25);
        EXPECT_EQ(place_of("b"), locked ? "200 200 50 20" : "210 200 50 20");
        // Ends the opening of space and leaves nothing selected for the next pass.
        click(5, 5);
    }
    // The third toggle locks the background again.
    run("lockbackground");
    // The point is in a whether or not it has moved: at first it covers 100 to 150, and after two
    // moves by 10 it covers 120 to 170.
    click(130, 110);
    // The selected box goes into the locked background, and so it can't stay selected.
    run("includebg");
    EXPECT_EQ(selected(), "");
}

TEST_F(Gestures, MoveWhatIsSelectedAtEveryZoomInBothLayouts) {
    for (const double zoom : {0.25, 0.5, 1.0, 1.5, 4.0})
        for (const bool presentation : {false, true}) {
            SCOPED_TRACE(std::to_string(zoom) + (presentation ? " presented" : ""));
            start(zoom, presentation);
            click(120, 110);
            click(220, 210, shift);
            press(view, 120, 112);
            // Two pixels on the screen at each zoom: 8 units at 0.25 and half a unit at 4. The
            // distance that makes a drag is measured in pixels, so this small one must leave the
            // box in place.
            drag(view, 120 + 2 / zoom, 112); // not yet a drag
            EXPECT_EQ(place_of("a"), "100 100 50 20");
            // The drag goes too far and comes back. The result counts from the press to the
            // release, which is 40 across and 20 down, so the detour must leave no trace.
            drag(view, 180, 140);
            drag(view, 160, 132);
            release(view, 160, 132);
            EXPECT_EQ(place_of("a"), "140 120 50 20");
            EXPECT_EQ(place_of("b"), "240 220 50 20");
            EXPECT_EQ(place_of("c"), "331 93 50 20");
            EXPECT_EQ(selected(), "ab");
            // Two boxes were moved and there were several drag events, yet there is one step. The
            // empty name after the undo below confirms it.
            EXPECT_EQ(undo_name(), "saveboxrects");
            jpatchercontroller_undo(controller());
            EXPECT_EQ(place_of("a"), "100 100 50 20");
            EXPECT_EQ(place_of("b"), "200 200 50 20");
            EXPECT_EQ(undo_name(), "");
            jpatchercontroller_redo(controller());
            EXPECT_EQ(place_of("b"), "240 220 50 20");
        }
}

TEST_F(Gestures, LeaveUndoToSelectWhatItTouchesWhenUnlocked) {
    for (const bool locked : {false, true}) {
        start();
        // The press is on a box that wasn't selected, which selects it, and the drag moves it by
        // 40, 20.
        drag_all_the_way(120, 110, 160, 130);
        patcherview_set_locked(view, locked);
        // The controller is told which view the undo belongs to, so that it can select there what
        // it touches. The pointer is taken back afterwards, since it should hold for this one
        // undo.
        jpatchercontroller_setpatcherview(controller(), view);
        jpatchercontroller_undo(controller());
        jpatchercontroller_setpatcherview(controller(), nullptr);
        EXPECT_EQ(place_of("a"), "100 100 50 20");
        // In a locked view the box goes back to its place all the same but doesn't get selected.
        EXPECT_EQ(selected(), locked ? "" : "a");
    }
}

TEST_F(Gestures, EndWhereTheButtonIsReleased) {
    for (const bool presentation : {false, true})
        for (const bool moved : {false, true}) {
            SCOPED_TRACE(std::to_string(presentation) + std::to_string(moved));
            start(usual_zoom(), presentation);
            // The release lies 60, 30 from the press and ends the move there. The last drag event
            // was at another place, or there was none at all, so the release itself has to move
            // the box.
            press(view, 120, 110);
            if (moved)
                drag(view, 150, 120);
            release(view, 180, 140);
            EXPECT_EQ(place_of("a"), "160 130 50 20");
            jpatchercontroller_undo(controller());
            EXPECT_EQ(place_of("a"), "100 100 50 20");
        }
}

// At each zoom, in both layouts, also in a subpatcher and in a second view of the same patcher.
TEST_F(Gestures, WorkWhereverBoxesAreShown) {
    // One view on a patcher, a view on a patcher inside a box, and a second view on a patcher that
    // already has one.
    enum place { alone, inside, again };
    for (const double zoom : {0.25, 0.75, 1.0, 2.0})
        for (const bool presentation : {false, true})
            for (const place where : {alone, inside, again}) {
                SCOPED_TRACE(std::to_string(zoom) + (presentation ? " presented " : " ") +
                             std::to_string(where));
                start(zoom, presentation, where == inside);
                // For a second view the first one is kept here, and view is set to the new one.
                // All helpers then act on the new view, and the first serves for comparison.
                _patcherview* const other = where == again ? view : nullptr;
                if (other) {
                    view = show(p, 500, 400);
                    patcherview_set_zoomfactor(view, zoom);
                    patcherview_set_presentation(view, presentation);
                    patcherview_set_locked(view, 0);
                    // Snapping is set for each view, so what start did for the first one has to be
                    // repeated.
                    view->gridsnap = view->objectsnap = 0;
                }
                // Takes one gesture back and expects the patcher as start left it, with nothing
                // more to undo. So each gesture has to be exactly one step, and the next one
                // begins from the same state.
                const auto undone = [&](const char* name) {
                    // A copy may be recorded under either name, so "Duplicate" is accepted beside
                    // the one asked for.
                    EXPECT_TRUE(undo_name() == name || undo_name() == "Duplicate") << undo_name();
                    jpatchercontroller_undo(controller());
                    EXPECT_EQ(place_of("a"), "100 100 50 20");
                    EXPECT_EQ(place_of("b"), "200 200 50 20");
                    EXPECT_EQ(boxes(), 3);
                    EXPECT_EQ(cords(), 0);
                    EXPECT_EQ(undo_name(), "");
                };

                drag_all_the_way(60, 60, 205, 205);
                EXPECT_EQ(selected(), "ab");
                if (other) {
                    EXPECT_TRUE(other->canvas->getSelection().empty()); // each view has its own
                }
                // A key moves the boxes by one canvas unit whatever the zoom, hence 201 in each
                // pass.
                type(juce::KeyPress(juce::KeyPress::rightKey));
                EXPECT_EQ(place_of("b"), "201 200 50 20");
                undone("saveboxrects");

                click(120, 110);
                // Ctrl makes the drag a copy: a stays where it is and a fourth box appears.
                drag_all_the_way(120, 110, 160, 310, ctrl);
                EXPECT_EQ(boxes(), 4);
                undone("dup");

                // The handles belong to a selected box and are made by a message that is still
                // waiting after the click. Without running the loop the drag would find no handle
                // at the corner.
                click(120, 110);
                juce::MessageManager::getInstance()->runDispatchLoopUntil(1); // its handles appear
                drag_all_the_way(100, 120, 80, 150);                          // bottom left
                _rect sized{};
                jbox_get_rect_for_view(jpatcher_getboxfromid(p, "a"_sym), view, &sized);
                // At a small zoom one pixel is several units, 4 at 0.25, so the dragged edge can
                // be off by that much. The right edge wasn't dragged and has to stay at exactly
                // 150.
                EXPECT_NEAR(sized.x, 80, 1 / zoom); // a pixel
                EXPECT_EQ(sized.x + sized.width, 150);
                undone("Size Object");

                // Ports are computed from the patching rectangles, so cords are tried in that
                // layout alone.
                if (!presentation) {
                    pull(port(a, 1, true), port(b, 0, false));
                    EXPECT_EQ(cords(), 1);
                    undone("connect");
                }

                click(220, 210);
                type(juce::KeyPress(juce::KeyPress::deleteKey));
                EXPECT_EQ(place_of("b"), "gone");
                jpatchercontroller_undo(controller());
                EXPECT_EQ(place_of("b"), "200 200 50 20");
            }
}

TEST_F(Gestures, TakeEverythingBackOnEscape) {
    start();
    _jpatchline* const line = connect(a, 0, b, 0);
    // Two bends at the same height give the cord a level piece from 130 to 210 at y = 150. The
    // segment gesture below takes hold of it at 160, 150.
    jpatchline_insertsegment(line, 0, 130, 150);
    jpatchline_insertsegment(line, 1, 210, 150);
    // Each entry begins a gesture and leaves the button down. The loop presses Escape before it
    // releases, and every gesture starts from what the one before it had to restore.
    const struct {
        const char* name;
        std::function<void()> begin;
    } gestures[] = {
        {"move", [&] { drag_from(120, 110, 300, 300); }},
        {"copy", [&] { drag_from(120, 110, 300, 300, ctrl); }},
        {"marquee", [&] { drag_from(60, 60, 205, 205); }},
        {"cord",
         [&] {
             drag_from(port(a, 1, true).x, port(a, 1, true).y, port(c, 0, false).x,
                       port(c, 0, false).y);
         }},
        {"segment", [&] { drag_from(160, 150, 160, 190); }},
    };
    for (const auto& each : gestures) {
        SCOPED_TRACE(each.name);
        each.begin();
        // Were the command carried out in the middle of a gesture, the boxes would be gone and the
        // count of 3 below would fail.
        run("clr"); // commands wait
        type(juce::KeyPress(juce::KeyPress::escapeKey));
        // Escape has ended the gesture by now, so this release must neither move nor connect
        // anything.
        release(view, 300, 300);
        EXPECT_EQ(place_of("a"), "100 100 50 20");
        EXPECT_EQ(boxes(), 3);
        // The cord made at the start is still the single whole one, also after the gesture that
        // was pulling a new cord.
        EXPECT_EQ(cords(), 1);
        // The piece had been dragged from 150 down to 190.
        EXPECT_EQ(line->trail->points[0].y, 150);
        EXPECT_EQ(undo_name(), "");
        EXPECT_FALSE(view->canvas->isMovingBoxes());
    }
}

TEST_F(Gestures, KeepDuplicatesInViewWhenAsked) {
    m_obj_init(); // which makes the preferences
    start();
    // A box this far away makes the canvas large enough to scroll to 1500, 1500.
    add("far", 3000, 3000);
    for (const bool kept : {false, true}) {
        SCOPED_TRACE(kept);
        preferences_setlong("constrainduplicates", kept);
        // The second pass begins where the first one scrolled to, so the view goes back for the
        // click to meet a.
        view->canvas->scrollTo(0, 0, false);
        click(120, 110);
        view->canvas->scrollTo(1500, 1500, false);
        run("dup");
        ASSERT_EQ(view->canvas->getSelection().size(), 1u);
        const _rect copy = view->canvas->getSelection()[0]->patching_rect;
        // The original is at 100, 100 and the view now begins near 1500. A copy beyond 1000 was
        // brought into view, and one below that was put near its original; the preference decides
        // which.
        EXPECT_EQ(copy.x > 1000, kept) << copy.x;
        EXPECT_EQ(copy.y > 1000, kept) << copy.y;
        // Removes the copy, so the second pass starts with the same boxes.
        jpatchercontroller_undo(controller());
    }
    // Preferences outlast the test, so the setting is put back.
    preferences_setlong("constrainduplicates", 0);
}

TEST_F(Gestures, CopyWithCtrlAndLeaveTheOriginals) {
    start();
    // Both ends of this cord are copied, so the cord is copied with them: 3 boxes become 5, and 1
    // cord becomes 2.
    connect(a, 0, b, 0);
    click(120, 110);
    click(220, 210, shift);
    drag_all_the_way(120, 110, 160, 310, ctrl);
    EXPECT_EQ(boxes(), 5);
    EXPECT_EQ(cords(), 2);
    EXPECT_EQ(place_of("a"), "100 100 50 20");
    const std::vector<_jbox*> copies = view->canvas->getSelection();
    ASSERT_EQ(copies.size(), 2u);
    // Takes the smaller y of the two copies, so it doesn't matter which one comes first. The mouse
    // went 200 down, which puts the copy of a at 300 and that of b at 400.
    double lowest = 1000;
    for (const _jbox* copy : copies)
        lowest = std::min(lowest, copy->patching_rect.y);
    EXPECT_EQ(lowest, 300);
    EXPECT_TRUE(undo_name() == "dup" || undo_name() == "Duplicate"); // with an interface file
    jpatchercontroller_undo(controller());
    EXPECT_EQ(boxes(), 3);
    EXPECT_EQ(cords(), 1);
    EXPECT_EQ(undo_name(), "");
}

TEST_F(Gestures, CopyInLineOnlyWhatWasPressed) {
    start();
    click(120, 110);
    // The selected box is a, but the press is on b, so b alone is copied. Shift keeps the copy to
    // the longer direction: of 5 across and 100 down the 5 is dropped, and the copy ends at 200,
    // 300.
    drag_all_the_way(220, 210, 225, 310, shift | juce::ModifierKeys::altModifier);
    EXPECT_EQ(boxes(), 4);
    const std::vector<_jbox*> copies = view->canvas->getSelection();
    ASSERT_EQ(copies.size(), 1u);
    EXPECT_EQ(copies[0]->patching_rect.x, 200);
    EXPECT_EQ(copies[0]->patching_rect.y, 300);
}

TEST_F(Gestures, SnapToOthersAndToTheGrid) {
    start();
    view->objectsnap = 1;
    click(120, 110);
    // One screen pixel in canvas units. The distances for snapping are meant in pixels, so the
    // test has to hold at each zoom it is run with.
    const double pixel = 1 / usual_zoom(), y = 210 - 3 * pixel;
    // The box is held 20, 10 from its corner, so without snapping it would be 3 pixels right of b
    // and 3 above. That is near enough to pull it to 200, 200 in both directions.
    drag_from(120, 110, 220 + 3 * pixel, y); // nearly in line with b
    EXPECT_EQ(place_of("a"), "200 200 50 20");
    // Seven pixels away the box still holds on across. Just the first four characters are
    // compared, which are the x.
    drag(view, 220 + 7 * pixel, y); // holds a little longer
    EXPECT_EQ(place_of("a").substr(0, 4), "200 ");
    // Twelve pixels are too far. The box lets go and is exactly where the mouse puts it, with
    // nothing left over from the snap.
    drag(view, 220 + 12 * pixel, y);
    EXPECT_EQ(a->patching_rect.x, 200 + 12 * pixel);
    release(view, 220 + 12 * pixel, y);

    view->objectsnap = 0;
    view->gridsnap = 1;
    p->gridsize[0] = p->gridsize[1] = 15;
    // The box is wherever the first half left it, so the next press is reckoned from its present
    // corner.
    const _rect before = a->patching_rect;
    drag_all_the_way(before.x + 20, before.y + 10, before.x + 60, before.y + 50);
    // A remainder of 0 says that the corner is on a line of the grid of 15, whichever line is
    // nearest.
    EXPECT_EQ(std::fmod(a->patching_rect.x, 15), 0);
    EXPECT_EQ(std::fmod(a->patching_rect.y, 15), 0);
}

TEST_F(Gestures, KeepToOneAxisWithShift) {
    start();
    press(view, 120, 110);
    drag(view, 190, 130);
    // The second press comes while the first drag is unfinished. That drag must leave nothing
    // behind: the result is 100 + 70 across, counted from the first place, and the smaller 20 down
    // is dropped because of Shift.
    press(view, 120, 110, shift); // whose release was lost
    drag(view, 190, 130);
    release(view, 190, 130);
    EXPECT_EQ(place_of("a"), "170 100 50 20");
}

TEST_F(Gestures, ConnectTheNearestPortThatFits) {
    start();
    const _pt from = port(a, 1, true), to = port(b, 0, false);
    // The release is 15 pixels beside the inlet and 10 above it, about 18 away in a straight line,
    // and still finds it.
    pull(from, {to.x + 15 / usual_zoom(), to.y - 10 / usual_zoom()}); // close enough
    ASSERT_EQ(cords(), 1);
    const auto* line = (const _jpatchline*)p->lines->head->thing;
    EXPECT_EQ(line->box1, a);
    EXPECT_EQ(line->outletnum, 1);
    EXPECT_EQ(line->box2, b);
    EXPECT_EQ(undo_name(), "connect");
    jpatchercontroller_undo(controller());
    EXPECT_EQ(cords(), 0);
    EXPECT_EQ(undo_name(), "");

    // Pulled the other way, the cord still runs from outlet to inlet: box1 is the box with the
    // outlet, not the one where the pull began.
    pull(port(c, 0, false), port(a, 0, true)); // from an inlet
    ASSERT_EQ(cords(), 1);
    line = (const _jpatchline*)p->lines->head->thing;
    EXPECT_EQ(line->box1, a);
    EXPECT_EQ(line->box2, c);

    // No port is near this point. The cord stays in the list without a box2 while it goes back, so
    // cords() doesn't count it.
    pull(port(a, 0, true), {500, 400}); // on nothing
    for (const linklistelem* e = p->lines->head; e; e = e->next)
        if (auto* const loose = (_jpatchline*)e->thing; !loose->box2) { // it has the whole way back
            // The cord hangs from the lower edge of a, at about 120, to 400. Its component has to
            // cover those 280 units, or the way back would be cut off. Components are measured in
            // pixels, hence the zoom.
            EXPECT_GT(view->canvas->lineComponentFromLine(loose)->getHeight(), 250 * usual_zoom());
        }
    // An outlet doesn't connect to an inlet of its own box, and the pull after this one repeats
    // the cord from a to c that exists already. Neither may add to the count.
    pull(port(a, 0, true), port(a, 0, false)); // on itself
    pull(port(a, 0, true), port(c, 0, false)); // once more
    EXPECT_EQ(cords(), 1);
}

// A click on an outlet leaves the cord in hand until a port is clicked.
TEST_F(Gestures, BendACordInHandAtEachClick) {
    m_obj_init(); // which makes the preferences
    // Picks up a cord from the second outlet of a by a click, with no drag. The mouse has to rest
    // on the port for a while before the click counts for the port.
    const auto take = [&] {
        const _pt from = port(a, 1, true);
        move(view, from.x, from.y);
        juce::Thread::sleep(310); // a click on a port that was passed by is meant for its box
        click(from.x, from.y);
    };
    for (const bool segmented : {true, false}) {
        SCOPED_TRACE(segmented ? "segmented" : "plain");
        start();
        preferences_setlong("segpatchcords", segmented);
        take();
        // With segments on, a click on the empty canvas makes a corner. In the plain pass it
        // doesn't, and no cord comes of it.
        click(300, 160);
        // The mouse slips 8, 5 between press and release. The corner belongs where the button went
        // down, at 400, 170.
        press(view, 400, 170);
        drag(view, 408, 175); // a hand that isn't still
        release(view, 408, 175);
        const _pt to = port(b, 0, false);
        click(to.x, to.y);
        // Put back before the checks, because the assertion below can leave the test early.
        preferences_setlong("segpatchcords", 0);
        ASSERT_EQ(cords(), segmented);
        if (!segmented)
            continue;
        // Looks the cord up each time, since undo and redo may leave another cord in its place. It
        // has to have exactly the two corners, at the places that were clicked.
        const auto has_corners = [&] {
            const _jpatchline* const line = jpatcher_getpatchline(p, a, 1, b, 0);
            return line && line->trail->count == 2 && line->trail->points[0].x == 300 &&
                   line->trail->points[0].y == 160 && line->trail->points[1].x == 400 &&
                   line->trail->points[1].y == 170;
        };
        EXPECT_TRUE(has_corners());
        jpatchercontroller_undo(controller());
        EXPECT_EQ(cords(), 0);
        EXPECT_EQ(undo_name(), "");
        // The corners are part of the recorded step, so redo has to bring them back and not a
        // straight cord.
        jpatchercontroller_redo(controller());
        EXPECT_TRUE(has_corners());

        preferences_setlong("segpatchcords", 1);
        take();
        click(300, 160);
        // Escape drops the cord in hand together with its first corner. The click on the inlet
        // then has nothing to connect, and the count stays at the cord that redo restored.
        type(juce::KeyPress(juce::KeyPress::escapeKey));
        click(to.x, to.y);
        preferences_setlong("segpatchcords", 0);
        EXPECT_EQ(cords(), 1);
    }
}

TEST_F(Gestures, GiveACordAnotherEnd) {
    start();
    _jpatchline* line = connect(a, 0, b, 0);
    // The colour and the wiretap with its number 7 are marks that the cord has to keep when its
    // end goes to another box.
    const _jrgba red{1, 0, 0, 1};
    jpatchline_setcolor(line, &red);
    jpatchline_addwiretap(line, 7, 1);
    atom cord;
    atom_setobj(&cord, line);
    view->canvas->setSelectedLines(1, &cord);
    // Looks for a point where the cord answers with handle 1, its end. The search goes from y =
    // 200 upwards, so it meets the handle near the inlet of b first. The result is 0, 0 if there
    // is none.
    const auto handle = [&] {
        for (double y = 200; y > 130; --y)
            for (double x = 100; x < 220; ++x)
                if (view->canvas->lineComponentFromLine(line)->getHandleAt({x, y}) == 1)
                    return _pt{x, y};
        return _pt{};
    };
    _pt end = handle();
    drag_from(end.x, end.y, port(c, 0, false).x, port(c, 0, false).y);
    EXPECT_NE(jpatcher_getpatchline(p, a, 0, b, 0), nullptr); // sounds until the release
    release(view, port(c, 0, false).x, port(c, 0, false).y);
    EXPECT_EQ(cords(), 1);
    // The cord at its new place is looked up by its ends and not taken from the old pointer. The
    // same is done again after each undo and redo.
    line = jpatcher_getpatchline(p, a, 0, c, 0);
    ASSERT_NE(line, nullptr);
    EXPECT_EQ(line->patchlinecolor.red, 1);
    EXPECT_NE(line->wiretap, nullptr);
    EXPECT_EQ(line->wiretap_id, 7);
    // The cord stays selected at its new place, so its handles are at hand for another drag.
    EXPECT_EQ(view->canvas->lineselectcount(), 1);
    jpatchercontroller_undo(controller());
    EXPECT_EQ(cords(), 1);
    EXPECT_EQ(jpatcher_getpatchline(p, a, 0, b, 0)->wiretap_id, 7);
    jpatchercontroller_redo(controller());
    line = jpatcher_getpatchline(p, a, 0, c, 0);
    ASSERT_NE(line, nullptr);
    EXPECT_EQ(line->patchlinecolor.red, 1);
    EXPECT_EQ(line->wiretap_id, 7);
    jpatchercontroller_undo(controller());

    // On its own port nothing happened; on nothing it is gone.
    line = jpatcher_getpatchline(p, a, 0, b, 0);
    ASSERT_NE(line, nullptr);
    atom_setobj(&cord, line);
    // The undo above put back the cord to b, and its handles show once it is selected, so it is
    // selected before the search.
    view->canvas->setSelectedLines(1, &cord);
    end = handle();
    // The end is taken away and brought back before the release. The very same cord has to be
    // there afterwards, with no step to undo.
    drag_from(end.x, end.y, 400, 400);
    drag(view, port(b, 0, false).x, port(b, 0, false).y);
    release(view, port(b, 0, false).x, port(b, 0, false).y);
    EXPECT_EQ(jpatcher_getpatchline(p, a, 0, b, 0), line);
    EXPECT_EQ(undo_name(), "");
    // Released on nothing, the cord is removed, and that is a step of its own.
    drag_all_the_way(end.x, end.y, 400, 400);
    EXPECT_EQ(cords(), 0);
    EXPECT_EQ(undo_name(), "removeline");
}

// Not even with the port beside it.
TEST_F(Gestures, ConnectNothingWhereACordIsAlready) {
    // This test sets up its own boxes in place of start, since it needs objects with two inlets
    // side by side.
    start_objects();
    p = new_patcher();
    a = new_box(p, "newobj", R"({"text": "swap", "patching_rect": [50, 50, 60, 22]})");
    b = new_box(p, "newobj", R"({"text": "swap", "patching_rect": [50, 200, 60, 22]})");
    view = show(p, 800, 600);
    patcherview_set_locked(view, 0);
    connect(a, 0, b, 0);
    // The same connection is tried in both directions. The pull must neither double the cord nor
    // slip over to the free inlet beside it.
    pull(port(a, 0, true), port(b, 0, false));
    pull(port(b, 0, false), port(a, 0, true));
    EXPECT_EQ(cords(), 1);
    EXPECT_EQ(undo_name(), "");
    // Asked for directly, the second inlet does get a cord.
    pull(port(a, 0, true), port(b, 1, false));
    EXPECT_EQ(cords(), 2);
}

// Each end of each cord, also to another port of the same box.
TEST_F(Gestures, BringACordToEveryOtherPort) {
    start_objects();
    p = new_patcher();
    const auto swap = [&](int x, int y) {
        const std::string place = std::to_string(x) + ", " + std::to_string(y);
        return new_box(p, "newobj",
                       (R"({"text": "swap", "patching_rect": [)" + place + ", 100, 22]}").c_str());
    };
    // Two boxes with two outlets each above two with two inlets each. The ports are numbered 0 to
    // 3 across a pair: the number halved gives the box, the remainder gives its port, so 3 is the
    // second port of the second box.
    const std::vector<_jbox*> above = {swap(50, 50), swap(250, 50)},
                              below = {swap(50, 250), swap(250, 250)};
    view = show(p, 800, 600);
    patcherview_set_locked(view, 0);
    for (int from = 0; from < 4; ++from)
        for (int to = 0; to < 4; ++to)
            for (int moved = 0; moved < 8; ++moved) { // the second four: its beginning
                SCOPED_TRACE(testing::Message() << from << " " << to << " " << moved);
                const bool end = moved < 4;
                // The end that isn't moved keeps its port. With from 0, to 1 and moved 6, the
                // beginning goes to outlet 2, and the cord should then lead from 2 to 1.
                const int other = moved % 4, newfrom = end ? from : other, newto = end ? other : to;
                const auto joined = [&](int outlet, int inlet) {
                    return jpatcher_getpatchline(p, above[(size_t)outlet / 2], outlet % 2,
                                                 below[(size_t)inlet / 2], inlet % 2);
                };
                atom cord;
                atom_setobj(&cord, connect(above[(size_t)from / 2], from % 2, below[(size_t)to / 2],
                                           to % 2));
                view->canvas->setSelectedLines(1, &cord);
                PatchlineComponent* const shown =
                    view->canvas->lineComponentFromLine((_jpatchline*)atom_getobj(&cord));
                const _pt port_before = end ? port(below[(size_t)to / 2], to % 2, false)
                                            : port(above[(size_t)from / 2], from % 2, true),
                          target = end ? port(below[(size_t)other / 2], other % 2, false)
                                       : port(above[(size_t)other / 2], other % 2, true);
                // Adds up every point within 30 units of the port that belongs to the wanted
                // handle, for its middle. The handle's number is 1 at the end of the cord and 0 at
                // its beginning, which is why it can be compared with a bool.
                _pt sum{};
                int count = 0;
                for (double y = -30; y <= 30; ++y)
                    for (double x = -30; x <= 30; ++x)
                        if (const _pt place{port_before.x + x, port_before.y + y};
                            shown->getHandleAt(place) == end) {
                            sum = {sum.x + place.x, sum.y + place.y};
                            ++count;
                        }
                pull({sum.x / count, sum.y / count}, target); // by the middle of its handle
                ASSERT_EQ(cords(), 1);
                EXPECT_NE(joined(newfrom, newto), nullptr);
                // Bringing an end back to its own port changes nothing and leaves no step, so
                // there is something to undo only if one of the ports is another.
                if (newfrom != from || newto != to) {
                    jpatchercontroller_undo(controller());
                    ASSERT_EQ(cords(), 1);
                    EXPECT_NE(joined(from, to), nullptr);
                }
                // Each case starts without cords, so the original one is removed here.
                object_free(joined(from, to)); // those that retreat stay a while
            }
}

// Clicks at random, on boxes, cords and nothing, with and without Shift, against what they mean.
TEST_F(Gestures, SelectAndDeleteJustWhatWasClicked) {
    // A fixed seed gives the same clicks in every run, so a failure can be repeated.
    std::mt19937 random(1);
    for (int round = 0; round < 40; ++round) {
        SCOPED_TRACE(round);
        start();
        const std::vector<_jbox*> boxes = {a, b, c, add("d", 100, 400)};
        const std::vector<_jpatchline*> lines = {connect(a, 0, b, 0), connect(a, 1, boxes[3], 0),
                                                 connect(c, 0, b, 0)};
        // The index is the same as for the clicks below: 0 to 3 are the boxes and 4 to 6 the
        // cords.
        const std::string names = "abcd123"; // boxes and cords
        std::set<char> meant;
        // What the view has selected, boxes by their ids and cords by their digits, as a set, so
        // that order plays no part.
        const auto chosen = [&] {
            std::set<char> all;
            for (const char name : selected())
                all.insert(name);
            for (size_t i = 0; i < lines.size(); ++i)
                if (view->canvas->lineComponentFromLine(lines[i])->isSelected())
                    all.insert(names[4 + i]);
            return all;
        };
        std::string clicks;
        for (int i = 0; i < 8; ++i) {
            const size_t which = random() % 8; // the last one: nothing
            const bool more = random() % 2;
            // An empty place, kept for the number 7. The others replace it by the middle of a box
            // or of a cord.
            _pt place{600, 20};
            if (which < 4) {
                const _rect& r = boxes[which]->patching_rect;
                place = {r.x + r.width / 2, r.y + r.height / 2};
            } else if (which < 7) {
                _pt begin, end;
                jpatchline_getstartpoint(lines[which - 4], &begin.x, &begin.y);
                jpatchline_getendpoint(lines[which - 4], &end.x, &end.y);
                place = {(begin.x + end.x) / 2, (begin.y + end.y) / 2};
            }
            click(place.x, place.y, more ? shift : juce::ModifierKeys::leftButtonModifier);
            clicks += std::string(more ? " +" : " ") + (which < 7 ? names[which] : '-');
            // The model of what a click means. Without Shift the set is emptied first, so the
            // clicked thing ends up alone. With Shift an insert that fails shows that it was in
            // the set, and it is taken out.
            if (!more)
                meant.clear();
            if (which < 7 && !meant.insert(names[which]).second)
                meant.erase(names[which]);
            ASSERT_EQ(chosen(), meant) << clicks;
        }
        type(juce::KeyPress(juce::KeyPress::deleteKey));
        // A box that was deleted is no longer found in the list and gives an index below 0. This
        // has to hold for exactly those that were meant.
        for (size_t i = 0; i < boxes.size(); ++i)
            EXPECT_EQ(linklist_objptr2index(p->boxes, boxes[i]) < 0, meant.contains(names[i]));
        // With nothing selected, Delete has nothing to remove, so no undo is asked for.
        if (!meant.empty())
            jpatchercontroller_undo(controller());
        // The local vector hides the method of the same name, hence this->. All cords have to
        // return as well, also those that went along with a deleted box.
        EXPECT_EQ(this->boxes(), 4);
        EXPECT_EQ(cords(), 3);
    }
}

TEST_F(Gestures, SizeABoxAndLeaveTheOtherEdge) {
    start();
    click(120, 110);
    juce::MessageManager::getInstance()->runDispatchLoopUntil(1); // its handles appear
    drag_all_the_way(100, 120, 80, 150);                          // bottom left
    // The left edge goes to 80 and the right one stays at 150, so the width is 70. The lower edge
    // goes to 150, so the height is 50.
    EXPECT_EQ(place_of("a"), "80 100 70 50");
    EXPECT_EQ(undo_name(), "Size Object");
    jpatchercontroller_undo(controller());
    EXPECT_EQ(place_of("a"), "100 100 50 20");
    // The undo changed the box, so its handles have to get their turn again before one of them is
    // grabbed.
    juce::MessageManager::getInstance()->runDispatchLoopUntil(1);
    // The mouse goes far past the right edge. The width stops at a minimum of at least 10, and the
    // right edge must not be pushed along.
    drag_all_the_way(100, 120, 300, 120); // no further than the class allows
    EXPECT_EQ(a->patching_rect.x + a->patching_rect.width, 150);
    EXPECT_GE(a->patching_rect.width, 10);
}

// Each by the same amount, from its own place and size, and only in the layout that is shown.
TEST_F(Gestures, SizeAllThatAreSelectedEachFromItsOwnRectangle) {
    // Each case drags one corner by 10 across and 20 down. With the upper left one, the first box
    // goes from 100 100 60 60 to 110 120 50 40, and the second from 300 200 100 40 to 310 220 90
    // 20.
    const struct {
        int across, down; // the corner of the first box that is dragged: -1 or 1
        const char *first, *second;
    } cases[] = {
        {-1, -1, "110 120 50 40", "310 220 90 20"},
        {1, -1, "100 120 70 40", "300 220 110 20"},
        {1, 1, "100 100 70 80", "300 200 110 60"},
        {-1, 1, "110 100 50 80", "310 200 90 60"},
    };
    const _rect places[] = {{100, 100, 60, 60}, {300, 200, 100, 40}}, elsewhere{20, 30, 70, 80};
    for (const bool presentation : {false, true}) {
        // The zoom is fixed at 1, because the expected numbers are whole pixels.
        start(1, presentation);
        // Picks the functions for the layout that is shown and the one that isn't, so the same
        // test can set both and later see that the hidden one was left alone.
        const auto shown = presentation ? jbox_set_presentation_rect : jbox_set_patching_rect;
        const auto hidden = presentation ? jbox_set_patching_rect : jbox_set_presentation_rect;
        const auto get_hidden = presentation ? jbox_get_patching_rect : jbox_get_presentation_rect;
        for (const int i : {0, 1}) {
            shown(i ? b : a, &places[i]);
            hidden(i ? b : a, &elsewhere);
        }
        const std::string other = place_of("c");
        for (const auto& each : cases) {
            SCOPED_TRACE(std::string(each.first) + (presentation ? " in presentation" : ""));
            // The second box is clicked first, which is why the selection reads "ba".
            click(350, 220);
            click(130, 130, shift);
            ASSERT_EQ(selected(), "ba");
            juce::MessageManager::getInstance()->runDispatchLoopUntil(1); // their handles appear
            // The first box has its middle at 130, 130 and is 60 wide and high, so its corners lie
            // 30 away in each direction.
            const double x = 130 + 30 * each.across, y = 130 + 30 * each.down;
            drag_all_the_way(x, y, x + 10, y + 20);
            EXPECT_EQ(place_of("a"), each.first);
            EXPECT_EQ(place_of("b"), each.second);
            EXPECT_EQ(place_of("c"), other);
            // In the other layout both boxes still have to be at the rectangle they were given at
            // the start.
            for (_jbox* const box : {a, b}) {
                _rect r{};
                get_hidden(box, &r);
                EXPECT_EQ(std::tie(r.x, r.y, r.width, r.height),
                          std::tie(elsewhere.x, elsewhere.y, elsewhere.width, elsewhere.height));
            }
            EXPECT_EQ(undo_name(), "Size Objects");
            jpatchercontroller_undo(controller());
            EXPECT_EQ(place_of("a"), "100 100 60 60");
            EXPECT_EQ(place_of("b"), "300 200 100 40");
        }
    }
}

TEST_F(Gestures, NudgeAndDeleteWithKeys) {
    start();
    click(120, 110);
    // Three presses in a row become one step, so a single undo goes back from 103 to 100.
    for (int i = 0; i < 3; ++i)
        type(juce::KeyPress(juce::KeyPress::rightKey));
    EXPECT_EQ(place_of("a"), "103 100 50 20");
    EXPECT_EQ(undo_name(), "saveboxrects");
    jpatchercontroller_undo(controller());
    EXPECT_EQ(place_of("a"), "100 100 50 20"); // one step for the run

    // Tab goes on to the next box, and so does the right arrow with Ctrl, which must not move the
    // box.
    type(juce::KeyPress(juce::KeyPress::tabKey));
    EXPECT_EQ(selected(), "b");
    type(juce::KeyPress(juce::KeyPress::rightKey, juce::ModifierKeys::ctrlModifier, 0));
    EXPECT_EQ(selected(), "c");

    connect(a, 0, c, 0);
    // Deleting c takes its cord along, and undo has to bring back both.
    type(juce::KeyPress(juce::KeyPress::deleteKey));
    EXPECT_EQ(place_of("c"), "gone");
    EXPECT_EQ(cords(), 0);
    EXPECT_EQ(selected(), "");
    jpatchercontroller_undo(controller());
    EXPECT_EQ(cords(), 1);
}

TEST_F(Gestures, UseKeysThatBoxesHear) {
    start();
    click(120, 110);
    // Gives the global outlet for keys a value, as if a box were listening. In an unlocked canvas
    // the arrow still has to move the selected box. The old value is put back before the check.
    const auto before = std::exchange(g_key_keyout, ((object*)a)->outlets);
    type(juce::KeyPress(juce::KeyPress::rightKey));
    g_key_keyout = before;
    EXPECT_EQ(place_of("a"), "101 100 50 20");
}

TEST_F(Gestures, LeaveKeysToTheWindowInFront) {
    start();
    // The box "key" below is an object with text, so the objects have to be started first.
    start_objects();
    _patcherview* const piano = show(
        new_patcher(R"({"boxes": [{"box": {"zubclass": "newobj", "text": "key"}}]})"), 800, 600);
    // Both views are locked, but just one of them contains a "key" box. That one uses the key, and
    // the other has to report it as unused.
    for (_patcherview* const each : {view, piano}) {
        patcherview_set_locked(each, 1);
        EXPECT_EQ(
            each->canvas->keyPressedFromContentComponent(juce::KeyPress(juce::KeyPress::returnKey)),
            each == piano);
    }
}

TEST_F(Gestures, TypeNoCharacterWithAShortcut) {
    start();
    start_objects();
    _patcherview* const piano = show(
        new_patcher(R"({"boxes": [{"box": {"zubclass": "newobj", "text": "key"}}]})"), 800, 600);
    patcherview_set_locked(piano, 1);
    // Takes the place of a box connected to the global outlet for keys and notes down what arrives
    // there.
    receiver* const letters = receiver_new("letter");
    ASSERT_NE(g_key_keyout, nullptr);
    outlet_add(g_key_keyout, letters);
    // The key is S each time; the modifiers and the character differ. The result is what the
    // receiver has heard from this one key.
    const auto typed = [&](int modifiers, juce::juce_wchar character) {
        piano->canvas->keyPressedFromContentComponent(juce::KeyPress('S', modifiers, character));
        return ::heard();
    };
    EXPECT_EQ(typed(0, 's'), "letter: int 115");
    // With Ctrl the key is a shortcut and its character is the control character 19, which must
    // not be passed on. Shift just makes another letter, so 83 arrives.
    EXPECT_EQ(typed(juce::ModifierKeys::ctrlModifier, 19), "");
    EXPECT_EQ(typed(juce::ModifierKeys::shiftModifier, 'S'), "letter: int 83");
    // The outlet is global, so the receiver is taken off before it is freed.
    outlet_rm(g_key_keyout, letters);
    object_free(letters);
}

TEST_F(Gestures, PutABoxIntoACord) {
    start();
    jpatchline_addwiretap(connect(a, 0, b, 0), 3, 1);
    // The press is 19, 10 from the corner of c at 331, 93.
    press(view, 350, 103);
    drag(view, 300, 300);
    const _pt from = port(a, 0, true), to = port(b, 0, false);
    // The mouse place that puts the middle of c on the middle of the cord: back by half the box,
    // 25 and 10, then forward by the 19 and 10 at which it is held.
    const double x = (from.x + to.x) / 2 - 25 + 19, y = (from.y + to.y) / 2 - 10 + 10;
    drag(view, x, y);
    // The box has to rest over the cord for a moment before it is put in. The second drag at the
    // same place gives the canvas an event after that time.
    juce::Thread::sleep(210);
    drag(view, x, y);
    release(view, x, y);
    EXPECT_EQ(cords(), 2);
    ASSERT_NE(jpatcher_getpatchline(p, a, 0, c, 0), nullptr);
    // Of the two new cords, the one that comes from a keeps the number of the wiretap.
    EXPECT_EQ(jpatcher_getpatchline(p, a, 0, c, 0)->wiretap_id, 3);
    EXPECT_NE(jpatcher_getpatchline(p, c, 0, b, 0), nullptr);
    // The move and both cords are one step.
    jpatchercontroller_undo(controller());
    EXPECT_NE(jpatcher_getpatchline(p, a, 0, b, 0), nullptr);
    EXPECT_EQ(cords(), 1);
    EXPECT_EQ(place_of("c"), "331 93 50 20");
    EXPECT_EQ(undo_name(), "");
}

// What parameters collect during a gesture belongs to one of them, whatever other canvases do.
TEST_F(Gestures, HaveOneUserGestureOnAllCanvases) {
    start();
    press(view, 120, 110);
    // Static, because a lambda without captures can use it, and one with captures couldn't be
    // passed as a plain function. It is set to 0 separately so that a repeated run starts anew.
    static int ended;
    ended = 0;
    usergesture_add_rondo_undo_subscriber([](void*) { ++ended; }, nullptr);
    _patcherview* const other = show(p, 400, 300);
    patcherview_set_locked(other, 0);
    press(other, 220, 210);
    release(other, 220, 210);
    // The button on the first view is still down, so the click on the other one must not end the
    // gesture that both share.
    EXPECT_EQ(ended, 0);
    release(view, 120, 110);
    EXPECT_EQ(ended, 1);
    EXPECT_FALSE(usergesture_isopen(USERGESTURE_MOUSE));
}

TEST_F(Gestures, SelectTheSameAgainAfterLocking) {
    start();
    click(120, 110);
    patcherview_set_locked(view, 1);
    EXPECT_EQ(selected(), "");
    patcherview_set_locked(view, 0);
    EXPECT_EQ(selected(), "a");
    // The next click is the first one on it, and not the second, which edits its text.
    _jbox* const text = new_box(p, "newobj", R"({"text": "active", "id": "d",
        "patching_rect": [20, 300, 80, 20]})");
    click(40, 310);
    // Locking empties the selection and unlocking restores it, so d is selected without a new
    // click.
    patcherview_set_locked(view, 1);
    patcherview_set_locked(view, 0);
    ASSERT_EQ(selected(), "d");
    // This click must not count the earlier one as its first. It takes one more to open the text
    // for editing.
    click(40, 310);
    EXPECT_EQ(view->canvas->getCurrentEditBox(), nullptr);
    click(40, 310);
    EXPECT_EQ(view->canvas->getCurrentEditBox(), view->canvas->boxComponentFromBox(text));
}

TEST_F(Gestures, ScaleBoxesOrTheRoomBetweenThem) {
    // The same drag is tried twice: once the boxes grow with the frame, and once just the
    // distances between them do.
    for (const bool spacing : {false, true}) {
        SCOPED_TRACE(spacing);
        start();
        click(120, 110);
        click(220, 210, shift);
        _jpatchline* const line = connect(a, 0, b, 0);
        jpatchline_insertsegment(line, 0, 150, 160);
        view->canvas->handle_scale_menu(spacing ? BoxScalingComponent::SCALE_SPACING
                                                : BoxScalingComponent::SCALE_BOXES);
        ASSERT_NE(view->canvas->getScaling(), nullptr);
        const _rect frame = view->canvas->getScaling()->getFrame();
        // Dragging the lower right corner by the frame's own width and height doubles the frame.
        const _pt corner{frame.x + frame.width, frame.y + frame.height};
        drag_from(corner.x, corner.y, corner.x + frame.width, corner.y + frame.height);
        const juce::Component* layer = view->canvas->getScaling()->getParentComponent();
        EXPECT_TRUE(layer && layer->isVisible()); // the grabbed handle is seen
        // The box doubles from 50 to 100, or keeps its size when the spacing is scaled. The
        // distance from a to b goes from 100 to 200 in both cases, and that from a to the bend
        // from 50 to 100.
        EXPECT_EQ(a->patching_rect.width, spacing ? 50 : 100);
        EXPECT_NEAR(b->patching_rect.x - a->patching_rect.x, 200, 1e-6);
        EXPECT_NEAR(line->trail->points[0].x - a->patching_rect.x, 100, 1e-6);
        // During the drag, Escape takes back the boxes and the bend and leaves the frame in place
        // for the second try.
        type(juce::KeyPress(juce::KeyPress::escapeKey));
        EXPECT_EQ(place_of("b"), "200 200 50 20");
        EXPECT_EQ(line->trail->points[0].x, 150);
        release(view, 0, 0);
        drag_all_the_way(corner.x, corner.y, corner.x + frame.width, corner.y + frame.height);
        EXPECT_EQ(undo_name(), "Scale");
        jpatchercontroller_undo(controller());
        EXPECT_EQ(place_of("a"), "100 100 50 20");
        EXPECT_EQ(place_of("b"), "200 200 50 20");
        EXPECT_EQ(line->trail->points[0].x, 150);
        // With no drag under way, Escape ends the scaling, and the selection stays.
        type(juce::KeyPress(juce::KeyPress::escapeKey));
        EXPECT_EQ(view->canvas->getScaling(), nullptr);
        EXPECT_EQ(selected(), "ab");
        view->canvas->handle_scale_menu(BoxScalingComponent::SCALE_BOXES);
        // A click on nothing empties the selection. The frame goes after that by a message, hence
        // the wait.
        click(10, 10);
        handle_messages(10); // nothing is left to scale
        EXPECT_EQ(view->canvas->getScaling(), nullptr);
    }
}

TEST_F(Gestures, TakeTheFrameAlongThatScales) {
    start();
    click(120, 110);
    click(220, 210, shift);
    view->canvas->handle_scale_menu(BoxScalingComponent::SCALE_BOXES);
    const _rect frame = view->canvas->getScaling()->getFrame();
    // The key moves both boxes by 1. The frame follows when the messages have been handled and has
    // to be 1 further right as well.
    type(juce::KeyPress(juce::KeyPress::rightKey));
    EXPECT_EQ(place_of("a"), "101 100 50 20");
    handle_messages(10);
    EXPECT_EQ(view->canvas->getScaling()->getFrame().x, frame.x + 1);
}

TEST_F(Gestures, OpenSpaceByMovingWhatLiesBeyondAPoint) {
    start();
    // Sets the point. The boxes b and c lie to the right of it and below, while a begins to the
    // left and has to stay.
    click(180, 80);
    view->canvas->handle_scale_menu(BoxScalingComponent::OPEN_SPACE);
    EXPECT_EQ(selected(), "cb");
    // The drag starts beside the point, and its length of 40, 20 is what counts: b goes to 240,
    // 220 and c to 371, 113.
    drag_all_the_way(185, 85, 225, 105);
    EXPECT_EQ(place_of("a"), "100 100 50 20");
    EXPECT_EQ(place_of("b"), "240 220 50 20");
    EXPECT_EQ(place_of("c"), "371 113 50 20");
    click(10, 10);
    EXPECT_EQ(view->canvas->getScaling(), nullptr);
}

TEST_F(Gestures, SelectTheGroupFirstAndThenTheBox) {
    start();
    atom members[2];
    atom_setobj(members, a);
    atom_setobj(members + 1, b);
    view->canvas->setSelectedBoxes(2, members);
    run("boxgroup_create");
    click(20, 20);
    // The first click on a member takes the whole group, so the drag by 10, 20 moves b too.
    click(120, 110);
    EXPECT_EQ(selected(), "ab");
    drag_all_the_way(120, 110, 130, 130);
    EXPECT_EQ(place_of("b"), "210 220 50 20");
    // The point is in a, which now begins at 110, 120. A second click goes into the group and
    // selects this box alone, so the next drag leaves b where it is.
    click(130, 130);
    EXPECT_EQ(selected(), "a");
    drag_all_the_way(130, 130, 140, 130);
    EXPECT_EQ(place_of("b"), "210 220 50 20");
    EXPECT_EQ(place_of("a"), "120 120 50 20");
}

// From a box that was selected without its group, one goes on to that group, or to another one.
TEST_F(Gestures, GoFromABoxInAGroupToTheWholeGroup) {
    start();
    _jbox* const d = add("d", 331, 293);
    // Makes a group by selecting the two boxes and running the command, as the menu would.
    const auto group = [&](_jbox* first, _jbox* second) {
        atom members[2];
        atom_setobj(members, first);
        atom_setobj(members + 1, second);
        view->canvas->setSelectedBoxes(2, members);
        run("boxgroup_create");
    };
    group(a, b);
    group(c, d);
    // Tells whether there is a handle by dragging: if one of the four boxes has changed, there was
    // one, and the change is taken back. The messages are handled first, so the handles can
    // appear.
    const auto has_handle_at = [&](double x, double y) { // which a drag scales the group by
        handle_messages(10);
        const std::string before = place_of("a") + place_of("b") + place_of("c") + place_of("d");
        drag_all_the_way(x, y, x + 30, y + 30);
        const bool scaled = place_of("a") + place_of("b") + place_of("c") + place_of("d") != before;
        if (scaled)
            jpatchercontroller_undo(controller());
        return scaled;
    };
    // The click on nothing starts afresh, the next one selects the group, and the third goes into
    // it.
    const auto select_a_alone = [&] {
        click(20, 20);
        click(120, 110);
        click(120, 110);
        return selected();
    };
    EXPECT_EQ(select_a_alone(), "a");
    click(220, 210);
    EXPECT_EQ(selected(), "ab");
    // The lower right corner of b is also that of the frame around a and b, where the handle of
    // the group belongs.
    EXPECT_TRUE(has_handle_at(250, 220));
    EXPECT_EQ(select_a_alone(), "a");
    click(220, 210, shift);
    EXPECT_EQ(selected(), "ab");
    EXPECT_EQ(select_a_alone(), "a");
    click(350, 100);
    EXPECT_EQ(selected(), "cd");
    // The same corner for the other group: d begins at 331, 293 and is 50 by 20.
    EXPECT_TRUE(has_handle_at(381, 313));
}

TEST_F(Gestures, InsertWhatObjectsAskFor) {
    start();
    atom atoms[3];
    // The box's class, followed by an attribute that gives it a name by which the test can find
    // it.
    atom_setsym(atoms, "viewbox"_sym);
    atom_setsym(atoms + 1, "@varname"_sym);
    atom_setsym(atoms + 2, "made"_sym);
    // The function is fetched and called directly, with the place as two doubles behind the atoms.
    // The cast has to match its real signature, since the compiler can't check it.
    const method insert = zgetfn(view, "insertobj"_sym);
    ((void (*)(void*, long, atom*, double, double))insert)(view, 3, atoms, 40, 50);
    const _jbox* const made = jpatcher_getnamedbox(p, "made"_sym);
    ASSERT_NE(made, nullptr);
    EXPECT_EQ(made->patching_rect.x, 40);
    EXPECT_EQ(made->patching_rect.y, 50);
    EXPECT_EQ(undo_name(), "insertobject");
}

TEST_F(Gestures, ShowNewBoxesWhereTheyFoundRoom) {
    start();
    atom name;
    atom_setsym(&name, "viewbox"_sym);
    for (int i = 0; i < 12; ++i) { // each beside the last one
        SCOPED_TRACE(i);
        object_method_typed(view, "insertincenter"_sym, 1, &name, nullptr);
        // The new box is the only one selected, and that is how the test gets hold of it.
        ASSERT_EQ(view->canvas->getBoxSelection().getNumSelected(), 1);
        const _rect made = ((_jbox*)view->canvas->getBoxSelection().getSelectedItem(0)->getObject())
                               ->patching_rect;
        // Read again in each pass, since the view may have scrolled to show the box. Just the
        // horizontal extent is checked.
        const _rect seen = view->canvas->getVisibleCanvasRect();
        EXPECT_GE(made.x, seen.x);
        EXPECT_LE(made.x + made.width, seen.x + seen.width);
    }
}

TEST_F(Gestures, PutAnObjectBoxWhereItsTextBeginsAtTheMouse) {
    m_obj_init(); // which knows the letters
    start(1.5);
    atom letter[4];
    // Fills the four atoms in order: the key, the context, the message and its argument. They bind
    // the letter n to the insertion of an object box.
    for (int i = 0; const char* const word : {"n", "patcher", "insertobj", "newobj"})
        atom_setsym(letter + i++, gensym(word));
    object_method_typed("zub"_sym->thing, "definecommand"_sym, 4, letter, nullptr);
    // A place between whole units at a zoom of 1.5. The corner of the box has to come out at 300,
    // 250, up and to the left of the mouse, so that the text is what begins there.
    move(view, 305.3, 261.4);
    type(juce::KeyPress('n', {}, 'n'));
    ASSERT_EQ(boxes(), 4);
    // The new box is already open for typing, so it is found as the view's edit box.
    const auto* const made = (const _jbox*)view->editbox;
    ASSERT_TRUE(made);
    EXPECT_EQ(made->patching_rect.x, 300);
    EXPECT_EQ(made->patching_rect.y, 250);
}

// Else the box under a resting mouse would go further with each event.
TEST_F(Gestures, LeaveWhatIsSeenWhereItIsWhenTheCanvasGrows) {
    for (const bool presentation : {false, true}) {
        start(usual_zoom(), presentation);
        // Visible area in canvas units. It has to stay the same although the canvas now reaches
        // further to the left and up.
        const _rect before = view->canvas->getVisibleCanvasRect();
        press(view, 120, 110);
        // The mouse goes 150 left and 150 up, past the origin, which puts the box at -50, -50.
        drag(view, -30, -40);
        EXPECT_EQ(place_of("a"), "-50 -50 50 20");
        const _rect after = view->canvas->getVisibleCanvasRect();
        EXPECT_EQ(after.x, before.x);
        EXPECT_EQ(after.y, before.y);
        release(view, -30, -40);
    }
}

// The program's own windows make their boxes out of sight.
TEST_F(Gestures, ShowTheBeginningOfALockedCanvasWhoseBoxesFindTheirPlace) {
    p = new_patcher();
    _jbox* const boxes[] = {add("near", -100, -100), add("far", -100, -100)};
    view = show(p);
    patcherview_set_locked(view, 1);
    const _rect places[] = {{0, 0, 50, 20}, {900, 900, 50, 20}};
    // The boxes get their real places after the view is shown and locked. The canvas had begun at
    // -100 until then, and the view has to end up at 0, 0.
    for (size_t i = 0; i < 2; ++i)
        jbox_set_patching_rect(boxes[i], &places[i]);
    EXPECT_EQ(view->canvas->getVisibleCanvasRect().x, 0);
    EXPECT_EQ(view->canvas->getVisibleCanvasRect().y, 0);
}

TEST_F(Gestures, KeepTheBoxBelowTheMouseWhileTheCanvasScrolls) {
    start();
    // Gives the canvas something to scroll to on the right.
    add("d", 2000, 1500);
    const auto seen = [this] { return view->canvas->getVisibleCanvasRect(); };
    const double before = seen().x;
    press(view, 120, 110);
    // The mouse is put 5 units from the right edge again in each round. The edge moves on in
    // canvas units as the view scrolls, so a fixed point would soon be away from it.
    EXPECT_TRUE(wait_until([&] { // it scrolls after a moment at the edge
        drag(view, seen().x + seen().width - 5, 200);
        return seen().x > before;
    }));
    // The box was held 20 from its left side, so that is its distance from the mouse, which is 5
    // from the edge.
    EXPECT_NEAR(a->patching_rect.x, seen().x + seen().width - 5 - 20, 1);
}

TEST_F(Gestures, ShowWhatWasSeenBeforeWhenTheyAreUndone) {
    start();
    const auto seen = [this] { return view->canvas->getVisibleCanvasRect(); };
    const _rect before = seen();
    const std::string place = place_of("a");
    press(view, 120, 110);
    EXPECT_TRUE(wait_until([&] {
        // Pulls to the upper left corner until the view has gone more than 50 units both ways,
        // which makes the canvas grow.
        drag(view, seen().x + 5, seen().y + 5);
        return seen().x < before.x - 50 && seen().y < before.y - 50;
    }));
    release(view, seen().x + 5, seen().y + 5);
    juce::MessageManager::getInstance()->runDispatchLoopUntil(1);
    ASSERT_LT(seen().x, before.x);
    // The command goes to the view and not straight to the controller, and the view has to return
    // to where it was.
    run("undo");
    juce::MessageManager::getInstance()->runDispatchLoopUntil(1);
    EXPECT_EQ(place_of("a"), place);
    EXPECT_EQ(seen().x, before.x);
    EXPECT_EQ(seen().y, before.y);
    // The canvas has shrunk again, so no scroll bar may be left to take width from the view.
    EXPECT_EQ(seen().width, before.width); // without scroll bars
}

TEST_F(Gestures, LeaveWhatIsSeenWhereItIsWhenBoxesGo) {
    start();
    _jbox* const far = add("d", 2000, 1500);
    // Scrolls to where the far box alone keeps the canvas this large.
    view->canvas->scrollTo(1400, 1100, false);
    const _rect before = view->canvas->getVisibleCanvasRect();
    // The canvas could shrink now. The view must not jump, even though there is nothing left to
    // see here.
    object_free(far);
    juce::MessageManager::getInstance()->runDispatchLoopUntil(1);
    const _rect after = view->canvas->getVisibleCanvasRect();
    EXPECT_EQ(after.x, before.x);
    EXPECT_EQ(after.y, before.y);
}

// --- What the menu does with cords

TEST_F(Gestures, LeaveWatchpointsAndStraightCordsToTheMenu) {
    start();
    _jpatchline* const cord = connect(a, 1, b, 0);
    atom selected;
    atom_setobj(&selected, cord);
    // The number and flags of the cord's watchpoint as text, such as "3 1", or "no" without one.
    const auto watched = [&] {
        return cord->wiretap ? std::to_string(wiretap_get_id(cord->wiretap)) + " " +
                                   std::to_string(wiretap_get_flags(cord->wiretap))
                             : "no";
    };
    view->canvas->setSelectedLines(1, &selected);
    run("disablewiretap"); // there is none
    EXPECT_EQ(watched(), "no");
    run("addwiretap_print");
    const std::string first = watched();
    run("disablewiretap");
    // Everything up to the space is the number, which stays. The flags have to become 0.
    EXPECT_EQ(watched(), first.substr(0, first.find(' ')) + " 0"); // it keeps its number
    run("removewiretap");
    EXPECT_EQ(watched(), "no");

    run("selectall");
    EXPECT_NE(port(a, 1, true).x, port(b, 0, false).x);
    // Moves boxes until the cord is vertical, so both ports have the same x. The box c is selected
    // as well but has no cord, and stays.
    run("lineupconnections");
    EXPECT_EQ(port(a, 1, true).x, port(b, 0, false).x);
    EXPECT_EQ(place_of("c"), "331 93 50 20");
    jpatchercontroller_undo(controller());
    EXPECT_EQ(place_of("a") + " " + place_of("b"), "100 100 50 20 200 200 50 20");

    // The command toggles, and start has turned snapping off, so it goes on first and then off.
    for (const char on : {1, 0}) {
        run("snaptoobjects");
        EXPECT_EQ(view->objectsnap, on);
    }
}

TEST_F(Gestures, KeepTheShapeOfWhatIsSized) {
    // Twice as wide as high, which is the shape to keep. The four fields are used as left, top,
    // right and bottom here, not as a place and a size.
    const _rect first{0, 0, 100, 50};
    const struct {
        int handle;
        _rect dragged, kept; // left, top, right, bottom
    } cases[] = {
        {SIZE_RIGHT, {0, 0, 200, 50}, {0, 0, 200, 100}},
        {SIZE_BOTTOM, {0, 0, 100, 25}, {0, 0, 50, 25}},
        {SIZE_BOTTOMRIGHT, {0, 0, 110, 100}, {0, 0, 200, 100}}, // the greater change counts
        {SIZE_BOTTOMRIGHT, {0, 0, 200, 55}, {0, 0, 200, 100}},
        {SIZE_TOPLEFT, {50, 0, 100, 50}, {50, 25, 100, 50}}};
    for (const auto& c : cases) {
        // The function changes the four values in place, so each case works on a copy. With the
        // top left handle the left edge goes to 50, the width is halved, and the top has to come
        // down to 25 while the right and bottom stay.
        _rect r = c.dragged;
        constrainAspectRatio(c.handle, r.x, r.y, r.width, r.height, first);
        EXPECT_EQ(std::tie(r.x, r.y, r.width, r.height),
                  std::tie(c.kept.x, c.kept.y, c.kept.width, c.kept.height))
            << c.handle;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
