// Windows that come back: from what is kept of open patchers, and from old text files.
#include "files/paths/writingthread.h"
#include "files/types/filetype.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/editorlog.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/recoveryrecords.h"
#include "patcher/saving/workspace.h"
#include "patcher/views/activewindow.h"
#include "patcher/views/obtrusiveerrors.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <cstddef>
#include <functional>
#include <utility>
#include <vector>

// Opens patchers in real windows, takes those windows away or replaces them, and compares what
// comes back with what was there. Several tests make the same round trip:
// jpatcher_getzubworkspacedata fills a dictionary, the patcher is freed,
// jpatcher_restorefromzubworkspace opens it again, and loader_findtoplevelwindow looks it up by
// file name and folder. Others have the windows return through undo or a changed file, and one
// reads the window settings of an old text file. The tests share global state, such as the log
// folder, the change hook and the object behind the symbol zub, so those that replace it put a
// value back at their end.
extern short g_editorlogs_folder;

class RestoredWindows : public ViewTest, public TestFolder {
protected:
    // Stands between a change to a window and the check of its result. Where a new window asks for
    // the keys a second time, the tests use the longer handle_messages(600) instead.
    static void settle() { handle_messages(30); }
    // The view answers through the pointer that it is given, so the result stays null if nothing
    // is written there.
    static void* window_of(void* view) {
        void* window = nullptr;
        object_method(view, "getholder"_sym, &window);
        return window;
    }
};

TEST_F(RestoredWindows, LieWhereTheyWere) {
    // Without a display the test returns early and counts as passed, not as failed.
    if (!runs_on_display())
        return;
    write("song.zubpat", R"({"patcher": {"fileversion": 1, "rect": [100, 100, 400, 300],
        "boxes": [{"box": {"zubclass": "newobj", "id": "a", "text": "int"}}]}})");
    auto* const x = (_jpatcher*)fileload("song.zubpat", id());
    ASSERT_TRUE(x);
    jpatcher_vis_imp(x, 1);
    // jpatcher_vis_imp has made the first view. This makes another one of the same patcher and
    // shows it, hence the two views expected next.
    object_method(object_method(x, "makeview"_sym, nullptr), "vis"_sym);
    ASSERT_EQ(linklist_getsize(x->views), 2);
    void* const second = linklist_getindex(x->views, 1);
    const int right =
        juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->totalArea.getRight();
    // With a width of 500, 200 of it lie beyond the right edge: if the display ends at 1920, the
    // window goes from 1620 to 2120.
    const _rect place{right - 300., 220, 500, 350}; // it hangs over the edge
    patcherview_set_rect(second, &place);
    // Only the second view is unlocked, so a restore that gave both views the same state would
    // fail below.
    patcherview_set_locked(second, 0);
    // The title now differs from the file name, by which the restored patcher is looked up.
    x->title = "Second try"_sym;
    settle();
    _dictionary* const d = dictionary_new();
    // Has to come before object_free, as the dictionary is all that is left of the windows
    // afterwards.
    jpatcher_getzubworkspacedata(x, d);
    object_free(x);

    jpatcher_restorefromzubworkspace(d, 1);
    settle();
    // The restored patcher is a new object; x is gone, so it must be found by name.
    auto* const y = (_jpatcher*)loader_findtoplevelwindow("song.zubpat", id());
    object_free(d);
    ASSERT_TRUE(y);
    ASSERT_EQ(linklist_getsize(y->views), 2);
    // The first view is expected with the rect from the file and locked, the second with the place
    // and the lock state set above.
    for (const auto& [index, expected, locked] :
         {std::tuple(0L, _rect{100, 100, 400, 300}, 1), std::tuple(1L, place, 0)}) {
        void* const view = linklist_getindex(y->views, index);
        _rect rect{};
        patcherview_get_rect(view, &rect);
        EXPECT_EQ(rect.x, expected.x);
        EXPECT_EQ(rect.width, expected.width);
        EXPECT_EQ(patcherview_get_locked(view), locked);
        EXPECT_TRUE(patcherview_get_visible(view));
    }
    object_free(y);
}

