// The inspector of what is selected, on the sidebar's page and in its window.
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "tests/support/searched.h"
#include "tests/support/stored.h"
#include "tests/ui/inspector/support/inspected.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/shown.h"
#include "tests/ui/tables/support/table.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/inspector/inspectorcontroller.h"
#include "ui/inspector/inspectorcontroller_record.h"
#include "ui/inspector/singleinspector.h"
#include "ui/inspector/tools.h"
#include "ui/menus/jmenu.h"
#include "ui/menus/nativemenu.h"
#include "ui/tables/DataViewComponent.h"
#include "ui/windows/jwind.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/sidebarcontroller.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatchercontroller.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/preferences.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <set>

namespace {

// Holds a patcher with a slider and a button, and finds the parts of the inspector that shows
// them. The parts are looked up at each use, because another selection can bring another inspector
// with other rows, and a pointer kept from before may be stale.
class Inspection : public InspectorTest {
protected:
    void SetUp() override {
        InspectorTest::SetUp();
        if (getenv("ZUB_TEST_ON_DISPLAY"))
            read_interface();
    }

    // Can be called again in the same test. The members then mean the new patcher, and the former
    // one is out of reach unless the test has kept it.
    void open() {
        document = new_patcher(R"({"rect": [100, 100, 900, 500]})");
        slider = new_box(document, "slider", R"({"patching_rect": [10, 10, 20, 140]})");
        button = new_box(document, "button", R"({"patching_rect": [50, 10, 24, 24]})");
        // The patcher gets its view here, so the view can't be fetched earlier.
        object_method(document, "vis"_sym);
        shown = (_patcherview*)jpatcher_get_firstview(document);
        // Boxes are selected in an unlocked view.
        patcherview_set_locked(shown, 0);
        wait();
    }
    // Lets work that was put off get done. Tests call it between a change and a look at what came
    // of it, since the inspector mostly follows a little later.
    static void wait() {
        handle_messages(30);
        settle();
    }
    // Sets the whole selection at once, as one list of objects. An empty list leaves nothing
    // selected.
    static void select(_patcherview* in, const std::vector<void*>& boxes) {
        std::vector<atom> atoms;
        for (void* const box : boxes)
            atom_setobj(&atoms.emplace_back(), box);
        object_attr_setvalueof(in, "selectedboxes"_sym, (long)atoms.size(), atoms.data());
    }

    void inspect(const std::vector<void*>& boxes) { // in the sidebar
        // Selected first, so that the page finds its objects when it opens.
        select(shown, boxes);
        drawercontroller_clicked(shown->drawer, sidebar_tabname(INSPECTOR_TAB));
        wait();
    }

    // Null while the sidebar shows no page, as after "closesidebar".
    _patcherview* page() const { return shown->frame->getSidebarPage(); }
    // The inspector in a view, or null.
    static jinspector* in(const _patcherview* inspectorview) {
        // What shows the settings is a box in a patcher of its own. With nothing to inspect that
        // patcher has a hint but no such box, and the search ends with null, as it does for no
        // view at all.
        for (void* box = inspectorview ? jpatcher_get_firstobject(inspectorview->patcher) : nullptr;
             box; box = jbox_get_nextobject(box))
            if (object_classname(box) == "inspector"_sym)
                return (jinspector*)box;
        return nullptr;
    }
    // Found like the inspector, but the view must exist. Null if the page has no tab.
    static _jbox* tab_in(const _patcherview* inspectorview) {
        for (void* box = jpatcher_get_firstobject(inspectorview->patcher); box;
             box = jbox_get_nextobject(box))
            if (object_classname(box) == "tab"_sym)
                return (_jbox*)box;
        return nullptr;
    }
    // Null stands both for a view without an inspector and for an inspector without objects.
    static void* first_in(const _patcherview* inspectorview) {
        const jinspector* const x = in(inspectorview);
        return x ? objectlist_getfirst(x->parts->inspectees) : nullptr;
    }
    // The view must have an inspector, and the name must be among its rows. It needn't be visible
    // in the current tab, since rows are kept with a flag that says whether they are shown.
    static attreditor* row_in(const _patcherview* inspectorview, const char* name) {
        return in(inspectorview)->parts->rows.at(gensym(name));
    }
    // Asks whether the command can be used and carries it out just then, as a menu would. The
    // result is the answer to the question, so false means that nothing was done.
    static bool run(void* view, const char* command) {
        atom result;
        const bool can = object_method(view, "updatecommand"_sym, gensym(command), nullptr);
        if (can)
            object_method_typed(view, gensym(command), 0, nullptr, &result);
        wait();
        return can;
    }

    // Unset until open, or the test itself, fills them. They aren't cleared when a test frees what
    // they point to.
    _jpatcher* document;
    _patcherview* shown;
    _jbox *slider, *button;
};

} // namespace

TEST_F(Inspection, FollowsTheSelection) {
    // These tests need real windows. Without a display each of them ends here and counts as
    // passed.
    if (!runs_on_display())
        return;
    open();
    inspect({slider});
    ASSERT_NE(page(), nullptr);
    EXPECT_EQ(first_in(page()), slider);

    // Between these two notices the selection may change many times, and the inspector keeps what
    // it had. The button appears after the second one.
    object_notify(shown, "startdrag"_sym, nullptr);
    select(shown, {button});
    wait();
    EXPECT_EQ(first_in(page()), slider) << "the mouse is still choosing";
    object_notify(shown, "enddrag"_sym, nullptr);
    wait();
    EXPECT_EQ(first_in(page()), button);

    void* const controller = jpatcher_get_controller(document);
    // Changes made by a program come in a transaction. The inspector waits for its end, and then
    // shows the last of the two selections, which has two objects, without having built anything
    // for the first.
    jpatchercontroller_begintransaction(controller, "test");
    const jinspector* const before = in(page());
    select(shown, {slider});
    select(shown, {slider, button});
    wait();
    // The same pointer shows that it wasn't even replaced in between.
    EXPECT_EQ(in(page()), before);
    jpatchercontroller_endtransaction(controller);
    wait();
    EXPECT_EQ(objectlist_count(in(page())->parts->inspectees), 2);

    // The sidebar shows the patcher only when it is asked to.
    select(shown, {});
    wait();
    EXPECT_EQ(in(page()), nullptr);
    // The command is a switch: the first use shows the patcher, the second one takes it away
    // again.
    EXPECT_TRUE(run(page(), "sidebarpatcherinspector"));
    EXPECT_EQ(first_in(page()), document);
    // The command that makes a control for a setting is refused while the patcher is what is
    // inspected.
    EXPECT_FALSE(object_method(page(), "updatecommand"_sym, "makeselectedattr"_sym, nullptr));
    EXPECT_TRUE(run(page(), "sidebarpatcherinspector"));
    EXPECT_EQ(in(page()), nullptr);

    select(shown, {slider, button});
    wait();
    // One of two inspected boxes goes. The inspector must drop it and still show rows for the
    // other, and when that goes too, it must end up with no inspector at all rather than hold on
    // to a freed box.
    object_free(button);
    wait();
    EXPECT_EQ(first_in(page()), slider);
    EXPECT_TRUE(std::ranges::any_of(in(page())->parts->rows, [](const auto& row) {
        return row.second->shown != 0;
    })) << "the other one stays selected";
    object_free(slider);
    wait();
    EXPECT_EQ(in(page()), nullptr);
    EXPECT_TRUE(run(page(), "closesidebar"));
    EXPECT_EQ(page(), nullptr);
}

TEST_F(Inspection, KeepsItsColumnsAsWideForTheNextObject) {
    if (!runs_on_display())
        return;
    open();
    inspect({slider});
    ASSERT_NE(in(page()), nullptr);
    // Looked up each time, because the next object may come with another table.
    const auto column = [this] { return jdataview_getnamedcolumn(in(page())->table, "name"_sym); };
    // 37 more than it has, so the width can't be the usual one by chance.
    const long wide = jcolumn_getwidth(column()) + 37;
    jcolumn_setwidth(column(), wide);
    wait();
    // One object, then none, then two. With none there is no table to measure, but the width has
    // to last through that gap as well.
    for (const std::vector<void*>& next : {std::vector<void*>{button}, {}, {slider, button}}) {
        select(shown, next);
        wait();
        if (!next.empty()) {
            EXPECT_EQ(jcolumn_getwidth(column()), wide) << next.size();
        }
    }
}

