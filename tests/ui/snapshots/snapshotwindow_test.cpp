/*
 * Works the snapshot list of a patcher as a user would, with clicks, keys, commands and menu
 * entries, and checks the names, the selection and the shown object. The fixture's open() builds
 * the patcher and finds the list in its sidebar, so it comes before any use of window, page or
 * list. Changes pass through several queues, which settle() runs before a check. Boxes with
 * snapshots of their own get methods that answer from the single static s_keeper and write down
 * there what they hear. The longest tests join such notes into one text and compare it with a
 * stored file.
 */
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/snapshots/snapshotlist.h"
#include "platform/launch.h"
#include "tests/externals/support/externals.h"
#include "tests/painted/components.h"
#include "tests/support/atoms.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/shown.h"
#include "tests/view/support/view.h"
#include "ui/menus/textfocus.h"
#include "ui/snapshots/SnapshotListBox.h"
#include "ui/snapshots/snapshotlistview.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/PatcherTabbedComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/format.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <functional>
#include <span>

// A patcher with a slider, and its snapshots in the sidebar.
class SnapshotWindow : public ViewTest {
protected:
    // The external has to be loaded before a test body runs, since open() makes its boxes by the
    // name slider.
    void SetUp() override {
        ViewTest::SetUp();
        read_interface();
        load_external("slider");
    }

    // If the sidebar has no page, window and list stay null, so the tests assert list before they
    // follow it. Boxes given in json come in addition to the two sliders made here, of which only
    // the first is a parameter and is kept in slider.
    void open(const char* json = R"({"rect": [100, 100, 800, 500]})") {
        p = new_patcher(json);
        {
            const Making making(p);
            slider = new_box(p, "slider", R"({"parameter_enable": 1, "id": "knob",
                "patching_rect": [20, 20, 100, 20]})");
            new_box(p, "slider", R"({"id": "other", "patching_rect": [20, 60, 100, 20]})");
        }
        // New snapshots are named after the patcher, the first "song" and the next "song[1]", so
        // the names expected throughout the tests depend on this one.
        p->name = "song"_sym;
        object_method(p, "vis"_sym);
        view = (_patcherview*)jpatcher_get_firstview(p);
        settle();
        run(view, "sidebarsnapshots");
        page = view->frame->getSidebarPage();
        window = page ? page->owner : nullptr;
        // The list is taken to be the first box of the page's patcher, with no check of its class;
        // a box put before it there would be mistaken for it.
        list = page ? (snapshotlistview*)page->patcher->boxes->head->thing : nullptr;
    }

    // Three rounds are made because work in one queue can put more into another: a qelem that
    // posts a message in the first round has it handled in the second. A longer chain than three
    // rounds can carry would still be pending when this returns.
    static void settle() {
        for (int i = 0; i < 3; ++i) {
            handle_messages(20);
            sched_dequeue();
            sysqelem_dequeue();
        }
    }
    // Sends the command without arguments and settles, so that a check can follow at once. What
    // the receiver answers is dropped here; run_all in the last test is the one that looks at it.
    static void run(void* receiver, const char* command) {
        atom result;
        object_method_typed(receiver, gensym(command), 0, nullptr, &result);
        settle();
    }
    // Of the snapshot that was added.
    static void keep_name() {
        // Adding a snapshot leaves its name open in a text field that has the keyboard focus, and
        // Return accepts it as proposed. If no text field has the focus, the assertion ends only
        // this function and the calling test goes on.
        juce::Component* const field = juce::Component::getCurrentlyFocusedComponent();
        ASSERT_NE(dynamic_cast<juce::TextEditor*>(field), nullptr);
        field->keyPressed(juce::KeyPress(juce::KeyPress::returnKey));
        settle();
    }
    bool can(const char* command) const { return object_commandenabled(window, gensym(command)); }

    // Asks the patcher itself, not the drawn list, so it also works in tests that never call
    // open() but set p. Names are joined by single spaces, "song song[1]" for two and an empty
    // text for none; a name with a space in it would read as two.
    std::string listed() const {
        std::string text;
        for (long i = 0; i < (long)object_method(p, "getnumsnapshots"_sym); ++i)
            text += (i ? " " : "") +
                    std::string(((symbol*)object_method(p, "getsnapshotname"_sym, i))->name);
        return text;
    }

    // The cast is unchecked and counts on the list box being the first child of the list's
    // component.
    SnapshotListBox& rows() const {
        return *(SnapshotListBox*)list->component->getChildComponent(0);
    }
    // At a place in a row of the list, which counts its header.
    void click(int row, int x, bool twice = false) const {
        // Row 0 is the header, so snapshot n stands in row n + 1 and "New..." follows the last:
        // with no snapshots it is row 1, with two it is row 3. The true asks for a position
        // relative to the list box, which is what getComponentAt expects.
        juce::Component* const shown =
            rows().getComponentAt(rows().getRowPosition(row, true).getCentre());
        ASSERT_NE(shown, nullptr);
        // The place is relative to the row's own component, so x alone decides which column is
        // hit: up to 41 it is the triangle, from 42 on it is not.
        const juce::Point<float> place((float)x, 12);
        const auto source = juce::Desktop::getInstance().getMainMouseSource();
        const auto event = [&](int clicks) {
            return juce::MouseEvent(source, place, juce::ModifierKeys::leftButtonModifier, 0, 0, 0,
                                    0, 0, shown, shown, juce::Time::getCurrentTime(), place,
                                    juce::Time::getCurrentTime(), clicks, false);
        };
        // The component's handlers are called directly, so the real mouse stays where it is and
        // nothing is dragged. A double click comes after a complete single one, so the row has
        // been chosen by the time it arrives.
        shown->mouseDown(event(1));
        shown->mouseUp(event(1));
        if (twice)
            shown->mouseDoubleClick(event(2));
        settle();
    }
    // Replaces the whole selection. An empty vector sends a count of 0, which leaves nothing
    // selected and brings the list back to the patcher.
    void select(const std::vector<_jbox*>& boxes) const {
        std::vector<atom> atoms(boxes.size());
        for (size_t i = 0; i < boxes.size(); ++i)
            atom_setobj(&atoms[i], boxes[i]);
        object_attr_setvalueof(view, "selectedboxes"_sym, (long)atoms.size(), atoms.data());
        settle();
    }

    // Tests that free the patcher set this to null at once. The pointers below are not reset with
    // it, and as the page goes with the window they may then be compared but no longer followed.
    _jpatcher* p = nullptr;
    _jbox* slider = nullptr;
    _patcherview *view = nullptr, *page = nullptr;
    // The owner of the sidebar's page, which takes the snapshot commands and undo, and is asked by
    // can() whether they are enabled.
    object* window = nullptr;
    snapshotlistview* list = nullptr;
};

// Objects may have snapshots of their own, as plug-ins do.

