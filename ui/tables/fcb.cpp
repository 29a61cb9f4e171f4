// "fcb": a grid of numbers, each of which can be edited, set and selected by itself.
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "system/mainthread.h"
#include "ui/tables/demonstrations.h"
#include "ui/tables/tableinbox.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/jdataview.h"
#include "zub/jpatcher.h"
#include "zub/outlet.h"
#include "zub/post.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <utility>
#include <vector>

namespace {

struct cell {
    double value = 0;
    bool selected = false;
};

struct fcb {
    _jbox box;
    _jdataview* table;
    outlet* out;
    // Has at least one row from fcb_new on, as column_count reads the first row to learn the width
    // of the whole grid.
    std::vector<std::vector<cell>>* rows; // of as many columns each. Row references begin with 1
};

zubclass* s_class;

// The table knows a row by its index plus one, so row 0 goes out as 1 and no row looks like null.
// cell_named and selected take the one off again.
void* reference_of(long row) {
    return (void*)(row + 1);
}

// Column 3 becomes "c 3". column_of depends on this form, a single character before the number.
symbol* column_name(long column) {
    char name[32];
    snprintf(name, sizeof name, "c %ld", column);
    return gensym(name);
}

long column_count(const fcb* x) {
    return (long)x->rows->front().size();
}

// Null for a place that the grid doesn't have.
cell* cell_at(const fcb* x, long row, long column) {
    // A negative index is turned down before the casts to size_t, which would make a huge number
    // of it.
    return row >= 0 && row < (long)x->rows->size() && column >= 0 && column < column_count(x)
               ? &(*x->rows)[(size_t)row][(size_t)column]
               : nullptr;
}

// Skips the first character and leaves the blank to strtol, so "c 7" gives 7. An empty name gives
// -1, which cell_at turns down.
long column_of(const symbol* name) {
    return *name->name ? strtol(name->name + 1, nullptr, 10) : -1;
}

cell* cell_named(const fcb* x, const symbol* column, void* row) {
    return cell_at(x, (long)row - 1, column_of(column));
}

// --- What the table asks

void getcelltext(fcb* x, symbol* column, void* row, char* text, long size) {
    // A cell that isn't there reads "0.00". The 0 becomes a double along with c->value, as %f
    // needs.
    const cell* const c = cell_named(x, column, row);
    snprintf(text, (size_t)size, "%.2f", c ? c->value : 0);
}

void setcellvalue(fcb* x, symbol* column, void* row, long count, atom* atoms) {
    cell* const c = cell_named(x, column, row);
    // A symbol or an empty edit leaves the old number in place.
    if (c && count > 0 && (atoms->type == ATYPE_FLOAT || atoms->type == ATYPE_LONG)) {
        c->value = atom_getfloat(atoms);
        jdataview_redrawrow(x->table, row); // with its decimals
    }
}

void rowcomponent(fcb*, symbol*, void*, long* kind, long*) {
    *kind = JCOLUMN_COMPONENT_TEXT;
}

// Answers a single 0 whatever the cell. The number itself reaches the table as text, through
// getcelltext.
void getcellvalue(fcb*, symbol*, void*, long* count, atom* atoms) {
    *count = 1;
    atom_setlong(atoms, 0);
}

void getcellcolor(fcb* x, symbol* column, void* row, long odd, _jrgba* color) {
    const cell* const c = cell_named(x, column, row);
    // Comes before the stripes, so a selected cell has the same grey in each row and column.
    if (c && c->selected) {
        *color = {0.67, 0.67, 0.67, 1};
        return;
    }
    // Odd columns lose 0.1 of red: with odd set, column 3 gets 0.9, 1, 1, and without it 0.7, 0.8,
    // 0.8.
    const double grey = odd ? 1 : 0.8;
    *color = {grey - (column_of(column) & 1 ? 0.1 : 0), grey, grey, 1};
}

void textcolor(fcb*, symbol*, void*, _jrgba* color) {
    *color = {0, 0, 0, 1}; // the cells are light, whatever the theme is
}

// Keeps at most one cell selected in the grid, whether the choice comes from the table or from a
// list message.
void select_cell(fcb* x, long row, long column) {
    cell* const chosen = cell_at(x, row, column);
    // A place outside the grid leaves the old selection alone, and a cell that is selected already
    // costs no redrawing.
    if (!chosen || chosen->selected)
        return;
    // The exchange clears the flag and tells whether it was set, so of these rows only one that
    // loses its selection is drawn again.
    for (long i = 0; i < (long)x->rows->size(); ++i)
        for (cell& each : (*x->rows)[(size_t)i])
            if (std::exchange(each.selected, false))
                jdataview_redrawrow(x->table, reference_of(i));
    chosen->selected = true;
    jdataview_redrawrow(x->table, reference_of(row));
}

// A choice made in the table changes the selection but sends nothing out; that is left to list.
void selected(fcb* x, symbol* column, void* row) {
    select_cell(x, (long)row - 1, column_of(column));
}

// --- Messages

void show_column(fcb* x, long column) {
    symbol* const name = column_name(column);
    _jcolumn* const c = jdataview_addcolumn(x->table, name, nullptr);
    jcolumn_setlabel(c, name);
    jcolumn_setsortable(c, 0);
    jcolumn_sethideable(c, 0);
    jcolumn_setdraggable(c, 0);
    // These names are looked up among the messages of the class, so they must stay the same as in
    // fcb_initclass.
    jcolumn_setvaluemsg(c, "setcellvalue"_sym, nullptr, nullptr);
    jcolumn_setcelltextcolormsg(c, "textcolor"_sym);
    jcolumn_setrowcomponentmsg(c, "rowcomponent"_sym);
}

void addrow(fcb* x) {
    // The new row takes its width from the first one, which keeps all rows equally long.
    x->rows->emplace_back((size_t)column_count(x));
    // The size has grown by now: an eleventh row has index 10 and reference 11.
    jdataview_addrow(x->table, reference_of((long)x->rows->size() - 1));
}

void addcolumn(fcb* x) {
    // Cells come before the column, so the table finds them when it asks about the new column.
    // From ten columns on, the new one is "c 10".
    for (auto& row : *x->rows)
        row.emplace_back();
    show_column(x, column_count(x) - 1);
}

// Takes row, column and value, with both places counted from 0. Fewer than three atoms do nothing,
// and further ones are ignored.
void setcell(fcb* x, symbol*, long count, atom* atoms) {
    if (count < 3)
        return;
    const long row = atom_getlong(atoms);
    if (cell* const c = cell_at(x, row, atom_getlong(atoms + 1))) {
        c->value = atom_getfloat(atoms + 2);
        jdataview_redrawrow(x->table, reference_of(row));
    }
}

// Two numbers ask for a cell: it is selected, and row, column and value go out. Other lengths are
// taken as setcell.
void list(fcb* x, symbol* selector, long count, atom* atoms) {
    if (count != 2)
        return setcell(x, selector, count, atoms);
    const long row = atom_getlong(atoms), column = atom_getlong(atoms + 1);
    const cell* const c = cell_at(x, row, column);
    if (!c)
        return;
    // The value is copied before anything is sent, because the patch may answer with addcolumn,
    // which can move the cells that c points into.
    atom answer[3];
    atom_setlong(answer, row);
    atom_setlong(answer + 1, column);
    atom_setfloat(answer + 2, c->value);
    select_cell(x, row, column);
    outlet_list(x->out, nullptr, 3, answer);
}

void setscroll(fcb* x, long vertical, long horizontal) {
    jdataview_setscrollvisible(x->table, vertical, horizontal);
    post("scroller call succeeded");
}

// Takes deleterow, deletecolumn and bang without effect. As the grid can't shrink, rows keeps its
// first row.
void nothing(fcb*) {
}

// --- Life

void fcb_free(fcb* x) {
    // Must come before jbox_free, while the box can still name its patcher.
    jpatcher_removeboxlistener(jbox_get_patcher(x), x);
    jbox_free(&x->box);
    if (x->table)
        object_free(std::exchange(x->table, nullptr));
    // The cells go after the table, whose questions are answered from them.
    delete x->rows;
}

void* fcb_new(symbol*, long count, atom* atoms) {
    constexpr long size = 10;
    auto* const x = facebox_new<fcb>(s_class, count, atoms);
    if (!x)
        return nullptr;
    x->out = outlet_new(x, nullptr);
    // The cells exist before the table gets its columns and rows, so each reference handed over
    // has a cell behind it.
    x->rows = new std::vector<std::vector<cell>>(size, std::vector<cell>(size));
    // The numbers make a multiplication table that starts at 20: row 3, column 4 holds 32, and the
    // last cell holds 101.
    for (long i = 0; i < size; ++i)
        for (long j = 0; j < size; ++j)
            cell_at(x, i, j)->value = (double)(20 + i * j);
    x->table = jdataview_new();
    // Makes this box the one that the table sends getcelltext, selected and the other messages to.
    jdataview_setclient(x->table, x);
    jdataview_setcustomselectcolor(x->table, 1);
    jdataview_setborderthickness(x->table, 1);
    for (long i = 0; i < size; ++i)
        show_column(x, i);
    for (long i = 0; i < size; ++i)
        jdataview_addrow(x->table, reference_of(i));
    facebox_ready(x, count, atoms);
    jpatcher_addboxlistener(jbox_get_patcher(x), x);
    return x;
}

} // namespace

