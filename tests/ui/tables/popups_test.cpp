// What cells open: menus, in which keys choose, and the popup of a colour.
#include "kernel/object/symbol_literal.h"
#include "tests/painted/components.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/tables/support/table.h"
#include "ui/bubbles/MyBubbleMessageComponent.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/tables/DataViewHover.h"
#include "ui/windows/jclue.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/fill.h"
#include "zub/jbox.h"
#include "zub/jdrag.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/qelem.h"

#include <cstring>
#include <functional>

namespace {

// A modal menu has to be answered from the message queue, so these tests queue the answer first
// and click afterwards. An answer queued before an earlier handle_messages would be spent before
// the menu exists.
class CellPopups : public TableTest {
protected:
    // Once a menu is open.
    static void then(const std::function<void()>& act) { juce::MessageManager::callAsync(act); }
    // The keys are copied into a vector because the array behind an initializer_list does not
    // outlive the call, while the lambda runs later. The modal component is asked for again at
    // each key, since a key may close the menu; keys that find none are dropped, as happens when a
    // cell opens nothing.
    static void press(std::initializer_list<int> keys) {
        then([keys = std::vector<int>(keys)] {
            for (const int key : keys)
                if (auto* menu = juce::Component::getCurrentlyModalComponent())
                    menu->keyPressed(juce::KeyPress(key));
        });
    }
    const int down = juce::KeyPress::downKey, enter = juce::KeyPress::returnKey;
};

TEST_F(CellPopups, StoreTheChosenItem) {
    if (!runs_on_display())
        return;
    // Down, down and enter are expected to choose "right": the "-" is stepped over by the keys,
    // yet it still counts as a place in the list. That is why the case with JCELL_MENU_INDEX hears
    // l2 and not l1.
    const std::vector<atom> items = {symbol_atom("left"), symbol_atom("-"), symbol_atom("right")};
    // In the expected texts a letter before each atom tells its type, l for a long and s for a
    // symbol. An empty text means that the click must change nothing, as with a menu of one item
    // or a disabled cell.
    const struct {
        long kind, options;
        long ticked;
        std::vector<atom> menu;
        std::string heard;
    } cases[] = {
        {5, 0, -1, items, "begin a 1\nvalue a 1: sright\nend a 1"},
        {5, JCELL_MENU_INDEX, 0, items, "begin a 1\nvalue a 1: l2\nend a 1"},
        {5, 0, -1, {symbol_atom("alone")}, ""},
        {5, JCELL_DISABLED, -1, items, ""},
        {2, JCELL_TEXT_UNIT, -1, {}, "begin a 1\nvalue a 1: l1 shz\nend a 1"},
        {2, JCELL_TEXT_MENU, -1, items, "begin a 1\nvalue a 1: l1 sright\nend a 1"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.options);
        Table table({"a"}, 1);
        table.components["a"] = c.kind;
        table.options["a"] = c.options;
        table.menu = c.menu;
        table.ticked = c.ticked;
        // For JCELL_TEXT_UNIT the menu comes from these units. Two steps down reach "hz", so 1 ms
        // becomes "l1 shz": the number stays as it is, without conversion, and just the second
        // atom changes.
        table.units = {symbol_atom("ms"), symbol_atom("hz")};
        table.values["a"][1] = {long_atom(1), symbol_atom("ms")};
        DataViewComponent& shown = table.show(view);
        jdataview_selectcell(table.data, "a"_sym, table.row(1));
        // Throws away what showing the table and selecting the cell have reported, so that the
        // text compared below starts with the click.
        table.heard();
        handle_messages(60); // a click right after an editor has gone opens nothing
        // Has to stand between handle_messages, which would run the keys too early, and the click
        // that opens the menu.
        press({down, down, enter});
        click(shown, 95, 31);
        handle_messages();
        std::string heard = table.heard();
        // The sizeof counts 12 characters and the closing zero, 13 in all, which is just the
        // length of the text with its newline. The min keeps substr from throwing when less than
        // that was heard.
        if (c.kind == 2) // which selects its row first
            heard = heard.substr(std::min(heard.size(), sizeof("selected a 1")));
        EXPECT_EQ(heard, c.heard);
    }
}

// The windows are closed from the message queue while the click's menu is up, for a menu in a text
// cell and for a menu cell. Afterwards no modal component may remain, and the table's object must
// still be freed without trouble.
TEST_F(CellPopups, BearThatTheirTableGoesMeanwhile) {
    if (!runs_on_display())
        return;
    for (const long kind : {2, 5}) {
        Table table({"a"}, 1);
        table.components["a"] = kind;
        table.options["a"] = kind == 2 ? (long)JCELL_TEXT_MENU : 0;
        table.menu = {symbol_atom("one"), symbol_atom("two")};
        DataViewComponent& shown = table.show(view);
        handle_messages(60);
        // Capturing the table by reference works because the queue is emptied by handle_messages
        // below, before this round's table goes out of scope.
        then([&] { table.close_windows(); });
        click(shown, 95, 31);
        handle_messages();
        EXPECT_EQ(juce::Component::getCurrentlyModalComponent(), nullptr);
        // The exchange sets table.data to null before object_free runs, so the table keeps no
        // pointer to the freed object.
        object_free(std::exchange(table.data, nullptr));
    }
}

// Finds the first component of this type among those that sit directly on the desktop; children of
// windows are not searched. Callers ask again each time instead of keeping the pointer, because
// popups come and go whenever messages are handled.
template <class Kind> Kind* on_desktop() {
    const juce::Desktop& desktop = juce::Desktop::getInstance();
    for (int i = 0; i < desktop.getNumComponents(); ++i)
        if (auto* const found = dynamic_cast<Kind*>(desktop.getComponent(i)))
            return found;
    return nullptr;
}

// The display's own pointer moves: what appears looks where that is.
TEST_F(CellPopups, ExplainTheCellUnderTheMouse) {
    if (!runs_on_display())
        return;
    const WindowManager manager; // gives the window the focus
    Table table({"a"}, 2);
    jcolumn_setshowinfobutton(table.column("a"), 1);
    jcolumn_setcellcluemsg(table.column("a"), "clue"_sym);
    jdataview_patchervis(table.data, view, nullptr);
    // The order of these locals matters: the window is destroyed first, then the view it shows,
    // then the table. addAndMakeVisible does not take ownership, so the view is deleted here
    // alone.
    const std::unique_ptr<DataViewComponent> shown(jdataview_getview(table.data, view));
    juce::TopLevelWindow window("table", true);
    window.setBounds(200, 200, 300, 200);
    window.addAndMakeVisible(*shown);
    shown->setBounds(window.getLocalBounds());
    window.setVisible(true);
    window.toFront(true);
    ASSERT_TRUE(wait_until([&] { return window.isActiveWindow(); }));

    const auto point_at = [](juce::Point<int> place) { juce::Desktop::setMousePosition(place); };
    // Row 1 is to have no explanation, so resting at y 29 must bring no button, while y 49, one
    // row lower, must bring one.
    table.unexplained = 1;
    point_at(shown->localPointToGlobal(juce::Point<int>(10, 29)));
    handle_messages(100);
    EXPECT_FALSE(on_desktop<InfoButtonComponent>());
    point_at(shown->localPointToGlobal(juce::Point<int>(10, 49)));
    ASSERT_TRUE(wait_until([] { return on_desktop<InfoButtonComponent>(); }));
    // Waits on after the button has appeared, to see that its own arrival does not make it vanish
    // again.
    handle_messages(500);
    ASSERT_TRUE(on_desktop<InfoButtonComponent>()) << "the mouse is still over the cell";
    const juce::Rectangle<int> button = on_desktop<InfoButtonComponent>()->getScreenBounds();
    EXPECT_GT(button.getX(), shown->getScreenX() + 10) << "it hides the text";
    // The component can be found before its native window is visible, and the real pointer can
    // only enter a window that is on the screen.
    EXPECT_TRUE(wait_until(
        [&] { return is_on_screen(on_desktop<InfoButtonComponent>()->getWindowHandle()); }));
    point_at(button.getCentre());
    ASSERT_TRUE(wait_until([] { return on_desktop<MyBubbleMessageComponent>(); }));
    EXPECT_EQ(on_desktop<MyBubbleMessageComponent>()->getText(), "what stands in a 2");
    // The window spans 200 to 500 across and 200 to 400 down, so this point lies outside it, and
    // both the button and its bubble have to go.
    point_at({600, 500});
    EXPECT_TRUE(wait_until([] {
        return !on_desktop<InfoButtonComponent>() && !on_desktop<MyBubbleMessageComponent>();
    }));
}

// Where its name is short, or the column too narrow for it.
TEST_F(CellPopups, NameTheColumnUnderTheMouse) {
    if (!runs_on_display())
        return;
    load_theme("default");
    Table table({"a", "b", "c"}, 1);
    // The three columns differ in what is known of them: "a" has a head longer than its name, "b"
    // gets a label below that equals its head, and "c" has no entry at all.
    _dictionary* const clues = parse(R"({"class": "heads", "elements": [
        {"id": "a", "head": "The Whole Title", "text": "more"},
        {"id": "b", "head": "Other", "text": "as it stands there"}]})");
    jclue_class_fromdictionary(clues);
    object_free(clues);
    // The client answers with the group "heads" and the column's own name as the item, which leads
    // to the entries above. ATYPE_CANT leaves the arguments unchecked, so the lambda's parameters
    // must agree with what the caller passes.
    object_addmethod(
        table.client,
        (method) +
            [](void*, _jcolumn* column, void*, const char** group, const char** item, long* known) {
                *group = "heads";
                *item = jcolumn_getname(column)->name;
                *known = 1;
            },
        "headerclue", ATYPE_CANT, 0);
    jdataview_setcolumnheadercluemsg(table.data, "headerclue"_sym);
    jcolumn_setlabel(table.column("b"), "Other"_sym);
    DataViewComponent& shown = table.show(view);
    std::string all;
    for (const long captions : {1, 0}) {
        jdataview_setshowcolumnheadercaptions(table.data, captions);
        // The last place repeats the first, so that a caption is also looked for after the mouse
        // has come back from other columns.
        for (const int x : {20, 120, 220, 20}) {
            mouse_move(shown, x, 10);
            all += "at " + std::to_string(x) + (captions ? "\n" : ", without captions\n");
            for (int i = 0; i < juce::Desktop::getInstance().getNumComponents(); ++i)
                if (juce::Component* const each = juce::Desktop::getInstance().getComponent(i);
                    kind_of(*each) == "TableHeaderCaptionComponent")
                    all += drawing_of(*each);
        }
        mouse_move(shown, 20, 100); // a cell
        // The number of desktop components goes into the stored text too, so a caption left behind
        // after leaving the header would show up as a difference.
        all += "left, " + std::to_string(juce::Desktop::getInstance().getNumComponents()) + "\n";
    }
    expect_stored("tests/ui/tables/headercaptions.txt", all);
}

