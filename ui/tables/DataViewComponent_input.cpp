// What the user does in a table, and what cells ask and change.
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/popupmenu.h"
#include "ui/tables/DataTableComponent.h"
#include "ui/tables/DataViewClickScreenComponent.h"
#include "ui/tables/DataViewHover.h"
#include "zub/atom.h"
#include "zub/jdrag.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>

// What the client calls a cell. Without a row when the table doesn't have it any more.
DataViewComponent::Name DataViewComponent::nameOf(const DataViewCell& cell) const {
    // Each call below that goes by cell gets its client names from here first. An empty row in the
    // result is the sign that the cell can't be asked for or changed, so callers test name.row
    // before they use model: without a model the row is null too.
    auto* section = (_jdvsection*)cell.section;
    long index;
    if (!model)
        return {};
    // With a reference, the row number and section in the cell are ignored. If the row has moved
    // from 3 to 7 since the edit began, the reference still finds it. When it has gone, the column
    // is still named but the row is null.
    if (cell.reference)
        return {jdataview_id2colname(model, cell.column),
                jdataview_findrow(model, cell.reference, &index, &section) ? cell.reference
                                                                           : nullptr};
    // The cell may hold a section that the data view has since dropped, so the pointer is checked
    // against the model before a row is looked up in it.
    if (!jdataview_hassection(model, section))
        return {};
    return {jdataview_id2colname(model, cell.column), jdataview_id2row(model, section, cell.row)};
}

// --- Sections

int DataViewComponent::getNumSections() {
    // Once the model has been forgotten the count is 0, so the list has no section or row to ask
    // about.
    return model ? (int)jdataview_numsections(model) : 0;
}

void* DataViewComponent::getSectionAtIndex(int index) {
    return model ? jdataview_getnthsection(model, index) : nullptr;
}

int DataViewComponent::getNumRowsForSection(void* section) {
    return model ? (int)jdataview_section_getnumrows(model, (_jdvsection*)section) : 0;
}

bool DataViewComponent::isSectionOpen(void* section) {
    // The list passes back the pointer that it got from getSectionAtIndex. It is read directly
    // here, without a look at the model, so it must still be a section of the data view.
    return ((_jdvsection*)section)->open;
}

void DataViewComponent::sectionSetOpen(void* section, bool open) {
    jdataview_section_setopen(model, (_jdvsection*)section, open);
}

bool DataViewComponent::isSectionHeaderVisible(void* section) {
    return ((_jdvsection*)section)->headervisible;
}

bool DataViewComponent::sectionHeaderDrawsGradient(void*) {
    // The setting says the opposite of what the list asks: a solid header colour means no
    // gradient.
    return !jdataview_getheadersolidcolor(model);
}

juce::String DataViewComponent::getSectionHeaderName(void* section) {
    return juce::String::fromUTF8(((_jdvsection*)section)->name->name);
}

juce::Image DataViewComponent::getSectionHeaderIcon(void* section) {
    t_jsurface* const icon = ((_jdvsection*)section)->icon;
    return icon ? jgraphics_image_from_surface(icon) : juce::Image();
}

juce::Font DataViewComponent::getSectionHeaderFont(void*) {
    return interface_font(15);
}

void DataViewComponent::getSectionHeaderOutline(bool& top, bool& bottom) {
    top = jdataview_getdrawheadertopline(model) != 0;
    bottom = jdataview_getdrawheaderbottomline(model) != 0;
}

// --- Clicks

void DataViewComponent::sectionCellClicked(void* section, int row, int columnId,
                                           const juce::MouseEvent& e) {
    // The order matters: first the column's own menu, then the focus, then the client's selected
    // and click messages. Each of these can run code that closes the table or removes the row, so
    // what is needed next is tested again after each.
    const DataViewCell cell{section, row, columnId};
    const SafePointer<DataViewComponent> there(this);
    if (!doColumnCustomMenu(cell))
        return;
    listBox->grabKeyboardFocus();
    if (!there || !listBox)
        return;
    repaint();
    // The name is taken only now, because the menu may have changed the rows. A click that took
    // the row out of the selection ends here, and the client hears of neither selection nor click.
    const Name name = nameOf(cell);
    if (!name.row || !listBox->isRowSelectedInSection(section, row))
        return;
    jdataview_selected(model, name.column, name.row);
    // The client may have deleted or moved rows while it handled the selection. The click is
    // passed on only if the same place still holds the same row.
    if (there && model && nameOf(cell).row == name.row)
        jdataview_cellclick(model, name.column, name.row, e.x, e.y);
}