TEST_F(Inspection, SaysThatNothingCanBeSelectedWhileLocked) {
    if (!runs_on_display())
        return;
    open();
    inspect({});
    ASSERT_NE(page(), nullptr);
    // The hint changes with the lock and back, without any change of the selection.
    for (const auto& [locked, wanted] : {std::pair{0, "Select an object to see its settings"},
                                         {1, "Unlock, and select an object to see its settings"},
                                         {0, "Select an object to see its settings"}}) {
        patcherview_set_locked(shown, (char)locked);
        wait();
        // With nothing selected the hint is the first box on the page.
        auto* const hint = (_jbox*)jpatcher_get_firstobject(page()->patcher);
        ASSERT_TRUE(hint && hint->textfield);
        EXPECT_STREQ((const char*)object_method(hint->textfield, "getptr"_sym), wanted);
    }
    // The hint must also give way to the settings once something is selected.
    select(shown, {slider});
    wait();
    EXPECT_EQ(first_in(page()), slider);
}

TEST_F(Inspection, OpensOnTheTabThatSomebodyChose) {
    if (!runs_on_display())
        return;
    load_external("toggle"); // which no other test inspects, as panels
    // -1 means that no tab has been chosen yet. The preference outlasts a test, so it is set here
    // and not assumed.
    preferences_setlong("inspector_tab", -1);
    open();
    void* const counter = new_box(document, "newobj", R"({"text": "int 5"})");
    inspect({counter});
    // Gives the tab that is active once the box has been selected.
    const auto opens_on = [&](void* box) {
        select(shown, {box});
        wait();
        return object_attr_getlong(tab_in(page()), "activetab"_sym);
    };
    // Without a choice the tab depends on the object: the common one for this box, the basic one
    // for a toggle.
    EXPECT_EQ(opens_on(counter), VIEW_COMMON);
    EXPECT_EQ(opens_on(new_box(document, "toggle", "{}")), VIEW_BASIC)
        << "nobody chose the other one";
    // Setting the tab counts as choosing it. From now on other kinds of boxes open there too, even
    // a second "newobj", whose kind opened on the common tab before.
    object_attr_setlong(tab_in(page()), "activetab"_sym, VIEW_ALL);
    EXPECT_EQ(opens_on(new_box(document, "panel", "{}")), VIEW_ALL);
    EXPECT_EQ(opens_on(new_box(document, "newobj", R"({"text": "int 6"})")), VIEW_ALL);
}

TEST_F(Inspection, FindsAnObjectAsItWasLeft) {
    if (!runs_on_display())
        return;
    open();
    inspect({slider});
    object_attr_setlong(tab_in(page()), "activetab"_sym, VIEW_ALL);
    // Gives the section named "Color", or null. It is a function because the table can be another
    // one after the selection has changed. Counting starts at 1, as the section at 0 isn't one of
    // the categories.
    const auto colors = [&] {
        jinspector* const x = in(page());
        for (long i = 1; i < jdataview_numsections(x->table); ++i)
            if (_jdvsection* const section = jdataview_getnthsection(x->table, i);
                jdataview_section_getname(x->table, section) == "Color"_sym)
                return section;
        return (_jdvsection*)nullptr;
    };
    jinspector* const x = in(page());
    ASSERT_TRUE(colors());
    // Closed by hand before the search. The search opens it for a while, and this is the state
    // that must come back when it ends.
    jdataview_section_setopen(x->table, colors(), 0);
    object_method(page()->owner, "performsearch"_sym, "color");
    EXPECT_TRUE(jdataview_section_isopen(x->table, colors())); // what was found can be seen
    // Width, tab and search are all changed while the slider is shown, so that there is something
    // to find again.
    jcolumn_setwidth(jdataview_getnamedcolumn(x->table, "name"_sym), 210);
    select(shown, {button});
    wait();
    // The search belongs to the object it was made for, and doesn't go along to the next.
    EXPECT_TRUE(in(page())->parts->search.empty());
    // Chosen for the button. The slider must still come back with its own tab, VIEW_ALL.
    object_attr_setlong(tab_in(page()), "activetab"_sym, VIEW_BASIC);
    select(shown, {slider});
    wait();
    jinspector* const again = in(page());
    EXPECT_EQ(again->parts->search, "color");
    EXPECT_EQ(object_attr_getlong(tab_in(page()), "activetab"_sym), VIEW_ALL);
    // The section at 0 and "Color" are what the search leaves.
    ASSERT_EQ(jdataview_numsections(again->table), 2);
    EXPECT_TRUE(jdataview_section_isopen(again->table, colors()));
    EXPECT_EQ(jcolumn_getwidth(jdataview_getnamedcolumn(again->table, "name"_sym)), 210);
    // An empty text ends the search, and the section is closed as it was before.
    object_method(page()->owner, "performsearch"_sym, "");
    EXPECT_FALSE(jdataview_section_isopen(again->table, colors()));

    object_attr_setlong(tab_in(page()), "activetab"_sym, 1); // "Layout" has none
    // A search that would find nothing in the current tab moves to the tab with all settings,
    // where the same two sections turn up.
    object_method(page()->owner, "performsearch"_sym, "color");
    EXPECT_EQ(object_attr_getlong(tab_in(page()), "activetab"_sym), VIEW_ALL);
    EXPECT_EQ(jdataview_numsections(again->table), 2);
}

TEST_F(Inspection, MovesFromPatcherToPatcherInItsWindow) {
    if (!runs_on_display())
        return;
    open();
    // In a window of its own the inspector shows the patcher when nothing is selected. The sidebar
    // does so on request.
    auto* const window = (_patcherview*)inspectorcontroller_open(shown, 0, 0);
    wait();
    ASSERT_NE(window, nullptr);
    EXPECT_EQ(first_in(window), document);
    select(shown, {slider});
    wait();
    EXPECT_EQ(first_in(window), slider);

    // open is about to replace the member, and this patcher is still needed.
    _jpatcher* const former = document;
    open();
    select(shown, {button});
    // Makes the second patcher's window the active one, which is what the inspector's window goes
    // by.
    object_attr_setobj("zub"_sym->thing, "activewindow"_sym, shown->holder);
    wait();
    EXPECT_EQ(first_in(window), button);
    // The inspector's own window becomes active when somebody clicks in it. It must not take
    // itself for the next thing to inspect.
    object_attr_setobj("zub"_sym->thing, "activewindow"_sym, window->holder); // changes nothing
    wait();
    EXPECT_EQ(first_in(window), button);
    // The window outlives both patchers, first one that it has left, then the one it shows, and is
    // empty after that.
    object_free(former);
    object_free(document);
    wait();
    EXPECT_EQ(in(window), nullptr);
    // The size is given to this window before it closes, and the next window has to open with it:
    // 420 by 360. The place isn't compared.
    _rect rect{320, 240, 420, 360};
    patcherview_set_rect(window, &rect);
    wait();
    object_method(window, "wclose"_sym);
    wait();
    open();
    auto* const again = (_patcherview*)inspectorcontroller_open(shown, 0, 0);
    wait();
    _rect now{};
    patcherview_get_rect(again, &now);
    EXPECT_EQ(now.width, rect.width);
    EXPECT_EQ(now.height, rect.height);
}