// Kept outside the test because the getfile lambda captures nothing and has to find the folder
// here.
t_pathid s_chosenfolder;

// As in the inspector, for files and long texts.
TEST_F(CellPopups, TakeWhatTheirButtonsBring) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    folder.write("verse.txt", "");
    s_chosenfolder = folder.id();
    char pathname[PATH_NAME_SIZE];
    path_topathname(s_chosenfolder, "verse.txt", pathname);
    const KeptDesktop desktop;
    // Answers at once in place of a file dialog. The name and folder it fills in are what the cell
    // must join into the full pathname expected below.
    g_desktop.getfile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                           const char*, const char*) -> long {
        strcpy(name, "verse.txt");
        *path = s_chosenfolder;
        return 0;
    };
    // The same option JCELL_TEXT_BUTTON_SET shows "set" while the text is empty and "clear" once
    // there is one. Clearing stores an empty symbol, which is heard as a bare "s".
    const struct {
        long options;
        const char *text, *button;
        std::string value;
    } cases[] = {
        {JCELL_TEXT_BUTTON_CHOOSE, "", "choose", std::string("s") + pathname},
        {JCELL_TEXT_BUTTON_SET, "", "set", std::string("s") + pathname},
        {JCELL_TEXT_BUTTON_SET, "old", "clear", "s"},
        {JCELL_TEXT_BUTTON_EDIT, "old", "edit", "stwo words"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.button);
        Table table({"a"}, 1);
        table.components["a"] = JCOLUMN_COMPONENT_TEXT;
        // With JCELL_TEXT_ONESYMBOL the edited text "two words" has to arrive as one symbol, "stwo
        // words", and not as two atoms.
        table.options["a"] = JCELL_TEXT_BUTTON | JCELL_TEXT_ONESYMBOL | c.options;
        table.texts["a"][1] = c.text;
        DataViewComponent& shown = table.show(view);
        table.heard();
        // The steps are set up before the button is pressed, since the editor opens in a modal
        // component. Each step returns whether it found what it needed; the first must fill the
        // editor before the second presses OK.
        if (c.options == JCELL_TEXT_BUTTON_EDIT)
            do_in_turn({
                [] {
                    juce::Component* const open = juce::Component::getCurrentlyModalComponent();
                    auto* const editor = open ? find_within<juce::TextEditor>(*open) : nullptr;
                    if (editor)
                        editor->setText("two words");
                    return editor != nullptr;
                },
                [] { return press_button("OK"); },
            });
        ASSERT_TRUE(press_button(c.button, &shown));
        std::string heard;
        // What table.heard() returns is gone from the table, so the pieces are gathered across
        // polls until the closing message has come.
        EXPECT_TRUE(wait_until([&] {
            heard += table.heard();
            return heard.ends_with("end a 1");
        }));
        EXPECT_EQ(heard, "begin a 1\nvalue a 1: " + c.value + "\nend a 1");
    }
}