// Also the innermost one.
TEST_F(RestoredWindows, LieInFrontOfTheSongThatOpensThem) {
    if (!runs_on_display())
        return;
    const WindowManager manager;
    // Three patchers, one in the other, the inner two marked as visible. Both boxes have the id
    // "a", so that one lambda can step inward from any level.
    write("song.zubpat", R"({"patcher": {"rect": [100, 100, 400, 300], "boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "p stage", "patcher": {
            "rect": [150, 150, 300, 200], "visible": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "a", "text": "p lights", "patcher": {
                "rect": [200, 200, 200, 100], "visible": 1, "boxes": []}}}]}}}]}})");
    auto* const x = (_jpatcher*)fileload("song.zubpat", id());
    ASSERT_TRUE(x);
    // Applied twice, it leads from the song to the innermost patcher.
    const auto inside = [](_jpatcher* around) {
        return (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(around, "a"_sym));
    };
    jpatcher_vis_imp(x, 1);
    const auto native = [](_jpatcher* patcher) {
        return object_method(window_of(jpatcher_get_firstview(patcher)), "getsyswind"_sym);
    };
    const auto expect_order = [&](_jpatcher* song) {
        handle_messages(600); // the newest window asks for the keys once more
        // Each pair names the front window first: the stage lies before the song, and the lights
        // before the stage.
        const std::pair<_jpatcher*, _jpatcher*> pairs[] = {{inside(song), song},
                                                           {inside(inside(song)), inside(song)}};
        for (const auto& [front, back] : pairs)
            EXPECT_TRUE(lies_in_front(native(front), native(back)));
    };
    expect_order(x);
    const Owned<_dictionary> kept(dictionary_new());
    // Taken before the song is raised again, so that the raise can't be part of what is kept. The
    // restored windows must lie as they did after the first opening.
    jpatcher_getzubworkspacedata(x, kept.get());
    jpatcher_vis_imp(x, 1); // whoever asks for the song sees it
    // Polled, because the new order need not be there as soon as the call returns.
    EXPECT_TRUE(wait_until([&] { return lies_in_front(native(x), native(inside(x))); }));
    object_free(x);

    jpatcher_restorefromzubworkspace(kept.get(), 1);
    auto* const y = (_jpatcher*)loader_findtoplevelwindow("song.zubpat", id());
    ASSERT_TRUE(y);
    expect_order(y);
    object_free(y);
}

// What is kept of them is written soon after.
TEST_F(RestoredWindows, TellOfEachChange) {
    if (!runs_on_display())
        return;
    write("song.zubpat", R"({"patcher": {"fileversion": 1, "rect": [100, 100, 400, 300], "boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "p deep", "patcher": {"boxes": []}}}]}})");
    auto* const x = (_jpatcher*)fileload("song.zubpat", id());
    ASSERT_TRUE(x);
    void* const view = jpatcher_vis_imp(x, 1);
    void* const inner =
        jpatcher_vis_imp((_jpatcher*)jbox_get_object(jpatcher_getboxfromid(x, "a"_sym)), 1);
    // Lets the opening finish before the hook is in place, so that its own changes aren't counted
    // for the first case.
    settle();
    // The cases run in this order on the same windows and their effects add up: the view that is
    // zoomed has already been moved and unlocked. Closing concerns the inner window alone.
    const struct {
        const char* what;
        std::function<void()> change;
    } cases[] = {
        {"moved",
         [=] {
             const _rect place{180, 160, 420, 310};
             patcherview_set_rect(view, &place);
         }},
        {"unlocked", [=] { patcherview_set_locked(view, !patcherview_get_locked(view)); }},
        {"zoomed", [=] { patcherview_set_zoomfactor(view, 2); }},
        {"closed", [=] { object_method(inner, "wclose"_sym); }},
    };
    // Static, so that the hook can count without capturing anything.
    static int s_changes;
    const auto before = std::exchange(g_zubworkspace_changed, [] { ++s_changes; });
    for (const auto& c : cases) {
        // Starts each case from zero, as otherwise the calls of an earlier case would let a later
        // one pass.
        s_changes = 0;
        c.change();
        settle();
        // One call is enough. A single change may well report more than once.
        EXPECT_GT(s_changes, 0) << c.what;
    }
    // Only EXPECT is used since the exchange. An ASSERT that failed there would return from the
    // test and leave the counting hook in place for the tests after it.
    g_zubworkspace_changed = before;
    object_free(x);
}

