// What is dropped onto canvases and other components.

#include "files/searchpath/searchpath.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/prototypes.h"
#include "patcher/dragging/jdrag.h"
#include "patcher/editing/controller.h"
#include "patcher/fields.h"
#include "patcher/patcher.h"
#include "platform/desktop.h"
#include "tests/externals/support/externals.h"
#include "tests/support/folder.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/DragRecipient.h"
#include "ui/bubbles/MyBubbleMessageComponent.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/fileformat.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/typedmess.h"

#include <utility>

// Writes down what a drag tells it, and offers one action for things with the role it likes.
namespace {
// The header has to come first, because the object system handles a receiver through a pointer to
// its object.
struct receiver {
    object header;
    symbol* likes;
    bool again; // asks to be asked again
};

// One log for all receivers, a line for each message, so a test can check the order of messages
// across several targets. CanvasDrops::told reads and empties it.
std::string s_heard;

// The name is a template argument, so one body gives a separate function for each message, and the
// log tells which of them was called.
template <symbol_text name> void hear(receiver*, _jdrag*, void*, void*, long x, long y) {
    s_heard += std::string(name.text) + " " + std::to_string(x) + "," + std::to_string(y) + "\n";
}

// Moves leave no line in the log. They show there only through the "asked" that follows when the
// receiver wants to be asked again.
void hear_move(receiver* r, _jdrag*, void*, void*, long, long, long* again) {
    *again = r->again;
}

// It is borrowed from the last call of accept, so it means something only after a receiver has
// been asked.
_jdrag* s_drag; // the last one

// The question is logged before the role is compared, so refusals are heard too. A refusal returns
// 0 and adds no action, and a match adds one that sends "act" to this receiver.
long accept(receiver* r, _jdrag* drag, void*) {
    s_drag = drag;
    s_heard += "asked\n";
    if (!jdrag_matchdragrole(drag, r->likes, 0))
        return 0;
    jdrag_add(drag, r, "act"_sym, "Act", nullptr);
    return 1;
}

receiver* new_receiver(const char* likes) {
    // The class is made and registered on the first call only, and later receivers share it.
    static zubclass* const c = [] {
        zubclass* const c =
            class_new("dropreceiver", nullptr, nullptr, sizeof(receiver), nullptr, 0);
        class_addmethod(c, (method)accept, "acceptsdrag", ATYPE_CANT, 0);
        class_addmethod(c, (method)hear<"dragenter">, "dragenter", ATYPE_CANT, 0);
        class_addmethod(c, (method)hear<"dragdrop">, "dragdrop", ATYPE_CANT, 0);
        class_addmethod(c, (method)hear_move, "dragmove", ATYPE_CANT, 0);
        class_addmethod(
            c, (method) + [](receiver*) { s_heard += "dragexit\n"; }, "dragexit", ATYPE_CANT, 0);
        class_addmethod(
            c, (method) + [](receiver*) { s_heard += "dragfail\n"; }, "dragfail", ATYPE_CANT, 0);
        class_register("nobox"_sym, c);
        return c;
    }();
    // The class has no constructor of its own, so what the receiver likes is filled in here.
    auto* const r = (receiver*)object_alloc(c);
    r->likes = gensym(likes);
    return r;
}

// A component that passes drags on to a receiver. It makes the receiver and frees it, so the
// receiver must not be used after its Target has gone.
struct Target : juce::Component, DragRecipient {
    explicit Target(const char* likes) : r(new_receiver(likes)) { setRecipientComponent(this); }
    ~Target() override { object_free(r); }
    void* getDragReceiver(_jdrag*, juce::Point<int>) override { return r; }
    void* getDragReference() override { return nullptr; }

    receiver* r;
};
} // namespace

class CanvasDrops : public ViewTest, public TestFolder {
protected:
    // Returns the log and leaves it empty, so each check sees only what came after the one before.
    // Calls made just to drop the result serve the same end.
    static std::string told() { return std::exchange(s_heard, {}); }
};

