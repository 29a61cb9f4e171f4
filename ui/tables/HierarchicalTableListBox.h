// A table whose rows stand in sections, each below a header of the full width that opens and closes
// it. It holds nothing: its model answers, and hears of what the user does.
//
// The model may delete the table while it is being asked or told something: hand the table to
// retire() for that.
#pragma once

#include "ui/lists/SectionedRows.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <functional>
#include <memory>

// Rows count within their section.
class HierarchicalTableListBoxModel {
public:
    virtual ~HierarchicalTableListBoxModel() = default;

    // Where the selection goes when keys lead past an end.
    bool selectionIsCircular = false;
    bool topIsSelectable = false;
    virtual void topWasSelected() {}

    // Sections
    virtual int getNumSections() = 0;
    virtual void* getSectionAtIndex(int index) = 0;
    virtual int getNumRowsForSection(void* section) = 0;
    virtual bool isSectionOpen(void* section) = 0;
    virtual void sectionSetOpen(void* section, bool open) = 0;
    virtual void sectionOpeningChanged(void*) {}
    // A long section shows its first rows only, until the user asks for more. 0: all of them.
    virtual int getSectionDefaultShowingItemCount(void* section) = 0;
    virtual bool sectionShowsAll(void* section) = 0;
    virtual void sectionSetShowsAll(void*, bool) {}
    virtual void sectionShowsAllChanged(void*) {}
    virtual bool sectionShowsMoreOrLess(void* section);

    // Headers of sections
    virtual bool isSectionHeaderVisible(void* section) = 0;
    virtual bool sectionHeaderIsSelectable(void*) { return false; }
    virtual bool sectionHeaderDrawsGradient(void* section) = 0;
    virtual juce::String getSectionHeaderName(void* section) = 0;
    virtual juce::String getSectionHeaderShowMoreText(void* section);
    virtual juce::Image getSectionHeaderIcon(void* section) = 0;
    virtual juce::Font getSectionHeaderFont(void* section) = 0;
    virtual juce::Colour getSectionHeaderBackgroundColour(void* section, bool selected) = 0;
    virtual juce::Colour getSectionHeaderTextColour(void* section, bool selected) = 0;
    virtual void getSectionHeaderOutline(bool& top, bool& bottom) = 0;
    virtual juce::Colour getSectionHeaderOutlineColour(void* section, bool selected) = 0;

    // Rows and cells
    virtual int getRowHeight() { return 20; }
    virtual juce::Colour getSectionItemBackgroundColour(void* section, int row, bool selected) = 0;
    virtual void paintSectionRowBackground(juce::Graphics& g, void* section, int row, int width,
                                           int height, bool selected) = 0;
    virtual void paintSectionCell(juce::Graphics& g, void* section, int row, int columnId,
                                  int width, int height, bool selected) = 0;
    // Gets what the cell shows now, or null. It returns that, or deletes it and returns another.
    virtual juce::Component* refreshComponentForSectionCell(void* section, int row, int columnId,
                                                            bool selected,
                                                            juce::Component* existing) = 0;
    virtual int getColumnAutoSizeWidthForSection(void* section, int columnId) = 0;
    virtual juce::String getSectionCellTooltip(void* section, int row, int columnId) = 0;

    // What the user does
    virtual void sectionCellClicked(void* section, int row, int columnId,
                                    const juce::MouseEvent& e) = 0;
    virtual void sectionCellDoubleClicked(void* section, int row, int columnId,
                                          const juce::MouseEvent& e) = 0;
    virtual void mouseEnteredSectionCell(void* section, int row, int columnId,
                                         const juce::MouseEvent& e) = 0;
    virtual void mouseMovedInSectionCell(void* section, int row, int columnId,
                                         const juce::MouseEvent& e) = 0;
    virtual void mouseExitedSectionCell(void* section, int row, int columnId,
                                        const juce::MouseEvent& e) = 0;
    virtual void backgroundClicked(const juce::MouseEvent& e) = 0;
    virtual void sortOrderChanged(int columnId, bool forwards) = 0;
    virtual void selectedRowsChangedInSection(void* section, int row) = 0;
    virtual void allRowsUnselected() = 0;
    virtual juce::String getSectionDragSourceDescription(void* section,
                                                         const juce::SparseSet<int>& rows) = 0;

