// Patchers that are shown in boxes.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/editing/undomanager.h"
#include "patcher/patcher.h"
#include "patcher/views/eachview.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "view/boxes/BoxComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <string>
#include <thread>
#include <utility>

namespace {

// A red box, and an inlet and an outlet.
const char* const small_patcher = R"({"patcher": {"boxes": [
    {"box": {"zubclass": "viewbox", "id": "in-1", "patching_rect": [20, 10, 40, 30],
             "color": [1.0, 0.0, 0.0, 1.0]}},
    {"box": {"zubclass": "inlet", "id": "in-2", "patching_rect": [100, 100, 30, 30]}},
    {"box": {"zubclass": "outlet", "id": "in-3", "patching_rect": [100, 150, 30, 30]}}
], "lines": []}})";

// Fixture for tests of a box that shows another patcher. Around it lies p with a locked view of
// 400 by 300; the tests put boxes into p with make() or add(), reach the patcher within by
// inside() and in(), and judge the result by painted pixels, by what heard() returns, or by the
// count of views.
class PatchersInBoxes : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        // A local static is initialised once per process, so path_init() runs for the first test
        // and is skipped for those that follow.
        static const bool started = (path_init(), true);
        (void)started;
        write("small.zubpat", small_patcher);
        p = new_patcher();
        jpatcher_filename(p, "around.zubpat", id());
        view = show(p, 400, 300);
        patcherview_set_locked(view, 1);
    }

    // Makes a box as a patcher does when it gets "newobject": the JSON is parsed to a dictionary,
    // which goes along as the one argument, and the box comes back in the second atom. The
    // dictionary belongs to this function and is freed once the box is made. Without a second
    // argument the box goes into p.
    _jbox* make(const std::string& json, _jpatcher* to = nullptr) {
        atom argument, made;
        _dictionary* const d = parse(json.c_str());
        atom_setobj(&argument, d);
        jpatcher_newobject(to ? to : p, "newobject"_sym, 1, &argument, &made);
        object_free(d);
        return (_jbox*)atom_getobj(&made);
    }
    // 150 by 100 at (50, 40).
    _jbox* add(const std::string& more, _jpatcher* to = nullptr) {
        // The object is left open here and closed behind the added text, so that text has to be
        // empty or begin with a comma. It may name a key a second time, as one test does with
        // "id".
        return make(
            R"({"zubclass": "bpatcher", "id": "outer", "patching_rect": [50, 40, 150, 100])" +
                more + "}",
            to);
    }
    // Gives null for a box that holds nothing or holds something other than a patcher, which is
    // why the tests can also use it to ask whether a box has a patcher at all.
    static _jpatcher* inside(_jbox* box) {
        void* const held = jbox_get_object(box);
        return jpatcher_is_patcher(held) ? (_jpatcher*)held : nullptr;
    }
    // Null both when the box holds no patcher and when no box there has this id. The result can go
    // straight into inside() or in() again, to reach a box two levels down.
    static _jbox* in(_jbox* box, const char* id) {
        return inside(box) ? jpatcher_getboxfromid(inside(box), gensym(id)) : nullptr;
    }
    // Paints the view anew on each call, so a change shows without waiting for a repaint. The
    // limits leave room for a red that is somewhat lighter; white fails them, because its green
    // and blue are 255.
    bool is_red(int x, int y) {
        const juce::Colour seen = paint(view).getPixelAt(x, y); // lighter below the mouse
        return seen.getRed() > 220 && seen.getGreen() < 40 && seen.getBlue() < 40;
    }
    // What the system tells of a file comes when it gets to it.
    template <class Condition> bool wait_until(Condition condition) {
        // Gives up after 500 rounds of 10 ms, some five seconds of real time. The condition is
        // asked before each round and once more for the result, so it must still hold when it is
        // called again after it came true.
        for (int i = 0; i < 500 && !condition(); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            pass_time(1100);
            sched_dequeue();
        }
        return condition();
    }

    _jpatcher* p = nullptr;
    _patcherview* view = nullptr;
};

} // namespace

// The box shows it all the time.
TEST_F(PatchersInBoxes, HaveTheirOwnWindowWhereItWas) {
    // The window here has to be a real one on a display; where there is none, the test ends
    // without a failure.
    if (!runs_on_display())
        return;
    _jbox* const box =
        add(R"(, "embed": 1, "patcher": {"rect": [100, 100, 300, 200], "boxes": []})");
    // The patcher has a view before any window is opened, namely the one in the box. The window
    // therefore has to be told from it, which view_withwindow() does.
    ASSERT_TRUE(inside(box) && first_view(inside(box)));
    const auto open = [=] {
        object_method(box, "editobject"_sym);
        handle_messages(30);
        return view_withwindow(inside(box));
    };
    void* const window = open();
    ASSERT_TRUE(window);
    // The numbers are x, y, width and height. They differ from the "rect" the patcher was made
    // with, so the checks below can't pass on the old place.
    const _rect place{180, 160, 420, 310};
    patcherview_set_rect(window, &place);
    handle_messages(30);
    object_method(window, "wclose"_sym);
    ASSERT_FALSE(view_withwindow(inside(box)));
    _rect rect{};
    jpatcher_getrect_imp(inside(box), &rect, 1); // for its file
    EXPECT_EQ(rect.x, place.x);
    // The window closed above is gone, so this opens another one, and its place can only come from
    // what was kept when the first was closed.
    patcherview_get_rect(open(), &rect);
    EXPECT_EQ(rect.x, place.x);
    EXPECT_EQ(rect.width, place.width);
}