TEST_F(CanvasDrops, ReachTheReceiverInOrder) {
    write("a.txt", "a");
    write("b.txt", "b");
    const std::string place = folder.string();
    const juce::StringArray files{place + "/a.txt", place + "/b.txt"};
    Target target("textfile"), other("textfile"), refuses("color");
    EXPECT_TRUE(target.isInterestedInFileDrag(files));
    // The first question has set s_drag. The pointer is kept to see whether the other targets are
    // asked about the same drag.
    _jdrag* const drag = s_drag;
    void* const item = jdrag_getobject(drag, 0);
    EXPECT_TRUE(other.isInterestedInFileDrag(files));
    EXPECT_EQ(jdrag_getobject(drag, 0), item); // looked at once
    EXPECT_EQ(jdrag_itemcount(drag), 2);
    EXPECT_FALSE(refuses.isInterestedInFileDrag(files));
    EXPECT_EQ(drag->actions->size(), 1u); // those of the one before
    told();

    // This target said yes just before, but the refusing one was asked last. Entering must still
    // go well without a new question, as the expected log shows.
    other.fileDragEnter(files, 5, 6);
    other.fileDragMove(files, 6, 7);
    // The move before this leaves no trace. With the flag set the next one asks again, which gives
    // the single "asked" between entering and dropping. A drop that was taken is followed by
    // "dragexit".
    other.r->again = true;
    other.fileDragMove(files, 7, 8);
    other.filesDropped(files, 8, 9);
    EXPECT_EQ(told(), "dragenter 5,6\nasked\ndragdrop 8,9\ndragexit\n");
    // Here entering asks once more before "dragenter" is sent, and dropping ends in "dragfail"
    // instead of "dragdrop".
    refuses.fileDragEnter(files, 1, 1);
    EXPECT_TRUE(refuses.isTimerRunning()); // keys may change its mind
    refuses.filesDropped(files, 1, 1);
    EXPECT_FALSE(refuses.isTimerRunning());
    EXPECT_EQ(told(), "asked\ndragenter 1,1\ndragfail\n");
    // The same two files in another order count as another drag, so the first item is now b.txt.
    EXPECT_TRUE(target.isInterestedInFileDrag({files[1], files[0]}));
    EXPECT_NE(std::string(jdrag_getitemstring(drag, 0, 0, 0)).find("b.txt"), std::string::npos);
    told();

    // Text can bring a role with it: the first string matches the receiver that likes color, the
    // second does not. A drag from within the program that only says "row 5" interests nobody.
    EXPECT_TRUE(refuses.isInterestedInTextDrag("color: 80ff0000"));
    EXPECT_FALSE(refuses.isInterestedInTextDrag("colour"));
    EXPECT_FALSE(target.isInterestedInDragSource({"row 5", nullptr, {}}));
    told();
}

// The box must have a text field. The text is copied, so the result stays good when the box
// changes or goes.
static std::string text_of(const _jbox* box) {
    return (const char*)object_method(box->textfield, "getptr"_sym);
}