TEST_F(Inspection, OpensForBoxesThatAMessageNames) {
    if (!runs_on_display())
        return;
    open();
    select(shown, {slider});
    // Sends the view the message with the boxes as its arguments, which is how a program asks for
    // an inspector.
    const auto tell = [&](const std::vector<void*>& boxes) {
        std::vector<atom> atoms;
        for (void* const box : boxes)
            atom_setobj(&atoms.emplace_back(), box);
        object_method_typed(shown, "inspector"_sym, (long)atoms.size(), atoms.data(), nullptr);
        wait();
    };
    // Without arguments the message means the selection and opens the sidebar.
    tell({});
    ASSERT_NE(page(), nullptr);
    EXPECT_EQ(first_in(page()), slider) << "it stays selected";
    // A named box can be inspected in a locked patcher as well, where it couldn't be selected by
    // hand.
    for (const int locked : {0, 1}) {
        SCOPED_TRACE(locked);
        patcherview_set_locked(shown, (char)locked);
        tell({button});
        // Gives the window. It shows the button that was named, though the slider was selected
        // before.
        auto* const window = (_patcherview*)inspectorcontroller_open(shown, 0, 0);
        ASSERT_NE(window, nullptr);
        EXPECT_EQ(first_in(window), button);
        // Closed so that the next round starts without a window.
        object_method(window, "wclose"_sym);
        wait();
    }
}

TEST_F(Inspection, ScrollsBackToWhereItWas) {
    if (!runs_on_display())
        return;
    open();
    inspect({slider});
    object_attr_setlong(tab_in(page()), "activetab"_sym, VIEW_ALL);
    wait();
    // Gives where the table is scrolled to. The other three values have to be received but aren't
    // used.
    const auto position = [&] {
        double start = 0, end = 0, place = 0, size = 0;
        jdataview_getvertscrollvalues(in(page())->table, &start, &end, &place, &size);
        return place;
    };
    // Enough settings must be listed for the table to scroll this far, hence the tab with all of
    // them above.
    jinspector_setscrollposition(in(page()), 72);
    EXPECT_EQ(position(), 72);
    // To another object and back. The position must return with the slider, whose rows may have
    // been built again by then.
    select(shown, {button});
    wait();
    select(shown, {slider});
    wait();
    EXPECT_EQ(position(), 72);
}

// As when the objects become parameters, and have more settings.
TEST_F(Inspection, KeepsSectionsClosedWhenItsRowsAreMadeAnew) {
    if (!runs_on_display())
        return;
    open();
    inspect({slider, button});
    object_attr_setlong(tab_in(page()), "activetab"_sym, VIEW_ALL);
    const jinspector* const before = in(page());
    // The name is kept, not the section, because the sections are made again with the rows.
    symbol* const name =
        jdataview_section_getname(before->table, jdataview_getnthsection(before->table, 1));
    jdataview_section_setopen(before->table, jdataview_getnthsection(before->table, 1), 0);
    // With 1 the inspector looks again even though the selection is the same.
    object_method(page()->owner, "checkselection"_sym, 1L);
    wait();
    const jinspector* const now = in(page());
    // Index 2 is used below, so there must be at least three.
    ASSERT_GT(jdataview_numsections(now->table), 2);
    _jdvsection* const section = jdataview_getnthsection(now->table, 1);
    EXPECT_EQ(jdataview_section_getname(now->table, section), name);
    EXPECT_FALSE(jdataview_section_isopen(now->table, section));
    // Its neighbour is still open, so this is a state that was kept and not one that all sections
    // get.
    EXPECT_TRUE(jdataview_section_isopen(now->table, jdataview_getnthsection(now->table, 2)));
}

TEST_F(Inspection, KeepsTheRowsOfABoxThatGetsAnotherPatcher) {
    if (!runs_on_display())
        return;
    open();
    _jbox* const holder =
        new_box(document, "bpatcher", R"({"embed": 1, "patching_rect": [10, 10, 50, 20]})");
    inspect({holder});
    // The object in the box is replaced while the box itself stays. The inspector may not lose the
    // box over this.
    object_method(holder, "setpatcher"_sym, new_patcher());
    wait();
    ASSERT_EQ(first_in(page()), holder);
    // This is a setting of the box, so it must be there whatever patcher is inside.
    EXPECT_TRUE(in(page())->parts->rows.contains("embed"_sym));
}

TEST_F(Inspection, FollowsTabsAndStaysWhenOneGoes) {
    if (!runs_on_display())
        return;
    const WindowManager manager; // which gives the window the focus
    // The outer patcher and the one inside the box "a" both ask to be on a tab, so they share one
    // window and one sidebar.
    document = new_patcher(R"({"rect": [100, 100, 900, 500], "showrootpatcherontab": 1, "boxes": [
        {"box": {"id": "a", "zubclass": "newobj", "text": "p a", "patching_rect": [10, 10, 50, 22],
                 "patcher": {"showontab": 1, "title": "a"}}}]})");
    object_method(document, "vis"_sym);
    shown = (_patcherview*)jpatcher_get_firstview(document);
    wait();
    _jbox* const box = jpatcher_getboxfromid(document, "a"_sym);
    auto* const inner = (_jpatcher*)jbox_get_object(box);
    auto* const tab = (_patcherview*)jpatcher_get_firstview(inner);
    ASSERT_NE(tab, nullptr);
    patcherview_showtab(tab);
    wait();
    // Opened while the inner patcher is in front, so that is the one the page must work for.
    drawercontroller_clicked(shown->drawer, sidebar_tabname(INSPECTOR_TAB));
    wait();
    ASSERT_NE(page(), nullptr);
    // Asks for the view the page currently works for.
    EXPECT_EQ(object_method(page()->owner, "getfontview"_sym), tab);
    // A component can't get the keyboard while its window doesn't have it, so the focus of the
    // window comes first.
    ASSERT_TRUE(wait_until([&] { return tab->canvas->getPeer()->isFocused(); }));
    tab->canvas->grabKeyboardFocus();
    // Back and forth twice. Without a wait in between, the page has to change views at once, and
    // the keyboard has to go to the view that is in front.
    for (_patcherview* const next : {shown, tab, shown, tab}) {
        patcherview_showtab(next);
        EXPECT_EQ(object_method(page()->owner, "getfontview"_sym), next);
        EXPECT_TRUE(next->canvas->hasKeyboardFocus(true));
    }
    // Takes the inner patcher off its tab while it is the one in front. The page must stay open
    // and go over to the view that is left, and not keep one that is gone.
    object_attr_setlong(inner, "showontab"_sym, 0);
    wait();
    ASSERT_NE(page(), nullptr);
    EXPECT_EQ(object_method(page()->owner, "getfontview"_sym), shown);
    // The outer view was never unlocked here, and the last step selects in it.
    patcherview_set_locked(shown, 0);
    select(shown, {box});
    wait();
    EXPECT_EQ(first_in(page()), box);
}

// The box that is inspected would go, and the text with it: what follows would be keys of the
// patcher.
TEST_F(Inspection, KeepsWhatIsBeingTypedWhileTheFileOfItsPartChanges) {
    if (!runs_on_display())
        return;
    const WindowManager manager; // which gives the window the focus
    const TestFolder folder;
    const Searched searched(folder.id());
    // Writes the file of the part anew. It has a slider, "s", and before it whatever is passed,
    // which needs its own comma at the end.
    const auto write_part = [&](const char* more) {
        folder.write("part.zubpat", R"({"patcher": {"rect": [100, 100, 900, 500], "boxes": [)" +
                                        std::string(more) +
                                        R"({"box": {"zubclass": "slider", "id": "s"}}]}})");
    };
    // The file must exist before the patcher that names it is made.
    write_part("");
    document = new_patcher(R"({"boxes": [
        {"box": {"zubclass": "newobj", "id": "part", "text": "part"}}]})");
    // Goes through the box each time, since reading the file again may put another patcher there.
    const auto part = [=, this] {
        return (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(document, "part"_sym));
    };
    object_method(part(), "vis"_sym);
    shown = (_patcherview*)jpatcher_get_firstview(part());
    patcherview_set_locked(shown, 0);
    ASSERT_TRUE(wait_until([&] { return shown->canvas->getPeer()->isFocused(); }));
    inspect({jpatcher_getboxfromid(part(), "s"_sym)});
    ASSERT_NE(page(), nullptr);
    // Finds the cell with the value of "varname" in the table, and opens its text field as a click
    // would.
    auto* const table = find_within<DataViewComponent>(*page()->canvas);
    DataTableComponent* const cell =
        table ? cell_of(*table, "value", (long)row_in(page(), "varname")) : nullptr;
    ASSERT_TRUE(cell);
    cell->edit();
    // This pointer turns null if the field is deleted, so the check further down can tell whether
    // it survived.
    const juce::Component::SafePointer<juce::TextEditor> text(cell->getTextEditor());
    ASSERT_TRUE(text && text->hasKeyboardFocus(false));
    text->setText("col", true);
    wait();
    // Adds a button called "new", by which one can see whether the file has been read again.
    write_part(R"({"box": {"zubclass": "button", "id": "new"}}, )");
    // Says by hand that the file has changed, so the test needn't wait for it to be noticed.
    object_method(part(), "filechanged"_sym);
    wait();
    ASSERT_TRUE(text);
    // The field still has the keyboard and its unfinished text, and the button isn't there yet:
    // reading the file is put off.
    EXPECT_TRUE(text->hasKeyboardFocus(false));
    EXPECT_EQ(text->getText(), "col");
    EXPECT_FALSE(jpatcher_getboxfromid(part(), "new"_sym));
    // Taking the keyboard away ends the typing. Then the change is made up for, and not forgotten.
    shown->canvas->grabKeyboardFocus();
    wait();
    EXPECT_TRUE(jpatcher_getboxfromid(part(), "new"_sym));
}