namespace {

// What a box that keeps snapshots is asked and told.
struct Keeper {
    // One state serves all boxes that become_keeper has changed, because their methods ignore
    // which box they are called for. It also lasts from one test to the next, so a test that uses
    // it has to assign it anew.
    std::vector<std::string> names;
    // A current of -1 stands for no snapshot, and can is what the box answers to cansnapshot.
    long current = -1, can = 1;
    // Grows by one line for each thing heard, until a test takes it out with std::exchange or
    // clears it.
    std::string heard;
    const char* file = ""; // of each snapshot
} s_keeper;

// Looks at the context in which the call arrives, which may be missing, and marks the line if it
// is a snapshot edit from the interface. The stored texts thereby also show whether a command was
// wrapped as an edit, and not only that it arrived.
void hear(const std::string& what) {
    const eventcontext* const work = eventcontext_get();
    const bool edits = work && work->eventclass == EVENTCONTEXT_UI &&
                       work->variant == EVENTVARIANT_SNAPSHOT; // which can be undone
    s_keeper.heard += "    " + what + (edits ? ", as an edit\n" : "\n");
}

// Serves five messages, but only two of them change the names. A new name goes to the end whatever
// row is given, while that row becomes the current one: "addsnapshot 0 new" on one, two gives one,
// two, new with current 0. The row to delete has to exist, as nothing checks it.
void hear_typed(void*, const symbol* message, long count, atom* atoms) {
    hear(std::string(message->name) + " " + describe(count, atoms));
    if (message == "addsnapshot"_sym) {
        s_keeper.names.push_back(atom_getsym(atoms + 1)->name);
        s_keeper.current = atom_getlong(atoms);
    } else if (message == "deletesnapshot"_sym) {
        s_keeper.names.erase(s_keeper.names.begin() + atom_getlong(atoms));
    }
}

// Answers 0 if there is a file and 1 if the name is empty. The folder number is only handed
// through: LeadsToTheFileOfASnapshot expects to meet the same 7 again where the file is shown.
long get_file(void*, long row, char* name, short* folder) {
    hear("getfileinfo " + std::to_string(row));
    strcpy(name, s_keeper.file);
    *folder = 7;
    return !*name; // it isn't in a file
}

void become_keeper(_jbox* box, bool inFiles) {
    // The unary plus turns a lambda into a plain function pointer, which can then be cast to
    // method. That works only without captures, so these can reach nothing but static state such
    // as s_keeper.
    const messagerow rows[] = {
        {"cansnapshot", (method) + [](void*) { return s_keeper.can; }},
        {"getnumsnapshots", (method) + [](void*) { return (long)s_keeper.names.size(); }},
        {"getcurrentsnapshot", (method) + [](void*) { return s_keeper.current; }},
        {"getsnapshotname",
         (method) + [](void*, long row) { return gensym(s_keeper.names[(size_t)row].c_str()); }},
        {"getembedsnapshot", (method) + [](void*, long row) { return row % 2; }},
        {"getfileinfo", (method)get_file},
        {"proposename", (method) +
                            [](void*, long row) {
                                // The number is the count of names there are, not the row: with
                                // two names the proposal is "new2", which the menu test later
                                // chooses by that name.
                                hear("proposename " + std::to_string(row));
                                return gensym(
                                    ("new" + std::to_string(s_keeper.names.size())).c_str());
                            }},
        {"setsnapshotname", (method) +
                                [](void*, long row, symbol* name) {
                                    hear("setsnapshotname " + std::to_string(row) + " " +
                                         name->name);
                                    s_keeper.names[(size_t)row] = name->name;
                                }},
        {"setcurrentsnapshot",
         (method) + [](void*, long row) { hear("setcurrentsnapshot " + std::to_string(row)); }},
        {"movesnapshot", (method) +
                             [](void*, long from, long to) {
                                 // Only written down, as setcurrentsnapshot is: the names keep
                                 // their order and current its value, so a list that is read again
                                 // after a drag looks as it did before.
                                 hear("movesnapshot " + std::to_string(from) + " " +
                                      std::to_string(to));
                             }},
        {"restore", (method)hear_typed, {ATYPE_GIMME}},
        {"snapshot", (method)hear_typed, {ATYPE_GIMME}},
        {"addsnapshot", (method)hear_typed, {ATYPE_GIMME}},
        {"deletesnapshot", (method)hear_typed, {ATYPE_GIMME}},
        {"exportsnapshot", (method)hear_typed, {ATYPE_GIMME}},
    };
    // Messages and attributes are added to this one object and not to its class, so other boxes of
    // the same class stay as they are.
    object_addmessages(box, rows);
    object_addattr_parse(box, "snapshotvalid", "long"_sym, 0, "1");
    object_addattr_parse(box, "autosavesnapshot", "long"_sym, 0, "0");
    // The rest is for boxes that can also export and import all their snapshots.
    // TellsTheSelectedObjectWhatToDo has one box of each kind and compares which commands they
    // enable.
    if (!inFiles)
        return;
    const messagerow more[] = {
        {"helpname", (method) + [](void*, char* name) { strcpy(name, "plug-in"); }},
        {"exportallsnapshots", (method) + [](void*) { hear("exportallsnapshots"); }},
        {"importsnapshots", (method) + [](void*) { hear("importsnapshots"); }},
    };
    object_addmessages(box, more);
}

} // namespace