TEST_F(CanvasDrops, OpenFilesWhereTheyFall) {
    write("found/Echo.zubpat", R"({"patcher": {"boxes": [], "lines": []}})");
    write("hidden/Other one.zubpat", R"({"patcher": {"boxes": [], "lines": []}})");
    if (!path_getcache())
        path_buildcache();
    // Only this folder joins the search path. That is why Echo can be named by its file name
    // alone, while the patcher in the other folder needs its folder in the text.
    path_build(&s_pathlist_search, id("found"), 1);
    _jpatcher* const p = new_patcher(R"({"rect": [0, 0, 400, 300]})");
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 0);
    // At a zoom of 2 the numbers on the canvas and those in its component differ. A place that was
    // not converted would put the box somewhere other than at 60, 40.
    view->canvas->zoomTo(2);
    const auto drop = [&](const std::string& name, double x, double y) {
        const juce::StringArray files{(folder / name).string()};
        // The calls come in the order the framework makes them: the question, entering, then the
        // drop. The place goes from canvas to screen and back to the component, since that is what
        // a drag reports.
        view->canvas->isInterestedInFileDrag(files);
        const juce::Point<int> place =
            view->canvas->getLocalPoint(nullptr, view->canvas->canvasToScreen(x, y));
        view->canvas->fileDragEnter(files, place.x, place.y);
        view->canvas->filesDropped(files, place.x, place.y);
        // New boxes are added at the end of the list, so the last one is what the drop has made.
        return (_jbox*)linklist_getindex(jpatcher_boxlist(p),
                                         linklist_getsize(jpatcher_boxlist(p)) - 1);
    };
    _jbox* made = drop("found/Echo.zubpat", 60, 40);
    ASSERT_TRUE(made);
    EXPECT_EQ(text_of(made), "Echo.zubpat");
    EXPECT_EQ(made->patching_rect.x, 60);
    EXPECT_EQ(made->patching_rect.y, 40);
    made = drop("hidden/Other one.zubpat", 10, 90);
    EXPECT_NE(text_of(made).find("hidden/Other one.zubpat"), std::string::npos);
    // A name with blanks and a colon has to survive being written into the text of a box and read
    // again. The box holds a patcher only if the file was found.
    write("hidden/take 12:30.zubpat", R"({"patcher": {"boxes": [], "lines": []}})");
    made = drop("hidden/take 12:30.zubpat", 10, 90);
    ASSERT_TRUE(jbox_get_object(made));
    EXPECT_EQ(object_classname(jbox_get_object(made)), "jpatcher"_sym); // found
    // A folder becomes a umenu, so that class has to be there before the drop.
    load_external("umenu");
    made = drop("hidden", 200, 90);
    EXPECT_EQ(object_classname(made), "umenu"_sym);
    // The search path is shared by the whole program, so the folder is taken out again before the
    // test ends.
    path_remove(&s_pathlist_search, id("found"), 1);
    EXPECT_EQ(jpatchercontroller_undo(jpatcher_get_controller(p)), 0);
}

// By its name alone only where that is found: beside the patcher that is saved with it.
TEST_F(CanvasDrops, NameTheSameFileForEachPatcher) {
    for (const char* const file : {"song/Echo.zubpat", "parts/Echo.zubpat"})
        write(file, R"({"patcher": {"boxes": [], "lines": []}})");
    if (!path_getcache())
        path_buildcache();
    // Drops the file and returns the text of the last box, or an empty string if the patcher has
    // no boxes.
    const auto drop = [this](_jpatcher* into, const char* file) -> std::string {
        _patcherview* const view = show(into);
        patcherview_set_locked(view, 0);
        const juce::StringArray files{(folder / file).string()};
        view->canvas->isInterestedInFileDrag(files);
        view->canvas->fileDragEnter(files, 20, 20);
        view->canvas->filesDropped(files, 20, 20);
        _linklist* const boxes = jpatcher_boxlist(into);
        return boxes->count ? text_of((_jbox*)linklist_getindex(boxes, boxes->count - 1)) : "";
    };
    _jpatcher* const song = new_patcher(R"({"boxes": [{"box": {"zubclass": "newobj", "id": "p",
        "text": "p inner", "patching_rect": [200, 200, 60, 22],
        "patcher": {"boxes": []}}}]})");
    _jpatcher* const other = new_patcher();
    auto* const inner = (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(song, "p"_sym));
    // The folders are set by hand, as if the patchers had been saved there. The inner one has a
    // folder that differs from its parent's.
    song->path = id("song");
    inner->path = id("parts"); // as that of an abstraction
    EXPECT_EQ(drop(song, "song/Echo.zubpat"), "Echo.zubpat");
    // This patcher has no folder set, so the name alone would not lead to the file and the whole
    // place is written.
    EXPECT_NE(drop(other, "song/Echo.zubpat").find("/song/Echo.zubpat"), std::string::npos);
    // The inner patcher's own folder decides. Measured from song, the bare name would mean the
    // other Echo.
    EXPECT_EQ(drop(inner, "parts/Echo.zubpat"), "Echo.zubpat");
}