// Whatever a change brings about, down to the end of the inspected box.
TEST_F(Inspection, SurvivesWhatItsChangesDo) {
    if (!runs_on_display())
        return;
    open();
    inspect({slider});
    // Starts changing a value, as when a mouse button goes down on it, and leaves it to the caller
    // to end this. Shows all settings first so that the row is there.
    const auto begin = [&](const char* name) {
        object_attr_setlong(tab_in(page()), "activetab"_sym, VIEW_ALL);
        jdataview_begincellchange(in(page())->table, "value"_sym, row_in(page(), name));
    };
    begin("thickness");
    // The selection changes in the middle of a change. The inspector must keep the slider until
    // the change is finished, or the end would meet another object's rows.
    select(shown, {button});
    wait();
    EXPECT_EQ(first_in(page()), slider) << "its change comes first";
    jdataview_endcellchange(in(page())->table, "value"_sym, row_in(page(), "thickness"));
    wait();
    EXPECT_EQ(first_in(page()), button);
    // A change is one transaction of the patcher, to be undone as one step. One left open would
    // swallow what comes after it.
    EXPECT_FALSE(jpatchercontroller_insidetransaction(jpatcher_get_controller(document)));
    begin("hidden");
    // The object goes before its change is finished. Nobody ends the change here, yet the
    // transaction must be closed.
    object_free(button);
    wait();
    EXPECT_FALSE(jpatchercontroller_insidetransaction(jpatcher_get_controller(document)));
    select(shown, {slider});
    wait();
    begin("thickness");
    // Here the whole patcher goes during a change. Nothing is left to compare, so it is enough
    // that the test gets through.
    object_free(document);
    wait();
}

namespace {

// An object that isn't a box, with two settings. The text it writes to belongs to the test and
// must outlive it.
struct settings {
    object header;
    void* obex;
    long volume, place;
    std::string* heard;
};

settings* new_settings(std::string* heard) {
    // The class is registered once and shared by the tests, while each object gets its own text to
    // write to.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("testsettings", nullptr, nullptr, sizeof(settings), nullptr, 0);
        class_obexoffset_set(made, offsetof(settings, obex));
        // This one has a label, a default of 5 and a category. The other has none of these, which
        // makes a difference to the commands offered for it.
        class_addattr(made, attr_offset_new("volume", "long"_sym, 0, nullptr, nullptr,
                                            offsetof(settings, volume)));
        class_attr_addattr_parse(made, "volume", "label", "symbol"_sym, 0, "Volume");
        class_attr_addattr_parse(made, "volume", "default", "long"_sym, 0, "5");
        class_addattr(made, attr_offset_new("place", "long"_sym, 0, nullptr, nullptr,
                                            offsetof(settings, place)));
        // A value in the prototype of the class, which isn't the same as a default declared with
        // the attribute.
        dictionary_appendlong(dictionary_prototypefromclass(made), "place"_sym, 3);
        class_attr_addattr_parse(made, "volume", "category", "symbol"_sym, 0, "Sound");
        class_addmethod(
            made, (method) + [](void*, symbol** title) { *title = "Sounds"_sym; },
            "inspector_title", ATYPE_CANT, 0);
        // Gives the object a tab under its own name. It is the one with index 1 further down.
        class_addmethod(
            made, (method) + [](void*, symbol** name) { *name = "Sound"_sym; },
            "inspector_getcommontabname", ATYPE_CANT, 0);
        class_addmethod(
            made,
            (method) + [](settings* x, symbol*, symbol* message, void*, void* data) -> void* {
                // The data is the name of the setting that was changed. Other notices are ignored,
                // so the text holds nothing but these names, one after the other.
                if (message == "inspectorchange"_sym)
                    *x->heard += ((symbol*)data)->name;
                return nullptr;
            },
            "notify", ATYPE_CANT, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    auto* const x = (settings*)object_alloc(c);
    x->heard = heard;
    return x;
}

} // namespace

// Its title, its tab, and which settings are seen, after each step.
TEST_F(Inspection, IsAsStoredAfterEachStep) {
    if (!runs_on_display())
        return;
    open();
    std::string all, before;
    const auto choose_tab = [this](long tab) {
        object_attr_setlong(tab_in(page()), "activetab"_sym, tab);
    };
    const auto search = [this](const char* text) {
        object_method(page()->owner, "performsearch"_sym, text);
    };
    const auto click_tab = [this] {
        drawercontroller_clicked(shown->drawer, sidebar_tabname(INSPECTOR_TAB));
    };
    // Each step starts from what the one before it left, so a step that is moved or taken out
    // changes the stored text of those after it.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"a slider", [&] { inspect({slider}); }},
        {"its basic settings", [&] { choose_tab(VIEW_BASIC); }},
        {"a button", [&] { select(shown, {button}); }},
        {"both",
         [&] {
             select(shown, {button, slider});
         }},
        {"nothing", [&] { select(shown, {}); }},
        {"the slider again", [&] { select(shown, {slider}); }},
        {"another tab", [&] { choose_tab(1); }},
        {"a search", [&] { search("color"); }},
        {"the button meanwhile", [&] { select(shown, {button}); }},
        {"the slider, as it was left", [&] { select(shown, {slider}); }},
        {"the search ends", [&] { search(""); }},
        {"the sidebar closes and opens",
         [&] {
             // The wait between the clicks lets the sidebar finish closing, so the second click
             // opens it again.
             click_tab();
             wait();
             click_tab();
         }},
        {"nothing after one object", [&] { select(shown, {}); }},
    };
    // Each step ends with the sidebar open, even those that select nothing.
    for (const auto& [step, act] : steps) {
        act();
        wait();
        ASSERT_NE(page(), nullptr) << step;
        std::string now =
            std::string("title ") + object_attr_getsym(page()->patcher, "title"_sym)->name + "\n";
        if (_jbox* const tab = tab_in(page()))
            now += "tab " + std::to_string(object_attr_getlong(tab, "activetab"_sym)) + "\n";
        // Sorted by name, because the rows are kept by symbol and their order needn't be the same
        // each time.
        std::set<std::string> names;
        if (const jinspector* const x = in(page()))
            for (const auto& [name, row] : x->parts->rows)
                if (row->shown)
                    names.insert(name->name);
        for (const std::string& name : names)
            now += "  " + name + "\n";
        // Stored is what differs from the step before, and what the page has failed to paint.
        all += std::string(step) + "\n" + changes(before, now) +
               unpainted(page()->canvas->getContentComponent());
        before = now;
    }
    expect_stored("tests/ui/inspector/steps.txt", all);
}