// Goes once through adding, renaming, restoring and deleting, and then back through all of it by
// undo.
TEST_F(SnapshotWindow, EditsTheSnapshotsOfThePatcher) {
    if (!runs_on_display())
        return;
    open();
    ASSERT_NE(list, nullptr);
    ASSERT_EQ(list->refobject, (object*)p);
    EXPECT_EQ(object_attr_getsym(page->patcher, "title"_sym), "patcher snapshots"_sym);
    EXPECT_EQ(snapshotlist_leftout(p), "slider"); // the other one is no parameter
    EXPECT_TRUE(can("snapshotwindowaddsnapshot"));
    EXPECT_FALSE(can("snapshotwindowrestore"));
    // Building the patcher and opening the sidebar must leave nothing to undo, or the steps
    // counted back at the end would not lead to an empty list.
    EXPECT_FALSE(can("undo"));

    click(1, 80); // "New..."
    // The name of the first one is still open in its field here; adding another has to end that
    // and keep the name.
    run(window, "snapshotwindowaddsnapshot");
    EXPECT_EQ(listed(), "song song[1]");
    EXPECT_EQ(object_attr_getlong(list, "selectedsnapshot"_sym), 1);
    EXPECT_TRUE(can("undo"));

    // The triangle has a hint, in rows with snapshots.
    for (const int x : {41, 42}) {
        const juce::Point<int> mouse = rows().getScreenPosition().translated(x, 36);
        // The hint depends on where the mouse is and not only on the row, so the real pointer is
        // moved, and its arrival has to be waited for.
        juce::Desktop::setMousePosition(mouse);
        ASSERT_TRUE(wait_until([=] { return juce::Desktop::getMousePosition() == mouse; }));
        std::string hints;
        for (int row = 0; row < 5; ++row)
            hints += rows().getTooltipForRow(row).isEmpty() ? "-" : "+";
        // The signs stand for rows 0 to 4: the header, two snapshots, "New..." and a row past the
        // end. At 41, the last column of the triangle, only the two snapshots have a hint; at 42
        // no row has one.
        EXPECT_EQ(hints, x == 41 ? "-++--" : "-----");
    }

    // The keys stay among the snapshots.
    for (const auto& [key, row] :
         {std::pair(juce::KeyPress::downKey, 1), std::pair(juce::KeyPress::upKey, 0),
          std::pair(juce::KeyPress::upKey, 0), std::pair(juce::KeyPress::endKey, 1),
          std::pair(juce::KeyPress::homeKey, 0)}) {
        // Snapshot 1 is selected at first, since it was added last. Down has nowhere to go from
        // there, as the next row is "New...", and the second Up must not reach the header.
        rows().keyPressed(juce::KeyPress(key));
        EXPECT_EQ(object_attr_getlong(list, "selectedsnapshot"_sym), row);
        EXPECT_EQ(rows().getSelectedRow(), row + 1);
    }

    // A name is typed in its row.
    click(2, 80, true);
    ASSERT_EQ(list->rowtoedit, 1);
    auto* const editor =
        dynamic_cast<juce::TextEditor*>(juce::Component::getCurrentlyFocusedComponent());
    ASSERT_NE(editor, nullptr);
    editor->setText("refrain");
    editor->keyPressed(juce::KeyPress(juce::KeyPress::returnKey));
    settle();
    EXPECT_EQ(listed(), "song refrain");
    // No name is being typed when this is -1.
    EXPECT_EQ(list->rowtoedit, -1);

    object_method_typed(slider, "int"_sym, 1,
                        std::vector<atom>{{ATYPE_LONG, {.as_long = 90}}}.data(), nullptr);
    settle();
    // Moving the slider to 90 makes the patcher differ from its current snapshot, which clears
    // this flag; bringing a snapshot back sets it again.
    EXPECT_EQ(object_attr_getlong(p, "snapshotvalid"_sym), 0);
    for (const char* const theme : {"default", "light"}) {
        load_theme((std::string(theme) + ".zubtheme").c_str());
        settle();
        save(view->frame->createComponentSnapshot(view->frame->getLocalBounds()),
             (std::string("snapshots-") + theme + ".png").c_str());
    }
    click(1, 25); // the triangle brings the first one back
    EXPECT_EQ((long)object_method(p, "getcurrentsnapshot"_sym), 0);
    EXPECT_EQ(object_attr_getlong(p, "snapshotvalid"_sym), 1);

    run(window, "snapshotwindowdeletesnapshot");
    EXPECT_EQ(listed(), "refrain");
    // Four steps can be undone: "New...", the second addition, the renaming and the deletion,
    // taken back here in reverse. Bringing a snapshot back with the triangle is not among them,
    // nor is moving the slider.
    for (const char* const before : {"song refrain", "song song[1]", "song", ""}) {
        run(window, "undo");
        EXPECT_EQ(listed(), before);
    }
    EXPECT_FALSE(can("undo"));
    EXPECT_TRUE(can("redo"));
}

TEST_F(SnapshotWindow, FollowsTheSelection) {
    if (!runs_on_display())
        return;
    open();
    ASSERT_NE(list, nullptr);
    object_attr_setchar(view, "locked"_sym, 0);
    select({slider}); // which takes none
    EXPECT_EQ(list->refobject, nullptr);
    EXPECT_NE(std::string(list->whyempty).find("selection"), std::string::npos);
    EXPECT_EQ(object_attr_getsym(page->patcher, "title"_sym), "snapshots"_sym);
    select({});
    EXPECT_EQ(list->refobject, (object*)p);
    // The command switches off that patchers are shown when nothing is selected, and switches it
    // on when it is run again. The reason given for the empty list must change with it, as the
    // selection is not to blame now.
    run(window, "sidebarpatchersnapshots");
    EXPECT_EQ(list->refobject, nullptr);
    EXPECT_EQ(std::string(list->whyempty).find("selection"), std::string::npos);
    run(window, "sidebarpatchersnapshots");
    EXPECT_EQ(list->refobject, (object*)p);

    // Nobody sees it while the page is hidden.
    patcherview_set_visible(page, 0);
    select({slider});
    EXPECT_EQ(list->refobject, (object*)p);
    // The selection changed while the page was hidden, and there is no settle() before the check,
    // so the list has to catch up within this very call.
    patcherview_set_visible(page, 1);
    EXPECT_EQ(list->refobject, nullptr);
    select({});

    // What is selected while boxes are dragged counts when they are dropped.
    object_notify(view, "startdrag"_sym, nullptr);
    select({slider});
    EXPECT_EQ(list->refobject, (object*)p);
    // Again nothing is settled afterwards: the end of the drag itself has to make the list look at
    // the selection.
    object_notify(view, "enddrag"_sym, nullptr);
    EXPECT_EQ(list->refobject, nullptr);

    // The box of the toolbar, and the setting behind it.
    select({});
    object_method(window, "setautosavesnapshotstate"_sym, 1L);
    EXPECT_EQ(object_attr_getlong(p, "autosave"_sym), 1);
    EXPECT_EQ((long)object_method(window, "getautosavesnapshotstate"_sym), 1);
    run(window, "undo");
    EXPECT_EQ((long)object_method(window, "getautosavesnapshotstate"_sym), 0);
    object_free(p); // the page goes with the window
    p = nullptr;
    // Work that was queued before the patcher went still runs here and has to cope with the
    // missing page.
    settle();
}

TEST_F(SnapshotWindow, StaysWithItsObjectInAWindowOfItsOwn) {
    if (!runs_on_display())
        return;
    open();
    // A window made for a given object is bound to it. Its commands go to own and not to the
    // sidebar's window, yet both change the same patcher, which is what listed() reads.
    auto* const own = (object*)object_new("nobox"_sym, "snapshotwindow"_sym, p, nullptr);
    ASSERT_NE(own, nullptr);
    settle();
    auto* const ownview = (_patcherview*)object_attr_getobj(own, "patcherview"_sym);
    ASSERT_NE(ownview, nullptr);
    const auto* const shown = (snapshotlistview*)ownview->patcher->boxes->head->thing;
    EXPECT_EQ(shown->refobject, (object*)p);
    run(own, "snapshotwindowaddsnapshot");
    EXPECT_EQ(listed(), "song");
    EXPECT_EQ(shown->refobject, (object*)p);
    run(own, "undo");
    EXPECT_EQ(listed(), "");
    // Closes the window by freeing the patcher it shows, where AlsoStandsInAWindowOfItsOwn frees
    // the window object itself.
    object_free(ownview->patcher);
    settle();
}