// One with unsaved edits, one that an unsaved edit has made, and one that was open as its file was
// saved.
TEST_F(RestoredWindows, StayClosed) {
    if (!runs_on_display())
        return;
    // Sends the logs to a folder of the test's own, where they can be read and written back below.
    g_editorlogs_folder = id("logs");
    // "open" is marked as visible and comes up along with the song. "edited" isn't, and is opened
    // by hand below.
    write("song.zubpat", R"({"patcher": {"fileversion": 1, "rect": [100, 100, 400, 300], "boxes": [
        {"box": {"zubclass": "newobj", "id": "edited", "text": "p verse", "patcher": {"boxes": [
            {"box": {"zubclass": "newobj", "id": "a", "text": "int"}}]}}},
        {"box": {"zubclass": "newobj", "id": "open", "text": "p chorus",
                 "patcher": {"visible": 1, "boxes": []}}}]}})");
    const auto inside = [](_jpatcher* x, const char* name) {
        return (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(x, gensym(name)));
    };
    // The windows are closed with and without a typed box, then left open with one. The last case
    // shows that windows stay away because they were closed, not because restoring loses them.
    const struct { bool closed, types; } cases[] = {{true, true}, {true, false}, {false, true}};
    for (const auto& c : cases) {
        // c refers to an element of the array itself, so the difference is its index, 0 to 2.
        SCOPED_TRACE(&c - cases);
        auto* const x = (_jpatcher*)fileload("song.zubpat", id());
        ASSERT_TRUE(x);
        jpatcher_vis_imp(x, 1);
        const Owned<_dictionary> typed(
            parse(R"({"box": {"zubclass": "newobj", "id": "typed", "text": "p coda"}})"));
        atom box;
        atom_setobj(&box, typed.get());
        // Nothing below opens the window of this new patcher, yet it is expected to be visible:
        // making the box has to open it.
        if (c.types)
            jpatchercontroller_newobjects(x->controller, 0, 1, &box);
        jpatcher_vis_imp(inside(x, "edited"), 1);
        const atom moved = symbol_atom("a");
        const _rect rect{90, 80, 50, 20};
        // Recorded, so that the restored patcher has an edit which can be undone.
        jpatchercontroller_setboxrect(inside(x, "edited")->controller, SETBOXRECT_RECORD, &moved,
                                      "patching_rect"_sym, &rect);
        settle();
        std::vector<const char*> names = {"edited", "open"};
        if (c.types)
            names.push_back("typed");
        for (const char* const name : names) {
            ASSERT_TRUE(inside(x, name)) << name;
            // Checked before closing, since a window that never opened would seem to stay closed.
            EXPECT_TRUE(jpatcher_getview(inside(x, name), GETVIEW_VISIBLE)) << name;
            if (c.closed)
                object_method(inside(x, name), "wclose"_sym);
        }
        settle();
        // Puts the edits on disk before the log is read.
        editorlog_writeall();
        const Owned<_dictionary> kept(dictionary_new());
        jpatcher_getzubworkspacedata(x, kept.get());
        symbol* name = ps_;
        dictionary_getsym(kept.get(), "logfilename"_sym, &name);
        const std::string log = std::string("logs/") + name->name;
        // Keeps a copy, because the log may not outlast the orderly end of its patcher.
        const std::string edits = read(log);
        object_free(x);
        // Must come before the log is written back, or a write that is still waiting could change
        // the file afterwards.
        writing_finish();
        write(log, edits); // as after a crash

        jpatcher_restorefromzubworkspace(kept.get(), 1);
        settle();
        auto* const y = (_jpatcher*)loader_findtoplevelwindow("song.zubpat", id());
        ASSERT_TRUE(y);
        for (const char* const name : names) {
            ASSERT_TRUE(inside(y, name)) << name;
            // Closed windows must have no visible view after the restore, and the others must have
            // one.
            EXPECT_EQ(jpatcher_getview(inside(y, name), GETVIEW_VISIBLE) == nullptr, c.closed)
                << name;
        }
        // The list may not exist, which counts as no notices.
        const auto notices = [y] {
            return y->obtrusiveerrors ? linklist_getsize(y->obtrusiveerrors) : 0;
        };
        EXPECT_EQ(notices(), 1);
        if (!c.types) { // else nobody can tell whether all is as in the file
            // The moved box is the only edit in this case. Once it is undone, the patcher is as in
            // its file and the notice has to go.
            jpatchercontroller_undo(inside(y, "edited")->controller);
            EXPECT_EQ(notices(), 0);
        }
        object_free(y);
        // The next case uses the same folder, so no write of this one may be left over.
        writing_finish();
    }
    g_editorlogs_folder = 0;
}

