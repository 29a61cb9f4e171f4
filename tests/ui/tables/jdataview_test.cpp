/*
 * Tests a table from both of its ends: the C functions that change its columns, sections and rows,
 * and the components that show it in patcher views. A test builds a Table, whose rows are small
 * numbers passed as pointers, shows it in one or two views, changes it, and reads the result from
 * a component, from the order of the rows or from the log of messages to the client. Reading that
 * log or the posted messages empties it, so some reads are there just to start afresh. Some
 * changes arrive late, which is why sched_dequeue(), handle_messages() or pass_time() stand
 * between a change and its check. Clicks are aimed in pixels: 22 for the header, then 18 for each
 * line.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/dragging/jdrag.h"
#include "tests/support/atoms.h"
#include "tests/support/listener.h"
#include "tests/ui/tables/support/table.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <algorithm>

namespace {

class DataView : public TableTest {
protected:
    // Looking up a name that was never told adds it with 0, so a test may compare a count before
    // the first notification.
    std::map<std::string, long> told; // how often
    Listener listener{[this](symbol* message, void*, void*) { ++told[message->name]; }};
};

TEST_F(DataView, ShowsAndSelectsWhatAClientAnswers) {
    Table table({"name", "size"}, 3);
    DataViewComponent& shown = table.show(view);
    // Painting once makes the view ask for its texts: 3 rows of 2 columns give the 6 below.
    shown.createComponentSnapshot(shown.getLocalBounds());
    EXPECT_EQ(table.asked("getcelltext"), 6);
    // Past the header (22) and the first row (18), 5 pixels into the second row; 10 lies in the
    // first column. The client hears of the row first and then of the cell.
    click(shown, 10, 22 + 18 + 5);
    EXPECT_EQ(table.heard(), "selectedrow 2\nselected name 2");
    EXPECT_EQ(jdataview_selectedrowcount(table.data), 1);
}

// Each case changes the table through the C functions and then reads one number from a component,
// which has to match in both views. To add a case, give it a change, a way to read it and the
// number expected; truths count as 0 or 1.
TEST_F(DataView, ChangesAllOfItsViewsAtOnce) {
    using View = DataViewComponent;
    using Number = std::function<double(View&)>;
    // The header knows columns by number and the cases know them by name, so ids are looked up in
    // the view's own model.
    const auto id = [](View& v, const char* name) {
        return (int)jdataview_colname2id(v.getModel(), gensym(name));
    };
    const auto header = [](View& v) -> juce::TableHeaderComponent& {
        return v.getListBox()->getHeader();
    };
    // The name has to be decoded as UTF-8, since a juce::String made straight from these bytes
    // would not hold the same letters. Two cases share this check.
    const Number labelled = [=](View& v) {
        return header(v).getColumnName(id(v, "a")) == juce::String::fromUTF8("Größe");
    };
    const _jrgba red{1, 0, 0, 1};
    const struct {
        const char* what;
        std::function<void(Table&)> change;
        Number seen;
        double expected;
    } cases[] = {
        {"rows", [](Table& t) { jdataview_addrow(t.data, t.row(99)); },
         [](View& v) { return v.getListBox()->getModel()->getNumRows(); }, 41},
        {"row height", [](Table& t) { jdataview_setheight(t.data, 30); },
         [](View& v) { return v.getListBox()->getRowHeight(); }, 30},
        {"no row height", [](Table& t) { jdataview_setheight(t.data, 0); },
         [](View& v) { return v.getListBox()->getRowHeight(); }, 1},
        {"header height", [](Table& t) { jdataview_setcolumnheaderheight(t.data, 31); },
         [](View& v) { return v.getListBox()->getHeaderHeight(); }, 31},
        {"new column", [](Table& t) { jdataview_addcolumn(t.data, "new"_sym, "b"_sym); },
         [=](View& v) { return header(v).getIndexOfColumnId(id(v, "new"), true); }, 1},
        {"new hidden column", [](Table& t) { jdataview_addcolumn_hidden(t.data, "new"_sym, 0); },
         [=](View& v) {
             // Puts two answers into one number: the place among all columns, hidden ones
             // included, and 10 more if the column is visible. The expected 3 means fourth place
             // and hidden; a visible one would give 13.
             return header(v).getIndexOfColumnId(id(v, "new"), false) +
                    10 * header(v).isColumnVisible(id(v, "new"));
         },
         3},
        {"all columns",
         [](Table& t) {
             // One column is hidden first, so that there is something to bring back: from 2
             // visible ones to 3.
             jcolumn_setvisible(t.column("b"), 0);
             jdataview_show_hidden_columns(t.data);
         },
         [=](View& v) { return header(v).getNumColumns(true); }, 3},
        {"fewer columns", [](Table& t) { jdataview_colname_delete(t.data, "b"_sym); },
         [=](View& v) { return header(v).getNumColumns(false); }, 2},
        {"hidden column", [](Table& t) { jcolumn_setvisible(t.column("b"), 0); },
         [=](View& v) { return header(v).getNumColumns(true); }, 2},
        {"column to the right", [](Table& t) { jdataview_movecolumn(t.data, t.column("a"), 1); },
         [=](View& v) { return header(v).getIndexOfColumnId(id(v, "a"), true); }, 1},
        {"column to the left", [](Table& t) { jdataview_movecolumn(t.data, t.column("c"), 0); },
         [=](View& v) { return header(v).getIndexOfColumnId(id(v, "c"), true); }, 0},
        {"column to the end", [](Table& t) { jdataview_movecolumn(t.data, t.column("a"), 9); },
         [=](View& v) { return header(v).getIndexOfColumnId(id(v, "a"), true); }, 2},
        {"column in front of a hidden one",
         [](Table& t) {
             // Places count hidden columns too. With b hidden, moving c to 1 gives a c b, and c is
             // found at 1 when hidden columns are counted.
             jcolumn_setvisible(t.column("b"), 0);
             jdataview_movecolumn(t.data, t.column("c"), 1);
         },
         [=](View& v) { return header(v).getIndexOfColumnId(id(v, "c"), false); }, 1},
        {"hidden column to the right",
         [](Table& t) {
             // A hidden column can be moved as well: b a c, with a at 1 though nobody sees it.
             jcolumn_setvisible(t.column("a"), 0);
             jdataview_movecolumn(t.data, t.column("a"), 1);
         },
         [=](View& v) { return header(v).getIndexOfColumnId(id(v, "a"), false); }, 1},
        {"label", [](Table& t) { jcolumn_setlabel(t.column("a"), "Größe"_sym); }, labelled, 1},
        {"label of a column that is made anew",
         [](Table& t) {
             // The label is set before the limit, so it has to survive what the new limit does to
             // the column in the header.
             jcolumn_setlabel(t.column("a"), "Größe"_sym);
             jcolumn_setmaxwidth(t.column("a"), 60);
         },
         labelled, 1},
        {"width", [](Table& t) { jcolumn_setwidth(t.column("a"), 77); },
         [=](View& v) { return header(v).getColumnWidth(id(v, "a")); }, 77},
        {"limit", [](Table& t) { jcolumn_setmaxwidth(t.column("a"), 60); },
         [=](View& v) {
             // A limit shows only when something runs against it: the 500 asked for here has to be
             // cut to 60.
             header(v).setColumnWidth(id(v, "a"), 500);
             return header(v).getColumnWidth(id(v, "a"));
         },
         60},
        {"fixed order", [](Table& t) { jcolumn_setsortable(t.column("a"), 0); },
         [=](View& v) {
             // A click on the header of a column that can't be sorted leaves no sort column, for
             // which the header answers 0.
             header(v).columnClicked(id(v, "a"), {});
             return header(v).getSortColumnId();
         },
         0},
        {"columns to choose", [](Table& t) { jcolumn_sethideable(t.column("a"), 1); },
         [=](View& v) {
             // Just one column may be hidden, so it adds one entry to the other two: 1 + 2 = 3.
             // Separators aren't counted.
             juce::PopupMenu menu;
             header(v).addMenuItems(menu, 0);
             return menu.getNumItems();
         },
         3}, // with the two that fit widths
        {"font", [](Table& t) { jdataview_setfontsize(t.data, 20); },
         [](View& v) { return v.getFont().getHeight(); }, 20},
        {"font of texts to edit", [](Table& t) { jdataview_setfontsize(t.data, 20); },
         [](View& v) {
             // Paints first, and then looks into the cell for the label that holds the text; its
             // font has to follow the font of the table.
             v.createComponentSnapshot(v.getLocalBounds());
             return ((juce::Label*)cell_of(v, "c", 2)->findChildWithID("text"))
                 ->getFont()
                 .getHeight();
         },
         20},
        {"border", [](Table& t) { jdataview_setborderthickness(t.data, 3); },
         [](View& v) { return v.getListBox()->getOutlineThickness(); }, 3},
        {"border colour", [&](Table& t) { jdataview_setbordercolor(t.data, &red); },
         [](View& v) {
             return v.getListBox()->findColour(juce::ListBox::outlineColourId).getRed();
         },
         255},
        {"no keys", [](Table& t) { jdataview_setkeyfocusable(t.data, 0); },
         [](View& v) {
             // Both have to be false for the expected 0: the list neither uses the arrow key nor
             // wants the keyboard.
             return v.getListBox()->keyPressed(juce::KeyPress(juce::KeyPress::downKey)) ||
                    v.getListBox()->getWantsKeyboardFocus();
         },
         0},
        {"several selected rows", [](Table& t) { jdataview_setcanselectmultiple(t.data, 1); },
         [](View& v) {
             // Both ends belong to the range: 2, 3 and 4 make 3 rows.
             v.getListBox()->selectRangeOfRows(2, 4);
             return v.selectedRowCount();
         },
         3},
        {"selected cell", [](Table& t) { jdataview_selectcell(t.data, "a"_sym, t.row(30)); },
         [](View& v) { return v.getListBox()->getSelectedRow(0); }, 29},
        {"shown row", [](Table& t) { jdataview_showrow(t.data, t.row(40)); },
         [](View& v) { return v.getVertScrollBar()->getCurrentRangeStart() > 0; }, 1},
        {"sorted column", [](Table& t) { jdataview_sortcolumn(t.data, "b"_sym, 0); },
         [=](View& v) {
             // Checks the column and the direction together, as the 0 in the change asks for a
             // descending order.
             return header(v).getSortColumnId() == id(v, "b") && !header(v).isSortedForwards();
         },
         1},
        {"disabled row", [](Table& t) { jdataview_enablerow(t.data, t.row(2), 0); },
         [](View& v) { return cell_of(v, "c", 2)->isEnabled() + cell_of(v, "c", 1)->isEnabled(); },
         1},
        {"disabled row that comes into sight",
         [](Table& t) {
             // The rows are changed near the end of the table and brought into sight afterwards,
             // so their cells must take their state from the table when they appear.
             for (const long row : {38, 39, 40})
                 jdataview_enablerow(t.data, t.row(row), 0);
             // Comes after the whole row was disabled, so the later and narrower setting has to
             // win for this cell.
             jdataview_enablecell(t.data, "c"_sym, t.row(39), 1);
             jdataview_deleterow(t.data, t.row(40));
             // What was disabled belonged to the row that was deleted; the new row with the same
             // pointer has to start enabled.
             jdataview_addrow(t.data, t.row(40)); // another one of that name
             jdataview_showrow(t.data, t.row(40));
         },
         [](View& v) {
             // One digit for each row: 38 is off (0), the cell of 39 was enabled again (10) and
             // the new 40 is on (1), together 11.
             return 100 * cell_of(v, "c", 38)->isEnabled() + 10 * cell_of(v, "c", 39)->isEnabled() +
                    cell_of(v, "c", 40)->isEnabled();
         },
         11},
        {"disabled cell", [](Table& t) { jdataview_enablecell(t.data, "c"_sym, t.row(2), 0); },
         [](View& v) { return cell_of(v, "c", 2)->isEnabled(); }, 0},
        {"edited cell",
         [this](Table& t) {
             // Editing begins a little later, as the check below shows. Until then row 50 is put
             // on top and moves row 2 from index 1 to 2, so the editor must find its row by the
             // pointer and not by the place it had.
             jdataview_editcell(t.data, "c"_sym, t.row(2));
             jdataview_insertrow(t.data, 0, t.row(50)); // the row moves meanwhile
             EXPECT_FALSE(cell_of(*jdataview_firstview(t.data), "c", 2)->isEditing());
             pass_time(300);
         },
         [](View& v) { return cell_of(v, "c", 2)->isEditing(); }, 1},
        {"new contents of a cell",
         [](Table& t) {
             // The text lives with the client, and the table can't know that it changed until
             // redrawrow() says so.
             t.texts["c"][2] = "other";
             jdataview_redrawrow(t.data, t.row(2));
         },
         [](View& v) {
             // Looks for the label before reading it, so that a cell without one fails the case
             // instead of crashing the test.
             return cell_of(v, "c", 2)->findChildWithID("text") != nullptr &&
                    ((juce::Label*)cell_of(v, "c", 2)->findChildWithID("text"))->getText() ==
                        "other";
         },
         1},
    };
    _patcherview* const second = show(new_patcher());
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // A new table for each case, so no change leaks into the next one. The two views are
        // shared by them all.
        Table table({"a", "b", "c"}, 40);
        // Gives column c real components, which the cases with cell_of() need in order to ask for
        // enabling, editing and labels.
        table.components["c"] = JCOLUMN_COMPONENT_TEXT;
        View& first = table.show(view);
        View& other = table.show(second);
        c.change(table);
        EXPECT_EQ(c.seen(other), c.expected);
        EXPECT_EQ(c.seen(first), c.expected);
        // No case may post anything, so a change that a component doesn't know how to handle fails
        // here even if the number is right.
        EXPECT_EQ(posted(), "");
    }
}

TEST_F(DataView, PostsNotificationsThatNobodyKnows) {
    Table table({"a"});
    table.show(view);
    listener.attach(table.data);
    // Sent under a name that the component has no case for: it posts one line about it, and the
    // other listeners still get it.
    jdataview_notifycomponents(table.data, "what"_sym, nullptr);
    EXPECT_EQ(posted(), "DataViewComponent::handleNotification: unknown notification [what]");
    EXPECT_EQ(told["what"], 1); // others may know it
    // The counterpart: this change must not end up among the unknown ones.
    jdataview_setcancopy(table.data, 1);
    EXPECT_EQ(posted(), "");
}

TEST_F(DataView, TellsEachChangeOnce) {
    Table table({"a"}, 3);
    table.show(view);
    table.show(show(new_patcher()));
    listener.attach(table.data);
    // Three rows added in one call are one change, so the two views account for 2 notifications
    // and not 6.
    void* more[] = {table.row(4), table.row(5), table.row(6)};
    jdataview_addrows(table.data, 3, more);
    EXPECT_EQ(told["numrowschanged"], 2); // once for each view
    jdataview_addrow(table.data, table.row(7));
    EXPECT_EQ(told["numrowschanged"], 4);
    for (long row = 1; row <= 7; ++row)
        jdataview_redrawcell(table.data, "a"_sym, table.row(row));
    // Redrawing is put off and gathered: seven calls tell nothing yet, and once the queue runs
    // there is one notification for each view.
    EXPECT_EQ(told["cellschanged"], 0);
    sched_dequeue();
    EXPECT_EQ(told["cellschanged"], 2);
    // Setting what is already set must stay silent. Any number but 0 means sortable, so 5 is no
    // change for a column that is sortable from the start.
    jcolumn_setwidth(table.column("a"), jcolumn_getwidth(table.column("a")));
    jcolumn_setsortable(table.column("a"), 5); // as true as 1
    EXPECT_EQ(told["columnwidthchanged"] + told["sortablechanged"], 0);

    // The 0 makes the section closed, so row 8 is in no view and redrawing its cell adds nothing
    // to the 2 from before.
    _jdvsection* const closed = jdataview_newsection(table.data, "more", nullptr, nullptr, 0, 1);
    jdataview_addrowtosection(table.data, closed, table.row(8));
    jdataview_redrawcell(table.data, "a"_sym, table.row(8));
    sched_dequeue();
    EXPECT_EQ(told["cellschanged"], 2);
}

// Each case sorts once and then tries the other direction on a column that is no longer sortable,
// which must leave the order as it is.
TEST_F(DataView, SortsByTextAndByNumberBothWays) {
    const struct {
        const char* column;
        bool forwards;
        const char* order;
    } cases[] = {
        {"text", true, "2 5 4 1 3"}, // ties keep their order
        {"text", false, "3 1 4 2 5"},
        {"number", true, "5 2 4 1 3"},
        {"number", false, "1 3 2 4 5"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.column);
        Table table({"text", "number"}, 5);
        table.texts["text"] = {
            {1, "cherry"}, {2, "Apple"}, {3, "date"}, {4, "banana"}, {5, "apple"}};
        // Whole and broken numbers mix: 2 and 2.0 tie, as do the two 10.5, and row 5 without a
        // value comes first as 0.
        table.values["number"] = {{1, {float_atom(10.5)}},
                                  {2, {long_atom(2)}},
                                  {3, {float_atom(10.5)}},
                                  {4, {float_atom(2)}},
                                  {5, {}}}; // counts as 0
        jcolumn_setnumeric(table.column("number"), 1);
        jdataview_sort(table.data, gensym(c.column), c.forwards);
        EXPECT_EQ(table.order(), c.order);
        // From here on the column may not be sorted, so the opposite direction has no effect.
        jcolumn_setsortable(table.column(c.column), 0);
        jdataview_sort(table.data, gensym(c.column), !c.forwards);
        EXPECT_EQ(table.order(), c.order);
    }
}

TEST_F(DataView, SortsOnceForAViewThatComesLater) {
    Table table({"a"}, 3);
    table.texts["a"] = {{1, "c"}, {2, "b"}, {3, "a"}};
    // Without a view the request is only remembered: the order stays 1 2 3 until show(), which
    // then sorts by it.
    jdataview_sortcolumn(table.data, "a"_sym, 1);
    EXPECT_EQ(table.order(), "1 2 3");
    DataViewComponent& shown = table.show(view);
    EXPECT_EQ(table.order(), "3 2 1");
    EXPECT_EQ(jdataview_getsortcolumn(table.data), jdataview_colname2id(table.data, "a"_sym));

    // Sorted by text the rows stand 3 2 1, so the first line is row 3.
    click(shown, 10, 22 + 5); // what is selected stays selected
    // A click on the column that is sorted already turns its direction. The header tells its
    // listeners later, so the messages have to be handled before the order is read.
    shown.getListBox()->getHeader().columnClicked((int)jdataview_getsortcolumn(table.data), {});
    handle_messages();
    EXPECT_EQ(table.order(), "1 2 3");
    // An array that ends with null and belongs to the caller. Row 3 has moved from the first place
    // to the last and is still the selected one.
    void** const selected = jdataview_getselectedrows(table.data);
    ASSERT_TRUE(selected);
    EXPECT_EQ(selected[0], table.row(3));
    EXPECT_EQ(selected[1], nullptr);
    sysmem_freeptr(selected);
}

TEST_F(DataView, LetsClientsSort) {
    Table table({"a"}, 4);
    // Says yes for equal rows too: 1 comes before 3 and 3 before 1. A sort that trusts such an
    // answer could run out of its range, so this one has to finish and to leave equal rows in
    // their order.
    table.before = [](long a, long b) { return a % 2 >= b % 2; }; // as careless as clients are
    jcolumn_setcustomsort(table.column("a"), "before"_sym);
    // The direction is passed on to the client, which hears "down", and the result isn't turned
    // around: odd rows come first, as the comparison says.
    jdataview_sort(table.data, "a"_sym, 0);
    EXPECT_EQ(table.order(), "1 3 2 4");
    EXPECT_EQ(table.heard(), "sortdata a down\nsortdata a done");

    // Now the client does the sorting itself: it hears when to begin and that it is done, and no
    // pair is compared, or the throw below would end the test. This client moves nothing, so the
    // order stays.
    jcolumn_setoverridesort(table.column("a"), 1);
    table.before = [](long, long) -> long { throw "nobody compares"; };
    jdataview_sort(table.data, "a"_sym, 1);
    EXPECT_EQ(table.order(), "1 3 2 4");
    EXPECT_EQ(table.heard(), "sortdata a up\nsortdata a done");

    jcolumn_setcustomsort(table.column("a"), "nobodyanswers"_sym);
    jdataview_sort(table.data, "a"_sym, 1);
    EXPECT_EQ(table.order(), "1 3 2 4");
}

TEST_F(DataView, KeepsTheWidthsOfColumns) {
    Table table({"a", "b", "c"});
    table.show(view);
    // A hidden column is saved with the width 0, which is how one number tells both things.
    jcolumn_setvisible(table.column("b"), 0);
    jcolumn_setwidth(table.column("c"), 123);
    _dictionary* widths = nullptr;
    jdataview_savecolumnwidths(table.data, &widths);
    const std::string text = "a 100 b 0 c 123 ";
    const auto as_text = [](_dictionary* d) {
        std::string all;
        long count;
        symbol** names;
        // The keys are read in the order in which they were added, so the text can be compared as
        // a whole. The array of names has to be given back with dictionary_freekeys().
        dictionary_getkeys_ordered(d, &count, &names);
        for (long i = 0, width; i < count; ++i) {
            dictionary_getlong(d, names[i], &width);
            all += std::string(names[i]->name) + " " + std::to_string(width) + " ";
        }
        dictionary_freekeys(d, count, names);
        return all;
    };
    EXPECT_EQ(as_text(widths), text);

    Table other({"a", "b", "c"});
    other.show(view);
    // A saved width may name a column that the table doesn't have. It has to be passed over, and
    // it must not turn up when the widths are saved again.
    dictionary_appendlong(widths, "unknown"_sym, 5);
    jdataview_restorecolumnwidths(other.data, widths);
    // Each save hands out a dictionary that the caller has to free. The pointer is stale after
    // this line until the next save fills it anew.
    object_free(widths);
    jdataview_savecolumnwidths(other.data, &widths);
    // The same text shows that the 0 has hidden b again in the other table, besides giving c its
    // 123.
    EXPECT_EQ(as_text(widths), text);
    object_free(widths);
}

// The client in this test answers a single message, getcelltext. For the rest the table has to
// fall back on defaults, and without posting a complaint.
TEST_F(DataView, NeedsNothingButTexts) {
    struct client {
        object header;
    };
    // Static, so the class is made once even if the test is run again in the same process.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("textclient", nullptr, nullptr, sizeof(client), nullptr, 0);
        // The plus turns the lambda into a plain function pointer, which the cast to method needs.
        // The texts fall as the rows rise: row 1 is "8", row 3 is "6".
        const auto answer = +[](client*, symbol*, void* row, char* text, long size) {
            snprintf(text, size, "%ld", 9 - (long)row);
        };
        // ATYPE_CANT marks a method that takes raw C arguments, as here a pointer, a buffer and a
        // size, and so isn't called with a list of atoms.
        class_addmethod(made, (method)answer, "getcelltext", ATYPE_CANT, 0);
        return made;
    }();
    Table table({"a"}, 3);
    void* const simple = object_alloc(c);
    jdataview_setclient(table.data, simple);
    // The column names three messages that this client doesn't have, so painting, clicking and
    // sorting all have to do without them.
    jcolumn_setvaluemsg(table.column("a"), "value"_sym, "begin"_sym, "end"_sym);
    DataViewComponent& shown = table.show(view);
    shown.createComponentSnapshot(shown.getLocalBounds());
    mouse_move(shown, 10, 30);
    click(shown, 10, 30);
    EXPECT_EQ(shown.selectedRowCount(), 1);
    // Ascending by text, "6" "7" "8", which is the rows backwards.
    jdataview_sort(table.data, "a"_sym, 1);
    EXPECT_EQ(table.order(), "3 2 1");
    // Without an answer from the client a cell can be edited and has the text colour of the theme.
    EXPECT_EQ(jdataview_getcelleditable(table.data, "a"_sym, table.row(1)), 1);
    _jrgba color{};
    jdataview_getcelltextcolor(table.data, "a"_sym, table.row(1), &color);
    const _jrgba expected = theme_color("zubwindow_posttext"_sym);
    EXPECT_TRUE(jrgba_compare(&color, &expected));
    // The table gets its own client back before this one is freed; otherwise it would go on asking
    // an object that is gone.
    jdataview_setclient(table.data, table.client);
    object_free(simple);
    EXPECT_EQ(posted(), "");
}

TEST_F(DataView, OpensAndClosesSections) {
    Table table({"a"}, 2);
    // The 0 makes this section closed and the 1 below makes the last one open. A closed section
    // still takes one line for its header.
    _jdvsection* const more = jdataview_newsection(table.data, "more", nullptr, nullptr, 0, 1);
    void* rows[] = {table.row(3), table.row(4)};
    jdataview_addrowstosection(table.data, more, 2, rows);
    _jdvsection* const last = jdataview_newsection(table.data, "last", nullptr, nullptr, 1, 1);
    jdataview_addrowtosection(table.data, last, table.row(5));
    DataViewComponent& shown = table.show(view);
    HierarchicalTableListBox& list = *shown.getListBox();
    EXPECT_EQ(list.getModel()->getNumRows(), 5); // 1, 2, more, last, 5

    // The selected row lies below the section that is about to open, so its line moves from 4 to 6
    // while the row stays the same.
    jdataview_selectcell(table.data, "a"_sym, table.row(5));
    // Drops what the selection has just told, so the empty log below speaks for the click alone.
    table.heard();
    // Two rows of 18 pixels lie above, so this is the third line, the header of the section.
    // Opening it adds rows 3 and 4: 5 + 2 = 7.
    click(shown, 10, 22 + 2 * 18 + 5); // the triangle of "more"
    EXPECT_EQ(list.getModel()->getNumRows(), 7);
    EXPECT_EQ(shown.getSelectedRowReferences(), std::vector<void*>{table.row(5)});
    EXPECT_EQ(table.heard(), "");       // the selection is the same
    click(shown, 100, 22 + 2 * 18 + 5); // beside the triangle
    EXPECT_EQ(list.getModel()->getNumRows(), 7);

    char* openness = nullptr;
    jdataview_getsectionopenness(table.data, &openness);
    // One byte for each section, the unnamed first one included, and a zero at the end. The length
    // is given on both sides so that the last zero is compared as well.
    EXPECT_EQ(std::string(openness, 4), std::string("\1\1\1\0", 4));
    // Closes the last section, whose row 5 is the selected one. It goes out of sight and loses its
    // selection, which the client has to be told; 6 lines are left.
    openness[2] = 0;
    jdataview_setsectionopenness(table.data, openness);
    sysmem_freeptr(openness);
    EXPECT_EQ(list.getModel()->getNumRows(), 6);
    EXPECT_EQ(shown.selectedRowCount(), 0);
    EXPECT_EQ(table.heard(), "unselected");

    std::string way; // keys step over headers, and stop at the ends
    for (int i = 0; i < 5; ++i) {
        // Nothing is selected at first, so the first step lands on row 1. After 2 it steps over
        // the header of "more", and after 4 there is only the header of a closed section, so the
        // fifth step stays.
        list.selectNext();
        way += std::to_string((long)shown.getSelectedRowReferences()[0]) + " ";
    }
    EXPECT_EQ(way, "1 2 3 4 4 ");
    list.selectPrevious();
    // From 4 to 3, and then over the header to 2.
    list.selectPrevious();
    EXPECT_EQ(shown.getSelectedRowReferences()[0], table.row(2));

    jdataview_clear(table.data);
    // The sections go too, except for the one that a table has from the beginning.
    EXPECT_EQ(jdataview_numsections(table.data), 1);
    EXPECT_EQ(list.getModel()->getNumRows(), 0);
}

TEST_F(DataView, ColumnsThatFillItLeaveRoomForTheScrollBar) {
    Table table({"a", "b"}, 2);
    jdataview_setautosizerightcolumn(table.data, 1);
    _jdvsection* const more = jdataview_newsection(table.data, "more", nullptr, nullptr, 0, 1);
    // 27 rows in a closed section: 3 lines are shown at first and 30 once it opens, enough to
    // bring up the scroll bar.
    for (long i = 3; i < 30; ++i)
        jdataview_addrowtosection(table.data, more, table.row(i));
    HierarchicalTableListBox& list = *table.show(view).getListBox();
    // Checks at each call that the columns fit beside the scroll bar, and returns their width so
    // that the states can be compared.
    const auto filled = [&list] {
        EXPECT_LE(list.getHeader().getTotalWidth(), list.getVisibleContentWidth());
        return list.getHeader().getTotalWidth();
    };
    const int whole = filled();
    list.toggleHeaderOpen(more);
    EXPECT_LT(filled(), whole);
    list.toggleHeaderOpen(more);
    EXPECT_EQ(filled(), whole);
    // Brings the scroll bar up the other way, by new rows while the section is closed: 32 rows and
    // a header.
    for (long i = 30; i < 60; ++i)
        jdataview_addrow(table.data, table.row(i));
    EXPECT_LT(filled(), whole);
    // Acts as though the entry had been chosen from the menu of the header. Fitting the columns
    // anew must still leave room for the bar.
    list.getHeader().reactToMenuItem(0xf836744, 0); // "Auto-size all columns"
    EXPECT_LT(filled(), whole);
}

TEST_F(DataView, FitsAColumnToItsTextsAtADoubleClickOnItsEdge) {
    Table table({"a", "b"}, 3);
    _jcolumn* const a = table.column("a");
    // The limit is set well below the 40 expected at the end, so the width comes from the texts
    // and not from the limit.
    jcolumn_setminwidth(a, 10);
    jcolumn_setautosize(a, 1);
    DataViewComponent& shown = table.show(view);
    const auto width = [&] {
        return shown.getListBox()->getHeader().getColumnWidth((int)jcolumn_getid(a));
    };
    juce::Component& header = shown.getListBox()->getHeader();
    const auto double_click_at = [&](float x) {
        const juce::Point<float> place(x, 10);
        // Built by hand because the header is called directly; the 2 near the end is the number of
        // clicks.
        const juce::MouseEvent event(juce::Desktop::getInstance().getMainMouseSource(), place, {}, 0, 0, 0, 0, 0, &header, &header, {}, place, {}, 2, false);
        header.mouseDoubleClick(event);
    };
    // The middle of a column isn't its edge, so the width stays 100. At 101, a pixel beside the
    // edge between a and b, the double click means a, the column to the left.
    double_click_at(50);
    EXPECT_EQ(width(), 100);
    double_click_at(101);
    EXPECT_EQ(width(), 40); // enough for short texts
}

TEST_F(DataView, FindsRowsByTyping) {
    Table table({"a"}, 5);
    table.texts["a"] = {{1, "cherry"}, {2, "banana"}, {3, "Carrot"}, {4, "grape"}, {5, "melon"}};
    // In order, with capitals ignored, the texts are banana, Carrot, cherry, grape, melon. "c"
    // finds Carrot, the first that begins so; "cz" begins none and falls back to "c"; "d" has no
    // match at all and takes the next one, grape; nothing follows "z", so the selection stays.
    const struct {
        const char* typed;
        long row; // 0: stays where it was
    } cases[] = {
        {"c", 3}, {"ca", 3}, {"ch", 1}, {"cz", 3}, {"d", 4}, {"z", 0}, {"m", 5}, {"a", 0},
    };
    DataViewComponent& shown = table.show(view);
    jdataview_setsearchcolumn(table.data, table.column("a"));
    for (const auto& c : cases) {
        SCOPED_TRACE(c.typed);
        // Puts the selection back on row 2, so that staying there can be told from finding a row.
        jdataview_selectcell(table.data, "a"_sym, table.row(2));
        jdataview_keynavigate(table.data, c.typed);
        EXPECT_EQ(shown.getSelectedRowReferences()[0], table.row(c.row ? c.row : 2));
    }
    // The texts were collected for the searches above and still hold "melon". Its row is gone, so
    // finding it must not select anything.
    jdataview_deleterow(table.data, table.row(5)); // still among what was collected
    jdataview_selectcell(table.data, "a"_sym, table.row(1));
    jdataview_keynavigate(table.data, "m");
    EXPECT_EQ(shown.getSelectedRowReferences()[0], table.row(1));

    jdataview_keynavigate(table.data, "");
    // Added after the texts were collected, so it can be found only if they are gathered again.
    jdataview_addrow(table.data, table.row(6));
    table.texts["a"][6] = "melissa";
    // The letters add up to one word. Nothing begins with "melz", so what fits of it, "mel", leads
    // to row 6.
    type(shown, "melz");
    EXPECT_EQ(shown.getSelectedRowReferences()[0], table.row(6));
    juce::Thread::sleep(1100); // the next letter begins a new search
    // Were the letter still added to the old word, row 6 would stay selected; alone it finds
    // banana.
    type(shown, "b");
    EXPECT_EQ(shown.getSelectedRowReferences()[0], table.row(2));
}

// Cells are joined by the separator and rows end with a carriage return. An empty cell is left out
// along with its separator, and a row with nothing but empty cells leaves no line.
TEST_F(DataView, GivesTextsToClients) {
    Table table({"a", "b", "c"}, 3);
    table.texts["b"][2] = "";
    for (const char* name : {"a", "b", "c"})
        table.texts[name][3] = "";
    void* rows[] = {table.row(1), table.row(2), table.row(3), nullptr};
    char* text = nullptr;
    jdataview_gettextinrows(table.data, rows, "\t", &text);
    EXPECT_STREQ(text, "a1\tb1\tc1\ra2\tc2\r");
    sysmem_freeptr(text);

    // Starts at row 3, which has no text. The pointer is then left as it was, so a caller has to
    // set it beforehand to know whether there is something to free.
    char untouched = 'x';
    text = &untouched;
    jdataview_gettextinrows(table.data, rows + 2, "\t", &text);
    EXPECT_EQ(text, &untouched);

    // The flag chooses between one message for each row (0) and one for each cell with the name of
    // its column (1). The array of rows ends with null.
    jdataview_applytorows(table.data, "selectedrow"_sym, 0, rows);
    jdataview_applytorows(table.data, "selected"_sym, 1, rows + 2);
    EXPECT_EQ(table.heard(), "selectedrow 1\nselectedrow 2\nselectedrow 3\nselected a 3\n"
                             "selected b 3\nselected c 3");
}

TEST_F(DataView, LeavesRowsAloneThatItDoesNotHave) {
    Table table({"a"}, 2);
    DataViewComponent& shown = table.show(view);
    void* const gone = table.row(9);
    // Lets cells of this column be edited, so that the call for the unknown row can't fail merely
    // for want of an editor. The wait below gives a late editor time to appear.
    table.components["a"] = JCOLUMN_COMPONENT_TEXT;
    jdataview_selectcell(table.data, "a"_sym, gone);
    jdataview_selectcellinview(table.data, view, "a"_sym, gone);
    jdataview_editcell(table.data, "a"_sym, gone);
    pass_time(300);
    jdataview_enablerow(table.data, gone, 0);
    jdataview_redrawrow(table.data, gone);
    jdataview_deleterow(table.data, gone);
    EXPECT_EQ(shown.selectedRowCount(), 0);
    EXPECT_EQ(table.heard(), "");
    _jdvsection* section = nullptr;
    // Not found is told by the 0. The section is set to the first one all the same, so it doesn't
    // tell whether the row is there.
    EXPECT_EQ(jdataview_row2id(table.data, gone, &section), 0);
    EXPECT_EQ(section, jdataview_getnthsection(table.data, 0));
}

TEST_F(DataView, SizesBoxesToTheirContainers) {
    Table table({"a"});
    _jpatcher* const patcher = new_patcher();
    _jbox* const box =
        new_box(patcher, "viewbox", R"({"id": "obj-1", "patching_rect": [10, 20, 50, 30]})");
    double width = 1, height = 2;
    // Nothing is to be sized, so the answer is 0 and both numbers stay: 1 + 2 = 3.
    EXPECT_EQ(jdataview_containersize(table.data, box, &width, &height, 400, 300), 0);
    EXPECT_EQ(width + height, 3);
    // Just the width follows the container now; the height keeps its 2.
    jdataview_setautosizeright(table.data, 1);
    EXPECT_EQ(jdataview_containersize(table.data, box, &width, &height, 400, 300), 1);
    EXPECT_EQ(width, 400);
    EXPECT_EQ(height, 2);
    // The flags ask for the width and not for the height. The box begins at 10, so 400 - 10 = 390
    // are left for it, and its height stays 30.
    jdataview_containersizechange(box, &width, &height, 1, 0, 400, 300);
    _rect rect;
    jbox_get_patching_rect(box, &rect);
    EXPECT_EQ(rect.width, 390);
    EXPECT_EQ(rect.height, 30);
}

// Reading these counts doesn't reset them: the second gain makes 2. The keyboard may come by a
// call or by a click, and a table that takes no keys must not report a gain.
TEST_F(DataView, TellsWhenItHasTheKeyboard) {
    Table table({"a"}, 2);
    DataViewComponent& shown = table.show(view);
    shown.getListBox()->grabKeyboardFocus();
    EXPECT_EQ(table.asked("focusgained"), 1);
    EXPECT_EQ(table.asked("focuslost"), 0);
    juce::Component::unfocusAllComponents();
    EXPECT_EQ(table.asked("focuslost"), 1);
    click(shown, 10, 22 + 5);
    EXPECT_EQ(table.asked("focusgained"), 2);
    juce::Component::unfocusAllComponents();
    jdataview_setkeyfocusable(table.data, 0);
    shown.getListBox()->grabKeyboardFocus();
    EXPECT_EQ(table.asked("focusgained"), 2);
}

TEST_F(DataView, LetsTheMouseMoveColumnsThatMayBeMoved) {
    for (const long may : {1, 0}) {
        Table table({"a", "b", "c"}, 1);
        jcolumn_setdraggable(table.column("a"), may);
        DataViewComponent& shown = table.show(view);
        // Takes column a by its middle and moves it in steps past the middle of b, which is at
        // 150. It ends at index 1 if it may move and stays at 0 if not, so the flag itself is the
        // expected index.
        mouse_press(shown, 50, 10);
        for (const int x : {80, 120, 160})
            mouse_drag(shown, x, 10);
        mouse_release(shown, 160, 10);
        EXPECT_EQ(shown.getVisibleIndexOfColumn(table.column("a")), may);
    }
}

TEST_F(DataView, DragsTheObjectsOfItsRows) {
    struct dragged {
        object header;
        long can;
    };
    // A class with nothing but the question whether its object can be dragged. The answer is read
    // from a field, so the test can change it between two drags.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("draggedrow", nullptr, nullptr, sizeof(dragged), nullptr, 0);
        const auto can = +[](dragged* x) { return x->can; };
        class_addmethod(made, (method)can, "candrag", ATYPE_CANT, 0);
        return made;
    }();
    Table table({"a"}, 3);
    auto* const first = (dragged*)object_alloc(c);
    auto* const second = (dragged*)object_alloc(c);
    first->can = 1;
    // Row 3 has no object, and in a drag it is passed over.
    table.objects = {{1, first}, {2, second}};
    DataViewComponent& shown = table.show(view);
    juce::SparseSet<int> rows;
    const auto carried = [&](int from, int to) {
        rows.clear();
        // The end isn't included: 0 to 3 are all three rows, and 1 to 3 are rows 2 and 3.
        rows.addRange({from, to});
        // The drag travels as a string, so it is read back to count its items. No drag at all
        // counts as 0.
        _jdrag* const drag = jdrag_fromstring(
            shown.getSectionDragSourceDescription(shown.getSectionAtIndex(0), rows).toRawUTF8());
        return drag ? jdrag_itemcount(drag) : 0;
    };
    EXPECT_EQ(carried(0, 3), 0); // dragging isn't on
    jdataview_setdragenabled(table.data, 1);
    EXPECT_EQ(carried(0, 3), 1);
    // Row 2 can't be dragged yet and row 3 has no object, so nothing is left to carry.
    EXPECT_EQ(carried(1, 3), 0);
    second->can = 1;
    EXPECT_EQ(carried(0, 3), 2);
    object_free(first);
    object_free(second);
}

} // namespace

TEST_F(DataView, EditsTheSelectedRowByReturn) {
    Table table({"a", "b", "c"}, 2);
    for (const char* const name : {"b", "c"})
        table.components[name] = JCOLUMN_COMPONENT_TEXT;
    DataViewComponent& shown = table.show(view);
    const auto edited = [&](const char* wanted) {
        // Selects row 2 by a click in column a, which has no editor at first. So the cell that
        // opens is chosen by the key and not by the place of the click.
        click(shown, 50, 22 + 18 + 9);
        shown.getListBox()->keyPressed(juce::KeyPress(juce::KeyPress::returnKey));
        return cell_of(shown, wanted, 2)->isEditing();
    };
    EXPECT_TRUE(edited("b")); // the first that can be
    jdataview_setreturnkeycolumn(table.data, table.column("c"));
    EXPECT_TRUE(edited("c"));
    // Null goes back to the first column that can be edited, which is a from now on.
    jdataview_setreturnkeycolumn(table.data, nullptr);
    table.components["a"] = JCOLUMN_COMPONENT_TEXT;
    // The cell has been shown without an editor. It gets one when the row is redrawn, and that
    // waits for the messages to be handled.
    jdataview_redrawrow(table.data, table.row(2));
    handle_messages();
    EXPECT_TRUE(edited("a"));
}

TEST_F(DataView, SelectsAndDeletesRowsOfEachViewByItself) {
    Table table({"a"}, 5);
    jdataview_setcanselectmultiple(table.data, 1);
    _patcherview* const second = show(new_patcher());
    DataViewComponent& first = table.show(view);
    DataViewComponent& other = table.show(second);
    // Takes over the array: it reads up to the null at its end and frees it. For null, the answer
    // when nothing is selected, it gives an empty text.
    const auto read = [](void** rows) { // and frees them
        std::string all;
        for (void** row = rows; row && *row; ++row)
            all += std::to_string((long)*row) + " ";
        sysmem_freeptr(rows);
        return all;
    };
    const auto selected = [&](void* in) {
        return read(jdataview_getselectedrowsforview(table.data, in));
    };
    first.selectRows({table.row(2), table.row(3)});
    EXPECT_EQ(selected(view), "2 3 ");
    EXPECT_EQ(selected(second), "");
    EXPECT_EQ(jdataview_selectedrowcountforview(table.data, view), 2);
    EXPECT_EQ(jdataview_selectedrowcountforview(table.data, second), 0);
    // It is enough that one of the views has a selection.
    EXPECT_TRUE(jdataview_has_selection(table.data));
    table.heard();
    jdataview_applytoselectedrows(table.data, "doubleclick"_sym, 1);
    EXPECT_EQ(table.heard(), "doubleclick a 2\ndoubleclick a 3");

    jdataview_deleteselectedrows(table.data);
    EXPECT_EQ(table.order(), "1 4 5");
    EXPECT_EQ(selected(view), "");
    EXPECT_FALSE(jdataview_has_selection(table.data));
    jdataview_deleteselectedrows(table.data); // none
    EXPECT_EQ(table.order(), "1 4 5");
    // The views are set to different rows and one is cleared, so what is deleted next can come
    // only from the view that is named: row 4 goes and row 5 stays.
    other.selectRows({table.row(4)});
    first.selectRows({table.row(5)});
    first.deselect();
    EXPECT_EQ(selected(view), "");
    EXPECT_EQ(selected(second), "4 ");
    jdataview_deleteselectedrowsforview(table.data, second);
    EXPECT_EQ(table.order(), "1 5");

    _jdvsection* const more = jdataview_newsection(table.data, "more", nullptr, nullptr, 0, 1);
    void* rows[] = {table.row(7), table.row(6)};
    jdataview_addrowstosection(table.data, more, 2, rows);
    // Rows of a closed section are included, section after section, each in the order in which
    // they were added.
    EXPECT_EQ(read(jdataview_getallrows(table.data)), "1 5 7 6 ");
    long count = 0;
    EXPECT_EQ(read(jdataview_section_getallrows(table.data, more, &count)), "7 6 ");
    EXPECT_EQ(count, 2);
}

// Or the next command is for a row that nobody has chosen.
TEST_F(DataView, KeepsTheSameRowsSelectedWhileOthersComeAndGo) {
    // The steps build on one another: 9 1 2 3 4 5 6, then 9 2 3 5 6, then 9 2 5 6, then 9 2 5. The
    // lines of the selected rows shift in nearly all of them, so a selection kept by line would
    // point to other rows.
    Table table({"a"}, 6);
    jdataview_setcanselectmultiple(table.data, 1);
    _patcherview* const second = show(new_patcher());
    DataViewComponent& first = table.show(view);
    DataViewComponent& other = table.show(second);
    first.selectRows({table.row(3), table.row(6)});
    other.selectRows({table.row(2)});
    // The selections above have told the client something already; it is dropped, so each step is
    // judged by its own messages.
    table.heard();
    void* two[] = {table.row(1), table.row(4)};
    const struct {
        const char* what;
        std::function<void()> change;
        // What the first view has selected after the step. The other view has to keep row 2
        // throughout, whatever happens in the first.
        std::vector<void*> selected;
        const char* heard;
    } steps[] = {
        {"one more above",
         [&] { jdataview_insertrow(table.data, 0, table.row(9)); },
         {table.row(3), table.row(6)},
         ""},
        {"two less",
         [&] { jdataview_deleterows(table.data, 2, two); },
         {table.row(3), table.row(6)},
         ""}, // though the last row isn't where the list had it
        {"a selected one goes",
         [&] { jdataview_deleterow(table.data, table.row(3)); },
         {table.row(6)},
         ""},
        {"and the other", [&] { jdataview_deleterow(table.data, table.row(6)); }, {}, "unselected"},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.what);
        step.change();
        EXPECT_EQ(first.getSelectedRowReferences(), step.selected);
        EXPECT_EQ(other.getSelectedRowReferences(), std::vector<void*>{table.row(2)});
        EXPECT_EQ(table.heard(), step.heard);
    }
}

TEST_F(DataView, ShowsScrollBarsInAllOfItsViews) {
    Table table({"a"}, 40);
    _patcherview* const second = show(new_patcher());
    const auto shown = [](DataViewComponent& v) {
        // Lays the view out again, as the scroll bar is shown or hidden in the course of that.
        v.resized();
        return v.getVertScrollBar()->isVisible();
    };
    DataViewComponent& first = table.show(view);
    EXPECT_TRUE(shown(first));
    // The first flag is the one for the vertical bar: 0 1 hides it, however many rows there are,
    // and 1 0 brings it back. It is kept with the table, so a view opened later follows it too.
    jdataview_setscrollvisible(table.data, 0, 1);
    EXPECT_FALSE(shown(first));
    DataViewComponent& other = table.show(second); // also in one that comes later
    EXPECT_FALSE(shown(other));
    jdataview_setscrollvisible(table.data, 1, 0);
    EXPECT_TRUE(shown(first));
    EXPECT_TRUE(shown(other));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
