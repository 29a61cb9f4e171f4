// What becomes different on the screen, and what clients hear, after each call that tables offer
// and each message of the boxes that show how these are used.
#include "kernel/object/symbol_literal.h"
#include "tests/painted/components.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/tables/support/described.h"
#include "tests/ui/tables/support/table.h"
#include "tests/view/support/offscreenwindow.h"
#include "ui/tables/jdatatree.h"
#include "zub/atom.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <functional>
#include <set>
#include <utility>

namespace {

// One line for each component, so that `changes` can tell which of them a step altered.
std::string screen(juce::Component& c) {
    std::string all;
    for (const ShownComponent& each : shown_in(c))
        all += each.line.toStdString() + "\n";
    return all;
}

// Each test gathers its report in `all`, step by step, and compares it at the end with a stored
// file. A step is followed by what was heard and by the difference to the screen before.
class TableSteps : public TableTest {
protected:
    void SetUp() override {
        TableTest::SetUp();
        load_theme("default");
    }

    // Stays null if the view has no component for the box.
    juce::Component* component_in(_patcherview* shown, _jbox* box) {
        juce::Component* found = nullptr;
        object_method(shown, "getcontainedcomponent"_sym, box, &found);
        return found;
    }

    // A box of this class alone in a view: its messages, clicks ("click 20 30") and keys.
    void tell(const char* classname, const std::vector<const char*>& steps) {
        _jpatcher* const patcher = new_patcher();
        _jbox* const box = new_box(patcher, classname, R"({"patching_rect": [0, 0, 400, 260]})");
        ASSERT_NE(box, nullptr);
        _patcherview* const shown = ViewTest::show(patcher, 400, 260);
        OffscreenWindow window(shown);
        receiver* const listener = receiver_new("outlet");
        // Boxes without outlets are allowed: then only posted lines and the screen tell what
        // happened.
        if (box->header.outlets)
            outlet_add(box->header.outlets, listener);
        std::string before;
        // Throws away what making the box has posted, so it isn't counted to the first step.
        posted();
        for (const char* const step : steps) {
            long count = 0;
            atom* atoms = nullptr;
            // The first atom is the message and the others are its arguments: "setcell 2 3 7.5"
            // sends `setcell` with three.
            atom_setparse(&count, &atoms, step);
            const symbol* const what = atom_getsym(atoms);
            // Reads the two numbers behind the word, so it is called only for clicks, whose steps
            // must have them.
            const auto place = [&] {
                return juce::Point<float>((float)atom_getlong(atoms + 1),
                                          (float)atom_getlong(atoms + 2));
            };
            // "click" and "doubleclick" go to the window, "look" does nothing and so records the
            // state as it is, and any other word is sent to the box as a message.
            if (what == "click"_sym)
                window.click(place());
            else if (what == "doubleclick"_sym)
                window.double_click(place());
            else if (what != "look"_sym)
                object_method_typed(box, atom_getsym(atoms), count - 1, atoms + 1, nullptr);
            sysmem_freeptr(atoms);
            // Work that the step put off is done before the screen is read, or its result would
            // appear under a later step.
            pass_time(400);
            handle_messages(1);
            // Asked for anew after each step, so that a component which the step replaced is not
            // read.
            juce::Component* const component = component_in(shown, box);
            ASSERT_NE(component, nullptr);
            std::string now = screen(*component);
            all += std::string(step) + "\n";
            // Starting with the empty string also drops empty lines, as inserting it again fails.
            std::set<std::string> said{""}; // once each: painting asks, too
            for (const std::string& line : lines_of(posted() + "\n" + ::heard()))
                if (line.find("boxmouse") == line.npos && said.insert(line).second)
                    all += "  ! " + line + "\n";
            // Adds the settings and cells of the table, so that a change is noted even where
            // nothing on the screen shows it.
            if (auto* const table = dynamic_cast<DataViewComponent*>(component))
                now += described(table->getModel());
            // At the first step `before` is empty, so the whole screen is written down.
            all += changes(before, now);
            before = now;
        }
        // The listener is disconnected before it is freed, so the outlet never points to a dead
        // object.
        if (box->header.outlets)
            outlet_rm(box->header.outlets, listener);
        freeobject(listener);
        object_free(shown);
        object_free(box);
        // What the closing posted must not appear in the report of the next box.
        posted();
    }

