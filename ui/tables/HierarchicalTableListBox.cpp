/*
 * Turns the flat rows of a juce::TableListBox into rows within sections, and passes drawing,
 * clicks, keys and selection on to a model. The base class calls with a list row, a Rows made on
 * the spot from the model's present answers finds its Place, and the model gets the section and
 * the row in it. As no rows are remembered here, the model has to change first and updateRows()
 * come after. Header rows are components that draw themselves and toggle their section. A Call on
 * the stack keeps the table alive if the model retires it meanwhile; sections is null from then
 * on.
 */
#include "ui/tables/HierarchicalTableListBox.h"

#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/translation.h"

#include <cstdio>
#include <cstdlib>
#include <utility>

using Rows = SectionedRows<HierarchicalTableListBoxModel>;
using Place = Rows::Place;

// Whether there is anything to switch, whichever way the switch stands now: 25 rows with a default
// of 10 give true, 10 rows with a default of 10 give false, and so does a default of 0, which sets
// no limit.
bool HierarchicalTableListBoxModel::sectionShowsMoreOrLess(void* section) {
    const int few = getSectionDefaultShowingItemCount(section);
    return few != 0 && getNumRowsForSection(section) > few;
}

juce::String HierarchicalTableListBoxModel::getSectionHeaderShowMoreText(void* section) {
    const int few = getSectionDefaultShowingItemCount(section);
    // 25 rows with a default of 10 leave 15 for the text. The max keeps a section that is shorter
    // than its default at 0.
    const int more = few == 0 ? 0 : std::max(0, getNumRowsForSection(section) - few);
    // snprintf cuts a longer text off after 255 bytes. Each format is given one int, so a
    // translation has to keep its single %d.
    char text[256];
    if (sectionShowsAll(section))
        snprintf(text, sizeof text, format_tr("Show First %d Results"), few);
    else
        snprintf(text, sizeof text, format_tr("Show %d More"), more);
    return juce::String::fromUTF8(text);
}

namespace {

// Stands in the first column of a section's first row, and covers the whole row. Made anew whenever
// the row is refreshed.
class HTLBSectionHeaderComponent : public juce::Component {
public:
    HTLBSectionHeaderComponent(HierarchicalTableListBox& owner,
                               HierarchicalTableListBoxModel& sectionModel, void* shownSection,
                               bool isSelected)
        : list(owner), model(sectionModel), section(shownSection), selected(isSelected) {}

    void paint(juce::Graphics& g) override {
        // The model may have dropped the section since this component was made, and must not be
        // asked about a pointer it no longer knows. hasSection() is false for a retired table too,
        // so its model isn't reached from here.
        if (!list.hasSection(section)) // the row will be refreshed
            return;
        const int width = getWidth(), height = getHeight();
        const bool marked = selected && model.sectionHeaderIsSelectable(section);
        // The gradient runs between the colours of rows 1 and 2, which differ where the model
        // alternates them. They are asked for whatever the section holds, so the model has to
        // answer for rows that don't exist.
        if (model.sectionHeaderDrawsGradient(section)) {
            const juce::Colour top =
                model.getSectionItemBackgroundColour(section, 1, false).brighter(0.1f);
            const juce::Colour bottom =
                model.getSectionItemBackgroundColour(section, 2, false).darker(0.1f);
            g.setGradientFill(juce::ColourGradient::vertical(top, 0, bottom, (float)height));
        } else {
            g.setColour(model.getSectionHeaderBackgroundColour(section, marked));
        }
        g.fillAll();

        // Both start as false, so a model that leaves them alone gets no lines.
        bool top = false, bottom = false;
        model.getSectionHeaderOutline(top, bottom);
        g.setColour(model.getSectionHeaderOutlineColour(section, marked));
        if (top)
            g.fillRect(0, 0, width, 1);
        if (bottom)
            g.fillRect(0, height - 1, width, 1);

        const juce::Colour text = model.getSectionHeaderTextColour(section, selected);
        paint_disclosure_triangle(g, height, model.isSectionOpen(section), text);
        g.setColour(text);
        const juce::Font font = interface_font(15, "Bold");
        g.setFont(font);
        // Without an icon the name starts at 26. An icon is a square 4 pixels lower than the row:
        // at a height of 20 it reaches from 26 to 42, and the name starts at 52, which leaves a
        // gap of 10.
        int x = 26;
        if (const juce::Image icon = model.getSectionHeaderIcon(section); icon.isValid()) {
            g.drawImage(icon, {26, 2, (float)height - 4, (float)height - 4});
            x = height + 32;
        }
        if (width > x)
            g.drawText(model.getSectionHeaderName(section), x, 0, width - x, height - 1,
                       juce::Justification::centredLeft, true);
        if (model.isSectionOpen(section) && model.sectionShowsMoreOrLess(section)) {
            const juce::String more = model.getSectionHeaderShowMoreText(section);
            // Measured in the font that draws it, so that the text ends 5 pixels before the right
            // edge: a width of 400 and a text of 80 give 315. mouseDown() compares clicks with
            // this value.
            moreX = width - 5 - font.getStringWidth(more);
            g.drawText(more, moreX, 0, width - moreX, height, juce::Justification::centredLeft,
                       true);
        }
    }