void DataViewComponent::sectionCellDoubleClicked(void* section, int row, int columnId,
                                                 const juce::MouseEvent&) {
    if (const Name name = nameOf({section, row, columnId}); name.row)
        jdataview_doubleclick(model, name.column, name.row);
}

void DataViewComponent::backgroundClicked(const juce::MouseEvent&) {
    deselect();
}

void DataViewComponent::notifySectionCellClicked(const DataViewCell& cell) {
    // Makes the selection that a click on the list would make, for cells that take the mouse
    // themselves. The name is kept from before, to be compared once the selection has changed.
    const Name name = nameOf(cell);
    if (!name.row || !listBox)
        return;
    const SafePointer<DataViewComponent> there(this);
    const auto keys = juce::ModifierKeys::currentModifiers;
    const bool several = jdataview_getcanselectmultiple(model) != 0;
    // A command click turns the row on or off. If it is off afterwards, the client isn't told that
    // the cell was selected.
    if (several && keys.isCommandDown()) {
        listBox->flipRowSelectionInSection(cell.section, cell.row);
        if (!there || !listBox || !listBox->isRowSelectedInSection(cell.section, cell.row))
            return;
    } else if (several && keys.isShiftDown() && listBox->getLastRowSelected() >= 0) {
        // The last selected row counts over the whole list, while the cell's row counts within its
        // section, hence the conversion. With list row 2 selected last and a shift click on list
        // row 5, the range is 2 to 5. With nothing selected before, a shift click acts as a plain
        // one.
        listBox->selectRangeOfRows(listBox->getLastRowSelected(),
                                   listBox->sectionAndRowToRow(cell.section, cell.row));
    } else {
        listBox->selectRowInSection(cell.section, cell.row, false, true);
    }
    if (there && model && nameOf(cell).row == name.row)
        jdataview_selected(model, name.column, name.row);
}

void DataViewComponent::notifySectionCellContextualClicked(const DataViewCell& cell) {
    const Name name = nameOf(cell);
    if (!name.row || !listBox)
        return;
    const SafePointer<DataViewComponent> there(this);
    // The row is selected before the client hears of the click, so a menu that it opens can act on
    // the selection. Selecting tells the client too, which may remove the row, so the name is
    // compared again below.
    listBox->selectRowInSection(cell.section, cell.row, false, true);
    if (there && model && nameOf(cell).row == name.row)
        jdataview_contextualclick(model, name.column, name.row);
}

// One for all data views. It is set when a user's selection changes and turns null when that
// component is deleted.
static juce::Component::SafePointer<DataViewComponent> s_changed; // its selection, last

void jdataview_shareselection(_jdataview* x) {
    // Selecting rows in a view can run client code that frees the data view or closes views. The
    // weak reference notices the first. The list of views is copied, so that the loop doesn't
    // depend on the original staying as it is.
    const juce::WeakReference<dataview_parts> there(x->parts);
    const juce::Component::SafePointer<DataViewComponent> from = s_changed;
    const auto views = x->parts->views;
    // The last change may have been in a view of another data view. Its row references would mean
    // nothing here, so nothing is shared then.
    if (std::find(views.begin(), views.end(), from.getComponent()) == views.end())
        return;
    for (const auto& view : views)
        if (there && from && view && view != from)
            view->selectRows(from->getSelectedRowReferences());
}