// The click that ends it may lead to another object, or close the window.
TEST_F(SnapshotWindow, KeepsWhatIsTypedWhateverIsClickedNext) {
    if (!runs_on_display())
        return;
    open();
    ASSERT_NE(list, nullptr);
    object_attr_setchar(view, "locked"_sym, 0);
    click(1, 80); // "New..."
    std::string closing;
    // Each way leaves the field without Return, and the typed name must be kept all the same.
    // There is only one snapshot, so each round replaces the name that the round before gave it.
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"verse",
         [this] {
             // JUCE calls this on a modal component when something outside it is clicked, so this
             // way stands for a click beside the open field.
             juce::Component::getCurrentlyModalComponent()->inputAttemptWhenModal();
             select({slider});
         }},
        {"chorus", [this] { select({slider}); }},
        {"refrain", [&] { text_finish(view->holder, [&] { closing = listed(); }); }},
    };
    for (const auto& [name, leave] : ways) {
        // Two of the ways end with the slider selected, for which the list is empty; this brings
        // the patcher's snapshots back before the row is clicked.
        select({});
        click(1, 80, true);
        auto* const editor =
            dynamic_cast<juce::TextEditor*>(juce::Component::getCurrentlyFocusedComponent());
        ASSERT_NE(editor, nullptr) << name;
        editor->setText(name);
        leave();
        settle();
        EXPECT_EQ(listed(), name);
        EXPECT_EQ(list->rowtoedit, -1) << name;
    }
    // The function given to text_finish reads the list at the moment it is called, so the name
    // must have been stored by then and not some time later.
    EXPECT_EQ(closing, "refrain");

    click(1, 80, true);
    auto* const editor =
        dynamic_cast<juce::TextEditor*>(juce::Component::getCurrentlyFocusedComponent());
    ASSERT_NE(editor, nullptr);
    editor->setText("coda");
    object_free(p); // what is typed goes with it
    p = nullptr;
    settle();
}

// Or the next command is for a snapshot that nobody has chosen.
TEST_F(SnapshotWindow, KeepsWhatIsChosenWhileOthersComeAndGo) {
    if (!runs_on_display())
        return;
    open();
    ASSERT_NE(list, nullptr);
    click(1, 80); // "New..."
    run(window, "snapshotwindowaddsnapshot");
    run(window, "snapshotwindowaddsnapshot");
    keep_name();
    ASSERT_EQ(listed(), "song song[1] song[2]");
    const auto choose_row = [this](long row) {
        object_attr_setlong(list, "selectedsnapshot"_sym, row);
    };
    const auto chosen = [this] { return object_attr_getlong(list, "selectedsnapshot"_sym); };
    choose_row(0);
    run(window, "snapshotwindowdeletesnapshot");
    // With the first one deleted, 1 is "song[2]". Undo puts "song" back in front of it and the
    // selection has to move along to 2; redo takes it away again and leads back to 1.
    choose_row(1);
    run(window, "undo");
    ASSERT_EQ(listed(), "song song[1] song[2]");
    EXPECT_EQ(chosen(), 2);
    run(window, "redo");
    EXPECT_EQ(chosen(), 1);
    // Deletes "song[2]" itself, so the selection falls to the one that is left, at 0. When undo
    // brings it back at 1, it is selected again.
    run(window, "snapshotwindowdeletesnapshot");
    EXPECT_EQ(listed(), "song[1]");
    EXPECT_EQ(chosen(), 0);
    run(window, "undo");
    EXPECT_EQ(chosen(), 1);

    // A script deletes the first one while the name of the second is typed.
    click(2, 80, true);
    auto* const editor =
        dynamic_cast<juce::TextEditor*>(juce::Component::getCurrentlyFocusedComponent());
    ASSERT_NE(editor, nullptr);
    editor->setText("refrain");
    // The list is "song[1] song[2]" and the field belongs to 1. After the deletion that snapshot
    // is at 0, so a name given by the old number would miss it.
    atom first = long_atom(0);
    object_method_typed(p, "deletesnapshot"_sym, 1, &first, nullptr);
    settle();
    editor->keyPressed(juce::KeyPress(juce::KeyPress::returnKey));
    settle();
    EXPECT_EQ(listed(), "refrain");
}

// Or another one would move.
TEST_F(SnapshotWindow, DropsTheDraggedSnapshotThoughTheListHasChanged) {
    if (!runs_on_display())
        return;
    open();
    ASSERT_NE(list, nullptr);
    for (int i = 0; i < 3; ++i)
        run(window, "snapshotwindowaddsnapshot");
    keep_name();
    ASSERT_EQ(listed(), "song song[1] song[2]");
    const auto middle = [this](int row) { return rows().getRowPosition(row, true).getCentre(); };
    hover(rows(), middle(3));
    // Eight above the middle lies in the upper half of the row, so a drop there goes before the
    // first snapshot and not behind it.
    const juce::Point<int> top = middle(1).translated(0, -8);
    for (const juce::Point<int> each : {middle(3), middle(2), top})
        send_mouse(rows(), each, juce::ModifierKeys::leftButtonModifier);
    // The drag began with "song[2]" at 2, and this moves it to 1 while the button is still down.
    // The drop has to find it by what it is: number 2 no longer exists.
    atom second = long_atom(1);
    object_method_typed(p, "deletesnapshot"_sym, 1, &second, nullptr); // by a clock
    settle();
    // No modifiers means that the button is up, which ends the drag.
    send_mouse(rows(), top, 0);
    settle();
    EXPECT_EQ(listed(), "song[2] song");
    EXPECT_EQ(object_attr_getlong(list, "selectedsnapshot"_sym), 0);
}