    // The table sizes this component like the first column's cell. It then widens itself to its
    // parent, the row, because the other columns of a header row have no component of their own.
    void resized() override {
        if (const juce::Component* const row = getParentComponent())
            setSize(row->getWidth(), getHeight()); // calls this once more, with nothing to change
    }

    // Toggling refreshes the rows, which deletes this component and puts a new one in its place.
    // So the call into the list comes last, and no member may be touched after it.
    void mouseDown(const juce::MouseEvent& e) override {
        if (e.x <= 17)
            list.toggleHeaderOpen(section);
        else if (e.x > moreX && model.sectionShowsMoreOrLess(section))
            list.toggleMoreOrLess(section);
    }

    void mouseDoubleClick(const juce::MouseEvent&) override { list.toggleHeaderOpen(section); }

private:
    HierarchicalTableListBox& list;
    HierarchicalTableListBoxModel& model;
    void* const section;
    const bool selected;
    int moreX = 0; // where the text begins that shows more, or less

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(HTLBSectionHeaderComponent)
};

// Its menu offers to fit columns to what they hold.
class HierarchicalTableHeaderComponent : public juce::TableHeaderComponent {
public:
    explicit HierarchicalTableHeaderComponent(HierarchicalTableListBox& owner) : list(owner) {}

    void addMenuItems(juce::PopupMenu& menu, int columnIdClicked) override {
        if (list.isAutoSizeMenuOptionShown()) {
            // Column 0 means that the click hit no column, so there is none to size and the item
            // is greyed out.
            menu.addItem(oneColumn, TRANS("Auto-size this column"), columnIdClicked != 0);
            menu.addItem(allColumns, TRANS("Auto-size all columns"), getNumColumns(true) > 0);
            menu.addSeparator();
        }
        TableHeaderComponent::addMenuItems(menu, columnIdClicked);
    }

    void reactToMenuItem(int item, int columnIdClicked) override {
        if (item == oneColumn) {
            list.autoSizeColumn(columnIdClicked);
        } else if (item == allColumns) {
            list.autoSizeAllColumns();
            // The widths just found seldom add up to the width of the list, so they are scaled to
            // fill it. This only has an effect where the header is set to stretch its columns.
            resizeAllColumnsToFit(list.getVisibleContentWidth());
        } else {
            TableHeaderComponent::reactToMenuItem(item, columnIdClicked);
        }
    }

    // On the edge where a column is resized.
    void mouseDoubleClick(const juce::MouseEvent& e) override {
        // An edge at x = 120 takes clicks from 117 to 123. Columns are tried from the left, so
        // where two edges are that close together, the left one wins.
        constexpr int near = 3; // as for the base class
        for (int i = 0; i < getNumColumns(true); ++i)
            if (std::abs(e.x - getColumnPosition(i).getRight()) <= near)
                return list.autoSizeColumn(getColumnIdOfIndex(i, true));
    }

private:
    // The base class uses column ids as the ids of its own menu items, and reactToMenuItem() looks
    // for these two first. No column may therefore have either number as its id.
    enum { oneColumn = 0xf836743, allColumns = 0xf836744 };

    HierarchicalTableListBox& list;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(HierarchicalTableHeaderComponent)
};

} // namespace