void DataViewComponent::selectedRowsChangedInSection(void* section, int row) {
    // While the component moves the selection along with its rows, the client hears nothing and
    // the kept selection stays. Any other change makes the kept selection out of date, so it is
    // cleared before anything else.
    if (movesSelection)
        return;
    keptSelection.clear();
    // Only the row is wanted, so column 0 serves as a filler. A negative row stands for no row.
    void* const reference = row < 0 ? nullptr : nameOf({section, row, 0}).row;
    if (!reference)
        return;
    // Set before the client is told, so that a jdataview_shareselection called in answer starts
    // from this view.
    s_changed = this;
    jdataview_selectedrow(model, reference);
}

void DataViewComponent::allRowsUnselected() {
    if (movesSelection)
        return;
    keptSelection.clear();
    if (model)
        jdataview_unselected(model);
}

bool DataViewComponent::doColumnCustomMenu(const DataViewCell& cell) {
    _jcolumn* const column = model ? jdataview_id2column(model, cell.column) : nullptr;
    // A column without a menu of its own isn't a failure: the answer is true as long as there is a
    // model, and the click goes on.
    if (!column || !jcolumn_getcustommenu_setmsg(column))
        return model != nullptr;
    const Name name = nameOf(cell);
    const SafePointer<DataViewComponent> there(this);
    long count;
    atom* items;
    char* enabled;
    jdataview_getcolumnmenuforcell(model, name.column, name.row, &count, &items, &enabled);
    const juce::Colour header = interface_color("inspector_menuheader"_sym);
    DarkStylePopupMenu menu(0, &header);
    // Item numbers are the index plus 1, because 0 from show() means that nothing was chosen.
    // Separators use up a number too: in "Copy", "-", "Clear" the last one is 3, and that is the
    // number the client gets.
    for (long i = 0; i < count; ++i) {
        const juce::String text = juce::String::fromUTF8(atom_getsym(items + i)->name);
        if (text == "-")
            menu.addSeparator();
        else
            menu.addItem((int)i + 1, text, !enabled || enabled[i], false);
    }
    // The client was asked for the items and may have closed the table meanwhile. The same test
    // follows show(), during which much more can happen. No member may be touched before it.
    if (!there || !model)
        return false;
    menuShowing = true;
    const int chosen = menu.show();
    if (!there || !model)
        return false;
    menuShowing = false;
    if (chosen)
        jdataview_cellcolumnmenuresult(model, name.column, name.row, chosen);
    return there && model;
}

// --- Keys

void DataViewComponent::returnKeyPressedInSection(void* section, int row) {
    if (!listBox || !model || !listBox->isRowSelectedInSection(section, row))
        return;
    const auto press = [&](int columnId) {
        DataTableComponent* const cell = findCell({section, row, columnId});
        return cell && cell->returnKeyPressed();
    };
    // A column named for the return key takes it alone: even if its cell doesn't use the key, no
    // other column is tried.
    if (const _jcolumn* const column = jdataview_getreturnkeycolumn(model)) {
        press(column->id);
        return;
    }
    const SafePointer<DataViewComponent> there(this);
    // Otherwise the visible columns are tried in order until a cell uses the key. A press can
    // close the table, so the loop looks at the component and its list again each time.
    for (int i = 0; there && listBox && i < listBox->getHeader().getNumColumns(true); ++i)
        if (press(getColumnIdOfIndex(i, 1)))
            return;
}

void DataViewComponent::deleteKeyPressedInSection(void*, int) {
    // Section and row don't matter, as the data view deletes its whole selection.
    if (model && jdataview_getenabledeletekey(model))
        jdataview_deleteselectedrows(model);
}