TEST_F(PatchersInBoxes, ShowScrollAndPlay) {
    _jbox* const box = add(R"(, "name": "small.zubpat")");
    ASSERT_NE(inside(box), nullptr);
    // The counts come from the contents: small.zubpat has one inlet box and one outlet box.
    EXPECT_EQ(jbox_numinlets(box), 1);
    EXPECT_EQ(jbox_numoutlets(box), 1);
    save(paint(view, 2), "inbox.png");
    // The box begins at (50, 40) and the red one at (20, 10) in it with 40 by 30, so red covers 70
    // to 110 across and 50 to 80 down. (90, 65) is its middle, (60, 65) lies to the left of it.
    EXPECT_TRUE(is_red(50 + 40, 40 + 25));
    EXPECT_FALSE(is_red(50 + 10, 40 + 25));

    OffscreenWindow window(view);
    heard();
    // The inner box hears the point in its own coordinates: 90 - 50 - 20 = 20 and 65 - 40 - 10 =
    // 15.
    window.click({90, 65});
    EXPECT_NE(heard().find("in-1 mousedown 20 15"), std::string::npos);

    // Moves the contents 15 to the left and 20 down, so red now covers 55 to 95 and 70 to 100. The
    // first point checked is (75, 85), which was below the red before; the second, (100, 85), lies
    // to the right of it.
    const double offset[] = {-15, 20};
    object_attr_setdouble_array(box, "offset"_sym, 2, offset);
    EXPECT_TRUE(is_red(50 + 25, 40 + 45));
    EXPECT_FALSE(is_red(50 + 50, 40 + 45));
    // The same spot of the inner box as before the scrolling, reached at another place: 75 - 50 -
    // 5 = 20 and 85 - 40 - 30 = 15.
    window.click({75, 85});
    EXPECT_NE(heard().find("in-1 mousedown 20 15"), std::string::npos);

    patcherview_set_zoomfactor(view, 2);
    // Back to the corner after each change of zoom, as the points checked count from there. At a
    // zoom of 2 they are simply doubled, here to (150, 170) and (200, 170).
    view->canvas->scrollTo(0, 0, false);
    EXPECT_TRUE(is_red(2 * (50 + 25), 2 * (40 + 45)));
    EXPECT_FALSE(is_red(2 * (50 + 50), 2 * (40 + 45)));
    patcherview_set_zoomfactor(view, 1);
    view->canvas->scrollTo(0, 0, false);

    // What the box shows has come to lie elsewhere.
    auto* const inner = (_patcherview*)jboxview_find_containedview(box, view);
    // Moves the inner canvas directly, past the box, whose "offset" is still -15, 20. The message
    // "clearsizecache" then has to make the box put its contents where the attribute says.
    inner->canvas->updateOffset(0, 0);
    EXPECT_FALSE(is_red(50 + 25, 40 + 45));
    object_method(box, "clearsizecache"_sym);
    EXPECT_TRUE(is_red(50 + 25, 40 + 45));
    EXPECT_FALSE(is_red(50 + 50, 40 + 45));

    // While the patcher around is edited, the box is one of many.
    patcherview_set_locked(view, 0);
    // What was heard until now is thrown away, so that an old "mousedown" can't be taken for one
    // from this click.
    heard();
    window.click({75, 85});
    EXPECT_EQ(heard().find("mousedown"), std::string::npos);
    EXPECT_TRUE(patcherview_isboxselected(view, box));
    patcherview_set_locked(view, 1);

    object_attr_setlong(box, "viewvisibility"_sym, 0);
    EXPECT_FALSE(is_red(50 + 25, 40 + 45));
    object_attr_setlong(box, "viewvisibility"_sym, 1);
    EXPECT_TRUE(is_red(50 + 25, 40 + 45));
    // Hiding and showing the box must leave it with a single view of its patcher, neither none nor
    // a second one.
    EXPECT_EQ(linklist_getsize(inside(box)->views), 1);
}

// As their boxes hear it.
TEST_F(PatchersInBoxes, AreSeenWhileTheViewAroundThemIs) {
    // Hidden before the box is added, so that the inner view comes into being within a view that
    // isn't seen. Its boxes hear of the new view at once, but of its being visible only when the
    // outer view is shown.
    patcherview_set_visible(view, 0);
    heard();
    add(R"(, "name": "small.zubpat")");
    const std::string made = heard();
    EXPECT_NE(made.find("in-1 newpatcherview"), made.npos) << made;
    EXPECT_EQ(made.find("in-1 patcherview_vis"), made.npos) << made;
    patcherview_set_visible(view, 1);
    EXPECT_NE(heard().find("in-1 patcherview_vis"), std::string::npos);
    patcherview_set_visible(view, 0);
    // "patcherview_vis" isn't part of "patcherview_invis", so neither search can be satisfied by
    // the other message.
    EXPECT_NE(heard().find("in-1 patcherview_invis"), std::string::npos);
}

TEST_F(PatchersInBoxes, OpenWithADoubleClickWhereNothingLies) {
    if (!runs_on_display())
        return;
    _jbox* const box = add(R"(, "name": "small.zubpat")");
    OffscreenWindow window(view);
    heard();
    // A box within takes the double click for itself, so no view is added.
    window.double_click({90, 65}); // on a box in it
    EXPECT_NE(heard().find("in-1 mousedown"), std::string::npos);
    EXPECT_EQ(linklist_getsize(inside(box)->views), 1);
    // (180, 120) is (130, 80) in the patcher, inside the frame but on none of its boxes. The
    // second view is the one that opens, next to the one in the box.
    window.double_click({180, 120});
    EXPECT_EQ(linklist_getsize(inside(box)->views), 2);
}

