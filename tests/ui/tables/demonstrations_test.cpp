// The boxes that show how tables and trees are used.
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "tests/view/support/view.h"
#include "ui/tables/DataTreeComponent.h"
#include "ui/tables/jdatatree.h"
#include "zub/jdataview.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <climits>

namespace {

class Demonstrations : public ViewTest {
protected:
    // The answer is dropped by the null at the end, so what a message did has to be read back with
    // text() or heard at an outlet.
    static void send(_jbox* box, const char* message, std::vector<atom> arguments) {
        object_method_typed(box, gensym(message), (long)arguments.size(), arguments.data(),
                            nullptr);
    }
    // The row travels as a plain number in a pointer argument. The box is told the size of the
    // buffer and has to end its text within those 100 bytes.
    static std::string text(_jbox* box, const char* column, long row) {
        char cell[100];
        object_method(box, "getcelltext"_sym, gensym(column), (void*)row, cell, (long)sizeof cell);
        return cell;
    }
};

} // namespace

TEST_F(Demonstrations, KeepAGridOfNumbers) {
    _jbox* const grid = new_box(new_patcher(), "fcb", "{}");
    EXPECT_EQ(text(grid, "c 2", 3), "24.00");
    // setcell and list count rows and columns from 0 and take the row first, while getcelltext
    // counts rows from 1. So 2 3 is row 3 of column "c 3", and 10 10 below is row 11 of "c 10".
    send(grid, "setcell", {long_atom(2), long_atom(3), float_atom(7.5)});
    EXPECT_EQ(text(grid, "c 3", 3), "7.50");
    // No result is checked here: the loop passes if none of these places brings the box down.
    // LONG_MAX is the sharpest one, as the step from an index to a row number adds 1 and would
    // overflow.
    for (const long far : {-1L, 10L, LONG_MAX, LONG_MIN}) {
        send(grid, "setcell", {long_atom(far), long_atom(0), long_atom(1)});
        send(grid, "list", {long_atom(0), long_atom(far), long_atom(1)});
        send(grid, "list", {long_atom(far), long_atom(far)});
    }
    send(grid, "addrow", {});
    send(grid, "addcolumn", {});
    send(grid, "list", {long_atom(10), long_atom(10), long_atom(5)});
    EXPECT_EQ(text(grid, "c 10", 11), "5.00");

    elsewhere([&] { send(grid, "setcell", {long_atom(0), long_atom(0), long_atom(9)}); });
    EXPECT_EQ(text(grid, "c 0", 1), "20.00"); // as long as the main thread may be painting
    // Carries out the change that has waited since the other thread sent it.
    sched_dequeue();
    EXPECT_EQ(text(grid, "c 0", 1), "9.00");

    receiver* const listener = receiver_new("grid");
    outlet_add(grid->header.outlets, listener);
    // Two numbers ask where three set: the answer leaves by the outlet, with the 7.5 from above.
    // The listener is taken off before it is freed, or the outlet would keep a dead pointer.
    send(grid, "list", {long_atom(2), long_atom(3)});
    EXPECT_EQ(::heard(), "grid: list 2 3 7.5");
    outlet_rm(grid->header.outlets, listener);
    freeobject(listener);
}

TEST_F(Demonstrations, ShowEveryKindOfColumn) {
    _jbox* const box = new_box(new_patcher(), "jdatatest", "{}");
    EXPECT_EQ(text(box, "one", 2), "1--2");
    EXPECT_EQ(text(box, "two", 2), "4");
    EXPECT_EQ(text(box, "five", 9), "0--0");
    atom on = long_atom(1);
    for (const long row : {1L, 4L, 5L, 1000L, -1L}) // most of which have no check box
        object_method(box, "check4"_sym, "four"_sym, (void*)row, 1L, &on);
    for (int i = 0; i < 10; ++i)
        send(box, "addrow", {});
    send(box, "addcolumn", {symbol_atom("six"), symbol_atom("Six"), long_atom(80)});
    send(box, "setcolumnwidth", {symbol_atom("nothing"), long_atom(80)});
    send(box, "deletecolumn", {symbol_atom("one")});
    send(box, "colname", {});
    const _patcherview* const view = show((_jpatcher*)box->patcher);
    send(box, "scrollstuff", {});
    send(box, "setscroll", {float_atom(1), float_atom(1)});
    paint((_patcherview*)view);
}

TEST_F(Demonstrations, FreeTheItemsOfATreeWithItsView) {
    const TestFolder files;
    files.write("more/verse.txt", "");
    path_setdefault(files.id(), 0);
    _jpatcher* const patcher = new_patcher();
    _jbox* const box = new_box(patcher, "jdatatreetest", R"({"patching_rect": [0, 0, 200, 200]})");
    _patcherview* const first = show(patcher);
    _patcherview* const second = show(patcher);
    const auto tree_in = [&](_patcherview* view) {
        juce::Component* shown = nullptr;
        object_method(view, "getcontainedcomponent"_sym, box, &shown);
        return dynamic_cast<DataTreeComponent*>(shown);
    };
    juce::TreeViewItem* const root = tree_in(first)->getRootItem();
    ASSERT_TRUE(root);
    EXPECT_EQ(root->getNumSubItems(), 0); // as long as it is closed
    root->setOpen(true);
    // The one item is the folder "more"; verse.txt lies a level deeper and doesn't count.
    EXPECT_EQ(root->getNumSubItems(), 1);
    paint(first);
    // Empties the log, so that the message looked for below can't be an earlier one.
    posted();
    object_free(second);
    EXPECT_NE(posted().find("jdatatreetest: free called for "), std::string::npos);
    paint(first);
    // The view outlives the box here, so painting it again must not reach for the tree.
    object_free(box); // with the tree
    paint(first);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