TEST_F(Inspection, GetsAnewWhatSomebodyFreed) {
    if (!runs_on_display())
        return;
    open();
    // Functions and not pointers, because each round frees one of these and the next must look for
    // the new ones.
    const std::pair<const char*, std::function<void*()>> parts[] = {
        {"the view", [this] { return page(); }},
        {"the tab", [this] { return tab_in(page()); }},
        {"the table", [this] { return in(page()); }},
    };
    for (const auto& [name, part] : parts) {
        SCOPED_TRACE(name);
        inspect({slider});
        ASSERT_NE(page(), nullptr);
        ASSERT_NE(part(), nullptr);
        // Frees the part behind the inspector's back, as any holder of the object could. The
        // inspector must notice it and not use the pointer again.
        object_free(part());
        wait();
        select(shown, {button});
        wait();
        // When the view itself was freed, the sidebar may have closed with it. It must then open
        // like the first time.
        if (!page())
            inspect({button});
        ASSERT_NE(page(), nullptr);
        // Whichever part was freed, a complete page has to be there again, with its tab and the
        // right object.
        EXPECT_NE(tab_in(page()), nullptr);
        EXPECT_EQ(first_in(page()), button);
    }
}

TEST_F(Inspection, ShowsOneObjectInAWindowOfItsOwn) {
    if (!runs_on_display())
        return;
    std::string heard;
    settings* const x = new_settings(&heard);
    // The object has no box and no patcher. Its window is called by the title that the object
    // gives for itself.
    void* const window = singleinspector_new(x);
    wait();
    ASSERT_NE(window, nullptr);
    juce::TopLevelWindow* const shownwindow = window_named("Sounds");
    ASSERT_NE(shownwindow, nullptr);
    // The window is hidden but still exists. Asking for it again must bring back this same one and
    // not make a second.
    shownwindow->setVisible(false);
    EXPECT_EQ(singleinspector_new(x), window);
    wait();
    EXPECT_TRUE(shownwindow->isVisible());
    auto* const patcher = (_jpatcher*)object_attr_getobj(window, "inspector_patcher"_sym);
    EXPECT_STREQ(object_attr_getsym(patcher, "title"_sym)->name, "Sounds");
    auto* const first = (_patcherview*)jpatcher_get_firstview(patcher);
    _rect rect{};
    // 300 by 400 is the size for a plain object. A patcher gets a larger window.
    patcherview_get_rect(first, &rect);
    EXPECT_EQ(rect.width, 300);
    EXPECT_EQ(rect.height, 400);
    EXPECT_EQ(object_attr_getlong(tab_in(first), "activetab"_sym), VIEW_ALL);

    attreditor* const row = row_in(first, "volume");
    atom eleven;
    atom_setlong(&eleven, 11);
    // A value is set between a begin and an end. After the three calls the field holds 11 and the
    // object has heard "volume" once, not once for each call.
    jdataview_begincellchange(in(first)->table, "value"_sym, row);
    jdataview_setcellvalue(in(first)->table, "value"_sym, row, 1, &eleven);
    jdataview_endcellchange(in(first)->table, "value"_sym, row);
    EXPECT_EQ(x->volume, 11);
    EXPECT_EQ(heard, "volume");
    // The volume was declared with a default and can be reverted. The place wasn't, and just has
    // its first and third command.
    for (const auto& [name, offers] :
         {std::pair("volume", "copyattribute revert setdefault setnameddefault "),
          {"place", "copyattribute setdefault "}}) {
        // Commands are about the row that is selected, so it comes before the questions.
        jdataview_selectcell(in(first)->table, "value"_sym, row_in(first, name));
        std::string offered;
        for (const char* const each : {"copyattribute", "revert", "setdefault", "setnameddefault"})
            if (object_method(first, "updatecommand"_sym, gensym(each), nullptr))
                offered += std::string(each) + " ";
        EXPECT_EQ(offered, offers) << name;
    }
    object_attr_setlong(tab_in(first), "activetab"_sym, 1); // its own tab, "Sound"
    // Its category is "Sound", so it is seen in that tab.
    EXPECT_TRUE(row->shown);

    // A search without a hit hides the row but doesn't remove it, so the pointer stays good.
    object_method(window, "performsearch"_sym, "theme");
    EXPECT_FALSE(row->shown);
    object_method(first, "wclose"_sym);
    wait();
    // The window was closed, so this makes a new one, and its patcher has to be fetched again.
    void* const again = singleinspector_new(x);
    auto* const reopened = (_jpatcher*)object_attr_getobj(again, "inspector_patcher"_sym);
    ASSERT_NE(reopened, nullptr);
    // Goes to a category by its name. The row must be visible there, whatever was searched for in
    // the window before.
    object_method(again, "showcategory"_sym, "Sound"_sym);
    wait();
    EXPECT_TRUE(row_in((_patcherview*)jpatcher_get_firstview(reopened), "volume")->shown);
    object_free(x); // and its window with it
    wait();
}

// Which it adds, takes away and does itself.
TEST_F(Inspection, LetsItsObjectAnswerItsCommands) {
    if (!runs_on_display())
        return;
    // The handlers are plain functions without captures, so what they write to must be static.
    static std::string heard;
    settings* const x = new_settings(&heard);
    const auto named = [](const symbol* name) {
        return std::string(name ? name->name : "nothing");
    };
    // A static copy of the helper, which the handlers can call without capturing it.
    static const auto text = named;
    // Serves two commands. It notes the command and the setting that was selected when it came,
    // which is passed as an argument.
    const auto select = (method) + [](void*, symbol* name, long, atom*, atom* selected) {
        heard += text(name) + " " + text(atom_getsym(selected)) + "\n";
        return 0L;
    };
    // The first three answer whether something can be used: adding is allowed, removing for
    // "volume" alone, and any other command except "saveskin". Those after them carry the commands
    // out.
    const messagerow answers[] = {
        {"addattr_enable", (method) + [](void*) { return 1L; }},
        {"removeattr_enable",
         (method) + [](void*, symbol* name) { return (long)(name == "volume"_sym); }},
        {"command_enable", (method) +
                               [](void*, symbol* command, symbol* name) {
                                   heard += "may it " + text(command) + " " + text(name) + "?\n";
                                   return (long)(command != "saveskin"_sym);
                               }},
        {"addattr",
         (method) +
             [](void* x, symbol*, long, atom*, atom* made) {
                 heard += "addattr\n";
                 // The object makes the setting itself and gives back its name, by which the
                 // inspector can find the new row.
                 object_addattr_parse(x, "extra", "long"_sym, 0, "4");
                 atom_setsym(made, "extra"_sym);
                 return 0L;
             },
         {ATYPE_GIMMEBACK}},
        {"removeattr",
         (method) +
             [](void*, symbol*, long, atom* atoms, atom* removed) {
                 heard += "removeattr " + text(atom_getsym(atoms)) + "\n";
                 // Answers 1 for "done" and takes nothing away, so what the inspector does with
                 // that answer can be seen by itself.
                 atom_setlong(removed, 1);
                 return 0L;
             },
         {ATYPE_GIMMEBACK}},
        {"loadskin", select, {ATYPE_GIMMEBACK}},
        {"saveskin", (method) + [](void*) {}},
        {"savecolors", select, {ATYPE_GIMMEBACK}},
    };
    // Given to this one object and not to its class, which other tests use too.
    object_addmessages(x, answers);
    void* const window = singleinspector_new(x);
    wait();
    ASSERT_NE(window, nullptr);
    auto* const first =
        (_patcherview*)jpatcher_get_firstview(object_attr_getobj(window, "inspector_patcher"_sym));
    std::string all;
    // First the setting that can't be removed, then the one that can.
    for (const char* const selected : {"place", "volume"}) {
        jdataview_selectcell(in(first)->table, "value"_sym, row_in(first, selected));
        for (const char* const command :
             {"addattr_single", "loadskin", "saveskin", "loadcolorfile", "savecolors",
              "copyattribute", "undo", "showattrs", "removeattr_single"}) {
            // Emptied before each command, so that the lines stored under it are its own. The
            // questions asked on the way are among them.
            heard.clear();
            const bool can = run(first, command);
            all += std::string(selected) + ", " + command + (can ? "\n" : " can't be\n");
            for (const std::string& line : lines_of(heard))
                all += "  " + line + "\n";
            all += "  rows";
            std::set<std::string> names;
            for (const auto& [name, row] : in(first)->parts->rows)
                names.insert(name->name);
            for (const std::string& name : names)
                all += " " + name;
            all += ", selected " +
                   named(jinspector_getselected(in(first)) ? jinspector_getselected(in(first))->name
                                                           : nullptr) +
                   "\n";
            // A command may have selected another row, as adding one does. The next should again
            // start from the same row, if that still exists, since looking for a missing one would
            // fail.
            if (names.contains(selected))
                jdataview_selectcell(in(first)->table, "value"_sym, row_in(first, selected));
        }
    }
    object_free(x);
    wait();
    expect_stored("tests/ui/inspector/singlecommands.txt", all);
}