// The next undo is meant for the same one.
TEST_F(RestoredWindows, LeaveTheKeysToTheOneInWhichAnEditIsUndone) {
    if (!runs_on_display())
        return;
    const WindowManager manager;
    _jpatcher* const x = new_patcher(R"({"rect": [100, 100, 400, 300], "boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "p deep",
                 "patcher": {"rect": [300, 200, 300, 200]}}}]})");
    // Looked up anew at each call, because the commands below take the part away and bring it
    // back.
    const auto part = [x] {
        return (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(x, "a"_sym));
    };
    void* const view = jpatcher_vis_imp(x, 1);
    jpatcher_vis_imp(part(), 1);
    void* const window = window_of(view);
    patcherview_set_locked(view, 0);
    handle_messages(600); // the newest window asks for the keys once more
    // Selects the window again at each try, as the inner one, opened later, may still take the
    // keys in between.
    ASSERT_TRUE(wait_until([=] {
        object_method(window, "selectwindow"_sym);
        settle();
        return jwind_getactive() == window;
    }));
    // The active window is checked after every command, since a part that returns with its window
    // could take the keys at any undo.
    for (const char* command : {"selectall", "encapsulate", "undo", "clr", "undo"}) {
        atom result;
        object_handlecommand(view, gensym(command), 0, nullptr, &result);
        handle_messages(600);
        EXPECT_EQ(jwind_getactive(), window) << command;
    }
    ASSERT_TRUE(part());
    // Shows that the window did come back, so that the checks above mean something.
    EXPECT_TRUE(jpatcher_get_firstview(part()));
}

TEST_F(RestoredWindows, ShowWhatWasSeen) {
    if (!runs_on_display())
        return;
    // The far box stretches the canvas well beyond the window of 300 by 200, which leaves room to
    // scroll to 700, 500.
    _jpatcher* const x = new_patcher(R"({"rect": [100, 100, 400, 300], "boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "p deep",
                 "patcher": {"rect": [300, 200, 300, 200], "boxes": [
            {"box": {"zubclass": "newobj", "id": "near", "text": "int",
                     "patching_rect": [10, 10, 50, 22]}},
            {"box": {"zubclass": "newobj", "id": "far", "text": "int",
                     "patching_rect": [1900, 1700, 50, 22]}}]}}}]})");
    // Asks the view that the part has now. Removing the box and undoing it replaces the view, so a
    // kept pointer wouldn't do.
    const auto seen = [x] {
        void* const part = jbox_get_object(jpatcher_getboxfromid(x, "a"_sym));
        std::vector<double> rect(4);
        object_attr_getdouble_array(jpatcher_get_firstview(part), "visiblecanvasrect"_sym, 4,
                                    rect.data());
        return rect;
    };
    jpatcher_vis_imp(x, 1);
    void* const view =
        jpatcher_vis_imp((_jpatcher*)jbox_get_object(jpatcher_getboxfromid(x, "a"_sym)), 1);
    settle();
    patcherview_set_zoomfactor(view, 1.5);
    const double place[] = {700, 500, 0, 0};
    object_attr_setdouble_array(view, "visiblecanvasrect"_sym, 4, place);
    settle();
    const std::vector<double> before = seen();
    // Makes sure that the view has really scrolled. Otherwise the comparison below would also hold
    // for a view that starts at its origin.
    ASSERT_NEAR(before[0], 700, 1);
    const atom part = symbol_atom("a");
    jpatchercontroller_removeobjects(x->controller, 1, &part);
    // The redo removes the box again, so the second round checks that the place also survives a
    // removal by redo.
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_undo(x->controller);
        settle();
        const std::vector<double> now = seen();
        for (int side = 0; side < 4; ++side)
            EXPECT_NEAR(now[side], before[side], 1) << side;
        jpatchercontroller_redo(x->controller);
    }
    object_free(x);
}