// By a message, a clock or an undo while somebody types.
TEST_F(SnapshotWindow, GivesANameToItsSnapshotThoughTheListHasChanged) {
    if (!runs_on_display())
        return;
    open();
    ASSERT_NE(list, nullptr);
    const auto send = [this](const char* message, const char* arguments) {
        object_method_parse(p, gensym(message), arguments, nullptr);
    };
    // Each case starts from "a b" with the name of a being typed as "typed". A snapshot put before
    // it or a move must not give the name to b; if a is deleted, the typed name goes with it; if a
    // is taken anew, it still gets the name.
    const struct {
        const char *message, *arguments, *after;
    } cases[] = {
        {"addsnapshot", "0 new", "new typed b"},
        {"deletesnapshot", "0", "b"},
        {"movesnapshot", "0 1", "b typed"},
        {"snapshot", "0", "typed b"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        // Clears what the case before has left, so that each one starts with the same two.
        while ((long)object_method(p, "getnumsnapshots"_sym))
            send("deletesnapshot", "0");
        send("addsnapshot", "0 a");
        send("addsnapshot", "1 b");
        settle();
        click(1, 80, true);
        auto* const editor =
            dynamic_cast<juce::TextEditor*>(juce::Component::getCurrentlyFocusedComponent());
        ASSERT_NE(editor, nullptr);
        editor->setText("typed");
        // This message takes two plain numbers and is called with them directly. The "0 1" in the
        // table is not read, so a change to it has no effect without one here.
        if (c.message == std::string("movesnapshot"))
            object_method(p, "movesnapshot"_sym, 0L, 1L);
        else
            send(c.message, c.arguments);
        settle();
        select({slider}); // which ends it
        select({});
        EXPECT_EQ(listed(), c.after);
    }
}

TEST_F(SnapshotWindow, ChoosesFromTheMenuOfARow) {
    if (!runs_on_display())
        return;
    open();
    ASSERT_NE(list, nullptr);
    const auto move_slider = [this](long to) {
        atom value;
        atom_setlong(&value, to);
        object_method_typed(slider, "int"_sym, 1, &value, nullptr);
        settle();
    };
    // The atoms are allocated by the call and belong to the caller, who frees them; -1 means that
    // the slider gave no value.
    const auto value = [this] {
        long count = 0;
        atom* atoms = nullptr;
        object_getvalueof(slider, &count, &atoms);
        const long answer = count > 0 ? atom_getlong(atoms) : -1;
        sysmem_freeptr(atoms);
        return answer;
    };
    const auto middle = [this](int row) { return rows().getRowPosition(row, true).getCentre(); };
    const auto choose_for = [&](int row, const char* entry) { // behind the heading
        // The entry has to be named before the click, because the menu is dealt with while the
        // click is. The click and drag with leading colons are the free functions, which the
        // fixture's own click() would otherwise hide.
        choose(entry);
        ::click(rows(), middle(row), juce::ModifierKeys::rightButtonModifier);
        settle();
    };
    move_slider(10);
    ::click(rows(), middle(1)); // "New..."
    settle();
    keep_name();
    move_slider(20);
    choose_for(1, "Add Snapshot");
    keep_name();
    EXPECT_EQ(listed(), "song song[1]");
    choose_for(1, "Restore Snapshot");
    EXPECT_EQ(value(), 10);
    // The second snapshot was taken at 20. Taking it anew at 30 must change that one only, so the
    // first still gives 10 and the second now 30.
    move_slider(30);
    choose_for(2, "Snapshot"); // takes the place of what it kept
    choose_for(1, "Restore Snapshot");
    EXPECT_EQ(value(), 10);
    choose_for(2, "Restore Snapshot");
    EXPECT_EQ(value(), 30);

    // Rows go where they are dropped, and the selection with them.
    choose_for(2, "Add Snapshot");
    keep_name();
    ASSERT_EQ(listed(), "song song[1] song[2]");
    ::drag(rows(), middle(1), middle(2).translated(0, 8));
    settle();
    // Eight below the middle of row 2 is its lower half, so "song" lands behind "song[1]" and is
    // selected at 1. The next drop, eight above the middle of row 1, puts it in front again.
    EXPECT_EQ(listed(), "song[1] song song[2]");
    EXPECT_EQ(object_attr_getlong(list, "selectedsnapshot"_sym), 1);
    ::drag(rows(), middle(2), middle(1).translated(0, -8));
    settle();
    EXPECT_EQ(listed(), "song song[1] song[2]");
    ::drag(rows(), middle(1), middle(3).translated(0, 8));
    settle();
    EXPECT_EQ(listed(), "song[1] song[2] song");
    EXPECT_EQ(object_attr_getlong(list, "selectedsnapshot"_sym), 2);
    run(window, "undo");
    EXPECT_EQ(listed(), "song song[1] song[2]");
    run(window, "redo");
    EXPECT_EQ(listed(), "song[1] song[2] song");

    choose_for(1, "Rename Snapshot");
    EXPECT_EQ(list->rowtoedit, 0);
    // Takes the keys away from the name field, which ends the renaming with the name unchanged.
    rows().grabKeyboardFocus();
    settle();
    choose_for(2, "Delete Snapshot");
    EXPECT_EQ(listed(), "song[1] song");
    // Row 1 is the first snapshot, "song[1]", as the header is row 0; the key deletes what is
    // selected there.
    rows().selectRow(1);
    rows().keyPressed(juce::KeyPress(juce::KeyPress::deleteKey));
    settle();
    EXPECT_EQ(listed(), "song");
}

// Everything that can be told of the page after each of many steps, and how its list is drawn.
TEST_F(SnapshotWindow, IsAsStoredAfterEachStep) {
    if (!runs_on_display())
        return;
    load_theme("default.zubtheme");
    open();
    ASSERT_NE(list, nullptr);
    object_attr_setchar(view, "locked"_sym, 0);
    // Gives the state as text, which is compared with a stored file, so a change of wording here
    // needs that file changed as well.
    const auto state = [this] {
        std::string text = "    snapshots " + listed();
        text += ", current " + std::to_string((long)object_method(p, "getcurrentsnapshot"_sym)) +
                (object_attr_getlong(p, "snapshotvalid"_sym) ? "" : ", changed");
        text += "\n    selected " +
                std::to_string(object_attr_getlong(list, "selectedsnapshot"_sym)) + ", last " +
                std::to_string(list->lastselectedrow) + ", edited " +
                std::to_string(list->rowtoedit) + ", dragged " + std::to_string(list->draggedrow) +
                " to " + std::to_string(list->insertionindex) +
                (list->focused ? ", with the keys" : "");
        text += "\n    title " + std::string(object_attr_getsym(page->patcher, "title"_sym)->name) +
                ", shows " +
                (list->refobject ? object_classname(list->refobject)->name : "nothing") +
                "\n    can";
        for (const char* const command :
             {"closesidebar", "titleenabler", "sidebarpatchersnapshots", "snapshotwindowrestore",
              "snapshotwindowsnapshot", "snapshotwindowaddsnapshot", "snapshotwindoweditsnapshot",
              "snapshotwindowdeletesnapshot", "exportallsnapshots", "exportsnapshot",
              "importsnapshots", "autosavesnapshotenabler", "undo", "redo"}) {
            long ticked = 0;
            if (can(command))
                text += " " + std::string(command);
            // A result of 0 is taken to mean that the command's state is known, and only then does
            // ticked count. The star follows the name of an enabled command.
            if (!jmenu_command_getstate(gensym(command), &ticked) && ticked)
                text += "*";
        }
        return text + "\n";
    };
    const auto draw = [this] {
        const juce::Point<int> mouse = rows().getScreenPosition().translated(20, 12);
        juce::Desktop::setMousePosition(mouse); // the column below it has a hint
        EXPECT_TRUE(wait_until([=] { return juce::Desktop::getMousePosition() == mouse; }));
        return drawing_of(*list->component);
    };
    const auto middle = [this](int row) { return rows().getRowPosition(row, true).getCentre(); };
    // Presses on a row, goes to a point halfway and then to the target, and leaves the button
    // down. The drag is therefore still going on when the step is described, and lasts until
    // let_go.
    const auto hold = [&](int from, juce::Point<int> to) {
        const int left = juce::ModifierKeys::leftButtonModifier;
        for (const juce::Point<int> place : {middle(from), (middle(from) + to) / 2, to})
            send_mouse(rows(), place, left);
        settle();
    };
    // Returns to the row with the button held before it lets go, so the drop falls on the dragged
    // row itself and the order stays.
    const auto let_go = [&](int row) {
        send_mouse(rows(), middle(row), juce::ModifierKeys::leftButtonModifier);
        send_mouse(rows(), middle(row), 0);
        settle();
    };
    const auto press = [this](int key) {
        rows().keyPressed(juce::KeyPress(key));
        settle();
    };
    atom value = {ATYPE_LONG, {.as_long = 90}};
    // Each step starts from what the one before has left, so none can be moved or left out alone.
    // The last one frees the slider, which nothing may use after that.
    const struct {
        const char* name;
        std::function<void()> act;
        // Where this is true the whole drawing of the list goes into the text, elsewhere what
        // unpainted() gives for it.
        bool drawn;
    } steps[] = {
        {"as it opens", [] {}, true},
        {"New...", [&] { click(1, 80); }, true},
        {"a command adds another", [&] { run(window, "snapshotwindowaddsnapshot"); }, false},
        {"and another", [&] { run(window, "snapshotwindowaddsnapshot"); }, true},
        {"its name stays", [] { keep_name(); }, false},
        {"Delete", [&] { press(juce::KeyPress::deleteKey); }, false},
        {"undone", [&] { run(window, "undo"); }, false},
        {"the slider moves", [&] { object_method_typed(slider, "int"_sym, 1, &value, nullptr); },
         false},
        {"Home", [&] { press(juce::KeyPress::homeKey); }, true},
        {"in another theme", [] { load_theme("light.zubtheme"); }, true},
        {"in the usual one", [] { load_theme("default.zubtheme"); }, false},
        {"Return restores it", [&] { press(juce::KeyPress::returnKey); }, false},
        {"End", [&] { press(juce::KeyPress::endKey); }, false},
        {"Down", [&] { press(juce::KeyPress::downKey); }, false},
        {"Up", [&] { press(juce::KeyPress::upKey); }, false},
        {"the name", [&] { click(2, 80); }, false},
        {"just right of the triangle", [&] { click(3, 42); }, false},
        {"just on the triangle", [&] { click(3, 41); }, false},
        {"the selected one is taken anew",
         [&] {
             // The slider is moved first, so that the patcher differs from the snapshot and taking
             // it anew has something to keep.
             object_method_typed(slider, "int"_sym, 1, &value, nullptr);
             settle();
             run(window, "snapshotwindowsnapshot");
         },
         false},
        {"held over the last", [&] { hold(1, middle(3).translated(0, -9)); }, true},
        {"held below all", [&] { hold(1, middle(4).translated(0, 9)); }, true},
        {"let go where it was", [&] { let_go(1); }, false},
        {"its name is edited", [&] { run(window, "snapshotwindoweditsnapshot"); }, true},
        {"and left",
         [&] {
             if (juce::Component* const field = juce::Component::getCurrentlyFocusedComponent())
                 field->keyPressed(juce::KeyPress(juce::KeyPress::escapeKey));
         },
         false},
        {"a box is selected", [&] { select({slider}); }, true},
        {"nothing is, and patchers aren't shown",
         [&] {
             select({});
             run(window, "sidebarpatchersnapshots");
         },
         true},
        {"they are", [&] { run(window, "sidebarpatchersnapshots"); }, false},
        {"all are deleted",
         [&] {
             for (int i = 0; i < 3; ++i) {
                 // The first is chosen in each round, since those behind it move up as it goes.
                 object_attr_setlong(list, "selectedsnapshot"_sym, 0);
                 run(window, "snapshotwindowdeletesnapshot");
             }
         },
         false},
        {"there is nothing to keep", [&] { object_free(slider); }, true},
    };
    std::string all;
    for (const auto& step : steps) {
        step.act();
        settle();
        all += std::string(step.name) + "\n" + state() +
               (step.drawn ? draw() : unpainted(*list->component));
        // Whatever a step posts becomes part of the text too, so an unexpected message shows up as
        // a difference.
        if (const std::string lines = posted(); !lines.empty())
            all += "    posted " + lines + "\n";
    }
    expect_stored("tests/ui/snapshots/page.txt", all);
}

TEST_F(SnapshotWindow, FollowsTheTabInFront) {
    if (!runs_on_display())
        return;
    // The subpatcher is shown on a tab of its own, so the window has two: index 0 is the patcher
    // itself and 1 is "chorus".
    open(R"({"rect": [100, 100, 800, 500], "boxes": [
        {"box": {"zubclass": "newobj", "id": "sub", "text": "p chorus",
                 "patcher": {"showontab": 1, "title": "chorus"}}}]})");
    ASSERT_NE(list, nullptr);
    const auto come_to_front = [this](void* front) {
        object_attr_setobj("zub"_sym->thing, "activewindow"_sym, front);
        settle();
    };
    EXPECT_EQ(list->refobject, (object*)p);
    view->frame->getTabs()->setCurrentTabIndex(1);
    settle();
    // The window is in front already, so it is first taken away and then brought back, as a change
    // of tab alone is not what is tested here.
    come_to_front(nullptr);
    come_to_front(view->holder);
    EXPECT_EQ(list->refobject, nullptr); // it is a part of the other one
    view->frame->getTabs()->setCurrentTabIndex(0);
    settle();
    come_to_front(nullptr);
    come_to_front(view->holder);
    EXPECT_EQ(list->refobject, (object*)p);
}

