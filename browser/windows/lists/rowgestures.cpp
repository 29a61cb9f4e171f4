/*
 * Turns what a controller supplies for its rows into a popup menu, a drag text or atoms, and atoms
 * back into rows. Nothing is kept between calls.
 */
#include "browser/windows/lists/rowgestures.h"

#include "browser/windows/lists/ask.h"
#include "ui/menus/popupmenu.h"
#include "zub/atom.h"
#include "zub/jdrag.h"
#include "zub/sysmem.h"

int choose_item(long count, symbol** items) {
    DarkStylePopupMenu menu;
    // Ids are the index plus 1, because 0 means that nothing was chosen.
    for (long i = 0; i < count && items; ++i)
        menu.addItem((int)i + 1, juce::String::fromUTF8(items[i] ? items[i]->name : ""));
    if (items)
        sysmem_freeptr(items);
    return menu.getNumItems() ? menu.show() : 0;
}

juce::String drag_of_rows(const juce::SparseSet<int>& rows,
                          const std::function<object*(int)>& get) {
    _jdrag* drag = nullptr;
    for (int i = 0; i < rows.size(); ++i)
        if (object* const dragged = get(rows[i])) {
            // Made at the first object, so rows without any give an empty text.
            if (!drag)
                drag = jdrag_new();
            jdrag_addsource(drag, dragged, nullptr);
        }
    return drag ? juce::String::fromUTF8(jdrag_tostring(drag)) : juce::String();
}

long give_rows(const juce::SparseSet<int>& rows, long* count, atom** atoms) {
    return give_list(rows.size(), count, atoms, [&rows](atom* a) {
        for (int i = 0; i < rows.size(); ++i)
            atom_setlong(a + i, rows[i]);
    });
}

juce::SparseSet<int> rows_named(long count, const atom* atoms) {
    juce::SparseSet<int> rows;
    // Negative rows are skipped, and so is INT_MAX, as the end of the range, row + 1, must fit an
    // int.
    for (long i = 0; i < count; ++i)
        if (const long row = atom_getlong(atoms + i); row >= 0 && row < INT_MAX)
            rows.addRange({(int)row, (int)row + 1});
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