TEST_F(CellPopups, OfferFavoriteFonts) {
    if (!runs_on_display())
        return;
    fontpanel_getinstance();
    _dictionary* const favorites = fontpanel_getfavorites();
    Table table({"a"}, 1);
    table.components["a"] = JCOLUMN_COMPONENT_MENU;
    table.options["a"] = JCELL_MENU_FONTS | JCELL_MENU_FONTS_CLEAR;
    DataViewComponent& shown = table.show(view);
    // The choice is queued before the click, like the keys in press. The wait comes first, because
    // a click too soon after the last menu might open nothing.
    const auto choose_in = [&](const char* entry) {
        handle_messages(60);
        choose(entry);
        click(shown, 95, 31);
        handle_messages();
        return table.heard();
    };
    // The entry to add is named after the cell's present font. Choosing it changes only the
    // favorites, so the table hears nothing; once the cell holds Arial, the new "Lato" entry sets
    // the cell's value.
    table.values["a"][1] = {symbol_atom("Lato")};
    EXPECT_EQ(choose_in("Add Lato to Favorites"), "");
    EXPECT_TRUE(dictionary_hasentry(favorites, "Lato"_sym));
    table.values["a"][1] = {symbol_atom("Arial")};
    EXPECT_EQ(choose_in("Lato"), "begin a 1\nvalue a 1: sLato\nend a 1");
    EXPECT_EQ(choose_in("Clear"), "begin a 1\nvalue a 1: s\nend a 1");
    // The favorites belong to the font panel and not to this table, so the entry is taken out
    // again for the tests that follow.
    dictionary_deleteentry(favorites, "Lato"_sym);
}