    // Not emptied by `tell`, so several boxes can go into one stored file.
    std::string all;
};

} // namespace

TEST_F(TableSteps, ShowWhatComesOfEachCall) {
    Table table({"name", "size", "more"}, 12);
    // Neither 7 nor 5 shares a factor with 12, so each number from 0 to 11 comes once in both
    // columns, but in a different order: row 1 has "row 7" and "5", row 2 "row 2" and "10".
    // Sorting by name and by size can thus be told apart.
    for (long row = 1; row <= 12; ++row) {
        table.texts["name"][row] = "row " + std::to_string(row * 7 % 12);
        table.texts["size"][row] = std::to_string(row * 5 % 12);
    }
    // Twelve rows of 18 pixels don't fit into 140, so the steps that scroll have something to do.
    DataViewComponent& shown = table.show(view, 300, 140);
    _jdataview* const x = table.data;
    _jdvsection* section = nullptr;
    // The calls below pass a count of 3: two new rows and one that the table has from the start.
    // The null behind them isn't counted.
    void* rows[] = {table.row(20), table.row(21), table.row(3), nullptr};
    // `text` stays null if the call gives nothing, and is then noted as "none". Returns become "/"
    // so that several rows stay on one line of the report.
    const auto text_in = [&](void** some, const char* separator) {
        char* text = nullptr;
        jdataview_gettextinrows(x, some, separator, &text);
        all += "  text '" + (text ? juce::String(text).replace("\r", "/").toStdString() : "none") +
               "'\n";
        sysmem_freeptr(text);
    };
    // Each step works on what the earlier ones left, so adding, moving or removing one also
    // changes what is stored for those after it.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"as it begins", [] {}},
        {"a row is added", [&] { jdataview_addrow(x, table.row(13)); }},
        {"the same again", [&] { jdataview_addrow(x, table.row(13)); }},
        {"one before all", [&] { jdataview_insertrow(x, -1, table.row(14)); }},
        {"one behind all", [&] { jdataview_insertrow(x, 99, table.row(15)); }},
        {"two, and one that is there", [&] { jdataview_addrows(x, 3, rows); }},
        {"to a row", [&] { jdataview_showrow(x, table.row(21)); }},
        {"to the top", [&] { jdataview_scrolltotop(x); }},
        {"one goes", [&] { jdataview_deleterow(x, table.row(14)); }},
        {"one that isn't there", [&] { jdataview_deleterow(x, table.row(99)); }},
        {"three go", [&] { jdataview_deleterows(x, 3, rows); }},
        {"sorted by name", [&] { jdataview_sortcolumn(x, "name"_sym, 1); }},
        {"and backwards", [&] { jdataview_sortcolumn(x, "name"_sym, 0); }},
        {"by no column", [&] { jdataview_sortcolumn(x, "nothing"_sym, 1); }},
        {"a text changes", [&] { table.texts["name"][5] = "zoo"; }},
        {"sorted anew", [&] { jdataview_resort(x); }},
        {"the rows only", [&] { jdataview_sort(x, "size"_sym, 1); }},
        {"a cell is selected", [&] { jdataview_selectcell(x, "size"_sym, table.row(2)); }},
        {"it can't be used", [&] { jdataview_enablecell(x, "size"_sym, table.row(2), 0); }},
        {"nor a row", [&] { jdataview_enablerow(x, table.row(4), 0); }},
        {"both can",
         [&] {
             jdataview_enablecell(x, "size"_sym, table.row(2), 1);
             jdataview_enablerow(x, table.row(4), 1);
         }},
        {"a column of check boxes",
         [&] {
             // What the setting does to the kind of component and to numeric sorting is written
             // down directly, as the screen alone wouldn't tell.
             _jcolumn* const c = jdataview_addcolumn(x, "ticks"_sym, "name"_sym);
             jcolumn_setcheckbox(c, "tick"_sym);
             all += "  component " + std::to_string(jcolumn_getcomponent(c)) + ", numeric " +
                    std::to_string(jcolumn_getnumeric(c)) + "\n";
         }},
        {"and none",
         [&] {
             _jcolumn* const c = jdataview_getnamedcolumn(x, "ticks"_sym);
             jcolumn_setcheckbox(c, nullptr);
             all += "  component " + std::to_string(jcolumn_getcomponent(c)) + ", numeric " +
                    std::to_string(jcolumn_getnumeric(c)) + "\n";
             // Removed again so that the later steps work with the three first columns.
             jdataview_deletecolumn(x, c);
         }},
        {"a section",
         [&] {
             // Kept in the variable outside, since the following steps scroll to this section and
             // delete from it.
             section = jdataview_newsection(x, "Others", nullptr, nullptr, 1, 1);
             jdataview_addrowstosection(x, section, 3, rows);
             jdataview_insertrowinsection(x, section, 1, table.row(30));
         }},
        {"to it", [&] { jdataview_scrolltosection(x, section); }},
        {"it loses one", [&] { jdataview_deleterowfromsection(x, section, table.row(20)); }},
        {"and others", [&] { jdataview_deleterowsfromsection(x, section, 3, rows); }},
        {"it is closed", [&] { jdataview_setsectionopenness(x, "\1\0"); }},
        {"texts of rows",
         [&] {
             // Three cases: two rows, a list that ends at once because it starts at the null, and
             // no list at all.
             void* some[] = {table.row(1), table.row(2), nullptr};
             text_in(some, ", ");
             text_in(some + 2, ", ");
             text_in(nullptr, ", ");
         }},
        {"a column moves", [&] { jdataview_movecolumn(x, table.column("more"), 0); }},
        {"it is hidden", [&] { jcolumn_setvisible(table.column("more"), 0); }},
        {"it goes", [&] { jdataview_deletecolumn(x, table.column("more")); }},
        {"scroll bars", [&] { jdataview_setscrollvisible(x, 0, 0); }},
        {"nothing is left", [&] { jdataview_clear(x); }},
    };
    std::string before;
    for (const auto& [step, act] : steps) {
        all += std::string(step) + "\n";
        act();
        pass_time(0);
        handle_messages(1);
        // The order covers rows that are scrolled out of sight, which the components on the screen
        // don't show.
        const std::string now = screen(shown) + "order " + table.order() + "\n";
        for (const std::string& line : lines_of(table.heard()))
            all += "  heard " + line + "\n";
        all += changes(before, now);
        before = now;
    }
    expect_stored("tests/ui/tables/steps.txt", all);
}

