// The list of the console's rows, as people see it: a badge, the age, the names of device and
// poster, and the text, which is broken where the list ends. A click on the poster's name leads
// there.
#pragma once

#include "ui/console/EventViewerModel.h"
#include "ui/lists/IrregularListBox.h"

class EventViewerComponent : public juce::Component,
                             private juce::IrregularListBoxModel,
                             public juce::FileDragAndDropTarget,
                             private juce::Timer {
public:
    explicit EventViewerComponent(EventViewerModel& rows); // which outlives it
    ~EventViewerComponent() override;

    // After the model's rows changed: as many as `unchangedRows` at the top stayed as they were.
    void refresh(int unchangedRows = 0);
    void scrollToEnd(bool cached); // with the number of rows that was shown last
    void fontChanged();
    juce::IrregularListBox& getListBox() { return listbox; }

    void resized() override;
    bool isInterestedInFileDrag(const juce::StringArray&) override { return true; }
    void filesDropped(const juce::StringArray& files, int, int) override { model.openFiles(files); }

private:
    // Where the parts of a row begin. One that the row doesn't have ends there, too.
    struct Columns {
        float badge, age, device, name, text;
    };
    Columns getColumns(int row) const;
    void updateWidth();
    int getLineHeightForFontHeight() const;
    void drawTitleColumn(int row, juce::Graphics& g, const juce::String& name, float baseline,
                         float from, float to) const;

    int getNumRows() override { return model.getNumRows(); }
    int getLinesForRow(int row) override { return model.getLinesForRow(row); }
    void paintListBoxItem(int row, juce::Graphics& g, int width, int height,
                          bool selected) override;
    void paintBackground(juce::Graphics& g, int x, int y, int width, int height) override;
    void listBoxItemMouseMoved(int row, const juce::MouseEvent& event) override;
    void listBoxItemClicked(int row, const juce::MouseEvent& event) override;
    void listBoxItemDoubleClicked(int row, const juce::MouseEvent& event) override;
    void selectedRowsChanged(int) override { model.selectionChanged(); }
    void deleteKeyPressed(int) override { model.deletePressed(); }

    void timerCallback() override;

    EventViewerModel& model;
    juce::IrregularListBox listbox;
    int hoveredrow = -1;
    juce::Point<int> mouse; // in the hovered row

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(EventViewerComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