// It lies neither in the search path nor beside the patcher that was opened last.
TEST_F(CanvasDrops, InsertAFileThatLiesBesideThePatcher) {
    write("song/Part.zubpat", R"({"patcher": {"boxes": [{"box": {"zubclass": "viewbox", "id": "a",
        "patching_rect": [0, 0, 50, 20]}}], "lines": []}})");
    _jpatcher* const p = new_patcher();
    p->path = id("song");
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 0);
    const juce::StringArray files{(folder / "song/Part.zubpat").string()};
    // This is the drag the canvas fills when it is asked below, so taking actions out of it here
    // changes what the drop can do.
    _jdrag* const drag = jdrag_new();
    view->canvas->isInterestedInFileDrag(files);
    view->canvas->fileDragEnter(files, 20, 20);
    // As if it had been chosen from the menu.
    std::erase_if(*drag->actions,
                  [](const dropaction& each) { return each.message != "drag_patcher_insert"_sym; });
    // With one action left there is nothing to choose from, and the drop has to carry out the
    // insertion.
    ASSERT_EQ(drag->actions->size(), 1u);
    view->canvas->filesDropped(files, 20, 20);
    ASSERT_EQ(jpatcher_boxlist(p)->count, 1);
    // The viewbox itself is in the patcher, not a box that holds the dropped patcher.
    EXPECT_EQ(object_classname(jpatcher_get_firstobject(p)), "viewbox"_sym);
}

TEST_F(CanvasDrops, InsertASnippetThatLiesBesideThePatcher) {
    write("song/Part.zubsnip", R"({"patcher": {"boxes": [{"box": {"zubclass": "viewbox",
        "id": "a", "patching_rect": [0, 0, 50, 20]}}], "lines": [],
        "snippetinfo": {"name": "Part"}}})");
    _jpatcher* const p = new_patcher();
    p->path = id("song");
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 0);
    const juce::StringArray files{(folder / "song/Part.zubsnip").string()};
    // Unlike with a patcher file, no action has to be picked here: dropping a snippet inserts its
    // contents straight away.
    EXPECT_TRUE(view->canvas->isInterestedInFileDrag(files));
    view->canvas->fileDragEnter(files, 20, 20);
    view->canvas->filesDropped(files, 20, 20);
    ASSERT_EQ(jpatcher_boxlist(p)->count, 1);
    EXPECT_EQ(object_classname(jpatcher_get_firstobject(p)), "viewbox"_sym);
}

// One of that name for another class, or in a package, is another one.
TEST_F(CanvasDrops, MakeABoxOfThePrototypeThatFell) {
    fileformat_add(".zubproto"_sym, "JSON"_sym, FILEFORMAT_KEEP_SUFFIX, "Prototype"_sym,
                   "prototype"_sym); // as resources/init/filetypes.txt
    // The hint is the only thing that differs between the two files, so it tells which of them a
    // box was made from.
    const auto file = [](const char* hint) {
        return R"({"boxes": [{"box": {"zubclass": "viewbox", "hint": ")" + std::string(hint) +
               R"("}}]})";
    };
    write("known/Red.zubproto", file("known"));
    write("loose/Red.zubproto", file("loose"));
    // Only the prototype in known is made known to the class. The dropped file has the same name,
    // so looking it up by name would give a box with the hint "known".
    prototype_update("viewbox"_sym, id("known"));
    _jpatcher* const p = new_patcher();
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 0);
    const juce::StringArray files{(folder / "loose/Red.zubproto").string()};
    EXPECT_TRUE(view->canvas->isInterestedInFileDrag(files));
    view->canvas->fileDragEnter(files, 20, 20);
    view->canvas->filesDropped(files, 20, 20);
    ASSERT_EQ(jpatcher_boxlist(p)->count, 1);
    EXPECT_STREQ(jbox_get_hintstring(jpatcher_get_firstobject(p)), "loose");
}

// What a bubble on the screen says.
static juce::String said() {
    // Returns the text of the first bubble among the components on the desktop, or an empty string
    // if there is none.
    const juce::Desktop& desktop = juce::Desktop::getInstance();
    for (int i = 0; i < desktop.getNumComponents(); ++i)
        if (const auto* const bubble =
                dynamic_cast<MyBubbleMessageComponent*>(desktop.getComponent(i)))
            return bubble->getText();
    return {};
}

