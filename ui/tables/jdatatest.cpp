// "jdatatest": a table with two sections and every kind of column.
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "system/mainthread.h"
#include "ui/tables/demonstrations.h"
#include "ui/tables/tableinbox.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/jdataview.h"
#include "zub/jpatcher.h"
#include "zub/patcherview.h"
#include "zub/post.h"

#include <algorithm>
#include <cstdio>
#include <utility>
#include <vector>

namespace {

struct jdatatest {
    _jbox box;
    _jdataview* table;
    long rows;                       // the last one that was added
    const jdataview_sortdata* sorts; // while it is sorted
};

zubclass* s_class;
// Of all tables.
std::vector<char>& s_checked = *new std::vector<char>(5); // by row reference
// Like s_checked, these are shared by all boxes of this class, so a slider moved in one table
// changes the value that the others report.
long s_first, s_third;                                    // the values of column five
// Flipped by getcelleditable at each question about row 2, whichever table asks.
long s_editable;

// Rows 1 to 4, which build makes, stand for themselves. Others count as 0, so row 7 is shown as 0.
long shown_row(void* row) {
    return (long)row >= 1 && (long)row <= 4 ? (long)row : 0;
}

// --- What the table asks

void getcelltext(jdatatest*, symbol* column, void* row, char* text, long size) {
    const long shown = shown_row(row);
    // Row 3 reads "6" in column two, "1--3" in column one and "3--3" in column three. Other
    // columns, added ones included, read "0--3".
    if (column == "two"_sym)
        snprintf(text, (size_t)size, "%d", (int)(2 * shown));
    else
        snprintf(text, (size_t)size, "%d--%d",
                 column == "one"_sym     ? 1
                 : column == "three"_sym ? 3
                                         : 0,
                 (int)shown);
}

void getcellvalue(jdatatest*, symbol* column, void* row, long* count, atom* atoms) {
    // Unsigned, so that one comparison with the size also turns down a negative reference.
    const auto reference = (size_t)row;
    *count = 1;
    // Column two gives the number that getcelltext prints, and column four the stored check mark.
    // The remaining columns share the values of column five: s_first in row 1, s_third in row 3
    // and 0 elsewhere.
    atom_setlong(atoms, column == "two"_sym ? 2 * shown_row(row)
                        : column == "four"_sym
                            ? (reference < s_checked.size() ? s_checked[reference] : 0)
                        : reference == 1 ? s_first
                        : reference == 3 ? s_third
                                         : 0);
}

// Stores 0 or 1 for a click in column four, and getcellvalue hands it back. A row past the end of
// the vector is ignored.
void check4(jdatatest*, symbol*, void* row, long count, atom* atoms) {
    if (count > 0 && (size_t)row < s_checked.size())
        s_checked[(size_t)row] = atom_getlong(atoms) != 0;
}

// The row number itself serves as the kind, so the order of the rows matters: row 3 gets kind 3,
// and a row after the fourth gets 0.
void rowcomp5(jdatatest*, symbol*, void* row, long* kind, long* options) {
    *kind = shown_row(row); // a check box, a text, a slider and a colour
    *options = 0;
}

// Rows 1 and 3 keep what was entered, for getcellvalue to return. Other rows only post their
// reference, in hexadecimal: row 10 shows as "a". A call without atoms counts as 0.
void value5(jdatatest*, symbol*, void* row, long count, atom* atoms) {
    const long value = count > 0 ? atom_getlong(atoms) : 0;
    if ((long)row == 3) {
        post("row three value5");
        s_third = value;
    } else if ((long)row == 1) {
        post("row one value5");
        s_first = value;
    } else {
        post("some other value row %lx", (long)row);
    }
}

void paint3(jdatatest*, void* view, symbol*, void*, long, long, double width, double height) {
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    constexpr double inset = 5;
    // The far edges of the inset box: a cell of 100 by 20 has them at 95 and 15, around a
    // rectangle of 90 by 10 whose corners the two lines join.
    const double right = width - inset, bottom = height - inset;
    jgraphics_set_source_rgb(g, 0.9, 0.9, 0.9);
    jgraphics_rectangle_fill_fast(g, inset, inset, width - 2 * inset, height - 2 * inset);
    // The colour stays set until it is changed, so black must come after the grey rectangle and
    // before the lines.
    jgraphics_set_source_rgb(g, 0, 0, 0);
    jgraphics_set_line_width(g, 1);
    jgraphics_line_draw_fast(g, inset, inset, right, bottom);
    jgraphics_line_draw_fast(g, inset, bottom, right, inset);
}

void sortdata(jdatatest* x, symbol*, const jdataview_sortdata* data) {
    // Only the pointer is kept, so the table's data must last as long as sort3 may read the
    // direction from it.
    x->sorts = data;
}

// Compares the row references as numbers and answers whether a goes before b. For rows 2 and 3
// that is 1 with direction 1 or without sort data, and 0 with another direction. Equal rows give 0
// both ways, as a strict order needs.
long sort3(jdatatest* x, void* a, void* b) {
    return x->sorts && x->sorts->direction != 1 ? (long)a > (long)b : (long)a < (long)b;
}

void getcellcolor(jdatatest*, symbol* column, void*, long odd, _jrgba* color) {
    // One colour in two strengths for each entry, the second for rows with odd set.
    static const _jrgba colors[][2] = {
        // Over the table's own, so that texts stay readable in every theme.
        {{0.3, 0.5, 1, 0.15}, {0.3, 0.5, 1, 0.25}},
        {{0.3, 0.9, 0.4, 0.15}, {0.3, 0.9, 0.4, 0.25}},
        {{1, 0.6, 0.2, 0.15}, {1, 0.6, 0.2, 0.25}},
        {{0.6, 0.6, 0.6, 0.1}, {0.6, 0.6, 0.6, 0.2}},
    };
    // Columns four and five and those added later share the last entry. Column two with odd set
    // gets the green at 0.25.
    const int index = column == "one"_sym     ? 0
                      : column == "two"_sym   ? 1
                      : column == "three"_sym ? 2
                                              : 3;
    *color = colors[index][odd != 0];
}

// Row 2 changes its answer each time: the first question gives 1, the next 0. Asking is therefore
// not free of effect, and an extra call shifts what the user gets. Other rows can be edited at any
// time.
long getcelleditable(jdatatest*, symbol*, void* row) {
    return (long)row == 2 ? s_editable = !s_editable : 1;
}

// --- Columns

_jcolumn* add_column(jdatatest* x, symbol* name, const char* label) {
    // The name is what the callbacks compare and what messages look up; the label is just shown.
    // So the column headed "checked?" is still "four".
    _jcolumn* const c = jdataview_addcolumn(x->table, name, nullptr);
    jcolumn_setlabel(c, gensym(label));
    return c;
}

void build(jdatatest* x) {
    x->table = jdataview_new();
    // Comes before the columns and rows, so that questions about them have a box to go to.
    jdataview_setclient(x->table, x);
    jdataview_setcolumnheaderheight(x->table, 40);
    add_column(x, "one"_sym, "one");
    _jcolumn* const two = add_column(x, "two"_sym, "two");
    jcolumn_setnumeric(two, 1);
    jcolumn_setinitiallysorted(two, 1);
    _jcolumn* const three = add_column(x, "three"_sym, "three");
    // Here and below, columns get names of messages, which must match the entries in
    // jdatatest_initclass.
    jcolumn_setcustompaint(three, "paint3"_sym);
    jcolumn_setsortable(three, 0);
    jcolumn_sethideable(three, 1);
    jcolumn_setcheckbox(add_column(x, "four"_sym, "checked?"), "check4"_sym);
    _jcolumn* const five = add_column(x, "five"_sym, "five");
    jcolumn_setrowcomponentmsg(five, "rowcomp5"_sym);
    jcolumn_setvaluemsg(five, "value5"_sym, nullptr, nullptr);
    jcolumn_setdraggable(five, 0);
    // Runs on through both sections, since references are unique in the whole table and not per
    // section.
    long row = 1;
    for (const char* name : {"section one", "section two"}) {
        _jdvsection* const section = jdataview_newsection(x->table, name, nullptr, nullptr, 1, 1);
        // The end is fixed when the loop starts: section one gets rows 1 and 2 (end 3), section
        // two gets 3 and 4 (end 5).
        for (const long end = row + 2; row < end; ++row)
            jdataview_addrowtosection(x->table, section, (void*)row);
    }
}

void addcolumn(jdatatest* x, symbol*, long count, atom* atoms) {
    char number[32];
    // With the five columns of build in place, the next one is named "col 6".
    snprintf(number, sizeof number, "col %d", (int)jdataview_getnumcolumns(x->table) + 1);
    symbol *name = gensym(number), *label = name, *before = nullptr;
    // Defaults for what the message leaves out. Its arguments are name, label, width, least width,
    // greatest width and the column to go before, in that order.
    int64_t width = 100, least = 50, most = 200;
    atom_arg_getsym(&name, 0, count, atoms);
    atom_arg_getsym(&label, 1, count, atoms);
    atom_arg_getlong(&width, 2, count, atoms);
    atom_arg_getlong(&least, 3, count, atoms);
    atom_arg_getlong(&most, 4, count, atoms);
    atom_arg_getsym(&before, 5, count, atoms);
    // Added hidden and made visible last, so that it doesn't appear with a wrong label or width
    // first.
    _jcolumn* const c = jdataview_addcolumn_hidden(x->table, name, before);
    if (!c)
        return;
    jcolumn_setlabel(c, label);
    // The limits are set before the width, so the width meets those of the message and not the
    // ones a new column starts with.
    jcolumn_setmaxwidth(c, most);
    jcolumn_setminwidth(c, least);
    jcolumn_setwidth(c, width);
    jcolumn_setvisible(c, 1);
}

// Makes one message handler out of each column setter. The setter is a template argument, so that
// the handler has just the parameters that a message brings. An unknown column name is ignored.
template <void (*set)(_jcolumn*, long)> void setcolumn(jdatatest* x, symbol* name, long value) {
    if (_jcolumn* const c = jdataview_getnamedcolumn(x->table, name))
        set(c, value);
}

// Stands in as the setter for setcolumnresizable: the message is accepted and changes nothing.
void leave_column(_jcolumn*, long) {
}

void deletecolumn(jdatatest* x, symbol* name) {
    if (_jcolumn* const c = jdataview_getnamedcolumn(x->table, name))
        jdataview_deletecolumn(x->table, c);
}

void colname(jdatatest* x) {
    if (_jcolumn* const c = jdataview_getnamedcolumn(x->table, "three"_sym)) {
        // Only the label changes. The column is still called "three", so a second colname finds it
        // again.
        jcolumn_setlabel(c, "oof!"_sym);
        jcolumn_update(c, "three"_sym);
    }
}

// --- Other messages

void addrow(jdatatest* x) {
    ++x->rows;
    // Makes room for the new reference before the table can ask about it: row 7 needs 8 entries.
    // The maximum keeps a table with few rows from cutting off the marks of a longer one.
    s_checked.resize(std::max(s_checked.size(), (size_t)x->rows + 1));
    jdataview_addrow(x->table, (void*)x->rows);
}

void bang(jdatatest*) {
    post("test");
}

void editcell(jdatatest* x, symbol* column, long row) {
    // The number is used as the row reference, so 1 means the first row of section one.
    jdataview_editcell(x->table, column, (void*)row);
}

void scrollstuff(jdatatest* x) {
    // Both functions have the same signature, which lets one loop report both bars.
    const std::pair<const char*, decltype(&jdataview_gethorizscrollvalues)> bars[] = {
        {"horiz", jdataview_gethorizscrollvalues}, {"vert", jdataview_getvertscrollvalues}};
    for (const auto& [name, get] : bars) {
        double start = 0, end = 0, visiblestart = 0, visiblesize = 0;
        get(x->table, &start, &end, &visiblestart, &visiblesize);
        post("%s %.2f %.2f %.2f %.2f", name, start, end, visiblestart, visiblesize);
    }
}

// The setters want the visible size along with the start, so it is read first and passed back
// unchanged. The horizontal value comes first here, unlike in the setscroll of "fcb".
void setscroll(jdatatest* x, double horizontal, double vertical) {
    double start = 0, end = 0, visiblestart = 0, visiblesize = 0;
    jdataview_gethorizscrollvalues(x->table, &start, &end, &visiblestart, &visiblesize);
    jdataview_sethorizscrollvalues(x->table, horizontal, visiblesize);
    jdataview_getvertscrollvalues(x->table, &start, &end, &visiblestart, &visiblesize);
    jdataview_setvertscrollvalues(x->table, vertical, visiblesize);
}

long key(jdatatest*) {
    post("key!");
    return 0;
}

void boxmouseenter(jdatatest*, void* box) {
    post("boxmouseenter %lx", (long)box);
}

void boxmousemove(jdatatest*, void* box) {
    post("boxmousemove %lx", (long)box);
}

void boxmouseleave(jdatatest*, void* box) {
    post("boxmouseleave %lx", (long)box);
}

// --- Life

void jdatatest_free(jdatatest* x) {
    // Needs the patcher of the box, so it comes before jbox_free. The check marks and the values
    // of column five stay, as other tables use them.
    jpatcher_removeboxlistener(jbox_get_patcher(x), x);
    jbox_free(&x->box);
    if (x->table)
        object_free(std::exchange(x->table, nullptr));
}

void* jdatatest_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<jdatatest>(s_class, count, atoms);
    if (!x)
        return nullptr;
    x->rows = 3;
    // The table is complete before the box is declared ready and starts to listen to its patcher.
    build(x);
    facebox_ready(x, count, atoms);
    jpatcher_addboxlistener(jbox_get_patcher(x), x);
    return x;
}

} // namespace