TEST_F(RestoredWindows, ObeyOldTextFiles) {
    if (!runs_on_display())
        return;
    // The four numbers of the vpatcher line are left, top, right and bottom: 510 - 110 gives the
    // width of 400 and 420 - 120 the height of 300 that are expected below. The two flags are to
    // turn off hasgrow and haszoom.
    write("old.zub", "zub v2;\r#N vpatcher 110 120 510 420;\r#P window flags nogrow nozoom;\r"
                     "#P window linecount 1;\r#P newex 10 20 50 196617 int 4;\r#P window exec;\r"
                     "#P pop;\r");
    auto* const x = (_jpatcher*)fileload_type("old.zub", id(), filetype("TEXT"));
    ASSERT_TRUE(x);
    auto* const view = (_patcherview*)jpatcher_vis_imp(x, 1);
    ASSERT_TRUE(view);
    settle();
    void* const window = window_of(view);
    ASSERT_TRUE(window);
    EXPECT_EQ(object_attr_getchar(window, "hasgrow"_sym), 0);
    EXPECT_EQ(object_attr_getchar(window, "haszoom"_sym), 0);
    _rect rect{};
    patcherview_get_rect(view, &rect);
    EXPECT_EQ(rect.width, 400);
    EXPECT_EQ(rect.height, 300);
    object_free(x);
}

// Who knows the window that is in front.
struct program {
    // Has to be the first member, as the struct is allocated and used as an object.
    object header;
    // Nothing here reads or sets these directly. They are reached through the attributes that
    // new_program adds at their offsets.
    object *window, *document;
};

static program* new_program() {
    zubclass* const c =
        class_new("restoringprogram", nullptr, nullptr, sizeof(program), nullptr, 0);
    class_addrow(
        c, {.name = "activewindow", .type = "object", .offset = (long)offsetof(program, window)});
    class_addrow(c, {.name = "activenonfloatingwindow",
                     .type = "object",
                     .offset = (long)offsetof(program, document)});
    class_register("nobox"_sym, c);
    // Allocated straight from the class, which is given no function of its own for making objects.
    return (program*)object_alloc(c);
}