// One colour is dropped on another one.
TEST_F(CellPopups, TakeColoursThatAreDragged) {
    if (!runs_on_display())
        return;
    Table table({"a"}, 2);
    table.components["a"] = JCOLUMN_COMPONENT_COLOR;
    table.values["a"][1] = {float_atom(1), float_atom(0), float_atom(1), float_atom(1)};
    table.values["a"][2] = {float_atom(0), float_atom(0), float_atom(1), float_atom(1)};
    DataViewComponent& shown = table.show(view);
    // Pressing at y 31 takes hold of row 1, and one cell height further down is the same spot in
    // row 2. Only row 2 reports a change: its blue becomes the 1 0 1 of row 1.
    const int height = cell_of(shown, "a", 1)->getHeight();
    table.heard();
    mouse_press(shown, 50, 31);
    mouse_drag(shown, 50, 31 + height / 2);
    mouse_drag(shown, 50, 31 + height);
    mouse_release(shown, 50, 31 + height);
    handle_messages();
    EXPECT_EQ(table.heard(), "begin a 2\nvalue a 2: f1 f0 f1 f1\nend a 2");
}

// Where the program has none yet, a well and a popup that do nothing by themselves.
void make_color_classes() {
    // Besides sparing classes that exist already, this makes a second call harmless, as both tests
    // below call it.
    if (class_findbyname("box"_sym, "colorwell"_sym))
        return;
    // Static, because the lambda that makes a well captures nothing and runs long after this
    // function has returned. The same holds for popup below.
    static zubclass* well;
    const auto make = +[](symbol*, long count, atom* atoms) -> void* {
        auto* const x = (_jbox*)object_alloc(well);
        // A result other than 0 from jbox_new means failure; the half-made box is freed and the
        // caller gets null.
        if (jbox_new(x, boxflag_drawfirstin, count, atoms)) {
            object_free(x);
            return nullptr;
        }
        x->firstin = &x->header;
        jbox_ready(x);
        return x;
    };
    well = class_new("colorwell", (method)make, (method)jbox_free, sizeof(_jbox), nullptr,
                     ATYPE_GIMME, 0);
    well->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(well, boxflag_colorattr);
    class_register("box"_sym, well);
    static zubclass* popup;
    const auto open = +[](void*) { return object_alloc(popup); };
    popup = class_new("colorpopup", (method)open, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, popup);
}