TEST_F(TableSteps, OfDemonstrationsAreAsStored) {
    // The box keeps its state from step to step, so cells set early are there when rows and
    // columns are added or deleted later.
    tell("fcb", {"look", "setcell 2 3 7.5", "setcell 2 3", "list 2 3", "list 1 1 4.25", "list 99 1",
                 "click 60 60", "addrow", "addcolumn", "setscroll 0 1", "deleterow", "deletecolumn",
                 "bang"});
    // Some steps come twice: `scrollstuff` before and after `setscroll`, and `deletecolumn one`
    // again when that column was already told to go. The stored text holds the answer to each.
    tell("jdatatest", {"look",
                       "bang",
                       "addcolumn",
                       "addcolumn six Six 80 20 90 two",
                       "addcolumn seven Seven 5",
                       "addrow",
                       "setcolumnvisible one 0",
                       "setcolumnvisible one 1",
                       "setcolumndraggable two 0",
                       "setcolumnsortable two 0",
                       "setcolumnhideable two 1",
                       "setcolumnwidth two 60",
                       "setcolumnresizable two 1",
                       "setcolumnwidth nothing 60",
                       "colname",
                       "scrollstuff",
                       "setscroll 10. 20.",
                       "scrollstuff",
                       "deletecolumn one",
                       "deletecolumn one",
                       "click 20 70",
                       "click 20 100",
                       "editcell two 2"});
    expect_stored("tests/ui/tables/demonstrations.txt", all);
}