// Finds out which cell the mouse is over. Only the row itself counts: what a cell shows tells of
// its own mouse.
class HierarchicalTableListBox::CellMouse : public juce::MouseListener {
public:
    // With true, events from components nested in the list arrive as well, which is needed because
    // the rows are such components. tell() drops those that come from elsewhere.
    explicit CellMouse(HierarchicalTableListBox& owner) : list(owner) {
        list.addMouseListener(this, true);
    }
    // The list owns this listener as a member, so it goes before the Component base that it
    // unregisters from.
    ~CellMouse() override { list.removeMouseListener(this); }

    void mouseEnter(const juce::MouseEvent& e) override {
        // The column is kept for mouseExit(), where e.x may lie outside the row. The model thus
        // hears of the same column on entering and leaving, even if the mouse has moved on to
        // another in between.
        tell(e, column = list.getHeader().getColumnIdAtX(e.x),
             &HierarchicalTableListBoxModel::mouseEnteredSectionCell);
    }
    void mouseMove(const juce::MouseEvent& e) override {
        tell(e, list.getHeader().getColumnIdAtX(e.x),
             &HierarchicalTableListBoxModel::mouseMovedInSectionCell);
    }
    void mouseExit(const juce::MouseEvent& e) override {
        tell(e, std::exchange(column, 0), &HierarchicalTableListBoxModel::mouseExitedSectionCell);
    }

private:
    using Hook = void (HierarchicalTableListBoxModel::*)(void*, int, int, const juce::MouseEvent&);

    void tell(const juce::MouseEvent& e, int columnId, Hook hook) {
        // The list box knows its own row components, and the table's row lies inside one of those,
        // hence the parent. For something inside a cell the parent is the table's row, which gives
        // -1, and the event is dropped.
        const int listRow = list.getRowNumberOfComponent(e.eventComponent->getParentComponent());
        if (columnId == 0 || listRow < 0 || !list.sections)
            return;
        const Place place = Rows(*list.sections).find(listRow);
        const Call call(list);
        if (place.section && !place.header)
            (list.sections->*hook)(place.section, place.row, columnId, e);
    }

    HierarchicalTableListBox& list;
    int column = 0; // where the mouse came into the row
};

// Calls nest, and only the outermost one acts. If the table was retired meanwhile, it owns itself,
// and deleting it here would pull it away from base class code further up the stack. So ownership
// moves into a message that is handled after all of that has returned; the shared_ptr is there
// because a std::function must be copyable. Otherwise afterCalls runs, emptied first, so that it
// may set another or call the model again without being run twice.
HierarchicalTableListBox::Call::~Call() {
    if (--list.calls > 0)
        return;
    // Whoever called comes back to the table, but not to its model any more.
    if (list.self)
        juce::MessageManager::callAsync([gone = std::shared_ptr(std::move(list.self))] {});
    else if (list.afterCalls)
        std::exchange(list.afterCalls, nullptr)();
}

// The base gets no model at first, since the TableListBoxModel part of this object is constructed
// after it. setModel(this) comes last because it makes the table ask for rows, for which sections
// and the row height have to be in place.
HierarchicalTableListBox::HierarchicalTableListBox(const juce::String& name,
                                                   HierarchicalTableListBoxModel* model)
    : TableListBox(name, nullptr), sections(model), cellMouse(std::make_unique<CellMouse>(*this)) {
    setHeader(std::make_unique<HierarchicalTableHeaderComponent>(*this));
    if (model)
        setRowHeight(model->getRowHeight());
    setModel(this);
}

HierarchicalTableListBox::~HierarchicalTableListBox() {
    // Cleared first, so that whatever setModel() sets off finds no rows and leaves the model
    // alone. The base must then forget this object as its model, because that part of it is
    // destroyed before the TableListBox is.
    sections = nullptr;
    setModel(nullptr);
}

void HierarchicalTableListBox::retire(std::unique_ptr<HierarchicalTableListBox> list) {
    if (!list)
        return;
    // Cleared before the table leaves its parent, so that events caused by the removal no longer
    // reach the model.
    list->sections = nullptr;
    list->afterCalls = nullptr;
    if (juce::Component* const parent = list->getParentComponent())
        parent->removeChildComponent(list.get());
    if (list->calls > 0) {
        // Somebody is still inside a call, so the table becomes its own owner until the last Call
        // ends. With no call running, the parameter deletes it on return.
        HierarchicalTableListBox& kept = *list;
        kept.self = std::move(list);
    }
}