bool DataViewComponent::otherKeyPressedInSection(const juce::KeyPress& key, void* section, int) {
    if (!model)
        return false;
    const SafePointer<DataViewComponent> there(this);
    const juce::uint32 now = juce::Time::getMillisecondCounter();
    // Letters typed within a second of each other add up. "a" at 0 ms and "b" at 400 ms search for
    // "a", then "ab". A "c" at 1500 ms comes 1100 ms after the last, so the search is first
    // emptied and then starts at "c". The unsigned difference stays right when the counter wraps
    // round.
    if (now - lastTyped > 1000) {
        typed.clear();
        jdataview_keynavigate(model, "");
    }
    // Tab, and space in a section, count as used and never become part of the search.
    if ((key.isKeyCode(juce::KeyPress::spaceKey) && section) ||
        key.isKeyCode(juce::KeyPress::tabKey))
        return true;
    const juce::juce_wchar character = key.getTextCharacter();
    // Leaves out control characters, space and delete (127). The key is still reported as unused
    // below, though it has moved the search on.
    if (character > ' ' && character != 127) {
        typed += character;
        lastTyped = now;
        jdataview_keynavigate(model, typed.toRawUTF8());
    }
    return false;
}

bool DataViewComponent::keyPressedWhenNothingSelected(const juce::KeyPress& key) {
    return key.isKeyCode(juce::KeyPress::returnKey) && otherKeyPressedInSection(key, nullptr, 0);
}

// --- Dragging rows

void* DataViewComponent::getDragReceiver(_jdrag*, juce::Point<int>) {
    return model ? jdataview_getdragreceiver(model) : nullptr;
}

juce::String DataViewComponent::getSectionDragSourceDescription(void* section,
                                                                const juce::SparseSet<int>& rows) {
    if (!model || !jdataview_getdragenabled(model) ||
        !juce::DragAndDropContainer::findParentDragContainerFor(this))
        return {};
    const SafePointer<DataViewComponent> there(this);
    _jdrag* drag = nullptr;
    // rows[i] is the i-th dragged row, not row i: for the rows 2 and 5 it gives 2, then 5. Asking
    // for an object and its candrag runs client code, so the table and model are tested in each
    // round.
    for (int i = 0; there && model && i < rows.size(); ++i) {
        void* const row = nameOf({section, rows[i], 0}).row;
        void* const object = row ? jdataview_getrowobject(model, row) : nullptr;
        if (!object)
            continue;
        // An object without a candrag method may be dragged. One that has it must answer other
        // than 0.
        const method can = zgetfn(object, "candrag"_sym);
        if (can && !(long)can(object))
            continue;
        // Made only for the first object that can be dragged, so a null drag at the end means
        // there was none and gives an empty description.
        if (!drag)
            drag = jdrag_new();
        jdrag_addsource(drag, object, nullptr);
    }
    return drag ? juce::String::fromUTF8(jdrag_tostring(drag)) : juce::String();
}

// --- The text that is being edited

juce::TextEditor* DataViewComponent::getCellTextEditor() const {
    // The edited cell must still have its component. The editor itself is found through the
    // keyboard focus, so there is none while something else has it.
    if (editedCell.row == -1 || editedCell.column == -1 || !findCell(editedCell))
        return nullptr;
    return dynamic_cast<juce::TextEditor*>(getCurrentlyFocusedComponent());
}

bool DataViewComponent::enableCellTextMenu(bool forPaste) const {
    const juce::TextEditor* const editor = getCellTextEditor();
    // Pasting needs only an open editor, but cutting and copying need some text highlighted.
    return editor && (forPaste || !editor->getHighlightedRegion().isEmpty());
}

void DataViewComponent::cellCut() {
    if (juce::TextEditor* const editor = getCellTextEditor()) {
        // JUCE's cut() only deletes the highlighted text and leaves the clipboard alone. Copying
        // has to come first, or the text would be lost.
        editor->copy();
        editor->cut();
    }
}

void DataViewComponent::cellCopy() {
    if (juce::TextEditor* const editor = getCellTextEditor())
        editor->copy();
}

void DataViewComponent::cellPaste() {
    if (juce::TextEditor* const editor = getCellTextEditor())
        editor->paste();
}

// --- What cells hold

long DataViewComponent::getSectionCellText(const DataViewCell& cell, char* text, int size) {
    *text = 0;
    // The text was emptied above, so a caller that ignores the -1 for a missing row reads an empty
    // string.
    const Name name = nameOf(cell);
    return name.row ? jdataview_getcelltext(model, name.column, name.row, text, size) : -1;
}