TEST_F(Inspection, ShowsAPatcherInAWindowOfItsOwn) {
    if (!runs_on_display())
        return;
    open();
    // The title of the window is made from this name: "verse" gives "verse inspector".
    object_method(document, "setname"_sym, "verse"_sym);
    void* const window = singleinspector_new(document);
    wait();
    ASSERT_NE(window, nullptr);
    auto* const patcher = (_jpatcher*)object_attr_getobj(window, "inspector_patcher"_sym);
    EXPECT_STREQ(object_attr_getsym(patcher, "title"_sym)->name, "verse inspector");
    EXPECT_STREQ(object_attr_getsym(patcher, "toolbarid"_sym)->name, "patcherinspector");
    auto* const first = (_patcherview*)jpatcher_get_firstview(patcher);
    _rect rect{};
    patcherview_get_rect(first, &rect);
    EXPECT_EQ(rect.width, 560);
    EXPECT_EQ(rect.height, 500);
    ASSERT_NE(in(first), nullptr);
    // The column of names has a width of its own in this window.
    EXPECT_EQ(object_attr_getlong(in(first), "name_width"_sym), 260);

    attreditor* const row = row_in(first, "boxanimatetime");
    atom value;
    atom_setlong(&value, 700);
    // The same three calls as for any object, but here they have to make one step that can be
    // undone.
    jdataview_begincellchange(in(first)->table, "value"_sym, row);
    jdataview_setcellvalue(in(first)->table, "value"_sym, row, 1, &value);
    jdataview_endcellchange(in(first)->table, "value"_sym, row);
    EXPECT_EQ(object_attr_getlong(document, "boxanimatetime"_sym), 700);
    // Undo goes through the inspector's own view and acts on the patcher it shows. The former
    // value isn't known here, so it is enough that it isn't 700.
    EXPECT_TRUE(run(first, "undo"));
    EXPECT_NE(object_attr_getlong(document, "boxanimatetime"_sym), 700);
    EXPECT_TRUE(run(first, "redo"));
    EXPECT_EQ(object_attr_getlong(document, "boxanimatetime"_sym), 700);
    // Reverting is about the selected row, and none was selected so far.
    jdataview_selectcell(in(first)->table, "value"_sym, row);
    EXPECT_TRUE(run(first, "revert"));
    EXPECT_NE(object_attr_getlong(document, "boxanimatetime"_sym), 700);

    // The panel of fonts changes the patcher's own.
    EXPECT_EQ(object_attr_getsym(window, "fontname"_sym),
              object_attr_getsym(document, "fontname"_sym));
    // The panel writes its choice into the window it is open for. The message after it tells that
    // window to pass it on to the patcher, so both are needed, in this order.
    fontpanel_clientwindow_setfontinfo(window, "JetBrains Mono"_sym, 3, 15);
    object_method(window, "fontinfochanged"_sym);
    EXPECT_EQ(object_attr_getsym(document, "fontname"_sym), "JetBrains Mono"_sym);
    EXPECT_EQ(object_attr_getlong(document, "fontface"_sym), 3);
    EXPECT_EQ(object_attr_getfloat(document, "fontsize"_sym), 15);

    object_free(document); // and the window with it
    wait();
}

TEST_F(Inspection, OffersTheSameValuesInTheSidebarAsInAWindow) {
    if (!runs_on_display())
        return;
    open();
    inspect({});
    // Shows the patcher in the sidebar, so that the same object is in both places.
    EXPECT_TRUE(run(page(), "sidebarpatcherinspector"));
    void* const window = singleinspector_new(document);
    wait();
    auto* const patcher = (_jpatcher*)object_attr_getobj(window, "inspector_patcher"_sym);
    auto* const single = (_patcherview*)jpatcher_get_firstview(patcher);
    ASSERT_TRUE(first_in(page()) == document && in(single));
    // Selects the row in the given view and lists which of the three commands can be used for it.
    const auto offered = [&](_patcherview* where, attreditor* row) {
        jdataview_selectcell(in(where)->table, "value"_sym, row);
        std::string all;
        for (const char* const each : {"revert", "setdefault", "setnameddefault"})
            if (object_method(where, "updatecommand"_sym, gensym(each), nullptr))
                all += std::string(each) + " ";
        return all;
    };
    // With all settings shown in both, no row is missing from one of them because of its tab.
    for (_patcherview* const each : {page(), single})
        object_attr_setlong(tab_in(each), "activetab"_sym, VIEW_ALL);
    std::set<std::string> seen;
    for (const auto& [name, row] : in(single)->parts->rows) {
        const std::string here = offered(page(), row_in(page(), name->name));
        EXPECT_EQ(offered(single, row), here) << name->name;
        // Collects the different answers. The check after the loop asks that at least one setting
        // had "setdefault" and neither of the others, so the comparison can't have passed just
        // because nothing was ever offered.
        seen.insert(here);
    }
    EXPECT_TRUE(seen.contains("setdefault "));

    // And does it.
    const _jrgba red{1, 0, 0, 1};
    _jrgba before{}, now{};
    // Read before the colour is changed, since this is what the command has to bring back.
    object_attr_getjrgba(document, "locked_bgcolor"_sym, &before);
    object_attr_setjrgba(document, "locked_bgcolor"_sym, &red);
    jdataview_selectcell(in(single)->table, "value"_sym, row_in(single, "locked_bgcolor"));
    EXPECT_TRUE(run(single, "setdefault"));
    object_attr_getjrgba(document, "locked_bgcolor"_sym, &now);
    EXPECT_EQ(now.red, before.red);
    object_free(document);
    wait();
}

TEST_F(Inspection, IsTheSidebarsPageOnceABoxIsNamed) {
    if (!runs_on_display())
        return;
    open();
    select(shown, {slider});
    // Another page is in front, so it can be seen that the command changes the page and doesn't
    // just find it open.
    object_attr_setsym(shown->drawer, "activeviewname"_sym, sidebar_tabname(MAPPINGS_TAB));
    atom result;
    object_method_typed(shown, "nameinspector"_sym, 0, nullptr, &result);
    // There is no wait: the page and its object must be there when the call returns.
    EXPECT_EQ(first_in(page()), slider);
    EXPECT_EQ(object_attr_getsym(shown->drawer, "activeviewname"_sym),
              sidebar_tabname(INSPECTOR_TAB));
    object_free(document); // before one can type
}

