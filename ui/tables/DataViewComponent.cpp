// The table in a patcher view: what the data view tells it, and its columns.
#include "ui/tables/DataViewComponent.h"

#include "graphics/context.h"
#include "graphics/fonts.h"
#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "ui/tables/DataTableComponent.h"
#include "ui/tables/DataViewClickScreenComponent.h"
#include "ui/tables/DataViewHover.h"
#include "ui/tables/tabletexts.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/post.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <iterator>
#include <utility>

using juce::roundToInt;
using Header = juce::TableHeaderComponent;

// No table is made yet: listBox stays null until patchervis(), and patcherinvis() takes it away
// again. systemFont remembers the system's font of now, for lookAndFeelChanged() to tell it from a
// font that was set.
DataViewComponent::DataViewComponent(_jdataview* shownModel)
    : model(shownModel), fontName(systemfontsym()), systemFont(fontName) {
    setRecipientComponent(this);
    setVisible(true);
}

DataViewComponent::~DataViewComponent() {
    patcherinvis(nullptr);
}

// --- Coming and going

void DataViewComponent::patchervis(void* view) {
    patcherView = view;
    jdataview_followtheme(model); // which may have changed while nothing showed the table
    fontName = systemfontsym();
    updateFont();

    selectionIsCircular = topIsSelectable = false;
    listBox = std::make_unique<HierarchicalTableListBox>("", this);
    addAndMakeVisible(*listBox);
    listBox->setFocusContainerType(FocusContainerType::focusContainer);
    listBox->setMouseClickGrabsKeyboardFocus(false);
    listBox->setColour(juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
    listBox->setRowHeight(roundToInt(rowHeight));
    listBox->setHeaderHeight(roundToInt(jdataview_getcolumnheaderheight(model)));
    listBox->setOutlineThickness((int)jdataview_getborderthickness(model));
    listBox->getHeader().addListener(this);
    const bool fills = jdataview_getautosizerightcolumn(model) != 0;
    setScrollBarsShown(true, !fills);
    listBox->getHeader().setStretchToFitActive(fills);

    // Stays null when the view doesn't answer; then nothing listens to the canvas, and
    // applyContainerSize() returns at once.
    PatcherComponent* shownIn = nullptr;
    object_method(view, "patchercomponent"_sym, &shownIn);
    canvas = shownIn;
    if (canvas)
        canvas->addComponentListener(this);
    applyContainerSize();
    context = jdataview_getcontext(model);
    captionTracker = std::make_unique<TableHeaderCaptionTracker>(*this);
}

// The order matters: the colour cell hears of the closing while the model is still there, the
// model then drops this view, and forgetModel() clears the pointer last.
void DataViewComponent::patcherinvis(void* view) {
    if (canvas)
        canvas->removeComponentListener(this);
    canvas = nullptr;
    obscuring(view, true);
    if (model)
        jdataview_forgetview(model, this);
    forgetModel();
}

void DataViewComponent::obscuring(void*, bool closing) {
    // Emptied before the call, so that a second call from within it finds no cell.
    if (const SafePointer<DataTableComponent> cell = std::exchange(colourCell, nullptr))
        cell->ownerClosing(closing);
}

// Leaves the component alive but without data, which is why other methods test model and listBox.
// A pending update is cancelled, and the header's listener is removed while the list is still
// there. The list itself goes to retire() instead of being deleted on the spot, since the client
// can close the table from within a call that the list is making.
void DataViewComponent::forgetModel() {
    model = nullptr;
    patcherView = nullptr;
    cancelPendingUpdate();
    captionTracker.reset();
    infoButton.reset();
    clickScreen.reset();
    if (listBox)
        listBox->getHeader().removeListener(this);
    HierarchicalTableListBox::retire(std::move(listBox));
    repaint();
}

void DataViewComponent::applyContainerSize() {
    if (!canvas || !model)
        return;
    auto* const box = findParentComponentOfClass<BoxComponent>();
    // Both go in with the present size and come back with the wanted one. The canvas size is given
    // without its zoom: 1200 pixels at a zoom of 1.5 are 800.
    double width = getWidth(), height = getHeight();
    const double zoom = canvas->getZoomFactor();
    const SafePointer<DataViewComponent> there(this);
    if (jdataview_containersize(model, box ? box->getObject() : nullptr, &width, &height,
                                canvas->getWidth() / zoom, canvas->getHeight() / zoom) &&
        there)
        setSize(roundToInt(width), roundToInt(height));
}

void DataViewComponent::componentMovedOrResized(juce::Component&, bool, bool wasResized) {
    if (wasResized)
        applyContainerSize();
}

// --- Changing the table. While it is in the middle of a call, the change waits.

void DataViewComponent::updateTable() {
    if (!listBox)
        return;
    updateEmptyMessage();
    // Rows can't be rebuilt while the list is asking for cells; handleAsyncUpdate() does it once
    // the call is over.
    if (listBox->isAskingForCells())
        triggerAsyncUpdate();
    else
        updateRows();
}

// The list selects places, not rows. Who took a row away hears of it only when none is left.
void DataViewComponent::updateRows() {
    const SafePointer<DataViewComponent> there(this);
    // movesSelection marks the time in which the list updates its rows while a selection is kept.
    // If it is found cleared afterwards, the rest is skipped.
    movesSelection = !keptSelection.empty();
    listBox->updateRows();
    if (!there || !std::exchange(movesSelection, false))
        return;
    // Read while keptSelection is still set, so it holds the kept rows that still exist; after the
    // exchange the same method reads the list. With A, B and C kept and B deleted, the list may
    // now select A, C and D. That differs from the kept rows, so A and C are selected, without a
    // notice. With all three gone, selectRows() gets the old ones, finds none and notifies.
    const std::vector<void*> left = getSelectedRowReferences();
    const std::vector<void*> kept = std::exchange(keptSelection, {});
    if (!kept.empty() && getSelectedRowReferences() != kept)
        selectRows(left.empty() ? kept : left);
}

// A sentence without an action needs no component: paintBackground draws it.
void DataViewComponent::updateEmptyMessage() {
    symbol* message = nullptr;
    const char* const action = model ? jdataview_getemptyaction(model, &message) : nullptr;
    if (!action)
        return;
    // Made at the first call that has an action and kept; later calls only fit its bounds, show it
    // while there are no rows and hide it otherwise.
    if (!emptyMessage) {
        emptyMessage = std::make_unique<EmptyMessage>();
        emptyMessage->setText(
            readable_text(jdataview_getemptytext(model)), readable_text(action),
            [this, message] { object_method(jdataview_getclient(model), message); });
        addChildComponent(*emptyMessage);
    }
    emptyMessage->setBounds(getLocalBounds());
    emptyMessage->setVisible(!jdataview_getnumrows(model));
    emptyMessage->toFront(false);
}

void DataViewComponent::resized() {
    updateEmptyMessage();
    // Laying out can make the list ask for cells, which mustn't happen inside a call to the model.
    if (listBox && listBox->isCallingModel())
        triggerAsyncUpdate();
    else
        layOut();
}

// Each step may ask the client for cells, and so end with the table gone.
void DataViewComponent::layOut() {
    const SafePointer<DataViewComponent> there(this);
    if (listBox && model && listBox->getRowHeight() != roundToInt(rowHeight))
        listBox->setRowHeight(roundToInt(rowHeight));
    if (!there || !listBox || !model)
        return;
    const int headerHeight = roundToInt(jdataview_getcolumnheaderheight(model));
    if (listBox->getHeaderHeight() != headerHeight)
        listBox->setHeaderHeight(headerHeight);
    constexpr int tallest = 16384; // as windows: it makes a component for every row that fits
    // The cap comes before the inset: a view 20000 high with an inset of 2 gives a list of 16380.
    if (there && listBox && model)
        listBox->setBounds(getLocalBounds()
                               .withHeight(std::min(getHeight(), tallest))
                               .reduced((int)jdataview_getinset(model)));
}

// Catches up on what updateTable(), resized() and keepEdit() put off. Sizes come first, then rows,
// and the edit is resumed last, because it needs the cell's component in its new place.
void DataViewComponent::handleAsyncUpdate() {
    if (!listBox)
        return;
    if (listBox->isCallingModel()) {
        // Triggering again right here could come back during the same call over and over;
        // afterCalls does it when the call has ended.
        listBox->afterCalls = [this] { triggerAsyncUpdate(); };
        return;
    }
    const SafePointer<DataViewComponent> there(this);
    layOut();
    if (there && listBox)
        updateRows();
    if (there)
        repaint();
    if (there)
        resumeEdit();
}

void DataViewComponent::updateFont() {
    font = find_font(fontName, 0, 0, fontSize, false);
    // Sets fontSize as the font's height, over what find_font() made of it; "usecharheight" turns
    // this off.
    if (sizeIsHeight)
        font.setHeight(fontSize);
}

void DataViewComponent::lookAndFeelChanged() {
    if (!model)
        return;
    jdataview_followtheme(model);
    // systemFont is brought up to date in any case. The table's font follows only when the data
    // view wants the system font and fontName still is the former one; a font set by name stays.
    symbol* const before = std::exchange(systemFont, systemfontsym());
    if (jdataview_getusesystemfont(model) && fontName == before) {
        fontName = systemFont;
        updateFont();
    }
}

// The list or a cell has the keyboard now, or none of them any more.
void DataViewComponent::focusOfChildComponentChanged(FocusChangeType) {
    repaint(); // the selection shows it
    if (!model || !jdataview_getkeyfocusable(model))
        return;
    if (hasKeyboardFocus(true))
        jdataview_focusgained(model, patcherView);
    else
        jdataview_focuslost(model, patcherView);
}

// --- What the data view tells

struct DataViewComponent::Notification {
    // Compared by address, as symbols are unique.
    symbol* name;
    void (*effect)(DataViewComponent&, void* data); // or null
    bool refresh;                                   // the contents, afterwards
    bool repaint;
};

// What each notification does, as one table that is built on the first call. Its lambdas capture
// nothing and work on the view they are given. Those made with COLUMN take data as a column and do
// nothing unless findColumn() still finds it in the model, so "columndeleted" has to arrive before
// the column leaves the model's list.
const std::vector<DataViewComponent::Notification>& DataViewComponent::notifications() {
    using View = DataViewComponent;
    // For effects on a column and its place in the header.
#define COLUMN(...)                                                                                \
    [](View& x, void* data) {                                                                      \
        if (_jcolumn* const column = x.findColumn(data)) {                                         \
            [[maybe_unused]] Header& header = x.listBox->getHeader();                              \
            __VA_ARGS__;                                                                           \
        }                                                                                          \
    }
    // Removes the column and puts it back at its own index, with flags read anew.
    constexpr auto flags = COLUMN({
        // The framework changes them only for new columns.
        x.putColumn(column, header.getIndexOfColumnId(column->id, false));
    });
    static const std::vector<Notification> all = {
        {"update"_sym, [](View& x, void*) { x.initializeTable(); }, true, false},
        {"insetchanged"_sym, [](View& x, void*) { x.resized(); }, true, false},
        {"numrowschanged"_sym, nullptr, true, true},
        {"columnadded"_sym, COLUMN(x.addColumn(column)), true, false},
        {"columnadded_hidden"_sym, COLUMN(x.addColumn(column)), false, false},
        {"columndeleted"_sym, COLUMN(header.removeColumn(column->id)), true, false},
        {"columnmoved"_sym, COLUMN(x.moveColumn(column)), true, false},
        {"columnnamechanged"_sym,
         COLUMN(header.setColumnName(column->id, readable_text(column->label->name))), true, false},
        {"rowheightchanged"_sym,
         [](View& x, void*) {
             // Only stored here; resized() brings it to the list, now or after the present call.
             x.rowHeight = jdataview_getheight(x.model);
             x.resized();
         },
         true, false},
        {"columnwidthchanged"_sym, COLUMN({
             header.setColumnWidth(column->id, jcolumn_getwidth(column));
             x.listBox->tableColumnsResized(&header);
         }),
         true, false},
        {"columnminmaxchanged"_sym, COLUMN({
             header.removeColumn(column->id);
             x.addColumn(column);
         }),
         false, false},
        {"draggablechanged"_sym, flags, false, false},
        {"sortablechanged"_sym, flags, false, false},
        {"hideablechanged"_sym, flags, false, false},
        {"visibilitychanged"_sym,
         COLUMN(header.setColumnVisible(column->id, jcolumn_getvisible(column) != 0)), true, false},
        {"fontnamechanged"_sym,
         [](View& x, void*) {
             x.fontName = jdataview_getfontname(x.model);
             x.updateFont();
         },
         true, false},
        {"fontsizechanged"_sym,
         [](View& x, void*) {
             x.fontSize = (float)jdataview_getfontsize(x.model);
             x.updateFont();
         },
         true, false},
        {"canselectchanged"_sym,
         [](View& x, void*) {
             x.listBox->setMultipleSelectionEnabled(jdataview_getcanselectmultiple(x.model) != 0);
         },
         false, false},
        {"cancopychanged"_sym, nullptr, false, false},
        {"canpastechanged"_sym, nullptr, false, false},
        {"showrow"_sym,
         [](View& x, void* row) {
             long index;
             _jdvsection* section;
             if (jdataview_findrow(x.model, row, &index, &section))
                 x.listBox->scrollToEnsureSectionRowIsOnscreen(section, (int)index);
         },
         false, false},
        {"selectcell"_sym,
         [](View& x, void* data) {
             const auto* const cell = (const _celldesc*)data;
             x.listBox->selectRowInSection(cell->section, (int)cell->row, false, true);
         },
         false, false},
        {"1cellchanged"_sym,
         [](View& x, void* data) {
             const auto* const cell = (const _celldesc*)data;
             x.refreshCell({cell->section, (int)cell->row, (int)cell->column});
         },
         false, false},
        {"columnchanged"_sym,
         [](View& x, void* data) { x.refreshColumn((int)((const _celldesc*)data)->column); }, false,
         false},
        {"rowchanged"_sym,
         [](View& x, void* data) {
             const auto* const cell = (const _celldesc*)data;
             x.refreshRow(cell->section, (int)cell->row);
         },
         false, false},
        {"cellschanged"_sym, nullptr, true, true},
        {"rowcolorchanged"_sym, nullptr, true, true},
        {"sortcolumn"_sym, COLUMN(x.sortColumn(column->id, column->sortdirection == 1)), true,
         false},
        {"resort"_sym, [](View& x, void*) { x.resort(); }, true, false},
        {"rowenabled"_sym,
         [](View& x, void* data) {
             const auto* const cell = (const _celldesc_enable*)data;
             // Hidden columns have no components, so going through the visible ones is enough.
             for (int i = 0; i < x.listBox->getHeader().getNumColumns(true); ++i)
                 x.setCellEnabled({cell->section, (int)cell->row, x.getColumnIdOfIndex(i, 1)},
                                  cell->enabled != 0);
         },
         false, false},
        {"cellenabled"_sym,
         [](View& x, void* data) {
             const auto* const cell = (const _celldesc_enable*)data;
             x.setCellEnabled({cell->section, (int)cell->row, (int)cell->column},
                              cell->enabled != 0);
         },
         true, true},
        {"editcell"_sym,
         [](View& x, void* data) {
             const auto* const cell = (const _celldesc*)data;
             if (!cell)
                 return;
             // Copied first: selecting a row can reach the client, and the view, its table or the
             // sender's data may be gone when that returns.
             const DataViewCell place{cell->section, (int)cell->row, (int)cell->column};
             const SafePointer<DataViewComponent> there(&x);
             x.listBox->selectRowInSection(place.section, place.row, false, true);
             if (there && x.listBox)
                 x.editSectionCell(place);
         },
         false, false},
        {"keyfocuschanged"_sym,
         [](View& x, void*) {
             x.ignoresKeys = !jdataview_getkeyfocusable(x.model);
             x.listBox->setWantsKeyboardFocus(!x.ignoresKeys);
         },
         false, false},
        {"borderchanged"_sym,
         [](View& x, void*) {
             _jrgba color;
             x.listBox->setOutlineThickness((int)jdataview_getborderthickness(x.model));
             // The colour is only filled in, and so only used, when this succeeds.
             if (jdataview_getbordercolor(x.model, &color))
                 x.listBox->setColour(juce::ListBox::outlineColourId, juce_color_from_jrgba(color));
         },
         false, false},
        {"wantfree"_sym, [](View& x, void*) { x.freeing = true; }, false, false},
        {"showallcolumns"_sym, [](View& x, void*) { x.showInvisibleColumns(); }, false, false},
        {"usecharheight"_sym, [](View& x, void*) { x.sizeIsHeight = false; }, false, false},
        {"columnheaderheightchanged"_sym, [](View& x, void*) { x.resized(); }, true, false},
    };
#undef COLUMN
    return all;
}

void DataViewComponent::handleNotification(_jdataview* from, symbol* name, void* data) {
    if (from != model || !model)
        return;
    const SafePointer<DataViewComponent> there(this);
    const auto& known = notifications();
    const auto found = std::find_if(known.begin(), known.end(),
                                    [=](const Notification& n) { return n.name == name; });
    if (found == known.end()) {
        post("DataViewComponent::handleNotification: unknown notification [%s]",
             name ? name->name : "");
    } else {
        // These two only set a field and so work while no table is shown; other effects may use
        // listBox without a test.
        const bool needsTable = name != "usecharheight"_sym && name != "wantfree"_sym;
        if (found->effect && (listBox || !needsTable))
            found->effect(*this, data);
        if (there && found->refresh)
            updateTable();
        if (there && found->repaint)
            repaint();
    }
    // Passed on last, after the view's own update, and also when the name is unknown here.
    if (there && model)
        object_notify(model, name, data);
}

// --- Columns

_jcolumn* DataViewComponent::findColumn(const void* column) const {
    if (!model)
        return nullptr;
    const auto& all = model->parts->columns;
    // Compares addresses only, so that data which no longer points at a column is never read.
    const auto found = std::find(all.begin(), all.end(), column);
    return found == all.end() ? nullptr : *found;
}

void DataViewComponent::initializeTable() {
    // A copy, as also in showInvisibleColumns(), so that the loop doesn't depend on the model's
    // list staying as it is.
    const std::vector<_jcolumn*> all = model->parts->columns;
    for (_jcolumn* const column : all)
        addColumn(column);
}

int DataViewComponent::determineColumnFlags(_jcolumn* column) {
    int flags = 0;
    if (jcolumn_getvisible(column))
        flags |= Header::visible;
    if (jcolumn_getmaxwidth(column) > jcolumn_getminwidth(column))
        flags |= Header::resizable;
    if (jcolumn_gethideable(column))
        flags |= Header::appearsOnColumnMenu;
    if (jcolumn_getsortable(column))
        flags |= Header::sortable;
    if (jcolumn_getinitiallysorted(column) && jcolumn_getsortable(column))
        flags |= Header::sortedForwards;
    if (jcolumn_getdraggable(column))
        flags |= Header::draggable;
    return flags;
}

void DataViewComponent::addColumn(_jcolumn* column) {
    Header& header = listBox->getHeader();
    // Lets "update" come again: columns that are there already keep their place and width.
    if (header.getIndexOfColumnId(column->id, false) >= 0)
        return;
    // Without insertbefore, or when that column isn't in the header yet, the index is -1 and the
    // new one goes to the end. The header wants a width above 0 and a maximum not below the
    // minimum: limits of 40 and 0 become 40 and 40.
    const long before =
        column->insertbefore ? jdataview_colname2id(model, column->insertbefore) : -1;
    header.addColumn(readable_text(column->label->name), column->id,
                     std::max(1, jcolumn_getwidth(column)), jcolumn_getminwidth(column),
                     std::max(jcolumn_getminwidth(column), jcolumn_getmaxwidth(column)),
                     determineColumnFlags(column),
                     before < 0 ? -1 : header.getIndexOfColumnId((int)before, false));
}

// Made anew at that place among all columns, also hidden ones.
void DataViewComponent::putColumn(_jcolumn* column, int index) {
    Header& header = listBox->getHeader();
    const int width = header.getColumnWidth(column->id);
    // Width and sorting come from the header, not from the model, as the user may have changed
    // them. The initial sorting is masked out, or else a column sorted backwards could come back
    // sorted forwards.
    int flags = determineColumnFlags(column) & ~Header::sortedForwards;
    if (header.getSortColumnId() == column->id)
        flags |= header.isSortedForwards() ? Header::sortedForwards : Header::sortedBackwards;
    header.removeColumn(column->id);
    header.addColumn(readable_text(column->label->name), column->id, std::max(1, width),
                     jcolumn_getminwidth(column),
                     std::max(jcolumn_getminwidth(column), jcolumn_getmaxwidth(column)), flags,
                     index);
}

// The framework moves columns in front of visible ones only.
void DataViewComponent::moveColumn(_jcolumn* column) {
    const Header& header = listBox->getHeader();
    const long before =
        column->insertbefore ? jdataview_colname2id(model, column->insertbefore) : -1;
    const int from = header.getIndexOfColumnId(column->id, false);
    const int to =
        before < 0 ? header.getNumColumns(false) : header.getIndexOfColumnId((int)before, false);
    if (from < 0 || to < 0)
        return;
    // The column's own removal shifts what follows it. To put A of A, B, C, D before D, from is 0
    // and to is 3; without A, D is at 2, so A goes to 2 and gives B, C, A, D.
    const int place = to > from ? to - 1 : to;
    if (place != from)
        putColumn(column, place);
}

void DataViewComponent::showInvisibleColumns() {
    const std::vector<_jcolumn*> all = model->parts->columns;
    for (_jcolumn* const column : all) {
        column->hidden = 0;
        listBox->getHeader().setColumnVisible(column->id, true);
    }
}

void DataViewComponent::tableColumnsChanged(Header*) {
    const SafePointer<DataViewComponent> there(this);
    const HierarchicalTableListBox::Call call(*listBox);
    updateColumnVisibility();
}

// Carries visibility from the header to the model. The list is looked up anew in each pass,
// because jcolumn_setvisible() can end with the table gone.
void DataViewComponent::updateColumnVisibility() {
    const SafePointer<DataViewComponent> there(this);
    for (int i = 0; there && listBox && i < listBox->getHeader().getNumColumns(false); ++i) {
        const int id = listBox->getHeader().getColumnIdOfIndex(i, false);
        if (_jcolumn* const column = model ? jdataview_id2column(model, id) : nullptr)
            jcolumn_setvisible(column, listBox->getHeader().isColumnVisible(id));
    }
}

void DataViewComponent::tableColumnsResized(Header*) {
    updateColumnWidth();
}

void DataViewComponent::updateColumnWidth() {
    // The header answers 0 for a column that it doesn't have; the model then keeps its width.
    for (_jcolumn* const column : model->parts->columns)
        if (const int width = listBox->getHeader().getColumnWidth(column->id))
            column->width = width;
}

int DataViewComponent::getColumnIdOfIndex(int index, int onlyVisible) const {
    // 0 when there is no table or no such index; no column has this id.
    return listBox ? listBox->getHeader().getColumnIdOfIndex(index, onlyVisible != 0) : 0;
}

int DataViewComponent::getVisibleIndexOfColumn(_jcolumn* column) const {
    return listBox ? listBox->getHeader().getIndexOfColumnId(column->id, true) : -1;
}

void DataViewComponent::appendColumnInfo(_dictionary* widths) const {
    for (int i = 0; model && listBox && i < listBox->getHeader().getNumColumns(false); ++i) {
        const int id = getColumnIdOfIndex(i, 0);
        // Goes in the header's order. A hidden column is stored with width 0, so its real width
        // isn't kept here.
        if (symbol* const name = jdataview_id2colname(model, id))
            dictionary_appendlong(widths, name,
                                  listBox->getHeader().isColumnVisible(id)
                                      ? listBox->getHeader().getColumnWidth(id)
                                      : 0);
    }
}

int DataViewComponent::getColumnAutoSizeWidthForSection(void* section, int columnId) {
    const _jcolumn* const column = model ? jdataview_id2column(model, columnId) : nullptr;
    if (!column)
        return 0;
    // Without autosizing, the stored width counts, or 100 when it is 0.
    if (!column->autosize)
        return column->width ? (int)column->width : 100;
    symbol* const name = column->name;
    const bool hasComponents = column->rowcomponent != nullptr;
    // The label and the cells' texts compete, with 32 as the least. A text of 70.3 in a menu cell
    // counts as 90.3; if that is the widest, the result is 91 + 8 = 99. The client is asked for
    // each row, so the view and its model are tested in each pass.
    float widest = std::max(32.0f, font.getStringWidthFloat(readable_text(column->label->name)));
    const SafePointer<DataViewComponent> there(this);
    const int rows = getNumRowsForSection(section);
    for (int i = 0; i < rows && there && model; ++i) {
        void* const row = nameOf({section, i, columnId}).row;
        char text[2048];
        if (jdataview_getcelltext(model, name, row, text, sizeof(text)) || !*text || !there)
            continue;
        float width = font.getStringWidthFloat(juce::String::fromUTF8(text));
        long options;
        symbol* argument;
        if (hasComponents && there && model &&
            jdataview_getcellcomponent(model, name, row, &options, &argument) ==
                JCOLUMN_COMPONENT_MENU)
            width += 20;
        widest = std::max(widest, width);
    }
    return (int)std::ceil(widest) + 8;
}

// --- Sorting

int DataViewComponent::getSortColumn() const {
    return listBox ? listBox->getHeader().getSortColumnId() : 0;
}

void DataViewComponent::sortColumn(int columnId, bool forwards) {
    Header& header = listBox->getHeader();
    // Asked before the change: the header ignores a call with the sorting that it already has, and
    // only reSortTable() then sorts the rows again.
    const bool same = header.getSortColumnId() == columnId && header.isSortedForwards() == forwards;
    header.setSortColumnId(columnId, forwards);
    if (same)
        header.reSortTable();
}

void DataViewComponent::resort() {
    const Header& header = listBox->getHeader();
    sortColumn(header.getSortColumnId(), header.isSortedForwards());
}

// Every view shows the new order, and keeps its rows selected.
void DataViewComponent::sortOrderChanged(int columnId, bool forwards) {
    _jdataview* const sorted = model;
    symbol* const name = model ? jdataview_id2colname(model, columnId) : nullptr;
    if (!name)
        return;
    // jdataview_sort() can end with the data view or one of its views gone; the weak references
    // tell.
    const juce::WeakReference<dataview_parts> there(model->parts);
    std::vector<std::pair<SafePointer<DataViewComponent>, std::vector<void*>>> selections;
    // Taken for every view before sorting, and as row references, because places mean other rows
    // afterwards: a row selected at 0 and sorted to 4 is selected at 4 again.
    for (const auto& view : model->parts->views)
        if (view)
            selections.emplace_back(view, view->getSelectedRowReferences());
    jdataview_sort(sorted, name, forwards);
    for (const auto& [view, rows] : selections) {
        if (!there || !view || !view->listBox)
            continue;
        view->selectRows(rows); // refreshes the cells, too
        view->repaint();
    }
}

// --- Selection

std::vector<void*> DataViewComponent::getSelectedRowReferences() const {
    std::vector<void*> rows;
    if (!listBox || !model)
        return rows;
    // While a selection is kept, the list's own one doesn't count: it holds places that may
    // already belong to other rows. Kept rows that have gone are left out.
    if (!keptSelection.empty()) {
        long index;
        _jdvsection* section;
        std::copy_if(keptSelection.begin(), keptSelection.end(), std::back_inserter(rows),
                     [&](void* row) { return jdataview_findrow(model, row, &index, &section); });
        return rows;
    }
    const juce::SparseSet<int> selected = listBox->getSelectedRows();
    for (int i = 0; i < selected.size(); ++i) {
        DataViewCell cell;
        bool header;
        if (listBox->rowToSectionAndRow(selected[i], &cell.section, cell.row, header) && !header)
            if (void* const row = nameOf(cell).row)
                rows.push_back(row);
    }
    return rows;
}

int DataViewComponent::selectedRowCount() const {
    return (int)getSelectedRowReferences().size();
}

// The client hears of it only when one of them can't be selected.
void DataViewComponent::selectRows(const std::vector<void*>& rows) {
    if (!listBox || !model)
        return;
    // Else getSelectedRowReferences() would go on answering with the kept rows.
    keptSelection.clear();
    juce::SparseSet<int> selected;
    for (void* const row : rows) {
        long index;
        _jdvsection* section;
        if (!jdataview_findrow(model, row, &index, &section))
            continue;
        const int listRow = listBox->sectionAndRowToRow(section, (int)index);
        if (listRow >= 0)
            selected.addRange({listRow, listRow + 1});
    }
    // Three rows of which one has gone give a selection of 2, and the client is told. With all
    // found it isn't, because the same rows are selected as were asked for. A row given twice
    // counts once and so leads to a notice, too.
    listBox->setSelectedRows(selected, selected.size() == (int)rows.size()
                                           ? juce::dontSendNotification
                                           : juce::sendNotification);
}

void DataViewComponent::deselect() {
    keptSelection.clear();
    if (listBox)
        listBox->deselectAllRows();
}

void DataViewComponent::keepSelection() {
    // To be called before rows change, while the list's places still mean the same rows. Further
    // calls until updateRows() leave the first state alone, so that rows removed in between stay
    // on record.
    if (keptSelection.empty())
        keptSelection = getSelectedRowReferences();
}

// --- Scrolling

juce::ScrollBar* DataViewComponent::getHorizScrollBar() const {
    // Belongs to the list: the pointer mustn't be kept beyond patcherinvis().
    return listBox ? &listBox->getHorizontalScrollBar() : nullptr;
}

juce::ScrollBar* DataViewComponent::getVertScrollBar() const {
    return listBox ? &listBox->getVerticalScrollBar() : nullptr;
}

void DataViewComponent::setScrollBarsShown(bool vertical, bool horizontal) {
    if (listBox)
        listBox->getViewport()->setScrollBarsShown(vertical, horizontal);
}

void DataViewComponent::scrollToSection(void* section) {
    if (listBox)
        listBox->scrollToSectionHeader(section);
}

void DataViewComponent::scrollToCell(const _celldesc& cell) {
    if (!listBox)
        return;
    const SafePointer<DataViewComponent> there(this);
    listBox->scrollToEnsureSectionRowIsOnscreen(cell.section, (int)cell.row);
    if (there && listBox && cell.column >= 0)
        listBox->scrollToEnsureColumnIsOnscreen((int)cell.column);
}

// --- Cells with components

DataTableComponent* DataViewComponent::findCell(const DataViewCell& cell) const {
    // Null also for a cell that shows plain text and for a row without components at the moment.
    return listBox ? dynamic_cast<DataTableComponent*>(
                         listBox->getSectionCellComponent(cell.section, cell.column, cell.row))
                   : nullptr;
}

// In place while the cell's component is the one that the client wants for the same row; otherwise
// the table makes it anew.
void DataViewComponent::refreshCell(const DataViewCell& cell) {
    const SafePointer<DataViewComponent> there(this);
    // Asking for the component runs the client, who may take the old one away.
    const SafePointer<DataTableComponent> shown(findCell(cell));
    const Name name = nameOf(cell);
    long options;
    symbol* argument;
    const long kind = jdataview_getcellcomponent(model, name.column, name.row, &options, &argument);
    if (!there || !listBox)
        return;
    // The same place can stand for another row after sorting, so the reference is compared, too. A
    // matching component just reads its value again; a wrong, missing or superfluous one needs
    // updateTable(). A cell that has none and wants none is only repainted.
    if (shown && shown->getCell().reference == name.row && shown->isStill(kind, options, argument))
        shown->show({cell.section, cell.row, cell.column, name.row});
    else if (shown || kind != JCOLUMN_COMPONENT_NONE)
        updateTable();
    if (there && listBox)
        listBox->repaint(
            listBox->getSectionCellPosition(cell.section, cell.column, cell.row, true));
}

void DataViewComponent::refreshRow(void* section, int row) {
    const SafePointer<DataViewComponent> there(this);
    // A row without a component isn't on screen and reads its values when it appears.
    if (!listBox->getSectionRowComponent(section, row))
        return;
    for (int i = 0; there && listBox && i < listBox->getHeader().getNumColumns(true); ++i)
        refreshCell({section, row, getColumnIdOfIndex(i, 1)});
    if (there && listBox) // behind the last column, too
        listBox->repaintRow(listBox->sectionAndRowToRow(section, row));
}

void DataViewComponent::refreshColumn(int columnId) {
    const SafePointer<DataViewComponent> there(this);
    // Goes by list rows, of which section headers are skipped. With 10 as the first and 8 on
    // screen, this is 10 to 19; the extra one leaves room for rows cut off at the edges. Where
    // there is no row at the top, first is negative and nothing is done.
    const int first = listBox->getRowContainingPosition(0, listBox->getViewport()->getY());
    const int last = first + listBox->getNumRowsOnScreen() + 1;
    for (int i = first; there && listBox && first >= 0 && i <= last; ++i) {
        DataViewCell cell{nullptr, 0, columnId};
        bool header;
        if (listBox->rowToSectionAndRow(i, &cell.section, cell.row, header) && !header)
            refreshCell(cell);
    }
}

void DataViewComponent::setCellEnabled(const DataViewCell& cell, bool on) {
    // Reaches only a component that exists now; one made later asks jdataview_isenabled().
    if (DataTableComponent* const shown = findCell(cell))
        shown->setEnabled(on);
}

void DataViewComponent::editSectionCell(const DataViewCell& cell) {
    const SafePointer<DataViewComponent> there(this);
    DataTableComponent* shown = findCell(cell);
    // A row out of sight has no component to edit; scrolling to it can make one.
    if (!shown) {
        listBox->scrollToEnsureSectionRowIsOnscreen(cell.section, cell.row);
        shown = there ? findCell(cell) : nullptr;
    }
    if (shown)
        shown->edit();
}

void DataViewComponent::keepEdit(const DataViewCell& cell, const juce::String& text,
                                 juce::Range<int> selection) {
    if (!nameOf(cell).row)
        return;
    // The latest one wins. The cell carries the row's reference, by which resumeEdit() finds it
    // wherever it is then.
    keptEdit = {cell, text, selection};
    triggerAsyncUpdate();
}

void DataViewComponent::resumeEdit() {
    // Taken out first, so that it is tried once, even when its row isn't found.
    const Edit edit = std::exchange(keptEdit, {});
    long index;
    _jdvsection* section;
    if (!listBox || !model || !edit.cell.reference ||
        !jdataview_findrow(model, edit.cell.reference, &index, &section))
        return;
    const SafePointer<DataViewComponent> there(this);
    const DataViewCell place{section, (int)index, edit.cell.column};
    editSectionCell(place);
    DataTableComponent* const cell = there ? findCell(place) : nullptr;
    if (juce::TextEditor* const editor = cell ? cell->getTextEditor() : nullptr) {
        // Set without a change message; the selection follows, as it counts characters of this
        // text.
        editor->setText(edit.text, false);
        editor->setHighlightedRegion(edit.selection);
    }
}

// The table hands over its old component and uses what comes back, or none for null. Holding it in
// a unique_ptr deletes it on every early return and when another takes its place. A component is
// used again for the same row as long as the client wants the same kind, options and argument;
// then show() is enough.
juce::Component* DataViewComponent::refreshComponentForSectionCell(void* section, int row,
                                                                   int columnId, bool,
                                                                   juce::Component* existing) {
    auto shown = std::unique_ptr<juce::Component>(existing);
    const DataViewCell place{section, row, columnId};
    const Name name = nameOf(place);
    if (!name.column || !name.row)
        return nullptr;
    const SafePointer<DataViewComponent> there(this);
    long options;
    symbol* argument;
    const long kind = jdataview_getcellcomponent(model, name.column, name.row, &options, &argument);
    if (!there || !listBox || kind == JCOLUMN_COMPONENT_NONE)
        return nullptr;
    auto* cell = dynamic_cast<DataTableComponent*>(shown.get());
    // Asked now, as the component may be deleted below. It stays true when the same component goes
    // on, or when the edited row has gone and the new cell takes over the editing.
    bool editing = cell && cell->isEditing();
    if (!cell || cell->getCell().reference != name.row || !cell->isStill(kind, options, argument)) {
        // An edit stays with its row, unless that has gone.
        if (editing && nameOf(cell->getCell()).row)
            editing = false;
        // make() runs before reset() deletes the old cell, and nothing may use the old one from
        // here on. An unknown kind leaves the place without a component.
        shown.reset(cell = DataTableComponent::make(this, kind, options, argument));
        if (!cell)
            return nullptr;
        // make() has already applied the cell's own options; this can only disable further.
        if (!jdataview_isenabled(model, name.row, columnId))
            cell->setEnabled(false);
    }
    // Otherwise a click on the row would take the keyboard from what is in the cell.
    if (juce::Component* const rowComponent = listBox->getSectionRowComponent(section, row))
        rowComponent->setMouseClickGrabsKeyboardFocus(false);
    cell->show({section, row, columnId, name.row});
    if (editing && there)
        cell->edit();
    return shown.release();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
