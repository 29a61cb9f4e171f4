// Editing the cells of a table by mouse and keyboard.
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/ui/support/display.h"
#include "tests/ui/tables/support/table.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/zubstring.h"

namespace {

using Cells = TableTest;

// The middle of a cell in a table of columns that are 100 wide.
juce::Point<int> middle(int column, int row) {
    // Rows of 18 follow a header of 22. Both arguments count from 0, while the table numbers its
    // rows from 1: middle(1, 1) is (150, 49), in the second column and in row 2.
    return {100 * column + 50, 22 + 18 * row + 9};
}

// Gives null if the cell has no such child or the child is no label, which lets a test tell text
// cells from others. The cell itself must not be null.
juce::Label* label_of(DataTableComponent* cell) {
    return dynamic_cast<juce::Label*>(cell->findChildWithID("text"));
}

// Types into the cell and leaves it with Return.
void enter(DataTableComponent* cell, const char* text) {
    // Has to come first, since a label has an editor only while it is being edited.
    cell->edit();
    juce::TextEditor* const editor = label_of(cell)->getCurrentTextEditor();
    // A failure here leaves this helper only; the test that called it goes on.
    ASSERT_TRUE(editor);
    editor->setText(text, true);
    editor->keyPressed(juce::KeyPress(juce::KeyPress::returnKey));
    handle_messages();
}

// The click goes 40 left of the middle, to x 110, near the left edge of the cell. The first one
// also selects row 2; at the second that row is selected already, so only the cell's own message
// comes again. Each reading of heard() holds just what came since the last.
TEST_F(Cells, BracketEachTickOfACheckBox) {
    Table table({"a", "on"}, 2);
    table.components["on"] = JCOLUMN_COMPONENT_CHECKBOX;
    DataViewComponent& shown = table.show(view);
    click(shown, middle(1, 1).x - 40, middle(1, 1).y);
    EXPECT_EQ(table.heard(), "begin on 2\nvalue on 2: l1\nend on 2\nselectedrow 2\nselected on 2");
    click(shown, middle(1, 1).x - 40, middle(1, 1).y);
    EXPECT_EQ(table.heard(), "begin on 2\nvalue on 2: l0\nend on 2\nselected on 2");
}

// A control that is handed a value might report it back as if the user had chosen it. One that
// forced 5000 into its own range and told so would overwrite the client's number, so neither
// drawing nor refreshing may send anything.
TEST_F(Cells, ShowValuesWithoutChangingThem) {
    for (const long kind : {1, 2, 3, 4, 5}) {
        SCOPED_TRACE(kind);
        Table table({"a"}, 1);
        table.components["a"] = kind;
        table.values["a"][1] = {float_atom(5000)}; // beyond the range of a slider
        DataViewComponent& shown = table.show(view);
        shown.createComponentSnapshot(shown.getLocalBounds());
        jdataview_redrawrow(table.data, table.row(1));
        handle_messages();
        EXPECT_EQ(table.heard(), "");
    }
}

// As when a mapping is no press any more: its exponent can be typed again.
TEST_F(Cells, BecomeWhatTheirClientWantsNow) {
    Table table({"a", "b"}, 2);
    DataViewComponent& shown = table.show(view);
    // The order matters: a text cell is disabled and enabled again, then replaced by a slider,
    // taken away, and at last made anew as a disabled slider.
    const struct {
        long kind, options;
    } wishes[] = {
        {JCOLUMN_COMPONENT_TEXT, 0}, {JCOLUMN_COMPONENT_TEXT, JCELL_DISABLED},
        {JCOLUMN_COMPONENT_TEXT, 0}, {JCOLUMN_COMPONENT_SLIDER, 0},
        {JCOLUMN_COMPONENT_NONE, 0}, {JCOLUMN_COMPONENT_SLIDER, JCELL_DISABLED},
    };
    for (const auto& [kind, options] : wishes) {
        SCOPED_TRACE(std::to_string(kind) + " " + std::to_string(options));
        table.components["a"] = kind;
        table.options["a"] = options;
        // The wishes have changed in the client only; redrawing the row makes the table take them
        // up.
        jdataview_redrawrow(table.data, table.row(2));
        handle_messages();
        DataTableComponent* const cell = cell_of(shown, "a", 2);
        // Checks both directions: a missing cell fails for the other kinds, and one left over
        // fails for NONE, after which there is nothing more to look at.
        ASSERT_EQ(cell != nullptr, kind != JCOLUMN_COMPONENT_NONE);
        if (!cell)
            continue;
        EXPECT_EQ(cell->isEnabled(), !options);
        EXPECT_EQ(label_of(cell) != nullptr, kind == JCOLUMN_COMPONENT_TEXT);
    }
}

TEST_F(Cells, HaveTheTooltipOfTheirClient) {
    for (const long kind : {1, 2, 3, 4, 5}) {
        SCOPED_TRACE(kind);
        Table table({"a", "b"}, 2);
        table.components["b"] = kind;
        DataViewComponent& shown = table.show(view);
        juce::Component* under = shown.getComponentAt(middle(1, 1));
        mouse_move(shown, middle(1, 1).x, middle(1, 1).y);
        while (under && !dynamic_cast<DataTableComponent*>(under)) // one of its parts
            under = under->getParentComponent();
        // Null both when no cell was found and when the cell offers no tooltips, so one assertion
        // covers the two.
        auto* const client = dynamic_cast<juce::TooltipClient*>(under);
        ASSERT_NE(client, nullptr);
        EXPECT_EQ(client->getTooltip(), "b 2, 100 wide");
    }
}

TEST_F(Cells, StoreWhatIsTyped) {
    // The letter before a stored value tells its type: l a whole number, f one with decimals, s a
    // symbol, o an object. Each cell begins as 1 ms, so "3 4" keeps both numbers and gets the old
    // unit, while "2 hz" brings its own. An empty text still begins and ends without a value; a
    // word in a cell for numbers isn't even announced.
    const struct {
        long options;
        const char* typed;
        const char* stored;
    } cases[] = {
        {JCELL_TEXT_UNIT, "3 4", "begin a 1\nvalue a 1: l3 l4 sms\nend a 1"},
        {JCELL_TEXT_UNIT_DRAG, "2.5", "begin a 1\nvalue a 1: f2.5 sms\nend a 1"},
        {JCELL_TEXT_UNIT_DRAG, "4n", "begin a 1\nvalue a 1: s4n\nend a 1"}, // is one itself
        {JCELL_TEXT_UNIT_DRAG, "2 hz", "begin a 1\nvalue a 1: l2 shz\nend a 1"},
        {JCELL_TEXT_UNIT, "", "begin a 1\nend a 1"}, // a unit needs a number
        {0, "two 2", "begin a 1\nvalue a 1: stwo l2\nend a 1"},
        {JCELL_TEXT_ONESYMBOL, "two 2", "begin a 1\nvalue a 1: stwo 2\nend a 1"},
        {JCELL_TEXT_STRINGOBJECT, "two 2", "begin a 1\nvalue a 1: o\nend a 1"},
        {JCELL_TEXT_NO_DOUBLECLICK, "x", "begin a 1\nvalue a 1: sx\nend a 1"},
        {JCELL_TEXT_DRAG_FLOAT, "zebra", ""}, // the old number stays
        {JCELL_TEXT_DRAG_INT, "7", "begin a 1\nvalue a 1: l7\nend a 1"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.stored);
        Table table({"a"}, 1);
        table.components["a"] = JCOLUMN_COMPONENT_TEXT;
        table.options["a"] = c.options;
        table.values["a"][1] = {long_atom(1), symbol_atom("ms")};
        DataViewComponent& shown = table.show(view);
        enter(cell_of(shown, "a", 1), c.typed);
        EXPECT_EQ(table.heard(), c.stored);
    }
}

// The labels and sliders in the cells could swallow what is meant for the table. A click on row 1
// and a shift click on row 4 have to select all four rows, for which multiple selection must be
// allowed.
TEST_F(Cells, LeaveShiftClicksAndArrowKeysToTheirTable) {
    Table table({"a", "b"}, 5);
    table.components["a"] = JCOLUMN_COMPONENT_TEXT;
    table.components["b"] = JCOLUMN_COMPONENT_SLIDER;
    jdataview_setcanselectmultiple(table.data, 1);
    DataViewComponent& shown = table.show(view);
    click(shown, middle(0, 0).x, middle(0, 0).y);
    EXPECT_EQ(jdataview_selectedrowcount(table.data), 1);
    using Keys = juce::ModifierKeys;
    click(shown, middle(0, 3).x, middle(0, 3).y,
          Keys(Keys::leftButtonModifier | Keys::shiftModifier));
    EXPECT_EQ(jdataview_selectedrowcount(table.data), 4);
    juce::Component* const slider = cell_of(shown, "b", 1)->getChildComponent(0);
    // False means that the slider leaves the key unused, so JUCE can offer it to the components
    // around it.
    EXPECT_FALSE(slider->keyPressed(juce::KeyPress(juce::KeyPress::downKey)));
}

TEST_F(Cells, KeepTheEditorWhileTheirRowMoves) {
    Table table({"a"}, 3);
    table.components["a"] = JCOLUMN_COMPONENT_TEXT;
    DataViewComponent& shown = table.show(view);
    cell_of(shown, "a", 2)->edit();
    jdataview_redrawrow(table.data, table.row(2));
    jdataview_deleterow(table.data, table.row(3));
    DataTableComponent* const cell = cell_of(shown, "a", 2);
    EXPECT_TRUE(cell->isEditing());
    EXPECT_TRUE(jdataview_iscelltextselected(table.data, 0));
    cell->getChildComponent(0)->inputAttemptWhenModal(); // a click elsewhere ends it
    EXPECT_FALSE(cell->isEditing());
    // The text was never changed, so ending the edit sends nothing, not even begin and end.
    EXPECT_EQ(table.heard(), "");
}

// What is typed is never stored in the row that comes to its place.
TEST_F(Cells, GoOnWithAnEditWhereTheirRowGoes) {
    // Deleting row 1, for example, moves an edited row 2 from the second place to the first. That
    // deletion is also why the check below asks about rows 2, 3 and 4 only: they remain in each
    // case.
    const std::pair<const char*, std::function<void(Table&)>> changes[] = {
        {"one row less above", [](Table& t) { jdataview_deleterow(t.data, t.row(1)); }},
        {"one row more above", [](Table& t) { jdataview_insertrow(t.data, 0, t.row(9)); }},
        {"sorted", [](Table& t) { jdataview_sortcolumn(t.data, "a"_sym, 0); }},
    };
    for (const auto& [what, change] : changes)
        for (const long edited : {2, 3}) {
            SCOPED_TRACE(what + std::to_string(edited));
            Table table({"a"}, 4);
            table.components["a"] = JCOLUMN_COMPONENT_TEXT;
            DataViewComponent& shown = table.show(view);
            cell_of(shown, "a", edited)->edit();
            cell_of(shown, "a", edited)->getTextEditor()->setText("typed", true);
            change(table);
            handle_messages();
            for (const long row : {2, 3, 4})
                EXPECT_EQ(cell_of(shown, "a", row)->isEditing(), row == edited) << row;
            juce::TextEditor* const editor = cell_of(shown, "a", edited)->getTextEditor();
            ASSERT_TRUE(editor);
            editor->keyPressed(juce::KeyPress(juce::KeyPress::returnKey));
            handle_messages();
            const std::string cell = " a " + std::to_string(edited);
            // For row 2 this expects "begin a 2", "value a 2: styped" and "end a 2", so the
            // messages name the row where the edit began, not its new place.
            EXPECT_EQ(table.heard(), "begin" + cell + "\nvalue" + cell + ": styped\nend" + cell);
        }
}

// As clients do that fill their table anew after each change.
TEST_F(Cells, BearThatAClickElsewhereEndsAnEdit) {
    for (const long kind : {1, 2, 3, 4, 5}) {
        Table table({"a", "b"}, 3);
        table.components = {{"a", JCOLUMN_COMPONENT_TEXT}, {"b", kind}};
        DataViewComponent& shown = table.show(view);
        cell_of(shown, "a", 1)->edit();
        label_of(cell_of(shown, "a", 1))->getCurrentTextEditor()->setText("new", true);
        // Empties the table while it is still telling the value, so the edited cell and the
        // clicked one lose their rows before the edit is wound up. Since this stays set, a further
        // value would do the same again.
        table.during = [&](const std::string& message) {
            if (message != "value")
                return;
            jdataview_clear(table.data);
            void* rows[] = {table.row(7), table.row(8)};
            jdataview_addrows(table.data, 2, rows);
        };
        click(shown, middle(1, 1).x, middle(1, 1).y);
        handle_messages();
        EXPECT_EQ(table.values["a"][1].size(), 1);
        // A modal component left behind would go on holding back input from everything else.
        EXPECT_FALSE(juce::Component::getCurrentlyModalComponent());
    }
}

// A press on each character of a number, dragged up by five pixels.
TEST_F(Cells, ChangeTheDecimalThatIsDragged) {
    // The character decides the size of the step. Before the point it is 1, so five pixels turn
    // 21.5 into 26.5; on the point or the first decimal it is 0.1, which gives 22. The text "21"
    // ends at 21.55, which shows that a drag starts from the stored 21.5 and not from the text.
    // Whole numbers drop the fraction and count in ones even on a decimal: 21 + 5 = 26.
    const struct {
        long options;
        const char* text;
        int character;
        double changed;
    } cases[] = {
        {JCELL_TEXT_DRAG_FLOAT, "21.50", 0, 26.5},
        {JCELL_TEXT_DRAG_FLOAT, "21.50", 1, 26.5},
        {JCELL_TEXT_DRAG_FLOAT, "21.50", 2, 22},
        {JCELL_TEXT_DRAG_FLOAT, "21.50", 3, 22},
        {JCELL_TEXT_DRAG_FLOAT, "21.50", 4, 21.75},
        {JCELL_TEXT_DRAG_FLOAT, "21", 0, 21.55}, // hundredths when there is no point
        {JCELL_TEXT_DRAG_INT, "21.50", 4, 26},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text + std::to_string(c.character));
        Table table({"a"}, 1);
        table.components["a"] = JCOLUMN_COMPONENT_TEXT;
        table.options["a"] = c.options;
        table.texts["a"][1] = c.text;
        table.values["a"][1] = {float_atom(21.5)};
        DataViewComponent& shown = table.show(view);
        const juce::Font font = label_of(cell_of(shown, "a", 1))->getFont();
        const juce::String text(c.text);
        // Aims at the middle of the character, halfway between the width of the text before it and
        // the width including it: for character 1 of "21.50", between those of "2" and "21".
        const int x = 4 + (int)(font.getStringWidthFloat(text.substring(0, c.character)) +
                                font.getStringWidthFloat(text.substring(0, c.character + 1))) /
                              2;
        mouse_press(shown, x, 30);
        mouse_drag(shown, x, 27);
        mouse_drag(shown, x, 25);
        mouse_release(shown, x, 25);
        ASSERT_EQ(table.values["a"][1].size(), 1);
        EXPECT_NEAR(atom_getfloat(&table.values["a"][1][0]), c.changed, 0.001);
        const std::string heard = table.heard();
        // How many values come in between is left open. What is fixed is the order: selection
        // first, then begin before the first value, and end last of all.
        EXPECT_TRUE(heard.starts_with("selectedrow 1\nselected a 1\nbegin a 1\nvalue")) << heard;
        EXPECT_TRUE(heard.ends_with("\nend a 1")) << heard;
    }
}