// --- Rows

bool HierarchicalTableListBox::hasSection(void* section) const {
    // Pointers are compared and never followed, so it is fine to ask about a section that no
    // longer exists. A retired table has none.
    for (int i = 0; sections && i < sections->getNumSections(); ++i)
        if (sections->getSectionAtIndex(i) == section)
            return true;
    return false;
}

bool HierarchicalTableListBox::rowToSectionAndRow(int listRow, void** section, int& row,
                                                  bool& header) const {
    const Place place = sections ? Rows(*sections).find(listRow) : Place();
    *section = place.section;
    row = place.row;
    header = place.header;
    return place.section != nullptr;
}

int HierarchicalTableListBox::sectionAndRowToRow(void* section, int row) const {
    if (!hasSection(section))
        return -1;
    const int header = sections->isSectionHeaderVisible(section) ? 1 : 0;
    const Rows rows(*sections);
    // The header counts as a row here, and row -1 stands for it. With a visible header and a count
    // of 4, row 2 passes as 3 < 4, while row 3 fails as 4 < 4 and gives -1.
    return row + header < rows.count(section) ? rows.listRow(section, row).value_or(-1) : -1;
}

int HierarchicalTableListBox::sectionRowCount(void* section) const {
    return hasSection(section) ? Rows(*sections).count(section) : 0;
}

int HierarchicalTableListBox::getNumRows() {
    return sections ? Rows(*sections).count() : 0;
}

juce::Component* HierarchicalTableListBox::getSectionCellComponent(void* section, int columnId,
                                                                   int row) const {
    return getCellComponent(columnId, sectionAndRowToRow(section, row));
}

juce::Rectangle<int>
HierarchicalTableListBox::getSectionCellPosition(void* section, int columnId, int row,
                                                 bool relativeToComponentTopLeft) const {
    return getCellPosition(columnId, sectionAndRowToRow(section, row), relativeToComponentTopLeft);
}

juce::Component* HierarchicalTableListBox::getSectionRowComponent(void* section, int row) const {
    return getComponentForRowNumber(sectionAndRowToRow(section, row));
}

// --- Sections

// Where columns fill the list, they leave room for a scroll bar that has come, and take it back.
void HierarchicalTableListBox::updateRows() {
    // updateContent() calls the model, and when the last of those calls ends, afterCalls may
    // delete the table.
    const SafePointer<HierarchicalTableListBox> there(this);
    updateContent();
    if (!there)
        return;
    const bool scrolls = getVerticalScrollBar().isVisible();
    const int room = getVisibleContentWidth();
    // The exchange stands first so that the new state is stored every time. Columns are fitted
    // when the scroll bar comes or goes, and also when it stays but they are too wide: a total of
    // 600 in a room of 582 shrinks to 582.
    if (std::exchange(hasScrollBar, scrolls) != scrolls ||
        (scrolls && getHeader().getTotalWidth() > room))
        getHeader().resizeAllColumnsToFit(room);
}

void HierarchicalTableListBox::toggleHeaderOpen(void* section) {
    if (!hasSection(section))
        return;
    // Without it, a model that retires the table from one of these calls would have it deleted
    // before updateRows().
    const Call call(*this);
    sections->sectionSetOpen(section, !sections->isSectionOpen(section));
    // Asked again, since the model may have dropped the section or retired the table while opening
    // it.
    if (hasSection(section))
        sections->sectionOpeningChanged(section);
    updateRows();
    repaint();
}

void HierarchicalTableListBox::toggleMoreOrLess(void* section) {
    if (!hasSection(section))
        return;
    const Call call(*this);
    sections->sectionSetShowsAll(section, !sections->sectionShowsAll(section));
    if (hasSection(section))
        sections->sectionShowsAllChanged(section);
    updateRows();
    repaint();
}

void HierarchicalTableListBox::scrollToSectionHeader(void* section) {
    if (hasSection(section))
        Rows(*sections).scrollToHeader(*this, section);
}