TEST_F(CellPopups, MakeOneChangeOfADraggedColour) {
    if (!runs_on_display())
        return;
    make_color_classes();
    _jpatcher* const patcher = view->patcher;
    // Asks the patcher anew at each use, because the well comes and goes with the popup. Null
    // means that no popup is open.
    const auto well = [&] { return jpatcher_get_firstobject(patcher); };
    Table table({"a"}, 1);
    table.components["a"] = JCOLUMN_COMPONENT_COLOR;
    table.values["a"][1] = {float_atom(1), float_atom(0), float_atom(0), float_atom(1)};
    DataViewComponent& shown = table.show(view);
    click(shown, 50, 31);
    ASSERT_TRUE(well()) << posted();
    EXPECT_EQ(table.heard(), "selectedrow 1\nselected a 1");

    _fillspec fill{};
    fill.color = {0, 1, 0, 1};
    // The test plays the well's part by sending its notifications. Two changes inside a
    // transaction give two values between one begin and one end; a change outside any transaction
    // gets a begin and an end of its own.
    object_notify(well(), "colorwell_begintransaction"_sym, nullptr);
    object_notify(well(), "colorchange"_sym, &fill);
    fill.color.blue = 1;
    object_notify(well(), "colorchange"_sym, &fill);
    object_notify(well(), "colorwell_endtransaction"_sym, nullptr);
    EXPECT_EQ(table.heard(), "begin a 1\nvalue a 1: f0 f1 f0 f1\nvalue a 1: f0 f1 f1 f1\nend a 1");
    object_notify(well(), "colorchange"_sym, &fill); // a single one
    EXPECT_EQ(table.heard(), "begin a 1\nvalue a 1: f0 f1 f1 f1\nend a 1");

    click(shown, 50, 150); // beside it, which closes it
    handle_messages();
    // Part of the closing waits in the scheduler's queue, so both queues are run before the
    // patcher is checked.
    sched_dequeue();
    EXPECT_EQ(well(), nullptr); // nothing is left in the patcher
    click(shown, 50, 31);       // too soon: that may be the click that closed it
    EXPECT_EQ(well(), nullptr);

    juce::Thread::sleep(600);
    click(shown, 50, 31);
    ASSERT_TRUE(well());
    // The transaction is left open on purpose: deleting the row must remove the popup even in the
    // middle of a drag.
    object_notify(well(), "colorwell_begintransaction"_sym, nullptr);
    table.heard();
    jdataview_deleterow(table.data, table.row(1));
    sched_dequeue();
    EXPECT_EQ(well(), nullptr);
}

TEST_F(CellPopups, LeaveDisabledColoursAlone) {
    if (!runs_on_display())
        return;
    make_color_classes();
    Table table({"a"}, 2);
    table.components["a"] = JCOLUMN_COMPONENT_COLOR;
    DataViewComponent& shown = table.show(view);
    jdataview_enablerow(table.data, table.row(1), 0);
    // A red colour in the form in which a drag carries it, so both cells can be asked about it
    // without moving a mouse.
    const juce::DragAndDropTarget::SourceDetails dragged(
        jdrag_color_tostring("color"_sym, 1, 0, 0, 1), &shown, {});
    // The disabled row has to come first. Row 2 opens a popup whose well stays in the patcher, and
    // with that there the check for row 1 would fail.
    for (const long row : {1, 2}) {
        SCOPED_TRACE(row);
        DataTableComponent* const cell = cell_of(shown, "a", row);
        auto* const target = dynamic_cast<juce::DragAndDropTarget*>(cell);
        ASSERT_TRUE(target);
        EXPECT_EQ(target->isInterestedInDragSource(dragged), row == 2);
        cell->returnKeyPressed();
        EXPECT_EQ(jpatcher_get_firstobject(view->patcher) != nullptr, row == 2); // the popup's well
    }
    jdataview_deleterow(table.data, table.row(2)); // closes it
    sched_dequeue();
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