TEST_F(CanvasDrops, ArriveAfterOneThatNobodyTook) {
    if (!runs_on_display())
        return;
    load_external("message");
    write("a.txt", "a");
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 400, 300]})");
    object_method(p, "vis"_sym);
    handle_messages(30);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    // The drag is given to the window's peer, not to the canvas, so the framework finds the target
    // itself and keeps its own state between the two drops.
    juce::ComponentPeer* const peer = view->canvas->getPeer();
    ASSERT_NE(peer, nullptr);
    juce::ComponentPeer::DragInfo drag;
    drag.files.add((folder / "a.txt").string());
    // The peer expects places within its own component, so the point is converted from the canvas.
    drag.position = peer->getComponent().getLocalPoint(view->canvas, juce::Point<int>(60, 60));
    const auto drop = [&] {
        peer->handleDragMove(drag);
        peer->handleDragDrop(drag);
        handle_messages(30);
    };
    // Nobody takes the first drop. It makes no box and a bubble says why, and nothing of it may
    // get in the way of the second.
    patcherview_set_locked(view, 1);
    drop();
    EXPECT_EQ(linklist_getsize(p->boxes), 0);
    EXPECT_TRUE(said().startsWith("This patcher is locked.")) << said();
    // As it says. The keyboard belongs to the other program.
    const auto nothing = std::exchange(g_desktop.heldmodifiers, [] { return (long)HELD_ALT; });
    peer->handleDragMove(drag);
    g_desktop.heldmodifiers = nothing;
    EXPECT_FALSE(patcherview_get_locked(view));
    drop();
    EXPECT_TRUE(wait_until([&] { return linklist_getsize(p->boxes) == 1; }));
}

// --- New boxes on cords

TEST_F(CanvasDrops, SpliceNewBoxesIntoTheSelectedCord) {
    _jpatcher* const p = new_patcher();
    _jbox* const above = new_box(p, "viewbox", R"({"id": "a", "patching_rect": [10, 10, 50, 20]})");
    _jbox* const below =
        new_box(p, "viewbox", R"({"id": "b", "patching_rect": [10, 110, 50, 20]})");
    _jpatchline* const cord = connect(above, 1, below, 0);
    // The colour marks the old cord, so the two new ones can be seen to take it over.
    const _jrgba red{1, 0, 0, 1};
    jpatchline_set_color(cord, &red);
    _patcherview* const view = show(p);
    atom selected;
    atom_setobj(&selected, cord);
    view->canvas->setSelectedLines(1, &selected);
    _dictionary* const d = dictionary_sprintf("@zubclass viewbox @id c @patching_rect 200 5 50 20");
    // The selected cord belongs to a view, so the controller has to know which view is meant while
    // it makes the box. This is taken back afterwards.
    jpatchercontroller_setpatcherview(jpatcher_get_controller(p), view);
    auto* const made =
        (_jbox*)jpatchercontroller_createobject(jpatcher_get_controller(p), d, NEWOBJECTS_CONNECT);
    jpatchercontroller_setpatcherview(jpatcher_get_controller(p), nullptr);
    object_free(d);
    ASSERT_TRUE(made);
    // Looks for the first cord between the two boxes and checks that it leaves from the given
    // outlet and is still red. Without such a cord the answer is false.
    const auto joins = [&](_jbox* from, long outlet, _jbox* to) {
        for (const linklistelem* e = jpatcher_linelist(p)->head; e; e = e->next)
            if (auto* const line = (_jpatchline*)e->thing; line->box1 == from && line->box2 == to) {
                _jrgba color{};
                jpatchline_get_color(line, &color);
                return line->outletnum == outlet && color.red == 1;
            }
        return false;
    };
    EXPECT_TRUE(joins(above, 1, made));
    EXPECT_TRUE(joins(made, 0, below));
    EXPECT_FALSE(joins(above, 1, below));
    // The box was asked for at 5 but lands halfway between its neighbours: (10 + 110) / 2 = 60.
    EXPECT_EQ(made->patching_rect.y, 60);
    // One undo takes back the whole splice, and the old cord returns with its outlet and colour.
    jpatchercontroller_undo(jpatcher_get_controller(p));
    EXPECT_TRUE(joins(above, 1, below));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