// An abstraction is open in a window of its own, and its original is saved from another one.
TEST_F(RestoredWindows, StayWhileTheirFileIsReadAnew) {
    if (!runs_on_display())
        return;
    // Puts the test's own program behind the symbol for as long as the windows are open. The
    // former one is kept and returns at the end.
    void* const before_test = std::exchange("zub"_sym->thing, new_program());
    const char* const verse = R"({"patcher": {"rect": [100, 100, 400, 300], "boxes": []}})";
    write("verse.zubpat", verse);
    write("song.zubpat", R"({"patcher": {"rect": [50, 60, 400, 300],
        "boxes": [{"box": {"zubclass": "newobj", "id": "a", "text": "verse"}}]}})");
    auto* const song = (_jpatcher*)fileload("song.zubpat", id());
    ASSERT_TRUE(song);
    const auto inside = [song] {
        return (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(song, "a"_sym));
    };
    jpatcher_vis_imp(song, 1);
    // The box has found verse.zubpat and loaded it as a patcher.
    ASSERT_TRUE(jpatcher_is_patcher(inside()));
    void* const view = jpatcher_vis_imp(inside(), 1);
    // Differs from the rect in the file, so that a window opened anew from the file alone would be
    // noticed.
    const _rect place{200, 220, 500, 350};
    patcherview_set_rect(view, &place);
    // The same file once more, as a patcher of its own. It is shown last and so is expected in
    // front.
    auto* const original = (_jpatcher*)fileload("verse.zubpat", id());
    jpatcher_vis_imp(original, 1);
    // Holds on to the original's window itself, which stays the same while the abstraction is
    // replaced.
    const auto in_front = [window = window_of(jpatcher_get_firstview(original))] {
        return interface_gettopwindow() == window;
    };
    ASSERT_TRUE(wait_until(in_front));

    const symbol* const before = jpatcher_patcherid(inside());
    jpatcher_filechanged(inside());
    handle_messages(600); // a new window takes the keys once more
    // A new id proves that the patcher was replaced. Its old view is not to be used from here on.
    EXPECT_NE(jpatcher_patcherid(inside()), before);
    void* const again = jpatcher_get_firstview(inside());
    ASSERT_TRUE(again);
    EXPECT_TRUE(patcherview_get_visible(again));
    _rect rect{};
    patcherview_get_rect(again, &rect);
    EXPECT_EQ(rect.x, place.x);
    EXPECT_EQ(rect.width, place.width);
    EXPECT_TRUE(in_front());

    // One with edits of its own keeps them, and says so from behind.
    jpatcher_set_dirty(inside(), 1);
    jpatcher_filechanged(inside());
    settle();
    // Asks for the first notice of the song and for none of its details; a result of 0 means that
    // there is one.
    EXPECT_EQ(jpatcher_get_obtrusiveerror(song, 0, nullptr, nullptr, nullptr, nullptr, nullptr,
                                          nullptr, nullptr),
              0);
    EXPECT_TRUE(in_front());
    // Clean again, or the next change of the file would leave the patcher as it is.
    jpatcher_set_dirty(inside(), 0);

    // But the one that somebody works in stays in front.
    object_method(window_of(jpatcher_get_firstview(inside())), "selectwindow"_sym);
    // Looks up the view each time, because the file is read anew between the two uses. Without a
    // view the answer is no.
    const auto is_itself_in_front = [&] {
        const auto* const own = jpatcher_get_firstview(inside());
        return own && interface_gettopwindow() == window_of((void*)own);
    };
    ASSERT_TRUE(wait_until(is_itself_in_front));
    jpatcher_filechanged(inside());
    settle();
    EXPECT_TRUE(wait_until(is_itself_in_front));
    object_free(original);
    object_free(song);
    // The exchange hands back the test's program, which is freed last, after the patchers whose
    // windows may still need it.
    object_free(std::exchange("zub"_sym->thing, before_test));
}

TEST_F(RestoredWindows, LieBehindTheOneThatWasInFront) {
    if (!runs_on_display())
        return;
    void* const before_test = std::exchange("zub"_sym->thing, new_program());
    std::vector<_jpatcher*> patchers;
    std::vector<Owned<_dictionary>> kept;
    const char* const names[] = {"one.zubpat", "two.zubpat", "three.zubpat"};
    for (const char* name : names) {
        write(name,
              R"({"patcher": {"fileversion": 1, "rect": [100, 100, 400, 300], "boxes": []}})");
        patchers.push_back((_jpatcher*)fileload(name, id()));
        ASSERT_TRUE(patchers.back());
        jpatcher_vis_imp(patchers.back(), 1);
        settle();
    }
    const auto in_front = [](void* patcher) {
        return interface_gettopnonfloatingwindow() == window_of(jpatcher_get_firstview(patcher));
    };
    // The middle one is neither the first nor the last to be opened, so the order of restoring
    // can't bring it to the front by chance.
    object_method(window_of(jpatcher_get_firstview(patchers[1])), "stayinfront"_sym);
    handle_messages(600); // a new window takes the keys once more
    ASSERT_TRUE(wait_until([&] { return in_front(patchers[1]); }));
    // Everything is kept before the first patcher is freed, since each window that goes may change
    // which one is in front.
    for (_jpatcher* each : patchers)
        jpatcher_getzubworkspacedata(each, kept.emplace_back(dictionary_new()).get());
    for (_jpatcher* each : patchers)
        object_free(each);
    for (const auto& each : kept)
        jpatcher_restorefromzubworkspace(each.get(), 1);
    // Comes after the whole loop: each patcher restored later could cover the one that is to be in
    // front.
    jpatcher_frontrestored();
    handle_messages(600);
    void* const two = loader_findtoplevelwindow("two.zubpat", id());
    ASSERT_TRUE(two);
    EXPECT_TRUE(wait_until([&] { return in_front(two); }));
    // The pointers in patchers are no longer valid, so the restored ones are found by name to be
    // freed.
    for (const char* name : names)
        object_free((object*)loader_findtoplevelwindow(name, id()));
    object_free(std::exchange("zub"_sym->thing, before_test));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