// Whatever a client hears or is asked, it may take away what the table is busy with.
TEST_F(Cells, BearThatTheirTableGoes) {
    if (!runs_on_display()) // clicks open popups
        return;
    using Act = std::function<void(Table&)>;
    // Each act takes away or alters something that the table may be using at that moment. The one
    // that frees the table sets data to null first, so that later steps can see it is gone.
    const std::pair<const char*, Act> acts[] = {
        {"row", [](Table& t) { jdataview_deleterow(t.data, t.row(2)); }},
        {"rows", [](Table& t) { jdataview_clear(t.data); }},
        {"column", [](Table& t) { jdataview_colname_delete(t.data, "c2"_sym); }},
        {"row height", [](Table& t) { jdataview_setheight(t.data, 90); }},
        {"view", [&](Table& t) { t.hide(view); }},
        {"table", [](Table& t) { object_free(std::exchange(t.data, nullptr)); }},
        {"window", [](Table& t) { t.close_windows(); }},
    };
    // Each act is tried in each message, at its first and at its eighth coming: 7 x 11 x 2 = 154
    // runs, each with a fresh table.
    const char* const messages[] = {"getcelltext", "getcellvalue", "component", "value",
                                    "begin",       "end",          "selected",  "selectedrow",
                                    "unselected",  "doubleclick",  "sortdata"};
    for (const auto& [what, act] : acts)
        for (const char* const message : messages)
            for (const long late : {0, 7}) {
                SCOPED_TRACE(std::string(what) + " in " + message);
                Table table({"c0", "c1", "c2", "c3", "c4", "c5"}, 6);
                for (const long kind : {1, 2, 3, 4, 5})
                    table.components["c" + std::to_string(kind)] = kind;
                table.options["c2"] = JCELL_TEXT_DRAG_INT;
                table.before = [](long a, long b) { return a > b; };
                jcolumn_setcustomsort(table.column("c5"), "before"_sym);
                const juce::Component::SafePointer<DataViewComponent> shown(
                    &table.show(view, 600, 100));
                bool painting = false;
                long wait = late;
                // With late at 7, seven matching messages pass and the eighth acts; others don't
                // count, as the condition ends before it lowers wait. Closing the window during
                // painting isn't dropped but put off until such a message comes outside of it.
                table.during = [&](const std::string& heard) {
                    // The framework can't bear that what it paints is deleted.
                    if (heard != message || wait-- > 0 ||
                        (painting && what == std::string("window")))
                        return;
                    // Disarmed before the act, so that messages caused by the act itself don't set
                    // it off again.
                    table.during = nullptr;
                    act(table);
                };
                // The snapshot has to stay first, because painting is recognised by its place in
                // this array. The clicks at y 45 and 50 hit row 2, and x 210 lies in c2, the very
                // row and column that two of the acts delete. Press, drag and release are separate
                // steps so that things can vanish between them.
                const std::function<void()> steps[] = {
                    [&] { shown->createComponentSnapshot(shown->getLocalBounds()); },
                    [&] { click(*shown, 10, 45); },
                    [&] { click(*shown, 110, 50); },
                    [&] { mouse_press(*shown, 210, 50); },
                    [&] { mouse_drag(*shown, 210, 40); },
                    [&] { mouse_release(*shown, 210, 40); },
                    [&] { click(*shown, 390, 50); },
                    [&] { double_click(*shown, 10, 50); },
                    [&] {
                        // The view can still be there when data is already null, so a step that
                        // uses the table itself looks first.
                        if (table.data)
                            jdataview_redrawrow(table.data, table.row(2));
                    },
                    [&] {
                        if (DataTableComponent* const cell = cell_of(*shown, "c2", 2))
                            enter(cell, "5");
                    },
                    [&] { type(*shown, "c"); },
                    [&] {
                        shown->getListBox()->keyPressed(juce::KeyPress(juce::KeyPress::downKey));
                    },
                    [&] {
                        if (table.data)
                            jdataview_sortcolumn(table.data, "c5"_sym, 1);
                    },
                    [&] {
                        if (table.data)
                            jdataview_sortcolumn(table.data, "c0"_sym, 0);
                    },
                    [&] { shown->getListBox()->autoSizeAllColumns(); },
                    [&] { shown->deselect(); },
                };
                for (const auto& step : steps) {
                    painting = &step == steps;
                    // Once the view, its list or its model has gone, the step is skipped. Waiting
                    // messages are handled all the same, since work put off until then could still
                    // touch what was deleted.
                    if (shown && shown->getListBox() && shown->getModel())
                        step();
                    handle_messages(1);
                }
            }
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