long DataViewComponent::getSectionCellTextLength(const DataViewCell& cell, long* length) {
    *length = 0;
    const Name name = nameOf(cell);
    return name.row ? jdataview_getcelltextlength(model, name.column, name.row, length) : -1;
}

long DataViewComponent::getSectionCellValues(const DataViewCell& cell, long* count, atom* value) {
    const Name name = nameOf(cell);
    const long result =
        name.row ? jdataview_getcellvalue(model, name.column, name.row, count, value) : -1;
    // Any failure leaves a count of 0, so a caller that looks only at the count won't read atoms
    // that were never set.
    if (result)
        *count = 0;
    return result;
}

long DataViewComponent::getSectionCellUnitSyms(const DataViewCell& cell, long* count,
                                               atom** units) {
    *count = 0;
    *units = nullptr;
    const Name name = nameOf(cell);
    return name.row ? jdataview_getcellunitsyms(model, name.column, name.row, count, units) : -1;
}

long DataViewComponent::getSectionCellMenu(const DataViewCell& cell, long* count, atom* items,
                                           char** enabled, long* ticked) {
    *count = 0;
    *enabled = nullptr;
    // When the row has gone, ticked keeps what the caller put there, unlike count and enabled.
    const Name name = nameOf(cell);
    return name.row
               ? jdataview_getcellmenu(model, name.column, name.row, count, items, enabled, ticked)
               : -1;
}

t_jsurface* DataViewComponent::getSectionCellIcon(const DataViewCell& cell) {
    t_jsurface* icon = nullptr;
    if (const Name name = nameOf(cell); name.row)
        jdataview_getcellicon(model, name.column, name.row, &icon);
    return icon;
}

void DataViewComponent::getSectionCellFileTypes(const DataViewCell& cell, long* count,
                                                uint32_t** types, char* allocated) {
    *count = 0;
    *types = nullptr;
    *allocated = 0;
    if (const Name name = nameOf(cell); name.row)
        jdataview_getcellfiletypes(model, name.column, name.row, count, types, allocated);
}

juce::String DataViewComponent::getSectionCellFilterVal(const DataViewCell& cell) {
    const Name name = nameOf(cell);
    const symbol* const characters =
        name.row ? jdataview_getcellfilterval(model, name.column, name.row) : nullptr;
    return characters ? juce::String::fromUTF8(characters->name) : juce::String();
}

juce::String DataViewComponent::getSectionCellDescription(const DataViewCell& cell) {
    char text[2048] = "";
    if (const Name name = nameOf(cell); name.row)
        jdataview_getcelldescription(model, name.column, name.row, text);
    return juce::String::fromUTF8(text);
}

bool DataViewComponent::canEditSectionCell(const DataViewCell& cell) {
    const Name name = nameOf(cell);
    return name.row && jdataview_getcelleditable(model, name.column, name.row);
}

juce::Colour DataViewComponent::getSectionCellTextColour(const DataViewCell& cell) {
    // Opaque black, unless the client sets another colour.
    _jrgba color{0, 0, 0, 1};
    if (const Name name = nameOf(cell); name.row)
        jdataview_getcelltextcolor(model, name.column, name.row, &color);
    return juce_color_from_jrgba(color);
}

long DataViewComponent::getSectionCellTextStyle(const DataViewCell& cell) {
    // The call gives the alignment as well, which isn't used here.
    long style = 0, alignment;
    if (const Name name = nameOf(cell); name.row)
        jdataview_getcelltextstyle(model, name.column, name.row, &style, &alignment);
    return style;
}

double DataViewComponent::getSectionCellIndent(const DataViewCell& cell) {
    const Name name = nameOf(cell);
    return name.row ? jdataview_getcellindent(model, name.column, name.row) : 0;
}

int64_t DataViewComponent::getSectionCellIntegerValue(const DataViewCell& cell) {
    // The array has the 512 places that getSectionCellValues requires, although only the first
    // atom is read. A failure or an empty value gives 0.
    atom value[512];
    long count = 16;
    return getSectionCellValues(cell, &count, value) || count < 1 ? 0 : atom_getlong(value);
}