    // Keys
    virtual bool ignoreAllKeyPresses() = 0;
    virtual void returnKeyPressedInSection(void* section, int row) = 0; // row -1: its header
    virtual void deleteKeyPressedInSection(void* section, int row) = 0;
    virtual bool otherKeyPressedInSection(const juce::KeyPress& key, void* section, int row) = 0;
    virtual bool keyPressedWhenNothingSelected(const juce::KeyPress& key) = 0;
};

class HierarchicalTableListBox : public juce::TableListBox, private juce::TableListBoxModel {
public:
    HierarchicalTableListBox(const juce::String& name, HierarchicalTableListBoxModel* model);
    ~HierarchicalTableListBox() override;

    // Takes the table off the screen and its model out of it, and deletes it as soon as nobody who
    // called the model comes back to it.
    static void retire(std::unique_ptr<HierarchicalTableListBox> list);

    // While the model draws or makes cells, the table can't be changed.
    bool isAskingForCells() const { return asking > 0; }
    // While the model hears anything, the table must keep its size: the call returns into a row.
    bool isCallingModel() const { return calls > 0; }
    std::function<void()> afterCalls; // called once, when the model has heard all of it

    // A call that the table has to survive.
    class Call {
    public:
        explicit Call(HierarchicalTableListBox& called) : list(called) { ++list.calls; }
        ~Call();

    protected:
        HierarchicalTableListBox& list;

        JUCE_DECLARE_NON_COPYABLE(Call)
    };
    // One in which it can't be changed, either.
    class Asking : public Call {
    public:
        explicit Asking(HierarchicalTableListBox& called) : Call(called) { ++list.asking; }
        ~Asking() { --list.asking; }
    };

    bool rowToSectionAndRow(int listRow, void** section, int& row, bool& header) const;
    // -1 for a row that isn't shown.
    int sectionAndRowToRow(void* section, int row) const;
    int sectionRowCount(void* section) const;

    juce::Component* getSectionCellComponent(void* section, int columnId, int row) const;
    juce::Rectangle<int> getSectionCellPosition(void* section, int columnId, int row,
                                                bool relativeToComponentTopLeft) const;
    juce::Component* getSectionRowComponent(void* section, int row) const;

    void updateRows(); // when there are others, or more of them

    void toggleHeaderOpen(void* section);
    void toggleMoreOrLess(void* section);
    void scrollToSectionHeader(void* section);
    void scrollToEnsureSectionRowIsOnscreen(void* section, int row);

    void selectRowInSection(void* section, int row, bool dontScroll, bool deselectOthersFirst);
    void flipRowSelectionInSection(void* section, int row);
    bool isRowSelectedInSection(void* section, int row) const;
    juce::SparseSet<int> getSelectedRowsAndSection(void** section) const;
    void selectNext();
    void selectPrevious();

    bool keyPressed(const juce::KeyPress& key) override;
    bool keyStateChanged(bool isKeyDown) override;
    bool otherKeyPressed(const juce::KeyPress& key, int lastRow);

    bool hasSection(void* section) const;

private:
    class CellMouse;

    int getNumRows() override;
    void paintRowBackground(juce::Graphics& g, int listRow, int width, int height,
                            bool selected) override;
    void paintCell(juce::Graphics& g, int listRow, int columnId, int width, int height,
                   bool selected) override;
    juce::Component* refreshComponentForCell(int listRow, int columnId, bool selected,
                                             juce::Component* existing) override;
    void cellClicked(int listRow, int columnId, const juce::MouseEvent& e) override;
    void cellDoubleClicked(int listRow, int columnId, const juce::MouseEvent& e) override;
    void backgroundClicked(const juce::MouseEvent& e) override;
    void sortOrderChanged(int columnId, bool forwards) override;
    int getColumnAutoSizeWidth(int columnId) override;
    juce::String getCellTooltip(int listRow, int columnId) override;
    void selectedRowsChanged(int lastRow) override;
    void deleteKeyPressed(int lastRow) override;
    void returnKeyPressed(int lastRow) override;
    juce::var getDragSourceDescription(const juce::SparseSet<int>& rows) override;

    HierarchicalTableListBoxModel* sections; // null once it has retired
    std::unique_ptr<CellMouse> cellMouse;
    std::unique_ptr<HierarchicalTableListBox> self; // retired, and still being called
    int calls = 0;
    int asking = 0;
    bool hasScrollBar = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(HierarchicalTableListBox)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