TEST_F(PatchersInBoxes, DragAndLetClicksPassAsTheirBoxSays) {
    // Covers 40 to 240 across and 30 to 230 down, so it lies under the whole of the other box, and
    // a click that passes through is heard here.
    _jbox* const behind =
        new_box(p, "viewbox", R"({"id": "behind", "patching_rect": [40, 30, 200, 200]})");
    _jbox* const box = add(R"(, "name": "small.zubpat")");
    jbox_bringtofront(box);
    OffscreenWindow window(view);
    heard();
    window.click({180, 120}); // nothing there in the patcher
    EXPECT_EQ(heard().find("mousedown"), std::string::npos);
    object_attr_setlong(box, "clickthrough"_sym, 1);
    window.click({180, 120});
    EXPECT_NE(heard().find("behind mousedown"), std::string::npos);
    // Only the empty parts let clicks pass: with "clickthrough" on, the inner red box still gets
    // its own.
    window.click({90, 65});
    EXPECT_NE(heard().find("in-1 mousedown"), std::string::npos);

    object_attr_setlong(box, "lockeddragscroll"_sym, 1);
    // The point goes by value, so the method is looked up and called through a pointer of this
    // type.
    typedef void (*mousemethod)(void*, void*, _pt, long);
    const auto send = [&](symbol* what, _pt at) {
        ((mousemethod)zgetfn(box, what))(box, view, at, 3);
    };
    // The drag goes from (10, 10) to (25, 30) and moves the contents by 15 and 20. The last
    // "mousedrag" comes after the button was let go and must not count: had it moved them by 50
    // and 50, red would begin at (120, 100), and the point (105, 85) below wouldn't be red.
    send("mousedown"_sym, {10, 10});
    send("mousedrag"_sym, {25, 30});
    send("mouseup"_sym, {25, 30});
    send("mousedrag"_sym, {60, 60});
    EXPECT_TRUE(is_red(50 + 40 + 15, 40 + 25 + 20));
    EXPECT_FALSE(is_red(50 + 25, 40 + 25));

    // With the keys for it, also where clicks pass.
    struct Keys : juce::ComponentPeer {
        using ComponentPeer::getNativeRealtimeModifiers;
    };
    // JUCE asks this function, shared by the whole process, which keys are down; replacing it
    // feigns Ctrl and Shift. The old one is put back at the end for the tests that follow. The
    // checks in between are EXPECT, since a failed ASSERT would return and leave the replacement
    // in place.
    const auto before = std::exchange(Keys::getNativeRealtimeModifiers, [] {
        return juce::ModifierKeys(juce::ModifierKeys::ctrlModifier |
                                  juce::ModifierKeys::shiftModifier);
    });
    int32_t kind = HIT_NOTHING;
    _jbox* hit = nullptr;
    // The same empty spot as above, with "clickthrough" still on. While the keys are held the box
    // itself is hit, without them the one behind it.
    jpatcher_hittest(p, view, &kind, &hit, nullptr, 180, 120);
    EXPECT_EQ(hit, box);
    Keys::getNativeRealtimeModifiers = [] { return juce::ModifierKeys(); };
    jpatcher_hittest(p, view, &kind, &hit, nullptr, 180, 120);
    EXPECT_EQ(hit, behind);
    Keys::getNativeRealtimeModifiers = before;
}

TEST_F(PatchersInBoxes, AreSavedWithTheirBoxOnlyWhenEmbedded) {
    _jbox* box = add(R"(, "name": "small.zubpat", "args": [7])");
    _dictionary* d = dictionary_new();
    jbox_appendtodictionary(box, d);
    // A box that isn't embedded names its file and leaves the contents out of what is saved.
    EXPECT_FALSE(dictionary_hasentry(d, "patcher"_sym));
    object_free(d);

    object_attr_setlong(box, "embed"_sym, 1);
    // Once embedded, the patcher belongs to no file any more, which a path of 0 says.
    EXPECT_EQ(inside(box)->path, 0);
    jbox_set_varname(in(box, "in-1"), "changed"_sym);
    d = dictionary_new();
    jbox_appendtodictionary(box, d);
    ASSERT_TRUE(dictionary_hasentry(d, "patcher"_sym));
    // The box and its patcher are gone and the file is emptied, so the name "changed" found below
    // can only have come through the dictionary.
    object_free(box);
    write("small.zubpat", "{}"); // isn't read any more
    atom argument, made;
    atom_setobj(&argument, d);
    jpatcher_newobject(p, "newobject"_sym, 1, &argument, &made);
    object_free(d);
    box = (_jbox*)atom_getobj(&made);
    EXPECT_EQ("#BP"_sym->thing, nullptr); // only old files go on with messages to it
    EXPECT_NE(jpatcher_getnamedbox(inside(box), "changed"_sym), nullptr);
    EXPECT_TRUE(is_red(50 + 40, 40 + 25));
    EXPECT_EQ(inside(box)->path, 0);

    // Back to the file, and, by undo, to what was embedded.
    write("small.zubpat", small_patcher);
    atom self, off;
    atom_setobj(&self, box);
    atom_setlong(&off, 0);
    // Set through the controller, so that there is a step to undo. Turning "embed" off reads the
    // file again, where the red box has no such name. The same pointer to the box is used through
    // undo and redo, so these have to change it in place.
    jpatchercontroller_setattr(p->controller, 1, &self, "embed"_sym, -1, 1, &off);
    EXPECT_EQ(jpatcher_getnamedbox(inside(box), "changed"_sym), nullptr);
    ASSERT_NE(in(box, "in-1"), nullptr) << posted();
    jpatchercontroller_undo(p->controller);
    EXPECT_NE(jpatcher_getnamedbox(inside(box), "changed"_sym), nullptr);
    EXPECT_TRUE(object_attr_getlong(box, "embed"_sym));
    jpatchercontroller_redo(p->controller);
    EXPECT_EQ(jpatcher_getnamedbox(inside(box), "changed"_sym), nullptr);
    EXPECT_NE(in(box, "in-1"), nullptr);
}