double DataViewComponent::getSectionCellDoubleValue(const DataViewCell& cell) {
    atom value[512];
    long count = 16;
    return getSectionCellValues(cell, &count, value) || count < 1 ? 0 : atom_getfloat(value);
}

// --- What the user changes

void DataViewComponent::notifyBeginChange(const DataViewCell& cell) {
    if (const Name name = nameOf(cell); name.row)
        jdataview_begincellchange(model, name.column, name.row);
}

// Also for a row that went during the change: its client has begun something.
void DataViewComponent::notifyEndChange(const DataViewCell& cell) {
    if (freeing || !model)
        return;
    // jdataview_endcellchange needs a row to name. When the row has gone, the data view's mark is
    // reset directly, so that it doesn't stay in a change that nothing will end.
    if (const Name name = nameOf(cell); name.row)
        jdataview_endcellchange(model, name.column, name.row);
    else
        model->incellchange = 0;
}

void DataViewComponent::setSectionCellValues(const DataViewCell& cell, long count, atom* value) {
    // A change to a row that has gone is dropped without a word to the caller. The setters below
    // all come through here.
    if (const Name name = nameOf(cell); name.row)
        jdataview_setcellvalue(model, name.column, name.row, count, value);
}

void DataViewComponent::setSectionCellIntegerValue(const DataViewCell& cell, int64_t value) {
    atom a;
    atom_setlong(&a, value);
    setSectionCellValues(cell, 1, &a);
}

void DataViewComponent::setSectionCellDoubleValue(const DataViewCell& cell, double value) {
    atom a;
    atom_setfloat(&a, value);
    setSectionCellValues(cell, 1, &a);
}

bool DataViewComponent::setSectionCellTextValue(const DataViewCell& cell, const juce::String& text,
                                                bool oneSymbol, bool stringObject) {
    atom a;
    // A string object takes precedence over one symbol. The string is freed after the call if the
    // atom still holds it, so a client must copy what it wants to keep.
    if (stringObject) {
        _string* const string = string_new(text.toRawUTF8());
        atom_setobj(&a, string);
        setSectionCellValues(cell, 1, &a);
        if (atomisstring(&a)) // else the client made a symbol of it
            object_free(string);
    } else if (oneSymbol) {
        // The whole text becomes one symbol, spaces included: "two words" isn't split.
        atom_setsym(&a, gensym(text.toRawUTF8()));
        setSectionCellValues(cell, 1, &a);
    } else {
        const juce::Component::SafePointer<DataViewComponent> there(this);
        const Name name = nameOf(cell);
        long count = 0;
        atom* atoms = nullptr;
        // Here the data view turns the text into atoms. Only this way can give false, for text
        // that it refuses or a row that has gone; the two above give true in any case.
        const bool refused = !name.row || jdataview_readcelltext(model, name.column, name.row,
                                                                 text.toRawUTF8(), &count, &atoms);
        // Reading the text may have closed the table, so that is tested before the value is set.
        // The atoms belong to this method and are freed on every path.
        if (there && !refused)
            setSectionCellValues(cell, count, atoms);
        sysmem_freeptr(atoms);
        return !refused;
    }
    return true;
}

// --- What is open beside the table

void DataViewComponent::setColourCell(DataTableComponent* cell) {
    colourCell = cell;
}

void DataViewComponent::addClickScreen(void* target) {
    // A cover from before is deleted by this. The new one is as large as the view and is added
    // last, so it lies over the table and gets the clicks first.
    clickScreen = std::make_unique<DataViewClickScreenComponent>(target);
    clickScreen->setBounds(getLocalBounds());
    addAndMakeVisible(*clickScreen);
    setAlwaysOnTop(true);
}

void DataViewComponent::removeClickScreen() {
    // Deleting the cover also takes it out of this component. Without a cover this does nothing.
    clickScreen.reset();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