TEST_F(Inspection, OpensTheSectionOfWhatIsNamedOrAdded) {
    if (!runs_on_display())
        return;
    open();
    inspect({slider});
    object_attr_setlong(tab_in(page()), "activetab"_sym, VIEW_ALL);
    // Closes the sections from 1 on, so that the one that opens afterwards stands out.
    const auto close_all = [this] {
        _jdataview* const table = in(page())->table;
        for (long i = 1; i < jdataview_numsections(table); ++i)
            jdataview_section_setopen(table, jdataview_getnthsection(table, i), 0);
    };
    // Finds the section a row is in and asks whether that is open. False as well if the row isn't
    // in the table.
    const auto is_open = [this](const char* name) {
        long index = 0;
        _jdvsection* section = nullptr;
        return jdataview_findrow(in(page())->table, row_in(page(), name), &index, &section) &&
               jdataview_section_isopen(in(page())->table, section);
    };
    close_all();
    EXPECT_FALSE(is_open("varname"));
    atom result;
    object_method_typed(shown, "nameinspector"_sym, 0, nullptr, &result);
    wait();
    EXPECT_TRUE(is_open("varname"));
    // Just the section that is needed opens, and the others stay as they were left.
    EXPECT_FALSE(is_open("bgcolor"));
    pass_time(400); // then it can be typed
    wait();

    close_all();
    // The new setting gets a name of its own, with its section opened and its row selected, so
    // that one can go on to rename it.
    EXPECT_TRUE(run(page(), "addattr"));
    EXPECT_TRUE(is_open("untitled_attr_1"));
    EXPECT_EQ(jinspector_getselected(in(page())), row_in(page(), "untitled_attr_1"));
}

TEST_F(Inspection, CarriesSettingsFromObjectToObject) {
    if (!runs_on_display())
        return;
    // Needed for the last part, where a control of this class is made.
    load_external("attrui");
    open();
    inspect({slider});
    object_attr_setlong(tab_in(page()), "activetab"_sym, VIEW_ALL);
    wait();
    const auto choose_row = [&](const char* name) {
        jdataview_selectcell(in(page())->table, "value"_sym, row_in(page(), name));
    };
    // Puts the four parts of the colour into a vector, which can be compared as one value.
    const auto background = [](void* box) {
        _jrgba c{};
        object_attr_getjrgba(box, "bgcolor"_sym, &c);
        return std::vector({c.red, c.green, c.blue, c.alpha});
    };
    const std::vector orange{1., 0.5, 0., 1.}, before = background(button);
    const _jrgba color{1, 0.5, 0, 1};
    // Set directly and not through the inspector. Copying must take the value the slider has now.
    object_attr_setjrgba(slider, "bgcolor"_sym, &color);
    EXPECT_FALSE(run(page(), "copyattribute")) << "no row is selected";
    choose_row("bgcolor");
    EXPECT_TRUE(run(page(), "copyattribute"));
    select(shown, {button});
    wait();
    // The button has its own tab, so all settings are asked for again before the row is selected.
    object_attr_setlong(tab_in(page()), "activetab"_sym, VIEW_ALL);
    choose_row("bgcolor");
    // Pasting goes to the object that is inspected now, and counts as one change that can be
    // undone and done again.
    EXPECT_TRUE(run(page(), "paste"));
    EXPECT_EQ(background(button), orange);
    EXPECT_TRUE(run(page(), "undo"));
    EXPECT_EQ(background(button), before);
    EXPECT_TRUE(run(page(), "redo"));
    EXPECT_EQ(background(button), orange);

    // A control for it, with a cord to its box, which stays selected.
    choose_row("bgcolor");
    // The controls are found by their class among the boxes of the patcher.
    const auto controls = [&] {
        std::vector<_jbox*> all;
        for (void* box = jpatcher_get_firstobject(document); box; box = jbox_get_nextobject(box))
            if (object_classname(box) == "attrui"_sym)
                all.push_back((_jbox*)box);
        return all;
    };
    EXPECT_TRUE(run(page(), "makeselectedattr"));
    ASSERT_EQ(controls().size(), 1u);
    EXPECT_EQ(object_attr_getsym(controls()[0], "attr"_sym), "bgcolor"_sym);
    void* const cord = jpatcher_get_firstline(document);
    ASSERT_NE(cord, nullptr);
    // The cord runs from the control to the box whose setting it changes.
    EXPECT_EQ(jpatchline_get_box1(cord), controls()[0]);
    EXPECT_EQ(jpatchline_get_box2(cord), button);
    EXPECT_EQ(first_in(page()), button);
}

TEST_F(Inspection, ShowsNamesAndHeadingsWhenAsked) {
    if (!runs_on_display())
        return;
    inspector_definepreferences(); // the object that keeps them is new
    open();
    inspect({slider});
    // Whether the column with the names is visible, and whether there is a row of headings.
    const auto looks = [&] {
        _jdataview* const table = in(page())->table;
        return std::pair(jcolumn_getvisible(jdataview_getnamedcolumn(table, "attrname"_sym)) != 0,
                         jdataview_getcolumnheaderheight(table) != 0);
    };
    // The state at the start is read and not assumed. What follows is measured against it.
    const auto [names, headings] = looks();
    for (const SidebarTab tab : {CONSOLE_TAB, INSPECTOR_TAB}) { // it keeps its columns meanwhile
        drawercontroller_clicked(shown->drawer, sidebar_tabname(tab));
        wait();
    }
    ASSERT_TRUE(in(page()));
    EXPECT_TRUE(run(page(), "showattrs"));
    EXPECT_EQ(looks(), std::pair(!names, headings));
    // Each switch is written to the preferences at once, which is how the next inspector knows of
    // it.
    EXPECT_EQ(preferences_getlong("inspector_showattrs"), !names);
    EXPECT_TRUE(run(page(), "showheader"));
    EXPECT_EQ(looks(), std::pair(!names, !headings));
    EXPECT_EQ(preferences_getlong("inspector_showcolumnheader"), !headings);
    select(shown, {button}); // so does the next one
    wait();
    EXPECT_EQ(looks(), std::pair(!names, !headings));
    // Both are switched back, which also shows that the commands work in both directions.
    run(page(), "showattrs");
    run(page(), "showheader");
    EXPECT_EQ(looks(), std::pair(names, headings));
}

TEST_F(Inspection, LeadsToTheCategoryThatIsChosenInItsTab) {
    if (!runs_on_display())
        return;
    open();
    inspect({slider});
    object_attr_setlong(tab_in(page()), "activetab"_sym, VIEW_ALL);
    wait();
    // The names of the open sections, each followed by a space, so that "Color " means this one
    // and no other.
    const auto open_sections = [&] {
        _jdataview* const table = in(page())->table;
        std::string names;
        for (long i = 1; i < jdataview_numsections(table); ++i)
            if (_jdvsection* const section = jdataview_getnthsection(table, i);
                jdataview_section_isopen(table, section))
                names += std::string(jdataview_section_getname(table, section)->name) + " ";
        return names;
    };
    // Otherwise the click below would have nothing to change.
    ASSERT_NE(open_sections(), "Color ");
    const _rect& tabs = tab_in(page())->patching_rect;
    // Says beforehand what is to be chosen, since the menu opens within the click.
    choose("Color");
    // At the right end of the tab, 10 from its edge and half way down.
    click(page()->canvas->getContentComponent(),
          {(int)(tabs.x + tabs.width) - 10, (int)(tabs.y + tabs.height / 2)});
    wait();
    EXPECT_EQ(open_sections(), "Color ");
}