// As the box of the toolbar needs it.
TEST_F(SnapshotWindow, TellsOfTheSettingAndOfItsEnd) {
    if (!runs_on_display())
        return;
    open();
    ASSERT_NE(list, nullptr);
    std::string told;
    Listener listener([&](symbol* message, void* sender, void*) {
        if (sender == window)
            told += message->name + std::string(" ");
    });
    listener.attach(window);
    click(1, 80); // "New..."
    told.clear();
    // Set at the patcher and not through the window, which still has to tell its listeners. The
    // text was cleared just before, so this must be the first thing heard.
    object_attr_setlong(p, "autosavesnapshot"_sym, 1);
    settle();
    EXPECT_TRUE(told.starts_with("updateautosavesnapshotstate ")) << told;
    object_free(p);
    p = nullptr;
    settle();
    // The window's own end is the last thing it tells; the space comes from the listener, which
    // puts one after each message.
    EXPECT_TRUE(told.ends_with("free ")) << told;
}

TEST_F(SnapshotWindow, HasAListThatOutlivesItsView) {
    _jpatcher* const other = new_patcher();
    _jbox* const keeper = new_box(other, "viewbox", "{}");
    become_keeper(keeper, false);
    s_keeper = {{"one", "two"}};
    _jbox* const box = new_box(other, "snapshotlistview", R"({"patching_rect": [0, 0, 200, 200]})");
    ASSERT_NE(box, nullptr);
    const auto selected = [box] { return object_attr_getlong(box, "selectedsnapshot"_sym); };
    object_attr_setobj(box, "refobject"_sym, keeper);
    // The selection lives only as long as a view shows the box: without one, setting it has no
    // effect and it reads -1. The second round shows that a new view works after an old one has
    // gone.
    for (int i = 0; i < 2; ++i) {
        object_attr_setlong(box, "selectedsnapshot"_sym, 1);
        EXPECT_EQ(selected(), -1);
        _patcherview* const shown = show(other);
        object_attr_setlong(box, "selectedsnapshot"_sym, 1);
        EXPECT_EQ(selected(), 1);
        object_free(shown);
        EXPECT_EQ(selected(), -1);
        // Focus and editing may reach the box when it has no view, and must then do no harm.
        object_method(box, "focusgained"_sym);
        object_attr_setlong(box, "rowtoedit"_sym, 1);
    }
    object_free(box);
}