// No file holds them, and nobody was asked whether they may go.
TEST_F(PatchersInBoxes, KeepUnsavedEditsThroughUndo) {
    // The file for the case in which the box is given another name: it has no boxes, so "in-1"
    // can't be found in it.
    write("other.zubpat", R"({"patcher": {"boxes": [], "lines": []}})");
    const auto remove = [this](atom* box) {
        jpatchercontroller_removeobjects(p->controller, 1, box);
    };
    const auto pack = [this](atom* box) { tell_editor(p->controller, "encapsulate"_sym, 1, box); };
    const auto choose_other = [this](atom* box) {
        atom name;
        atom_setsym(&name, "other.zubpat"_sym);
        jpatchercontroller_setattr(p->controller, 1, box, "name"_sym, -1, 1, &name);
    };
    const auto embed = [this](atom* box) {
        atom on;
        atom_setlong(&on, 1);
        jpatchercontroller_setattr(p->controller, 1, box, "embed"_sym, -1, 1, &on);
    };
    // Each case pairs the inside of a box's JSON, without braces because the id is put before it,
    // with the edit that takes the changed patcher away.
    const struct {
        const char *what, *box;
        std::function<void(atom*)> edit;
    } cases[] = {
        {"removed", R"("zubclass": "bpatcher", "name": "small.zubpat")", remove},
        {"packed", R"("zubclass": "bpatcher", "name": "small.zubpat")", pack},
        {"another file", R"("zubclass": "bpatcher", "name": "small.zubpat")", choose_other},
        {"embedded", R"("zubclass": "bpatcher", "name": "small.zubpat")", embed},
        {"object removed", R"("zubclass": "newobj", "text": "small")", remove},
        {"object packed", R"("zubclass": "newobj", "text": "small")", pack},
    };
    _jbox* const other = new_box(p, "viewbox", R"({"id": "other"})");
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // Looked up by its id each time, as removing a box and undoing that may leave another
        // object in its place. A pointer kept from before the edit could be stale.
        const auto box = [this] { return jpatcher_getboxfromid(p, "edited"_sym); };
        // True only if all of it is back: the box, its patcher still tied to a file, the changed
        // name, the mark for unsaved changes, and the one line to the other box.
        const auto has_edits = [&] {
            return box() && inside(box()) && inside(box())->path && in(box(), "in-1") &&
                   in(box(), "in-1")->varname == "changed"_sym &&
                   jpatcher_getdirty(inside(box())) && linklist_getsize(p->lines) == 1;
        };
        make(R"({"id": "edited", )" + std::string(c.box) + "}");
        connect(box(), 0, other, 0);
        object_method(inside(box()), "allowmod"_sym);
        jbox_set_varname(in(box(), "in-1"), "changed"_sym);
        jpatcher_set_dirty(inside(box()), 1);
        ASSERT_TRUE(has_edits());
        atom self;
        atom_setobj(&self, box());
        c.edit(&self);
        // Each edit breaks a different part of this. Removing takes the box out of p, for example,
        // while embedding leaves the box but makes the path 0.
        EXPECT_FALSE(has_edits());
        // Twice round, because the first redo takes the edited patcher away again and the second
        // undo has to find it nonetheless.
        for (int i = 0; i < 2; ++i) {
            jpatchercontroller_undo(p->controller);
            EXPECT_TRUE(has_edits());
            jpatchercontroller_redo(p->controller);
            EXPECT_FALSE(has_edits());
        }
        // Undone once more so that there is a box to free. Its line must go with it, as the next
        // case counts on exactly one line in p.
        jpatchercontroller_undo(p->controller);
        object_free(box());
    }
}

// Tabs on stage: the page must change, and no step of undo knows of it.
TEST_F(PatchersInBoxes, KeepEditsMadeByHandWhileMessagesShowOthers) {
    // Both files have the same contents, so what tells them apart is the file's name and the edits
    // made here.
    write("one.zubpat", small_patcher);
    write("two.zubpat", small_patcher);
    write("holder.zubpat", R"({"patcher": {"boxes": [
        {"box": {"zubclass": "bpatcher", "id": "in-1", "name": "one.zubpat"}}]}})");
    const auto box = [this] { return jpatcher_getboxfromid(p, "outer"_sym); };
    // With "holder.zubpat", "in-1" is a bpatcher and the page is the patcher inside it; with the
    // others "in-1" is the red box and the page is the outer patcher. The same steps thus test
    // edits one level down as well.
    const auto page = [&] { // in which one edits
        return inside(in(box(), "in-1")) ? inside(in(box(), "in-1")) : inside(box());
    };
    const auto has_edits = [&] {
        return jpatcher_getnamedbox(page(), "changed"_sym) && jpatcher_getdirty(page()) &&
               page()->editedabstraction;
    };
    for (const char* const message : {"replace", "name"})
        for (const char* const first : {"one.zubpat", "holder.zubpat"}) {
            SCOPED_TRACE(std::string(message) + " " + first);
            // Hides the fixture's show() within this loop. An ASSERT in here leaves the lambda but
            // not the test, which goes on with the next line.
            const auto show = [&](const char* name) {
                atom file;
                atom_setsym(&file, gensym(name));
                object_method_typed(box(), gensym(message), 1, &file, nullptr);
                ASSERT_NE(inside(box()), nullptr);
                ASSERT_EQ(inside(box())->filename, gensym(name));
            };
            add(R"(, "name": ")" + std::string(first) + '"');
            object_method(page(), "allowmod"_sym);
            jbox_set_varname(jpatcher_getboxfromid(page(), "in-1"_sym), "changed"_sym);
            jpatcher_set_dirty(page(), 1);
            ASSERT_TRUE(has_edits());
            show("two.zubpat");
            EXPECT_FALSE(has_edits());
            show(first);
            EXPECT_TRUE(has_edits());
            show(first); // the same tab again
            EXPECT_TRUE(has_edits());
            show("two.zubpat");
            // The box is removed and brought back while it shows the other file. The edits to the
            // hidden page must outlast that too, though they aren't in the patcher seen at the
            // time.
            atom self;
            atom_setobj(&self, box());
            jpatchercontroller_removeobjects(p->controller, 1, &self);
            jpatchercontroller_undo(p->controller);
            EXPECT_FALSE(has_edits());
            show(first);
            EXPECT_TRUE(has_edits());

            // Each has its own.
            show("two.zubpat");
            object_method(page(), "allowmod"_sym);
            jbox_set_varname(in(box(), "in-1"), "second"_sym);
            jpatcher_set_dirty(page(), 1);
            for (int i = 0; i < 3; ++i) {
                show(first);
                EXPECT_TRUE(has_edits());
                show("two.zubpat");
                EXPECT_TRUE(jpatcher_getnamedbox(page(), "second"_sym));
            }
            show(first);

            // What isn't edited begins anew each time.
            jpatcher_marksaved(page());
            show("two.zubpat");
            show(first);
            EXPECT_FALSE(has_edits());
            object_free(box());
        }
}

