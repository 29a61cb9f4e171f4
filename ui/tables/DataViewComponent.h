// Shows a data view in a patcher view. It keeps what concerns the screen only: for each cell it
// asks the data view, and through it the client.
//
// It belongs to the box that shows it, and may be there longer than its data view: then it is
// empty.
#pragma once

#include "ui/DragRecipient.h"
#include "ui/tables/HierarchicalTableListBox.h"
#include "ui/tables/jdataview.h"
#include "ui/widgets/EmptyMessage.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>
#include <vector>

class InfoButtonComponent;
class TableHeaderCaptionTracker;
class DataTableComponent;
class DataViewClickScreenComponent;
class PatcherComponent;

// Rows count within their section. A cell that is being edited also knows its row's reference: then
// it means that row, wherever it stands by now.
struct DataViewCell {
    void* section = nullptr;
    int row = -1;
    int column = -1; // id
    void* reference = nullptr;

    bool isAt(const DataViewCell& other) const {
        return section == other.section && row == other.row && column == other.column;
    }
};

class DataViewComponent : public juce::Component,
                          public HierarchicalTableListBoxModel,
                          public DragRecipient,
                          private juce::ComponentListener,
                          private juce::TableHeaderComponent::Listener,
                          private juce::AsyncUpdater {
public:
    explicit DataViewComponent(_jdataview* shownModel);
    ~DataViewComponent() override;

    void patchervis(void* view);
    void patcherinvis(void* view);
    void obscuring(void* view, bool closing); // closes the popup of a colour
    void forgetModel();
    void* getPatcherView() const { return patcherView; }
    _jdataview* getModel() const { return model; }
    void handleNotification(_jdataview* from, symbol* name, void* data);

    // What the data view asks of one of its views.
    std::vector<void*> getSelectedRowReferences() const; // in their order
    int selectedRowCount() const;
    void selectRows(const std::vector<void*>& rows); // those that are shown, and no others
    void deselect();
    void keepSelection();      // for the next time that the rows are shown anew
    int getSortColumn() const; // id, or 0
    int getColumnIdOfIndex(int index, int onlyVisible) const;
    int getVisibleIndexOfColumn(_jcolumn* column) const;
    void appendColumnInfo(_dictionary* widths) const;
    juce::ScrollBar* getHorizScrollBar() const;
    juce::ScrollBar* getVertScrollBar() const;
    void setScrollBarsShown(bool vertical, bool horizontal);
    void scrollToSection(void* section);
    void scrollToCell(const _celldesc& cell);
    bool enableCellTextMenu(bool forPaste) const;
    void cellCut();
    void cellCopy();
    void cellPaste();

    // --- For cells

    const juce::Font& getFont() const { return font; }
    HierarchicalTableListBox* getListBox() const { return listBox.get(); }
    void* getContext() const { return context; }
    void setEditedCell(const DataViewCell& cell) { editedCell = cell; }
    // For a cell that goes while its text is edited. The edit goes on where its row is then.
    void keepEdit(const DataViewCell& cell, const juce::String& text, juce::Range<int> selection);
    bool shouldDrawBottomLine() const { return model && jdataview_getpaintcellseparator(model); }
    // Cells open one menu at a time.
    bool isMenuShowing() const { return menuShowing; }
    void setMenuShowing(bool showing) { menuShowing = showing; }

    // -1 when the client couldn't be asked.
    long getSectionCellText(const DataViewCell& cell, char* text, int size);
    long getSectionCellTextLength(const DataViewCell& cell, long* length);
    long getSectionCellValues(const DataViewCell& cell, long* count, atom* value); // room for 512
    long getSectionCellUnitSyms(const DataViewCell& cell, long* count, atom** units);
    long getSectionCellMenu(const DataViewCell& cell, long* count, atom* items, char** enabled,
                            long* ticked);
    t_jsurface* getSectionCellIcon(const DataViewCell& cell);
    void getSectionCellFileTypes(const DataViewCell& cell, long* count, uint32_t** types,
                                 char* allocated);
    juce::String getSectionCellFilterVal(const DataViewCell& cell);
    juce::String getSectionCellDescription(const DataViewCell& cell);
    bool canEditSectionCell(const DataViewCell& cell);
    juce::Colour getSectionCellTextColour(const DataViewCell& cell);
    long getSectionCellTextStyle(const DataViewCell& cell);
    double getSectionCellIndent(const DataViewCell& cell);
    int64_t getSectionCellIntegerValue(const DataViewCell& cell);
    double getSectionCellDoubleValue(const DataViewCell& cell);

    // What the user changes lies between the first and the last of these.
    void notifyBeginChange(const DataViewCell& cell);
    void setSectionCellValues(const DataViewCell& cell, long count, atom* value);
    void setSectionCellIntegerValue(const DataViewCell& cell, int64_t value);
    void setSectionCellDoubleValue(const DataViewCell& cell, double value);
    // False: that text can't be its value.
    bool setSectionCellTextValue(const DataViewCell& cell, const juce::String& text, bool oneSymbol,
                                 bool stringObject);
    void notifyEndChange(const DataViewCell& cell);

    void notifySectionCellClicked(const DataViewCell& cell);
    void notifySectionCellContextualClicked(const DataViewCell& cell);

    void drawTextInCell(juce::Graphics& g, juce::Colour colour, const juce::String& text, double x,
                        double width, double height, long styleFlags, bool infoButtonShown);
    void customPaint(symbol* message, juce::Graphics& g, const DataViewCell& cell, int width,
                     int height, bool selected);

    // --- For what floats over it

    juce::String getCellClue(const DataViewCell& cell);
    juce::Rectangle<int> getScreenBoundsOf(const DataViewCell& cell) const;
    void removeInfoButton();

    // The colour whose popup is open, and a cover that tells its target of clicks beside it.
    void setColourCell(DataTableComponent* cell);
    void addClickScreen(void* target);
    void removeClickScreen();

    // --- juce::Component

    void paint(juce::Graphics& g) override;
    void paintOverChildren(juce::Graphics& g) override;
    void resized() override;
    void lookAndFeelChanged() override;
    void focusOfChildComponentChanged(FocusChangeType) override;

    // --- HierarchicalTableListBoxModel

    int getNumSections() override;
    void* getSectionAtIndex(int index) override;
    int getNumRowsForSection(void* section) override;
    bool isSectionOpen(void* section) override;
    void sectionSetOpen(void* section, bool open) override;
    int getSectionDefaultShowingItemCount(void*) override { return 0; }
    bool sectionShowsAll(void*) override { return true; }
    bool isSectionHeaderVisible(void* section) override;
    bool sectionHeaderDrawsGradient(void* section) override;
    juce::String getSectionHeaderName(void* section) override;
    juce::Image getSectionHeaderIcon(void* section) override;
    juce::Font getSectionHeaderFont(void* section) override;
    juce::Colour getSectionHeaderBackgroundColour(void* section, bool selected) override;
    juce::Colour getSectionHeaderTextColour(void* section, bool selected) override;
    void getSectionHeaderOutline(bool& top, bool& bottom) override;
    juce::Colour getSectionHeaderOutlineColour(void* section, bool selected) override;
    juce::Colour getSectionItemBackgroundColour(void* section, int row, bool selected) override;
    void paintSectionRowBackground(juce::Graphics& g, void* section, int row, int width, int height,
                                   bool selected) override;
    void paintSectionCell(juce::Graphics& g, void* section, int row, int columnId, int width,
                          int height, bool selected) override;
    juce::Component* refreshComponentForSectionCell(void* section, int row, int columnId,
                                                    bool selected,
                                                    juce::Component* existing) override;
    int getColumnAutoSizeWidthForSection(void* section, int columnId) override;
    juce::String getSectionCellTooltip(void* section, int row, int columnId) override;
    void sectionCellClicked(void* section, int row, int columnId,
                            const juce::MouseEvent& e) override;
    void sectionCellDoubleClicked(void* section, int row, int columnId,
                                  const juce::MouseEvent& e) override;
    void mouseEnteredSectionCell(void* section, int row, int columnId,
                                 const juce::MouseEvent& e) override;
    void mouseMovedInSectionCell(void* section, int row, int columnId,
                                 const juce::MouseEvent& e) override;
    void mouseExitedSectionCell(void* section, int row, int columnId,
                                const juce::MouseEvent& e) override;
    void backgroundClicked(const juce::MouseEvent& e) override;
    void sortOrderChanged(int columnId, bool forwards) override;
    void selectedRowsChangedInSection(void* section, int row) override;
    void allRowsUnselected() override;
    juce::String getSectionDragSourceDescription(void* section,
                                                 const juce::SparseSet<int>& rows) override;
    bool ignoreAllKeyPresses() override { return ignoresKeys; }
    void returnKeyPressedInSection(void* section, int row) override;
    void deleteKeyPressedInSection(void* section, int row) override;
    bool otherKeyPressedInSection(const juce::KeyPress& key, void* section, int row) override;
    bool keyPressedWhenNothingSelected(const juce::KeyPress& key) override;

private:
    struct Notification;
    static const std::vector<Notification>& notifications();

    // The client's names of a cell.
    struct Name {
        symbol* column;
        void* row;
    };
    Name nameOf(const DataViewCell& cell) const;
    _jcolumn* findColumn(const void* column) const; // null when it has gone

    void updateTable(); // at once, or when the table can bear it
    void updateRows();
    void updateEmptyMessage();
    void layOut();
    void handleAsyncUpdate() override;
    void updateFont();
    void applyContainerSize();

    void initializeTable();
    void addColumn(_jcolumn* column);
    void putColumn(_jcolumn* column, int index);
    void moveColumn(_jcolumn* column);
    static int determineColumnFlags(_jcolumn* column);
    void showInvisibleColumns();
    void updateColumnVisibility();
    void updateColumnWidth();
    void sortColumn(int columnId, bool forwards);
    void resort();

    DataTableComponent* findCell(const DataViewCell& cell) const;
    void refreshCell(const DataViewCell& cell);
    void refreshRow(void* section, int row);
    void refreshColumn(int columnId);
    void setCellEnabled(const DataViewCell& cell, bool on);
    void editSectionCell(const DataViewCell& cell);
    void resumeEdit();
    juce::TextEditor* getCellTextEditor() const;
    bool doColumnCustomMenu(const DataViewCell& cell); // false: the table went meanwhile

    void paintBackground(juce::Graphics& g, int width, int height);
    juce::Colour getRowColour(void* reference, int listRow);
    void fillGradient(juce::Graphics& g, int height);
    void drawInsetLines(juce::Graphics& g, juce::Rectangle<int> area, long top, long bottom);
    template <class Paint> void paintThrough(juce::Graphics& g, int width, int height, Paint paint);
    juce::Rectangle<int> getInfoButtonRect(const DataViewCell& cell, int width, int height);
    void showInfoButton();

    void componentMovedOrResized(juce::Component& component, bool moved, bool resized) override;
    void tableColumnsChanged(juce::TableHeaderComponent* header) override;
    void tableColumnsResized(juce::TableHeaderComponent* header) override;
    void tableSortOrderChanged(juce::TableHeaderComponent*) override {}
    void* getDragReceiver(_jdrag* drag, juce::Point<int> point) override;
    void* getDragReference() override { return patcherView; }

    _jdataview* model; // null once it has gone, or has nothing to do with this view any more
    void* patcherView = nullptr;
    void* context = nullptr;
    std::unique_ptr<HierarchicalTableListBox> listBox;
    std::unique_ptr<EmptyMessage> emptyMessage; // of a table with something to do about it
    juce::Component::SafePointer<PatcherComponent> canvas;

    juce::Font font;
    symbol* fontName;
    symbol* systemFont; // when it was last looked up
    float fontSize = 14;
    bool sizeIsHeight = true; // of the line; else of the letters, in points
    double rowHeight = 18;
    bool freeing = false; // ends of changes aren't told any more
    bool ignoresKeys = false;
    bool menuShowing = false;

    std::vector<void*> keptSelection; // the list still counts the rows from before
    bool movesSelection = false;      // with its rows: nothing that the client hears of

    struct Edit {
        DataViewCell cell;
        juce::String text;
        juce::Range<int> selection;
    };
    Edit keptEdit;              // whose cell has gone
    DataViewCell editedCell;    // whose text editor is open
    DataViewCell hoveredCell;   // under the mouse
    juce::uint32 lastTyped = 0; // milliseconds
    juce::String typed;

    std::unique_ptr<InfoButtonComponent> infoButton;
    std::unique_ptr<TableHeaderCaptionTracker> captionTracker;
    std::unique_ptr<DataViewClickScreenComponent> clickScreen;
    juce::Component::SafePointer<DataTableComponent> colourCell;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(DataViewComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