void HierarchicalTableListBox::scrollToEnsureSectionRowIsOnscreen(void* section, int row) {
    if (const int listRow = sectionAndRowToRow(section, row); listRow >= 0)
        scrollToEnsureRowIsOnscreen(listRow);
}

// --- Selection

void HierarchicalTableListBox::selectRowInSection(void* section, int row, bool dontScroll,
                                                  bool deselectOthersFirst) {
    // A row that isn't shown leaves the selection as it was, and the others aren't deselected
    // either.
    if (const int listRow = sectionAndRowToRow(section, row); listRow >= 0)
        selectRow(listRow, dontScroll, deselectOthersFirst);
}

void HierarchicalTableListBox::flipRowSelectionInSection(void* section, int row) {
    if (const int listRow = sectionAndRowToRow(section, row); listRow >= 0)
        flipRowSelection(listRow);
}

bool HierarchicalTableListBox::isRowSelectedInSection(void* section, int row) const {
    return isRowSelected(sectionAndRowToRow(section, row));
}

// The section is set to null first, so that the caller can read it even if the table has retired.
juce::SparseSet<int> HierarchicalTableListBox::getSelectedRowsAndSection(void** section) const {
    *section = nullptr;
    return sections ? Rows(*sections).convert(getSelectedRows(), section) : juce::SparseSet<int>();
}

void HierarchicalTableListBox::selectNext() {
    if (sections)
        Rows(*sections).step(*this, 1, sections->selectionIsCircular, sections->topIsSelectable);
}

void HierarchicalTableListBox::selectPrevious() {
    if (sections)
        Rows(*sections).step(*this, -1, sections->selectionIsCircular, sections->topIsSelectable);
}

// --- Keys

bool HierarchicalTableListBox::keyPressed(const juce::KeyPress& key) {
    const Call call(*this);
    // False lets the key travel on to the parent component.
    if (!sections || sections->ignoreAllKeyPresses())
        return false;
    // The base class goes first, and may call the model through returnKeyPressed() or
    // deleteKeyPressed(). The model may retire the table there, which is why otherKeyPressed()
    // tests sections anew.
    return TableListBox::keyPressed(key) || otherKeyPressed(key, getLastRowSelected());
}

bool HierarchicalTableListBox::keyStateChanged(bool isKeyDown) {
    return sections && !sections->ignoreAllKeyPresses() && TableListBox::keyStateChanged(isKeyDown);
}

bool HierarchicalTableListBox::otherKeyPressed(const juce::KeyPress& key, int lastRow) {
    if (!sections)
        return false;
    const Call call(*this);
    const Place place = Rows(*sections).find(lastRow);
    if (!place.section)
        return sections->keyPressedWhenNothingSelected(key);
    if (key.isKeyCode(juce::KeyPress::upKey)) {
        selectPrevious();
        return true;
    }
    if (key.isKeyCode(juce::KeyPress::downKey)) {
        selectNext();
        return true;
    }
    return sections->otherKeyPressedInSection(key, place.section, place.row);
}

void HierarchicalTableListBox::returnKeyPressed(int lastRow) {
    const Call call(*this);
    // A selected header counts here too, unlike for clicks.
    if (const Place place = sections ? Rows(*sections).find(lastRow) : Place(); place.section)
        sections->returnKeyPressedInSection(place.section, place.row);
}

void HierarchicalTableListBox::deleteKeyPressed(int lastRow) {
    if (!sections)
        return;
    const Call call(*this);
    if (const Place place = Rows(*sections).find(lastRow); place.section)
        sections->deleteKeyPressedInSection(place.section, place.row);
    else
        sections->keyPressedWhenNothingSelected(juce::KeyPress(juce::KeyPress::deleteKey));
}

// --- Cells

void HierarchicalTableListBox::paintRowBackground(juce::Graphics& g, int listRow, int width,
                                                  int height, bool selected) {
    // An Asking rather than a Call, so that isAskingForCells() is true while the model paints.
    // Header rows are left out, as their component covers the whole row.
    const Asking call(*this);
    if (const Place place = sections ? Rows(*sections).find(listRow) : Place();
        place.section && !place.header)
        sections->paintSectionRowBackground(g, place.section, place.row, width, height, selected);
}