void fcb_initclass() {
    zubclass* const c = boxclass_new<fcb>("fcb", fcb_new, fcb_free, "0. 0. 200. 200.");
    // Messages from patches that touch the grid or the table go through on_mainthread. Those that
    // the table sends are entered as plain methods, without argument types.
    class_addmessages(c, {
                             {"getcelltext", (method)getcelltext},
                             {"setcellvalue", (method)setcellvalue},
                             {"getcellvalue", (method)getcellvalue},
                             {"getcellcolor", (method)getcellcolor},
                             {"textcolor", (method)textcolor},
                             {"rowcomponent", (method)rowcomponent},
                             {"selected", (method)selected},
                             {"newpatcherview", (method)show_table<fcb>},
                             {"freepatcherview", (method)hide_table<fcb>},
                             {"notify", (method)jbox_notify},
                             {"addrow", on_mainthread<addrow>, {}},
                             {"addcolumn", on_mainthread<addcolumn>, {}},
                             {"setcell", on_mainthread<setcell>, {ATYPE_GIMME}},
                             {"list", on_mainthread<list>, {ATYPE_GIMME}},
                             {"setscroll", on_mainthread<setscroll>, {ATYPE_LONG, ATYPE_LONG}},
                             {"deleterow", (method)nothing, {}},
                             {"deletecolumn", (method)nothing, {}},
                             {"bang", (method)nothing, {}},
                         });
    s_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