extern "C" void jdatatest_initclass() {
    // A second call ends here. That covers "fcb" as well, whose own function has no such check.
    if (s_class)
        return;
    zubclass* const c =
        boxclass_new<jdatatest>("jdatatest", jdatatest_new, jdatatest_free, "0. 0. 320. 240.");
    // The rows without argument types are called by the table and the views. The typed ones come
    // from patches, and those that touch the table go through on_mainthread.
    const messagerow messages[] = {
        {"getcelltext", (method)getcelltext},
        {"getcellvalue", (method)getcellvalue},
        {"getcellcolor", (method)getcellcolor},
        {"getcelleditable", (method)getcelleditable},
        {"check4", (method)check4},
        {"rowcomp5", (method)rowcomp5},
        {"value5", (method)value5},
        {"paint3", (method)paint3},
        {"sortdata", (method)sortdata},
        {"sort3", (method)sort3},
        {"key", (method)key},
        {"boxmouseenter", (method)boxmouseenter},
        {"boxmousemove", (method)boxmousemove},
        {"boxmouseleave", (method)boxmouseleave},
        {"newpatcherview", (method)show_table<jdatatest>},
        {"freepatcherview", (method)hide_table<jdatatest>},
        {"notify", (method)jbox_notify},
        {"addcolumn", on_mainthread<addcolumn>, {ATYPE_GIMME}},
        {"addrow", on_mainthread<addrow>, {}},
        {"bang", (method)bang, {}},
        {"colname", on_mainthread<colname>, {}},
        {"deletecolumn", on_mainthread<deletecolumn>, {ATYPE_SYM}},
        {"setcolumnvisible", on_mainthread<setcolumn<jcolumn_setvisible>>, {ATYPE_SYM, ATYPE_LONG}},
        {"setcolumndraggable",
         on_mainthread<setcolumn<jcolumn_setdraggable>>,
         {ATYPE_SYM, ATYPE_LONG}},
        {"setcolumnsortable",
         on_mainthread<setcolumn<jcolumn_setsortable>>,
         {ATYPE_SYM, ATYPE_LONG}},
        {"setcolumnhideable",
         on_mainthread<setcolumn<jcolumn_sethideable>>,
         {ATYPE_SYM, ATYPE_LONG}},
        {"setcolumnwidth", on_mainthread<setcolumn<jcolumn_setwidth>>, {ATYPE_SYM, ATYPE_LONG}},
        {"setcolumnresizable", on_mainthread<setcolumn<leave_column>>, {ATYPE_SYM, ATYPE_LONG}},
        {"editcell", on_mainthread<editcell>, {ATYPE_SYM, ATYPE_LONG}},
        {"scrollstuff", on_mainthread<scrollstuff>, {}},
        {"setscroll", on_mainthread<setscroll>, {ATYPE_FLOAT, ATYPE_FLOAT}},
    };
    class_addmessages(c, messages);
    s_class = c;
    class_register("box"_sym, c);
    fcb_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