TEST_F(PatchersInBoxes, HearWhetherTheirWindowIsActive) {
    write("front.zubpat", R"({"patcher": {"boxes": [
        {"box": {"zubclass": "newobj", "id": "front", "text": "active"}}], "lines": []}})");
    _jbox* const box = add(R"(, "name": "front.zubpat")");
    ASSERT_NE(in(box, "front"), nullptr);
    // Stands at the outlet of the object "active" and notes what comes out of it, under the name
    // "front".
    receiver* const out = receiver_new("front");
    outlet_add(jbox_getoutlet(in(box, "front"), 0), out);
    ::heard();
    object_method(view, "activate"_sym, 1L);
    EXPECT_EQ(::heard(), "front: int 1");
    // The view goes while the patcher and its boxes stay, and to them this has to look like a
    // window that is no longer active.
    object_free(view);
    EXPECT_EQ(::heard(), "front: int 0");
    // The box outlives the receiver, so the outlet has to let go of it before it is freed.
    outlet_rm(jbox_getoutlet(in(box, "front"), 0), out);
    freeobject(out);
}

// The message "wclose" of "thispatcher" or "pcontrol".
TEST_F(PatchersInBoxes, StayWhenTheirPatcherClosesItsWindows) {
    _jbox* const box = add(R"(, "name": "small.zubpat")");
    show(inside(box));
    EXPECT_EQ(linklist_getsize(inside(box)->views), 2);
    // Of the two views, the message closes the one that was opened by show(). The one in the box
    // stays and goes on being painted.
    typedmess(inside(box), "wclose"_sym, 0, nullptr);
    EXPECT_EQ(linklist_getsize(inside(box)->views), 1);
    EXPECT_TRUE(is_red(50 + 40, 40 + 25));
}

TEST_F(PatchersInBoxes, KeepUnsavedEditsWithOtherArguments) {
    write("small2.zubpat", small_patcher);
    const auto box = [this] { return jpatcher_getboxfromid(p, "typed"_sym); };
    make(R"({"zubclass": "newobj", "id": "typed", "text": "small 1"})");
    ASSERT_NE(inside(box()), nullptr);
    object_method(inside(box()), "allowmod"_sym);
    jbox_set_varname(in(box(), "in-1"), "changed"_sym);
    jpatcher_set_dirty(inside(box()), 1);
    // "small 2" names the same file with another argument, so the edited patcher is kept. "small2"
    // is another file, and its patcher comes without the changed name and without unsaved changes.
    for (const auto& [text, kept] : {std::pair("small 2", true), {"small2", false}}) {
        SCOPED_TRACE(text);
        // As if typed: the text is put into the box's field and then entered. The box is looked up
        // again afterwards, since entering may replace it.
        object_method(box()->textfield, "settext"_sym, text);
        object_method(box(), "enter"_sym);
        ASSERT_NE(inside(box()), nullptr);
        EXPECT_EQ(jpatcher_getnamedbox(inside(box()), "changed"_sym) != nullptr, kept);
        EXPECT_EQ(jpatcher_getdirty(inside(box())), kept);
    }
}

TEST_F(PatchersInBoxes, KeepUnsavedEditsInABoxOfAnotherKind) {
    const auto box = [this] { return jpatcher_getnamedbox(p, "kind"_sym); };
    make(R"({"zubclass": "newobj", "id": "k", "text": "small", "varname": "kind"})");
    ASSERT_NE(inside(box()), nullptr);
    object_method(inside(box()), "allowmod"_sym);
    jbox_set_varname(in(box(), "in-1"), "changed"_sym);
    jpatcher_set_dirty(inside(box()), 1);
    for (const char* const kind : {"transform_tobpatcher", "transform_topatcher"}) {
        SCOPED_TRACE(kind);
        // The message goes to different objects: for a "newobj" to the patcher inside it, for a
        // "bpatcher" to the box. The first round turns one into the other, the second goes back.
        void* const owner = object_classname(box()) == "newobj"_sym ? (void*)inside(box()) : box();
        _dictionary* d = nullptr;
        object_method(owner, gensym(kind), nullptr, &d);
        ASSERT_NE(d, nullptr);
        // The old box is freed before the new one is made, so the unsaved edits must survive
        // without it. The name is added to the dictionary because box() finds the new one by it.
        object_free(box());
        dictionary_appendsym(d, "varname"_sym, "kind"_sym);
        atom argument, made;
        atom_setobj(&argument, d);
        jpatcher_newobject(p, "newobject"_sym, 1, &argument, &made);
        object_free(d);
        ASSERT_NE(inside(box()), nullptr);
        EXPECT_NE(jpatcher_getnamedbox(inside(box()), "changed"_sym), nullptr);
        EXPECT_TRUE(jpatcher_getdirty(inside(box())));
    }
}

