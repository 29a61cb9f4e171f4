// Selecting, editing and enabling cells, and finding rows by typing.
#include "kernel/object/symbol_literal.h"
#include "ui/tables/DataViewComponent.h"
#include "ui/tables/jdataview.h"
#include "zub/atom.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstring>

// --- Selecting

void jdataview_selectcell(_jdataview* x, symbol* column, void* row) {
    // Without a column the id is -1, the same id that enable() uses for a whole row.
    _celldesc cell{0, column ? jdataview_colname2id(x, column) : -1, nullptr};
    if (!jdataview_findrow(x, row, &cell.row, &cell.section))
        return;
    // What hears of the notification may free the table. The weak reference is null then, and x
    // must not be touched any more.
    const juce::WeakReference<dataview_parts> there(x->parts);
    jdataview_notifycomponents(x, "selectcell"_sym, &cell);
    if (there)
        jdataview_selected(x, column, row);
}

void jdataview_selectcellinview(_jdataview* x, void* patcherview, symbol* column, void* row) {
    const juce::WeakReference<dataview_parts> there(x->parts);
    long index;
    _jdvsection* section;
    // index and section hold something only once jdataview_findrow has succeeded. Without a view
    // or a row this step is left out; jdataview_selectcell below looks the row up for itself.
    if (DataViewComponent* const view = jdataview_getview(x, patcherview);
        view && jdataview_findrow(x, row, &index, &section))
        view->getListBox()->selectRowInSection(section, (int)index, false, true);
    if (there)
        jdataview_selectcell(x, column, row);
}

void jdataview_selectnone(_jdataview* x) {
    if (DataViewComponent* const view = jdataview_firstview(x))
        view->deselect();
}

long jdataview_has_selection(_jdataview* x) {
    return jdataview_selectedrowcount(x) > 0;
}

long jdataview_selectedrowcountforview(_jdataview* x, void* patcherview) {
    DataViewComponent* const view = jdataview_getview(x, patcherview);
    return view ? view->selectedRowCount() : 0;
}

long jdataview_selectedrowcount(_jdataview* x) {
    return jdataview_selectedrowcountforview(x, nullptr);
}

void** jdataview_getselectedrows(_jdataview* x) {
    return jdataview_getselectedrowsforview(x, nullptr);
}

// The array of rows ends with a null and belongs to this function, which frees it whether or not
// the table outlives the deletion.
void jdataview_deleteselectedrowsforview(_jdataview* x, void* patcherview) {
    void** const rows = jdataview_getselectedrowsforview(x, patcherview);
    if (!rows)
        return;
    long count = 0;
    // {a, b, null} gives a count of 2.
    while (rows[count])
        ++count;
    const juce::WeakReference<dataview_parts> there(x->parts);
    jdataview_deleterows(x, count, rows);
    sysmem_freeptr(rows);
    // The view is looked up only now, as the deletion may have taken it or the whole table away.
    if (DataViewComponent* const view = there ? jdataview_getview(x, patcherview) : nullptr)
        view->deselect();
}

void jdataview_deleteselectedrows(_jdataview* x) {
    jdataview_deleteselectedrowsforview(x, nullptr);
}

// --- Editing

// The row is looked up when its time has come: it may have moved, or gone.
static void edit_cell(_jdataview* x, symbol* column, long, const atom* arguments) {
    _celldesc cell{0, jdataview_colname2id(x, column), nullptr};
    if (jdataview_findrow(x, (void*)arguments[0].value.as_long, &cell.row, &cell.section))
        jdataview_notifycomponents(x, "editcell"_sym, &cell);
}

void jdataview_editcell(_jdataview* x, symbol* column, void* row) {
    atom argument;
    // The row travels as a number in the atom. edit_cell turns it back into a pointer and only
    // hands it to jdataview_findrow, so a row that has gone by then does nothing.
    atom_setlong(&argument, (long)row);
    schedule_defer(x, (method)edit_cell, 300, column, 1, &argument);
}

// Cells that come into sight later are like those that are there.
bool jdataview_isenabled(const _jdataview* x, void* row, long column) {
    // What is set for a cell wins over what is set for its row, and without either the cell is
    // enabled. With {row, -1} off and {row, 2} on, column 2 is enabled and the others are not.
    const auto& known = x->parts->enabled;
    auto found = known.find({row, column});
    if (found == known.end())
        found = known.find({row, -1});
    return found == known.end() || found->second;
}

static void enable(_jdataview* x, long column, void* row, long on, symbol* message,
                   symbol* refresh) {
    _celldesc_enable cell{{0, column, nullptr}, on != 0};
    if (!jdataview_findrow(x, row, &cell.row, &cell.section))
        return;
    // Settings of single cells win in jdataview_isenabled, so those of this row must go first.
    // Otherwise a cell that was disabled earlier would stay so after its whole row is enabled.
    if (column < 0)
        jdataview_forgetenabled(x, 1, &row);
    // Stored before the views are told, so that one that asks jdataview_isenabled during the
    // notification gets the new answer.
    x->parts->enabled[{row, column}] = on != 0;
    const juce::WeakReference<dataview_parts> there(x->parts);
    jdataview_notifycomponents(x, message, &cell);
    if (there)
        jdataview_notifycomponents(x, refresh, column < 0 ? &cell : nullptr);
}