TEST_F(SnapshotWindow, AlsoStandsInAWindowOfItsOwn) {
    if (!runs_on_display())
        return;
    open();
    ASSERT_NE(list, nullptr);
    void* const own = object_new("nobox"_sym, "snapshotwindow"_sym, p, nullptr);
    settle();
    juce::TopLevelWindow* const shown = window_named("snapshots");
    ASSERT_NE(shown, nullptr);
    auto* const rows = find_within<SnapshotListBox>(*shown);
    ASSERT_NE(rows, nullptr);
    // No size is asked for, so these are the measures with which the window opens.
    EXPECT_EQ(rows->getWidth(), 250);
    EXPECT_EQ(rows->getHeight(), 600);
    object_free(own);
    settle();
    EXPECT_EQ(window_named("snapshots"), nullptr);
}

TEST_F(SnapshotWindow, HasAMenuForToolbars) {
    p = new_patcher();
    p->name = "song"_sym;
    {
        const Making making(p);
        slider = new_box(p, "slider", R"({"parameter_enable": 1})");
    }
    _jpatcher* const bar = new_patcher();
    _jbox* const menu = new_box(bar, "toolbarsnapshotmenu", R"({"patching_rect": [0, 0, 90, 20]})");
    _patcherview* const shown = show(bar);
    object_attr_setobj(menu, "snapshotobject"_sym, p);
    // The numbers are rows of the snapshot list, with -99 for "New...". In this scope the lambda
    // hides the helper of the same name that picks a menu entry by its text.
    const auto choose = [menu](long value) { object_method(menu, "itemselected"_sym, value); };
    for (int i = 0; i < 3; ++i)
        choose(-99); // "New..."
    EXPECT_EQ(listed(), "song song[1] song[2]");
    choose(1);
    // There is no such row, so the current snapshot has to stay at 1.
    choose(20000);
    EXPECT_EQ((long)object_method(p, "getcurrentsnapshot"_sym), 1);
    EXPECT_TRUE(jpatchercontroller_canundo(p->controller));
    object_free(p); // the menu stays
    // The menu must have let go of the freed patcher, so choosing does nothing and the attribute
    // reads null.
    choose(0);
    EXPECT_EQ(object_attr_getobj(menu, "snapshotobject"_sym), nullptr);
    paint(shown);
}

// The box lies over what opens it, and shows nothing itself.
TEST_F(SnapshotWindow, DropsDownTheSnapshotsOfAnObject) {
    if (!runs_on_display())
        return;
    _jbox* const kept = new_box(new_patcher(), "viewbox", "{}");
    become_keeper(kept, true);
    s_keeper = {};
    s_keeper.names = {"one", "two words"};
    s_keeper.current = 1;
    p = new_patcher(R"({"rect": [100, 100, 400, 300]})");
    _jbox* const menu = new_box(p, "toolbarsnapshotmenu", R"({"patching_rect": [20, 30, 90, 24]})");
    object_method(p, "vis"_sym);
    view = (_patcherview*)jpatcher_get_firstview(p);
    patcherview_set_locked(view, 1);
    object_attr_setobj(menu, "snapshotobject"_sym, kept);
    settle();
    juce::Component* face = nullptr;
    object_method(view, "getcontainedcomponent"_sym, menu, &face);
    ASSERT_NE(face, nullptr);

    std::string all;
    const auto drop = [&](const std::string& wanted) {
        juce::Desktop::setMousePosition({5000, 5000}); // it would close the menu
        // Set up before the click below, which is what opens the menu. Returning false says that
        // the menu or the wanted entry isn't there yet.
        do_in_turn({[&, wanted] {
            juce::Component* const open = juce::Component::getCurrentlyModalComponent();
            juce::AccessibilityHandler* const entry = open ? find_entry(*open, wanted) : nullptr;
            if (!entry)
                return false;
            // Taken relative to the face of the box, so that the stored text does not depend on
            // where the window stands on the display.
            const juce::Point<int> place = open->getScreenPosition() - face->getScreenPosition();
            all += "at " + place.toString().toStdString() + "\n";
            for (juce::Component* const each :
                 entry->getComponent().getParentComponent()->getChildren())
                if (juce::AccessibilityHandler* const one = each->getAccessibilityHandler())
                    all += "  " + one->getTitle().toStdString() +
                           (one->getCurrentState().isChecked() ? ", ticked" : "") + "\n";
            entry->getActions().invoke(juce::AccessibilityActionType::press);
            return true;
        }});
        ::click(*face, {30, 12});
        settle();
        all += wanted + " is chosen\n" + std::exchange(s_keeper.heard, {});
    };
    drop("one");
    // Of all that the keeper hears, only addsnapshot changes current, so the test moves it by hand
    // before the tick is looked at again.
    s_keeper.current = 0;
    drop("New...");
    // The keeper changes its names without telling anybody; the test has to do that for it.
    object_notify(kept, "snapshotlistchanged"_sym, nullptr);
    drop("new2");
    object_attr_setlong(menu, "visible"_sym, 0);
    all += face->isVisible() ? "seen\n" : "hidden\n";
    expect_stored("tests/ui/snapshots/menu.txt", all);
}