void HierarchicalTableListBox::paintCell(juce::Graphics& g, int listRow, int columnId, int width,
                                         int height, bool selected) {
    const Asking call(*this);
    if (const Place place = sections ? Rows(*sections).find(listRow) : Place();
        place.section && !place.header)
        sections->paintSectionCell(g, place.section, place.row, columnId, width, height, selected);
}

juce::Component* HierarchicalTableListBox::refreshComponentForCell(int listRow, int columnId,
                                                                   bool selected,
                                                                   juce::Component* existing) {
    const Asking call(*this);
    // The caller hands over the existing component, and whatever is returned takes its place.
    // Holding it here deletes it on each path that doesn't pass it on.
    std::unique_ptr<juce::Component> owned(existing);
    const Place place = sections ? Rows(*sections).find(listRow) : Place();
    if (!place.section)
        return nullptr;
    if (place.header) {
        // Counted among visible columns in their present order, so the header stays leftmost when
        // columns are moved or hidden.
        const bool first = getHeader().getIndexOfColumnId(columnId, true) == 0;
        return first ? new HTLBSectionHeaderComponent(*this, *sections, place.section, selected)
                     : nullptr;
    }
    // The model must only get back components that it made itself. After the reset, release()
    // hands it null, and it makes a new one.
    if (dynamic_cast<HTLBSectionHeaderComponent*>(existing)) // the row was a header
        owned.reset();
    return sections->refreshComponentForSectionCell(place.section, place.row, columnId, selected,
                                                    owned.release());
}

juce::String HierarchicalTableListBox::getCellTooltip(int listRow, int columnId) {
    const Call call(*this);
    const Place place = sections ? Rows(*sections).find(listRow) : Place();
    return place.section && !place.header
               ? sections->getSectionCellTooltip(place.section, place.row, columnId)
               : juce::String();
}

int HierarchicalTableListBox::getColumnAutoSizeWidth(int columnId) {
    const Call call(*this);
    int width = 0;
    // The widest section decides: 80, 120 and 95 give 120. Closed sections are asked as well.
    // sections is tested on each turn because the model may retire the table in between. A result
    // of 0 makes the base class leave the column as it is.
    for (int i = 0; sections && i < sections->getNumSections(); ++i)
        width = std::max(width, sections->getColumnAutoSizeWidthForSection(
                                    sections->getSectionAtIndex(i), columnId));
    return width;
}

// --- What the user does

void HierarchicalTableListBox::cellClicked(int listRow, int columnId, const juce::MouseEvent& e) {
    const Call call(*this);
    if (const Place place = sections ? Rows(*sections).find(listRow) : Place();
        place.section && !place.header)
        sections->sectionCellClicked(place.section, place.row, columnId, e);
}

void HierarchicalTableListBox::cellDoubleClicked(int listRow, int columnId,
                                                 const juce::MouseEvent& e) {
    const Call call(*this);
    if (const Place place = sections ? Rows(*sections).find(listRow) : Place();
        place.section && !place.header)
        sections->sectionCellDoubleClicked(place.section, place.row, columnId, e);
}

void HierarchicalTableListBox::backgroundClicked(const juce::MouseEvent& e) {
    const Call call(*this);
    if (sections)
        sections->backgroundClicked(e);
}

void HierarchicalTableListBox::sortOrderChanged(int columnId, bool forwards) {
    const Call call(*this);
    if (sections)
        sections->sortOrderChanged(columnId, forwards);
}

void HierarchicalTableListBox::selectedRowsChanged(int lastRow) {
    const Call call(*this);
    if (!sections)
        return;
    // A selected header has no row to report, so the model hears the same as when nothing is
    // selected.
    if (const Place place = Rows(*sections).find(lastRow); place.section && !place.header)
        sections->selectedRowsChangedInSection(place.section, place.row);
    else
        sections->allRowsUnselected();
}

juce::var HierarchicalTableListBox::getDragSourceDescription(const juce::SparseSet<int>& rows) {
    const Call call(*this);
    if (!sections)
        return {};
    void* section;
    const juce::SparseSet<int> converted = Rows(*sections).convert(rows, &section);
    return sections->getSectionDragSourceDescription(section, converted);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