void jdataview_enablerow(_jdataview* x, void* row, long on) {
    enable(x, -1, row, on, "rowenabled"_sym, "rowchanged"_sym);
}

void jdataview_enablecell(_jdataview* x, symbol* column, void* row, long on) {
    const long id = jdataview_colname2id(x, column);
    // A negative id must not get through: enable() would take it for the whole row.
    if (id >= 0)
        enable(x, id, row, on, "cellenabled"_sym, "cellschanged"_sym);
}

long jdataview_iscelltextselected(_jdataview* x, long forpaste) {
    DataViewComponent* const view = jdataview_firstview(x);
    return view && view->enableCellTextMenu(forpaste != 0);
}

void jdataview_cellcut(_jdataview* x) {
    if (DataViewComponent* const view = jdataview_firstview(x))
        view->cellCut();
}

void jdataview_cellcopy(_jdataview* x) {
    if (DataViewComponent* const view = jdataview_firstview(x))
        view->cellCopy();
}

void jdataview_cellpaste(_jdataview* x) {
    if (DataViewComponent* const view = jdataview_firstview(x))
        view->cellPaste();
}

// --- Finding a row by typing

using entry = dataview_navigation::entry;

// The rows that can be seen, sorted by the start of their text. Null when the table went meanwhile.
static std::unique_ptr<dataview_navigation> collect(_jdataview* x) {
    auto result = std::make_unique<dataview_navigation>();
    const juce::WeakReference<dataview_parts> there(x->parts);
    // The rows are copied out first, because fetching a text can run code that changes the
    // sections. Rows of closed sections are left out.
    std::vector<void*> rows;
    for (const auto& section : x->parts->sections)
        for (long i = 0; section->open && i < indexmap_getsize(section->rows); ++i)
            rows.push_back(indexmap_datafromindex(section->rows, i));
    for (void* const row : rows) {
        char text[512] = "";
        // Checked anew for each row, as fetching the text before may have taken the table or the
        // search column. Without a search column the text stays empty.
        if (there && x->searchcolumn)
            jdataview_getcelltext(x, x->searchcolumn->name, row, text, sizeof(text));
        if (!there)
            return nullptr;
        // jdataview_keynavigate does the same to the typed text, so case makes no difference.
        upper_string(text);
        entry& e = result->entries.emplace_back();
        strncpy(e.text, text, sizeof(e.text) - 1);
        // strncpy writes no zero when the text fills the field.
        e.text[sizeof(e.text) - 1] = 0;
        e.row = row;
    }
    // nearest() relies on this order. Rows with equal text stay as they stand in the table, so the
    // upper one is found first.
    std::stable_sort(result->entries.begin(), result->entries.end(),
                     [](const entry& a, const entry& b) { return strcmp(a.text, b.text) < 0; });
    return result;
}

// The first of the entries that begin with as much of the typed text as any does. When none begins
// with its first character, the one behind the place where the text would stand.
static void* nearest(const std::vector<entry>& entries, const char* typed) {
    // With APPLE, BANANA, BLUE and CHERRY, typing BLA takes BANANA for one character, then BLUE
    // for two, and stops at CHERRY, which agrees in none. The answer is BLUE.
    const entry* best = nullptr;
    size_t length = 0; // of what agrees
    for (const entry& e : entries) {
        size_t i = 0;
        while (typed[i] && typed[i] == e.text[i])
            ++i;
        // Only a longer agreement replaces the best, so among equals the first one stays.
        if (i > length) {
            best = &e;
            length = i;
        } else if (i < length) {
            break; // they are sorted: no later one agrees better
        } else if (!best && &e != &entries.front() && strncmp((&e)[-1].text, typed, 1) <= 0 &&
                   strncmp(typed, e.text, 1) <= 0) {
            // Nothing agrees so far, and the first character lies between those of two neighbours:
            // D between CAT and EGG gives EGG. Before the first entry or behind the last there is
            // no such pair, and the answer is null.
            best = &e;
        }
    }
    return best ? best->row : nullptr;
}

long jdataview_keynavigate(_jdataview* x, const char* typed) {
    if (!x->searchcolumn)
        return 0;
    // Empty text ends the search and drops the collected rows, so the next one starts with the
    // rows and texts of that time.
    if (!typed || !*typed) {
        x->parts->navigation.reset();
        return 0;
    }
    // Collected at the first key and kept for the following ones, so that not each key fetches the
    // text of all rows.
    if (!x->parts->navigation) {
        auto made = collect(x);
        // Null means that the table has gone, so x->parts can't be used either.
        if (!made)
            return 0;
        x->parts->navigation = std::move(made);
    }
    // At most 63 characters are taken; the last byte stays zero from the start.
    char text[64] = "";
    strncpy(text, typed, sizeof(text) - 1);
    upper_string(text);
    void* const row = nearest(x->parts->navigation->entries, text);
    // Read again, since collecting may have run code that took the search column away.
    symbol* const column = x->searchcolumn ? x->searchcolumn->name : nullptr;
    long index;
    _jdvsection* section;
    if (!row || !column || !jdataview_findrow(x, row, &index, &section)) // it may have gone
        return 0;
    const juce::WeakReference<dataview_parts> there(x->parts);
    jdataview_forcecellvisible(x, column, row);
    if (there)
        jdataview_selectcell(x, column, row);
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
