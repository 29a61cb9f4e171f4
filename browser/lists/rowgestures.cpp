/*
 * Shows symbols in a popup menu to pick from, and packs the objects behind list rows into the text
 * of one drag.
 */
#include "browser/lists/rowgestures.h"

#include "ui/menus/popupmenu.h"
#include "zub/jdrag.h"
#include "zub/sysmem.h"

int choose_item(long count, symbol** items) {
    DarkStylePopupMenu menu;
    for (long i = 0; i < count && items; ++i)
        menu.addItem((int)i + 1, juce::String::fromUTF8(items[i] ? items[i]->name : ""));
    // The array is used up here, whatever gets chosen, so callers must not touch it again.
    if (items)
        sysmem_freeptr(items);
    return menu.getNumItems() ? menu.show() : 0;
}

juce::String drag_of_rows(const juce::SparseSet<int>& rows,
                          const std::function<object*(int)>& get) {
    _jdrag* drag = nullptr;
    for (int i = 0; i < rows.size(); ++i)
        if (object* const dragged = get(rows[i])) {
            // The drag is made at the first row that has an object, so rows without one give an
            // empty string.
            if (!drag)
                drag = jdrag_new();
            jdrag_addsource(drag, dragged, nullptr);
        }
    return drag ? juce::String::fromUTF8(jdrag_tostring(drag)) : juce::String();
}