// Nobody was asked whether they may go, neither those of the box nor those of one inside it.
TEST_F(PatchersInBoxes, TakeUnsavedEditsAlongWhenTheyAreCut) {
    if (!runs_on_display())
        return;
    write("holder.zubpat", R"({"patcher": {"boxes": [
        {"box": {"zubclass": "newobj", "id": "in-1", "text": "small"}}]}})");
    const auto box = [this] { return jpatcher_getnamedbox(p, "cut"_sym); };
    // These texts stop inside an open string; the file's name, a quote and a brace complete them.
    // Two kinds of box and two files make four cases.
    for (const char* const content :
         {R"("zubclass": "newobj", "text": ")", R"("zubclass": "bpatcher", "name": ")"})
        for (const char* const file : {"small.zubpat", "holder.zubpat"}) {
            SCOPED_TRACE(std::string(content) + file);
            make(R"({"id": "typed", "varname": "cut", )" + std::string(content) + file + "\"}");
            ASSERT_NE(inside(box()), nullptr);
            // With "holder.zubpat" the edits are made in the patcher of the box inside it,
            // otherwise in that of the cut box itself.
            const auto edited = [&] {
                return inside(in(box(), "in-1")) ? inside(in(box(), "in-1")) : inside(box());
            };
            object_method(edited(), "allowmod"_sym);
            jbox_set_varname(jpatcher_getboxfromid(edited(), "in-1"_sym), "changed"_sym);
            jpatcher_set_dirty(edited(), 1);
            atom self;
            atom_setobj(&self, box());
            ASSERT_EQ(jpatchercontroller_cutboxes(p->controller, 1, &self), 0);
            ASSERT_EQ(box(), nullptr);
            jpatchercontroller_paste(p->controller);
            // Found by its scripting name "cut", which has to come back with the paste.
            ASSERT_NE(box(), nullptr);
            EXPECT_NE(jpatcher_getnamedbox(edited(), "changed"_sym), nullptr);
            EXPECT_TRUE(jpatcher_getdirty(edited()));
            object_free(box());
        }
}

TEST_F(PatchersInBoxes, OfferTheirPatcherInTheMenuOfTheBox) {
    // Joins the entries, one to a line, so that a single comparison checks their number, order and
    // wording. The array is allocated by the one who is asked and freed here; the symbols in it
    // are not.
    const auto offered = [this](_jbox* box) {
        long count = 0;
        symbol** names = nullptr;
        object_method(view, "objectspecific_enumerate"_sym, nullptr, box, &count, &names);
        std::string all;
        for (long i = 0; i < count; ++i)
            all += std::string(names[i]->name) + "\n";
        if (names)
            sysmem_freeptr(names);
        return all;
    };
    _jbox* const box = add(R"(, "name": "small.zubpat")");
    EXPECT_EQ(offered(box), "Open Original small.zubpat\nNew View of small.zubpat\n");
    object_attr_setlong(box, "embed"_sym, 1);
    EXPECT_EQ(offered(box),
              "New Patcher With Contents of Embedded Patcher\nNew View of Embedded Patcher\n");
    EXPECT_EQ(offered(make(R"({"zubclass": "newobj", "text": "small"})")),
              "Open Original \"small\"\n");
    _jbox* const made = make(R"({"zubclass": "newobj", "text": "p inner", "patcher": {}})");
    EXPECT_EQ(offered(made), "");
    ((_jpatcher*)jbox_get_object(made))->abstraction = 1; // as all within an abstraction are
    EXPECT_EQ(offered(made), "");
    EXPECT_EQ(offered(add("")), "");

    // The menu bar's commands are for the selected one.
    patcherview_set_locked(view, 0);
    // Selects this one box and asks for both commands, so it is false as soon as either is
    // disabled.
    const auto opens = [this](_jbox* selected) {
        atom a;
        atom_setobj(&a, selected);
        object_attr_setvalueof(view, "selectedboxes"_sym, 1, &a);
        return object_commandenabled(view, "openoriginal"_sym) &&
               object_commandenabled(view, "allowmod"_sym);
    };
    EXPECT_FALSE(opens(made));
    EXPECT_TRUE(opens(add(R"(, "name": "small.zubpat")")));
    _jbox* const named = make(R"({"zubclass": "newobj", "text": "small"})");
    EXPECT_TRUE(opens(named));
    atom both[2];
    atom_setobj(both, named);
    atom_setobj(both + 1, made);
    object_attr_setvalueof(view, "selectedboxes"_sym, 2, both);
    EXPECT_FALSE(object_commandenabled(view, "openoriginal"_sym)); // which one?
    object_method(inside(named), "allowmod"_sym);
    EXPECT_FALSE(opens(named)); // it is edited
    // The box is still the one selected, so it was "allowmod" that made the check above fail: its
    // patcher may be edited already, but its original can still be opened.
    EXPECT_TRUE(object_commandenabled(view, "openoriginal"_sym));
}