TEST_F(SnapshotWindow, LeadsToTheFileOfASnapshot) {
    if (!runs_on_display())
        return;
    // The class has to exist before it can be found. Its method is replaced so that the test notes
    // which file would be shown and opens no file manager.
    workspace_initclass();
    zubclass* const files = class_findbyname("nobox"_sym, "workspace"_sym);
    class_replacemethod(
        files,
        (method) +
            [](void*, long folder, const char* name) {
                hear("shows " + std::string(name) + " in " + std::to_string(folder));
            },
        "revealinfinder", ATYPE_CANT, 0);
    open();
    ASSERT_NE(list, nullptr);
    object_attr_setchar(view, "locked"_sym, 0);
    _jbox* const plugin = new_box(p, "viewbox", R"({"patching_rect": [20, 90, 100, 20]})");
    become_keeper(plugin, true);
    s_keeper = {{"one", "two"}};
    // Comes after the assignment above, which also puts file, current and heard back to their
    // defaults.
    s_keeper.file = "two words.zubsnap";
    select({plugin});
    // Drops what was asked while the box was being selected, so that only the menu entry's own
    // calls are compared.
    s_keeper.heard.clear();
    choose("Show in File Manager");
    ::click(rows(), rows().getRowPosition(2, true).getCentre(),
            juce::ModifierKeys::rightButtonModifier);
    settle();
    // Row 2 of the list is snapshot 1, as the header counts.
    EXPECT_EQ(s_keeper.heard, "    getfileinfo 1\n    shows two words.zubsnap in 7\n");
}

TEST_F(SnapshotWindow, TellsTheSelectedObjectWhatToDo) {
    if (!runs_on_display())
        return;
    open();
    ASSERT_NE(list, nullptr);
    object_attr_setchar(view, "locked"_sym, 0);
    _jbox *const plugin = new_box(p, "viewbox", R"({"patching_rect": [20, 90, 100, 20]})"),
                 *const plain = new_box(p, "viewbox", R"({"patching_rect": [20, 120, 100, 20]})");
    become_keeper(plugin, true);
    become_keeper(plain, false);
    s_keeper = {};
    // The order matters, since run_all sends them one after the other: adding comes first and is
    // the only one tried on the empty plug-in, and deleting comes before undo and redo.
    const char* const commands[] = {"snapshotwindowaddsnapshot",
                                    "snapshotwindowrestore",
                                    "snapshotwindowsnapshot",
                                    "snapshotwindoweditsnapshot",
                                    "exportallsnapshots",
                                    "exportsnapshot",
                                    "importsnapshots",
                                    "autosavesnapshotenabler",
                                    "snapshotwindowdeletesnapshot",
                                    "undo",
                                    "redo",
                                    "titleenabler"};
    std::string all, enabled;
    Listener listener([&](symbol* message, void* sender, void*) {
        if (sender == window && message != "attr_modified"_sym)
            hear("the window tells " + std::string(message->name));
    });
    listener.attach(window);
    // Static because the method below is a lambda without captures and could not reach a local
    // variable.
    static bool refreshed; // the buttons of the page
    object_addmethod(
        page, (method) + [](void*) { refreshed = true; }, "commandupdate", ATYPE_CANT, 0);
    // Settles, then writes down what was heard and the state of the page. The enabled commands are
    // listed only when they differ from those of the step before. At the end typing is stopped, so
    // that one step's open name can't leak into the next.
    const auto note = [&](const std::string& step) {
        settle();
        all += step + "\n" + std::exchange(s_keeper.heard, {}) + "    " +
               object_attr_getsym(page->patcher, "title"_sym)->name + ": " +
               std::to_string(list->refobject
                                  ? (long)object_method(list->refobject, "getnumsnapshots"_sym)
                                  : 0) +
               " listed, selected " +
               std::to_string(object_attr_getlong(list, "selectedsnapshot"_sym)) + ", typed in " +
               std::to_string(list->rowtoedit) + ", autosave " +
               std::to_string((long)object_method(window, "getautosavesnapshotstate"_sym));
        std::string now;
        for (const char* const command : commands)
            now += can(command) ? std::string(" ") + command : "";
        all += now == enabled ? "\n" : "\n    can" + now + "\n";
        enabled = now;
        all += std::exchange(refreshed, false) ? "    its buttons are refreshed\n" : "";
        object_attr_setlong(list, "rowtoedit"_sym, -1);
    };
    const auto run_all = [&](std::span<const char* const> some, const std::string& when) {
        for (const char* const command : some) {
            atom result{};
            object_method_typed(window, gensym(command), 0, nullptr, &result);
            // An answer of 0 means that nothing took up the command.
            if (!atom_getlong(&result))
                hear("nobody heard it");
            note(command + (" " + when));
        }
    };
    const auto middle = [this](int row) { return rows().getRowPosition(row, true).getCentre(); };
    for (_jbox* const box : {plugin, plain}) {
        select({box});
        note("an object is selected");
        // With no snapshots, the plug-in gets only the first command and the plain box all twelve.
        run_all(std::span(commands, box == plugin ? 1 : std::size(commands)), "while it has none");
        s_keeper.names = {"one", "two", "three"};
        s_keeper.current = 1;
        object_notify(box, "snapshotlistchanged"_sym, nullptr);
        note("it has three");
        // The plain box is done once its three are listed; all that follows is for the plug-in
        // alone.
        if (box == plain)
            continue;
        object_attr_setlong(list, "selectedsnapshot"_sym, 1);
        run_all(commands, "of the second");
        // Chosen anew, as the commands just run may have moved the selection.
        object_attr_setlong(list, "selectedsnapshot"_sym, 1);
        for (const char* const entry :
             {"Restore Snapshot", "Snapshot", "Add Snapshot", "Show in File Manager",
              "Rename Snapshot", "Delete Snapshot"}) {
            choose(entry);
            ::click(rows(), middle(2), juce::ModifierKeys::rightButtonModifier);
            note(std::string(entry) + ", from the menu of the second");
        }
        ::drag(rows(), middle(1), middle(2).translated(0, 8));
        note("the first is dragged below the second");
        object_attr_setlong(box, "snapshotvalid"_sym, 0);
        note("it changes");
        // The second 1 changes nothing, so the text shows what repeating a setting leads to.
        for (const long on : {1, 1, 0}) {
            object_method(window, "setautosavesnapshotstate"_sym, on);
            note("it is to save them: " + std::to_string(on));
        }
        s_keeper.can = 0;
        object_notify(box, "snapshotlistchanged"_sym, nullptr);
        note("it can't keep any more");
        // Both boxes share this state, so it is emptied before the plain one has its turn.
        s_keeper = {};
    }
    select({plugin, plain});
    note("two are selected");
    all += std::string("    ") + list->whyempty + "\n";
    select({plain});
    // The shown object goes while it is selected. The note that follows calls it through the list
    // if the list still has it, so the list must have let go by then.
    object_free(plain);
    note("the selected one goes");
    for (const char* const command : {"sidebarpatchersnapshots", "closesidebar"})
        all += command +
               std::string(object_method(window, "toolbarcommandvisible"_sym, gensym(command))
                               ? " has a button\n"
                               : " has none\n");
    // Selected again, because whether this button is there depends on an object being shown.
    select({plugin});
    all += std::string("sidebarpatchersnapshots") +
           (object_method(window, "toolbarcommandvisible"_sym, "sidebarpatchersnapshots"_sym)
                ? " has a button\n"
                : " has none while an object is shown\n");
    expect_stored("tests/ui/snapshots/objects.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