TEST_F(TableSteps, OfATreeAreAsStored) {
    // Must live until `tell` is done, as the box shows these files.
    const TestFolder files;
    files.write("top/more/verse.txt", "");
    // No step names a folder, so the default path is what this test gives the box to start from.
    path_setdefault(files.id("top"), 0);
    // The same clicks follow before and after `showroot 0`, so the stored text shows what lies at
    // these places with the root and without it.
    tell("jdatatreetest", {"look", "click 8 10", "doubleclick 60 10", "click 60 30", "showroot 0",
                           "doubleclick 60 10", "click 60 30", "showroot 1"});
    expect_stored("tests/ui/tables/tree.txt", all);
}

// What the client hears, which rows are selected then, and how far the list is scrolled.
TEST_F(TableSteps, OfTheMouseAndTheKeysAreAsStored) {
    using Keys = juce::ModifierKeys;
    using Key = juce::KeyPress;
    constexpr int left = Keys::leftButtonModifier;
    // The same steps run for single and multiple selection, each on a new table, because the last
    // steps delete nearly all rows.
    for (const bool several : {false, true}) {
        Table table({"a", "b"}, 30);
        // The only text in the searched column that begins with "m", as the others are "b1" to
        // "b30". Row 25 starts at y 454 in a view 200 high, so the letter also has to scroll.
        table.texts["b"][25] = "melon";
        jdataview_setcanselectmultiple(table.data, several);
        jdataview_setsearchcolumn(table.data, table.column("b"));
        DataViewComponent& shown = table.show(view, 300, 200);
        all += several ? "of several rows\n" : "of one row\n";
        // `row` is a place counted from 1 at the top of the view, not a reference: 2 is y 49. It
        // meets the row of that number only while the list isn't scrolled or sorted. `tap` keeps
        // command or shift held during the release.
        const auto click_row = [&](int row, int keys) {
            return [&shown, row, keys] { tap(shown, 30, 22 + 18 * (row - 1) + 9, Keys(keys)); };
        };
        const auto key = [&](int code) {
            return [&shown, code] { shown.getListBox()->keyPressed(Key(code)); };
        };
        const std::pair<const char*, std::function<void()>> steps[] = {
            {"a click", click_row(2, left)},
            {"with command", click_row(4, left | Keys::commandModifier)},
            {"on the first, with command", click_row(2, left | Keys::commandModifier)},
            {"with shift", click_row(6, left | Keys::shiftModifier)},
            {"with the right button", click_row(3, Keys::rightButtonModifier)},
            {"two", [&] { double_click(shown, 170, 22 + 9); }},
            {"down", key(Key::downKey)},
            {"up", key(Key::upKey)},
            {"to the end", key(Key::endKey)},
            {"to the beginning", key(Key::homeKey)},
            {"a page down", key(Key::pageDownKey)},
            {"space", key(Key::spaceKey)},
            {"tab", key(Key::tabKey)},
            {"delete", key(Key::deleteKey)},
            {"the letter of a row far below",
             [&] { shown.getListBox()->keyPressed(Key('m', {}, 'm')); }},
            {"all rows go but one",
             [&] {
                 // Only row 1 is left, so the last click, at place 5 and y 103, falls on empty
                 // ground.
                 for (long row = 2; row <= 30; ++row)
                     jdataview_deleterow(table.data, table.row(row));
             }},
            {"a click on the one", click_row(1, left)},
            {"a click below it", click_row(5, left)},
        };
        table.heard();
        for (const auto& [step, act] : steps) {
            act();
            // First what is scheduled, then the waiting messages, so that late notices to the
            // client are noted under the step that caused them.
            sched_dequeue();
            handle_messages();
            all += std::string("  ") + step + ": selected";
            for (void* const row : shown.getSelectedRowReferences())
                all += " " + std::to_string((long)row);
            // The position is in pixels, so a single row further is 18.
            all += ", scrolled by " +
                   std::to_string(shown.getListBox()->getViewport()->getViewPositionY()) + "\n";
            for (const std::string& line : lines_of(table.heard()))
                if (!line.empty())
                    all += "    " + line + "\n";
        }
    }
    expect_stored("tests/ui/tables/hands.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