TEST_F(PatchersInBoxes, OpenWhenTheyAreToBeEdited) {
    if (!runs_on_display())
        return;
    atom named, done;
    atom_setobj(&named, make(R"({"zubclass": "newobj", "text": "small"})"));
    auto* const box = (_jbox*)atom_getobj(&named);
    patcherview_set_locked(view, 0);
    object_attr_setvalueof(view, "selectedboxes"_sym, 1, &named);
    // An object box with a name shows nothing of its patcher, so there is no view until the
    // command opens one.
    EXPECT_EQ(jpatcher_get_firstview(inside(box)), nullptr);
    object_method_typed(view, "allowmod"_sym, 0, nullptr, &done);
    EXPECT_NE(jpatcher_get_firstview(inside(box)), nullptr);
    EXPECT_TRUE(inside(box)->editedabstraction);
}

// Which of its own entries in the menu was chosen: from 1 behind the last line between them.
TEST_F(PatchersInBoxes, TellOtherBoxesWhatWasChosen) {
    _jbox* const box = new_box(p, "viewbox", R"({"patching_rect": [50, 200, 50, 20]})");
    // Static, because the functions added below are plain pointers and their lambdas can't capture
    // anything.
    static std::string chosen;
    object_addmethod(
        box,
        (method) +
            [](void*, long* count, symbol*** names) {
                // The array has to come from sysmem_newptr(), as whoever asked for the entries
                // frees it with sysmem_freeptr().
                symbol* const all[] = {"About"_sym, "-"_sym, "First"_sym, "Second"_sym};
                *names = (symbol**)sysmem_newptr(sizeof all);
                *count = std::size(all);
                std::copy(std::begin(all), std::end(all), *names);
            },
        "objectspecific_enumerate", ATYPE_CANT, 0);
    object_addmethod(
        box, (method) + [](void*, long item) { chosen += std::to_string(item) + " "; },
        "objectspecific_itemchosen", ATYPE_CANT, 0);
    long count = 0;
    symbol** names = nullptr;
    object_method(view, "objectspecific_enumerate"_sym, nullptr, box, &count, &names);
    ASSERT_EQ(count, 4);
    sysmem_freeptr(names);
    // The dividing line has index 1, so "First" at 2 is told as 1 and "Second" at 3 as 2. "About"
    // lies before the line and is told as 0.
    for (const long index : {0, 2, 3})
        object_method(view, "objectspecific_itemchosen"_sym, index, nullptr, box);
    EXPECT_EQ(chosen, "0 1 2 ");
}

TEST_F(PatchersInBoxes, PlayOnWhileTheirFileIsBroken) {
    _jbox* const box = add(R"(, "name": "small.zubpat")");
    _jbox* const other =
        new_box(p, "viewbox", R"({"id": "other", "patching_rect": [50, 200, 50, 20]})");
    // One line at the outlet and one at the inlet: both would be lost if the box were without its
    // patcher's inlet and outlet for a moment.
    connect(box, 0, other, 0);
    connect(other, 0, box, 0);
    write("small.zubpat", R"({"patcher": )");
    _jpatcher* const before = inside(box);
    // Told directly, without waiting for the system to report the file. The JSON breaks off in the
    // middle, so the patcher that is playing has to stay, the very same object.
    object_method(before, "filechanged"_sym);
    EXPECT_EQ(inside(box), before);
    EXPECT_EQ(linklist_getsize(p->lines), 2);
    write("small.zubpat", small_patcher);
    object_attr_touch(box, "name"_sym);
    ASSERT_NE(inside(box), nullptr) << posted();
    EXPECT_EQ(linklist_getsize(p->lines), 2);
    EXPECT_EQ(jbox_numinlets(box), 1);
    EXPECT_NE(posted().find("error parsing patcher file small.zubpat"), std::string::npos);
}

// In overdrive, a clock's message comes on another thread, where no patcher can be made.
TEST_F(PatchersInBoxes, AreReplacedByClocksToo) {
    _jbox* const box = add("");
    ASSERT_EQ(inside(box), nullptr);
    atom file;
    atom_setsym(&file, "small.zubpat"_sym);
    for (const char* message : {"replace", "name"}) {
        SCOPED_TRACE(message);
        elsewhere([&] { object_method_typed(box, gensym(message), 1, &file, nullptr); });
        // The message only leaves work behind when it comes from the other thread; this carries it
        // out here, where patchers can be made.
        sched_dequeue();
        EXPECT_NE(in(box, "in-1"), nullptr);
        // Empties the box again, or the second message would pass on the patcher that the first
        // one brought.
        object_method(box, "setpatcher"_sym, nullptr);
    }
}

