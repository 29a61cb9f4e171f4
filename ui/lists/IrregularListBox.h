// A list of one column whose rows are one or more lines high. It behaves like the framework's
// ListBox, and asks its model for everything but the rows' heights, which it keeps summed up: rows
// are found and added without a walk through the list.
//
// After a change of the model its owner calls updateContent(); the first paint does, too. The model
// outlives the list.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>
#include <vector>

namespace juce {

// Asked about row -1, too, which an empty list shows: one line high, with nothing in it.
class IrregularListBoxModel {
public:
    virtual ~IrregularListBoxModel() = default;

    virtual int getNumRows() = 0;
    virtual int getLinesForRow(int) { return 1; }
    virtual void paintListBoxItem(int row, Graphics& g, int width, int height, bool selected) = 0;
    // Gets what the row shows now, or null. It returns that, or deletes it and returns another.
    virtual Component* refreshComponentForRow(int row, bool selected, Component* existing);
    virtual void listBoxItemClicked(int, const MouseEvent&) {}
    virtual void listBoxItemDoubleClicked(int, const MouseEvent&) {}
    virtual void listBoxItemMouseMoved(int, const MouseEvent&) {} // -1: the mouse is over none
    virtual void backgroundClicked(const MouseEvent&) {}
    virtual void selectedRowsChanged(int) {} // the row selected last, or -1
    virtual void deleteKeyPressed(int) {}
    virtual void returnKeyPressed(int) {}
    virtual void listWasScrolled() {}
    virtual var getDragSourceDescription(const SparseSet<int>&) { return {}; } // empty: no drag
    virtual String getTooltipForRow(int) { return {}; }
    virtual MouseCursor getMouseCursorForRow(int) { return MouseCursor::NormalCursor; }
    virtual void paintBackground(Graphics&, int, int, int, int) {}
};

class IrregularListBox : public Component, public SettableTooltipClient {
public:
    IrregularListBox(const String& name, IrregularListBoxModel* model);
    ~IrregularListBox() override;

    // The first rows, as many as `unchangedRows`, kept their heights: they aren't asked again. Who
    // adds a row at the end passes the number of rows before.
    void updateContent(int unchangedRows = 0);
    void setLineHeight(int height);
    void setMultipleSelectionEnabled(bool on) { multipleSelection = on; }

    SparseSet<int> getSelectedRows() const { return selected; }
    int getSelectedRow(int index = 0) const; // -1: so many aren't selected
    bool isRowSelected(int row) const { return selected.contains(row); }
    void selectRow(int row, bool dontScroll = false, bool deselectOthersFirst = true);
    void selectRangeOfRows(int first, int last, bool dontScroll = false);
    void selectRowsBasedOnModifierKeys(int row, ModifierKeys keys, bool isMouseUp);
    void flipRowSelection(int row);
    void deselectRow(int row);
    void deselectAllRows();
    // Without scrolling. Rows may be selected before updateContent() has brought them.
    void setSelectedRows(const SparseSet<int>& rows);

    int getRowHeight(int row) const;
    Rectangle<int> getRowPosition(int row, bool relativeToComponentTopLeft) const;
    int getRowContainingPosition(int x, int y) const; // -1: none
    int getVisibleRowWidth() const;
    void repaintRow(int row);
    void scrollToEnsureRowIsOnscreen(int row); // the number of rows: to the end
    Viewport* getViewport() const;

    virtual Image createSnapshotOfRows(const SparseSet<int>& rows, int& x, int& y);
    void startDragAndDrop(const MouseEvent& e, const SparseSet<int>& rows, const var& description,
                          bool allowDraggingToOtherWindows);

    bool keyPressed(const KeyPress& key) override;
    bool keyStateChanged(bool isKeyDown) override;
    void resized() override;
    void visibilityChanged() override;
    void mouseMove(const MouseEvent& e) override;
    void mouseExit(const MouseEvent& e) override;
    void mouseUp(const MouseEvent& e) override;
    void mouseWheelMove(const MouseEvent& e, const MouseWheelDetails& wheel) override;
    void colourChanged() override;
    void parentHierarchyChanged() override;

private:
    class ListViewport;
    class RowComponent;

    int startOfRow(int row) const; // its top, in pixels; the whole height for rows behind the last
    int rowReaching(int y) const;  // the first whose bottom lies at `y` or below, or the last one
    int rowsInPage() const;
    void select(int row, bool dontScroll, bool deselectOthers, bool isMouseClick);

    IrregularListBoxModel* const model;
    std::unique_ptr<ListViewport> viewport;
    SparseSet<int> selected;
    std::vector<int> lineEnds; // for each row the number of lines down to its bottom
    int lineHeight = 22;
    int lastRowSelected = -1;
    bool multipleSelection = false;
    bool hasDoneInitialUpdate = false;
    bool selectOnMouseDown = true;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(IrregularListBox)
};

} // namespace juce

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