TEST_F(Inspection, DropsItsSettingsIntoThePatcher) {
    if (!runs_on_display())
        return;
    for (const char* const name : {"attrui", "message"})
        load_external(name);
    open();
    inspect({slider});
    object_attr_setlong(tab_in(page()), "activetab"_sym, VIEW_ALL);
    wait();
    // The row is scrolled into view first and the wait lets the table settle, or the place could
    // be one where the row no longer is. The middle of its name is then turned into the frame's
    // coordinates, which the drag uses.
    const auto place_of = [&](const char* name) { // in the window
        _jdataview* const table = in(page())->table;
        jdataview_showrow(table, row_in(page(), name));
        wait();
        long row = 0;
        _jdvsection* section = nullptr;
        jdataview_findrow(table, row_in(page(), name), &row, &section);
        const DataViewCell cell{section, (int)row, (int)jdataview_colname2id(table, "name"_sym)};
        return shown->frame->getLocalPoint(
            nullptr, jdataview_getview(table, page())->getScreenBoundsOf(cell).getCentre());
    };
    // The other way round, from the patcher's coordinates over the screen to those of the frame.
    const auto place_in = [&](double x, double y) {
        long left = 0, top = 0;
        patcherview_canvas_to_screen(shown, x, y, &left, &top);
        return shown->frame->getLocalPoint(nullptr, juce::Point<int>((int)left, (int)top));
    };
    // Gives the last box that is neither the slider nor the button, which is the one a drop has
    // made.
    const auto newest = [&] {
        _jbox* last = nullptr;
        for (void* box = jpatcher_get_firstobject(document); box; box = jbox_get_nextobject(box))
            if (box != slider && box != button)
                last = (_jbox*)box;
        return last;
    };
    ::drag(*shown->frame, place_of("bgcolor"), place_in(62, 22)); // the button
    // The button starts at 50, 10 and is 24 wide and high, so 62, 22 is its middle. A drop there
    // makes a control that is connected to it.
    wait();
    _jbox* const connected = newest();
    ASSERT_NE(connected, nullptr);
    EXPECT_EQ(object_classname(connected), "attrui"_sym);
    void* const cord = jpatcher_get_firstline(document);
    ASSERT_NE(cord, nullptr);
    EXPECT_EQ(jpatchline_get_box1(cord), connected);
    EXPECT_EQ(jpatchline_get_box2(cord), button);

    select(shown, {slider}); // which the drop has ended
    wait();
    const auto* const container = juce::DragAndDropContainer::findParentDragContainerFor(
        jdataview_getview(in(page())->table, page()));
    // The end of a drag is shown for a moment, and a new one can't begin before that is over.
    ASSERT_TRUE(wait_until([&] { return !container->isDragAndDropActive(); }));
    ::drag(*shown->frame, place_of("bgcolor"), place_in(200, 250));
    wait();
    _jbox* const control = newest();
    ASSERT_NE(control, connected);
    EXPECT_EQ(object_classname(control), "attrui"_sym);
    EXPECT_EQ(object_attr_getsym(control, "attr"_sym), "bgcolor"_sym);
    // Dropped on an empty place it stays near the mouse. More room is left sideways than up and
    // down.
    EXPECT_NEAR(control->patching_rect.x, 200, 80);
    EXPECT_NEAR(control->patching_rect.y, 250, 20);
}

// Which of them can be used, which are ticked, and under what names they stand in menus.
TEST_F(Inspection, OffersItsCommandsAsStored) {
    if (!runs_on_display())
        return;
    inspector_definepreferences();
    open();
    // The handler below can't capture anything, so what it is told goes into a static.
    static std::string told;
    // Takes the place of showing the documentation: it just notes which page was asked for.
    const messagerow showdoc[] = {{"showdoc",
                                   (method) +
                                       [](void*, symbol*, long count, atom* atoms, atom*) {
                                           told = describe(count, atoms);
                                           return 0L;
                                       },
                                   {ATYPE_GIMMEBACK}}};
    object_addmessages("zub"_sym->thing, showdoc);
    receiver* const docs = receiver_new("docs", Understands::list);
    const auto select_row = [this](const char* name) {
        // Looks the row up at each use, because the steps change what is inspected.
        jdataview_selectcell(in(page())->table, "value"_sym, row_in(page(), name));
    };
    const auto use = [this](const char* name) { EXPECT_TRUE(run(page(), name)) << name; };
    inspect({slider});
    ASSERT_NE(page(), nullptr);
    // The steps build on each other: what one freezes, shows or locks, a later one undoes.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"a slider", [] {}},
        {"one of its settings",
         [&] {
             object_attr_setlong(tab_in(page()), "activetab"_sym, VIEW_ALL);
             wait();
             select_row("min");
             use("copyattribute");
         }},
        {"it is frozen", [&] { use("freeze"); }},
        {"then changed", [&] { object_attr_setfloat(slider, "min"_sym, 7); }},
        {"and no longer frozen", [&] { use("unfreeze"); }},
        {"with names and headings",
         [&] {
             use("showattrs");
             use("showheader");
         }},
        {"without them",
         [&] {
             use("showattrs");
             use("showheader");
         }},
        {"one of its box", [&] { select_row("hidden"); }},
        {"while the patcher is locked", [&] { patcherview_set_locked(shown, 1); }},
        {"unlocked, nothing is selected",
         [&] {
             patcherview_set_locked(shown, 0);
             select(shown, {});
         }},
        {"the patcher", [&] { use("sidebarpatcherinspector"); }},
        {"one of its settings", [&] { select_row("title"); }},
        {"no longer the patcher", [&] { use("sidebarpatcherinspector"); }},
    };
    std::string all, before;
    for (const auto& [step, act] : steps) {
        act();
        wait();
        ASSERT_NE(page(), nullptr) << step;
        std::string now;
        // The test's own receiver is put here while the commands are asked about, and the former
        // object is put back after each step. The steps themselves run with the former one.
        void* const docsbefore = std::exchange("##zidozozev_docs##"_sym->thing, docs);
        for (const char* const name : {"addattr",
                                       "removeattr",
                                       "attr_reveal",
                                       "freeze",
                                       "unfreeze",
                                       "setfrozen",
                                       "showattrs",
                                       "showheader",
                                       "showattrdetails",
                                       "undo",
                                       "redo",
                                       "cut",
                                       "copy",
                                       "copyattribute",
                                       "paste",
                                       "attr_ref",
                                       "makeselectedattr",
                                       "sidebarpatcherinspector",
                                       "closesidebar",
                                       "sidebarsearchbarenabler",
                                       "titleenabler"}) {
            // Asked first, because the answer also brings the tick of the command up to date,
            // which is read afterwards.
            const bool can = object_method(page(), "updatecommand"_sym, gensym(name), nullptr);
            const _jcommand* const command = jcommand_lookup(gensym(name));
            if (!strcmp(name, "titleenabler")) { // the keyboard may be anywhere
                // Whether this one is ticked depends on where the keyboard happens to be, so it is
                // compared with the page's own answer and left out of the stored text.
                EXPECT_EQ(command->state != 0, object_method(page(), "hasfocus"_sym) != nullptr);
                continue;
            }
            now += std::string(name) + (can ? " can be used" : " can't be") +
                   (command && command->state ? ", ticked" : "");
            // Stays empty for a command that is in no menu, and then no name is written.
            char text[2048] = "";
            // A command can be in several menus. The name is taken from the first.
            if (command && !command->items->empty())
                jm_gettext(command->items->front()->parent->native, command->items->front()->index,
                           text);
            now += (*text ? " '" : "") + std::string(text) + (*text ? "'\n" : "\n");
            if (can && !strcmp(name, "attr_ref")) {
                atom result;
                object_method_typed(page(), gensym(name), 0, nullptr, &result);
                // Taken out as it is written, so that the next step can't show it again.
                now += "  shows " + std::exchange(told, {}) + "\n";
            }
        }
        "##zidozozev_docs##"_sym->thing = docsbefore;
        all += std::string(step) + "\n" + changes(before, now);
        before = now;
    }
    object_free(docs);
    expect_stored("tests/ui/inspector/commands.txt", all);
}

// The table has its own tests.
TEST_F(Inspection, HasATabALineAndAHint) {
    if (!runs_on_display())
        return;
    open();
    inspect({slider});
    ASSERT_NE(page(), nullptr);
    // From an object to no object, then the lock on and off, so that the hint is seen in both
    // wordings.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"a slider", [] {}},
        {"nothing", [&] { select(shown, {}); }},
        {"while the patcher is locked", [&] { patcherview_set_locked(shown, 1); }},
        {"unlocked", [&] { patcherview_set_locked(shown, 0); }},
    };
    std::string all, before;
    for (const auto& [step, act] : steps) {
        act();
        wait();
        ASSERT_NE(page(), nullptr) << step;
        std::string now;
        // Writes down each box on the page as it would be saved, with its place and its settings.
        for (void* box = jpatcher_get_firstobject(page()->patcher); box;
             box = jbox_get_nextobject(box))
            now += saved_box((_jbox*)box) + "\n";
        // The first step is compared with an empty text, so it stores the whole page, and the
        // others what they changed.
        all += std::string(step) + "\n" + changes(before, now);
        before = now;
    }
    expect_stored("tests/ui/inspector/boxes.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