TEST_F(PatchersInBoxes, FollowTheirFileButNotTheirOwnSave) {
    _jbox* const first = add(R"(, "name": "small.zubpat", "id": "a")");
    _jbox* const second = add(R"(, "name": "small.zubpat", "id": "b")");
    // A patcher that is read again gets another id, so comparing these shows whether it was
    // replaced.
    const symbol *one = inside(first)->patcherid, *two = inside(second)->patcherid;

    // One of them is edited in place and saved: the other follows, at once.
    object_method(inside(first), "allowmod"_sym);
    jbox_set_varname(in(first, "in-1"), "edited"_sym);
    jpatcher_set_dirty(inside(first), 1);
    // While its patcher has unsaved edits, the box's file can't be changed by this attribute;
    // saving makes it available again.
    EXPECT_TRUE(object_attr_getdisabled(first, "name"_sym));
    EXPECT_FALSE(object_attr_getdisabled(second, "name"_sym));
    EXPECT_EQ(jpatcher_saveto(inside(first), nullptr, "small.zubpat", id(), 0), 0);
    EXPECT_FALSE(object_attr_getdisabled(first, "name"_sym));
    EXPECT_EQ(inside(first)->patcherid, one);
    EXPECT_NE(inside(second)->patcherid, two);
    EXPECT_NE(jpatcher_getnamedbox(inside(second), "edited"_sym), nullptr);
    two = inside(second)->patcherid;
    // Lets 40 rounds pass, about 0.4 s of real time, in which the system may report the save.
    // Neither patcher may be read again because of it.
    wait_until([n = 0]() mutable { return ++n > 40; });
    EXPECT_EQ(inside(first)->patcherid, one);
    EXPECT_EQ(inside(second)->patcherid, two);

    // Another program writes it.
    write("small.zubpat", small_patcher);
    // Dates the file two hours back, so it is older than the one that was saved before. A file
    // that merely differs, without being newer, has to be noticed too.
    std::filesystem::last_write_time(folder / "small.zubpat",
                                     std::filesystem::file_time_type::clock::now() -
                                         std::chrono::hours(2));
    EXPECT_TRUE(wait_until(
        [&] { return inside(first)->patcherid != one && inside(second)->patcherid != two; }));
    EXPECT_TRUE(is_red(50 + 40, 40 + 25));
}

TEST_F(PatchersInBoxes, AreFoundByTheNameThatWasTyped) {
    for (const char* const name : {"two words", "808", "007"}) {
        write(std::string(name) + ".zubpat", small_patcher);
        // A name with a space is typed in quotes, written as \" since the text stands in JSON. The
        // other two look like numbers and go without: read as a number, 007 would lose its zeros
        // and no longer match the file.
        const std::string typed = strchr(name, ' ') ? R"(\")" + std::string(name) + R"(\")" : name;
        _jbox* const box = make(R"({"zubclass": "newobj", "text": "bpatcher )" + typed + "\"}");
        ASSERT_NE(box, nullptr);
        EXPECT_NE(inside(box), nullptr) << name;
    }
}

TEST_F(PatchersInBoxes, AreNotFoundInThemselves) {
    write("loop.zubpat", R"({"patcher": {"boxes": [{"box": {"zubclass": "bpatcher", "id": "again",
        "name": "loop.zubpat", "patching_rect": [10, 10, 100, 60]}}], "lines": []}})");
    _jbox* const box = add(R"(, "name": "loop.zubpat")");
    ASSERT_NE(in(box, "again"), nullptr);
    // The file is loaded once; the box in it that names the same file exists but stays empty,
    // which ends the recursion at the first level.
    EXPECT_EQ(inside(in(box, "again")), nullptr);
    EXPECT_NE(posted().find("attempting to load itself"), std::string::npos);
    paint(view);
}

TEST_F(PatchersInBoxes, GoInAnyOrder) {
    for (const char* what : {"box", "patcher inside", "view", "patcher", "box inside"}) {
        SCOPED_TRACE(what);
        _jpatcher* const around = new_patcher();
        jpatcher_filename(around, "other.zubpat", id());
        _patcherview* const shown = show(around);
        patcherview_set_locked(shown, 1);
        _jbox* const box = add(R"(, "name": "small.zubpat")", around);
        // The id is kept because the patcher itself may be gone by the time it is looked for.
        const symbol* const id = inside(box)->patcherid;
        if (!strcmp(what, "box")) {
            object_free(box);
            EXPECT_EQ(jpatcher_frompatcherid((symbol*)id), nullptr);
        } else if (!strcmp(what, "patcher inside")) {
            object_method(box, "setpatcher"_sym, nullptr);
            paint(shown);
        } else if (!strcmp(what, "view")) {
            object_free(shown);
            // The inner view depends on the one around it and goes with it, while the patcher it
            // showed lives on in its box.
            EXPECT_EQ(linklist_getsize(inside(box)->views), 0);
        } else if (!strcmp(what, "patcher")) {
            object_free(around);
        } else {
            // With this hint the red box frees itself when it is clicked, in the midst of handling
            // the mouse. The second click goes to the same place, where nothing is left.
            jbox_set_hintstring(in(box, "in-1"), "die");
            OffscreenWindow window(shown);
            window.click({90, 65});
            EXPECT_EQ(in(box, "in-1"), nullptr);
            window.click({90, 65});
        }
    }
}

// Its contents are there to be played: they are edited in a window of their own.
TEST_F(PatchersInBoxes, StayLockedWhateverUnlocksThem) {
    _jbox* const box = add(R"(, "embed": 1, "patcher": {"boxes": []})");
    ASSERT_NE(inside(box), nullptr);
    auto* const contained = (_patcherview*)jboxview_find_containedview(box, view);
    ASSERT_NE(contained, nullptr);
    EXPECT_TRUE(contained->locked);
    // Two ways to unlock the view, the function and the attribute; neither may have an effect on
    // the one in the box.
    patcherview_set_locked(contained, 0);
    EXPECT_TRUE(contained->locked);
    object_attr_setchar(contained, "locked"_sym, 0);
    EXPECT_TRUE(contained->locked);
    _patcherview* const window = show(inside(box));
    patcherview_set_locked(window, 1);
    // The patcher's attribute reaches all its views and the function just the window. The window
    // has to follow in both directions, while the view in the box stays locked.
    for (const bool locked : {false, true}) {
        object_attr_setchar(inside(box), "locked"_sym, locked); // all its views
        patcherview_set_locked(window, locked);
        EXPECT_EQ(window->locked != 0, locked);
        EXPECT_TRUE(contained->locked);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
